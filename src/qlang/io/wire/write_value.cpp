// Values to bytes: `-8!x`, `-18!x`. One walk over the value writes into a vector that grows; `-22!x` takes the same
// walk and only counts. Lists may hold the same one again and again, so that no memory has room for their bytes: a long
// message is counted before it is written to its end.
#include <algorithm>
#include <cstring>

#include "interpreter/function.h"
#include "interpreter/quoted.h"
#include "mem/copy.h"
#include "mem/pages.h"
#include "qlang/io/wire/codes.h"
#include "qlang/io/wire/number_bytes.h"
#include "qlang/io/wire/value_bytes.h"
#include "qlang/run/evaluation.h"
#include "qlang/values/attribute.h"
#include "qlang/values/damage.h"
#include "qlang/values/enumeration.h"
#include "qlang/values/items.h"
#include "qlang/values/provided_names.h"
#include "qlang/values/word_values.h"
#include "runtime/ascii.h"
#include "runtime/interrupt.h"
#include "vec/sym_audit.h"

namespace {

// Turns a value into bytes by a recursive walk: value() guards the nesting, any() picks the form
// for a type, and the pieces reach the output through room(), which advances `size` and makes the
// vector grow. A counting writer takes the same steps but gets no memory from room(), so its size
// is the answer. The first failure is kept in `problem`, after which room() hands out nothing more
// and the steps answer false. The functions at the end start one writer each and collect the bytes
// or the error with done(). The texts for loaded functions are also spelled here, in the one form
// that the reader accepts.
bool all_of(std::string_view text, std::string_view others) {
    return !text.empty() && std::all_of(text.begin(), text.end(), [&](char c) {
        return is_digit(c) || is_letter(c) || others.find(c) != others.npos;
    });
}

// Eight names, so a loaded function can be spelled with a rank of up to 8, which stays a single
// digit as the reader expects.
constexpr std::string_view parameter_names = "xyzabcde";

// `x;y;z`
std::string parameters(int64_t n) {
    std::string names;
    for (char name : parameter_names.substr(0, size_t(n))) names.append(names.empty() ? "" : ";").append(1, name);
    return names;
}

// A writer is for one output, as done() gives its vector away. During the walk `size` is the true
// length; the vector's own len is set only before it grows and at the end.
class wire_writer {
public:
    // A counting writer stores nothing.
    explicit wire_writer(bool counting = false, bool engine = false) : counting(counting), engine(engine) {}

    bool message(tal_t* x, std::vector<q_wire_lent>* lends) {
        whole = x, lent = lends, most = wire_longest, is_message = true;
        // Only zeros for now: the type and the length are filled in by q_wire_serialize once the
        // walk is over, and the byte for compression stays 0.
        if (uint8_t* header = room(q_wire_header_bytes)) std::memset(header, 0, q_wire_header_bytes);
        return value(x);
    }
    bool object(tal_t* x) {
        whole = x;
        // Symbols and lists are counted when they come.
        int64_t surely = 0;
        // A lower bound, to refuse a table that cannot fit before any of it is written: two
        // columns of a million 8-byte items are surely 16,000,000 bytes.
        for (int64_t k = 0; k < tal_table_ncols(x); ++k) {
            const tal_t* column = tal_table_get_col_idx(x, k);
            if (tal_is_vector(column) && column->type < TAL_ENUM && column->type != TAL_SYM)
                surely += column->len * tal_width(column);
        }
        if (!counting && !tal_vm_has_room_for(surely)) return fail(Q_ERR_WSFULL);
        return value(x);
    }
    bool value(tal_t* x) {
        if (!x) return engine ? op(W_MONAD, wire_op_null) : fail(Q_ERR_TYPE);
        if (depth >= wire_deepest || tal_stack_is_short()) return fail(Q_ERR_LIMIT);
        ++depth;
        const bool good = any(x);
        --depth;
        return good;
    }

    // The length that the receiver sees, with the lent items in it, although they are not in
    // `bytes`.
    int64_t written() const { return size + lent_bytes; }
    ref done() {
        // The problem comes first because a counting writer has no vector to give, and a failed
        // one may have none either.
        if (problem) return std::move(problem);
        if (failure damage = q_damage()) return damage;
        bytes->len = size;
        return std::move(bytes);
    }

private:
    bool fail(q_err_kind kind) { return fail(q_err(kind)); }
    bool fail(ref error) {
        // Later failures are mostly echoes of the first, so they are dropped. The false lets a
        // caller fail and return in one statement.
        if (!problem) problem = std::move(error);
        return false;
    }

