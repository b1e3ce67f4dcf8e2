// Values as JSON. A table goes row by row: how each column writes an item is chosen once, and on a large one all
// threads write, each some of the rows.
#include <algorithm>
#include <cstring>
#include <vector>

#include "ops/items/item_text.h"
#include "ops/rows/texts.h"
#include "qlang/io/files/text_buffer.h"
#include "qlang/io/formats/exact_text.h"
#include "qlang/io/formats/json.h"
#include "qlang/io/formats/json_plain.h"
#include "qlang/io/formats/row_text.h"
#include "qlang/run/evaluation.h"
#include "qlang/show/value_text.h"
#include "qlang/values/enumeration.h"
#include "qlang/values/items.h"
#include "qlang/values/provided_names.h"
#include "qlang/values/tables.h"
#include "runtime/interrupt.h"
#include "runtime/numbers.h"
#include "runtime/pool.h"

namespace {

// Writes one byte as an escape and returns the place behind it. That is two characters where JSON
// has a short form and six otherwise; put_string reserves its room on the strength of six being
// the most.
char* write_escaped(char* to, char c) {
    *to++ = '\\';
    switch (c) {
    case '\b': return *to++ = 'b', to;
    case '\t': return *to++ = 't', to;
    case '\n': return *to++ = 'n', to;
    case '\f': return *to++ = 'f', to;
    case '\r': return *to++ = 'r', to;
    case '"':
    case '\\': return *to++ = c, to;
    }
    to = std::copy_n("u00", 3, to);
    return write_hex(to, &c, 1);
}

void put_string(text_buffer& out, std::string_view s) {
    out.put('"');
    while (!s.empty()) {
        constexpr size_t piece = 4096;
        const std::string_view now = s.substr(0, piece);
        // Six characters for each byte is the worst case. The 16 on top are for the block copies
        // below, which write 16 bytes even when fewer of them count. A full piece of 4096 bytes
        // asks for 24592.
        char* to = out.room(6 * now.size() + 16);
        const char *from = now.data(), *end = from + now.size();
        // Each turn copies 16 bytes without looking, then moves on by the plain ones at the front;
        // what was copied beyond them is overwritten by the next write. If the block starts with
        // ab"cd, two bytes count, the quote becomes \" and the next turn starts at c.
        while (end - from >= 16) {
            const int plain = json_plain_of_16(from);
            std::memcpy(to, from, 16);
            to += plain;
            from += plain;
            if (plain < 16) to = write_escaped(to, *from++);
        }
        // Fewer than 16 bytes are left here, and a block read would go past the end of the piece,
        // so they go one by one.
        for (; from < end; ++from) {
            if (json_is_plain(*from)) *to++ = *from;
            else to = write_escaped(to, *from);
        }
        out.wrote(to);
        s.remove_prefix(now.size());
        if (!s.empty() && tal_interrupted()) return; // whoever asked for the text sees it too
    }
    out.put('"');
}

// `exact`: as files hold it, whatever digits the screen shows.
template <class T, bool exact>
char* write_number(char* to, typename T::item x) {
    const auto null = [&] { return std::copy_n("null", 4, to); };
    if constexpr (T::cls == type_class::boolean) {
        return x ? std::copy_n("true", 4, to) : std::copy_n("false", 5, to);
    } else if constexpr (T::is_float && !T::is_temporal) {
        // A NaN, the one value unequal to itself, has no form in JSON and becomes null.
        if (x != x) return null();
        if (std::isinf(x)) {
            if (x < 0) *to++ = '-';
            constexpr std::string_view word = exact ? "1e999" : "inf"; // the first is JSON
            return std::copy_n(word.data(), word.size(), to);
        }
        if constexpr (exact) return write_exact<T>(to, x);
        // A precision of 0 is passed on as 17, the number of significant digits that tells any two
        // doubles apart.
        return tal_write_f64(to, x, q_fmt_prec() ? q_fmt_prec() : 17);
    } else if constexpr (T::cls == type_class::integer) {
        // The longest 64-bit integer, -9223372036854775808, has 20 characters, so to_chars cannot
        // run out of its 24 and its error code need not be read.
        return T::is_null(x) ? null() : std::to_chars(to, to + 24, x).ptr;
    } else { // the text that is shown, in quotes
        if constexpr (T::is_temporal) {
            // This is settled before the opening quote is written, so that a missing or infinite
            // moment is a bare null and not a string.
            if (T::is_null(x) || x == T::infinity() || x == -T::infinity()) return null();
        }
        char* const begin = to;
        *to++ = '"';
        // The exact form needs nothing but its quotes; the changes further down are for the shown
        // form alone.
        if constexpr (exact) {
            to = write_exact<T>(to, x);
            *to++ = '"';
            return to;
        }
        if constexpr (T::is_temporal) to = write_shown_temporal<T>(to, x);
        else if constexpr (T::cls == type_class::guid) to = write_guid(to, x);
        else {
            to = std::copy_n("0x", 2, to);
            to = write_hex(to, &x, 1);
        }
        // The eight characters behind the quote reach just past the second dot of the date:
        // 2024.01.15 becomes 2024-01-15, while a dot in front of decimals of seconds stays.
        if constexpr (T::cls == type_class::instant) std::replace(begin + 1, begin + 9, '.', '-');
        if constexpr (T::code == TAL_MONTH) *to++ = 'm';
        *to++ = '"';
        return to;
    }
}

// Symbols and characters may need escapes, so they go through put_string. Everything else has a
// bounded length, and one reservation of longest_item_text covers it.
template <class T, bool exact>
void put_item(text_buffer& out, typename T::item x) {
    if constexpr (T::cls == type_class::symbol) put_string(out, tal_sym_text(int64_t(x)));
    else if constexpr (T::cls == type_class::character) put_string(out, {reinterpret_cast<const char*>(&x), 1});
    else out.wrote(write_number<T, exact>(out.room(longest_item_text), x));
}

// Whether any moment of a column lies between two seconds.
template <class T>
bool has_fractions(const tal_t* column) {
    const auto* items = tal_data<typename T::item>(column);
    return std::any_of(items, items + column->len, [](typename T::item x) {
        // These are written as null, without any decimals, so they must not decide how the rest of
        // the column looks.
        if (T::is_null(x) || x == T::infinity() || x == -T::infinity()) return false;
        if constexpr (T::is_float) return datetime_split(x).ns % ns_per_second != 0;
        else return x % ns_per_second != 0;
    });
}

// `exact`: for files, else for the text of `.j.j`. False when something has no form in JSON, or the work was interrupted; `problem` says which.
template <bool exact>
class writer {
public:
    text_buffer out;
    q_err_kind problem = Q_ERR_NYI;
    // Set by put_pieces for the writers of its threads, as their results cannot be returned from
    // there. fail() does not touch it: everywhere else a failure travels as the returned false.
    bool failed = false;

