// Files: opening, locking, and writing so that a crash leaves the old content or the new, never half of one.
#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "mem/error.h"

// A descriptor that is closed with its scope. Every one is closed in child processes.
class tal_file {
public:
    tal_file() = default;
    explicit tal_file(int owned) : fd(owned) {}
    tal_file(tal_file&& other) noexcept : fd(std::exchange(other.fd, -1)) {}
    tal_file& operator=(tal_file&& other) noexcept {
        std::swap(fd, other.fd);
        return *this;
    }
    ~tal_file();

    explicit operator bool() const { return fd >= 0; }
    int get() const { return fd; }
    int detach() { return std::exchange(fd, -1); }

private:
    int fd = -1;
};

enum : int {
    TAL_FILE_READ = 1,
    TAL_FILE_WRITE = 2,
    TAL_FILE_CREATE = 4,
    TAL_FILE_PRIVATE = 8,  // a new file is for its owner alone
    TAL_FILE_REGULAR = 16, // only what holds bytes: nobody waits for the other end of a pipe
    TAL_FILE_APPEND = 32,  // whatever is written goes to the end
};
tal_file tal_file_open(const char* path, int flags);           // never cuts an existing file; errno says what failed
tal_file tal_file_open_again(const tal_file& file, int flags); // with a position and locks of its own
// Locked, and still what stands there: who held the lock before may have put another file in its place. Waits for
// that, unless Ctrl-C ends it.
tal_file tal_file_open_locked(const char* path, int flags);
bool tal_file_stands_at(const tal_file& file, const char* path); // no other file has taken its place

// Whether its memory and its locks are the same for all who have it open.
bool tal_file_is_local(const tal_file& file);

// How long this thread waits for a lock that others keep; 0: as long as it takes. Who holds one of his own that they may
// be waiting for sets this, and learns by EDEADLK that he has to let go.
inline thread_local std::chrono::milliseconds tal_lock_patience{0};

// The locks hold for the whole file, and wait. These and all below answer TAL_OK or TAL_ERR_IO.
tal_err_t tal_file_lock_ex(const tal_file& file);
tal_err_t tal_file_lock_sh(const tal_file& file);
tal_err_t tal_file_unlock(const tal_file& file);

// Columns of compressed files are expanded when something touches them, which the kernel does not.
void tal_touch(const void* bytes, size_t n);

tal_err_t tal_file_sync(const tal_file& file);
tal_err_t tal_files_sync(const std::vector<tal_file>& files); // one call for many, if they are of one file system
tal_err_t tal_file_sync_dir(const char* path);                // of a directory: the names in it
tal_err_t tal_file_write(const tal_file& file, const void* bytes, size_t n); // all of them, at the file's position
tal_err_t tal_file_write_at(const tal_file& file, const void* bytes, size_t n, int64_t offset);
// The same for what goes again unless all of it is written: this can be interrupted. So can waiting until the disk has it,
// which leaves little for a sync to do.
tal_err_t tal_file_fill(const tal_file& file, const void* bytes, size_t n, int64_t offset = -1);
tal_err_t tal_file_drain(const tal_file& file);
// Closes files that have lost their names, aside: what they had on the disk and in memory goes with the last who has them
// open, which may take seconds.
void tal_files_abandon(std::vector<tal_file> files);
tal_err_t tal_file_read(const char* path, std::string& content);
// Tells one state of a file from another, as far as that can be seen from outside. All zero where there is none.
struct tal_file_stamp {
    int64_t device = 0, inode = 0, size = 0, changed_ns = 0;
    bool operator==(const tal_file_stamp&) const = default;
    static tal_file_stamp of(const tal_file& file);
    static tal_file_stamp of(const char* path);
};
// A text may begin with a byte order mark, which is no part of it.
inline std::string_view tal_text_after_mark(std::string_view text) {
    return text.starts_with("\xef\xbb\xbf") ? text.substr(3) : text;
}

// Puts a finished file in the place of another. Its content is on the disk before its name changes.
tal_err_t tal_file_rename(const char* from, const char* to);
// Writes the content beside the file and renames it into place.
tal_err_t tal_file_replace(const char* path, std::string_view content);

// The same step by step, for content in pieces and for files that change together. What is no regular file,
// such as a pipe or a terminal, is written directly. Writers of one file wait for each other, from here until it has
// taken its place; one that dies leaves `.NAME.tmp`, which the next one removes.
class tal_new_file {
public:
    explicit tal_new_file(const char* path);
    tal_new_file(tal_new_file&&) = default;
    ~tal_new_file(); // removes what has not taken its place

    explicit operator bool() const { return bool(file); } // false with errno
    const std::string& place() const { return beside; }   // for others who write it; empty for what is written directly
    tal_err_t write(const void* bytes, size_t n);
    // Begins with the first bytes of another file, up to n of them: as many as the file system lets both files share, in no
    // time. They are not copied. What is written next follows them.
    int64_t share(const tal_file& other, int64_t n);
    tal_err_t finish();                               // all of it is on the disk now
    tal_err_t take_place(bool sync_directory = true); // it is the file now; its name stays after a crash once synced

private:
    std::string path, beside; // `beside` is empty once there is nothing to rename
    tal_file file;
};

tal_err_t tal_mkdir(const char* path);   // also when the directory is there already; a file is none
tal_err_t tal_mkdir_p(const char* path); // with its missing parents

enum tal_path_kind : int { TAL_PATH_FAULT = -1, TAL_PATH_NONE, TAL_PATH_FILE, TAL_PATH_DIR };
tal_path_kind tal_path_is(const char* path);                               // what stands there, through links
tal_err_t tal_dir_list(const char* path, std::vector<std::string>& names); // sorted by bytes, without . and ..

std::string tal_path_absolute(const std::string& path); // from the root, without . and ..
