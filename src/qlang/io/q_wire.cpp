/*
 * Turns values into the bytes of a message and back. wire_writer walks a value recursively and
 * appends to one growing vector, or only counts; its first problem sticks, nothing is stored after
 * it, and done() hands out either the bytes or that problem. wire_reader walks the bytes with one
 * cursor and checks what is left before it moves on. Whole messages have a header in front, which
 * q_wire_serialize fills in last and q_wire_deserialize_ex checks first; q_wire_write_obj and
 * q_wire_read_obj handle the bare body.
 */
#include "qlang/io/q_wire.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <vector>

#include "qlang/io/q_wire_bytes.h"
#include "qlang/io/q_wirefile.h"
#include "qlang/ops/q_attr.h"
#include "qlang/ops/q_enum.h"
#include "qlang/ops/q_list.h"
#include "qlang/ops/verbs.h"
#include "qlang/q_eval.h"

namespace {

// Levels of nesting, for both directions: the writer refuses a deeper value with a limit error,
// the reader as bad data.
constexpr int deepest = 512;
// Counts and the length of a message travel as signed numbers of 32 bits.
constexpr int64_t longest = INT32_MAX;

// These numbers are the format itself, so their order must stay. They run from 100 to 106, and
// iterators with a higher id take the numbers behind that; W_ERROR is 128.
enum wire_code : uint8_t {
    W_LAMBDA = 100,
    W_MONAD,
    W_DYAD,
    W_ITERATOR,
    W_PROJECTION,
    W_COMPOSITION,
    W_DERIVED, // + the iterator's id
    W_SORTED_DICT = 127,
    W_ERROR,
};
// Both follow W_MONAD: 101 0 is the null, 101 255 an argument left open. They are no numbers of
// functions, so the reader picks them out before it asks the registry.
constexpr uint8_t op_null = 0, op_hole = 255;

// Letters, digits and `others`, and at least one of them. What passes is put into program text,
// where a bracket, a quote or a space would change its meaning.
bool all_of(std::string_view text, std::string_view others) {
    return !text.empty() && std::all_of(text.begin(), text.end(), [&](char c) {
        return (c >= '0' && c <= '9') || ((c | 32) >= 'a' && (c | 32) <= 'z') || others.find(c) != others.npos;
    });
}

// A function that lives in a library travels as a lambda that loads it:
// `{[x;y] (`lib 2:(`name;2))[x;y]}`. The program's own natives use the library name `vl`.
constexpr std::string_view own_library = "vl", parameter_names = "xyzabcde";

std::string loaded_text(std::string_view library, std::string_view name, int64_t rank) {
    // Each rank from 1 to 8 has its letters, so rank 4 gives `x;y;z;a`. Anything else gives an
    // empty text, which `loaded` turns into an error.
    if (!all_of(library, "._:/") || !all_of(name, "._") || rank < 1 || rank > int64_t(parameter_names.size())) return {};
    std::string parameters;
    for (int64_t i = 0; i < rank; ++i) {
        if (i) parameters += ';';
        parameters += parameter_names[size_t(i)];
    }
    std::string text = "{[" + parameters + "] (`";
    text.append(library).append(" 2:(`").append(name).append(";" + std::to_string(rank) + "))[" + parameters + "]}");
    return text;
}

// The native that such a text names; null for any other text.
tal_t* loaded_native(std::string_view text) {
    const size_t start = text.find("] (`vl 2:(`.");
    if (start == text.npos) return nullptr;
    // The pattern has 12 characters and the last one is the dot, which belongs to the name: so 11.
    const size_t name = start + 11, end = text.find(';', name);
    if (end == text.npos || end + 1 >= text.size()) return nullptr;
    const std::string_view named = text.substr(name, end - name);
    const int rank = text[end + 1] - '0';
    // The text is built again from what was found and compared as a whole, so a lambda that merely
    // contains the pattern, or has one space more, stays a lambda. A character that is no digit
    // gives a rank that does not fit.
    return text == loaded_text(own_library, named, rank) ? q_env_native_get(named, rank) : nullptr;
}

// ---- writing -----------------------------------------------------------------------------------

class wire_writer {
public:
    // A counting writer stores nothing.
    explicit wire_writer(bool counting = false) : counting(counting) {}