    // All that there will be beside what is lent; 0 when that can't be written.
    int64_t counted() {
        wire_writer counter(true, engine);
        std::vector<q_wire_lent> others;
        // Taking `whole` away makes sure that the value is counted at most once for a writer. The
        // counter starts from the beginning, header included, and notes its lends in `others`, so
        // the real list gets no entry twice.
        tal_t* const x = std::exchange(whole, nullptr);
        if (!(is_message ? counter.message(x, lent ? &others : nullptr) : counter.value(x)))
            fail(std::move(counter.problem));
        return problem ? 0 : counter.size;
    }

    bool has_room(int64_t all) const { return tal_vm_has_room_for(all - capacity); }

    // Where the next n bytes go; null when they are only counted, or can't be written.
    uint8_t* room(int64_t n) {
        const int64_t at = size;
        size += n;
        // Lent bytes count towards the limit, and the test stands before the return for counting,
        // so a counting walk finds a message too long as well.
        if (written() > most) fail(Q_ERR_LIMIT);
        if (counting || problem) return nullptr;
        if (size > capacity) {
            // Room doubles: from a capacity of 1000, a need for 1001 asks for 2000. Once more than
            // 64 MiB are needed, a message is counted and gets the exact size instead; a bare
            // object is counted only when the doubled room is not to be had.
            int64_t wanted = std::max(size, capacity * 2);
            if (whole && size > short_enough && (is_message || !has_room(wanted))) wanted = counted();
            if (problem) return nullptr;
            if (bytes) bytes->len = at; // what a move must keep
            ref grown =
                bytes ? tal_vec_reserve(std::move(bytes), wanted) : tal_vec_new(TAL_U8, std::max<int64_t>(size, usual));
            if (grown.failed()) {
                fail(Q_ERR_WSFULL);
                return nullptr;
            }
            bytes = std::move(grown);
            capacity = tal_vec_capacity(bytes);
        }
        // Good until the next call only, because growing may move the vector.
        return tal_data<uint8_t>(bytes) + at;
    }
    bool raw(const void* data, int64_t n) {
        // With nothing to copy to, as in a counting walk, this still answers true as long as there
        // is no problem.
        if (uint8_t* at = room(n); at && n && !tal_copy_or_stop(at, data, uint64_t(n))) return fail(Q_ERR_STOP);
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
        // Must come before the cast to int32_t, which would cut a longer count.
        if (count > wire_longest) return fail(Q_ERR_LIMIT);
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
        if (q_is_hole(x)) return op(W_MONAD, wire_op_hole);
        if (tal_is_null(x)) return op(W_MONAD, wire_op_null);
        // An enumeration travels as the values it stands for. The attribute is taken from the
        // enumeration itself, not from the image, when these are symbols.
        if (q_enum_is(x)) {
            const ref image = q_enum_val_image(x);
            if (!image || image.failed() || q_enum_is(image)) return fail(Q_ERR_TYPE);
            return image->type == TAL_SYM && !engine ? symbols(image, q_attr_byte(x)) : any(image);
        }
        // Has to come before the switch, which would send strings as lists of char vectors and
        // functions in their general form.
        if (engine && is_engines_own(x)) return engines_own(x);
        switch (x->type) {
        case TAL_ERROR: return put<uint8_t>(W_ERROR) && text(q_err_text(x));
        case TAL_QFN: return function(x);
        case TAL_UNARY:
        case TAL_BINARY:
        case TAL_VARY: return builtin(x);
        case TAL_DICT:
            if (q_provider_carrier_is(x)) { // read back as a table's names are, it is one again
                const uint8_t start[] = {TAL_TABLE, 0, TAL_DICT};
                return raw(start, 3) && value(tal_dict_keys(x)) && value(tal_dict_vals(x));
            }
            return put<uint8_t>((x->attrs & TAL_ATTR_SORTED) ? uint8_t(W_SORTED_DICT) : uint8_t(TAL_DICT)) &&
                   value(tal_dict_keys(x)) && value(tal_dict_vals(x));
        case TAL_TABLE: return table(x);
        case TAL_LIST: return list(x);
        case TAL_SYM: return symbols(x, q_attr_byte(x));
        case TAL_STR:
            if (!head(TAL_LIST, q_attr_byte(x), x->len)) return false;
            for (int64_t i = 0; i < x->len; ++i) {
                if (!chars(tal_str_view(x, i))) return false;
            }
            return true;
        }
        if (x->type < 0) return atom(x);
        if (x->type > TAL_TIME || !tal_type_sizes[x->type]) return fail(Q_ERR_NYI);
        const int64_t n = x->len * tal_width(x);
        if (!head(uint8_t(x->type), mark_of(x), x->len)) return false;
        // What is mapped from a file has to be touched by us, not by the system.
        if (!lent || n < long_enough || tal_mmod(x) != TAL_MMOD_HEAP || tal_is_slice(x)) return raw(tal_raw_data(x), n);
        // Lent are vectors of at least 131,072 bytes, such as 16,384 items of 8 bytes, that lie on
        // the heap and are no slices. The place is taken after the head was written and counts the
        // message's 8 header bytes. The entry holds a share, so the vector outlives a temporary
        // one made by list().
        lent->push_back({size_t(size), share(x)});
        lent_bytes += n;
        // Writes nothing, but takes the new lent bytes through the limit test in room().
        return raw(nullptr, 0);
    }

