// Values in a line of text for tables of cases: the type's letter, a colon for a vector, the items as
// they are stored. "j 5" is a long atom, "d: 1 0N" two dates, "c: 97 32" two chars, "i:" no ints.
#pragma once

#include <cstring>
#include <sstream>
#include <string>

#include "ops/rows/fill.h"
#include "vec/sym.h"

// Returns the first code below TAL_ENUM that has this letter, or 0 when none has it.
inline int8_t type_of_letter(char letter) {
    for (int8_t code = 1; code < TAL_ENUM; ++code) {
        if (type_infos[code].letter == letter) return code;
    }
    return 0;
}

// The order of the branches matters: symbols are interned before "0N" and "0W" are looked for, so
// these are ordinary names there. A guid takes its first half from the number and 0 for the
// second. A type without nulls reads either infinity as 255.
template <class T>
typename T::item read_item(const std::string& word) {
    using item = typename T::item;
    if constexpr (T::cls == type_class::guid) return guid_t{{std::stoull(word), 0}};
    else if constexpr (T::cls == type_class::symbol) return tal_sym_intern(word);
    else if (T::cls == type_class::boolean) return item(word != "0");
    else if (word == "0N") return T::null();
    else if constexpr (!T::has_null) return item(word == "0W" || word == "-0W" ? 255 : std::stoll(word));
    else if (word == "0W" || word == "-0W") return word == "0W" ? T::infinity() : item(-T::infinity());
    else if constexpr (T::is_float) return item(std::stod(word));
    else return item(std::stoll(word));
}

// An atom is read as a vector and its first item taken, so "j 5" needs at least one word after the
// letter, while "j:" alone gives an empty vector.
inline ref value(const std::string& text) {
    std::istringstream in(text.substr(text.size() > 1 && text[1] == ':' ? 2 : 1));
    int8_t type = type_of_letter(text[0]);
    return with_type(type, [&]<class T>(type_tag<T>) {
        ref out = tal_vec_new(type, 0);
        for (std::string word; in >> word;) {
            typename T::item item = read_item<T>(word);
            out = tal_vec_append(std::move(out), &item);
        }
        // Must come after the last append, since text_of reports a null that the mark doesn't
        // announce.
        tal_vec_mark_nulls(out);
        return text[1] == ':' ? std::move(out) : atom_of_item(type, tal_data<char>(out));
    });
}

// Undoes read_item, except that infinities of whole-number types come out as plain numbers and a
// guid shows its first half only.
template <class T>
std::string item_text(typename T::item x) {
    if constexpr (T::cls == type_class::guid) return std::to_string(x.half[0]);
    else if constexpr (T::cls == type_class::symbol) return std::string(tal_sym_text(x));
    else if (T::is_null(x)) return "0N";
    else if constexpr (T::is_float) {
        if (std::isinf(x)) return x > 0 ? "0W" : "-0W";
        char digits[40];
        // Fifteen digits hide the rounding in the last bits: 0.1 + 0.2 prints as 0.3.
        snprintf(digits, sizeof digits, sizeof x == 4 ? "%.7g" : "%.15g", double(x));
        return digits;
    } else return std::to_string(x);
}

// The same notation back, and 'code for an error. A vector whose has-nulls mark is wrong shows a '!'.
inline std::string text_of(const tal_t* v) {
    if (tal_is_error(v)) return std::string("'") + tal_err_code(v);
    if (v->type == 0 || std::abs(v->type) >= TAL_ENUM) return tal_type_name(v->type);
    std::string out(1, type_infos[std::abs(v->type)].letter);
    auto show = [&]<class T>(type_tag<T>) {
        if (v->type < 0) {
            out += " " + item_text<T>(atom_item<T>(v));
            return;
        }
        bool nulls = false;
        out += ":";
        for (int64_t i = 0; i < v->len; ++i) {
            auto x = tal_data<typename T::item>(v)[i];
            nulls |= T::is_null(x);
            out += " " + item_text<T>(x);
        }
        // Just one direction is reported: a null without the mark. A mark on a vector without
        // nulls shows nothing.
        if (nulls && !tal_may_have_nulls(v)) out += " !";
    };
    with_type(v->type, show);
    return out;
}
inline std::string text_of(const ref& v) { return text_of(v.get()); }