    bool value(tal_t* x) {
        if (!x) return fail(Q_ERR_TYPE);
        if (depth >= deepest || q_stack_is_short()) return fail(Q_ERR_LIMIT);
        ++depth;
        // `any` may come back here for parts of x, so the depth is counted around it and put back
        // whether it succeeds or not.
        const bool good = any(x);
        --depth;
        return good;
    }

    void reserve(int64_t n) {
        if (!counting) room(n);
    }
    // Zeros to be filled in later: q_wire_serialize leaves room for the header this way, as the
    // length is known only at the end.
    void skip(int64_t n) {
        if (uint8_t* at = room(n)) std::memset(at, 0, size_t(n));
    }
    int64_t written() const { return size; }
    ref done() {
        if (problem) return std::move(problem);
        // While writing, `size` is what counts; the vector learns its length here. Both branches
        // move, so the writer is spent afterwards.
        bytes->len = size;
        return std::move(bytes);
    }

private:
    bool fail(q_err_kind kind) { return fail(q_err(kind)); }
    bool fail(ref error) {
        // The first error is the cause; later ones would only hide it.
        if (!problem) problem = std::move(error);
        return false;
    }

    // Where the next n bytes go; null when they are only counted or there is no memory.
    uint8_t* room(int64_t n) {
        const int64_t at = size;
        // Counted even when nothing is stored, which is what `written` relies on. The pointer
        // returned is good only until the next call, for that may move the bytes.
        size += n;
        if (counting || problem) return nullptr;
        if (size > capacity) {
            if (bytes) bytes->len = at; // what a move must keep
            // At least doubled, so that many small writes do not copy each time: with room for 64
            // and 70 needed, 128 are asked for.
            ref grown = bytes ? tal_vec_reserve(std::move(bytes), std::max(size, capacity * 2))
                              : tal_vec_new(TAL_U8, std::max<int64_t>(size, 64));
            if (grown.failed()) {
                fail(Q_ERR_WSFULL);
                return nullptr;
            }
            bytes = std::move(grown);
            capacity = tal_vec_capacity(bytes);
        }
        return tal_data<uint8_t>(bytes) + at;
    }
    bool raw(const void* data, int64_t n) {
        if (uint8_t* at = room(n); at && n) std::memcpy(at, data, size_t(n));
        // Null from `room` is no failure when counting, so only `problem` decides.
        return !problem;
    }
    template <class T>
    bool put(const T& x) {
        return raw(&x, sizeof x);
    }
    bool text(std::string_view s) { // with a zero behind; one inside would end it there
        s = s.substr(0, s.find('\0'));
        return raw(s.data(), int64_t(s.size())) && put<uint8_t>(0);
    }
    bool chars(std::string_view s) { return head(TAL_CHARV, 0, int64_t(s.size())) && raw(s.data(), int64_t(s.size())); }
    bool head(uint8_t code, uint8_t attribute, int64_t count) {
        // Checked before the count is cut to 32 bits. Then come six bytes: code, attribute and the
        // count.
        if (count > longest) return fail(Q_ERR_LIMIT);
        uint8_t bytes6[6] = {code, attribute};
        const int32_t n = int32_t(count);
        std::memcpy(bytes6 + 2, &n, 4);
        return raw(bytes6, 6);
    }
    bool op(uint8_t code, uint8_t number) {
        const uint8_t pair[] = {code, number};
        return raw(pair, 2);
    }

    bool any(tal_t* x) {
        if (q_is_hole(x)) return op(W_MONAD, op_hole);
        if (tal_is_null(x)) return op(W_MONAD, op_null);
        if (q_enum_is(x)) {
            // An enumeration travels as the values it stands for. If these were an enumeration
            // again it is refused, so this goes only one step down.
            const ref image = q_enum_val_image(x);
            if (!image || image.failed() || q_enum_is(image)) return fail(Q_ERR_TYPE);
            return any(image);
        }
        switch (x->type) {
        case TAL_ERROR: return put<uint8_t>(W_ERROR) && text(q_err_text(x));
        case TAL_QFN: return function(x);
        case TAL_UNARY:
        case TAL_BINARY:
        case TAL_VARY: return builtin(x);
        case TAL_DICT:
            // A dictionary has no byte for attributes, so that it is sorted shows in its code.
            return put<uint8_t>((x->attrs & TAL_ATTR_SORTED) ? uint8_t(W_SORTED_DICT) : uint8_t(TAL_DICT)) &&
                   value(tal_dict_keys(x)) && value(tal_dict_vals(x));
        case TAL_TABLE: return table(x);
        case TAL_LIST: return list(x);
        case TAL_SYM: return symbols(x);
        case TAL_STR:
            // Strings have no vector type on the wire: they become a general list with a vector of
            // characters for each.
            if (!head(TAL_LIST, q_attr_byte(x), x->len)) return false;
            for (int64_t i = 0; i < x->len; ++i) {
                if (!chars(tal_str_view(x, i))) return false;
            }
            return true;
        }
        if (x->type < 0) return atom(x);
        if (x->type > TAL_TIME || !tal_type_sizes[x->type]) return fail(Q_ERR_NYI);
        // Items of fixed width are copied as they lie in memory; types without such a width were
        // refused just before.
        return head(uint8_t(x->type), q_attr_byte(x), x->len) && raw(tal_raw_data(x), x->len * tal_width(x));
    }

