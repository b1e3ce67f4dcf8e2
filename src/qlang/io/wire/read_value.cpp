// Bytes to values: `-9!x`. One walk along the body, which trusts nothing: a count is only believed as far as bytes
// follow, and what nests too deeply is refused.
#include <algorithm>
#include <cstring>
#include <vector>

#include "interpreter/function.h"
#include "interpreter/quoted.h"
#include "mem/copy.h"
#include "ops/rows/texts.h"
#include "qlang/io/wire/codes.h"
#include "qlang/io/wire/number_bytes.h"
#include "qlang/io/wire/value_bytes.h"
#include "qlang/run/evaluation.h"
#include "qlang/values/attribute.h"
#include "qlang/values/items.h"
#include "qlang/values/tables.h"

// Turns bytes into values with a cursor that moves along the body: value() guards the nesting,
// any() chooses by the code byte, and the readers for lists, tables, dictionaries and functions
// come back to value() for their parts. Damage is answered with an error value and ends the walk,
// while a function that cannot be made is kept in `problem` and a null stands in for it until
// decode() puts the problem in the value's place. The entry points at the end build a reader, give
// it its lent vectors before decode(), and for whole messages also ask that no bytes are left
// over.
ref (*q_wire_find_loaded)(std::string_view library, std::string_view name, int rank);

namespace {

// The loaded function that such a text names; nothing for any other text.
ref loaded_function(std::string_view text) {
    // Cuts the text at two markers and a semicolon: "{[x;y] (`lib 2:(`f;2))[x;y]}" gives the
    // library lib, the name f and the rank 2. A missing marker makes find() answer npos, which
    // carries through to `end`, so one test covers the three searches.
    constexpr std::string_view before_library = "] (`", before_name = " 2:(`";
    const size_t start = text.find(before_library), middle = text.find(before_name, start);
    const size_t end = middle == text.npos ? middle : text.find(';', middle);
    if (end == text.npos || end + 1 >= text.size()) return ref();
    const size_t at = start + before_library.size(), name_at = middle + before_name.size();
    const std::string_view library = text.substr(at, middle - at), name = text.substr(name_at, end - name_at);
    const int rank = text[end + 1] - '0';
    // The cuts are only a guess until the text built anew from them is the same to the last
    // character. A rank outside 1 to 8 builds an empty text and so fails here too.
    if (text != wire_loaded_text(library, name, rank)) return ref();
    if (library == wire_own_library) return share(q_env_native_get(name, rank));
    return q_wire_find_loaded ? q_wire_find_loaded(library, name, rank) : ref();
}

// A boolean is 0 or 1, whatever came.
ref as_flags(ref x) {
    if (x->type != TAL_B8) return x;
    for (uint8_t& flag : items<uint8_t>(x)) flag = flag != 0;
    return x;
}

// One reader serves one body, since nothing sets its cursor or its place in `lent` back for
// another. Texts are handed on as views into the body, whose bytes must therefore outlive the
// walk.
class wire_reader {
public:
    wire_reader(byte_span body, bool swap, bool in_file, bool engine)
        : at(body.data()), begin(body.data()), end(body.data() + body.size()), swap(swap), in_file(in_file),
          engine(engine) {}

    ref value() {
        // Nested values come back through here, so depth is 1 while the outermost one is read and
        // 2 for its parts. The stack is asked as well, because the nesting is real recursion.
        if (depth >= wire_deepest || tal_stack_is_short()) return bad();
        ++depth;
        ref x = any();
        --depth;
        return x;
    }

    const uint8_t *at, *begin;
    // Must be in ascending order of `at`, counted from the body's first byte: next_lent only moves
    // forward, so an entry that is never met also hides those behind it.
    std::vector<q_wire_lent> lent;
    ref problem; // the first function that could not be made
    bool is_sent = false;

private:
    static ref bad() { return q_err(Q_ERR_DOMAIN); }
    size_t left() const { return size_t(end - at); }

