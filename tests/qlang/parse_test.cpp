/*
 * Pins the tree that the parser builds for a piece of q source, by comparing its short written
 * form with an expected string. Each test walks a table of pairs through parsed(), and the fixture
 * sets up the registry and the variables anew around each test. Nothing is evaluated, so names
 * such as t need no value.
 */
#include "parser_fixture.h"

namespace {

struct parse : front_end {};

TEST_F(parse, statements) {
    // Spaces decide what a minus means: x-1 and x - 1 subtract, while x -1 applies x to the number
    // -1.
    const struct { const char *text, *tree; } cases[] = {
        {"", "::"},
        {" / a comment", "::"},
        {"1+1", "(+ 1 1)"},
        {"1 +2", "(+ 1 2)"},
        {"x-1", "(- x 1)"},
        {"x -1", "(x -1)"},
        {"x - 1", "(- x 1)"},
        {"(-1)", "-1"},
        {"2*3+4", "(* 2 (+ 3 4))"},
        {"a;;b", "('; a null b)"},
        {"f[]", "(f ::)"},
        {"f[;2]", "(f _ 2)"},
        {"f x y", "(f (x y))"},
        {"(1;;3)", "[1 _ 3]"},
        {"()", "[]"},
        {"1+", "(+ 1 _)"},
        {"x:1", "(: x 1)"},
        {"x::1", "(:: x 1)"},
        {"x+:1", "(+: x 1)"},
        {"x[1]:2", "(: (x 1) 2)"},
        {"`a", "`a"},
        {"`a`b", "(`a`b)"},
        {"x in y", "(in x y)"},
        {"count x", "(count x)"},
        {"+/[1 2 3]", "((iter1 +) 1 2 3)"},
        {"(+/) 1 2", "((iter1 +) 1 2)"},
        {"f'[x;y]", "((iter0 f) x y)"},
        {"x f/:y", "((iter4 f) x y)"},
        {"'`bad", "('' `bad)"},
        {"'[f;g]", "(fn f g)"},
        {"if[a;b;c]", "(if a b c)"},
        {"f @ g", "(@ f g)"},
        {"sum +/[x;]", "(sum ((iter1 +) x _))"},
    };
    for (const auto& c : cases) EXPECT_EQ(parsed(c.text), c.tree) << c.text;
}

TEST_F(parse, queries) {
    // After the table come the conditions, the grouping and the columns; () and 0b stand for no
    // conditions and no grouping.
    const struct { const char *text, *tree; } cases[] = {
        {"select from t", "(? t () 0b ())"},
        {"select a,b:c from t", "(? t () 0b `a`b!`a`c)"},
    };
    for (const auto& c : cases) EXPECT_EQ(parsed(c.text), c.tree) << c.text;
}

}