    bool atom(tal_t* x) {
        const uint8_t code = uint8_t(x->type);
        if (x->type == -TAL_SYM) return put(code) && text(tal_sym_text(x->i64));
        if (x->type == -TAL_STR) {
            const std::string_view s(tal_str_ptr(x), tal_str_len(x));
            // One character travels as an atom; the empty text and longer ones as vectors. So
            // `"a"` takes 2 bytes, and `"ab"` 6 and 2.
            return s.size() == 1 ? op(uint8_t(-TAL_CHARV), uint8_t(s[0])) : chars(s);
        }
        if (x->type == -TAL_B8) return op(code, x->u8 != 0);
        if (-x->type > TAL_TIME || !tal_type_sizes[-x->type]) return fail(Q_ERR_NYI);
        const uint32_t n = tal_type_sizes[-x->type];
        if (uint8_t* at = room(1 + n)) {
            *at = code;
            with_type(x->type, [&]<class T>(type_tag<T>) {
                const typename T::item item = atom_item<T>(x);
                // Copied bytewise, for behind the code the item is seldom aligned.
                std::memcpy(at + 1, &item, sizeof item);
            });
        }
        return !problem;
    }

    bool symbols(tal_t* x) {
        if (!head(TAL_SYM, q_attr_byte(x), x->len)) return false;
        return with_ids(x, [&]<class Id>(type_tag<Id>) {
            const Id* ids = tal_data<Id>(x);
            int64_t total = 0;
            // First the lengths are summed, each with its closing zero, so that room is made once
            // and the loop below only copies.
            for (int64_t i = 0; i < x->len; ++i) total += int64_t(tal_sym_text(int64_t(ids[i])).size()) + 1;
            const int64_t start = size;
            uint8_t* at = room(total);
            for (int64_t i = 0; at && i < x->len; ++i) {
                const std::string_view s = tal_sym_text(int64_t(ids[i]));
                if (std::memchr(s.data(), 0, s.size())) { // rare: what is behind a zero cannot travel
                    // Goes back to before the first symbol and writes all of them again through
                    // `text`, which ends each at its zero.
                    size = start;
                    for (int64_t j = 0; j < x->len; ++j) text(tal_sym_text(int64_t(ids[j])));
                    break;
                }
                // One byte more than the text: the zero that ends a symbol's text in memory comes
                // along.
                std::memcpy(at, s.data(), s.size() + 1);
                at += s.size() + 1;
            }
            return !problem;
        });
    }

    bool items_of(tal_t* x) {
        for (int64_t i = 0; i < x->len; ++i) {
            if (!value(tal_items(x)[i])) return false;
        }
        return true;
    }
    bool list(tal_t* x) {
        const ref plain = q_list_collapse(share(x));
        if (plain.failed()) return fail(plain.share());
        // Items that collapse to a plain vector travel as that vector. It goes to `any` and not to
        // `value`, since it is still the same level.
        if (plain->type != TAL_LIST) return any(plain);
        return head(TAL_LIST, q_attr_byte(plain), plain->len) && items_of(plain);
    }

