// Deleting: `hdel` for one file or an empty directory, `.fs.i.rmtree` for a whole tree. And what else .fs asks for.
#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <dirent.h>
#include <fcntl.h>
#include <memory>
#include <sys/stat.h>
#include <unistd.h>

#include "interpreter/function.h"
#include "qlang/io/files/file_words.h"
#include "qlang/io/files/growth_note.h"
#include "qlang/io/files/journal.h"
#include "qlang/io/files/named_files.h"
#include "qlang/io/files/table_folder.h"
#include "qlang/values/globals.h"
#include "qlang/values/provided_names.h"
#include "runtime/file.h"

namespace {

bool same(const struct stat& a, const struct stat& b) { return a.st_dev == b.st_dev && a.st_ino == b.st_ino; }

tal_file open_directory(int at, const char* name) {
    return tal_file(openat(at, name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
}

// The working directory or one above it.
bool holds_us(const struct stat& directory) {
    tal_file at = open_directory(AT_FDCWD, ".");
    struct stat here, above;
    if (!at || fstat(at.get(), &here) != 0) return true; // not known: rather not
    for (;;) {
        if (same(here, directory)) return true;
        at = open_directory(at.get(), "..");
        if (!at || fstat(at.get(), &above) != 0) return true;
        if (same(here, above)) return false; // the root
        here = above;
    }
}

// Everything in a directory. Links go, never what they lead to, and other file systems stay.
bool empty_directory(tal_file directory) {
    struct stat about;
    if (!directory || fstat(directory.get(), &about) != 0) return false;
    if (!(about.st_mode & S_IWUSR) && fchmod(directory.get(), about.st_mode | S_IRWXU) != 0) return false;
    const std::unique_ptr<DIR, int (*)(DIR*)> listing(fdopendir(directory.get()), closedir);
    if (!listing) return false;
    const int at = directory.detach(); // the listing closes it
    for (errno = 0; const dirent* entry = readdir(listing.get()); errno = 0) {
        const char* name = entry->d_name;
        if (std::string_view(name) == "." || std::string_view(name) == "..") continue;
        struct stat inner;
        if (fstatat(at, name, &inner, AT_SYMLINK_NOFOLLOW) != 0) return false;
        const bool is_directory = S_ISDIR(inner.st_mode);
        if (is_directory && (inner.st_dev != about.st_dev || !empty_directory(open_directory(at, name)))) return false;
        if (unlinkat(at, name, is_directory ? AT_REMOVEDIR : 0) != 0) return false;
    }
    return errno == 0;
}

ref remove_tree(tal_t* x) {
    if (tal_eval_get_restricted()) return q_err(Q_ERR_ACCESS);
    std::string path = q_io_path_operand(x);
    if (path.empty()) return q_err(Q_ERR_TYPE);
    while (path.ends_with('/')) path.pop_back();
    const size_t slash = path.rfind('/');
    const std::string last = path.substr(slash == path.npos ? 0 : slash + 1);
    if (path.empty() || last == "." || last == "..") return q_err(Q_ERR_DOMAIN);
    // `//server` and `//server/share` name whole machines elsewhere.
    if (path.starts_with("//") && std::count(path.begin() + 2, path.end(), '/') < 2) return q_err(Q_ERR_DOMAIN);

    struct stat about, above;
    if (lstat(path.c_str(), &about) != 0) return q_io_error(path);
    if (S_ISLNK(about.st_mode)) return unlink(path.c_str()) == 0 ? share(x) : q_io_error(path);
    if (!S_ISDIR(about.st_mode)) return q_err(Q_ERR_DOMAIN);
    if (stat((path + "/..").c_str(), &above) != 0) return q_io_error(path);
    if (above.st_dev != about.st_dev || same(above, about) || holds_us(about)) return q_err(Q_ERR_DOMAIN);
    return empty_directory(open_directory(AT_FDCWD, path.c_str())) && rmdir(path.c_str()) == 0 ? share(x)
                                                                                               : q_io_error(path);
}

// A new folder in the one given, which nobody else may enter, by a name that nobody could foresee.
ref make_temporary_folder(tal_t* x) {
    if (tal_eval_get_restricted()) return q_err(Q_ERR_ACCESS);
    std::string path = q_io_path_operand(x);
    if (path.empty()) return q_err(Q_ERR_TYPE);
    path += "/tmp" + std::to_string(getpid()) + "_XXXXXX";
    return mkdtemp(path.data()) ? tal_charv(path) : q_io_error(path);
}

// Where a path leads to, without links: what a walk compares to see that it goes in circles.
ref real_path(tal_t* x) {
    if (tal_eval_get_restricted()) return q_err(Q_ERR_ACCESS);
    const std::string path = q_io_path_operand(x);
    if (path.empty()) return q_err(Q_ERR_TYPE);
    const std::unique_ptr<char, void (*)(void*)> real(realpath(path.c_str(), nullptr), free);
    return real ? tal_charv(real.get()) : q_io_error(path);
}

} // namespace

ref q_hdel(tal_t* x) {
    if (tal_eval_get_restricted()) return q_err(Q_ERR_ACCESS);
    if (!q_io_is_fsym(x)) return q_err(Q_ERR_TYPE);
    if (q_is_vl(x)) return q_provided.remove(x->i64);
    const std::string path = q_io_file_path(x);
    if (failure refused = q_io_change::refuses(path)) return refused;
    if (tal_path_is(path.c_str()) == TAL_PATH_DIR) { // without what a dead writer of a table has begun
        q_table_writer writer;
        if (failure problem = writer.open(path + "/")) return problem;
        if (failure problem = q_growth_settle(q_growth_note::path_in(path + "/"))) return problem;
    } else if (failure problem = q_table_settle(path)) {
        return problem;
    }
    q_journal::farewell old(path);
    if (remove(path.c_str()) != 0) return q_io_error(path);
    old.tell();
    return share(x);
}

void q_io_fs_register() {
    q_env_bind_native(".fs.i.rmtree", tal_fn_unary("rmtree", TAL_FN_RESTRICTED, remove_tree), 1);
    q_env_bind_native(".fs.i.mkdtemp", tal_fn_unary("mkdtemp", TAL_FN_RESTRICTED, make_temporary_folder), 1);
    q_env_bind_native(".fs.i.realpath", tal_fn_unary("realpath", TAL_FN_RESTRICTED, real_path), 1);
}
