// Values in two dimensions: tables and keyed tables, in the classic grid and in the one with bars,
// dictionaries, and lists whose items line up as a matrix. Only the rows that will be seen are looked at.
#include <algorithm>
#include <atomic>
#include <vector>

#include "ops/rows/fill.h"
#include "ops/rows/stretches.h"
#include "ops/totals/totals.h"
#include "qlang/show/value_text.h"
#include "qlang/text/parse.h"
#include "qlang/values/attribute.h"
#include "qlang/values/enumeration.h"
#include "qlang/values/function_value.h"
#include "qlang/values/items.h"
#include "runtime/pool.h"
#include "vec/str.h"
#include "vec/sym.h"
#include "vec/sym_audit.h"

namespace {

// A cell of a table holds at most 63 columns of display, an item of a matrix at most 511. The 64
// bounds the columns taken from each side of a keyed table. The classic grid allows twice that for
// both sides together, the one with bars allows 64 in all.
constexpr int64_t most_columns = 64, grid_cell = 63, matrix_cell = 511;

// The cut counts columns of display, not bytes, so the text that stays may have more bytes than
// `columns`.
std::string cut_to(std::string text, int64_t columns) {
    text.resize(tal_first_columns(text, columns).size());
    return text;
}

// Decides which items leave their cell empty: a missing item, an empty general list or a null
// atom. A null symbol is not blank here, and `cell_text` makes the same exception for symbol
// vectors.
bool is_blank(const tal_t* item) {
    if (!item) return true;
    if (item->type == TAL_LIST) return item->len == 0;
    return item->type < 0 && item->type != -TAL_SYM && tal_atom_is_null(item);
}

// What one look at a list's items says about all its cells.
struct column_shape {
    bool uniform = false; // atoms of one type, or functions: shown without what tells their type
    bool singles = false; // one-item vectors: shown without the leading comma
    bool texts = false;   // strings
};

// Looks at the first `rows` items only, so the answer holds for those and says nothing of later
// ones. Without rows all three are false, as a rule that no item has confirmed must not drop a
// comma or a type.
column_shape shape_of(const tal_t* v, int64_t rows) {
    if ((v->type != TAL_LIST && v->type != TAL_STR) || rows == 0) return {};
    column_shape shape{true, true, true};
    if (v->type == TAL_STR) {
        // Strings of this type have no atoms among them, so only their lengths are looked at, and
        // `texts` stays true.
        shape.uniform = false;
        for (int64_t i = 0; i < rows; ++i) shape.singles &= tal_str_view(v, i).size() == 1;
        return shape;
    }
    tal_t** item = tal_items(v);
    for (int64_t i = 0; i < rows; ++i) {
        const tal_t* x = item[i];
        // Each item is compared with the first: 1, 2 and 3 are uniform, 1 and 2.5 are not. A
        // missing item makes all three false, which lets `cell_text` read the type of an item in a
        // uniform list without asking.
        shape.uniform &= x && item[0] && x->type == item[0]->type && (x->type < 0 || q_fmt_is_fn(x));
        shape.singles &= is_collection(x) && x->len == 1;
        shape.texts &= x && x->type == TAL_CHARV;
    }
    return shape;
}

// Functions go through `q_fmt`, all else through `q_fmt_repr`, which keeps what tells the type.
void put_value(text_out& out, tal_t* x) { q_fmt_is_fn(x) ? q_fmt(out, x) : q_fmt_repr(out, x); }

// Writes one cell by the type of the whole column, then makes it printable and cuts it to `most`
// columns. `shape` has to come from rows that include this one. With `blank_nulls` a null gives an
// empty text, without it the null is written out.
std::string cell_text(tal_t* v, int64_t row, column_shape shape, bool blank_nulls, int64_t most, text_look look) {
    audit_symbols(v, row, row + 1);
    constexpr int64_t bytes_of_letter = 12; // one of three bytes with as many marks
    // The room is counted in bytes while `most` counts columns: 63 columns get 756 bytes, so that
    // letters of many bytes still fill the cell.
    text_out out(size_t(most * bytes_of_letter), look);
    const auto put_text = [&](std::string_view text) { q_fmt_quoted(out, tal_first_columns(text, most)); };
    if (v->type == TAL_ENUM) {
        const ref atom = collection_elem(v, row);
        const ref image = atom.failed() ? atom.share() : q_enum_val_image(atom); // its position when there is no domain
        if (image.failed()) out.put("'" + std::string(q_err_text(image)));       // a name that its list has lost
        else q_fmt_atom(out, image);
    } else if (v->type == TAL_LIST) {
        tal_t* x = tal_items(v)[row];
        if (blank_nulls && is_blank(x)) return {};
        if (shape.uniform && x->type < 0) q_fmt_atom(out, x);
        else if (x->type == TAL_CHARV && x->len > most && !q_attr_letter(x)) put_text(chars_of(x));
        else put_value(out, x);
        std::string text = out.finish();
        // The comma is taken off the finished text: when each item seen is a vector of one, ",5"
        // becomes "5".
        if (shape.singles && text.starts_with(',')) text.erase(0, 1);
        return cut_to(q_fmt_printable(std::move(text)), most);
    } else if (v->type == TAL_STR) {
        const std::string_view text = tal_str_view(v, row);
        // A string of one letter has a comma in front to tell it from a single character, unless
        // all rows seen are like it.
        if (text.size() == 1 && !shape.singles) out.put(',');
        put_text(text);
    } else if (tal_is_vector(v)) {
        // A null symbol goes on to be written like any other name.
        if (blank_nulls && v->type != TAL_SYM && tal_vec_is_null(v, row)) return {};
        q_fmt_item(out, v, row);
        // The suffix tells an infinite or null real from a float. With `blank_nulls` a null has
        // left above, so only infinities get here.
        if (v->type == TAL_F32 && !std::isfinite(tal_data<float>(v)[row])) out.put('e');
    } else {
        const ref item = q_item(v, row); // of records, which make a table of their own
        if (blank_nulls && is_blank(item)) return {};
        put_value(out, item);
    }
    // Making the text printable may change its width, so the cut comes last.
    return cut_to(q_fmt_printable(out.finish()), most);
}

// ---- matrices --------------------------------------------------------------------------------------------

bool is_matrix_row(const tal_t* x) {
    if (!x) return false;
    if (x->type == TAL_LIST) {
        // Both start true and each item can rule out one. A row passes when its items are all
        // vectors or all atoms and functions, with strings and characters allowed in either:
        // (1;`a;"xy") passes, (1 2;3) does not. An empty list passes too, and `q_fmt_is_matrix`
        // turns it away by its length.
        bool vectors = true, atoms = true;
        for (int64_t i = 0; i < x->len; ++i) {
            const tal_t* item = tal_items(x)[i];
            // One item that is missing, null, an error or a hole keeps the whole list from being
            // shown as a matrix.
            if (!item || tal_is_null(item) || tal_is_error(item) || q_is_hole(item)) return false;
            if (item->type == TAL_CHARV || item->type == -TAL_CHARV || item->type == -TAL_STR) continue;
            vectors &= is_collection(item);
            atoms &= item->type < 0 || q_fmt_is_fn(item);
        }
        return vectors || atoms;
    }
    // Vectors of these types never line up as a matrix, though their lengths may agree.
    return tal_is_vector(x) && x->type != TAL_B8 && x->type != TAL_GUID && x->type != TAL_U8 && x->type != TAL_MONTH &&
           x->type != TAL_ENUM;
}

// What `measure` settles once for all rows. Measuring and writing both take `blank_nulls` and
// `look` from here, so that a text has the same width in both. Without widths a column of a table
// is not a matrix.
struct matrix_layout {
    std::vector<int64_t> widths;
    bool blank_nulls = false;
    text_look look = text_look::source;
};

std::string matrix_item(tal_t* row, int64_t i, const matrix_layout& layout) {
    // Names lose their mark only where the whole row is names: (`a;`b) does, (`a;1) keeps it. The
    // first item is read unasked, so the row must have passed `q_fmt_is_matrix`, which demands
    // one.
    const bool names = row->type == TAL_LIST && tal_items(row)[0]->type == -TAL_SYM && shape_of(row, row->len).uniform;
    return cell_text(row, i, {.uniform = names}, layout.blank_nulls, matrix_cell, layout.look);
}

// Columns are measured until the line is full.
matrix_layout measure(const tal_t* list, int64_t rows, int64_t most, bool blank_nulls, text_look look) {
    matrix_layout layout{{}, blank_nulls, look};
    const int64_t columns = tal_items(list)[0]->len;
    // The column that passes the limit is still kept, so that the line is full before it is cut.
    // With a limit of 63 and widths of 4, each column adds 5, and the thirteenth brings the total
    // to 65 and ends the loop.
    for (int64_t c = 0, total = 0; c < columns && total <= most; ++c) {
        int64_t width = 0;
        for (int64_t r = 0; r < rows; ++r)
            width = std::max(width, tal_text_width(matrix_item(tal_items(list)[r], c, layout)));
        layout.widths.push_back(width);
        total += width + 1;
    }
    return layout;
}

std::string matrix_row(tal_t* row, const matrix_layout& layout) {
    text_out line(layout.look);
    // Only the rows that were measured are known to have equal lengths, so the smaller count keeps
    // both indexes in range.
    const size_t columns = std::min(layout.widths.size(), size_t(row->len));
    for (size_t c = 0; c < columns; ++c) {
        if (c) line.put(' ');
        const std::string item = matrix_item(row, int64_t(c), layout);
        if (c + 1 < columns) line.put_padded(item, layout.widths[c]);
        else line.put(item);
    }
    std::string text = line.finish();
    // Blank nulls at the end leave spaces behind. In a row of nothing but spaces the search gives
    // npos, and npos + 1 is 0, so the text becomes empty.
    text.resize(text.find_last_not_of(' ') + 1);
    return text;
}

// ---- tables ----------------------------------------------------------------------------------------------

struct column {
    // Held without a count of its own, so the value being shown has to outlive the view.
    tal_t* values;
    std::string name;
    bool key;
    text_look look;
    column_shape shape{};
    matrix_layout matrix{}; // classic grid: vectors of equal length stand in columns of their own
    // The widest text among the name and the rows measured, and in the grid with bars the type
    // too.
    int64_t width = 0;
};

// A table counts its rows and a collection its items; anything else stands for one row.
int64_t rows_of(const tal_t* side) {
    return side->type == TAL_TABLE ? tal_table_nrows(side) : is_collection(side) ? side->len : 1;
}

// Appends the columns of one side. A side that is no table becomes one column without a name.
// `most` bounds the whole of `columns`, including what an earlier call put there.
void gather(tal_t* side, bool key, std::vector<column>& columns, int64_t most, text_look look) {
    if (side->type != TAL_TABLE) return columns.push_back({side, "", key, look});
    const int64_t n = tal_table_ncols(side);
    for (int64_t i = 0; i < n && int64_t(columns.size()) < most; ++i) {
        const std::string_view name = tal_sym_text(tal_table_col_name(side, i));
        columns.push_back(
            {tal_table_get_col_idx(side, i), cut_to(q_fmt_printable(std::string(name)), grid_cell), key, look});
    }
}

struct table_view {
    std::vector<column> columns;
    // `all_columns` also counts those left out of `columns`, for the footer.
    int64_t rows, all_columns;
};

// Takes a table, or else a dictionary: whatever is not a table is read as one, so callers check
// the type first.
table_view view_of(tal_t* value, int64_t most_each_side, int64_t most, text_look look) {
    table_view view{{}, 0, 0};
    if (value->type == TAL_TABLE) {
        gather(value, false, view.columns, most, look);
        view.rows = tal_table_nrows(value);
        view.all_columns = tal_table_ncols(value);
    } else {
        tal_t *keys = tal_dict_keys(value), *values = tal_dict_vals(value);
        gather(keys, true, view.columns, most_each_side, look);
        // With 10 key columns the classic grid goes up to 74 columns and the one with bars stays
        // at 64, which leaves 54 for the values.
        gather(values, false, view.columns, std::min<int64_t>(most, view.columns.size() + most_each_side), look);
        const bool only_keys = values->type == TAL_TABLE && !tal_table_ncols(values); // which count no rows
        // The shorter side decides, so that no cell is read past its end. A values table without
        // columns would bring this to 0 and hide the keys, so then the keys count alone.
        view.rows = only_keys ? rows_of(keys) : std::min(rows_of(keys), rows_of(values));
        for (const tal_t* side : {keys, values})
            view.all_columns += side->type == TAL_TABLE ? tal_table_ncols(side) : 1;
    }
    return view;
}

// A matrix column gives its whole row as one cell, with the inner columns already padded.
std::string cell(const column& c, int64_t row) {
    if (!c.matrix.widths.empty()) return cut_to(matrix_row(tal_items(c.values)[row], c.matrix), grid_cell);
    return cell_text(c.values, row, c.shape, true, grid_cell, c.look);
}

// Needs `shape` and `matrix` to be set, since it writes the cells just as they will be shown. A
// width that is already there is kept as the least.
void measure(column& c, int64_t rows) {
    c.width = std::max(c.width, tal_text_width(c.name));
    for (int64_t r = 0; r < rows; ++r) c.width = std::max(c.width, tal_text_width(cell(c, r)));
}

// Calls put(column) for each column, with what stands between two of them.
template <class F>
void put_columns(text_out& out, const std::vector<column>& columns, F&& put) {
    for (size_t i = 0; i < columns.size(); ++i) {
        // The bar comes where keys end and values begin, right after the padding of the last key.
        // Both separators of the same kind in the dashed line have equal widths, so the columns
        // stay under their names.
        if (i) out.put(columns[i].key == columns[i - 1].key ? " " : "| ");
        out.put_padded(put(columns[i]), columns[i].width);
    }
}

// ---- facts: a line of text about a column ----------------------------------------------------------------

// Counts distinct items until there are `most` of them.
class distinct_count {
public:
    static constexpr int64_t most = 10'000;
    bool add(uint64_t x) { // false when there are enough
        // Runs of one item cost no lookup. `last` starts as 0, so `count` makes sure that a first
        // item of 0 is not taken for a repeat.
        if (x == last && count) return true;
        last = x;
        // 0 marks an empty slot, so 0 is kept as 1 and the two count as one item.
        if (x == 0) x = 1;
        // The shift leaves the upper 14 bits, a number from 0 to 16383, one for each slot. Callers
        // stop at 10000 items, so more than 6000 slots stay empty and the search below comes to an
        // end.
        size_t slot = (x * 0x9e3779b97f4a7c15u) >> 50;
        while (slots[slot] && slots[slot] != x) slot = (slot + 1) & (slots.size() - 1);
        if (!slots[slot]) slots[slot] = x, ++count;
        return count < most;
    }
    // Slots hold items as `add` stored them, so they can be added again unchanged. It ends early
    // once this set has enough.
    void add_all(const distinct_count& other) {
        for (const uint64_t x : other.slots)
            if (x && !add(x)) return;
    }
    int64_t count = 0;

private:
    std::vector<uint64_t> slots = std::vector<uint64_t>(1 << 14);
    uint64_t last = 0;
};

// Items of fixed width are told apart by their bits, strings and the items of lists by a hash of
// their text. The result never passes `distinct_count::most`, which then means that many or more.
int64_t count_distinct(tal_t* v, int64_t rows) {
    distinct_count distinct;
    if (tal_is_vector(v) && v->type != TAL_STR) {
        with_width(tal_width(v), [&]<class Word>(type_tag<Word>) {
            const auto add = [x = tal_data<Word>(v)](distinct_count& seen, int64_t start, int64_t end) {
                for (int64_t i = start; i < end; ++i) {
                    uint64_t bits;
                    if constexpr (std::is_same_v<Word, guid_t>) bits = tal_hash_bytes(x + i, sizeof x[i]);
                    else bits = uint64_t(x[i]) + 1; // so that only the last value shares a slot with zero
                    if (!seen.add(bits)) return false;
                }
                return true;
            };
            const int64_t first = std::min(rows, parallel_items); // mostly tells enough
            // A column with many distinct items is done here, without other threads. So is one
            // with no rows after this stretch.
            if (!add(distinct, 0, first) || first == rows) return;
            // Each worker fills a set of its own, so adding takes no lock, and only `enough` is
            // shared.
            std::vector<distinct_count> parts(tal_pool_threads());
            std::atomic<bool> enough = false;
            if (!parallel_range(rows - first, [&](uint32_t worker, int64_t start, int64_t end) {
                    // The range handed out starts at 0, hence `first +`. A part that is full ends
                    // the work for all, and merging it then fills `distinct` as well.
                    if (!enough && !add(parts[worker], first + start, first + end)) enough = true;
                }))
                return;
            for (const distinct_count& part : parts) distinct.add_all(part);
        });
    } else {
        const column_shape shape = shape_of(v, rows);
        for (int64_t i = 0; i < rows; ++i) {
            // Keeps a written cell alive while `text` points into it; strings are viewed where
            // they lie.
            std::string cell;
            std::string_view text;
            if (v->type == TAL_STR) text = tal_str_view(v, i);
            else if (shape.texts) text = chars_of(tal_items(v)[i]);
            else text = cell = cell_text(v, i, shape, false, grid_cell, text_look::source);
            if (!distinct.add(tal_hash_bytes(text.data(), text.size()))) break;
        }
    }
    return distinct.count;
}

std::string range_text(tal_t* v) {
    text_out out;
    const ref least = min_fn(v), greatest = max_fn(v);
    // Without a least or greatest item the fact is only the name, and perhaps the nulls.
    if (least.failed() || greatest.failed()) return "";
    q_fmt_atom(out, least);
    out.put(" to ");
    q_fmt_atom(out, greatest);
    return out.finish();
}

int64_t count_nulls(const tal_t* v) {
    if (!tal_is_vector(v) || !tal_may_have_nulls(v) || v->type == TAL_STR || v->type == TAL_SYM || v->type == TAL_ENUM)
        return 0;
    std::atomic<int64_t> nulls = 0;
    with_type(v->type, [&]<class T>(type_tag<T>) {
        const stretches<typename T::item> all(v);
        const auto part = [&](uint32_t, int64_t start, int64_t end) {
            const auto* x = all.at(start, end);
            // Each part adds its sum once, so the threads seldom meet at the shared counter.
            nulls += std::count_if(x, x + (end - start), [](const auto& item) { return T::is_null(item); });
        };
        // Short vectors are counted on this thread. When the parallel way fails the count is put
        // back to 0, so no partial number is shown.
        if (v->len < parallel_items) part(0, 0, v->len);
        else if (!parallel_range(v->len, part)) nulls = 0;
    });
    return nulls;
}

// Gives "name=" and what tells most about the type: a share for booleans, a range for numbers and
// bytes, a count of distinct items for the rest. Times and durations give their range when items
// repeat and the count stays below its limit.
std::string fact(const column& c, int64_t rows) {
    tal_t* v = c.values;
    text_out named(c.look);
    named.put_padded(c.name, 0);
    named.put('=');
    const std::string lead = named.finish();
    if (v->type == TAL_B8) {
        const uint8_t* x = tal_data<uint8_t>(v);
        const int64_t trues = std::count_if(x, x + rows, [](uint8_t b) { return b != 0; });
        // Half of the rows is added first, so the share is rounded to the nearest: 2 of 3 give (1
        // + 200) / 3, which is 67. Without rows it is 0.
        return lead + std::to_string(rows ? (rows / 2 + trues * 100) / rows : 0) + "% true";
    }
    std::string text;
    const type_info* type = tal_is_vector(v) ? &type_infos[v->type] : nullptr;
    if (type && (type->cls == type_class::integer || type->cls == type_class::real || type->cls == type_class::byte)) {
        text = range_text(v);
    } else {
        const int64_t distinct = count_distinct(v, rows);
        const bool ordered = type && (type->cls == type_class::instant || type->cls == type_class::duration);
        // This comes before the limit: 10000 rows that all differ are "all distinct", while 20000
        // such rows stop the count and give "10000+ distinct".
        if (distinct == rows) text = "all distinct";
        else if (distinct == distinct_count::most) text = std::to_string(distinct) + "+ distinct";
        else text = ordered ? range_text(v) : std::to_string(distinct) + " distinct";
    }
    if (const int64_t nulls = count_nulls(v)) text += " (" + std::to_string(nulls) + " nulls)";
    return lead + text;
}

// One or two lines no longer than the console is wide; " ..." where columns are left out.
std::vector<std::string> fact_lines(const table_view& view, int64_t width) {
    std::vector<std::string> lines(1);
    for (const column& c : view.columns) {
        const std::string text = fact(c, view.rows);
        const int64_t size = tal_text_width(text);
        // Two spaces stand between facts, and the last column of the console stays free.
        auto fits = [&] { return tal_text_width(lines.back()) + size + (lines.back().empty() ? 0 : 2) <= width - 1; };
        // A second line is begun once, and only for a fact that fits on it alone.
        if (!fits() && lines.size() == 1 && size <= width - 1) lines.emplace_back();
        if (!fits()) {
            // At a width of 80 the line keeps 75 columns, and with the four of " ..." it ends at
            // 79. Leaving the loop here also spares the work of facts that nobody would see.
            lines.back() = cut_to(std::move(lines.back()), width - 5) + " ...";
            break;
        }
        if (!lines.back().empty()) lines.back() += "  ";
        lines.back() += text;
    }
    return lines;
}

// Reads `shape.texts`, so the shape has to be set before. Lists of mixed items have no type to
// name.
const char* type_name(const column& c) {
    const tal_t* v = c.values;
    if (v->type == TAL_STR) return v->len ? "char" : "";
    if (c.shape.texts) return "char";
    if (v->type == TAL_ENUM) return "symbol";
    return tal_is_vector(v) ? type_infos[v->type].name : "";
}

} // namespace