    uint8_t mark_of(const tal_t* x) const { return engine ? x->attrs & TAL_ATTR_HAS_NULLS : q_attr_byte(x); }
    static bool is_engines_own(const tal_t* x) {
        return (x->type >= TAL_LAMBDA && x->type <= TAL_VARY) || x->type == TAL_STR || x->type == -TAL_STR ||
               (x->type == -TAL_SYM && (x->attrs & TAL_ATTR_QUOTED));
    }
    bool sized(std::string_view s) {
        if (s.size() > size_t(wire_longest)) return fail(Q_ERR_LIMIT);
        return put(int32_t(s.size())) && raw(s.data(), int64_t(s.size()));
    }
    bool engines_own(tal_t* x) {
        if (x->type == TAL_LAMBDA) {
            // The 0 is a filler: the reader takes a second byte before it looks at which of these
            // codes it has.
            const auto [parameters, body] = q_wire_engine_has.lambda_parts(x);
            return op(W_ENGINE_LAMBDA, 0) && value(parameters) && value(body);
        }
        if (x->type == -TAL_SYM) return put(uint8_t(W_ENGINE_QUOTED)) && text(tal_sym_text(x->i64));
        if (x->type == -TAL_STR) return put(uint8_t(W_ENGINE_TEXT)) && sized(string_of(x));
        if (x->type != TAL_STR) return op(W_ENGINE_WORD, uint8_t(x->type)) && text(tal_fn_name(x));
        if (!head(W_ENGINE_TEXTS, mark_of(x), x->len)) return false;
        for (int64_t i = 0; i < x->len; ++i) {
            if (!sized(tal_str_view(x, i))) return false;
        }
        return true;
    }

    bool atom(tal_t* x) {
        const uint8_t code = uint8_t(x->type);
        if (x->type == -TAL_SYM) return put(code) && text(tal_sym_text(x->i64));
        if (x->type == -TAL_STR) {
            const std::string_view s = string_of(x);
            // A string of one character goes as a char atom, in 2 bytes; others, the empty one
            // too, as a char vector, so that "ab" takes 6 bytes of head and 2 of text.
            return s.size() == 1 ? op(uint8_t(-TAL_CHARV), uint8_t(s[0])) : chars(s);
        }
        if (x->type == -TAL_B8) return op(code, x->u8 != 0);
        if (-x->type > TAL_TIME || !tal_type_sizes[-x->type]) return fail(Q_ERR_NYI);
        const uint32_t n = tal_type_sizes[-x->type];
        if (uint8_t* at = room(1 + n)) {
            *at = code;
            with_type(x->type, [&]<class T>(type_tag<T>) {
                const typename T::item item = atom_item<T>(x);
                std::memcpy(at + 1, &item, sizeof item);
            });
        }
        return !problem;
    }

