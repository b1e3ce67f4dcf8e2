// A letter says how C sees a value: a small one the value itself, a capital one a pointer to it. Each argument has a
// slot of 8 bytes. A pointer leads right to the items of a q vector, so C may write there; afterwards a hash tells
// whether it did, and what was known of their order is dropped. Strings are copied for the length of the call. A q
// function is wrapped once, for as long as the process lives, since C may keep its address.
#include "qlang/io/native/foreign_functions.h"

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <cstring>
#include <ffi.h>
#include <forward_list>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "interpreter/function.h"
#include "ops/items/lanes.h"
#include "qlang/run/evaluation.h"
#include "qlang/values/items.h"
#include "runtime/library.h"

namespace {

// Each array with one entry per argument has room for 32, so a count is checked against it before
// such an array is filled. Bindings go only all at once, in q_ffi_reset, so 1024 caps how many
// handles can pile up.
constexpr int64_t max_arguments = 32, max_bindings = 1024;

// ---- types -------------------------------------------------------------------------------------

enum class c_type : uint8_t { none, nothing, u8, i16, i32, i64, f32, f64, pointer };
// Indexed by the number of a c_type, so both lists must keep the same order. The null entry for
// `none` makes `prepare` refuse a type that C cannot take.
ffi_type* const ffi_types[] = {nullptr,          &ffi_type_void,  &ffi_type_uint8,  &ffi_type_sint16, &ffi_type_sint32,
                               &ffi_type_sint64, &ffi_type_float, &ffi_type_double, &ffi_type_pointer};

c_type type_of_items(int8_t q_type) { // of an atom or a vector's item
    return with_type(q_type, []<class T>(type_tag<T>) {
        if (T::cls == type_class::guid || T::cls == type_class::symbol) return c_type::none;
        const size_t bytes = sizeof(typename T::item);
        if (T::is_float) return bytes == 4 ? c_type::f32 : c_type::f64;
        return bytes == 1 ? c_type::u8 : bytes == 2 ? c_type::i16 : bytes == 4 ? c_type::i32 : c_type::i64;
    });
}

// The letter is tested for zero because strchr also finds the terminating zero of "gkrs", which
// would make char 0 a pointer. 'l' is settled here, before q's own letters are asked.
c_type type_of_letter(char letter) {
    if (std::isupper(uint8_t(letter)) || (letter && std::strchr("gkrs", letter))) return c_type::pointer;
    return letter == 'l' ? c_type::i64 : type_of_items(q_type_of_char(letter));
}

// ffi_prep_cif keeps the address of `types` inside `call`, so a signature must stay where it is
// once prepared. Callbacks and bindings therefore live behind unique_ptr, and call_function
// prepares its local one in place.
struct signature {
    std::string letters;
    char answer = ' ';
    ffi_cif call;
    ffi_type* types[max_arguments];

