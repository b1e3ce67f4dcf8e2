/*
 * Replaces the files of a stored table by way of two directory names, while readers go on opening
 * and listing them. A writer locks the directory, completes or discards what an earlier one left,
 * and puts its files into `.writing/`. A commit syncs them, renames that directory to `.written/`,
 * and then moves the files to their places one by one. That rename decides: what comes before it
 * can be thrown away, and what comes after it can be repeated. Readers take no lock; they try
 * `.written/` first and the plain path second. `open` has to come before any write, and the writes
 * before `commit`.
 */
#include "qlang/io/files/table_folder.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <filesystem>
#include <sys/stat.h>
#include <unistd.h>

#include "qlang/io/files/data_file.h"
#include "qlang/io/files/growth_note.h"
#include "qlang/values/damage.h"
#include "runtime/pool.h"
#include "vec/sym.h"
#include "vec/vec.h"

namespace {

constexpr std::string_view writing = ".writing/", written_whole = ".written/";

bool exists(const std::string& path) { return access(path.c_str(), F_OK) == 0; }

// A path that does not exist counts as removed, so cleaning up can be repeated.
bool remove_tree(const std::string& path) {
    std::error_code problem;
    std::filesystem::remove_all(path, problem);
    return !problem;
}

// A missing file is no failure; `out` then stays as it was.
failure column_names(const std::string& path, std::vector<std::string>* out) {
    q_data_file f;
    f.file = tal_file_open(path.c_str(), TAL_FILE_READ | TAL_FILE_REGULAR); // just this one, not a newer one
    if (!f.file) return {};
    if (failure problem = f.open(path)) return problem;
    const ref names = f.read();
    if (names.failed()) return names.share();
    for (int64_t i = 0; names->type == TAL_SYM && i < names->len; ++i)
        out->emplace_back(tal_sym_text(tal_sym_at(names, i)));
    return {};
}

// From `.written` to their places. It may have been begun before: a column that is not there any more has moved, and
// what belongs to it follows it.
failure move_into_place(const std::string& directory) {
    const std::string from = directory + std::string(written_whole);
    // ENOENT counts as moved: either an earlier run has moved the file, or the column has no such
    // companion.
    const auto move = [&](const std::string& name) {
        return rename((from + name).c_str(), (directory + name).c_str()) == 0 || errno == ENOENT;
    };
    std::vector<std::string> names, old;
    // `.d` moves last, so while it is here there may be more to move. Without it only the cleanup
    // below is left.
    if (exists(from + ".d")) {
        if (failure problem = column_names(from + ".d", &names)) return problem;
        if (column_names(directory + ".d", &old)) old.clear(); // damaged, and about to go
        for (const std::string& name : names) {
            // While the column still waits here, companions at its destination belong to the old
            // column. Once it has moved they may be the new ones, so a repeated run must not
            // unlink them.
            if (exists(from + name)) {
                for (std::string_view more : q_column_companions)
                    unlink((directory + name + std::string(more)).c_str());
                if (!move(name)) return q_io_error(directory);
            }
            for (std::string_view more : q_column_companions)
                if (!move(name + std::string(more))) return q_io_error(directory);
        }
        // With old columns `a b c` and new ones `a c`, `b` goes with its companions.
        for (const std::string& name : old) {
            if (std::ranges::find(names, name) != names.end()) continue;
            unlink((directory + name).c_str());
            for (std::string_view more : q_column_companions) unlink((directory + name + std::string(more)).c_str());
        }
        // Any earlier, and a repeated run would know neither the new names nor, from the old `.d`,
        // which columns to delete.
        if (!move(".d")) return q_io_error(directory);
    }
    unlink(q_growth_note::path_in(directory).c_str()); // of the old files
    return remove_tree(from) && tal_file_sync_dir(directory.c_str()) == TAL_OK ? failure()
                                                                               : failure(q_io_error(directory));
}

// What a dead writer has begun. The directory is locked.
failure finish(const std::string& directory) {
    if (exists(directory + std::string(written_whole))) {
        if (failure problem = move_into_place(directory)) return problem;
    }
    const std::string rest = directory + std::string(writing);
    if (exists(rest) && !remove_tree(rest)) return q_io_error(directory);
    // Comes last: where a table has just been moved into place, the note about its old files is
    // gone by now.
    return q_growth_recover(q_growth_note::path_in(directory));
}

} // namespace

