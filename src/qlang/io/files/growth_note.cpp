#include "qlang/io/files/growth_note.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <libdeflate.h>
#include <mutex>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>
#include <xxhash.h>
#include <zlib.h>

#include "qlang/io/files/data_file.h"
#include "qlang/io/wire/number_bytes.h"

std::atomic<uint64_t> q_machine_restarts;

namespace {

// The head of a note, in words of 8 bytes. Inodes and names of the files follow, then the records.
enum : size_t { magic_at, start_at, inode_at, state_at, count_at, names_at, sum_at, head_words };
constexpr uint64_t magic = 0x31676e69776f7267; // growing1
constexpr size_t page = 4096, file_words = sizeof(q_growing_file) / 8;
static_assert(sizeof(q_growing_file) == 24);

size_t record_words(size_t files) { return 2 + files * file_words; } // checksum, turn, files

// A number that another start of the machine will not have. Where the system tells none, files stay what they say.
uint64_t this_start() {
    static const uint64_t id = [] {
        std::string text;
        if (const char* given = getenv("TAL_MACHINE_START")) text = given; // tests
        else tal_file_read("/proc/sys/kernel/random/boot_id", text);
        return uint64_t(q_checksum(0, text.data(), text.size())) << 32 | q_checksum(1, text.data(), text.size());
    }();
    return id + q_machine_restarts;
}

std::string folder_of(const std::string& path) { return path.substr(0, path.rfind('/') + 1); }

uint64_t checksum_of(uint64_t turn, const std::vector<q_growing_file>& files) {
    return XXH3_64bits_withSeed(files.data(), files.size() * sizeof(q_growing_file), turn);
}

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

} // namespace

uint32_t q_checksum(uint32_t before, const void* bytes, size_t n) { return libdeflate_crc32(before, bytes, n); }
uint32_t q_checksum_behind(uint32_t before, uint32_t both, int64_t n) {
    return both ^ uint32_t(crc32_combine(before, 0, n));
}

std::string q_growth_note::path_of(const std::string& file) {
    const size_t name = file.rfind('/') + 1;
    return file.substr(0, name) + "." + file.substr(name) + ".growing";
}

bool q_growth_note::open(const std::string& path, bool to_write) {
    const tal_file file =
        tal_file_open(path.c_str(), TAL_FILE_READ | TAL_FILE_REGULAR | (to_write ? TAL_FILE_WRITE : 0));
    struct stat about;
    if (!file || fstat(file.get(), &about) != 0 || about.st_size % int64_t(page)) return false;
    if (!(to_write ? mapped.open_to_write(file, size_t(about.st_size)) : mapped.open(file))) return false;
    const size_t words = mapped.bytes.size() / 8, count = word(count_at), names = word(names_at);
    if (word(magic_at) != magic || count > words || names > mapped.bytes.size()) return false;
    records_at = head_words + count + (names + 7) / 8;
    if (records_at + 4 * record_words(count) > words) return false;
    const uint8_t* at = mapped.bytes.data();
    uint32_t sum = q_checksum(0, at, state_at * 8);
    sum = q_checksum(sum, at + count_at * 8, (sum_at - count_at) * 8);
    if (q_checksum(sum, at + head_words * 8, (records_at - head_words) * 8) != word(sum_at)) return false;
    copied = word(inode_at) != about.st_ino;
    changed_at = about.st_ctim.tv_sec;
    const char* name = reinterpret_cast<const char*>(at + (head_words + count) * 8);
    for (size_t i = 0; i < count; ++i) {
        members.push_back({name, word(head_words + i)});
        name += members.back().name.size() + 1;
    }
    return true;
}

