/*
 * Tells which list of names a stored column of symbols was written against, and finds that list on
 * the disk. The record in the column's header has a checksum of its own and holds one of the
 * list's beginning; a list fits when its first bytes still give that sum. `find` tries the
 * recorded place first, then the folders above. Sums once worked out are kept in `known_lists`
 * until the file's stamp changes, unless `q_list_has_grown` tells that this process added to it.
 */
#include "qlang/io/files/column_list.h"

#include <cstring>
#include <filesystem>
#include <map>
#include <sys/stat.h>
#include <xxhash.h>

#include "qlang/io/files/data_file.h"
#include "qlang/io/files/named_files.h"
#include "vec/sym.h"
#include "vec/vec.h"

// However the texts are split, the result is that of `XXH64` with seed 0 over all of them at once,
// so it can be compared with what `sum_of` reads from a file.
void q_text_sum::add(std::string_view more) {
    if (!state) {
        state = {XXH64_createState(), [](XXH64_state_s* s) { (void)XXH64_freeState(s); }};
        if (!state) throw std::bad_alloc();
        XXH64_reset(state.get(), 0);
    }
    XXH64_update(state.get(), more.data(), more.size());
    bytes += int64_t(more.size());
}

uint64_t q_text_sum::value() const { return state ? XXH64_digest(state.get()) : XXH64(nullptr, 0, 0); }

// ---- in the header -----------------------------------------------------------------------------

namespace {

constexpr int64_t place_at = 272, room_for_place = q_column_list_at - place_at;

// Lies in the header byte for byte in this order. `check` covers the 24 bytes in front of it, so
// it has to stay the last field.
struct facts {
    int64_t names, bytes;
    uint64_t sum, check;
    uint64_t right_check() const { return XXH64(this, offsetof(facts, check), 1); }
};
static_assert(sizeof(facts) == q_column_list_bytes);

facts facts_of(const q_column_list& list) {
    facts out = {list.names, list.bytes, list.sum, 0};
    out.check = out.right_check();
    return out;
}

} // namespace

q_column_list q_column_list::in(const uint8_t* head) {
    facts said;
    std::memcpy(&said, head + q_column_list_at, sizeof said);
    // Each name takes at least the zero behind it, so fewer bytes than names cannot be right. A
    // record written with -1 names is refused too, and so reads as saying nothing.
    if (said.check != said.right_check() || said.names < 0 || said.bytes < said.names) return {};
    const char* place = reinterpret_cast<const char*>(head + place_at);
    return {std::string(place, strnlen(place, room_for_place)), said.names, said.bytes, said.sum};
}

// The header must have its full length and zeros where the place goes, as none is written behind
// it.
void q_column_list::put(std::string* head) const {
    const facts said = facts_of(*this);
    head->replace(place_at, place.size(), place);
    head->replace(q_column_list_at, sizeof said, reinterpret_cast<const char*>(&said), sizeof said);
}

failure q_column_list::write(const tal_file& column, const q_column_list& old) const {
    if (*this == old) return {};
    const facts said = facts_of(*this);
    std::string text = place;
    // Zeros cover the rest of a longer old place: `../sym` over `../../sym` writes 9 bytes, the
    // last 3 of them zero.
    text.resize(std::max(place.size(), old.place.size()));
    if ((place != old.place && tal_file_write_at(column, text.data(), text.size(), place_at)) ||
        tal_file_write_at(column, &said, sizeof said, q_column_list_at))
        return q_err(Q_ERR_IO);
    return {};
}

// ---- finding it --------------------------------------------------------------------------------

namespace {

// Files that columns may stand on, and the checksums of their beginnings.
struct looked_at {
    tal_file_stamp file;
    bool is_list = false;
    std::map<int64_t, uint64_t> sums; // of the first so many bytes of texts
};
std::map<std::pair<int64_t, int64_t>, looked_at> known_lists; // by device and inode
constexpr size_t most = 64;

bool is_list(const tal_file& file) {
    const ref head = q_io_read_open(file, 0, q_symbols_begin);
    return !head.failed() && head->len == q_symbols_begin && std::memcmp(tal_raw_data(head), "\xff\x01\x0b", 3) == 0;
}

// Gives 0 where fewer than `bytes` bytes can be read.
uint64_t sum_of(const tal_file& list, int64_t bytes) {
    const ref texts = q_io_read_open(list, q_symbols_begin, bytes);
    return texts.failed() || texts->len < bytes ? 0 : XXH64(tal_raw_data(texts), size_t(bytes), 0);
}

// A changed stamp drops all sums of the file. The reference holds only until a later call clears
// the map.
looked_at& look_at(const tal_file& list, const tal_file_stamp& now) {
    if (known_lists.size() > most) known_lists.clear();
    looked_at& known = known_lists[{now.device, now.inode}];
    if (known.file != now) known = {now, is_list(list), {}};
    return known;
}

// The folders in which a list may lie: that of the table, and three above.
template <class F>
void each_above(const std::string& directory, std::string_view name, F&& go_on) {
    // For `/data/x/db/day/trade/` and `sym` this tries `/data/x/db/day/sym`, `/data/x/db/sym`,
    // `/data/x/sym` and `/data/sym`, until `go_on` returns false.
    std::string above = tal_path_absolute(directory);
    for (int up = 0; up < 4; ++up) {
        while (above.size() > 1 && above.ends_with('/')) above.pop_back();
        const size_t slash = above.rfind('/');
        if (slash == above.npos) return;
        above.resize(slash + 1);
        if (!go_on(above + std::string(name))) return;
    }
}

} // namespace