    bool put(tal_t* x) {
        const q_depth level;
        // Lists and dictionaries come back to this method for their items, so the nesting is
        // bounded here before it can exhaust the stack.
        if (level.exceeded()) return fail(Q_ERR_LIMIT);
        if (!x) return fail(Q_ERR_NYI);
        if (q_enum_is(x)) {
            const ref plain = q_enum_plain(x);
            return plain.failed() ? fail(Q_ERR_NYI) : put(plain);
        }
        if (tal_is_null(x)) return out.put("null"), true;
        std::string_view text;
        // Texts are tried before atoms and vectors; otherwise a text would come out as an array of
        // one-letter strings.
        if (q_text_of(x, &text, Q_TEXT_SYMBOLS)) return put_string(out, text), true;
        if (x->type < 0)
            return with_type(x->type,
                             [&]<class T>(type_tag<T>) { return put_item<T, exact>(out, atom_item<T>(x)), true; });
        if (x->type == TAL_TABLE) return put_table(x);
        if (x->type == TAL_DICT) return put_dict(x);
        if (x->type > TAL_STR) return fail(Q_ERR_NYI);
        return put_vector(x);
    }

    // How the items of a column are written.
    using item_writer = bool (*)(writer& to, tal_t* column, int64_t i);

    // The rows of a table as objects.
    class rows {
    public:
        explicit rows(tal_t* table) {
            std::vector<size_t> ends{0};
            for (int64_t k = 0; k < tal_table_ncols(table); ++k) {
                names.put(k ? ',' : '{');
                put_string(names, tal_sym_text(tal_table_col_name(table, k)));
                names.put(':');
                ends.push_back(names.size());
            }
            // The views are cut only now, since `names` may move its characters while it grows; it
            // must not be written to afterwards. For columns a and b it holds {"a":,"b": and
            // `ends` is 0, 5, 10, so each item has its brace or comma, name and colon ready in
            // front of it.
            for (size_t k = 0; k + 1 < ends.size(); ++k) {
                tal_t* own = tal_table_get_col_idx(table, int64_t(k));
                const ref plain = q_enum_plain(own);
                ref items = plain.failed() ? share(own) : plain.share(); // the items then say what is wrong
                // The writer has to be chosen before the next line moves `items` away.
                const item_writer put = writer_of(items);
                columns.push_back({names.view().substr(ends[k], ends[k + 1] - ends[k]), put, std::move(items)});
            }
        }
        // Changes nothing in the object, so several writers can share one `rows`. After a false,
        // the row stands unfinished in the buffer of `to`.
        bool put(writer& to, int64_t i) const {
            // The opening brace is otherwise part of the first column's text; without columns each
            // row is {}.
            if (columns.empty()) to.out.put('{');
            for (const column& c : columns) {
                to.out.put(c.before);
                if (!c.put(to, c.items, i)) return false;
            }
            to.out.put('}');
            return true;
        }

