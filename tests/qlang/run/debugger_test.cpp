// The debug prompt, as somebody who types at the console sees it.
#include <gtest/gtest.h>

#include <fstream>

#include "process.h"
#include "temporary_folder.h"

TEST(debug, an_error_in_a_function_can_be_looked_at_and_given_a_value) {
    process_outcome session = run_process({VORLEN_PROGRAM, "-e", "1"}, R"(f:{[a]b:a*2;b+`s}
g:{1+f x}
g 1
a,b
`
x
.
.Q.bt[]
:41
g 2
:
g 3
\
@[g;1;{x}]
2+2
)");
    EXPECT_EQ(session.output, R"(q)f:{[a]b:a*2;b+`s}
q)g:{1+f x}
q)g 1
'type
  [2]  f:{[a]b:a*2;b+`s}
q))a,b
1 2
q))`
  [1]  g:{1+f x}
q))x
1
q)).
  [2]  f:{[a]b:a*2;b+`s}
q)).Q.bt[]
>>[2]  f:{[a]b:a*2;b+`s}
  [1]  g:{1+f x}
  [0]  g 1
q)):41
42
q)g 2
'type
  [2]  f:{[a]b:a*2;b+`s}
q)):
'type
  [1]  g:{1+f x}
q))g 3
'type
  [3]  f:{[a]b:a*2;b+`s}
q)))\
q))@[g;1;{x}]
"type"
q))2+2
4
q))q)
)");
}

TEST(debug, a_trace_shows_what_failed_and_calls_of_one_function_once) {
    process_outcome session = run_process({VORLEN_PROGRAM, "-q", "-e", "1"}, R"(f:{x+`a}
f 1
1+`b
\
g:{$[x=0;x+`a;.z.s x-1]}
h:{g x}
.Q.trp[h;9;{-1 .Q.sbt y;}]
)");
    EXPECT_EQ(session.output, R"('type
  [1]  f:{x+`a}
'type
  [0]  1+`b
  [12]  g:{$[x=0;x+`a;.z.s x-1]} / 10 times
  [2]  h:{g x}
  [1]  (.Q.trp)
  [0]  .Q.trp[h;9;{-1 .Q.sbt y;}]

)");
}

TEST(debug, no_prompt_opens_where_calls_are_nested_too_deeply_for_it) {
    process_outcome session = run_process({VORLEN_PROGRAM, "-q", "-e", "1"}, "f:{1+f x}\nf 1\n{x}2\n");
    EXPECT_EQ(session.output.substr(0, 10), "'limit\n  [");
    EXPECT_EQ(session.output.substr(session.output.size() - 2), "2\n");
}

TEST(debug, the_prompt_opens_in_functions_of_the_user) {
    process_outcome session = run_process({VORLEN_PROGRAM, "-e", "1"}, R"(h:hopen(`:vl:duckdb:x;":memory:")
f:{[y]y+h"selec 1"}
f 7
y
\
h"selec 1"
h
\
f:{[z]1 xasc z}
f 7
z
)");
    EXPECT_EQ(session.output, R"(q)h:hopen(`:vl:duckdb:x;":memory:")
q)f:{[y]y+h"selec 1"}
q)f 7
'duckdb: Parser Error: syntax error at or near "selec"
  [1]  f:{[y]y+h"selec 1"}
q))y
7
q))\
q)h"selec 1"
'duckdb: Parser Error: syntax error at or near "selec"
  [0]  h"selec 1"
q))h
`:vl:duckdb:x
q))\
q)f:{[z]1 xasc z}
q)f 7
'type
  [1]  f:{[z]1 xasc z}
q))z
7
q))q)
)");
}

TEST(debug, a_variable_has_its_value_where_changing_an_item_failed) {
    process_outcome session =
        run_process({VORLEN_PROGRAM, "-e", "1"}, R"(f:{i:0;d:`a`b!(1 2;3);while[i<9;d[`b]+:i;if[i=2;d[`a;1]+:`x];i+:1]}
