// Files over the system's own calls.
#include "runtime/file.h"

#include <algorithm>
#include <cerrno>
#include <climits>
#include <csignal>
#include <cstdio>
#include <dirent.h>
#include <fcntl.h>
#include <filesystem>
#include <linux/fs.h>
#include <linux/magic.h>
#include <memory>
#include <sys/file.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <thread>
#include <unistd.h>

#include "runtime/held_back.h"
#include "runtime/interrupt.h"

namespace {

tal_err_t answer(bool good) { return good ? TAL_OK : TAL_ERR_IO; }

// Calls again when a signal came in between.
template <class F>
auto patiently(F&& call) {
    auto result = call();
    while (result == -1 && errno == EINTR) result = call();
    return result;
}

std::string directory_of(const char* path) {
    std::string text = path;
    size_t slash = text.rfind('/');
    if (slash == std::string::npos) return ".";
    return text.substr(0, slash ? slash : 1);
}

// What root makes belongs to the owner of the folder, and what takes an older file's place to that one's. Else a service
// that runs under a user of its own could not go on with what was made for it.
bool give(int file, const struct stat& owner) {
    return geteuid() != 0 || (owner.st_uid == 0 && owner.st_gid == getegid()) ||
           fchown(file, owner.st_uid, owner.st_gid) == 0;
}
bool give_to_owner_of_folder(int file, const char* path) {
    struct stat folder;
    return geteuid() != 0 || (stat(directory_of(path).c_str(), &folder) == 0 && give(file, folder));
}

// Opens a file that may be new.
int create(const char* path, int mode, int rights) {
    const int fresh = patiently([&] { return open(path, mode | O_CREAT | O_EXCL, rights); });
    if (fresh < 0 && errno == EEXIST) return patiently([&] { return open(path, mode | O_CREAT, rights); });
    if (fresh >= 0) (void)give_to_owner_of_folder(fresh, path); // it can be written all the same
    return fresh;
}

tal_err_t lock(const tal_file& file, int how) {
    using namespace std::chrono;
    const auto until = steady_clock::now() + tal_lock_patience;
    const bool limited = tal_lock_patience.count() > 0;
    int status = -1;
    while (file && (status = flock(file.get(), limited ? how | LOCK_NB : how)) == -1 && !tal_interrupted()) {
        if (errno == EWOULDBLOCK) {
            if (steady_clock::now() >= until) return errno = EDEADLK, TAL_ERR_IO;
            std::this_thread::sleep_for(1ms);
        } else if (errno != EINTR) {
            break;
        }
    }
    // Some file systems, mostly those of other machines, know no locks. Files can be written there all the same.
    return answer(status == 0 || (file && (errno == ENOLCK || errno == EOPNOTSUPP || errno == ENOSYS)));
}

constexpr size_t at_once = 4 << 20;
constexpr unsigned begin = SYNC_FILE_RANGE_WRITE,
                   wait = SYNC_FILE_RANGE_WAIT_BEFORE | begin | SYNC_FILE_RANGE_WAIT_AFTER;

// Whoever waits for the disk is told of what it could not write, and nobody after that: not the sync that follows.
bool send_to_disk(const tal_file& file, off_t from, off_t n, unsigned how) {
    return sync_file_range(file.get(), from, n, how) == 0 || (errno != EIO && errno != ENOSPC && errno != EDQUOT);
}

// The disk begins with what was written up to `end`, and has what lies far behind: pages that it has not can't give way, and
// may fill all memory that a control group allows.
bool keep_pace(const tal_file& file, size_t n, off_t end) {
    constexpr off_t piece = at_once, far = 16 * piece;
    const off_t from = (end - off_t(n)) / piece * piece, to = end / piece * piece;
    return from == to || (send_to_disk(file, from, to - from, begin) &&
                          (to <= far || send_to_disk(file, std::max<off_t>(0, from - far), to - from, wait)));
}

template <class F>
tal_err_t write_all(const void* bytes, size_t n, F&& write_some) {
    constexpr int patience = 100;
    auto* at = static_cast<const char*>(bytes);
    int touched = 0;
    while (n) {
        const size_t some = touched ? std::min(n, at_once) : n;
        const ssize_t written = patiently([&] { return write_some(at, some); });
        if (written < 0 && errno == EFAULT && touched < patience) { // it may give way again meanwhile
            tal_touch(at, std::min(n, at_once));
            ++touched;
            continue;
        }
        if (written <= 0) return TAL_ERR_IO;
        touched = touched ? 1 : 0;
        at += written;
        n -= size_t(written);
    }
    return TAL_OK;
}

} // namespace

