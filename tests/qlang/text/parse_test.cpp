/*
 * Compares what q_parse makes of a text with the expected tree, written in prefix form: the
 * function first, then its arguments, and an error as a quote with its name. Most tests are tables
 * run through check. Others look at single slots of a lambda, at exact limits, at the pieces
 * q_parse_tokens cuts and at the state that tells whether a string or block is still open after a
 * line.
 */
#include "qlang/parser_fixture.h"
#include "qlang/text/tokens.h"

namespace {

struct parse : front_end {
    struct example {
        const char *text, *tree;
    };
    // N is taken from the braced list, so a test can pass its cases without naming their type or
    // count.
    template <size_t N>
    static void check(const example (&cases)[N]) {
        for (const example& c : cases) EXPECT_EQ(parsed(c.text), c.tree) << c.text;
    }
    static std::string repeat(std::string_view part, int times) {
        std::string out;
        while (times--) out += part;
        return out;
    }
};

// Blanks carry meaning: x-1 and x - 1 subtract, but x -1 applies x to minus one. A slash behind a
// blank starts a comment, while a/b is an error. An indented line continues the one before.
// Operators have no precedence, so 2*3+4 is 2*(3+4). A string of one character is an atom, and a
// block opened by three backticks may contain two.
TEST_F(parse, statements) {
    check({
        {"", "::"},
        {" / a comment", "::"},
        {"1+1", "(+ 1 1)"},
        {"1 +2", "(+ 1 2)"},
        {"a:1\n +2", "(: a (+ 1 2))"},
        {"x-1", "(- x 1)"},
        {"x -1", "(x -1)"},
        {"x - 1", "(- x 1)"},
        {"(-1)", "-1"},
        {"2*3+4", "(* 2 (+ 3 4))"},
        {"a;;b", "('; a null b)"},
        {"a / b\n+c", "(+ a c)"},
        {"a/b", "'parse"},
        {"`a", "`a"},
        {"`a`b", "(`a`b)"},
        {"`a `b", "(`a `b)"},
        {"`:a/b.csv", "`:a/b.csv"},
        {"`.z.ts", "`.z.ts"},
        {"` ", "`"},
        {"a.b.c", "a.b.c"},
        {"a..b", "(a. .b)"},
        {"\"a\"", "'a"},
        {R"("\101\q\"\n")", "\"A\\q\"\n\""},
        {"\"\"", "\"\""},
        {"``sql select 1``", "\"select 1\""},
        {"```raw a``b```", "\"a``b\""},
    });
}

// An underscore in a tree marks an argument left out, which makes a projection: 1+ waits for its
// right side. f[] is different and passes ::. Names side by side apply from the right, so f x y is
// f applied to (x y), but f[1]2 applies the result of f[1] to 2. A sign in parentheses with one
// argument takes its form for one argument, here -: for minus.
TEST_F(parse, application) {
    check({
        {"f[]", "(f ::)"},
        {"f[;2]", "(f _ 2)"},
        {"f x y", "(f (x y))"},
        {"f[1]2", "((f 1) 2)"},
        {"x in y", "(in x y)"},
        {"x in:y", "(x (: in y))"}, // a name before a colon is never a verb
        {"count x", "(count x)"},
        {"neg[x]", "(neg x)"},
        {"(-)x", "(-: x)"},
        {"1+", "(+ 1 _)"},
        {"(1+)2", "((+ 1 _) 2)"},
        {"f 1+", "(f (+ 1 _))~"},
        {"x ::", "(x ::)"},
        {"+", "+"},
        {"#:", "count"},
        {"+/[1 2 3]", "((iter1 +) 1 2 3)"},
        {"(+/)1 2", "((iter1 +) 1 2)"},
        {"f'[x;y]", "((iter0 f) x y)"},
        {"x f/:y", "((iter4 f) x y)"},
        {"f each x", "(each f x)"},
        {"'[f;g]", "(fn f g)"},
        {"'`bad", "('' `bad)"},
        {"if[a;b;c]", "(if a b c)"},
        {"[a;b]", "('; a b)"},
        {"(1;;3)", "[1 _ 3]"},
        {"()", "[]"},
        {"(a)", "a"},
    });
}