bool q_growth_note::make(const std::string& path, std::vector<member> of, const q_growth_record& now,
                         const struct stat& like) {
    const tal_file file(::open(path.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0666));
    struct stat about;
    if (!file || fstat(file.get(), &about) != 0) return false;
    // Who may write the data may write the note.
    const bool same_owner = about.st_uid == like.st_uid && about.st_gid == like.st_gid;
    if ((!same_owner && fchown(file.get(), like.st_uid, like.st_gid) != 0 && errno != EPERM) ||
        fchmod(file.get(), like.st_mode & 0666) != 0)
        return false;
    members = std::move(of);
    std::string names;
    for (const member& m : members) names.append(m.name).append(1, '\0');
    records_at = head_words + members.size() + (names.size() + 7) / 8;
    std::vector<uint64_t> all((records_at + 4 * record_words(members.size()) + page / 8 - 1) / (page / 8) * (page / 8));
    all[magic_at] = magic;
    all[start_at] = this_start();
    all[inode_at] = about.st_ino;
    all[count_at] = members.size();
    all[names_at] = names.size();
    for (size_t i = 0; i < members.size(); ++i) all[head_words + i] = members[i].inode;
    std::memcpy(&all[head_words + members.size()], names.data(), names.size());
    uint32_t sum = q_checksum(0, all.data(), state_at * 8);
    sum = q_checksum(sum, &all[count_at], (sum_at - count_at) * 8);
    all[sum_at] = q_checksum(sum, &all[head_words], (records_at - head_words) * 8);
    // All pages are written, as a full disk has none for those that are first touched where they are mapped.
    if (tal_file_write_at(file, all.data(), all.size() * 8, 0) || !mapped.open_to_write(file, all.size() * 8) ||
        (write(SYNCED, now), write(NOW, now), tal_file_sync(file)) ||
        tal_file_sync_dir((folder_of(path) + ".").c_str())) {
        unlink(path.c_str());
        return false;
    }
    return true;
}

void q_growth_note::end(const std::string& path) const {
    state() |= ENDED;
    unlink(path.c_str());
}

bool q_growth_note::is_at(const tal_file& place) const {
    struct stat about;
    return fstat(place.get(), &about) == 0 && (copied || about.st_ino == word(inode_at));
}

bool q_growth_note::is_of_this_start() const { return word(start_at) == this_start(); }

size_t q_growth_note::place_of(kind which, size_t slot) const {
    return records_at + (size_t(which) * 2 + slot) * record_words(members.size());
}

bool q_growth_note::read_slot(kind which, size_t slot, q_growth_record* out) const {
    size_t at = place_of(which, slot);
    const uint64_t sum = word(at++);
    out->turn = word(at++);
    out->files.resize(members.size());
    for (q_growing_file& file : out->files) {
        std::array<uint64_t, file_words> words;
        for (uint64_t& x : words) x = word(at++).load(std::memory_order_relaxed);
        file = std::bit_cast<q_growing_file>(words);
    }
    return out->turn && sum == checksum_of(out->turn, out->files);
}

uint64_t q_growth_note::turn(kind which) const {
    return std::max<uint64_t>(word(place_of(which, 0) + 1), word(place_of(which, 1) + 1));
}

bool q_growth_note::read(kind which, q_growth_record* out) const {
    for (int tries = 0; tries < 100; ++tries) { // its writer may be at the one that we look at, and then at the other
        const size_t newer = word(place_of(which, 1) + 1) > word(place_of(which, 0) + 1);
        if (read_slot(which, newer, out) || read_slot(which, 1 - newer, out)) return true;
    }
    return false;
}

void q_growth_note::write(kind which, const q_growth_record& record) const {
    const size_t older = word(place_of(which, 1) + 1) < word(place_of(which, 0) + 1);
    const size_t sum = place_of(which, older), turn = sum + 1;
    word(turn).store(0, std::memory_order_relaxed); // of a writer that dies now the other record stays the newer one
    std::atomic_thread_fence(std::memory_order_release);
    size_t at = turn + 1;
    for (const q_growing_file& file : record.files)
        for (uint64_t x : std::bit_cast<std::array<uint64_t, file_words>>(file))
            word(at++).store(x, std::memory_order_relaxed);
    word(sum).store(checksum_of(record.turn, record.files), std::memory_order_relaxed);
    word(turn).store(record.turn, std::memory_order_release);
}