tal_file q_open_stored(const std::string& path, int flags) {
    // Without a slash, rfind gives npos, and npos + 1 wraps to 0. So `t/price` is tried as
    // `t/.written/price`, and `price` as `.written/price`.
    const size_t name = path.rfind('/') + 1;
    if (tal_file newer =
            tal_file_open((path.substr(0, name) + std::string(written_whole) + path.substr(name)).c_str(), flags))
        return newer;
    // Files move from `.written/` to here, so one that has just left the first place is found at
    // the second.
    return tal_file_open(path.c_str(), flags);
}

tal_err_t q_list_stored(const std::string& directory, std::vector<std::string>& names) {
    std::vector<std::string> newer; // first: meanwhile they may move to the others
    // Usually there is no such directory, so the result is not looked at.
    tal_dir_list((directory + "/" + std::string(written_whole)).c_str(), newer);
    if (const tal_err_t problem = tal_dir_list(directory.c_str(), names)) return problem;
    std::erase_if(names, [](const std::string& name) {
        return name + "/" == writing || name + "/" == written_whole || q_growth_note::is_name(name);
    });
    if (newer.empty()) return TAL_OK;
    names.insert(names.end(), newer.begin(), newer.end());
    // A column can be in both lists while it is replaced. `unique` drops only neighbours, hence
    // the sort.
    std::ranges::sort(names);
    names.erase(std::unique(names.begin(), names.end()), names.end());
    return TAL_OK;
}

failure q_table_settle(const std::string& path) {
    const std::string directory = q_folder_of(path), note = q_growth_note::path_in(directory);
    // Asked before `open`, which can unlink the note.
    const bool grows = exists(note);
    if (!grows && !exists(directory + std::string(written_whole))) return {};
    // Opening a writer is enough to finish what was begun. It lives, and its lock with it, until
    // q_growth_settle has returned.
    q_table_writer writer;
    failure problem = writer.open(directory.empty() ? "./" : directory);
    return problem || !grows ? std::move(problem) : q_growth_settle(note);
}

// `at` has to end with a slash, since names are appended to it directly.
failure q_table_writer::open(const std::string& at) {
    directory = at;
    lock = tal_file_open_locked(directory.c_str(), TAL_FILE_READ);
    if (!lock && errno == ENOENT) {
        made = true;
        if (tal_mkdir_p(directory.c_str())) return q_io_error(directory);
        lock = tal_file_open_locked(directory.c_str(), TAL_FILE_READ);
    }
    if (!lock) return q_io_error(directory);
    return finish(directory);
}

// Another file, the last of `written`.
failure q_table_writer::begin(const std::string& name) {
    constexpr size_t most_open = 250;
    // Limits the open files. `sync` closes those in `written`; the ones that `write` has taken out
    // for its batch are not counted.
    if (written.size() >= most_open) {
        if (failure problem = sync()) return problem;
    }
    const std::string folder = directory + std::string(writing);
    if (!staged && tal_mkdir(folder.c_str())) return q_io_error(directory);
    staged = true;
    const tal_file& file =
        written.emplace_back(tal_file_open((folder + name).c_str(), TAL_FILE_WRITE | TAL_FILE_CREATE));
    return file ? failure() : failure(q_io_error(directory + name));
}

failure q_table_writer::write(const std::string& name, std::initializer_list<byte_span> pieces) {
    return write({{name, pieces}});
}