    template <class T>
    bool get(T* x) {
        if (left() < sizeof *x) return false;
        *x = wire_load<T>(at, swap);
        at += sizeof *x;
        return true;
    }
    // Up to a zero byte, which is passed over.
    bool text(std::string_view* s) {
        const void* zero = left() ? std::memchr(at, 0, left()) : nullptr;
        if (!zero) return false;
        *s = {reinterpret_cast<const char*>(at), size_t(static_cast<const uint8_t*>(zero) - at)};
        at += s->size() + 1;
        return true;
    }
    // A count of things that take at least `width` bytes each.
    bool count(int32_t* n, size_t width = 1, int32_t least = 0) {
        // Dividing what is left, rather than multiplying the count, keeps a huge count from
        // overflowing: with 20 bytes left and a width of 8, 2 passes and 3 does not. The test
        // against `least` comes first, so no negative count reaches the cast.
        return get(n) && *n >= least && size_t(*n) <= left() / width;
    }
    // In the engine's form the writer puts its mark for nulls in this byte, not an attribute, so
    // it is not stamped. In a file only 1, sorted, is.
    ref marked(ref x, uint8_t attribute) {
        return engine || (in_file && attribute != 1) ? std::move(x) : q_attr_stamp_byte(std::move(x), attribute);
    }

    ref any() {
        uint8_t code;
        if (!get(&code)) return bad();
        // Atoms lie at the top of the byte range, as -7 is 249 there, and have to be picked out
        // before the test for the engine's codes, which has no upper bound.
        if (code >= uint8_t(-TAL_TIME)) return atom(int8_t(code));
        if (code >= W_ENGINE_WORD) return engine ? engines_own(code) : bad();
        switch (code) {
        case TAL_LIST: return list(!engine);
        case TAL_SYM: return symbols();
        case TAL_TABLE: return table();
        case TAL_DICT:
        case W_SORTED_DICT: return dictionary(code == W_SORTED_DICT);
        case W_ERROR: {
            std::string_view s;
            if (!text(&s)) return bad();
            // Only an error that is the whole value was meant to be sent. Further in, depth is at
            // least 2 and the flag stays off.
            is_sent = depth == 1;
            return q_err_from_text(s);
        }
        }
        if (code >= W_LAMBDA && code <= W_DERIVED + int(Q_EACH_LEFT)) return function(code);
        if (code > TAL_TIME || !tal_type_sizes[code]) return bad();
        uint8_t attribute;
        int32_t n;
        const uint32_t width = tal_type_sizes[code];
        if (!get(&attribute)) return bad();
        // A lent entry names the place where its items would begin, which is behind the four bytes
        // of the count, hence the look ahead. The count is passed over unread, as the vector
        // brings its own length, and the cursor does not move for items that are not in the body.
        if (next_lent < lent.size() && lent[next_lent].at == size_t(at + sizeof n - begin)) {
            at += sizeof n;
            ref vector = std::move(lent[next_lent++].vector);
            return marked(as_flags(std::move(vector)), attribute);
        }
        if (!count(&n, width)) return bad();
        const uint8_t* raw = at;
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
        return with_type(type,
                         [&]<class T>(type_tag<T>) { return make_atom<T>(wire_load<typename T::item>(raw, swap)); });
    }