    bool operator==(const signature& other) const { return letters == other.letters && answer == other.answer; }
    bool prepare(const c_type* arguments) {
        const c_type result = answer == ' ' ? c_type::nothing : type_of_letter(answer);
        for (size_t i = 0; i < letters.size(); ++i)
            if (!(types[i] = ffi_types[int(arguments[i])])) return false;
        return result != c_type::none &&
               ffi_prep_cif(&call, FFI_DEFAULT_ABI, unsigned(letters.size()), ffi_types[int(result)], types) == FFI_OK;
    }
    // From what the user wrote: letters as text, and one for the answer.
    bool read(const tal_t* arguments, const tal_t* result) {
        std::string_view text;
        if (!q_text_of(arguments, &text) || text.size() > max_arguments || result->type != -TAL_CHARV) return false;
        letters = text;
        answer = char(result->u8);
        c_type all[max_arguments];
        std::transform(text.begin(), text.end(), all, type_of_letter);
        return prepare(all);
    }
};

// ---- values ------------------------------------------------------------------------------------

template <class T>
T read(const void* at) {
    T x;
    std::memcpy(&x, at, sizeof x);
    return x;
}

ref null_for(char letter) {
    switch (letter) {
    case 'E': return tal_typed_null(-TAL_F32);
    case 'F':
    case 'Z': return tal_typed_null(-TAL_F64);
    case 'H': return tal_typed_null(-TAL_I16);
    case 'I': return tal_typed_null(-TAL_I32);
    case 'J': return tal_typed_null(-TAL_I64);
    case 'S': return tal_sym(0);
    default: return tal_u8(0);
    }
}

// What C left there, as the letter says. A capital letter: a pointer to it.
ref value_at(char letter, const void* at) {
    if (letter == ' ') return tal_null();
    if (letter == 's' || letter == 'C') {
        // A null char* becomes the empty symbol or the empty string, since a string_view cannot be
        // built from a null pointer.
        const char* text = read<const char*>(at);
        const std::string_view found = text ? std::string_view(text) : std::string_view();
        return letter == 's' ? tal_sym(tal_sym_intern(found)) : tal_charv(found);
    }
    if (std::isupper(uint8_t(letter))) {
        const void* to = read<const void*>(at);
        // A capital letter is one step more: for 'I' the 8 bytes here are an address p, and the
        // int is read at p; for 'S' it is the char* that is read at p. A null p is not followed
        // and gives null_for.
        return to ? value_at(char(std::tolower(letter)), to) : null_for(letter);
    }
    // 'r' and 'l' are both read as 8-byte integers, so an address answered as 'r' reaches q as a
    // long, which `add` accepts again for an 'r' argument.
    const int8_t type = q_type_of_char(letter == 'r' || letter == 'l' ? 'j' : letter == 'g' ? 'x' : letter);
    if (type_of_items(type) == c_type::none) return q_err(Q_ERR_DOMAIN);
    return with_type(type, [&]<class T>(type_tag<T>) {
        const auto x = read<typename T::item>(at);
        if constexpr (T::cls == type_class::boolean) return tal_bool(x != 0);
        else return make_atom<T>(x);
    });
}

// A number as C has it, in a slot of 8 bytes; false for other values.
bool store_number(c_type type, const tal_t* atom, void* slot) {
    if (type_of_items(atom->type) == c_type::none || !tal_is_atom(atom)) return false;
    return with_type(atom->type, [&]<class A>(type_tag<A>) {
        if constexpr (A::cls == type_class::guid || A::cls == type_class::symbol) {
            return false;
        } else {
            const auto store = [&]<class T>(type_tag<T>) {
                // The value is converted to the width that C expects, and only that many bytes are
                // written: a long 5 for i32 fills 4 bytes and leaves the other 4 of the slot as
                // they were.
                const typename T::item x = lane_item<T, A>(atom_item<A>(atom));
                std::memcpy(slot, &x, sizeof x);
                return true;
            };
            switch (type) {
            case c_type::u8: return store(type_tag<type_row<TAL_U8>>{});
            case c_type::i16: return store(type_tag<type_row<TAL_I16>>{});
            case c_type::i32: return store(type_tag<type_row<TAL_I32>>{});
            case c_type::i64: return store(type_tag<type_row<TAL_I64>>{});
            case c_type::f32: return store(type_tag<type_row<TAL_F32>>{});
            case c_type::f64: return store(type_tag<type_row<TAL_F64>>{});
            default: return false;
            }
        }
    });
}

// ---- q functions as C functions ----------------------------------------------------------------

// C may keep its address, so it lives as long as the process; the same function is made once.
struct callback : signature {
    ref function;
    ffi_closure* closure = nullptr;
    void* address = nullptr;

