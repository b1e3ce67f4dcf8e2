// What a request of a restricted connection may not do.
#include <gtest/gtest.h>

#include "qlang/run/evaluation.h"
#include "qlang/session/startup.h"
#include "qlang/values/globals.h"
#include "temporary_folder.h"

#include <filesystem>
#include <fstream>

// The runtime gets a program name as its one argument. The same assignment to .z is tried before
// the restriction, under it and after it, so a refusal in between can only come from the flag.
TEST(restricted, refuses_what_reaches_the_process) {
    char name[] = "vorlen";
    char* arguments[] = {name, nullptr};
    ASSERT_TRUE(q_runtime_create(1, arguments));
    EXPECT_FALSE(q_eval_text(".z.pg:{x}").failed());
    tal_eval_set_restricted(true);
    // The first eleven texts write into namespaces, by plain assignment, by index, by amend and
    // from inside a lambda, because one blocked spelling would not cover the others. The rest call
    // out of the language: commands, exit, the environment, native libraries and connections.
    for (const char* text : {".z.ts:{x}",
                             ".z.exit:{x}",
                             ".z[`ts]:{x}",
                             "@[`.z;`ts;:;{x}]",
                             ".h.HOME:\"/\"",
                             "{.h.HOME::x}\"/\"",
                             "@[`.h;`HOME;:;\"/\"]",
                             ".h.ty[`q]:\"x\"",
                             ".Q.s:{x}",
                             ".massive.url:\"https://elsewhere\"",
                             ".sql.i.MOMENTS[`avg]:`other",
                             "system\"ls\"",
                             "exit 0",
                             "getenv`HOME",
                             "value\"\\\\ls\"",
                             "`lib 2:(`f;1)",
                             ".ffi.callFunction[`abs;1]",
                             ".duckdb.main[]",
                             ".termbox.init(`:in;`:out;3;3)",
                             ".vl.i.keep[\"folder\";\"name\";\"row\";0x00]",
                             ".Q.hg\"http://localhost\"",
                             ".Q.hp[\"http://localhost\";\"a\";\"b\"]",
                             "read1`:http://localhost",
                             "(`:http://localhost)\"GET /\"",
                             "(`:ws://localhost)\"GET /\""}) {
        const ref answer = q_eval_text(text);
        // A text that succeeds gives an empty string here, which also differs from "access", so
        // the check fails both for success and for a different error.
        EXPECT_EQ(answer.failed() ? q_err_text(answer) : "", "access") << text;
    }
    // An ordinary global stays writable under the restriction.
    EXPECT_FALSE(q_eval_text("a:1").failed());
    tal_eval_set_restricted(false);
    EXPECT_FALSE(q_eval_text(".z.ts:{x}").failed());
    q_runtime_destroy();
    // The count is read after the runtime is gone. A ref still held at this point would keep it
    // above zero, which is why answers live inside the loop or in temporaries.
    EXPECT_EQ(tal_heap_alive(), 0);
}

namespace {

// Runs one statement and gives its error text, or an empty string on success. The text is copied
// because the ref goes out of scope on return.
std::string outcome(const char* text) {
    const ref answer = q_eval_statement(text);
    return answer.failed() ? std::string(q_err_text(answer)) : "";
}

} // namespace