    ref symbols() {
        uint8_t attribute;
        int32_t n;
        if (!get(&attribute) || !count(&n)) return bad();
        ref out = tal_column_new(TAL_SYM, n);
        if (out.failed()) return out;
        // Interning goes by batches whose arrays fit on the stack: 2500 symbols are taken as 1024,
        // 1024 and 452.
        constexpr int batch = 1024;
        std::string_view texts[batch];
        int64_t ids[batch];
        for (int32_t done = 0; done < n;) {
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

    // Plain strings, one after the other; false where something else comes.
    bool strings(int32_t n, text_builder& out) {
        for (int32_t i = 0; i < n; ++i) {
            uint8_t type, attribute_of_text;
            int32_t length;
            // Only a char vector with attribute 0 goes through. On false the cursor stands
            // somewhere among the items, and the caller has to set it back.
            if (!get(&type) || type != TAL_CHARV || !get(&attribute_of_text) || attribute_of_text || !count(&length))
                return false;
            out.add({reinterpret_cast<const char*>(at), size_t(length)});
            at += length;
        }
        return true;
    }

    // Room is made as the items come: a count alone costs its sender nothing.
    ref list(bool collapse) {
        uint8_t attribute;
        int32_t n;
        if (!get(&attribute) || !count(&n)) return bad();
        const int32_t first = std::min(n, 1024);
        // Tries to take the whole list as strings, without making a value for each. One item of
        // another kind fails the try, and the general way below starts again from the first item.
        if (collapse && n >= long_texts) {
            const uint8_t* const start = at;
            text_builder texts;
            if (strings(n, texts)) return marked(texts.column(), attribute);
            at = start;
        }
        if (collapse) {
            q_results results(first);
            for (int32_t i = 0; i < n; ++i) {
                if (!results.add(value())) break;
            }
            ref out = results.done();
            return out.failed() ? std::move(out) : marked(std::move(out), attribute);
        }
        // The list stays a list here, whatever its items are, and its attribute byte is read but
        // not stamped. Tables need this for their columns, the engine's form for its lists.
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
        // The test of left() also guards the looks at `*at` below, which come before any read that
        // would check.
        if (names->type != TAL_SYM || !left()) return bad();
        if (*at == uint8_t(-TAL_SYM)) { // the table lies in a directory here
            const ref directory = value();
            return directory.failed() ? directory.share() : made(q_flip_stored(names, directory));
        }
        if (*at != TAL_LIST) return bad();
        ++at;
        // Called directly, behind a code byte passed over by hand, because value() would let the
        // list collapse and the loop below needs one item for each column.
        const ref columns = list(false);
        if (columns.failed()) return columns.share();
        if (columns->len != names->len) return bad();
        ref out = tal_table_new(names->len);
        int64_t rows = -1;
        for (int64_t i = 0; i < names->len && !out.failed(); ++i) {
            tal_t* column = tal_items(columns)[i];
            if (!q_iterates(column) || (rows >= 0 && q_count(column) != rows)) return bad();
            rows = q_count(column);
            out = tal_table_add_col(std::move(out), tal_sym_at(names, i), column);
        }
        // Each name must have ended up with a column of its own; a table that came out narrower
        // than its names is refused.
        if (!out.failed() && tal_table_ncols(out) != names->len) return bad();
        return marked(std::move(out), attribute);
    }

    ref dictionary(bool sorted) {
        ref keys = value();
        if (keys.failed()) return keys;
        ref values = value();
        if (values.failed()) return values;
        // Keys and values must be equally many, with two exceptions: a symbol vector with a single
        // symbol, and two tables of which the second has no columns.
        const bool pair = keys->type == TAL_SYM && values->type == -TAL_SYM;
        const bool keys_only = q_type_is_table(keys) && q_type_is_table(values) && tal_table_ncols(values) == 0;
        if (!pair && !keys_only && (!q_iterates(keys) || !q_iterates(values) || q_count(keys) != q_count(values)))
            return q_err(Q_ERR_LENGTH);
        if (sorted) keys = q_attr_stamp_byte(std::move(keys), 1);
        if (keys.failed()) return keys;
        ref out = tal_dict_new(std::move(keys), std::move(values));
        return sorted ? q_attr_stamp_byte(std::move(out), 1) : std::move(out);
    }

    // The rest is read even when a function cannot be made, so that the message ends where it should.
    ref made(ref f) {
        // An empty ref counts as a failure too and becomes an error of its own. Only the first
        // problem is kept, and it is for functions whose bytes have been read already, so the
        // cursor is right for what follows.
        if (f && !f.failed()) return f;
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
            if (code == W_ITERATOR)
                return made(share(q_registry_iter_value(q_iter_id(std::min<uint8_t>(number, 127)))));
            if (code == W_MONAD && number == wire_op_null) return tal_null();
            if (code == W_MONAD && number == wire_op_hole) return share(&q_hole_obj);
            return made(share(q_registry_wire_op_value(number, code == W_MONAD ? 1 : 2)));
        }
        int32_t n;
        if (!count(&n, 1, code == W_PROJECTION ? 1 : 2)) return bad();
        std::vector<ref> parts;
        std::vector<tal_t*> slots;
        for (int32_t i = 0; i < n; ++i) {
            parts.push_back(value());
            if (parts.back().failed()) return std::move(parts.back());
            // A hole becomes a null slot, which leaves that argument open. The slots only borrow:
            // `parts` owns the values, and its growth moves the refs but not what they point to.
            slots.push_back(q_is_hole(parts.back()) ? nullptr : parts.back().get());
        }
        if (code == W_PROJECTION) return made(q_projection_of(slots[0], slots.data() + 1, n - 1));
        // Built from the end: for a, b and c, first b with c, then a with that. The last part
        // alone is not asked whether it is a function.
        ref inner = std::move(parts.back());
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
        if (!context.empty() && (context.size() > 62 || !q_env_ctx_ok(context))) return q_err(Q_ERR_NAME);
        const ref source = value();
        if (source.failed()) return source.share();
        if (!q_text_of(source, &code)) return bad();
        if (context.empty()) {
            if (ref loaded = loaded_function(code)) return loaded;
        }
        if (code.size() < 2 || code[0] != '{') return made(q_err(Q_ERR_BADFUNC));
        // The source is parsed in the lambda's own context, which travels without its dot: "ab"
        // becomes ".ab", an empty one 0. The scope is put back before the result is looked at, so
        // a text that does not parse leaves no trace in it.
        const int64_t before = q_env_scope(context.empty() ? 0 : tal_sym_intern("." + std::string(context)));
        ref parsed = q_parse(code);
        q_env_scope(before);
        return made(q_carrier(parsed) == Q_LAMBDA ? std::move(parsed) : q_err(Q_ERR_BADFUNC));
    }

    bool sized(std::string_view* s) {
        int32_t n;
        if (!count(&n)) return false;
        *s = {reinterpret_cast<const char*>(at), size_t(n)};
        at += n;
        return true;
    }
    ref engines_own(uint8_t code) {
        uint8_t type;
        std::string_view s;
        // Single texts and quoted symbols have no second byte, so they must be dealt with before
        // `type` is read. For lambdas and vectors of texts that byte is read and then ignored.
        if (code == W_ENGINE_TEXT) return sized(&s) ? tal_str(s) : bad();
        if (code == W_ENGINE_QUOTED) {
            ref atom = text(&s) ? tal_sym(tal_sym_intern(s)) : bad();
            if (!atom.failed()) atom->attrs |= TAL_ATTR_QUOTED;
            return atom;
        }
        if (!get(&type)) return bad();
        if (code == W_ENGINE_WORD) {
            tal_t* word = text(&s) ? q_wire_engine_has.word(std::string(s).c_str()) : nullptr;
            return word && word->type == int8_t(type) ? share(word) : q_err(Q_ERR_NAME);
        }
        if (code == W_ENGINE_LAMBDA) {
            const ref parameters = value(), body = parameters.failed() ? ref() : value();
            if (parameters.failed()) return parameters.share();
            return body.failed() ? body.share() : q_wire_engine_has.make_lambda(parameters, body);
        }
        if (code == W_ENGINE_NULL)
            return int8_t(type) == -TAL_B8 || int8_t(type) == -TAL_U8 ? tal_typed_null(int8_t(type)) : bad();
        int32_t n;
        // A text takes at least the 4 bytes of its length, so 8 bytes left allow no more than 2 of
        // them.
        if (code != W_ENGINE_TEXTS || !count(&n, 4)) return bad();
        ref out = tal_vec_new(TAL_STR, n);
        for (int32_t i = 0; i < n && !out.failed(); ++i) {
            if (!sized(&s)) return bad();
            out = tal_str_vec_append(std::move(out), s);
        }
        return out;
    }

    const uint8_t* end;
    size_t next_lent = 0;
    bool swap, in_file, engine;
    int depth = 0;
};

} // namespace

ref q_wire_fixed_vec(int8_t type, const void* raw, int64_t count, bool swap) {
    if (count < 0 || type <= 0 || type > TAL_TIME || !tal_type_sizes[type]) return q_err(Q_ERR_DOMAIN);
    ref out = tal_vec_of_len(type, count);
    if (out.failed()) return q_err(Q_ERR_WSFULL);
    if (count) tal_copy(tal_raw_data(out), raw, uint64_t(count) * tal_type_sizes[type]);
    // A guid is a row of bytes and has no order to turn round. The nulls are marked after this
    // step because a swapped item does not yet show its value.
    if (swap && type != TAL_GUID) {
        with_type(type, [&]<class T>(type_tag<T>) {
            for (typename T::item& x : items<typename T::item>(out)) x = wire_load<typename T::item>(&x, true);
        });
    }
    tal_vec_mark_nulls(out);
    return as_flags(std::move(out));
}

namespace {

q_wire_decoded decode(wire_reader& reader) {
    q_wire_decoded out;
    out.value = q_catch_full([&] { return reader.value(); });
    out.used = size_t(reader.at - reader.begin);
    out.is_sent = reader.is_sent;
    // A value that failed keeps its own error; the put-aside problem replaces only one that was
    // read to its end.
    if (reader.problem && !out.value.failed()) {
        out.value = std::move(reader.problem);
        out.bad_function = true;
    }
    return out;
}

q_wire_decoded all_of(q_wire_decoded got, size_t size) {
    // A result that is unreadable already keeps its reason. If a body of 20 bytes holds a value of
    // 14, the 6 behind it make the whole a domain error.
    return got.is_readable() && got.used != size ? q_wire_decoded{.value = q_err(Q_ERR_DOMAIN)} : std::move(got);
}

} // namespace

q_wire_decoded q_wire_read_obj(byte_span body, bool big_endian, bool in_file, bool engine) {
    wire_reader reader(body, big_endian, in_file, engine);
    return decode(reader);
}

q_wire_decoded q_wire_read_message(byte_span body, std::vector<q_wire_lent> lent) {
    wire_reader reader(body, false, false, false);
    // Lent items are in neither `used` nor the body's size, so the test for bytes left over still
    // holds.
    reader.lent = std::move(lent);
    return all_of(decode(reader), body.size());
}

q_wire_decoded q_wire_deserialize_ex(byte_span message) {
    q_wire_header header;
    if (message.size() <= q_wire_header_bytes || !q_wire_header_parse(message.data(), &header) ||
        size_t(header.length) != message.size()) {
        return {.value = q_err(Q_ERR_DOMAIN)};
    }
    byte_span body = message.subspan(q_wire_header_bytes);
    ref expanded;
    if (header.compressed) {
        // `expanded` has to live until the walk is over, since `body` then points into it. The
        // header's byte order applies to the expanded bytes as well.
        expanded = q_wire_uncompress_payload(body, header.big_endian);
        if (expanded.failed()) return {.value = std::move(expanded)};
        body = {tal_data<uint8_t>(expanded), size_t(expanded->len)};
    }
    return all_of(q_wire_read_obj(body, header.big_endian), body.size());
}

ref q_wire_deserialize(tal_t* x) {
    if (x->type != TAL_U8) return q_err(Q_ERR_TYPE);
    // Only the value goes on, so an error that was sent and one made from damaged bytes look alike
    // to this caller.
    return std::move(q_wire_deserialize_ex({tal_data<uint8_t>(x), size_t(x->len)}).value);
}