// Judges by the first `rows` items, which must exist. They need equal lengths above 0, and not all
// may be strings, which read better as strings.
bool q_fmt_is_matrix(const tal_t* list, int64_t rows) {
    tal_t** row = tal_items(list);
    if (rows == 0 || !row[0] || (rows == 1 && row[0]->type == TAL_CHARV)) return false;
    bool all_text = true;
    for (int64_t i = 0; i < rows; ++i) {
        if (!is_matrix_row(row[i]) || row[i]->len == 0 || row[i]->len != row[0]->len) return false;
        all_text &= row[i]->type == TAL_CHARV;
    }
    if (all_text) return false;
    // One row alone is a matrix when it is a typed vector, or a list of atoms and strings such as
    // (1;"ab"). A single row of vectors, as (1 2;3 4), is not.
    if (rows > 1 || row[0]->type != TAL_LIST) return true;
    return std::all_of(tal_items(row[0]), tal_items(row[0]) + row[0]->len,
                       [](const tal_t* x) { return x->type < 0 || x->type == TAL_CHARV; });
}

void q_fmt_matrix(text_out& out, const tal_t* list) {
    const matrix_layout layout =
        measure(list, out.rows_seen(list->len), out.width() ? out.width() : INT64_MAX, false, out.look);
    for (int64_t i = 0; i < list->len && !out.done(); ++i) {
        if (i) out.put('\n');
        out.put(matrix_row(tal_items(list)[i], layout));
    }
}

