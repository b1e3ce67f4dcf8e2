// What a note proves of its files after the machine has started anew, and how they come to stand by themselves again.
#include <algorithm>
#include <array>
#include <cerrno>
#include <mutex>
#include <sys/stat.h>
#include <unistd.h>

#include "qlang/io/files/column_map.h"
#include "qlang/io/files/data_file.h"
#include "qlang/io/files/growth_note.h"
#include "qlang/io/wire/number_bytes.h"

namespace {

bool has_sum(const tal_file& file, int64_t from, int64_t to, uint32_t expected) {
    std::vector<uint8_t> bytes(size_t(std::min<int64_t>(to - from, 1 << 20)));
    uint32_t sum = 0;
    while (from < to) {
        const int64_t n = std::min(to - from, int64_t(bytes.size()));
        if (q_io_read_at(file.get(), bytes.data(), n, from) != n) return false;
        sum = q_checksum(sum, bytes.data(), size_t(n));
        from += n;
    }
    return sum == expected;
}

// The file as it counts, with a header that says so.
bool cut(const tal_file& file, const q_growing_file& as) {
    struct stat about;
    if (fstat(file.get(), &about) != 0 || (about.st_size > as.size && ftruncate(file.get(), as.size) != 0))
        return false;
    uint8_t head[q_vector_head_bytes];
    if (as.head_at == as.no_head) return true;
    if (q_io_read_at(file.get(), head, sizeof head, as.head_at) < q_symbols_begin) return false;
    head[3] = as.attribute;
    if (head[0] == 0xff) return !tal_file_write_at(file, head + 3, 1, as.head_at + 3); // symbols, which need no count
    head[4] = 0;
    const int64_t width = head[2] > TAL_TIME ? 8 : tal_type_sizes[head[2]];
    wire_store(head + 8, (as.size - as.head_at - int64_t(sizeof head)) / width, false);
    return !tal_file_write_at(file, head, sizeof head, as.head_at);
}

// Whether somebody has written all of a file that is longer than its note can prove: its header counts exactly what it
// holds, and no sector behind `from` ends as one does that the disk has of an earlier time, in zeros.
bool is_written_whole(const tal_file& file, int64_t from) {
    q_data_file f;
    f.file = tal_file_open_again(file, TAL_FILE_READ);
    q_mapped_file all;
    if (!f.file || !all.open(f.file)) return false;
    if (f.open("")) { // a text
        const byte_span more = all.bytes.subspan(size_t(from));
        return more.back() == '\n' && std::ranges::find(more, 0) == more.end();
    }
    if (f.zipped) return false;
    constexpr int64_t sector = 512; // what a disk writes whole
    const bool symbols = f.kind == q_data_file::object && f.type == TAL_SYM;
    int64_t items = 0, last = 16; // bytes of a sector, of which one must not be zero
    if (symbols) {
        items = std::count(all.bytes.begin() + q_symbols_begin, all.bytes.end(), 0);
        last = 2; // a text ends in one
    } else if (f.kind == q_data_file::object) {
        if (f.type != TAL_LIST || f.whole_end(q_symbols_begin, &items) != f.size) return false;
    } else if (f.head_at >= 0) {
        items = wire_load<int64_t>(q_bytes(f.head).data() + 8, false);
        last = f.kind == q_data_file::vector ? tal_type_sizes[f.type] : 8;
    }
    const int64_t whole = f.adding ? f.at + f.count * last : f.size; // what a dead writer began does not count
    if (items != f.count || whole < from) return false;
    for (int64_t end; from < whole; from = end) {
        end = std::min(whole, (from / sector + 1) * sector);
        const byte_span ending =
            all.bytes.subspan(size_t(std::max(from, end - last)), size_t(std::min(end - from, last)));
        if (std::ranges::count(ending, 0) == std::ssize(ending)) return false;
    }
    return true;
}

// Where the note stands about a file that grows by itself; of an earlier start, if `left`. Empty when there is none.
std::string own_note(const tal_file& file, const std::string& path, bool left = false) {
    std::vector<std::string> places = q_growth_note::told_places(file);
    if (places.empty()) places = {q_growth_note::path_beside(path)};
    for (const std::string& place : places) {
        q_growth_note note;
        if ((!left || q_growth_note::left_at(place)) && note.open(place) && note.is_about(file)) return place;
    }
    return "";
}

} // namespace

// The writer and its note change a file within a second or two. Who changed it long after knew nothing of the note; and by
// then the system had brought what was there to the disk.
bool q_growth_note::is_changed_later(const struct stat& file) const {
    constexpr int64_t long_after = 60;
    return !copied && file.st_ctim.tv_sec > changed_at + long_after;
}

std::optional<q_growing_file> q_growth_note::unfinished(const tal_file& text) const {
    q_growth_record now;
    struct stat about;
    if (state() & ENDED || !read(NOW, &now) || fstat(text.get(), &about) != 0 || is_changed_later(about))
        return std::nullopt;
    const q_growing_file& f = now.files.back();
    const bool is_begun = about.st_size > f.size && about.st_size <= f.size + int64_t(f.to_come);
    return is_begun ? std::optional(f) : std::nullopt;
}