std::optional<q_growth_record> q_growth_note::proven(const std::string& folder) const {
    if (state() & ENDED) return std::nullopt;
    std::vector<tal_file> files;
    std::vector<int64_t> sizes; // -1 for files that have been replaced
    for (const member& m : members) {
        struct stat about;
        files.push_back(tal_file_open((folder + m.name).c_str(), TAL_FILE_READ | TAL_FILE_REGULAR));
        // The writer and its note change a file within a second or two. Who changed it long after, as by copying a backup
        // over it, knew nothing of the note; and by then the system had brought what was there to the disk.
        constexpr int64_t long_after = 60;
        const bool there = files.back() && fstat(files.back().get(), &about) == 0 &&
                           (copied || (about.st_ino == m.inode && about.st_ctim.tv_sec <= changed_at + long_after));
        sizes.push_back(there ? about.st_size : -1);
    }
    std::optional<q_growth_record> best;
    for (kind which : {SYNCED, NOW}) {
        for (size_t slot : {0, 1}) {
            q_growth_record one;
            if (!read_slot(which, slot, &one)) continue;
            bool whole = true;
            for (size_t i = 0; whole && which == NOW && i < files.size(); ++i) {
                const q_growing_file& f = one.files[i];
                whole = sizes[i] < 0 || (sizes[i] >= f.size && has_sum(files[i], f.synced, f.size, f.sum));
            }
            for (q_growing_file& f : one.files) f.size = whole ? f.size : f.synced;
            const auto size = [](const q_growing_file& f) { return f.size; };
            if (!best || std::ranges::lexicographical_compare(best->files, one.files, {}, size, size))
                best = std::move(one);
        }
    }
    for (size_t i = 0; best && i < files.size(); ++i) {
        if (sizes[i] < 0) best->files[i].size = -1;
        else if (sizes[i] < best->files[i].size) return std::nullopt; // others have changed it since
    }
    return best;
}

// Whether a note stands there that an earlier start of the machine has left.
static tal_file left_note(const std::string& path) {
    uint64_t start[2];
    tal_file there = tal_file_open(path.c_str(), TAL_FILE_READ | TAL_FILE_REGULAR);
    if (there && q_io_read_at(there.get(), reinterpret_cast<uint8_t*>(start), sizeof start, 0) == sizeof start &&
        start[start_at] != this_start())
        return there;
    return {};
}

std::optional<q_growing_file> q_growth_proven(const std::string& path, const tal_file& file) {
    const std::string folder = folder_of(path), name = path.substr(folder.size());
    if (name.starts_with('.')) return std::nullopt; // nothing is added to those
    for (const std::string& beside : {q_growth_note::path_in(folder), q_growth_note::path_of(path)}) {
        struct stat about;
        const tal_file there = left_note(beside);
        if (!there || fstat(there.get(), &about) != 0) continue;
        // All columns of a table ask for the same note.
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
            if (!last.note.open(beside)) continue;
            last.id = id;
            last.proven = last.note.proven(folder);
        }
        if (!last.proven || fstat(file.get(), &about) != 0) continue;
        for (size_t i = 0; i < last.note.members.size(); ++i) {
            const q_growth_note::member& m = last.note.members[i];
            const q_growing_file& as = last.proven->files[i];
            if (m.name == name && as.size >= 0 && as.size <= about.st_size &&
                (last.note.is_copy() || m.inode == about.st_ino))
                return as;
        }
    }
    return std::nullopt;
}

int64_t q_growth_synced(const std::string& path) {
    q_growth_note note;
    q_growth_record record;
    const bool known = note.open(path) && note.members.size() == 1 && note.read(q_growth_note::SYNCED, &record);
    return known ? record.files[0].size : 0;
}

failure q_growth_settle(const std::string& path) {
    if (access(path.c_str(), F_OK) != 0) return {};
    const tal_file place = tal_file_open_locked(path.c_str(), TAL_FILE_READ | TAL_FILE_WRITE | TAL_FILE_REGULAR);
    if (!place) return errno == ENOENT ? failure() : failure(q_io_error(path));
    q_growth_note note;
    if (!note.open(path, true)) { // its writer died before it wrote anything else
        return unlink(path.c_str()) == 0 ? failure() : failure(q_io_error(path));
    }
    const std::string folder = folder_of(path);
    std::optional<q_growth_record> proven;
    if (!note.is_of_this_start()) proven = note.proven(folder);
    for (size_t i = 0; i < note.members.size(); ++i) {
        const std::string name = folder + note.members[i].name;
        const tal_file file = tal_file_open(name.c_str(), TAL_FILE_READ | TAL_FILE_WRITE | TAL_FILE_REGULAR);
        if (!file) continue;
        if ((proven && proven->files[i].size >= 0 && !cut(file, proven->files[i])) || tal_file_sync(file))
            return q_io_error(name);
    }
    note.end(path);
    return tal_file_sync_dir((folder + ".").c_str()) ? failure(q_io_error(path)) : failure();
}

failure q_growth_recover(const std::string& path) {
    q_growth_note note;
    if (!left_note(path)) return {};
    // A copy that does not fit together stays one for its readers.
    const bool in_pieces = note.open(path) && note.is_copy() && !note.proven(folder_of(path));
    return in_pieces ? failure() : q_growth_settle(path);
}