void q_fmt_table(text_out& out, tal_t* value) {
    table_view view = view_of(value, most_columns, 2 * most_columns, out.look);
    if (view.columns.empty()) return out.put("+`!()");
    // Only rows that can be seen are measured, so a long table costs no more than the part shown.
    const int64_t measured = out.rows_seen(view.rows);
    for (column& c : view.columns) {
        // The order matters: `measure` writes cells, and these depend on the shape and on the
        // matrix.
        c.shape = shape_of(c.values, measured);
        if (c.values->type == TAL_LIST && q_fmt_is_matrix(c.values, measured))
            c.matrix = measure(c.values, measured, grid_cell, true, out.look);
        measure(c, measured);
    }
    put_columns(out, view.columns, [](const column& c) { return c.name; });
    out.put('\n');
    for (size_t i = 0; i < view.columns.size(); ++i) {
        const column& c = view.columns[i];
        // The same choice as in `put_columns`, with a dash for the space, so that the bar stands
        // in one line from top to bottom.
        if (i) out.put(c.key == view.columns[i - 1].key ? "-" : "| ");
        out.fill('-', c.width);
    }
    for (int64_t r = 0; r < view.rows && !out.done(); ++r) {
        out.put('\n');
        put_columns(out, view.columns, [&](const column& c) { return cell(c, r); });
    }
}