    private:
        struct column {
            std::string_view before; // what stands in front of the item
            item_writer put;
            ref items;
        };
        text_buffer names;
        std::vector<column> columns;
    };

private:
    // Looks at the type once for a whole column. The functions returned capture nothing, which
    // lets them be plain pointers: the column and the index come with every call.
    static item_writer writer_of(tal_t* column) {
        if (column->type == TAL_LIST)
            return [](writer& to, tal_t* list, int64_t i) { return to.put(tal_items(list)[i]); };
        if (column->type == TAL_STR) {
            return [](writer& to, tal_t* strings, int64_t i) {
                put_string(to.out, tal_str_view(strings, i));
                return true;
            };
        }
        if (column->type > 0 && column->type < TAL_ENUM) {
            return with_items(column, [&]<class T>(type_tag<T>) -> item_writer {
                // The whole column is scanned once here, because a single moment with decimals
                // changes how all the others are written.
                if constexpr (exact && (T::code == TAL_TIMESTAMP || T::code == TAL_DATETIME)) {
                    if (has_fractions<T>(column)) return put_with_fraction<T>;
                }
                return [](writer& to, tal_t* v, int64_t i) {
                    put_item<T, exact>(to.out, tal_data<typename T::item>(v)[i]);
                    return true;
                };
            });
        }
        return [](writer& to, tal_t* column, int64_t i) {
            const ref item = q_item(column, i);
            return item.failed() ? to.fail(Q_ERR_NYI) : to.put(item);
        };
    }

    // Readers take a column for moments only when all of its texts have decimals of seconds, or none.
    template <class T>
    static bool put_with_fraction(writer& to, tal_t* v, int64_t i) {
        constexpr std::string_view whole = "\"2024-01-15 10:30:00\"";
        char* const begin = to.out.room(longest_item_text);
        char* end = write_number<T, exact>(begin, tal_data<typename T::item>(v)[i]);
        // Only the length of `whole` matters: 21 characters with the quotes means a moment without
        // decimals. Its closing quote is replaced by .0 and a new quote, which makes 23. A null
        // has 4 characters and stays as it is.
        if (end - begin == int64_t(whole.size())) end = std::copy_n(".0\"", 3, end - 1);
        to.out.wrote(end);
        return true;
    }

    bool put_vector(tal_t* x) {
        const item_writer item = writer_of(x);
        return put_pieces(x->len, [=](writer& to, int64_t i) { return item(to, x, i); });
    }

    bool put_table(tal_t* table) {
        const rows all(table);
        return put_pieces(tal_table_nrows(table), [&](writer& to, int64_t i) { return all.put(to, i); });
    }

    // "[" what `put_one` writes for each i below n "]". Threads write pieces side by side, each into a buffer that
    // stays near its processor; between two rounds the pieces are put behind each other.
    template <class F>
    bool put_pieces(int64_t n, F&& put_one) {
        constexpr int64_t piece = 1024;
        const auto put_range = [&](writer& to, int64_t i, int64_t end) {
            for (; i < end; ++i) {
                // The comma depends on the index in the whole, not in the piece, so pieces can be
                // joined without anything between them.
                if (i) to.out.put(',');
                if (!put_one(to, i)) return false;
            }
            // Asked once for each piece. This also catches a string that put_string left without
            // its end.
            return !tal_interrupted() || to.fail(Q_ERR_STOP);
        };
        out.put('[');
        // Zero means that this writer does everything itself, straight into `out`. With 4 threads
        // a round has 32 pieces, or 32768 items.
        const int64_t side_by_side = tal_pool_threads() > 1 && n > piece ? 8 * tal_pool_threads() : 0;
        std::vector<writer> pieces(side_by_side);
        std::vector<char*> places(side_by_side);
        const auto expect_all = [&](size_t bytes, int64_t rows) {
            // The first round foretells the size of the rest, with 5% to spare: 50000 bytes for
            // 1024 of 10240 items make 525000. Nothing is expected when that round was the last.
            if (rows < n) out.expect(size_t(1.05 * double(bytes) * double(n) / double(rows)));
        };
        for (int64_t start = 0; start < n; start += piece * std::max<int64_t>(side_by_side, 1)) {
            if (!side_by_side) {
                const size_t before = out.size();
                if (!put_range(*this, start, std::min(n, start + piece))) return false;
                if (start == 0) expect_all(out.size() - before, piece);
                continue;
            }
            // Rounded up, so that a short last piece counts: 2500 items make 3 pieces, the third
            // with 452.
            const int64_t count = std::min(side_by_side, (n - start + piece - 1) / piece);
            const bool wrote = parallel_each(count, [&](uint32_t, int64_t k) {
                const int64_t i = start + k * piece;
                pieces[k].out.clear();
                pieces[k].failed = !put_range(pieces[k], i, std::min(n, i + piece));
            });
            size_t bytes = 0;
            // Looked at before `wrote`, so that a piece's own error goes ahead of the general
            // stop. Going in order, the first failed piece in the text decides, whichever thread
            // failed first.
            for (int64_t k = 0; k < count; ++k) {
                if (pieces[k].failed) return fail(pieces[k].problem);
                bytes += pieces[k].out.size();
            }
            if (!wrote) return fail(Q_ERR_STOP);
            if (start == 0) expect_all(bytes, count * piece);
            char* to = out.room(bytes);
            // Each piece starts where the one before ends: lengths 10, 7 and 12 give the places 0,
            // 10 and 17. The ranges do not overlap, so the threads can copy at the same time.
            for (int64_t k = 0; k < count; to += pieces[k++].out.size()) places[k] = to;
            const bool copied = parallel_each(count, [&](uint32_t, int64_t k) {
                const std::string_view text = pieces[k].out.view();
                std::memcpy(places[k], text.data(), text.size());
            });
            if (!copied) return fail(Q_ERR_STOP);
            out.wrote(to);
        }
        out.put(']');
        return true;
    }