TEST_F(parse, assignment) {
    check({
        {"x:1", "(: x 1)"},
        {"x::1", "(:: x 1)"},
        {"x+:1", "(+: x 1)"},
        {"x[1]:2", "(: (x 1) 2)"},
        {"x[1],:2", "(,: (x 1) 2)"},
        {"\"ab\":1", "'parse"},
        {"5:2", "'parse"},
    });
    // The outermost operation of the last statement decides: a:1;b:2 is an assignment and a:1;b is
    // not. In 1+x:2 the outermost operation is the addition.
    for (const char* text : {"x:1", "x::1", "x+:1", "x[1]:2", "a:1;b:2"}) {
        ref tree = q_parse(text);
        EXPECT_TRUE(q_parse_is_assign(tree)) << text;
    }
    for (const char* text : {"1+x:2", "f x:2", "a:1;b", "", "1"}) {
        ref tree = q_parse(text);
        EXPECT_FALSE(q_parse_is_assign(tree)) << text;
    }
}

// Without a parameter list the highest of x, y and z in use sets the count, so {x+z} takes three,
// and {} still takes x. Names inside a nested lambda do not count for the outer one, but a $y
// inside an sql block does. Eight parameters are allowed, the ninth gives 'params. A parameter's
// type must be a known letter as a symbol.
TEST_F(parse, lambdas) {
    check({
        {"{x+z}", "{[`x`y`z](+ x z)}"},
        {"{y}", "{[`x`y]y}"},
        {"{}", "{[`x]::}"},
        {"{[]1}", "{[`]1}"},
        {"{{y}x}", "{[`x]({[`x`y]y} x)}"},
        {"{[a;b]:a;b}", "{[`a`b](': a) b}"},
        {"{[a:`j;b:`J]a}", "{[`a`b]a}"},
        {"{``sql select $y``}", "{[`x`y][\"select $y\" (! (enlist `y) (enlist y))]}"},
        {"{[a:1]a}", "'parse"},
        {"{[a:`a]a}", "'parse"},
        {"{[count]1}", "'assign"},
        {"{[a;b;c;d;e;f;g;h]1}", "{[`a`b`c`d`e`f`g`h]1}"},
        {"{[a;b;c;d;e;f;g;h;i]1}", "'params"},
    });
    ref typed = q_parse("{[a:`j;b:`J;c] d:a; e::b; .f.g:c; d+:1; {h:1}[d]; d:2}");
    // -7 stands for the atom `j, 7 for the vector `J and 0 for no type.
    EXPECT_EQ(tree_text(q_slot(typed, Q_LAM_PTYPES)), "-7 7 0");
    // The locals are the parameters and then d, listed once despite three assignments. e:: and
    // .f.g: write globals, and h belongs to the inner lambda.
    EXPECT_EQ(tree_text(q_slot(typed, Q_LAM_LOCALS)), "`a`b`c`d");
    ref source = q_parse("f {x + 1} 2");
    // The tree is (f (lambda 2)), hence item 1 and then item 0. The source keeps its blanks as
    // written.
    EXPECT_EQ(tree_text(q_slot(tal_items(tal_items(source)[1])[0], Q_LAM_SOURCE)), "\"{x + 1}\"");
}

// A table is a flipped dictionary of names and columns, and a keyed one a dictionary of two
// tables. A column without a name takes one from its expression, or x, and a clash gets a number:
// a and a+1 become a and a1. A clash with a name that was written out is 'dup instead. Words of
// the language cannot name a column.
TEST_F(parse, tables) {
    check({
        {"([]a:1 2;b:3 4)", "(+: (! (`a`b) [1 2 3 4]))"},
        {"([]1 2)", "(+: (! ,`x [1 2]))"},
        {"([]a;a+1;b:1)", "(+: (! (`a`a1`b) [a (+ a 1) 1]))"},
        {"([])", "(+: (! 0#` []))"},
        {"([k:1 2]v:3 4)", "(! (+: (! ,`k [1 2])) (+: (! ,`v [3 4])))"},
        {"([k:1 2];v:3 4)", "(! (+: (! ,`k [1 2])) (+: (! ,`v [3 4])))"},
        {"([a:1;b:2])", "(! (`a`b) [1 2])"},
        {"([]a;a:1)", "'dup"},
        {"([]count)", "'assign"},
        {"([]count:1 2)", "'assign"},
    });
}

