// The front end without its evaluator: the registry and the variables stand for one test, and trees
// are written in a short form that shows what the evaluator would see.
//
//   x  (x 1 2)        a name, an application         `a  `a`b   quoted symbols
//   + +: count        functions, by their word       .a         a column of a query
//   [ 1 2 ]           a list to build                ::  _      nothing, an argument left out
#pragma once

#include <gtest/gtest.h>

#include <string>

#include "qlang/text/parse.h"
#include "qlang/values/globals.h"
#include "qlang/values/word_row.h"

inline std::string tree_text(const tal_t* x);

inline std::string items_text(const tal_t* list, int64_t from) {
    std::string out;
    for (int64_t i = from; i < list->len; ++i) out += (i > from ? " " : "") + tree_text(tal_items(list)[i]);
    return out;
}

inline std::string atom_text(const tal_t* x) {
    const std::string letter(1, q_type_char(x->type));
    switch (-x->type) {
    case TAL_CHARV: return std::string("'") + char(x->u8);
    case TAL_GUID: return "guid";
    case TAL_I64: return std::to_string(x->i64);
    case TAL_F32:
    case TAL_F64:
    case TAL_DATETIME: {
        char text[40];
        snprintf(text, sizeof text, "%g%s", x->f64 != x->f64 ? NAN : x->f64, letter.c_str());
        return text;
    }
    default: return std::to_string(q_type_as_i64(x)) + letter;
    }
}

inline std::string tree_text(const tal_t* x) {
    if (!x) return "null";
    if (q_is_hole(x)) return "_";
    if (tal_is_null(x)) return "::";
    if (tal_is_error(x)) return "'" + std::string(q_err_text(x));
    std::string out;
    if (x->type == -TAL_SYM) return (x->attrs & Q_SYM_LITERAL ? "." : "") + std::string(tal_sym_text(x->i64));
    if (x->type < 0) return atom_text(x);
    if (x->type == TAL_SYM) {
        for (int64_t i = 0; i < x->len; ++i) out += "`" + std::string(tal_sym_text(tal_sym_at(x, i)));
        return x->attrs & Q_SYM_LIST ? "," + out : x->len ? out : "0#`";
    }
    if (x->type == TAL_CHARV) return '"' + std::string(chars_of(x)) + '"';
    if (x->type > 0 && x->type < TAL_ENUM) {
        for (int64_t i = 0; i < x->len; ++i) {
            ref item = collection_elem(x, i);
            out += (i ? " " : "") + atom_text(item);
        }
        return x->len ? out : std::string("0#") + q_type_char(x->type);
    }
    if (x->type == TAL_DICT) return tree_text(tal_dict_keys(x)) + "!" + tree_text(tal_dict_vals(x));
    if (x->type == TAL_LIST) {
        if (x->len && tal_items(x)[0] == q_registry_list_value()) return "[" + items_text(x, 1) + "]";
        return "(" + items_text(x, 0) + ")" + (x->attrs & Q_NODE_OPEN ? "~" : "");
    }
    if (q_carrier(x) == Q_LAMBDA) {
        return "{[" + tree_text(q_slot(x, Q_LAM_PARAMS)) + "]" + items_text(q_slot(x, Q_LAM_BODY), 0) + "}";
    }
    if (q_carrier(x) == Q_ITERATOR) return std::string("iter") + std::to_string(q_fn_iter(x));
    // A glyph's form for one argument carries a colon.
    if (const q_op_row* row = q_registry_operand_row(x)) {
        return std::string(row->name) + (row->cls == Q_OP_GLYPH && x->type == TAL_UNARY ? ":" : "");
    }
    return "fn";
}

struct front_end : testing::Test {
    void SetUp() override {
        tal_sym_init();
        ASSERT_TRUE(q_env_init());
        ASSERT_EQ(q_registry_init(), TAL_OK);
    }
    void TearDown() override {
        q_registry_destroy();
        q_env_destroy();
    }
    static std::string parsed(std::string_view text) {
        ref tree = q_parse(text);
        return tree_text(tree);
    }
};