tal_file::~tal_file() {
    if (fd >= 0) close(fd);
}

tal_file tal_file_open(const char* path, int flags) {
    tal_let_go();
    if (!path) return tal_file();
    int mode = (flags & TAL_FILE_WRITE) ? (flags & TAL_FILE_READ) ? O_RDWR : O_WRONLY : O_RDONLY;
    if (flags & TAL_FILE_APPEND) mode |= O_APPEND;
    if (flags & TAL_FILE_REGULAR) mode |= O_NONBLOCK;
    mode |= O_CLOEXEC;
    tal_file file(flags & TAL_FILE_CREATE ? create(path, mode, flags & TAL_FILE_PRIVATE ? 0600 : 0666)
                                          : patiently([&] { return open(path, mode); }));
    struct stat about;
    if (!file || !(flags & TAL_FILE_REGULAR) || (fstat(file.get(), &about) == 0 && S_ISREG(about.st_mode))) return file;
    errno = S_ISDIR(about.st_mode) ? EISDIR : EINVAL;
    return tal_file();
}

tal_file tal_file_open_again(const tal_file& file, int flags) {
    return tal_file_open(("/proc/self/fd/" + std::to_string(file.get())).c_str(), flags);
}

bool tal_file_stands_at(const tal_file& file, const char* path) {
    struct stat mine, now;
    return fstat(file.get(), &mine) == 0 && stat(path, &now) == 0 && now.st_ino == mine.st_ino &&
           now.st_dev == mine.st_dev;
}

tal_file tal_file_open_locked(const char* path, int flags) {
    for (;;) {
        tal_file file = tal_file_open(path, flags);
        if (tal_file_lock_ex(file)) return tal_file();
        if (tal_file_stands_at(file, path)) return file;
    }
}

bool tal_file_is_local(const tal_file& file) {
    struct statfs about;
    if (fstatfs(file.get(), &about) != 0) return false;
    constexpr int64_t local[] = {EXT4_SUPER_MAGIC, XFS_SUPER_MAGIC,       BTRFS_SUPER_MAGIC, F2FS_SUPER_MAGIC,
                                 TMPFS_MAGIC,      OVERLAYFS_SUPER_MAGIC, 0x2fc12fc1}; // the last is ZFS
    return std::ranges::find(local, int64_t(about.f_type)) != std::end(local);
}

void tal_touch(const void* bytes, size_t n) {
    constexpr size_t page = 4096;
    const auto* at = static_cast<const volatile char*>(bytes);
    for (size_t i = 0; i < n; i += page) (void)at[i];
    if (n) (void)at[n - 1];
}

tal_err_t tal_file_lock_ex(const tal_file& file) { return lock(file, LOCK_EX); }
tal_err_t tal_file_lock_sh(const tal_file& file) { return lock(file, LOCK_SH); }
tal_err_t tal_file_unlock(const tal_file& file) { return file ? lock(file, LOCK_UN) : TAL_OK; }

tal_err_t tal_file_sync(const tal_file& file) {
    // Pipes and the like have nothing to keep.
    return answer(file && (patiently([&] { return fsync(file.get()); }) == 0 || errno == EINVAL));
}
tal_err_t tal_files_sync(const std::vector<tal_file>& files) {
    constexpr size_t many = 16;
    if (files.size() >= many) return answer(patiently([&] { return syncfs(files[0].get()); }) == 0);
    bool good = true;
    for (const tal_file& file : files) good &= tal_file_sync(file) == TAL_OK;
    return answer(good);
}
tal_err_t tal_file_sync_dir(const char* path) { return tal_file_sync(tal_file_open(path, TAL_FILE_READ)); }

tal_err_t tal_file_drain(const tal_file& file) {
    constexpr off_t piece = 8 << 20;
    struct stat about;
    if (!file || fstat(file.get(), &about) != 0) return TAL_ERR_IO;
    for (off_t at = 0; at + piece < about.st_size; at += piece) {
        if (tal_interrupted()) return errno = EINTR, TAL_ERR_IO;
        if (!send_to_disk(file, at, piece, wait)) return TAL_ERR_IO;
    }
    return TAL_OK;
}

void tal_files_abandon(std::vector<tal_file> files) {
    constexpr off_t quick = off_t{64} << 20;
    off_t bytes = 0;
    for (const tal_file& file : files) bytes += std::max<off_t>(0, lseek(file.get(), 0, SEEK_END));
    if (bytes < quick) return; // who tries again has their room at once
    sigset_t all, before;      // signals are for others
    sigfillset(&all);
    pthread_sigmask(SIG_SETMASK, &all, &before);
    try {
        std::thread([files = std::move(files)]() mutable { files.clear(); }).detach();
    } catch (const std::exception&) { // neither thread nor memory is to be had: they were closed here
    }
    pthread_sigmask(SIG_SETMASK, &before, nullptr);
}