// Queries turn into ? for select and exec, ! for update and delete, with table, conditions,
// grouping and columns as arguments. The grouping is 0b for none, 1b for distinct and () for exec.
// Inside an expression a column is written with a dot, .a, while a plain column stays the symbol
// `a. An order without a count, as in select[>p], gets the largest long as its count.
TEST_F(parse, queries) {
    check({
        {"select from t", "(? t () 0b ())"},
        {"select a,b:c from t", "(? t () 0b `a`b!`a`c)"},
        {"select distinct a from t", "(? t () 1b `a!`a)"},
        {"select distinct:a from t", "'assign"},
        {"select x+1,x+2 from t", "(? t () 0b `x`x1!((+ .x 1) (+ .x 2)))"},
        {"select 1 from t", "(? t () 0b `x!(1))"},
        {"select t.p,i from t", "(? t () 0b `p`x!`t.p`i)"},
        {"select sum price,3#price by 5 xbar time from t",
         "(? t () `time!((xbar 5 .time)) `price`price1!((sum .price) (# 3 .price)))"},
        {"select from t where a>1,b<2", "(? t (((> .a 1) (< .b 2))) 0b ())"},
        {"select from t where s in`a`b", "(? t (((in .s (`a`b)))) 0b ())"},
        {"select from t1,t2", "(? (, t1 t2) () 0b ())"},
        {"select(a,b)from t", "(? t () 0b `a!((, .a .b)))"},
        {"select[10]from t", "(? t () 0b () 10)"},
        {"select[>p]from t", "(? t () 0b () 9223372036854775807 ((>: p)))"},
        {"select[5;<p]from t", "(? t () 0b () 5 ((<: p)))"},
        {"select[5;p q]from t", "'parse"},
        {"exec a from t", "(? t () () `a)"},
        {"exec sum a from t", "(? t () () ((sum .a)))"},
        {"exec a by b from t", "(? t () `b `a)"},
        {"exec a,b from t", "(? t () () `a`b!`a`b)"},
        {"update a:1 from t", "(! t () 0b `a!(1))"},
        {"delete a,b from t", "(! t () 0b (`a`b))"},
        {"delete from t where x>1", "(! t (((> .x 1))) 0b (0#`))"},
        {"1+exec first a from select from t", "(+ 1 (? (? t () 0b ()) () () ((first .a))))"},
        {"select distinct a by b from t", "'parse"},
        {"select a by a from t", "'dup names for cols/groups a"},
        {"delete a+1 from t", "'parse"},
        {"delete a by b from t", "'parse"},
        {"select count from t", "'assign"},
        {"select c:count a from t", "(? t () 0b `c!((count .a)))"},
        {"select from t where", "'parse"},
        {"select from t where a,", "'parse"},
        {"select from", "'parse"},
        {"select a", "'parse"},
        {"select /a from t", "'parse"},
    });
    std::string many = "select a";
    // Makes 256 columns, the most that pass; the next line adds the 257th. The first check just
    // excludes 'limit, since the tree itself is not of interest.
    for (int i = 1; i < 256; ++i) many += ",a";
    EXPECT_NE(parsed(many + " from t"), "'limit");
    EXPECT_EQ(parsed(many + ",a from t"), "'limit");
}

// A sign with nothing to its left is refused under its own name, so -x gives '-. With a name in
// front, as in f -x, it is an ordinary subtraction.
TEST_F(parse, refuses) {
    check({
        {"-x", "'-"},
        {"# 1 2 3", "'#"},
        {"+/ 1 2 3", "'+"},
        {"f -x", "(- f x)"},
        {"f/ 1 2 3", "'parse"},
        {"(1", "'parse"},
        {"1)", "'parse"},
        {"[1", "'parse"},
        {"{1", "'parse"},
        {"f[1", "'parse"},
        {"\"abc", "'parse"},
        {"``sql abc`", "'parse"},
        {"\x01", "'parse"},
        {"²", "'parse"},
        {"40000h", "'parse"},
        {"``sql select $a,$A``", "'parse"},
        {"``sql select $_x``", "'parse"},
    });
    // The length is given because a plain literal would end at the zero byte, and the parser would
    // see a valid 1.
    EXPECT_EQ(parsed(std::string("1\0", 2)), "'parse");
    // A name may have 255 bytes, and one more is refused.
    EXPECT_EQ(parsed(repeat("a", 255)), repeat("a", 255));
    EXPECT_EQ(parsed(repeat("a", 256)), "'parse");
}