failure q_table_writer::write(const std::vector<whole_file>& files) {
    constexpr size_t together = 64, long_file = 4 << 20;
    for (size_t from = 0; from < files.size(); from += together) {
        const size_t n = std::min(together, files.size() - from);
        std::vector<tal_file> open;
        for (size_t i = 0; i < n; ++i) {
            if (failure problem = begin(files[from + i].name)) return problem;
            // Taken out of `written`, so that a `sync` in the next `begin` cannot close a file
            // that is still to be filled.
            open.push_back(std::move(written.back()));
            written.pop_back();
        }
        std::atomic<int> reason = 0;
        std::atomic<size_t> refused = 0;
        const auto refuse = [&](size_t i) {
            refused = from + i;
            // Zero means that nothing failed, so EIO stands in for a missing errno. As errno
            // belongs to a thread, it is carried over and set again below.
            reason = errno ? errno : EIO;
        };
        const auto write_one = [&](size_t i) {
            size_t bytes = 0;
            for (byte_span piece : files[from + i].pieces) {
                bytes += piece.size();
                if (tal_file_fill(open[i], piece.data(), piece.size())) return refuse(i);
            }
            // The disk begins at once, while others are still copied.
            if (n > 1 && bytes >= long_file && (tal_file_drain(open[i]) || tal_file_sync(open[i]))) refuse(i);
        };
        bool all = true;
        if (n == 1) write_one(0);
        else all = parallel_each(int64_t(n), [&](uint32_t, int64_t i) { write_one(size_t(i)); });
        if (reason) {
            errno = reason;
            return q_io_error(directory + files[refused].name);
        }
        if (!all) return q_err(Q_ERR_STOP);
        std::ranges::move(open, std::back_inserter(written));
    }
    return {};
}

// Finds a file only between its `write` and `commit`, which renames the directory.
tal_file q_table_writer::written_file(const std::string& name) const {
    return tal_file_open((directory + std::string(writing) + name).c_str(), TAL_FILE_READ | TAL_FILE_REGULAR);
}

failure q_table_writer::sync() {
    const bool drained = std::ranges::none_of(written, tal_file_drain);
    const tal_err_t problem = drained ? tal_files_sync(written) : TAL_ERR_IO;
    written.clear();
    return problem ? failure(q_io_error(directory)) : failure();
}

failure q_table_writer::commit() {
    const std::string from = directory + std::string(writing), to = directory + std::string(written_whole);
    if (failure problem = sync()) return problem;
    // The last moment at which the new table can still be given up.
    if (failure damage = q_damage()) return damage;
    if (tal_file_sync_dir(from.c_str()) || rename(from.c_str(), to.c_str()) != 0) return q_io_error(directory);
    // From here on the table is the new one, so the destructor must remove neither the directory
    // nor the files, even if a later step fails.
    const bool is_new = std::exchange(made, false);
    staged = false;
    if (tal_file_sync_dir(directory.c_str()) || (is_new && tal_file_sync_dir((directory + "..").c_str())))
        return q_io_error(directory);
    return move_into_place(directory);
}

q_table_writer::~q_table_writer() {
    try {
        const std::string folder = directory + std::string(writing);
        std::vector<std::string> names;
        if (staged) tal_dir_list(folder.c_str(), names);
        written.clear();
        // An unlinked file keeps its storage until its last handle is closed. Those synced earlier
        // are closed already, so all are opened again by name before the tree is removed.
        for (const std::string& name : names) written.push_back(tal_file_open((folder + name).c_str(), TAL_FILE_READ));
        if (staged) remove_tree(folder);
        if (!names.empty()) tal_files_abandon(std::move(written));
    } catch (const std::bad_alloc&) { // the next writer removes it
    }
    if (made) rmdir(directory.c_str()); // unless another one has use for it
}

// A rename keeps the inode, so moving `.d` from `.written/` to its place is no new version. The
// handle in `names` keeps its inode in use, so a newer file cannot get the same number.
bool q_table_version::is_current() const {
    struct stat mine, now;
    const tal_file latest = file_of_names();
    return names && latest && fstat(names.get(), &mine) == 0 && fstat(latest.get(), &now) == 0 &&
           mine.st_ino == now.st_ino && mine.st_dev == now.st_dev;
}