    // Runs when callback_address gives up halfway and when q_ffi_reset clears the list; an address
    // that C still holds is dead from then on.
    ~callback() {
        if (closure) ffi_closure_free(closure);
    }
};
// The closure keeps raw pointers to its callback and to the ffi_cif inside it, so these objects
// must not move when the vector grows.
std::vector<std::unique_ptr<callback>> callbacks;
ref callback_error; // of the call that runs; from then on its callbacks answer 0
const std::thread::id main_thread = std::this_thread::get_id();

ref run_callback(const callback& self, void** arguments, void* answer) {
    ref owned[max_arguments];
    // A function without letters is still applied to one argument, the null in x[0]; hence the max
    // with 1 below.
    tal_t* x[max_arguments] = {&__tal_null};
    for (size_t i = 0; i < self.letters.size(); ++i) {
        owned[i] = value_at(self.letters[i], arguments[i]);
        if (owned[i].failed()) return std::move(owned[i]);
        x[i] = owned[i];
    }
    ref y = q_apply(self.function, x, std::max<int64_t>(1, int64_t(self.letters.size())));
    if (y.failed() || self.answer == ' ') return y;
    if (self.answer == 's' && y->type == -TAL_SYM) {
        const char* text = tal_sym_text(y->i64).data();
        std::memcpy(answer, &text, sizeof text);
        return y;
    }
    const c_type type = type_of_letter(self.answer);
    // libffi expects a whole-number result of a closure to fill a full register-sized slot, even
    // if its type is narrower. So for the answer 'i' an int -1 is widened to the long -1 and all 8
    // bytes are written, while floats keep their own width.
    const bool whole = type != c_type::f32 && type != c_type::f64; // whole numbers fill the slot
    return store_number(whole ? c_type::i64 : type, y, answer) ? std::move(y) : q_err(Q_ERR_TYPE);
}

void enter_callback(ffi_cif*, void* answer, void** arguments, void* data) {
    const callback& self = *static_cast<callback*>(data);
    // Cleared first, so each way out without a result, be it an error, another thread or an
    // earlier failure, answers 0 to C.
    if (self.answer != ' ') std::memset(answer, 0, 8);
    // The thread is tested first, so a callback on another thread neither runs q nor reads
    // callback_error.
    if (std::this_thread::get_id() != main_thread || callback_error) return;
    ref result = run_callback(self, arguments, answer);
    if (result.failed()) callback_error = std::move(result);
}

// (function; letters) or (function; letters; letter of the answer).
ref callback_address(tal_t* list, void** address) {
    auto made = std::make_unique<callback>();
    const ref nothing = tal_char(' ');
    tal_t** item = tal_items(list);
    if (!made->read(item[1], list->len > 2 ? item[2] : nothing.get())) return q_err(Q_ERR_TYPE);
    for (const auto& known : callbacks) {
        // The q function is compared by identity and not by content, so two equal functions built
        // apart get a closure each.
        if (known->function.get() == item[0] && *known == *made) return *address = known->address, ref();
    }
    made->closure = static_cast<ffi_closure*>(ffi_closure_alloc(sizeof(ffi_closure), &made->address));
    if (!made->closure ||
        ffi_prep_closure_loc(made->closure, &made->call, enter_callback, made.get(), made->address) != FFI_OK)
        return q_err(Q_ERR_OS);
    made->function = share(item[0]);
    *address = made->address;
    callbacks.push_back(std::move(made));
    return ref();
}

// ---- calls -------------------------------------------------------------------------------------

int c_errno = 0; // C's own, which nothing of ours may change

// Symbols as C strings. C may put them in another order: then the symbols follow.
struct symbol_texts {
    tal_t* symbols;
    std::string bytes;
    std::vector<char*> given, now; // `given` ascends