    bool symbols(tal_t* x, uint8_t attribute) {
        if (!head(TAL_SYM, attribute, x->len)) return false;
        audit_symbols(x);
        return with_ids(x, [&]<class Id>(type_tag<Id>) {
            const Id* ids = tal_data<Id>(x);
            int64_t total = 0;
            // Adding up the lengths first lets one call of room() serve the whole vector: for ab
            // and c that is 3 + 2 = 5 bytes.
            for (int64_t i = 0; i < x->len; ++i) total += int64_t(tal_sym_text(int64_t(ids[i])).size()) + 1;
            const int64_t start = size;
            uint8_t* at = room(total);
            for (int64_t i = 0; at && i < x->len; ++i) {
                const std::string_view s = tal_sym_text(int64_t(ids[i]));
                if (std::memchr(s.data(), 0, s.size())) { // rare: what is behind a zero cannot travel
                    // Goes back to where the first symbol began and writes them all again through
                    // text(), which cuts at the zero. What was copied so far is overwritten.
                    size = start;
                    for (int64_t j = 0; j < x->len; ++j) text(tal_sym_text(int64_t(ids[j])));
                    break;
                }
                std::memcpy(at, s.data(), s.size() + 1);
                at += s.size() + 1;
            }
            return !problem;
        });
    }

    bool items_of(tal_t* x) {
        for (int64_t i = 0; i < x->len; ++i) {
            if (tal_interrupted()) return fail(Q_ERR_STOP);
            if (!value(tal_items(x)[i])) return false;
        }
        return true;
    }
    bool list(tal_t* x) {
        // Collapsing may give a typed vector, which then goes out as one. It is passed to any()
        // and not to value(), since it is the same level of nesting.
        const ref plain = engine ? share(x) : q_list_collapse(share(x));
        if (plain.failed()) return fail(plain.share());
        if (plain->type != TAL_LIST) return any(plain);
        return head(TAL_LIST, engine ? 0 : q_attr_byte(plain), plain->len) && items_of(plain);
    }

    bool table(tal_t* x) {
        const int64_t n = tal_table_ncols(x);
        const uint8_t start[] = {TAL_TABLE, q_attr_byte(x), TAL_DICT};
        if (!raw(start, 3) || !head(TAL_SYM, 0, n)) return false;
        // The answers of text() may be ignored, because the next head() answers false once there
        // is a problem.
        for (int64_t i = 0; i < n; ++i) text(tal_sym_text(tal_table_col_name(x, i)));
        if (!head(TAL_LIST, 0, n)) return false;
        for (int64_t i = 0; i < n; ++i) {
            if (!value(tal_table_get_col_idx(x, i))) return false;
        }
        return true;
    }

    bool source(std::string_view context, std::string_view code) {
        // The dot is left off here and put back by the reader's lambda().
        if (context.starts_with('.')) context.remove_prefix(1);
        return put<uint8_t>(W_LAMBDA) && text(context) && chars(code);
    }
    bool loaded(std::string_view library, std::string_view name, int64_t rank) {
        const std::string code = wire_loaded_text(library, name, rank);
        return code.empty() ? fail(Q_ERR_NYI) : source("", code);
    }

    bool builtin(tal_t* f) {
        int valence = 0;
        // Three ways, the shortest first: by number; as a lambda around the name, where a word w
        // with two arguments becomes "{[x;y]w[x;y]}"; and as a function of the engine's own
        // library, whose name must begin with a dot.
        const int number = q_registry_wire_op_of(f, &valence);
        if (number >= 0) return op(valence == 1 ? W_MONAD : W_DYAD, uint8_t(number));
        q_registry_prov word;
        if (q_registry_provenance(f, &word)) { // it has no number, but everybody knows its name
            const std::string names = parameters(word.arguments);
            return source("", "{[" + names + "]" + word.q_name + "[" + names + "]}");
        }
        int rank = 0;
        const int64_t name = q_env_native_name(f, &rank);
        const std::string_view named = name < 0 ? std::string_view() : tal_sym_text(name);
        if (named.size() < 2 || named[0] != '.') return fail(Q_ERR_NYI);
        return loaded(wire_own_library, named, rank);
    }

