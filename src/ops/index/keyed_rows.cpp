/*
 * Finds rows by the values of one or several columns together, through a hash table of row numbers
 * that hangs on each of those columns. A search uses the table that fits; without one it is
 * counted, and enough counted searches build a table and attach it. An append either takes the
 * table off and gives it back, so that only the new rows are entered, or puts a single item into
 * column and table at once. All of this rests on the table's header: it counts only while the
 * number of rows entered equals the length of each column.
 */
#include "ops/index/keyed_rows.h"
#include "mem/pages.h"

#include "ops/index/index.h"
#include "ops/index/slot_table.h"
#include "ops/keys/key_column.h"
#include "ops/rows/texts.h"
#include "ops/rows/write.h"

namespace {

// Serves twice: so many counted searches bring a table about, and one search may ask for at most a
// sixteenth of the rows, which is 62 for a column of 1000.
constexpr int64_t searches = 16;
// Lists are dear to look through, as each item has to be hashed.
bool is_worth_it(const tal_t* column) { return column->len >= (column->type == TAL_LIST ? 64 : 1000); }

// The first word of its header says for how many columns a table is, the second which rows it knows. A column that has
// it keeps its place among them in the byte that else counts searches.
int64_t rows_of(const tal_t* table) { return int64_t(table->word[1]); }
// Places lie above the counts, which start again at 16: the third column of a table holds 130.
constexpr uint8_t first_place = 128;

// The objects of kinds.h have the type TAL_INDEX, so TAL_U8 is enough to tell a table from them.
tal_t* any_table_on(const tal_t* key) {
    return tal_has_index(key) && key->index->type == TAL_U8 ? key->index : nullptr;
}

// The table of these columns, and no others, in this order.
tal_t* table_on(tal_t* const* keys, int columns) {
    tal_t* table = any_table_on(keys[0]);
    // A table of three columns is of no use for the first two, as its hashes are of all three.
    if (!table || table->word[0] != uint64_t(columns)) return nullptr;
    for (int k = 0; k < columns; ++k) {
        // Each column must hold this very object, in its own place, and be as long as the rows
        // entered. A table of (a, b) is refused for (b, a), since b holds 129 and not 128.
        if (!tal_has_index(keys[k]) || keys[k]->index != table || keys[k]->spare != first_place + k ||
            keys[k]->len != rows_of(table))
            return nullptr;
    }
    return table;
}

// An exact word stands for the row's whole value and is still to be scattered; any other is a hash
// already.
uint64_t hash_of(const key_rows& keys, uint64_t word) { return keys.exact() ? hash_u64(word) : word; }

// Whether row i, of which only the hash is known to be equal, is the one whose word is given.
bool is_row(const key_rows& keys, int64_t i, const key_rows& other, int64_t j, uint64_t word) {
    if (!keys.exact()) return keys.same(i, other, j);
    uint64_t mine;
    keys.words(i, 1, &mine);
    return mine == word;
}

// Enters the rows from `start` on; of equal ones the first stays. False without memory, or when it was interrupted.
bool enter(ref& table, tal_t* const* columns, int n, int64_t start) {
    key_rows keys;
    if (keys.open(columns, n) || keys.len() > slot_table::most_places) return false;
    constexpr int64_t block = 256;
    uint64_t word[block];
    for (int64_t at = start; at < keys.len(); at += block) {
        int64_t m = std::min(block, keys.len() - at);
        keys.words(at, m, word);
        for (int64_t i = 0; i < m; ++i) {
            // Room comes before the search, because `slot` below refers into the table and could
            // not outlast its replacement by a larger one.
            if (!slots_have_room(table, at + i)) return false;
            uint64_t hash = hash_of(keys, word[i]);
            uint64_t& slot =
                slot_table(table).find(hash, [&](uint32_t row) { return is_row(keys, row, keys, at + i, word[i]); });
            // A slot in use means that an equal row came earlier. Of the items 7, 9, 7 the third
            // meets the slot of row 0 and enters nothing, which is why searches yield first rows.
            if (!slot) slot = slot_table::filled(hash, at + i);
        }
    }
    // The header is written before an interruption is asked about, so it can be believed only when
    // this returns true.
    table->word[0] = uint64_t(n);
    table->word[1] = uint64_t(keys.len());
    return !keys.finished();
}

// The slot of a text or other vector among its like, or the free one where it would be.
struct slot_of_one {
    uint64_t hash;
    // Good only until the table makes room or is replaced.
    uint64_t& slot;