    explicit symbol_texts(tal_t* symbols) : symbols(symbols) {
        // Offsets are collected first, because `bytes` may move while it grows; the pointers are
        // taken once it has its final size. As the texts lie one after the other, `given` ascends.
        std::vector<size_t> starts;
        for (int64_t i = 0; i < symbols->len; ++i) {
            starts.push_back(bytes.size());
            bytes.append(tal_sym_text(tal_sym_at(symbols, i))).push_back('\0');
        }
        for (const size_t start : starts) given.push_back(bytes.data() + start);
        now = given;
    }
    void write_back() const {
        if (now == given) return;
        tal_vec_touch(symbols);
        with_ids(symbols, [&]<class Id>(type_tag<Id>) {
            Id* ids = tal_data<Id>(symbols);
            // The old ids are copied, since the loop overwrites them while it still needs them.
            // With `a`b`c the texts start at offsets 0, 2 and 4; if C leaves the third pointer in
            // the first place, lower_bound finds index 2 and ids[0] becomes the id of `c.
            const std::vector<Id> before(ids, ids + symbols->len);
            for (size_t i = 0; i < now.size(); ++i) {
                const auto at = std::lower_bound(given.begin(), given.end(), now[i]);
                if (at != given.end() && *at == now[i]) ids[i] = before[size_t(at - given.begin())];
            }
            return 0;
        });
    }
};

class arguments {
public:
    failure add(c_type type, char letter, tal_t* x) {
        void* slot = slots + count;
        places[count++] = slot;
        // Behind a capital letter the items must be just what C will see: 'I' needs a vector of
        // 4-byte whole numbers, 'S' a symbol vector, and 'C' also takes a symbol atom, whose text
        // is copied. A number atom has nothing behind it and fails.
        if (std::isupper(uint8_t(letter)) && letter != 'R' && letter != 'G' && letter != 'K') {
            if (tal_is_null(x)) return {};
            const c_type wanted = type_of_letter(char(std::tolower(letter)));
            if (wanted != c_type::none && wanted != type_behind(x)) return q_err(Q_ERR_TYPE);
        }
        if (type != c_type::pointer) {
            // `::` leaves the slot at its initial zero, so C gets 0.
            if (tal_is_null(x) || store_number(type, x, slot)) return {};
            return q_err(Q_ERR_TYPE);
        }
        // An 'r' is an address kept as a number, so only a long or an int will do; address_of
        // stores its value as the pointer.
        if (letter == 'r' && x->type != -TAL_I64 && x->type != -TAL_I32) return q_err(Q_ERR_TYPE);
        void* to = nullptr;
        if (failure problem = address_of(x, &to)) return problem;
        std::memcpy(slot, &to, sizeof to);
        return {};
    }

    // Calls the function, then reads its answer while this object still holds the copied strings,
    // since the answer may point into one of them.
    ref call(signature& how, void* function) {
        alignas(16) uint8_t answer[16] = {};
        // A callback may itself make a C call. Each call starts with no error and puts the outer
        // one back, so an error is reported by the call whose callback raised it.
        ref outer = std::exchange(callback_error, ref());
        // errno is set just before the call and read right after it, with nothing between that
        // could change it. last_errno then answers C's value, even if q's own work has set errno
        // since.
        errno = c_errno;
        ffi_call(&how.call, FFI_FN(function), answer, places);
        c_errno = errno;
        ref problem = std::exchange(callback_error, std::move(outer));
        if (problem) return problem;
        for (const symbol_texts& texts : symbols) texts.write_back();
        for (const written& v : vectors)
            if (v.hash && v.hash != hash_of(v.vector)) tal_vec_touch(v.vector);
        return value_at(how.answer, answer);
    }

private:
    // What a pointer to this value points to.
    static c_type type_behind(const tal_t* x) {
        if (x->type == -TAL_SYM) return c_type::u8;
        if (x->type == TAL_SYM) return c_type::pointer;
        return x->type > 0 ? type_of_items(x->type) : c_type::none;
    }
    static uint64_t hash_of(const tal_t* v) {
        return tal_hash_bytes(tal_raw_data(v), size_t(v->len) * tal_width(v)) | 1;
    }