f 0
d
\
g:{v:til 3;v[1]+:`x;v}
g 0
:7
)");
    EXPECT_EQ(session.output, R"(q)f:{i:0;d:`a`b!(1 2;3);while[i<9;d[`b]+:i;if[i=2;d[`a;1]+:`x];i+:1]}
q)f 0
'type
  [1]  f:{i:0;d:`a`b!(1 2;3);while[i<9;d[`b]+:i;if[i=2;d[`a;1]+:`x];i+:1]}
q))d
a| 1 2
b| 6
q))\
q)g:{v:til 3;v[1]+:`x;v}
q)g 0
'type
  [1]  g:{v:til 3;v[1]+:`x;v}
q)):7
0 1 2
q)
)");
}

TEST(trace, shows_where_it_was) {
    const struct {
        const char *script, *trace; // `@` stands for the script's name
    } cases[] = {
        {"g:{x+`a}\nf:{[x]\n  a:1;\n  / why\n\n  b:g x;\n  a+b}\nf 3\n",
         "'type\n  [2]  @:1: g:{x+`a}\n  [1]  @:6: f:{[x]\n  a:1;\n>>b:g x;\n  a+b}\n  [0]  @:8: f 3\n"},
        {"t:([]a:1 2;\n  b:3 4;\n    c:1+`a)\n", "'type\n  [0]  @:3: t:([]a:1 2;\n  b:3 4;\n>>  c:1+`a)\n"},
        {"t:([]s:`a`b;v:1 2)\nf:{\n  select sum v,\n\t  max w\n    by s from t}\nf[]\n",
         "'w\n  [1]  @:4: f:{\n  select sum v,\n>>\t  max w\n    by s from t}\n  [0]  @:6: f[]\n"},
        {"f:{[x]\n  select from\n  }\n", "'parse: }\n  [0]  @:3: f:{[x]\n  select from\n>>}\n"},
        {"x:1\nf:{\n  a:\"abc;\n  a}\n", "'parse: \"abc; is never closed\n  [0]  @:3: f:{\n>>a:\"abc;\n  a}\n"},
        {"f:{\n  (1;2\n  }\n", "'parse: }\n  [0]  @:3: f:{\n  (1;2\n>>}\n"},
        {"y:1+(2;3\n", "'parse: ( is never closed\n  [0]  @:1: y:1+(2;3\n"},
        {"f:{\n  til:x}\nf 1\n", "'assign: til is a word of q\n  [1]  @:2: f:{\n>>til:x}\n  [0]  @:3: f 1\n"},
        {"sum:3\n", "'assign: sum is a word of q\n  [0]  @:1: sum:3\n"},
    };
    const temporary_folder folder;
    const std::string path = folder + "/s.q";
    for (const auto& c : cases) {
        std::ofstream(path) << c.script;
        std::string expected = c.trace;
        for (size_t at; (at = expected.find('@')) != std::string::npos;) expected.replace(at, 1, path);
        EXPECT_EQ(run_process({VORLEN_PROGRAM, path}, "").output, expected);
    }
}

TEST(trace, of_a_long_function_shows_the_lines_around) {
    std::string function = "f:{[x]\n";
    for (int i = 0; i < 20; ++i) function += "  a" + std::to_string(i) + (i == 9 ? ":x+`a;\n" : ":x;\n");
    const temporary_folder folder;
    std::ofstream(folder + "/s.q") << function << "  x}\n.Q.trp[f;1;{[e;calls]-1 calls 0;}];\n";
    EXPECT_EQ(run_process({VORLEN_PROGRAM, folder + "/s.q"}, "").output,
              "  [2]  " + folder + "/s.q:11: f:{[x]\n  ..\n  a6:x;\n  a7:x;\n  a8:x;\n>>a9:x+`a;\n  a10:x;\n" +
                  "  a11:x;\n  a12:x;\n  ..\nq)\n");
}