    void fill(int64_t at) const {
        if (!slot) slot = slot_table::filled(hash, at);
    }
};
// The hash has to be the one that `enter` got from key_rows for an equal item, or rows entered
// there would not be found here and the other way round.
slot_of_one find_one(const tal_t* table, const tal_t* column, const tal_t* wanted) {
    const bool packed = column->type == TAL_STR;
    const std::string_view text = wanted->type == TAL_CHARV ? chars_of(wanted) : std::string_view();
    const uint64_t hash = packed ? tal_hash_bytes(text.data(), text.size()) : atom_hash(wanted);
    return {hash, slot_table(table).find(hash, [&](uint32_t row) {
                if (packed) return tal_str_view(column, row) == text;
                const tal_t* item = tal_items(column)[row];
                const bool texts = item && item->type == TAL_CHARV && wanted->type == TAL_CHARV;
                return texts ? chars_of(item) == text : atom_eq(item, wanted);
            })};
}

// Call it once the column's length includes the new item, as `table_on` compares the two.
void knows_all(tal_t* table, const tal_t* column) {
    table->word[0] = 1;
    table->word[1] = uint64_t(column->len);
}

// Each column gets a reference of its own. When one of them is written and drops its share, the
// others keep theirs, but `table_on` refuses the table for the whole set.
void attach(tal_t* const* keys, int columns, const ref& table) {
    for (int k = 0; k < columns; ++k) {
        if (tal_has_index(keys[k])) tal_vec_detach_index(keys[k]);
        keys[k]->index = table.share().detach();
        keys[k]->attrs |= TAL_ATTR_INDEX;
        keys[k]->spare = uint8_t(first_place + k);
    }
}

void make_table(tal_t* const* keys, int columns) {
    constexpr uint8_t fixed = TAL_ATTR_SLICE | TAL_ATTR_NOREF;
    for (int k = 0; k < columns; ++k) {
        if (!is_collection(keys[k]) || (keys[k]->attrs & fixed) || tal_mmod(keys[k]) != TAL_MMOD_HEAP) return;
        if (tal_has_index(keys[k]) && !any_table_on(keys[k]) && !index_gives_way(keys[k])) return;
        for (int j = 0; j < k; ++j) {
            if (keys[j] == keys[k]) return; // one vector serves as two columns
        }
    }
    // The table of other columns gives way when it was of no use for as long.
    tal_t* other = any_table_on(keys[0]);
    // A column with a table keeps its place in this byte, so the count goes to the table instead.
    // A search that the table answers sets that count back to 0, so only a run of useless ones
    // replaces it.
    uint8_t& counted = other ? other->spare : keys[0]->spare;
    if (++counted < searches) return;
    // Also when the table then cannot be built: the next attempt comes after as many searches
    // again.
    counted = 0;
    if (!tal_vm_has_room_for_search(keys[0]->len)) return;
    ref table = new_slots(keys[0]->len);
    if (!table.failed() && enter(table, keys, columns, 0)) attach(keys, columns, table);
}

} // namespace

bool keyed_rows_find(tal_t* const* keys, tal_t* const* probes, int columns, int64_t probe_rows, int64_t* rows) {
    int64_t n = keys[0]->len;
    if (!is_worth_it(keys[0]) || probe_rows > n / searches || tal_parallel_flag) return false;
    std::vector<ref> packed;
    // A copy, so that a packed column can stand in for a list without touching the caller's array;
    // `packed` owns the replacements until the end.
    std::vector<tal_t*> alike(probes, probes + columns);
    probes = alike.data();
    for (int k = 0; k < columns; ++k) {
        if (keys[k]->type == TAL_STR && probes[k]->type == TAL_LIST && takes_texts(probes[k])) {
            const texts some(probes[k]);
            const auto add = [&](text_builder& to, int64_t i) { to.add(some[i]); };
            alike[size_t(k)] = packed.emplace_back(build_texts(some.size(), add, 0));
        }
        if (keys[k]->type != probes[k]->type || keys[k]->len != n) return false;
        // Enumerations are compared by position, and position 3 means different values in
        // different domains.
        if (keys[k]->type == TAL_ENUM && tal_enum_domain(keys[k]) != tal_enum_domain(probes[k])) return false;
    }
    if (!table_on(keys, columns)) make_table(keys, columns);
    tal_t* table = table_on(keys, columns);
    key_rows have, want;
    if (table) table->spare = 0;
    if (!table || key_rows::open_pair(have, keys, want, probes, columns, probe_rows)) return false;
    for (int64_t i = 0; i < probe_rows; ++i) {
        uint64_t word;
        want.words(i, 1, &word);
        uint64_t slot =
            slot_table(table).find(hash_of(have, word), [&](uint32_t row) { return is_row(have, row, want, i, word); });
        // The low half of a slot is the row plus one, and 0 when free: 1 gives row 0, and a free
        // slot gives -1.
        rows[i] = int64_t(uint32_t(slot)) - 1;
    }
    return !have.finished();
}

