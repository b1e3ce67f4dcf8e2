/*
 * Turns the items of key columns into 64-bit words, so that rows can be compared by numbers. A
 * column is opened with the type it meets on the other side, which settles whether its words are
 * whole numbers, reals or hashes. Rows of several columns get one word together: digits or bit
 * fields where these fit, otherwise a mixed hash, and where hashes meet `same_item` can compare
 * the items themselves. `narrow` for two sides and `pack` for one come after opening and before
 * `words`, since they change how words are made.
 */
#include "ops/keys/key_column.h"

#include <algorithm>
#include <bit>

#include "ops/items/lanes.h"
#include "ops/keys/word_set.h"
#include "ops/rows/stretches.h"
#include "vec/dict.h"

namespace {

constexpr int64_t block = 1024;        // rows whose words are made at a time
constexpr int64_t worth_a_look = 4096; // rows, of which all are looked at once more

enum class family : uint8_t { whole, real, other }; // numbers compare with each other, other types only with themselves

// An enumeration is `other` although its positions are numbers: they mean nothing to a column of
// another type.
family family_of(int8_t type) {
    family f = family::other;
    if (type == TAL_ENUM) return f;
    with_type(type, [&]<class T>(type_tag<T>) {
        if constexpr (compares_as_number<T>) f = T::is_float ? family::real : family::whole;
    });
    return f;
}

// The null of a narrow type becomes the null of a long, so that nulls of columns of different
// widths have one word.
template <class T>
FOR_EACH_PROCESSOR void widen(const typename T::item* x, int64_t n, uint64_t* out) {
    for (int64_t i = 0; i < n; ++i) out[i] = uint64_t(T::is_null(x[i]) ? INT64_MIN : int64_t(x[i]));
}

} // namespace

// `b` is the type on the other side, and both sides have to arrive at the same kind of word: whole
// numbers against floats make reals of both, a type that is no number makes hashes of both.
// `strings` and `pool` point into the column, which is held here.
void key_column::open(ref v, int8_t b, equality same) {
    column = std::move(v);
    equal = same;
    int8_t a = column->type;
    if (a == TAL_STR) strings = tal_data<tal_str_t>(column), pool = tal_str_pool_bytes(column);
    if (a == b && a != TAL_LIST && a != TAL_STR && a != TAL_GUID) {
        how = a == TAL_F32 || a == TAL_F64 || a == TAL_DATETIME ? key_kind::real : key_kind::whole;
    } else {
        family x = family_of(a), y = family_of(b);
        if (x == family::other || y == family::other) how = key_kind::hashed;
        else how = x == family::whole && y == family::whole ? key_kind::whole : key_kind::real;
    }
    // Symbol ids are below 2^32. A narrow item needs fewer bits only where the other side is as narrow.
    word_bits = how == key_kind::whole && a == b ? (a == TAL_SYM ? 32 : uint8_t(tal_type_sizes[a] * 8)) : 64;
}

const uint64_t* key_column::in_place() const {
    if (how != key_kind::whole || tal_width(column) != 8) return nullptr;
    return tal_data<uint64_t>(column);
}

// `letters` is asked before `strings`, because a spelled column still has both. A null is
// INT64_MIN among the words that `widen` makes.
void key_column::words(int64_t start, int64_t n, uint64_t* out) const {
    if (column->type == TAL_ENUM) {
        memcpy(out, tal_data<uint64_t>(column) + start, n * 8);
    } else if (column->type == TAL_LIST) {
        tal_t** items = tal_items(column) + start;
        for (int64_t i = 0; i < n; ++i) out[i] = atom_hash(items[i]);
    } else if (letters) {
        letters->numbers(strings + start, n, reinterpret_cast<int64_t*>(out));
    } else if (strings) {
        const uint64_t empty = tal_hash_bytes("", 0); // many a column has little else
        for (int64_t i = 0; i < n; ++i) {
            const std::string_view s = tal_str_text(strings[start + i], pool);
            out[i] = s.empty() ? empty : tal_hash_bytes(s.data(), s.size());
        }
    } else {
        with_items(column, [&]<class T>(type_tag<T>) {
            const auto* x = tal_data<typename T::item>(column) + start;
            if (how == key_kind::hashed) {
                for (int64_t i = 0; i < n; ++i) out[i] = item_hash<T>(x[i]);
            } else if constexpr (T::cls != type_class::guid) {
                if (how == key_kind::real) {
                    // Nulls all pass through the same NaN and so share one word.
                    for (int64_t i = 0; i < n; ++i) out[i] = real_word(T::is_null(x[i]) ? NAN : double(x[i]));
                } else if constexpr (!T::is_float) {
                    widen<T>(x, n, out);
                }
            }
        });
    }
}