    bool table(tal_t* x) {
        const int64_t n = tal_table_ncols(x);
        // A table is its code and attribute, then a dictionary of names and a general list of
        // columns. The list is never collapsed, because the reader insists on the list's code
        // there.
        const uint8_t start[] = {TAL_TABLE, q_attr_byte(x), TAL_DICT};
        if (!raw(start, 3) || !head(TAL_SYM, 0, n)) return false;
        // The results need no look: a failure sticks, and the next `head` reports it.
        for (int64_t i = 0; i < n; ++i) text(tal_sym_text(tal_table_col_name(x, i)));
        if (!head(TAL_LIST, 0, n)) return false;
        for (int64_t i = 0; i < n; ++i) {
            if (!value(tal_table_get_col_idx(x, i))) return false;
        }
        return true;
    }

    bool source(std::string_view context, std::string_view code) {
        // The context goes without its dot, `.a` as `a`, and the reader puts the dot back. The
        // root is empty.
        if (context.starts_with('.')) context.remove_prefix(1);
        return put<uint8_t>(W_LAMBDA) && text(context) && chars(code);
    }
    bool loaded(std::string_view library, std::string_view name, int64_t rank) {
        const std::string code = loaded_text(library, name, rank);
        return code.empty() ? fail(Q_ERR_NYI) : source("", code);
    }

    bool builtin(tal_t* f) {
        int valence = 0;
        const int number = q_registry_wire_op_of(f, &valence);
        // A number in the registry is short and goes first. A native without one is sent by name,
        // and that name needs its leading dot, by which loaded_native recognizes it.
        if (number >= 0) return op(valence == 1 ? W_MONAD : W_DYAD, uint8_t(number));
        int rank = 0;
        const int64_t name = q_env_native_name(f, &rank);
        const std::string_view named = name < 0 ? std::string_view() : tal_sym_text(name);
        if (named.size() < 2 || named[0] != '.') return fail(Q_ERR_NYI);
        return loaded(own_library, named, rank);
    }

    bool function(tal_t* f) {
        switch (q_carrier(f)) {
        case Q_ITERATOR: return op(W_ITERATOR, uint8_t(q_fn_iter(f)));
        // The iterator's id is added to the code: id 2 gives 108, and the operand follows.
        case Q_DERIVED: return put(uint8_t(W_DERIVED + int(q_fn_iter(f)))) && value(q_slot(f, Q_DERIV_FN));
        case Q_LAMBDA: {
            const tal_t *ns = q_slot(f, Q_LAM_NS), *code = q_slot(f, Q_LAM_SOURCE);
            if (!code || code->type != TAL_CHARV) return fail(Q_ERR_NYI);
            return source(ns ? tal_sym_text(ns->i64) : std::string_view(), {tal_data<char>(code), size_t(code->len)});
        }
        case Q_PROJECTION: {
            // Open arguments at the end are dropped, those in between stay as holes. With 1, open,
            // 3, open the count is 4: the function, 1, a hole and 3.
            int64_t end = f->len;
            const auto open = [&](int64_t i) { return !q_slot(f, int(i)) || q_is_hole(q_slot(f, int(i))); };
            while (end > Q_PROJ_ARGS && open(end - 1)) --end;
            if (!put<uint8_t>(W_PROJECTION) || !put(int32_t(end - Q_PROJ_ARGS + 1)) || !value(q_slot(f, Q_PROJ_FN))) return false;
            for (int64_t i = Q_PROJ_ARGS; i < end; ++i) {
                if (!value(open(i) ? &q_hole_obj : q_slot(f, int(i)))) return false;
            }
            return true;
        }
        case Q_COMPOSITION: {
            tal_t* inner = q_slot(f, 1);
            // Two parts always; a missing inner one is written as null, so that the count stays
            // true.
            return put<uint8_t>(W_COMPOSITION) && put(int32_t(2)) && value(q_slot(f, 0)) && value(inner ? inner : &__tal_null);
        }
        case Q_NATIVE: return loaded(tal_sym_text(q_slot(f, 2)->i64), tal_sym_text(q_slot(f, 3)->i64), q_slot(f, 1)->i64);
        default: return fail(Q_ERR_NYI);
        }
    }

    bool counting;
    int depth = 0;
    int64_t size = 0, capacity = 0;
    ref bytes, problem;
};

// ---- reading -----------------------------------------------------------------------------------

class wire_reader {
public:
    wire_reader(byte_span body, bool swap, bool in_file)
        : at(body.data()), end(body.data() + body.size()), swap(swap), in_file(in_file) {}