// The server calls its variables with all rights: nothing that a restricted request leaves there has them.
TEST(restricted, keeps_its_functions_restricted) {
    ASSERT_TRUE(q_runtime_create(0, nullptr));
    // The server's side: call, by and put work on the global g, which the client will supply, lift
    // runs text through value, and d holds the server function own beside a number.
    ASSERT_EQ(outcome("call:{g x}; by:{r:1; g x; r}; put:{g::x}; own:{x}; lift:{(value')x}; d:`a`b!(1;own)"), "");
    // The client may store all of these, since storing runs nothing forbidden. They cover a plain
    // body, an early return, a branch, a nested lambda, a projection, a composition, an iterator,
    // views and a function that returns a privileged one. What counts is that call fails later,
    // although the server makes the call.
    for (const char* definition : {
             "g:{system\"true\"}",
             "g:{:system\"true\"}",
             "g:{if[1b;system\"true\"];x}",
             "g:{{system x}\"true\"}",
             "g:{[a]a:system\"true\";a}",
             "g:@[{system\"true\"};;{'x}]",
             "g:('[system;{\"true\"}])",
             "g:{system\"true\"}each",
             "g:{x;value\"\\\\true\"}'",
             "g::system\"true\"",
             "g::value",
             "g:{value}",
             "g:{if[1b;:value];x}",
             "g:{(1;system)}",
             "put{system\"true\"}",
             "`g set{system\"true\"}",
             "@[`.;`g;:;{system\"true\"}]",
         }) {
        {
            // The lowered rights last as long as this block. The call below has to run after it,
            // with the server's rights, or the refusal would prove nothing.
            const q_rights client(true);
            EXPECT_EQ(outcome(definition), "") << definition;
        }
        EXPECT_EQ(outcome("call 0"), "access") << definition;
        // Takes g away, so that the next definition cannot pass or fail because of the previous
        // one.
        EXPECT_EQ(outcome("delete g from`."), "");
    }
    {
        const q_rights client(true);
        // These are refused at once: storing value, system or the server's own under another name,
        // also inside a list, dictionary or table, and replacing or deleting own or d. Even
        // d[`a]:2 fails, though it touches just the number beside the function.
        for (const char* text : {"g:value",
                                 "put value",
                                 "g:own",
                                 "g:(1;system)",
                                 "g:`a`b!(1;value)",
                                 "g:([]a:(value;system))",
                                 "`g set value",
                                 "@[`.;`g;:;value]",
                                 "d[`a]:value",
                                 "@[`d;`a;:;value]",
                                 "d[`a]:2",
                                 ".x.y:system",
                                 "g,:value",
                                 "{g::x}value",
                                 "own:{x}",
                                 "own:0",
                                 "put own:`value",
                                 "delete own from`.",
                                 "d:1",
                                 "own::1"})
            EXPECT_EQ(outcome(text), "access") << text;
        EXPECT_EQ(outcome("f:{x+1}; h:f[;]; t:([]a:1 2); `t insert 3; l:1 2; l[0]:f 4; l,:7; k:(+;1;2); n:{x*2}each"),
                  "");
        // f 1 is 2. The list l goes from 1 2 to 5 2 and then 5 2 7, which sums to 14, t has three
        // rows after the insert, and n doubles 1 2 to 2 4, which sums to 6.
        EXPECT_EQ(q_eval_text("(f 1)+sum[l]+count[t]+sum n 1 2")->i64, 2 + 14 + 3 + 6);
        EXPECT_EQ(outcome("lift enlist\"1\""), ""); // lowered here, it is still the server's
        // When the server runs by, this g evaluates "r:2" while by has a local r of 1. The result
        // has to stay 1.
        EXPECT_EQ(outcome("g:('[value;{\"r:2\"}])"), "");
    }
    EXPECT_EQ(outcome("if[not 1~by 0;'changed]"), ""); // variables of the caller are out of reach
    // The client has already called lift under lowered rights. The server's call must still be
    // able to run a system command.
    EXPECT_EQ(outcome("lift enlist\"system\\\"cd .\\\"\""), "");
    // The refused amends left d`a at 1, and the client's harmless f still works for the server: f
    // 4 is 5.
    EXPECT_EQ(outcome("if[not(1~d`a)&5~f 4;'changed]"), "");
    q_runtime_destroy();
    EXPECT_EQ(tal_heap_alive(), 0);
}

// A library's name may load what is stored in the program, and nothing that lies on a disk.
TEST(restricted, loads_only_stored_libraries) {
    const folder_to_work_in folder;
    std::filesystem::create_directory("vl");
    // The copy on disk answers with the symbol `disk, whatever its argument. A result of type
    // TAL_CHARV therefore proves that the stored library was loaded and not this one.
    std::ofstream("vl/str.q") << ".str.strip:{`disk}";
    std::ofstream("vl/own.q") << ".own.x:1";
    ASSERT_TRUE(q_runtime_create(0, nullptr));
    tal_eval_set_restricted(true);
    EXPECT_EQ(outcome(".str.strip\" a \""), "");
    EXPECT_EQ(q_eval_text(".str.strip\" a \"")->type, TAL_CHARV);
    EXPECT_TRUE(q_eval_text(".own.x").failed());
    tal_eval_set_restricted(false);
    // With rights restored the same name loads from the folder, so the refusal before must not be
    // remembered as a missing library.
    EXPECT_FALSE(q_eval_text(".own.x").failed());
    q_runtime_destroy();
}