// Compares the items themselves where that is cheap, then words where these are no hashes, and
// makes objects of the two items only as the last resort.
bool key_column::same_item(int64_t i, const key_column& other, int64_t j) const {
    const tal_t *a = column, *b = other.column;
    if (a->type == TAL_LIST && b->type == TAL_LIST) return equal(tal_items(a)[i], tal_items(b)[j]);
    if ((a->type == TAL_STR && b->type == TAL_LIST) || (a->type == TAL_LIST && b->type == TAL_STR)) {
        const bool left = a->type == TAL_LIST;
        const tal_t* text = left ? tal_items(a)[i] : tal_items(b)[j];
        const std::string_view other_text = left ? tal_str_view(b, j) : tal_str_view(a, i);
        // In a list a text may be a string atom or a vector of chars; both equal a string with the
        // same characters. A null pointer equals none.
        if (text && text->type == -TAL_STR) return string_of(text) == other_text;
        return text && text->type == TAL_CHARV && chars_of(text) == other_text;
    }
    if (a->type == b->type) {
        switch (a->type) {
        case TAL_GUID: return tal_data<guid_t>(a)[i] == tal_data<guid_t>(b)[j];
        case TAL_SYM: return tal_sym_at(a, i) == tal_sym_at(b, j);
        case TAL_ENUM: break;
        default:
            if (how == key_kind::whole && tal_width(a) == 8) return tal_data<int64_t>(a)[i] == tal_data<int64_t>(b)[j];
        }
    }
    // Two enumerations arrive here too, and their positions are compared.
    if (how != key_kind::hashed) {
        uint64_t x, y;
        words(i, 1, &x);
        other.words(j, 1, &y);
        return x == y;
    }
    const ref x = collection_elem(a, i), y = collection_elem(b, j);
    for (const ref* item : {&x, &y}) { // without memory for it nobody knows whether they are equal
        if (item->failed() && tal_err_from_obj(*item) == TAL_ERR_OOM) throw std::bad_alloc();
    }
    return !x.failed() && !y.failed() && equal(x, y);
}

// Both sides have to be numbered by one alphabet, or equal texts would get different words.
// Without an alphabet for them the kind of word stays as it was, and false is returned.
bool key_column::spell(key_column& a, key_column* b) {
    if (a.column->type != TAL_STR || (b && b->column->type != TAL_STR)) return false;
    a.letters = b ? text_alphabet::of({a.column, b->column}) : text_alphabet::of({a.column});
    if (!a.letters) return false;
    for (key_column* c : {&a, b}) {
        if (!c) continue;
        c->letters = a.letters;
        c->how = key_kind::whole;
    }
    return true;
}

// Gives both columns one base and one width, so that equal items still have equal fields. Columns
// whose items aren't words in place, or that may have nulls, are left as they are: the null is
// INT64_MIN and would stretch the range.
void key_column::narrow(key_column& a, key_column& b) {
    int64_t low = INT64_MAX, high = INT64_MIN;
    for (const key_column* c : {&a, &b}) {
        const auto* x = reinterpret_cast<const int64_t*>(c->in_place());
        if (!x || tal_may_have_nulls(c->column)) return;
        const auto ends = [x](int64_t start, int64_t end) { return ends_of(x + start, end - start); };
        if (!widen_range(c->len(), &low, &high, ends)) return;
    }
    if (low > high) return;
    a.lowest = b.lowest = uint64_t(low);
    // Values from 1000 to 1007 differ by at most 7 and need 3 bits. The `| 1` keeps a width of 1
    // where all values are the same, since `words` shifts by width - 1.
    a.word_bits = b.word_bits = uint8_t(std::bit_width((uint64_t(high) - a.lowest) | 1));
}

// Finds how many digits the column needs, with 0 kept for the null, and returns 0 if these are
// more than `most` or the words aren't whole.
uint64_t key_column::pack(int64_t n, uint64_t most) {
    if (how != key_kind::whole) return 0;
    const auto ends = [this](int64_t start, int64_t end) {
        int64_t least = INT64_MAX, greatest = -INT64_MAX, made[block];
        for (int64_t at = start; at < end; at += block) {
            const int64_t n = std::min(block, end - at);
            words(at, n, reinterpret_cast<uint64_t*>(made));
            for (int64_t i = 0; i < n; ++i) {
                // A null mustn't become the least value, so it counts as the greatest here; below,
                // `greatest` starts above INT64_MIN and ignores it.
                least = std::min(least, made[i] == INT64_MIN ? INT64_MAX : made[i]);
                greatest = std::max(greatest, made[i]);
            }
        }
        return std::pair(least, greatest);
    };
    int64_t low = INT64_MAX, high = -INT64_MAX;
    if (!widen_range(n, &low, &high, ends)) return 0;
    // With 5, null and 9 the base is 4 and there are 6 kinds: null is 0, 5 is 1, 9 is 5. Nulls
    // alone make one kind. A range over all longs wraps to 0 kinds, which reads as a refusal.
    lowest = low > high ? 0 : uint64_t(low) - 1;
    packed = low > high ? 1 : uint64_t(high) - lowest + 1;
    return packed <= most ? packed : 0;
}