tal_err_t tal_file_write(const tal_file& file, const void* bytes, size_t n) {
    return write_all(bytes, n, [&](const char* from, size_t rest) { return write(file.get(), from, rest); });
}
tal_err_t tal_file_write_at(const tal_file& file, const void* bytes, size_t n, int64_t offset) {
    return write_all(bytes, n, [&](const char* from, size_t rest) {
        return pwrite(file.get(), from, rest, offset + (from - static_cast<const char*>(bytes)));
    });
}

tal_err_t tal_file_fill(const tal_file& file, const void* bytes, size_t n, int64_t offset) {
    const auto* from = static_cast<const char*>(bytes);
    for (size_t at = 0; at < n; at += at_once) {
        if (at && tal_interrupted()) return errno = EINTR, TAL_ERR_IO;
        const size_t some = std::min(n - at, at_once);
        const tal_err_t status = offset < 0 ? tal_file_write(file, from + at, some)
                                            : tal_file_write_at(file, from + at, some, offset + int64_t(at));
        if (status) return status;
        const off_t end = offset < 0 ? lseek(file.get(), 0, SEEK_CUR) : offset + off_t(at + some);
        if (end > 0 && !keep_pace(file, some, end)) return TAL_ERR_IO;
    }
    return TAL_OK;
}

// The time of the last change to anything: others can set that of the content back, and a file that may be read again has
// the content that it had.
static tal_file_stamp stamp_of(const struct stat& about) {
    const int64_t ns = about.st_ctim.tv_sec * 1'000'000'000 + about.st_ctim.tv_nsec;
    return {int64_t(about.st_dev), int64_t(about.st_ino), about.st_size, ns};
}
tal_file_stamp tal_file_stamp::of(const tal_file& file) {
    struct stat about;
    return file && fstat(file.get(), &about) == 0 ? stamp_of(about) : tal_file_stamp();
}
tal_file_stamp tal_file_stamp::of(const char* path) {
    tal_let_go();
    struct stat about;
    return stat(path, &about) == 0 ? stamp_of(about) : tal_file_stamp();
}

tal_err_t tal_file_read(const char* path, std::string& content) {
    tal_file file = tal_file_open(path, TAL_FILE_READ);
    struct stat about;
    if (!file || fstat(file.get(), &about) != 0) return TAL_ERR_IO;
    // What has no size of its own, a pipe or a file of the kernel, is read until it ends.
    content.resize(size_t(about.st_size) + 1);
    size_t n = 0;
    for (;;) {
        ssize_t got = patiently([&] { return read(file.get(), content.data() + n, content.size() - n); });
        if (got < 0) return TAL_ERR_IO;
        if (got == 0) break;
        n += size_t(got);
        if (n == content.size()) content.resize(n * 2);
    }
    content.resize(n);
    return TAL_OK;
}

tal_err_t tal_file_rename(const char* from, const char* to) {
    if (!from || !to) return TAL_ERR_IO;
    if (tal_err_t status = tal_file_sync(tal_file_open(from, TAL_FILE_READ))) return status;
    if (rename(from, to) != 0) return TAL_ERR_IO;
    return tal_file_sync_dir(directory_of(to).c_str());
}

// A new file that is locked. One that stands there is waited for; when its writer has died it goes, as it may be of
// another owner and open to others.
static tal_file create_locked(const std::string& path) {
    for (;;) {
        tal_file file(patiently([&] { return open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666); }));
        if (file && !tal_file_lock_ex(file)) {
            if (tal_file_stands_at(file, path.c_str())) return file;
            continue; // somebody was faster with the lock
        }
        if (file || errno != EEXIST) return tal_file();
        const tal_file left = tal_file_open_locked(path.c_str(), TAL_FILE_READ);
        if (left ? unlink(path.c_str()) != 0 : errno != ENOENT) return tal_file();
    }
}