    failure address_of(tal_t* x, void** to) {
        if (tal_is_null(x)) return {};
        if (x->type == -TAL_SYM) return *to = copy(tal_sym_text(x->i64)), failure();
        // A string that ends in a zero byte is passed as it is, so C can write into it; "abc" has
        // none and goes as a copy, and what C writes there is lost.
        if (x->type == TAL_CHARV && (!x->len || tal_data<char>(x)[x->len - 1]))
            return *to = copy(chars_of(x)), failure();
        if (x->type == TAL_SYM) return *to = symbols.emplace_front(x).now.data(), failure();
        if (x->type == TAL_LIST) {
            if (x->len == 2 || x->len == 3)
                if (q_is_fn(tal_items(x)[0])) return callback_address(x, to);
            return *to = x, failure();
        }
        // A number given for a pointer is the address itself, widened to 8 bytes; vectors fail
        // this test and go on.
        if (store_number(c_type::i64, x, to)) return {};
        if (type_of_items(x->type) == c_type::none && x->type != TAL_GUID) return q_err(Q_ERR_TYPE);
        // C may write there: what is known of the items may be wrong then.
        const bool marked = x->attrs & (TAL_ATTR_SORTED | TAL_ATTR_INDEX);
        x->attrs |= TAL_ATTR_HAS_NULLS;
        if (marked) vectors.push_front({x, hash_of(x)});
        return *to = tal_raw_data(x), failure();
    }
    // Nodes of a forward_list do not move, so the address stays valid while more arguments are
    // added and until this object goes. The same holds for `symbols`.
    char* copy(std::string_view text) { return texts.emplace_front(text).data(); }