void key_rows::make_room(int n) {
    count = n;
    column = std::vector<key_column>(n);
    constant.assign(n, false);
}

// A negative `wanted` takes the number from the columns: lengths 1 and 5 make 5 rows, with the
// first column's item repeated. Lengths 5 and 3 are an error.
tal_err_t key_rows::count_rows(int64_t wanted) {
    rows = wanted;
    int bits = 0;
    for (int k = 0; k < count; ++k) {
        // 65 for an inexact column puts the sum above 64 whatever the others need.
        bits += column[k].exact() ? column[k].bits() : 65;
        if (wanted < 0 && (k == 0 || rows == 1)) rows = column[k].len();
    }
    is_exact = count == 1 ? column[0].exact() : bits <= 64;
    for (int k = 0; k < count; ++k) {
        constant[k] = column[k].len() == 1 && rows != 1;
        if (!constant[k] && column[k].len() != rows) return TAL_ERR_LENGTH;
    }
    rows = std::max<int64_t>(rows, 0);
    return TAL_OK;
}

// Tables within tables are opened up depth first, so leaves keep the order of their columns. The
// pointers are borrowed.
std::vector<tal_t*> leaf_columns(tal_t* const* columns, int n) {
    std::vector<tal_t*> leaves;
    for (tal_t* column : std::span(columns, size_t(n))) {
        if (column->type != TAL_TABLE) {
            leaves.push_back(column);
            continue;
        }
        const std::vector<tal_t*> below = leaf_columns(tal_items(tal_items(column)[1]), int(tal_table_ncols(column)));
        leaves.insert(leaves.end(), below.begin(), below.end());
    }
    return leaves;
}

static bool has_table(tal_t* const* columns, int n) {
    return std::any_of(columns, columns + n, [](const tal_t* column) { return column->type == TAL_TABLE; });
}

// Records with other names are never equal.
static bool same_names(const tal_t* x, const tal_t* y) {
    if (x->type != TAL_TABLE && y->type != TAL_TABLE) return true;
    if (x->type != y->type || !tal_equal(tal_items(x)[0], tal_items(y)[0])) return false;
    for (int64_t i = 0; i < tal_table_ncols(x); ++i) {
        if (!same_names(tal_table_get_col_idx(x, i), tal_table_get_col_idx(y, i))) return false;
    }
    return true;
}

bool key_rows::can_stay() const {
    return has_room_to_stay([this] {
        int64_t bytes = 0;
        for (int k = 0; k < count; ++k) bytes += bytes_to_fill(column[k].items());
        return bytes;
    });
}

tal_err_t key_rows::open(tal_t* const* columns, int n, equality same) {
    if (has_table(columns, n)) {
        const std::vector<tal_t*> leaves = leaf_columns(columns, n);
        return leaves.empty() ? TAL_ERR_TYPE : open(leaves.data(), int(leaves.size()), same);
    }
    make_room(n);
    for (int k = 0; k < n; ++k) {
        if (!is_collection(columns[k])) return TAL_ERR_TYPE;
        // A column is opened against its own type, as its rows are compared with each other.
        column[k].open(share(columns[k]), columns[k]->type, same);
    }
    return count_rows(-1);
}