    bool put_dict(tal_t* dict) {
        if (q_type_is_keyed(dict)) {
            const ref table = q_table_flatten(dict);
            return table.failed() ? fail(Q_ERR_NYI) : put_table(table);
        }
        tal_t *keys = tal_dict_keys(dict), *values = tal_dict_vals(dict);
        const int64_t n = q_count(keys);
        out.put('{');
        for (int64_t i = 0; i < n; ++i) {
            if (i) out.put(',');
            const ref key = q_item(keys, i), value = q_item(values, i);
            // put_key has already set `problem`; if an item could not be taken, the kind stays
            // what it was.
            if (key.failed() || value.failed() || !put_key(key)) return fail(problem);
            out.put(':');
            if (!put(value)) return false;
        }
        out.put('}');
        return true;
    }

    // A key is a string in JSON: where a value has another form, it is the string of that form.
    bool put_key(tal_t* key) {
        std::string_view name;
        if (q_text_of(key, &name, Q_TEXT_SYMBOLS)) return put_string(out, name), true;
        writer alone;
        if (!alone.put(key)) return fail(alone.problem);
        const std::string_view text = alone.out.view();
        // Text that starts with a quote is already a complete string, as arrays and objects start
        // with a bracket or brace. The key 42 becomes "42", and a date is not quoted twice.
        if (text.starts_with('"')) out.put(text);
        else put_string(out, text);
        return true;
    }

    bool fail(q_err_kind kind) {
        problem = kind;
        return false;
    }
};

} // namespace

ref q_json_serialize(tal_t* x) {
    if (!x) return q_err(Q_ERR_TYPE);
    const ref value = q_provided_table(x);
    if (value.failed()) return value.share();
    writer<false> json;
    if (!json.put(value)) return q_err(json.problem);
    // An interrupted put_string returns nothing that tells of it, so the text may be cut off
    // although `put` answered true.
    return tal_interrupted() ? q_err(Q_ERR_STOP) : json.out.take();
}

using file_writer = writer<true>;

ref q_json_lines(tal_t* x) {
    const ref given = q_provided_table(x), table = given.failed() ? given.share() : q_table_flatten(given);
    if (table.failed()) return table.share();
    if (table->type != TAL_TABLE) return q_err(Q_ERR_TYPE);
    const file_writer::rows rows(table);
    return rows_as_lines<file_writer>("", tal_table_nrows(table),
                                      [&](file_writer& to, int64_t row) { return rows.put(to, row); });
}

// Expects a table without keys: unlike q_json_lines, nothing here flattens it or checks its type.
failure q_json_write(const std::string& path, tal_t* table) {
    const file_writer::rows rows(table);
    return rows_to_file<file_writer>(path, "", tal_table_nrows(table), [&](file_writer& to, int64_t row) {
        const bool whole = rows.put(to, row);
        to.out.put('\n');
        return whole;
    });
}

failure q_json_put_rows(tal_t* table, std::string_view before, std::string_view behind, std::string* out) {
    const file_writer::rows rows(table);
    const auto put = [&](file_writer& to, int64_t row) {
        to.out.put(before);
        const bool whole = rows.put(to, row);
        to.out.put(behind);
        return whole;
    };
    // Text is appended as it is handed over, so after a failure `out` may already hold some of the
    // rows.
    return write_rows<file_writer>(tal_table_nrows(table), put, [&](std::string_view text) {
        out->append(text);
        return failure();
    });
}
