/*
 * A note is a fixed head, two words of identity for each file, their names and four record slots,
 * all reached as 8-byte words of one mapping. `make` or `open` has to succeed on a fresh object
 * before the slots are used, as they set the mapping, `members` and `records_at`, from which the
 * place of a slot is reckoned. After that `write` and `read` share the slots without a lock: turns
 * and checksums tell a whole record from a half-written one. `path_of` finds the note of a file by
 * its attribute, its present name and its inode.
 */
#include "qlang/io/files/growth_note.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <climits>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <libdeflate.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>
#include <xxhash.h>
#include <zlib.h>

#include "qlang/io/files/data_file.h"
#include "qlang/io/wire/number_bytes.h"

std::atomic<uint64_t> q_machine_restarts;

namespace {

// The head of a note, in words of 8 bytes. Inodes and names of the files follow, then the records.
enum : size_t { magic_at, start_at, inode_at, state_at, count_at, names_at, list_at, sum_at, head_words };
constexpr uint64_t magic = 0x32676e69776f7267; // growing2
constexpr const char* note_attribute = "user.growing";
// Exactly four words and no padding: records are hashed as raw bytes and copied word by word, so a
// stray byte would spoil the checksum.
constexpr size_t page = 4096, file_words = sizeof(q_growing_file) / 8;
static_assert(sizeof(q_growing_file) == 32);

// With one file that is 2 + 4 = 6 words, so its four slots take 24.
size_t record_words(size_t files) { return 2 + files * file_words; } // checksum, turn, files

// A number that another start of the machine will not have. Where the system tells none, files stay what they say.
uint64_t this_start() {
    // Worked out once in a process. Restarts that tests pretend are added at each call instead, so
    // they take effect at once.
    static const uint64_t id = [] {
        std::string text;
        if (const char* given = getenv("TAL_MACHINE_START")) text = given; // tests
        else tal_file_read("/proc/sys/kernel/random/boot_id", text);
        return uint64_t(q_checksum(0, text.data(), text.size())) << 32 | q_checksum(1, text.data(), text.size());
    }();
    return id + q_machine_restarts;
}

// The turn is the seed, so the files of one turn never pass with the number of another, except by
// a chance collision.
uint64_t checksum_of(uint64_t turn, const std::vector<q_growing_file>& files) {
    return XXH3_64bits_withSeed(files.data(), files.size() * sizeof(q_growing_file), turn);
}

// A table's list of columns, which stays as it is while rows are added. 0 where there is none.
uint64_t list_written(const std::string& folder) {
    struct stat about;
    if (stat((folder + ".d").c_str(), &about) != 0) return 0;
    return uint64_t(about.st_mtim.tv_sec * 1'000'000'000 + about.st_mtim.tv_nsec);
}

// Asks by descriptor, so a file that was renamed after it was opened gives its present name. The
// link's text has no closing zero, hence the length; a failed call gives an empty string.
std::string real_path(const tal_file& file) {
    char path[PATH_MAX];
    const ssize_t n = readlink(("/proc/self/fd/" + std::to_string(file.get())).c_str(), path, sizeof path);
    return {path, size_t(std::max<ssize_t>(n, 0))};
}

} // namespace

uint32_t q_checksum(uint32_t before, const void* bytes, size_t n) { return libdeflate_crc32(before, bytes, n); }
// Combining with 0 moves `first` over n bytes, and what remains is an exclusive or. That undoes
// itself, so the same function also takes the first part out of a checksum of all.
uint32_t q_checksum_joined(uint32_t first, uint32_t last, int64_t n) {
    return last ^ uint32_t(crc32_combine(first, 0, n));
}

bool q_growing_file::see_last(const tal_file& file) {
    uint8_t bytes[page];
    // At most one page that ends at `size` is looked at: with 10000 bytes and a head at 0, it is
    // the 4096 from 5904 on. Where nothing lies behind the head, n is 0 and `last` stays 0 without
    // a read.
    const int64_t first = head_at == no_head ? q_symbols_begin : head_at + q_vector_head_bytes; // headers change
    const int64_t n = std::clamp<int64_t>(size - first, 0, sizeof bytes);
    last = 0;
    if (n && q_io_read_at(file.get(), bytes, n, size - n) != n) return false;
    last = q_checksum(0, bytes, size_t(n));
    return true;
}

q_growth_note::member q_growth_note::member::of(const tal_file& file, std::string name, int64_t* size) {
    struct statx about;
    // Zeros stand for a file that can't be asked, and `size` is then left as the caller had it.
    if (statx(file.get(), "", AT_EMPTY_PATH, STATX_INO | STATX_BTIME | STATX_SIZE, &about) != 0)
        return {std::move(name), 0, 0};
    if (size) *size = int64_t(about.stx_size);
    return {std::move(name), about.stx_ino, about.stx_btime.tv_sec * 1'000'000'000 + about.stx_btime.tv_nsec};
}

bool q_growth_note::open(const std::string& path, bool to_write) {
    const tal_file file =
        tal_file_open(path.c_str(), TAL_FILE_READ | TAL_FILE_REGULAR | (to_write ? TAL_FILE_WRITE : 0));
    struct stat about;
    if (!file || fstat(file.get(), &about) != 0 || about.st_size % int64_t(page)) return false;
    if (!(to_write ? mapped.open_to_write(file, size_t(about.st_size)) : mapped.open(file))) return false;
    // Both counts come from the file, so they are bounded by its length before anything is
    // reckoned from them.
    const size_t words = mapped.bytes.size() / 8, count = word(count_at), names = word(names_at);
    if (word(magic_at) != magic || count > words || names > mapped.bytes.size()) return false;
    records_at = head_words + 2 * count + (names + 7) / 8;
    if (records_at + 4 * record_words(count) > words) return false;
    const uint8_t* at = mapped.bytes.data();
    // The state is left out because it changes while the note is in use, and the records because
    // each has its own checksum.
    uint32_t sum = q_checksum(0, at, state_at * 8);
    sum = q_checksum(sum, at + count_at * 8, (sum_at - count_at) * 8);
    if (q_checksum(sum, at + head_words * 8, (records_at - head_words) * 8) != word(sum_at)) return false;
    copied = word(inode_at) != about.st_ino;
    changed_at = about.st_ctim.tv_sec;
    const char* name = reinterpret_cast<const char*>(at + (head_words + 2 * count) * 8);
    // Names lie one behind the other, each closed by a zero byte. Members are appended, so the
    // object must have none yet.
    for (size_t i = 0; i < count; ++i) {
        members.push_back({name, word(head_words + 2 * i), int64_t(word(head_words + 2 * i + 1))});
        name += members.back().name.size() + 1;
    }
    return true;
}

bool q_growth_note::make(const std::string& path, std::vector<member> of, const q_growth_record& now,
                         const struct stat& like) {
    // An existing note is never overwritten: then the call fails here and leaves it alone.
    const tal_file file(::open(path.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0666));
    struct stat about;
    if (!file || fstat(file.get(), &about) != 0) return false;
    // Who may write the data may write the note.
    const bool same_owner = about.st_uid == like.st_uid && about.st_gid == like.st_gid;
    // Only a privileged process may give a file away, so EPERM is accepted and the note keeps its
    // maker as owner.
    if ((!same_owner && fchown(file.get(), like.st_uid, like.st_gid) != 0 && errno != EPERM) ||
        fchmod(file.get(), like.st_mode & 0666) != 0)
        return false;
    members = std::move(of);
    std::string names;
    for (const member& m : members) names.append(m.name).append(1, '\0');
    const size_t names_begin = head_words + 2 * members.size();
    // For one file named v, the names take 2 bytes, rounded up to a word, and the records begin at
    // 8 + 2 + 1 = 11. They end at word 35, which the next line rounds up to 512, a full page. Both
    // `members` and `records_at` must be right before the first `write`.
    records_at = names_begin + (names.size() + 7) / 8;
    std::vector<uint64_t> all((records_at + 4 * record_words(members.size()) + page / 8 - 1) / (page / 8) * (page / 8));
    all[magic_at] = magic;
    all[start_at] = this_start();
    all[inode_at] = about.st_ino;
    all[count_at] = members.size();
    all[names_at] = names.size();
    all[list_at] = is_of_table(path) ? list_written(q_folder_of(path)) : 0;
    for (size_t i = 0; i < members.size(); ++i) {
        all[head_words + 2 * i] = members[i].inode;
        all[head_words + 2 * i + 1] = uint64_t(members[i].born);
    }
    std::memcpy(&all[names_begin], names.data(), names.size());
    uint32_t sum = q_checksum(0, all.data(), state_at * 8);
    sum = q_checksum(sum, &all[count_at], (sum_at - count_at) * 8);
    all[sum_at] = q_checksum(sum, &all[head_words], (records_at - head_words) * 8);
    // All pages are written, as a full disk has none for those that are first touched where they are mapped.
    if (tal_file_write_at(file, all.data(), all.size() * 8, 0) || !mapped.open_to_write(file, all.size() * 8) ||
        (write(SYNCED, now), write(NOW, now), tal_file_sync(file)) ||
        tal_file_sync_dir((q_folder_of(path) + ".").c_str())) {
        unlink(path.c_str());
        return false;
    }
    return true;
}

// The mark comes before the name goes, so that whoever still has the note mapped can see that it
// is over.
void q_growth_note::end(const std::string& path) const {
    state() |= ENDED;
    unlink(path.c_str());
}

// Tells whether the name still leads to the note that is mapped here. A copy can't be compared, as
// its inode word is that of the original.
bool q_growth_note::is_at(const tal_file& place) const {
    struct stat about;
    return fstat(place.get(), &about) == 0 && (copied || about.st_ino == word(inode_at));
}

bool q_growth_note::is_of_this_start() const { return word(start_at) == this_start(); }

// A zero means that no list was there when the note was made, or that it isn't of a table. A list
// that has gone since then counts as another one.
bool q_growth_note::has_other_list(const std::string& folder) const {
    return word(list_at) && !copied && list_written(folder) != word(list_at);
}

// Slots stand as synced 0, synced 1, now 0, now 1. With records from word 11 and 6 words each, the
// last is at 11 + 3 * 6 = 29.
size_t q_growth_note::place_of(kind which, size_t slot) const {
    return records_at + (size_t(which) * 2 + slot) * record_words(members.size());
}

// A turn of 0 marks a slot that was never filled or is being filled. Other torn reads show in the
// checksum; `out` is overwritten even when the answer is false.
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

// Doesn't look at checksums, so it is cheap. While one slot is being written its turn is 0, and
// the other one's is told.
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

// Fills the slot with the smaller turn, the first when they are equal: turns 1, 2, 3 go to slots
// 0, 1, 0. Needs a turn above 0, or the record would be taken for an empty one, and one writer at
// a time, as two would choose the same slot.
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
    // Last, and with release order: who sees this turn also sees the files and the checksum stored
    // before it.
    word(turn).store(record.turn, std::memory_order_release);
}

std::vector<tal_file> q_growth_note::open_files(const std::string& folder, int flags, const tal_file* only) const {
    std::vector<tal_file> files;
    const std::string now = only ? real_path(*only) : "";
    // The last member is the file itself. If it was v and is now called w, a member named v with a
    // suffix is looked for as w with that suffix.
    for (const member& m : members) {
        // A column's second file has its name, and a bit more.
        const std::string path = only ? now + m.name.substr(members.back().name.size()) : folder + m.name;
        files.push_back(only && &m == &members.back() ? tal_file_open_again(*only, flags)
                                                      : tal_file_open(path.c_str(), flags | TAL_FILE_REGULAR));
        // One file that is missing or another makes the whole answer empty. In a copy the files
        // have new inodes, so there the name has to do.
        if (!files.back() || !(copied || member::of(files.back()).is(m))) return {};
    }
    return files;
}

std::string q_growth_note::path_beside(const std::string& file) {
    const std::string folder = q_folder_of(file);
    return folder + "." + file.substr(folder.size()) + ".growing";
}

// Reads just the first two words and checks neither magic nor checksum, so the caller still has to
// `open` the note.
tal_file q_growth_note::left_at(const std::string& path) {
    uint64_t start[2];
    tal_file there = tal_file_open(path.c_str(), TAL_FILE_READ | TAL_FILE_REGULAR);
    if (there && q_io_read_at(there.get(), reinterpret_cast<uint8_t*>(start), sizeof start, 0) == sizeof start &&
        start[start_at] != this_start())
        return there;
    return {};
}

std::vector<std::string> q_growth_note::told_places(const tal_file& file) {
    char told[PATH_MAX];
    const ssize_t n = fgetxattr(file.get(), note_attribute, told, sizeof told);
    // The note's own name is tried in the folder where the file is now, before the place that was
    // told. For a file in /b that was told /a/.v.growing, these are /b/.v.growing and
    // /a/.v.growing, the second only if it exists on the same device.
    if (n <= 0) return {};
    const std::string place(told, size_t(n)),
        beside = q_folder_of(real_path(file)) + place.substr(q_folder_of(place).size());
    struct stat mine, there; // a copy of the file system may be mounted beside it
    const bool elsewhere =
        fstat(file.get(), &mine) != 0 || stat(place.c_str(), &there) != 0 || mine.st_dev != there.st_dev;
    return elsewhere ? std::vector{beside} : std::vector{beside, place};
}

q_growth_note::member q_growth_note::member::named(const tal_file& file) {
    const std::string path = real_path(file);
    return of(file, std::string(q_name_in_folder(path)));
}

std::string q_growth_note::path_of(const tal_file& file) {
    for (const std::string& place : told_places(file)) {
        q_growth_note note;
        if (note.open(place) && note.is_about(file)) return place;
    }
    // The plain name is used unless a whole note of an earlier start is there for another file.
    // Then the inode goes into the name, such as .v.77.growing, so that the other note stays for
    // its own file.
    const std::string path = real_path(file), beside = path_beside(path);
    q_growth_note note;
    if (!left_at(beside) || !note.open(beside) || note.is_about(file)) return beside;
    return path_beside(path + "." + std::to_string(member::of(file).inode)); // the other is for a file that was moved
}

void q_growth_note::tell(const tal_file& file, const std::string& note) {
    fsetxattr(file.get(), note_attribute, note.data(), note.size(), 0); // where there are none, its name has to do
}

// The last member is compared, since a second file comes before it. A copy goes by name, any other
// note by inode and time of birth, so that a renamed file is still known.
bool q_growth_note::is_about(const tal_file& file) const {
    const member now = member::named(file), &then = members.back();
    return copied ? now.name == then.name : now.is(then);
}