tal_new_file::tal_new_file(const char* wanted) : path(wanted) {
    // Where a link leads stays the place of the file, and so do its permissions.
    char real[PATH_MAX];
    if (realpath(wanted, real)) path = real;
    struct stat about;
    const bool there = stat(path.c_str(), &about) == 0;
    if (there && !S_ISREG(about.st_mode)) {
        // A pipe that nobody reads is a failure and no reason to wait.
        file = tal_file(open(path.c_str(), O_WRONLY | O_CLOEXEC | O_NONBLOCK));
        if (file) fcntl(file.get(), F_SETFL, 0);
        return;
    }
    const size_t name = path.rfind('/') + 1;
    std::string aside = path.substr(0, name) + "." + path.substr(name) + ".tmp";
    file = create_locked(aside);
    if (!file && (errno == EACCES || errno == EPERM)) { // what another user left in a folder that all may write to
        aside.insert(aside.size() - 4, "." + std::to_string(getpid()));
        file = create_locked(aside);
    }
    if (!file) return;
    beside = std::move(aside);
    if (there ? !give(file.get(), about) || fchmod(file.get(), about.st_mode & 07777) != 0
              : !give_to_owner_of_folder(file.get(), path.c_str()))
        file = {};
}

tal_new_file::~tal_new_file() {
    if (beside.empty()) return;
    unlink(beside.c_str());
    try {
        std::vector<tal_file> gone;
        gone.push_back(std::move(file));
        tal_files_abandon(std::move(gone));
    } catch (const std::bad_alloc&) { // it is closed here
    }
}

tal_err_t tal_new_file::write(const void* bytes, size_t n) { return tal_file_fill(file, bytes, n); }
int64_t tal_new_file::share(const tal_file& other, int64_t n) {
    constexpr int64_t largest_block = 1 << 16; // of file systems; only whole ones are shared
    n &= -largest_block;
    const file_clone_range all{other.get(), 0, uint64_t(n), 0}; // of length 0 it would be the whole file
    const bool shared = n > 0 && ioctl(file.get(), FICLONERANGE, &all) == 0 && lseek(file.get(), n, SEEK_SET) == n;
    return shared ? n : 0;
}
tal_err_t tal_new_file::finish() {
    const tal_err_t status = tal_file_drain(file);
    return status ? status : tal_file_sync(file);
}

tal_err_t tal_new_file::take_place(bool sync_directory) {
    if (beside.empty()) return answer(bool(file));
    if (rename(beside.c_str(), path.c_str()) != 0) return TAL_ERR_IO;
    beside.clear();
    return sync_directory ? tal_file_sync_dir(directory_of(path.c_str()).c_str()) : TAL_OK;
}

tal_err_t tal_file_replace(const char* path, std::string_view content) {
    if (!path) return TAL_ERR_IO;
    tal_new_file file(path);
    if (!file) return TAL_ERR_IO;
    tal_err_t status = file.write(content.data(), content.size());
    if (!status) status = file.finish();
    return status ? status : file.take_place();
}

tal_err_t tal_mkdir(const char* path) {
    if (!path) return TAL_ERR_IO;
    if (mkdir(path, 0777) == 0) {
        const std::string bare(path, std::string_view(path).find_last_not_of('/') + 1);
        const tal_file made(open(bare.c_str(), O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
        (void)give_to_owner_of_folder(made.get(), bare.c_str());
        return TAL_OK;
    }
    struct stat about;
    return answer(errno == EEXIST && stat(path, &about) == 0 && S_ISDIR(about.st_mode));
}

tal_err_t tal_mkdir_p(const char* path) {
    std::string whole = path ? path : "";
    while (whole.size() > 1 && whole.back() == '/') whole.pop_back();
    if (whole.empty()) return TAL_ERR_IO;
    if (tal_path_is(whole.c_str()) == TAL_PATH_DIR) return TAL_OK;
    for (size_t slash = whole.find('/', 1); slash != std::string::npos; slash = whole.find('/', slash + 1)) {
        if (tal_err_t status = tal_mkdir(whole.substr(0, slash).c_str())) return status;
    }
    return tal_mkdir(whole.c_str());
}

tal_path_kind tal_path_is(const char* path) {
    struct stat about;
    if (stat(path, &about) == 0) return S_ISDIR(about.st_mode) ? TAL_PATH_DIR : TAL_PATH_FILE;
    return errno == ENOENT || errno == ENOTDIR ? TAL_PATH_NONE : TAL_PATH_FAULT;
}

tal_err_t tal_dir_list(const char* path, std::vector<std::string>& names) {
    std::unique_ptr<DIR, int (*)(DIR*)> dir(opendir(path), closedir);
    if (!dir) return TAL_ERR_IO;
    names.clear();
    errno = 0;
    while (const dirent* entry = readdir(dir.get())) {
        std::string_view name = entry->d_name;
        if (name != "." && name != "..") names.emplace_back(name);
    }
    std::sort(names.begin(), names.end());
    return answer(errno == 0);
}

std::string tal_path_absolute(const std::string& path) {
    std::error_code error;
    const std::string absolute = std::filesystem::absolute(path, error).lexically_normal();
    return error ? path : absolute;
}