    ref value() {
        // The depth is kept against input that nests without end, which would use up the stack.
        if (depth >= deepest || q_stack_is_short()) return bad();
        ++depth;
        ref x = any();
        --depth;
        return x;
    }

    // Open to q_wire_read_obj, which learns from it how many bytes were used.
    const uint8_t* at;
    ref problem; // the first function that could not be made
    bool is_sent = false;

private:
    static ref bad() { return q_err(Q_ERR_DOMAIN); }
    size_t left() const { return size_t(end - at); }

    template <class T>
    bool get(T* x) {
        // When too little is left nothing moves and nothing is written to x.
        if (left() < sizeof *x) return false;
        *x = wire_load<T>(at, swap);
        at += sizeof *x;
        return true;
    }
    // Up to a zero byte, which is passed over.
    bool text(std::string_view* s) {
        // With no byte left nothing is searched, as there may be no memory behind `at`.
        const void* zero = left() ? std::memchr(at, 0, left()) : nullptr;
        if (!zero) return false;
        *s = {reinterpret_cast<const char*>(at), size_t(static_cast<const uint8_t*>(zero) - at)};
        at += s->size() + 1;
        return true;
    }
    // A count of things that take at least `width` bytes each.
    bool count(int32_t* n, size_t width = 1, int32_t least = 0) {
        // Negative counts are refused before the conversion to an unsigned type. Dividing what is
        // left, rather than multiplying the count, cannot overflow: with 20 bytes left and a width
        // of 8, at most 2 pass.
        return get(n) && *n >= least && size_t(*n) <= left() / width;
    }
    ref marked(ref x, uint8_t attribute) {
        // Of a file's attributes only number 1 is stamped; with others the value comes back
        // without them. Outside of files each goes to the stamp.
        return in_file && attribute != 1 ? std::move(x) : q_attr_stamp_byte(std::move(x), attribute);
    }

    ref any() {
        uint8_t code;
        if (!get(&code)) return bad();
        // Atoms have negative types, which as unsigned bytes lie at the very top: -1 is 255. They
        // are sorted out before the codes of vectors and functions.
        if (code >= uint8_t(-TAL_TIME)) return atom(int8_t(code));
        switch (code) {
        case TAL_LIST: return list(true);
        case TAL_SYM: return symbols();
        case TAL_TABLE: return table();
        case TAL_DICT:
        case W_SORTED_DICT: return dictionary(code == W_SORTED_DICT);
        case W_ERROR: {
            std::string_view s;
            if (!text(&s)) return bad();
            // Only an error that is the whole message was sent as an answer; within a list the
            // depth is at least 2. So callers can tell it from a message that could not be read,
            // which fails as well.
            is_sent = depth == 1;
            return q_err_from_text(s);
        }
        }
        if (code >= W_LAMBDA && code <= W_DERIVED + int(Q_EACH_LEFT)) return function(code);
        if (code > TAL_TIME || !tal_type_sizes[code]) return bad();
        uint8_t attribute;
        int32_t n;
        const uint32_t width = tal_type_sizes[code];
        if (!get(&attribute) || !count(&n, width)) return bad();
        const uint8_t* raw = at;
        // `count` has shown that so many bytes are there.
        at += size_t(n) * width;
        return marked(q_wire_fixed_vec(int8_t(code), raw, n, swap), attribute);
    }

    ref atom(int8_t type) {
        if (type == -TAL_SYM) {
            std::string_view s;
            return text(&s) ? tal_sym(tal_sym_intern(s)) : bad();
        }
        const uint32_t width = tal_type_sizes[-type];
        if (!width || left() < width) return bad();
        const uint8_t* raw = at;
        at += width;
        if (type == -TAL_B8) return tal_bool(*raw != 0);
        return with_type(type, [&]<class T>(type_tag<T>) { return make_atom<T>(wire_load<typename T::item>(raw, swap)); });
    }

    ref symbols() {
        uint8_t attribute;
        int32_t n;
        // Each symbol takes at least its zero, so a count above the bytes left is refused before a
        // column is made for it.
        if (!get(&attribute) || !count(&n)) return bad();
        ref out = tal_column_new(TAL_SYM, n);
        if (out.failed()) return out;
        constexpr int batch = 1024;
        std::string_view texts[batch];
        int64_t ids[batch];
        for (int32_t done = 0; done < n;) {
            // 2500 symbols go in turns of 1024, 1024 and 452, each interned with one call. The
            // texts point into the message and are not copied here.
            const int32_t now = std::min(batch, n - done);
            for (int32_t i = 0; i < now; ++i) {
                if (!text(&texts[i])) return bad();
            }
            if (!tal_sym_intern_many(texts, now, ids)) return q_err(Q_ERR_WSFULL);
            with_ids(out, [&]<class Id>(type_tag<Id>) { std::copy_n(ids, now, tal_data<Id>(out) + done); });
            done += now;
        }
        return marked(std::move(out), attribute);
    }