void q_fmt_dict(text_out& out, tal_t* dict) {
    tal_t *keys = tal_dict_keys(dict), *values = tal_dict_vals(dict);
    const int64_t n = rows_of(keys), measured = out.rows_seen(n);
    const column_shape key_shape = shape_of(keys, measured),
                       value_shape = shape_of(values, std::min(measured, rows_of(values)));
    auto text_of = [&](tal_t* side, int64_t i, column_shape shape, int64_t most) {
        if (is_collection(side)) {
            const bool typed = side->type != TAL_LIST && side->type != TAL_STR;
            // Only typed vectors and uniform lists are written by their shape. Other lists keep
            // commas and types, as each line of a dictionary is read by itself.
            if (typed || shape.uniform) return cell_text(side, i, shape, false, most, out.look);
            return cell_text(side, i, {}, false, most, out.look);
        }
        text_out text(out.look);
        put_value(text, side);
        return text.finish();
    };
    int64_t width = 0;
    for (int64_t i = 0; i < measured; ++i) width = std::max(width, tal_text_width(text_of(keys, i, key_shape, 255)));
    matrix_layout matrix;
    // Equal lengths are required because each key then takes its row from the matrix without
    // another check.
    if (values->type == TAL_LIST && values->len == n && q_fmt_is_matrix(values, measured))
        matrix = measure(values, measured, 1023, true, out.look);
    for (int64_t i = 0; i < n && !out.done(); ++i) {
        if (i) out.put('\n');
        out.put_padded(text_of(keys, i, key_shape, 255), width);
        out.put("| ");
        if (!matrix.widths.empty()) out.put(matrix_row(tal_items(values)[i], matrix));
        else if (i < rows_of(values)) out.put(text_of(values, i, value_shape, 1023));
    }
}