TEST_F(parse, limits) {
    // 254 brackets around a value pass, and the 255th gives 'limit. The next case has 100,000,
    // which must end in the same error and not exhaust the stack.
    EXPECT_EQ(parsed(repeat("(", 254) + "1" + repeat(")", 254)), "1");
    EXPECT_EQ(parsed(repeat("(", 255) + "1" + repeat(")", 255)), "'limit");
    EXPECT_EQ(parsed(repeat("(", 100'000)), "'limit");
    // A chain of operators nests to the right, so each +1 counts as a level, just like a bracket.
    EXPECT_NE(parsed("1" + repeat("+1", 254)), "'limit");
    EXPECT_EQ(parsed("1" + repeat("+1", 255)), "'limit");
    // A list of statements has a bound as well, but going past it is reported as 'parse and not as
    // 'limit.
    EXPECT_NE(parsed(repeat("1;", 4095)), "'parse");
    EXPECT_EQ(parsed(repeat("1;", 4096)), "'parse");
}

TEST_F(parse, other_languages_and_commands) {
    // A backslash line becomes a call of system, and a letter with a bracket hands the rest to the
    // .e function of that letter's namespace as text. q) stays in this parser, even behind k). In
    // s) text $a is passed along as a parameter, but $1, quoted text and comments are left alone.
    // The last k) line gets a tree of its own instead of a call of .k.e.
    check({
        {"\\t 1+1", "(system \"t 1+1\")"},
        {" \\t", "(system 't)"},
        {"\\", "(system \"\")"},
        {"k)1+1", "(.k.e \"1+1\")"},
        {"q)1+1", "(+ 1 1)"},
        {"k)q)1", "1"},
        {"z)x", "(.z.e \"x\")"},
        {"k)", "::"},
        {"s)select 1", "(.s.e \"select 1\")"},
        {"s)select $a,$1,'$b' --$c", "(.s.e [\"select $a,$1,'$b' --$c\" (! (enlist `a) (enlist a))])"},
        {"k).:'[\"\\\\\",/:\"cCegopPstTWz\"]\n", "(each value ((iter4 ,) '\\ \"cCegopPstTWz\"))"},
    });
    // Text between two $$ is quoted, so $c is no parameter there.
    EXPECT_EQ(parsed("s)select $a,$b,$$ $c $$"), "(.s.e [\"select $a,$b,$$ $c $$\" (! (`a`b) [a b])])");
}

TEST_F(parse, errors_do_not_leave_their_text_behind) {
    // The order matters: the first error carries a text of its own, which must not show up in the
    // second.
    EXPECT_EQ(parsed("-x"), "'-");
    EXPECT_EQ(parsed("(1"), "'parse");
}

TEST_F(parse, tokens) {
    ref pieces = q_parse_tokens("a + b / c\n d");
    // Blanks and comments are pieces too, so that joining all pieces gives the text back.
    EXPECT_EQ(tree_text(pieces), "(\"a\" \" \" \"+\" \" \" \"b\" \" / c\" \"\n \" \"d\")");
    ref glyphs = q_parse_tokens("+:::a<=0::/:");
    // The longest sign wins: +:: is cut off first, which leaves a single colon before a.
    EXPECT_EQ(tree_text(glyphs), "(\"+::\" \":\" \"a\" \"<=\" \"0::\" \"/:\")");
}

// Lines are fed one after another into the same state, and just the state after the last one is
// checked. Three backticks do not close a block opened by two, so that case stays open. A quote in
// a command or a k) line opens nothing.
TEST_F(parse, lines_of_an_open_string_or_block) {
    const struct {
        std::vector<const char*> lines;
        bool open;
    } cases[] = {
        {{"a:1"}, false},
        {{"a:\"one"}, true},
        {{"a:\"one", "two\""}, false},
        {{"a:\"one", "two\",\"three"}, true},
        {{"``sql select"}, true},
        {{"``sql select", " ```1"}, true},
        {{"``sql select", " 1``"}, false},
        {{"\\l \"x"}, false},
        {{"k)\"x"}, false},
    };
    for (const auto& c : cases) {
        q_open_state state;
        for (const char* line : c.lines) q_parse_open_feed(&state, line);
        EXPECT_EQ(state.is_open(), c.open) << c.lines.back();
    }
}

} // namespace