    // Room is made as the items come: a count alone costs its sender nothing.
    ref list(bool collapse) {
        uint8_t attribute;
        int32_t n;
        if (!get(&attribute) || !count(&n)) return bad();
        const int32_t first = std::min(n, 1024);
        // A table asks for no collapsing, because its columns must stay items of a list, even when
        // they are alike.
        if (collapse) {
            q_results results(first);
            for (int32_t i = 0; i < n; ++i) {
                if (!results.add(value())) break;
            }
            ref out = results.done();
            return out.failed() ? std::move(out) : marked(std::move(out), attribute);
        }
        ref out = tal_list_new(first);
        for (int32_t i = 0; i < n && !out.failed(); ++i) {
            ref item = value();
            if (item.failed()) return item;
            out = tal_list_push(std::move(out), std::move(item));
        }
        return out;
    }

    ref table() {
        uint8_t attribute, dict;
        if (!get(&attribute) || !get(&dict) || dict != TAL_DICT) return bad();
        const ref names = value();
        if (names.failed()) return names.share();
        // The next byte is looked at below without `get`, so there must be one.
        if (names->type != TAL_SYM || !left()) return bad();
        // A symbol in place of the columns names a directory. Its code is only looked at, since
        // `value` there reads it again; the code of a list is passed over here, as `list` expects.
        if (*at == uint8_t(-TAL_SYM)) return stored_table(names);
        if (*at != TAL_LIST) return bad();
        ++at;
        const ref columns = list(false);
        if (columns.failed()) return columns.share();
        if (columns->len != names->len) return bad();
        ref out = tal_table_new(names->len);
        // -1 until the first column has set it; then a column of 4 behind one of 3 is refused.
        int64_t rows = -1;
        for (int64_t i = 0; i < names->len && !out.failed(); ++i) {
            tal_t* column = tal_items(columns)[i];
            if (!q_iterates(column) || (rows >= 0 && q_count(column) != rows)) return bad();
            rows = q_count(column);
            out = tal_table_add_col(std::move(out), tal_sym_at(names, i), column);
        }
        // Each name must have given a column of its own.
        if (!out.failed() && tal_table_ncols(out) != names->len) return bad();
        return marked(std::move(out), attribute);
    }

    // Columns of a table that lies in a directory here.
    ref stored_table(tal_t* names) {
        const ref directory = value();
        if (directory.failed()) return directory.share();
        const std::string path = q_io_file_path(directory);
        if (!path.ends_with('/')) return bad();
        const ref whole = q_splay_read(path);
        // A directory that cannot be read is treated like a function that cannot be made: the
        // error is kept, and the bytes behind it are still read.
        if (whole.failed()) return made(whole.share());
        ref out = tal_table_new(names->len);
        for (int64_t i = 0; i < names->len && !out.failed(); ++i) {
            tal_t* column = tal_table_get_col(whole, tal_sym_at(names, i));
            if (!column) return bad();
            out = tal_table_add_col(std::move(out), tal_sym_at(names, i), column);
        }
        return out;
    }

    ref dictionary(bool sorted) {
        ref keys = value();
        if (keys.failed()) return keys;
        ref values = value();
        if (values.failed()) return values;
        // A vector of symbols with one symbol as its value is let through as it is. Otherwise both
        // sides need items, and equally many.
        const bool pair = keys->type == TAL_SYM && values->type == -TAL_SYM;
        if (!pair && (!q_iterates(keys) || !q_iterates(values) || q_count(keys) != q_count(values))) return q_err(Q_ERR_LENGTH);
        if (sorted) keys = q_attr_stamp_byte(std::move(keys), 1);
        if (keys.failed()) return keys;
        ref out = tal_dict_new(std::move(keys), std::move(values));
        return sorted ? q_attr_stamp_byte(std::move(out), 1) : std::move(out);
    }

