// Files as q names them: a symbol that begins with a colon, or a text. Whole files and parts of them, read
// and written; what is compressed is expanded on the way. Everything here refuses in restricted mode.
#pragma once

#include <initializer_list>
#include <string>
#include <vector>

#include "qlang/io/wire/bytes.h"
#include "qlang/values/error_kinds.h"
#include "runtime/file.h"

bool q_io_is_fsym(const tal_t* x);
// The path, without its colon, of a file symbol or a text; empty for anything else.
std::string q_io_file_path(const tal_t* x);
std::string q_io_path_operand(const tal_t* x); // the same, where a plain symbol names a file too

// `db/t/` and `price`, of `db/t/price`
inline std::string q_folder_of(std::string_view path) { return std::string(path.substr(0, path.rfind('/') + 1)); }
inline std::string_view q_name_in_folder(std::string_view path) { return path.substr(path.rfind('/') + 1); }

// `(file;offset)` or `(file;offset;length)`. Negative: from the start, to the end.
struct q_io_part {
    std::string path;
    int64_t offset = 0, length = -1;
};
failure q_io_file_triple(const tal_t* list, bool allow_negative, q_io_part* out);

// A byte vector.
ref q_io_read_slice(const std::string& path, int64_t offset = 0, int64_t length = -1);

// The same of a file that is open.
ref q_io_read_open(const tal_file& file, int64_t offset = 0, int64_t length = -1);
// The same, where the path may also be a web address.
ref q_io_resource_read(const std::string& path, int64_t offset = 0, int64_t length = -1);
struct q_io_hooks {
    bool (*is_address)(std::string_view path) = nullptr;
    ref (*fetch)(const std::string& address, int64_t offset, int64_t length) = nullptr;
    ref (*read_pipe)(int64_t handle, int64_t count) = nullptr;
};
extern q_io_hooks q_io_on;
bool q_io_is_address(std::string_view path);
bool q_io_is_remote(std::string_view path);         // in an object store, which DuckDB reads and writes
std::string_view q_io_claim(std::string_view path); // what its ending counts of: an address without its query

ref q_io_error(const std::string& path); // 'io, and what the system has just said of this file
// Bytes from an offset on; fewer when the file ends before. -1 for a fault.
int64_t q_io_read_at(int descriptor, uint8_t* to, int64_t n, int64_t offset);

// A regular file as it was when it was opened, mapped to be read.
class q_mapped_file {
public:
    q_mapped_file() = default;
    q_mapped_file(q_mapped_file&& other) noexcept : bytes(std::exchange(other.bytes, {})) {}
    q_mapped_file& operator=(q_mapped_file&& other) noexcept {
        std::swap(bytes, other.bytes);
        return *this;
    }
    ~q_mapped_file();
    bool open(const tal_file& file);                        // false for what cannot be mapped, such as an empty file
    bool open_to_write(const tal_file& file, size_t bytes); // so many from its start

    byte_span bytes;
};

// The pieces one after the other become the file, whole or not at all; its directories are made.
failure q_io_write_all(const std::string& path, std::initializer_list<byte_span> pieces);
failure q_io_write_refused(const std::string& path); // why nothing may be written there
// A file or folder that a statement is about to change. While it runs, its own functions are refused there: they would wait
// for themselves.
class q_io_change {
public:
    explicit q_io_change(const std::string& path);
    q_io_change(const q_io_change&) = delete;
    ~q_io_change();
    static failure refuses(const std::string& path);
};
bool q_io_mkdir_parents(const std::string& path); // makes the directories above it

// Files that change together: all are written beside their places, then take them one after the other.
class q_io_batch {
public:
    failure open(const std::string& path); // waits for other writers of it; it may be written next
    failure write(const std::string& path, std::initializer_list<byte_span> pieces);
    int64_t share(const tal_file& other, int64_t n) { return files.back().share(other, n); } // before anything is added
    failure add(byte_span piece); // behind what was written last
    void remove(const std::string& path) { gone.push_back(path); }
    failure commit();

private:
    std::vector<tal_new_file> files;
    std::vector<std::string> paths;
    std::string opened; // and not written yet
    std::vector<std::string> gone;
};