bool q_fmt_is_tabular(const tal_t* x) {
    if (!x) return false;
    if (x->type == TAL_TABLE) return true;
    if (x->type != TAL_DICT) return false;
    auto listed = [](const tal_t* side) { return side->type == TAL_TABLE || is_collection(side); };
    const tal_t *keys = tal_dict_keys(x), *values = tal_dict_vals(x);
    // One side has to be a table and both must have rows of their own. Two plain lists make an
    // ordinary dictionary.
    return (keys->type == TAL_TABLE || values->type == TAL_TABLE) && listed(keys) && listed(values);
}

std::string q_fmt_pipe(tal_t* value, int lines, int width, text_look look) {
    table_view view = view_of(value, most_columns, most_columns, look);
    if (view.columns.empty()) return "+`!()";
    int64_t shown = view.rows;
    std::vector<std::string> facts;
    // With 24 lines, 19 rows and the 3 lines above them fill 22, so cutting begins at 20 rows.
    const bool cut = view.rows >= std::max(lines - 2, 4) - 2;
    if (cut) {
        if (view.rows > 10) facts = fact_lines(view, width);
        // What remains after names, types, rule and footer, and the facts. With 24 lines and 2
        // facts it is 16 rows, again 22 lines in all. It is less than `view.rows`, and one row is
        // shown even on the smallest console.
        shown = std::max<int64_t>(1, lines - 2 - int64_t(facts.size()) - 4);
    }
    for (column& c : view.columns) {
        c.shape = shape_of(c.values, shown);
        // The type is measured first and `measure` widens from there. `matrix` stays empty in this
        // grid, so a vector is written as one item.
        c.width = tal_text_width(type_name(c));
        measure(c, shown);
    }

    int64_t line_width = 2;
    for (const column& c : view.columns) line_width += c.width + 3;
    std::string text;
    text.reserve(size_t(std::min<int64_t>((shown + 7) * std::min<int64_t>(line_width, width), text_out::limit)));
    bool names_cut = false;
    auto put_line = [&](std::string line) {
        if (!text.empty()) text += '\n';
        const bool over = tal_text_width(line) > width - 1;
        // Only the first line finds `text` empty, and that is the one with the names, so the
        // footer learns whether some of them were lost.
        if (text.empty()) names_cut = over;
        // At a width of 80, 77 columns and the two dots end at 79.
        text += over ? cut_to(std::move(line), width - 3) + ".." : line;
    };
    auto put_cells = [&](auto&& cell_of) {
        text_out line(look);
        for (const column& c : view.columns) {
            // Past the width nothing more can be seen, so the other cells are not written. The
            // line is already too long, and `put_line` marks it as cut.
            if (tal_text_width(line.view()) > width) break;
            line.put("| ");
            line.put_padded(cell_of(c), c.width + 1);
        }
        line.put('|');
        put_line(line.finish());
    };
    put_cells([](const column& c) { return c.name; });
    put_cells([](const column& c) { return std::string(type_name(c)); });
    std::string rule = "|";
    // A cell has a space before its text and one after the padding, so the rule is two wider than
    // the column. Keys are underlined with '='.
    for (const column& c : view.columns) rule += std::string(c.width + 2, c.key ? '=' : '-') + '|';
    put_line(std::move(rule));
    for (int64_t r = 0; r < shown && text.size() <= text_out::limit; ++r)
        put_cells([&](const column& c) { return cell(c, r); });
    if (cut) {
        std::string footer = "... " + std::to_string(view.rows) + " rows";
        // The number of columns is told when there are more than 8 or when the names did not fit.
        if (view.all_columns > 8 || names_cut) footer += ", " + std::to_string(view.all_columns) + " cols";
        put_line(std::move(footer));
        for (std::string& line : facts) put_line(std::move(line));
    }
    return text;
}

ref q_fmt_facts(tal_t* value) {
    // This check comes first because `view_of` would read any other value as a dictionary.
    if (!q_fmt_is_tabular(value)) return q_err(Q_ERR_TYPE);
    const table_view view = view_of(value, most_columns, most_columns, text_look::screen);
    ref texts = tal_list_new(view.columns.size());
    for (const column& c : view.columns) {
        // A failed list is returned as it is, before another fact is worked out.
        if (texts.failed()) return texts;
        texts = tal_list_push(std::move(texts), tal_charv(fact(c, view.rows)));
    }
    return texts;
}