std::optional<q_growth_record> q_growth_note::proven(const std::string& folder, const tal_file* only) const {
    q_growth_record synced;
    const std::vector<tal_file> files = open_files(folder, TAL_FILE_READ, only);
    if (files.empty() || state() & ENDED || has_other_list(folder) || !read(SYNCED, &synced)) return std::nullopt;
    std::vector<int64_t> sizes;
    for (size_t i = 0; i < files.size(); ++i) {
        struct stat about;
        q_growing_file now = synced.files[i];
        if (!now.see_last(files[i]) || now.last != synced.files[i].last || fstat(files[i].get(), &about) != 0 ||
            about.st_size < now.size || is_changed_later(about))
            return std::nullopt;
        sizes.push_back(about.st_size);
    }
    std::optional<q_growth_record> best;
    for (kind which : {SYNCED, NOW}) {
        for (size_t slot : {0, 1}) {
            q_growth_record one;
            if (!read_slot(which, slot, &one)) continue;
            bool whole = true;
            for (size_t i = 0; whole && which == NOW && i < files.size(); ++i) {
                const q_growing_file& f = one.files[i];
                whole = sizes[i] >= f.size && has_sum(files[i], f.synced, f.size, f.sum);
            }
            for (q_growing_file& f : one.files) f.size = whole ? f.size : f.synced;
            const auto size = [](const q_growing_file& f) { return f.size; };
            if (!best || std::ranges::lexicographical_compare(best->files, one.files, {}, size, size))
                best = std::move(one);
        }
    }
    const bool replaced = sizes.size() == 1 && sizes[0] > best->files[0].size;
    if (replaced && is_written_whole(files[0], best->files[0].size)) return std::nullopt;
    return best;
}

std::optional<q_growing_file> q_growth_proven(const std::string& path, const tal_file& file) {
    const std::string folder = q_folder_of(path), name = path.substr(folder.size());
    if (name.starts_with('.')) return std::nullopt; // nothing is added to those
    if (const std::string place = own_note(file, path); !place.empty()) {
        q_growth_note note;
        if (!note.open(place)) return std::nullopt;
        if (note.is_of_this_start()) return note.unfinished(file);
        const std::optional<q_growth_record> proven = note.proven(folder, &file);
        return proven ? std::optional(proven->files.back()) : std::nullopt;
    }
    // All columns of a table ask for the same note.
    struct stat about;
    const std::string beside = q_growth_note::path_in(folder);
    const tal_file there = q_growth_note::left_at(beside);
    if (!there || fstat(there.get(), &about) != 0) return std::nullopt;
    static std::mutex lock;
    static struct {
        std::array<int64_t, 5> id;
        q_growth_note note;
        std::optional<q_growth_record> proven;
    } last;
    const std::lock_guard guard(lock);
    const std::array<int64_t, 5> id = {int64_t(about.st_dev), int64_t(about.st_ino), about.st_ctim.tv_sec,
                                       about.st_ctim.tv_nsec, int64_t(q_machine_restarts)};
    if (id != last.id) {
        last = {};
        if (!last.note.open(beside)) return std::nullopt;
        last.id = id;
        last.proven = last.note.proven(folder);
    }
    if (!last.proven || fstat(file.get(), &about) != 0) return std::nullopt;
    for (size_t i = 0; i < last.note.members.size(); ++i) {
        const q_growth_note::member& m = last.note.members[i];
        const q_growing_file& as = last.proven->files[i];
        if (m.name == name && as.size <= about.st_size && (last.note.is_copy() || m.inode == about.st_ino)) return as;
    }
    return std::nullopt;
}

int64_t q_growth_synced(const tal_file& file) {
    q_growth_note note;
    q_growth_record record;
    const bool known =
        note.open(q_growth_note::path_of(file)) && note.is_about(file) && note.read(q_growth_note::SYNCED, &record);
    return known ? record.files.back().size : 0;
}

failure q_growth_settle(const std::string& path, const tal_file* only) {
    if (access(path.c_str(), F_OK) != 0) return {};
    const tal_file place = tal_file_open_locked(path.c_str(), TAL_FILE_READ | TAL_FILE_WRITE | TAL_FILE_REGULAR);
    if (!place) return errno == ENOENT ? failure() : failure(q_io_error(path));
    const q_mapped_writing writing;
    q_growth_note note;
    if (!note.open(path, true)) { // its writer died before it wrote anything else
        return unlink(path.c_str()) == 0 ? failure() : failure(q_io_error(path));
    }
    const std::string folder = q_folder_of(path);
    std::optional<q_growth_record> proven;
    if (!note.is_of_this_start()) proven = note.proven(folder, only);
    const std::vector<tal_file> files = note.open_files(folder, TAL_FILE_READ | TAL_FILE_WRITE, only);
    for (size_t i = 0; i < files.size(); ++i) {
        if ((proven && !cut(files[i], proven->files[i])) || tal_file_sync(files[i]))
            return q_io_error(folder + note.members[i].name);
    }
    // Files that have been moved are on the disk when everything is.
    if (files.empty() && note.is_of_this_start() && syncfs(place.get()) != 0) return q_io_error(path);
    note.end(path);
    return tal_file_sync_dir((folder + ".").c_str()) ? failure(q_io_error(path)) : failure();
}

failure q_growth_recover(const std::string& path, const tal_file* only) {
    q_growth_note note;
    if (!q_growth_note::left_at(path)) return {};
    // A copy that does not fit together stays one for its readers.
    const bool in_pieces = note.open(path) && note.is_copy() && !note.proven(q_folder_of(path), only);
    return in_pieces ? failure() : q_growth_settle(path, only);
}

failure q_growth_settle(const tal_file& file, const std::string& path) {
    const std::string place = own_note(file, path);
    return place.empty() ? failure() : q_growth_settle(place, &file);
}
failure q_growth_recover(const tal_file& file, const std::string& path) {
    const std::string place = own_note(file, path, true);
    return place.empty() ? failure() : q_growth_recover(place, &file);
}