bool q_column_list::fits(const tal_file& list, const tal_file_stamp& now) const {
    const looked_at& known = look_at(list, now);
    // Where nothing is said, any list will do. `known` must not be used after `q_list_start`,
    // which may clear the map.
    return known.is_list && (!*this || q_list_start(list, now, names, bytes).sum == sum);
}

q_column_list q_list_start(const tal_file& list, const tal_file_stamp& now, int64_t names, int64_t bytes) {
    std::map<int64_t, uint64_t>& sums = look_at(list, now).sums;
    if (sums.size() > most) sums.clear();
    const auto [at, is_new] = sums.try_emplace(bytes);
    if (is_new) at->second = sum_of(list, bytes);
    return {"", names, bytes, at->second};
}

// A zero goes behind each text, as in the file, so that both ways give the same sum. Symbols after
// the first `names` do not matter.
bool q_column_list::fits(const tal_t* list) const {
    if (!list || list->type != TAL_SYM || list->len < names) return false;
    q_text_sum all;
    for (int64_t i = 0; i < names; ++i) all.add(std::string(tal_sym_text(tal_sym_at(list, i))) + '\0');
    return all.value() == sum;
}

q_found_list q_column_list::find(const std::string& directory, std::string_view name, std::string* refused) const {
    q_found_list out;
    const auto suits = [&](const std::string& path) {
        tal_file file = tal_file_open(path.c_str(), TAL_FILE_READ | TAL_FILE_REGULAR);
        const tal_file_stamp now = tal_file_stamp::of(file);
        if (!now.size) return false; // a list that somebody is about to begin is none yet
        // `refused` keeps the first file that does not fit, even when a later one does, so look at
        // the result first.
        if (fits(file, now)) out = {path, std::move(file), now};
        else if (refused && refused->empty()) *refused = path;
        return bool(out);
    };
    const bool is_said = !place.empty() && place[0] != '/' && q_name_in_folder(place) == name;
    // The place is put right behind `directory`, which therefore has to end with a slash.
    if (!is_said || !suits(directory + place))
        each_above(directory, name, [&](const std::string& path) { return !suits(path); });
    return out;
}

int q_lists_above(const std::string& directory, std::string_view name) {
    int n = 0;
    each_above(directory, name, [&](const std::string& path) {
        const tal_file file = tal_file_open(path.c_str(), TAL_FILE_READ | TAL_FILE_REGULAR);
        n += file && q_column_list().fits(file, tal_file_stamp::of(file));
        return true;
    });
    return n;
}

std::string q_place_of_list(const std::string& directory, const std::string& path) {
    // Without a slash, `npos` plus 1 is 0, and the whole path is the name.
    const size_t name = path.rfind('/') + 1;
    std::error_code problem;
    const auto folder = std::filesystem::relative(name ? path.substr(0, name) : "./", directory, problem);
    std::string place = (folder / path.substr(name)).string();
    // A list `/db/sym` seen from `/db/trade` is `../sym`. A place may have 3775 bytes at most,
    // which leaves one of the 3776 for the zero.
    return problem || folder.empty() || place.size() >= size_t(room_for_place) ? std::string() : place;
}

void q_list_has_grown(const tal_file_stamp& before, const tal_file_stamp& now, const q_text_sum& sum) {
    looked_at& known = known_lists[{now.device, now.inode}];
    // Adding names leaves the beginnings as they were, so their sums stay right if the file was
    // known as it was just before. Otherwise only the new sum is kept.
    if (!(known.file == before)) known = {now, true, {}};
    known.file = now;
    known.sums[sum.bytes] = sum.value();
}