int64_t keyed_rows_find_one(tal_t* column, const tal_t* wanted) {
    const tal_t* table = table_on(&column, 1);
    return table ? int64_t(uint32_t(find_one(table, column, wanted).slot)) - 1 : -2;
}

bool keyed_rows_add(ref& column, tal_t* item) {
    const int64_t n = column->len;
    tal_t* const self = column;
    // Whatever can fail is settled before a slot is filled, the pool for a long text below
    // included, so a false leaves table and items in step. An index must be the only attribute, as
    // an appended item could break another.
    if (column->attrs != TAL_ATTR_INDEX || tal_is_shared(column) || n >= tal_vec_capacity(column) ||
        !table_on(&self, 1) || tal_is_shared(column->index) || n >= slot_table::most_places ||
        !slots_have_room(owner(column->index), n))
        return false;
    if (column->type == TAL_STR) {
        const std::string_view text = chars_of(item);
        const int64_t pool = text.size() > tal_str_inline_max ? int64_t(text.size()) : 0;
        if (pool && replace(column, tal_str_vec_reserve(std::move(column), 1, pool))) return false;
        find_one(column->index, column, item).fill(n);
        tal_data<tal_str_t>(column)[n] = tal_str_keep(column, text);
    } else {
        find_one(column->index, column, item).fill(n);
        tal_items(column)[n] = share(item).detach();
    }
    ++column->len;
    return knows_all(column->index, column), true;
}

// The share is taken before the columns let go, or the table would vanish with the last of them.
ref keyed_rows_take(tal_t* const* keys, int columns) {
    ref table = share(table_on(keys, columns));
    for (int k = 0; k < columns && table; ++k) tal_vec_detach_index(keys[k]);
    return table;
}

// Rows already entered must be unchanged and in place: with 1000 known and 3 appended, only rows
// 1000 to 1002 are entered. On failure the columns simply stay without a table.
void keyed_rows_give(tal_t* const* keys, int columns, ref table) {
    if (!table) return;
    ref own = tal_cow(std::move(table));
    if (!own.failed() && enter(own, keys, columns, rows_of(own))) attach(keys, columns, own);
}

bool keyed_rows_extend(ref& table, tal_t* column) {
    if (table->word[0] != 1) return false;
    ref own = tal_cow(std::move(table));
    if (own.failed()) return false;
    table = std::move(own);
    const int64_t known = rows_of(table);
    // A list that grew by a single vector is entered by hashing just that item, without opening
    // the column as keys.
    const tal_t* const last = column->type == TAL_LIST && column->len == known + 1 ? tal_items(column)[known] : nullptr;
    const bool one = last && tal_is_vector(last) && known < slot_table::most_places && slots_have_room(table, known);
    if (one) find_one(table, column, last).fill(known), knows_all(table, column);
    else if (!enter(table, &column, 1, known)) return false;
    // Only the place is noted; hanging the table on the column is left to the caller.
    column->spare = first_place;
    return true;
}

bool keyed_rows_may_serve(const tal_t* column, int64_t items) {
    const bool kind = column->type == TAL_STR || column->type == TAL_GUID || column->type == TAL_LIST;
    return kind && is_worth_it(column) && items <= column->len / searches;
}

std::optional<ref> keyed_rows_find_items(tal_t* column, tal_t* items) {
    if (!keyed_rows_may_serve(column, items->len)) return std::nullopt;
    ref rows = tal_vec_of_len(TAL_I64, items->len);
    // A search that finds no table still counts towards one.
    if (rows.failed() || !keyed_rows_find(&column, &items, 1, items->len, tal_data<int64_t>(rows))) return std::nullopt;
    return rows;
}
