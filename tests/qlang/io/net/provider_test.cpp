// Connections with names, to programs that come and go.
#include <gtest/gtest.h>

#include "server.h"

namespace {

// What a program prints that knows the server as `:vl:q:s`.
std::string ask(const server& s, const std::string& code) {
    // The semicolon after `hopen` keeps its result out of the output, so only what `code` prints
    // is compared. The newline lets a case begin with a command such as `\l`.
    return run_code("hopen(`:vl:q:s;" + s.port + ");\n" + code);
}

} // namespace

// The cases share one server and depend on their order: the insert leaves a fourth row, so the
// later sum is 1+2+3+4, `10f`, and `.vl.info` lists only `trade` because `other` is deleted before
// it and `marks` set after it.
TEST(provider, uses_tables_of_another_process) {
    // Synchronous requests are noted in `asked` before they are evaluated; the last case searches
    // them for one that begins with "get".
    server s("trade:([]sym:`a`b`a;price:1 2 3f);asked:();.z.pg:{asked,:enlist x;value x}");
    constexpr struct {
        const char *code, *shown;
    } cases[] = {
        {"`:vl:q:s\"1+1\"", "2"},
        {"(neg`:vl:q:s)\"x:5\";`:vl:q:s\"x\"", "5"},
        {"(neg`:vl:q:s)\"x:5\"", ""},
        {"cols`:vl:q:s:trade/", "`sym`price"},
        {"key`:vl:q:s", ",`trade"},
        {"t:get`:vl:q:s:trade/;count t", "3"},
        {"exec price from`:vl:q:s:trade/ where sym=`a", "1 3f"},
        {"p:1;{[q]exec price from`:vl:q:s:trade/ where price>p,price<q}2.5", ",2f"},
        {"f:{x*x};exec f price from`:vl:q:s:trade/", "1 4 9f"},
        {"exec price from`:vl:q:s:trade/ where sym in exec sym from([]sym:1#`b)", ",2f"},
        {"\\l :vl:q:s\nexec sum price by sym from trade", "a| 4\nb| 2"},
        {"`:vl:q:s:trade/ insert([]sym:1#`c;price:1#4f)", ",3"},
        {"`:vl:q:s:other/ set([]a:1 2);`:vl:q:s\"other`a\"", "1 2"},
        {"hdel`:vl:q:s:other/;@[{`:vl:q:s x};\"other\";{x}]", "\"other\""},
        {"exec name from(.vl.info`:vl:q:s)`tables", ",`trade"},
        {"exec t from(.vl.info`:vl:q:s:trade/)`schema", "\"sf\""},
        {"`:vl:q:s:marks/ set([]on:01b;t:(\"ab\";\"cd\"));r:exec first t from`:vl:q:s:marks/ where on;"
         "r,exec t from select first t from`:vl:q:s:marks/",
         "\"c\"\n\"d\"\n\"ab\""},
        {"`:vl:q:s({exec sum price from x`t};`t`n!(get`:vl:q:s:trade/;1))", "10f"},
        // Conditions are looked at over there: nothing but the rows that were asked for comes.
        {"`:vl:q:s\"asked:()\";exec i from`:vl:q:s:trade/ where price>3;`:vl:q:s\"any(first each "
         "asked)~\\\\:\\\"get\\\"\"",
         "0b"},
    };
    // An empty `shown` stands for no output at all, so it gets no newline.
    for (const auto& [code, shown] : cases) EXPECT_EQ(ask(s, code), *shown ? std::string(shown) + "\n" : "") << code;
    EXPECT_EQ(s.stop(), 0);
}

// Both servers listen on one port, so the name can still reach the second process when the first
// to answer is killed.
TEST(provider, opens_again) {
    server one("", {"-p", "rp,0W"}), other("", {"-p", "rp," + one.port});
    ASSERT_EQ(one.port, other.port);
    // `try` returns the error text, of type 10h, when a call fails. The first loop therefore runs
    // until a call succeeds, the second until one fails.
    const std::string shown = ask(one, "try:{@[{`:vl:q:s x};x;{x}]}\n"
                                       "try\"hclose .z.w\"\n" // the answer has nowhere to go
                                       "a:try\".z.i\"\n"
                                       "system\"kill -9 \",string a\n"
                                       "while[10h=type b:try\".z.i\";0];\n" // dead, but perhaps not yet gone
                                       "a=b\n"
                                       "(neg`:vl:q:s)\"exit 0\"\n"
                                       "while[10h<>type try\"1\";0];\n"
                                       "exec state from .vl.conns[]where kind=`provider");
    EXPECT_EQ(shown, "\"io\"\n0b\n,`closed\n");
}