    // The rest is read even when a function cannot be made, so that the message ends where it should.
    ref made(ref f) {
        if (f && !f.failed()) return f;
        // Only the first problem is kept. The null stands in its place until q_wire_read_obj
        // exchanges the whole result for the problem.
        if (!problem) problem = f ? std::move(f) : q_err(Q_ERR_NYI);
        return tal_null();
    }

    ref function(uint8_t code) {
        if (code == W_LAMBDA) return lambda();
        if (code >= W_DERIVED) {
            const ref operand = value();
            if (operand.failed()) return operand.share();
            return made(q_derived_new(q_iter_id(code - W_DERIVED), operand, q_registry_operand_row(operand)));
        }
        if (code <= W_ITERATOR) {
            uint8_t number;
            if (!get(&number)) return bad();
            if (code == W_ITERATOR) return made(share(q_registry_iter_value(q_iter_id(std::min<uint8_t>(number, 127)))));
            if (code == W_MONAD && number == op_null) return tal_null();
            if (code == W_MONAD && number == op_hole) return share(&q_hole_obj);
            return made(share(q_registry_wire_op_value(number, code == W_MONAD ? 1 : 2)));
        }
        int32_t n;
        // A projection has at least its function, a composition at least two parts.
        if (!count(&n, 1, code == W_PROJECTION ? 1 : 2)) return bad();
        std::vector<ref> parts;
        std::vector<tal_t*> slots;
        for (int32_t i = 0; i < n; ++i) {
            parts.push_back(value());
            if (parts.back().failed()) return std::move(parts.back());
            // `slots` only borrows; `parts` keeps the values alive until the function is made. An
            // open argument is a null pointer here.
            slots.push_back(q_is_hole(parts.back()) ? nullptr : parts.back().get());
        }
        if (code == W_PROJECTION) return made(q_projection_of(slots[0], slots.data() + 1, n - 1));
        ref inner = std::move(parts.back());
        // Joined from the right: of a, b and c first b with c, then a with that. All but the last
        // must be functions.
        for (int32_t i = n - 2; i >= 0; --i) {
            if (!q_is_fn(parts[size_t(i)])) return made(q_err(Q_ERR_TYPE));
            inner = q_composition_new(parts[size_t(i)], inner);
            if (inner.failed()) break;
        }
        return made(std::move(inner));
    }

    ref lambda() {
        std::string_view context, code;
        if (!text(&context)) return bad();
        // Unlike a function that cannot be made, a bad name ends the reading here.
        if (!context.empty() && (context.size() > 62 || !q_env_ctx_ok(context))) return q_err(Q_ERR_NAME);
        const ref source = value();
        if (source.failed()) return source.share();
        if (!q_text_of(source, &code)) return bad();
        // The text that the writer makes for natives has an empty context, so only then is one
        // looked for. It is taken as it is, and nothing is parsed.
        if (context.empty()) {
            if (tal_t* native = loaded_native(code)) return share(native);
        }
        if (code.size() < 2 || code[0] != '{') return made(q_err(Q_ERR_BADFUNC));
        // Names in the code belong to its context, so this is made current for the parse, and the
        // former one afterwards. `a` becomes `.a`, and 0 is the root.
        const int64_t before = q_env_scope(context.empty() ? 0 : tal_sym_intern("." + std::string(context)));
        ref parsed = q_parse(code);
        q_env_scope(before);
        return made(q_carrier(parsed) == Q_LAMBDA ? std::move(parsed) : q_err(Q_ERR_BADFUNC));
    }

    const uint8_t* end;
    bool swap, in_file;
    int depth = 0;
};

ref bytes_of(tal_t* x, byte_span* bytes) {
    if (x->type != TAL_U8) return q_err(Q_ERR_TYPE);
    *bytes = {tal_data<uint8_t>(x), size_t(x->len)};
    // An empty ref means that all went well.
    return ref();
}

} // namespace