tal_err_t key_rows::open_pair(key_rows& left, tal_t* const* left_columns, key_rows& right, tal_t* const* right_columns,
                              int n, int64_t right_rows, equality same) {
    if (has_table(left_columns, n) || has_table(right_columns, n)) {
        for (int k = 0; k < n; ++k)
            if (!same_names(left_columns[k], right_columns[k])) return TAL_ERR_TYPE;
        // Equal names at every level mean equally many leaves on both sides, so the size of `a`
        // does for `b`.
        const std::vector<tal_t*> a = leaf_columns(left_columns, n), b = leaf_columns(right_columns, n);
        return a.empty() ? TAL_ERR_TYPE : open_pair(left, a.data(), right, b.data(), int(a.size()), right_rows, same);
    }
    left.make_room(n);
    right.make_room(n);
    for (int k = 0; k < n; ++k) {
        tal_t *x = left_columns[k], *y = right_columns[k];
        if (!is_collection(x) || !is_collection(y)) return TAL_ERR_TYPE;
        // Positions compare only within one domain.
        bool positions = x->type == TAL_ENUM && y->type == TAL_ENUM && tal_enum_domain(x) == tal_enum_domain(y);
        // Enumerations over different domains are replaced by their images; whether that worked is
        // seen by the check that follows.
        ref a = x->type == TAL_ENUM && !positions ? tal_enum_image(x) : share(x);
        ref b = y->type == TAL_ENUM && !positions ? tal_enum_image(y) : share(y);
        if (!is_collection(a) || !is_collection(b)) return TAL_ERR_TYPE;
        // Both types are read before the moves, which leave `a` and `b` empty, and after the
        // images are made, which have types of their own.
        int8_t left_type = a->type, right_type = b->type;
        left.column[k].open(std::move(a), right_type, same);
        right.column[k].open(std::move(b), left_type, same);
    }
    tal_err_t status = left.count_rows(-1);
    return status ? status : right.count_rows(right_rows);
}

// Several columns are narrowed only if all are exact and just too wide together: two longs need
// 128 bits, but with ranges of 20 and 30 bits the row fits into 50.
void key_rows::narrow(key_rows& left, key_rows& right) {
    if (left.count == 1 && left.rows + right.rows >= worth_a_look)
        left.is_exact = right.is_exact = key_column::spell(left.column[0], &right.column[0]) || left.is_exact;
    const auto wide = [](const key_column& c) { return !c.exact(); };
    if (left.count == 1 || left.is_exact || std::ranges::any_of(left.column, wide)) return;
    int bits = 0;
    for (size_t k = 0; k < left.column.size(); ++k) {
        key_column::narrow(left.column[k], right.column[k]);
        bits += left.column[k].bits();
    }
    left.is_exact = right.is_exact = bits <= 64;
}

void key_rows::pack() {
    if (rows < worth_a_look) return;
    if (count == 1) return void(is_exact |= key_column::spell(column[0]));
    for (const int64_t looked_at : {worth_a_look, rows}) { // a few tell of most that their words lie too far apart
        uint64_t most = close_words(rows);
        for (int k = 0; k < count; ++k) {
            const uint64_t some = constant[k] ? 0 : column[k].pack(looked_at, most);
            if (!some) return;
            // What is left for the other columns: of 1000, a first column with 30 kinds leaves 33,
            // and 30 * 33 stays within 1000.
            most /= some;
        }
    }
    is_exact = is_packed = true;
}

void key_rows::words(int64_t start, int64_t n, uint64_t* out) const {
    if (count == 1 && !constant[0]) return column[0].words(start, n, out);
    uint64_t part[block];
    for (int64_t at = 0; at < n; at += block) {
        int64_t m = std::min(block, n - at);
        for (int64_t i = 0; i < m; ++i) out[at + i] = 0;
        for (int k = 0; k < count; ++k) {
            if (constant[k]) {
                column[k].words(0, 1, part);
                for (int64_t i = 1; i < m; ++i) part[i] = part[0];
            } else {
                column[k].words(start + at, m, part);
            }
            uint64_t* word = out + at;
            if (is_packed) {
                const uint64_t kinds = column[k].kinds(), base = column[k].base();
                // With 6 kinds from base 4 and then 3 kinds from base 9, the row (5, 11) becomes 1
                // * 3 + 2 = 5.
                for (int64_t i = 0; i < m; ++i)
                    word[i] = word[i] * kinds + (part[i] == uint64_t(INT64_MIN) ? 0 : part[i] - base);
            } else if (is_exact) {
                const int width = column[k].bits();
                const uint64_t base = column[k].base();
                // Cuts off the sign bits of a negative narrow item, which would otherwise run into
                // the fields of earlier columns.
                uint64_t mask = width == 64 ? ~uint64_t{0} : (uint64_t{1} << width) - 1;
                // A null keeps its place below all other items: the top bit of the field alone.
                for (int64_t i = 0; i < m; ++i) {
                    uint64_t field =
                        part[i] == uint64_t(INT64_MIN) ? uint64_t{1} << (width - 1) : (part[i] - base) & mask;
                    // A shift by 64 is undefined. A field that wide is the row's only one, so
                    // nothing is lost by starting from 0.
                    word[i] = (width == 64 ? 0 : word[i] << width) | field;
                }
            } else if (k == 0) {
                for (int64_t i = 0; i < m; ++i) word[i] = column[k].exact() ? hash_u64(part[i]) : part[i];
            } else {
                for (int64_t i = 0; i < m; ++i) word[i] = hash_mix(word[i], part[i]);
            }
        }
    }
}