    bool function(tal_t* f) {
        switch (q_carrier(f)) {
        case Q_ITERATOR: return op(W_ITERATOR, uint8_t(q_fn_iter(f)));
        case Q_DERIVED: return put(uint8_t(W_DERIVED + int(q_fn_iter(f)))) && value(q_slot(f, Q_DERIV_FN));
        case Q_LAMBDA: {
            const tal_t *ns = q_slot(f, Q_LAM_NS), *code = q_slot(f, Q_LAM_SOURCE);
            if (!code || code->type != TAL_CHARV) return fail(Q_ERR_NYI);
            return source(ns ? tal_sym_text(ns->i64) : std::string_view(), chars_of(code));
        }
        case Q_PROJECTION: {
            // Open arguments at the end are left off, while those before a given one are written
            // as holes. With the arguments 1, open, open, the count is 2: the function and the 1.
            int64_t end = f->len;
            const auto open = [&](int64_t i) { return !q_slot(f, int(i)) || q_is_hole(q_slot(f, int(i))); };
            while (end > Q_PROJ_ARGS && open(end - 1)) --end;
            if (!put<uint8_t>(W_PROJECTION) || !put(int32_t(end - Q_PROJ_ARGS + 1)) || !value(q_slot(f, Q_PROJ_FN)))
                return false;
            for (int64_t i = Q_PROJ_ARGS; i < end; ++i) {
                if (!value(open(i) ? &q_hole_obj : q_slot(f, int(i)))) return false;
            }
            return true;
        }
        case Q_COMPOSITION: {
            // Always two parts; a longer chain nests, as the inner part is written by the same
            // steps.
            tal_t* inner = q_slot(f, 1);
            return put<uint8_t>(W_COMPOSITION) && put(int32_t(2)) && value(q_slot(f, 0)) &&
                   value(inner ? inner : &__tal_null);
        }
        case Q_NATIVE:
            return loaded(tal_sym_text(q_slot(f, 2)->i64), tal_sym_text(q_slot(f, 3)->i64), q_slot(f, 1)->i64);
        default: return fail(Q_ERR_NYI);
        }
    }

    // In bytes: from 131,072 a vector may be lent, up to 67,108,864 the output grows without being
    // counted, and 224 is the least first room.
    static constexpr int64_t long_enough = 1 << 17, short_enough = 1 << 26, usual = 224;
    const bool counting, engine;
    int depth = 0;
    int64_t size = 0, capacity = 0, most = INT64_MAX;
    std::vector<q_wire_lent>* lent = nullptr;
    int64_t lent_bytes = 0;
    bool is_message = false;
    tal_t* whole = nullptr; // of a message that was not counted yet
    ref bytes, problem;
};

} // namespace

std::string wire_loaded_text(std::string_view library, std::string_view name, int64_t rank) {
    // The few characters allowed keep backquotes, semicolons and brackets out of both names, so
    // the reader's cuts fall where they should. The reader compares with this very text, so a
    // change of its form also changes what is recognised. The empty answer means that it cannot be
    // spelled.
    if (library.empty() || name.empty() || !all_of(library, "._:/") || !all_of(name, "._") || rank < 1 ||
        rank > int64_t(parameter_names.size()))
        return {};
    const std::string names = parameters(rank);
    std::string text = "{[" + names + "] (`";
    text.append(library).append(" 2:(`").append(name).append(";" + std::to_string(rank) + "))[" + names + "]}");
    return text;
}

ref q_wire_serialize(tal_t* value, q_wire_type type, std::vector<q_wire_lent>* lent) {
    return q_catch_full([&]() -> ref {
        wire_writer writer;
        // The answer is not needed, since done() gives the problem if there was one.
        writer.message(value, lent);
        ref message = writer.done();
        if (message.failed()) return message;
        uint8_t* header = tal_data<uint8_t>(message);
        header[0] = 1;
        header[1] = type;
        wire_store(header + 4, int32_t(writer.written()), false);
        return message;
    });
}

ref q_wire_write_obj(tal_t* value, bool engine) {
    return q_catch_full([&] {
        wire_writer writer(false, engine);
        writer.object(value);
        return writer.done();
    });
}

ref q_wire_write_items(tal_t* list) {
    return q_catch_full([&]() -> ref {
        wire_writer writer;
        // What is no collection counts as a single item. No header and no count are written, so
        // the reader has to know from elsewhere how many values follow.
        const int64_t n = is_collection(list) ? list->len : 1;
        for (int64_t i = 0; i < n; ++i) {
            const ref item = is_collection(list) ? q_item(list, i) : share(list);
            if (item.failed()) return item.share();
            if (!writer.value(item)) break;
        }
        return writer.done();
    });
}

ref q_wire_serialize_fn(tal_t* x) { return q_wire_serialize(x, Q_WIRE_ASYNC); }

ref q_wire_serialize_len(tal_t* x) {
    return q_catch_full([&]() -> ref {
        wire_writer counter(true);
        // On failure done() hands over the problem and never gets to the vector, which a counting
        // writer does not have.
        return counter.message(x, nullptr) ? tal_i64(counter.written()) : counter.done();
    });
}

ref q_wire_compress_fn(tal_t* x) {
    const ref message = q_wire_serialize_fn(x);
    return message.failed() ? message.share() : q_wire_compress(message);
}