ref q_wire_fixed_vec(int8_t type, const void* raw, int64_t count, bool swap) {
    if (count < 0 || type <= 0 || type > TAL_TIME || !tal_type_sizes[type]) return q_err(Q_ERR_DOMAIN);
    ref out = tal_vec_of_len(type, count);
    if (out.failed()) return q_err(Q_ERR_WSFULL);
    // Copied first and turned round in place afterwards, because the raw bytes need not be
    // aligned.
    if (count) std::memcpy(tal_raw_data(out), raw, size_t(count) * tal_type_sizes[type]);
    // A GUID is a row of bytes without an order of its own.
    if (swap && type != TAL_GUID) {
        with_type(type, [&]<class T>(type_tag<T>) {
            for (typename T::item& x : items<typename T::item>(out)) x = wire_load<typename T::item>(&x, true);
        });
    }
    if (type == TAL_B8) {
        // From outside any byte may come; 7 becomes 1, so that a boolean is only 0 or 1.
        for (uint8_t& x : items<uint8_t>(out)) x = x != 0;
    }
    tal_vec_mark_nulls(out);
    return out;
}

ref q_wire_serialize(tal_t* value, q_wire_type type) {
    return q_catch_full([&]() -> ref {
        wire_writer writer;
        writer.skip(q_wire_header_bytes);
        // Its result can be ignored, since `done` gives the error.
        writer.value(value);
        ref message = writer.done();
        if (message.failed()) return message;
        if (message->len > longest) return q_err(Q_ERR_LIMIT);
        uint8_t* header = tal_data<uint8_t>(message);
        header[0] = 1;
        header[1] = type;
        // The length includes the header. It was compared with the limit before, so it fits.
        wire_store(header + 4, int32_t(message->len), false);
        return message;
    });
}

ref q_wire_write_obj(tal_t* value) {
    return q_catch_full([&] {
        wire_writer writer;
        writer.value(value);
        return writer.done();
    });
}

q_wire_decoded q_wire_read_obj(byte_span body, bool big_endian, bool in_file) {
    q_wire_decoded out;
    wire_reader reader(body, big_endian, in_file);
    out.value = q_catch_full([&] { return reader.value(); });
    // Taken on failure too. After a bad function it is the true end of the value, so a journal can
    // go on from there.
    out.used = size_t(reader.at - body.data());
    out.is_sent = reader.is_sent;
    // Bytes that could not be read count for more than a function that could not be made.
    if (reader.problem && !out.value.failed()) {
        out.value = std::move(reader.problem);
        out.bad_function = true;
    }
    return out;
}

ref q_wire_deserialize_ex(byte_span message, bool* is_sent) {
    q_wire_header header;
    // A header alone is no message, and the length in it must be just what we have. The size is
    // tested first, as the header is read without one.
    if (message.size() <= q_wire_header_bytes || !q_wire_header_parse(message.data(), &header) ||
        size_t(header.length) != message.size()) {
        return q_err(Q_ERR_DOMAIN);
    }
    byte_span body = message.subspan(q_wire_header_bytes);
    // Declared out here because `body` points into it until the value is read.
    ref expanded;
    if (header.compressed) {
        expanded = q_wire_uncompress_payload(body, header.big_endian);
        if (expanded.failed()) return expanded;
        body = {tal_data<uint8_t>(expanded), size_t(expanded->len)};
    }
    q_wire_decoded got = q_wire_read_obj(body, header.big_endian);
    if (is_sent) *is_sent = got.is_sent;
    // Bytes left over are an error: a body of 14 bytes whose value ends after 10 is refused.
    if (!got.value.failed() && got.used != body.size()) return q_err(Q_ERR_DOMAIN);
    return std::move(got.value);
}

// ---- -8! -9! -18! -22! -------------------------------------------------------------------------

ref q_wire_serialize_fn(tal_t* x) { return q_wire_serialize(x, Q_WIRE_ASYNC); }

ref q_wire_serialize_len(tal_t* x) {
    return q_catch_full([&]() -> ref {
        // Nothing is stored, so this needs no memory for the message. An error on the way comes
        // out through `done`.
        wire_writer counter(true);
        if (!counter.value(x)) return counter.done();
        const int64_t length = counter.written() + int64_t(q_wire_header_bytes);
        return length > longest ? q_err(Q_ERR_LIMIT) : tal_i64(length);
    });
}

ref q_wire_deserialize(tal_t* x) {
    byte_span bytes;
    ref problem = bytes_of(x, &bytes);
    return problem ? std::move(problem) : q_wire_deserialize_ex(bytes);
}

ref q_wire_compress_fn(tal_t* x) {
    const ref message = q_wire_serialize_fn(x);
    return message.failed() ? message.share() : q_wire_compress(message);
}