    struct written {
        tal_t* vector;
        uint64_t hash;
    };
    uint64_t slots[max_arguments] = {};
    void* places[max_arguments];
    int count = 0;
    std::forward_list<std::string> texts;
    std::forward_list<symbol_texts> symbols;
    std::forward_list<written> vectors;
};

// The arguments as the user gives them: `::` for none, one value, or a list that may end in `::`.
class argument_list {
public:
    // `items` may point to the member `one`, so an argument_list must not be copied. One `::` at
    // the end of a list is dropped: (1;::) gives one argument, while (1;::;::) passes a null as
    // the second.
    explicit argument_list(tal_t* x) : one(x), items(&one), count(!tal_is_null(x)) {
        if (x->type != TAL_LIST) return;
        items = tal_items(x);
        count = x->len;
        drop_null();
    }
    void drop_to(int64_t wanted) {
        while (count > wanted && drop_null()) {
        }
    }
    tal_t* operator[](int64_t i) const { return items[i]; }
    int64_t size() const { return count; }

private:
    bool drop_null() { return count && tal_is_null(items[count - 1]) && count--; }
    tal_t* one;
    tal_t** items;
    int64_t count;
};

// ---- natives -----------------------------------------------------------------------------------

// `name, or `library`name. A library's ending may be left out.
ref find_symbol(const tal_t* name, void** address) {
    const bool plain = name->type == -TAL_SYM, in_library = name->type == TAL_SYM && name->len == 2;
    if (!plain && !in_library) return q_err(Q_ERR_TYPE);
    void* library = nullptr; // the program, and what it is linked with
    if (in_library) {
        const std::string path(tal_sym_text(tal_sym_at(name, 0)));
        std::string why;
        library = tal_library_open(path.c_str(), &why);
        // The path is tried as written, then in the form tal_library_file gives it. If both fail,
        // the message is that of the first try, about the name the user gave.
        if (!library) library = tal_library_open(tal_library_file(path).c_str(), nullptr);
        if (!library) return tal_error("os", "%s", why.c_str());
    }
    const char* symbol = tal_sym_text(plain ? name->i64 : tal_sym_at(name, 1)).data();
    *address = tal_library_find(library, symbol);
    return *address ? ref() : tal_error("os", "there is no %s", symbol);
}

// A name alone answers an int; (letter; name) says what.
ref find_typed(const tal_t* spec, char* letter, void** address) {
    *letter = 'i';
    if (spec->type != TAL_LIST) return find_symbol(spec, address);
    if (spec->len != 2 || tal_items(spec)[0]->type != -TAL_CHARV) return q_err(Q_ERR_TYPE);
    *letter = char(tal_items(spec)[0]->u8);
    if (*letter != ' ' && type_of_letter(*letter) == c_type::none) return q_err(Q_ERR_TYPE);
    return find_symbol(tal_items(spec)[1], address);
}

struct binding : signature {
    void* function = nullptr;
};
std::vector<std::unique_ptr<binding>> bindings;

ref bind(tal_t** args, int64_t n) {
    if (tal_eval_get_restricted()) return q_err(Q_ERR_ACCESS);
    if (n != 3) return q_err(Q_ERR_RANK);
    if (bindings.size() >= max_bindings) return q_err(Q_ERR_LIMIT);
    auto made = std::make_unique<binding>();
    if (!made->read(args[1], args[2])) return q_err(Q_ERR_TYPE);
    if (ref problem = find_symbol(args[0], &made->function)) return problem;
    bindings.push_back(std::move(made));
    // The handle is the index in the list, so the first is 0. Entries are not removed one by one,
    // so it stays valid until q_ffi_reset.
    return tal_i64(int64_t(bindings.size()) - 1);
}

ref call(tal_t* handle, tal_t* list) {
    if (tal_eval_get_restricted()) return q_err(Q_ERR_ACCESS);
    if (handle->type != -TAL_I64 && handle->type != -TAL_I32) return q_err(Q_ERR_TYPE);
    // As an unsigned number a negative handle is huge, so a single comparison catches both ends.
    if (uint64_t(handle->i64) >= bindings.size()) return q_err(Q_ERR_DOMAIN);
    binding& bound = *bindings[size_t(handle->i64)];
    argument_list given(list);
    given.drop_to(int64_t(bound.letters.size()));
    if (given.size() != int64_t(bound.letters.size())) return q_err(Q_ERR_RANK);
    arguments args;
    for (int64_t i = 0; i < given.size(); ++i) {
        const char letter = bound.letters[size_t(i)];
        if (failure problem = args.add(type_of_letter(letter), letter, given[i])) return problem;
    }
    return args.call(bound, bound.function);
}

// The types of the arguments are those of the values; small numbers come as ints.
ref call_function(tal_t* spec, tal_t* list) {
    if (tal_eval_get_restricted()) return q_err(Q_ERR_ACCESS);
    signature how;
    void* function = nullptr;
    if (ref problem = find_typed(spec, &how.answer, &function)) return problem;
    const argument_list given(list);
    if (given.size() > max_arguments) return q_err(Q_ERR_LIMIT);
    c_type types[max_arguments];
    arguments args;
    for (int64_t i = 0; i < given.size(); ++i) {
        tal_t* x = given[i];
        c_type type = tal_is_atom(x) ? type_of_items(x->type) : c_type::pointer;
        if (type == c_type::u8 || type == c_type::i16) type = c_type::i32;
        types[i] = type == c_type::none ? c_type::pointer : type;
        // The letters only count the arguments here, and a space keeps `add` from checking the
        // value against a letter. `prepare` comes after the loop, when their number is known.
        how.letters += ' ';
        if (failure problem = args.add(types[i], ' ', x)) return problem;
    }
    return how.prepare(types) ? args.call(how, function) : q_err(Q_ERR_TYPE);
}

ref read_variable(tal_t* spec) {
    if (tal_eval_get_restricted()) return q_err(Q_ERR_ACCESS);
    char letter;
    void* address = nullptr;
    if (ref problem = find_typed(spec, &letter, &address)) return problem;
    return value_at(letter, address);
}

ref last_errno(tal_t* x) {
    if (tal_eval_get_restricted()) return q_err(Q_ERR_ACCESS);
    const int before = c_errno;
    // An int sets what the next C function will find in errno; any other value only reads. The old
    // value is the answer either way.
    if (x->type == -TAL_I32) c_errno = x->i32;
    return tal_i32(before);
}

} // namespace

void q_ffi_register() {
    q_env_bind_native(".ffi.i.bind", tal_fn_vary("bind", 0, bind), 3);
    q_env_bind_native(".ffi.i.call", tal_fn_binary("call", 0, call), 2);
    q_env_bind_native(".ffi.i.callfn", tal_fn_binary("callfn", 0, call_function), 2);
    q_env_bind_native(".ffi.i.cvar", tal_fn_unary("cvar", 0, read_variable), 1);
    q_env_bind_native(".ffi.i.errno", tal_fn_unary("errno", 0, last_errno), 1);
}

void q_ffi_reset() {
    // This frees the closures and drops the references to their q functions; handles count from 0
    // again afterwards.
    callbacks.clear();
    bindings.clear();
}
