// Files that are larger than what the process may take.
#include <gtest/gtest.h>

#include "memory_group.h"
#include "process.h"
#include "temporary_folder.h"

TEST(little_memory, compressed_columns_are_read_in_passing) {
    const memory_group group(200'000'000);
    if (!group) GTEST_SKIP() << "no control group can be made here";
    const temporary_folder folder;
    run_code("n:12000000;.z.zd:17 2 1;`:k set til[n]mod 100003;`:v set n#1+til 1000", {.directory = folder});
    const process_outcome found =
        run_shell(group.enter() + "vorlen -q", R"(k:get`:k;v:get`:v;r:select sum v by k from([]k;v)
-1 .Q.s1(count r;exec sum v from r;sum v);)",
                  {.directory = folder});
    EXPECT_EQ(found.output, "100003 6006000000 6006000000\n");
}

// Together they take more than there is: what one statement has read gives way within it. Answers that do not fit are refused
// soon, and what is there stays.
TEST(little_memory, loops_of_any_kind_read_what_does_not_fit) {
    const memory_group group(300'000'000);
    if (!group) GTEST_SKIP() << "no control group can be made here";
    const temporary_folder folder;
    run_code("n:20000000;.z.zd:17 2 1;`:k set til[n]mod 1009;`:v set n#1+til 1000", {.directory = folder});
    const process_outcome found = run_shell(group.enter() + "vorlen -q -s 7", R"q(k:get`:k;v:get`:v
try:{-1 .Q.s1 @[value;x;`$];}
try"(k;v)~(get`:k;get`:v)"
try"(last sums k)+last sums v"
try"`:t/ set([]k;v)"
try"exec(sum k;sum v)from get`:t/"
try"{x 7}desc v"
try"count string v"
try"csv 0:([]k;v)"
try"(sum k;sum v)"
)q",
                                            {.directory = folder});
    EXPECT_EQ(found.output, "1b\n20089878411\n`:t/\n10079878411 10010000000\n1000\n`oom\n`oom\n"
                            "10079878411 10010000000\n");
}

// The answer of a join may be larger than the memory: it is there all the same, and the same as with more of it.
TEST(little_memory, joins_are_larger_than_it) {
    const memory_group group(400'000'000);
    if (!group) GTEST_SKIP() << "no control group can be made here";
    const std::string code = R"q(n:8000000;sym:`$"s",/:string til 300
t:([]k:n#"i"$til 110;v:n#.5*til 1000;s:n#`sym$sym(7*til 300)mod 300)
u:([k:"i"$til 100]name:`sym$100#sym;w:100.5+til 100;g:100#0x0102)
r:t ij u
(count r;cols r;r 1 5000000;last r)
exec(sum v;sum w;sum`int$g;count distinct name)from r
select sum v,sum w by s from r where k<3,v<9
exec sum v from t ij u
r:t lj u
(sum null r`w;sum null r`name;r 109;r 7999950)
r:update w:0n from r where k=5;exec sum w from r
r:0;r:t lj u;i:(7919*til 2000)mod n
{sum r[x;i]}each`w`g
r:0;w:([k:"i"$til 100]a:@[til 100;7;:;0N];b:.5+til 100;c:til 100;d:til 100;e:til 100)
r:pj[t;w];r 7 109;exec(sum null a;sum b)from r
r:0
u:([k:"i"$200+til 100]a:til 100;b:til 100;c:til 100;d:til 100;e:til 100)
r:t ij u;r;r:0
)q";
    const std::string found = run_shell(group.enter() + "vorlen -q -s 3", code).output;
    EXPECT_EQ(found, run_code(code));
    EXPECT_EQ(found.find("oom"), found.npos) << found;
}

// What will not fit is known before anything is expanded to find it.
TEST(little_memory, answers_that_do_not_fit_are_refused_at_once) {
    const memory_group group(200'000'000);
    if (!group) GTEST_SKIP() << "no control group can be made here";
    const temporary_folder folder;
    run_code("n:6000000;.z.zd:17 2 1;`:t/ set([]k:til[n]mod 1009;v:til n;w:n#.5);"
             "`:u/ set([]k:til 1000;v:500*til 1000;w:1000#.5;a:til 1000;b:til 1000);`:l set til 20000000",
             {.directory = folder});
    const process_outcome found = run_shell(group.enter() + "vorlen -q -s 3", R"q(t:get`:t/;u:get`:u/;l:get`:l
try:{b:.Q.c.zblocks[];r:@[value;x;`$];-1 .Q.s1(r;10>.Q.c.zblocks[]-b);}
try"aj[`k`v;t;u]"
try"aj0[`k`v;t;u]"
try"t lj`k`v xkey u"
try"(`k`v xkey t)uj`k`v xkey u"
try"t til 6000000"
try"string l"
try"group l"
try"csv 0:([]l)"
try"reverse t"
try"1_t"
try"`u#l"
try"count aj[`k`v;u;t]"
-1 .Q.s1 count t ij`k`v xkey u;
-1 .Q.s1 count ej[`v;t;([]v:1000#5 0N;a:til 1000)];
)q",
                                            {.directory = folder});
    EXPECT_EQ(found.output, "(`oom;1b)\n(`oom;1b)\n(`oom;1b)\n(`oom;1b)\n(`oom;1b)\n(`oom;1b)\n(`oom;1b)\n(`oom;1b)\n"
                            "(`oom;1b)\n(`oom;1b)\n(`oom;1b)\n(1000;0b)\n1\n500\n");
}

// A table of files is larger than the memory: nothing of it stays there when a copy was refused, and how many of its rows
// differ is seen before they are looked for.
TEST(little_memory, copies_that_do_not_fit_leave_nothing) {
    const memory_group group(300'000'000);
    if (!group) GTEST_SKIP() << "no control group can be made here";
    const temporary_folder folder;
    run_code("n:15000000;`:t/ set([]a:til n;b:n#til 1009;c:n#.5)", {.directory = folder});
    const process_outcome found = run_shell(group.enter() + "vorlen -q -s 3", R"q(t:get`:t/
own:{"J"$(first system"grep RssAnon /proc/",string[.z.i],"/status")inter .Q.n}
try:{b:own[];r:@[value;x;`$];.Q.gc[];-1 .Q.s1(r;20000>own[]-b);}
try"t,:t"
try"`t upsert 10#t"
try"count distinct t"
try"count distinct select b,c from t"
try"value\"(\",(\";\"sv string til 800000),\")\""
)q",
                                            {.directory = folder});
    EXPECT_EQ(found.output, "(`oom;1b)\n(`oom;1b)\n(`oom;1b)\n(1009;1b)\n(`parse;1b)\n");
}

// DuckDB takes memory of its own beside ours, and gives it back for the next question.
TEST(little_memory, parquet_files_are_asked_after_one_did_not_fit) {
    const memory_group group(260 << 20);
    if (!group) GTEST_SKIP() << "no control group can be made here";
    const temporary_folder folder;
    run_code("n:10000000;`:t.parquet set([]a:til[n]mod 1009;v:n#1+til 1000;w:(7919*til n)mod 1000003)",
             {.directory = folder});
    const std::string code = R"q(try:{-1 .Q.s1 @[value;x;{$[x in`oom`wsfull;`refused;x]}`$];}
try"count select from`:t.parquet"
try"exec sum v from`:t.parquet"
try"count select from`:t.parquet where a=3"
)q";
    const process_outcome found = run_shell(group.enter() + "vorlen -q", code, {.directory = folder});
    EXPECT_EQ(found.output, "`refused\n5005000000\n9911\n");
}

TEST(little_memory, tables_for_searches_leave_room) {
    const memory_group group(300'000'000);
    if (!group) GTEST_SKIP() << "no control group can be made here";
    const std::string code = "k:reverse til 5000000;d:k!k;do[40;d 7];(d 7;sum sum(k+1;k+2))";
    EXPECT_EQ(run_shell(group.enter() + "vorlen -q", code).output, run_code(code));
}

// They stay until the process ends, so those of an answer that does not fit are not made.
TEST(little_memory, symbols_are_drawn_only_where_all_fit) {
    const memory_group group(200'000'000);
    if (!group) GTEST_SKIP() << "no control group can be made here";
    const std::string code = R"q(s:.Q.w[]`syms
r:@[{x?`8};5000000;`$];(r;100>.Q.w[][`syms]-s)
99900<count distinct 100000?`8
count distinct 5000000?`2
)q";
    EXPECT_EQ(run_shell(group.enter() + "vorlen -q", code).output, "`oom\n1b\n1b\n256\n");
}

// What died is offered to the system, and serves the next value. The system's counts then still have it among the pages that
// can go.
TEST(little_memory, what_was_offered_and_is_in_use_again_is_no_room) {
    const memory_group group(500 << 20);
    if (!group) GTEST_SKIP() << "no control group can be made here";
    const std::string code = R"q(t:til 10000000;s:til 4300000;t:0;system"sleep 0.6";s:0;a:til 10000000
f:{[n;most]r:();while[(most>count r)&not`oom~y:@[til;n;`$];r,:enlist y];most>count r}
(f[4500000;100];f[500000;1000];f[5000;100000])
)q";
    EXPECT_EQ(run_shell(group.enter() + "vorlen -q", code).output, "111b\n");
}

// A refusal is remembered for a moment, but not after something has gone.
TEST(little_memory, what_died_is_room_at_once) {
    const memory_group group(400'000'000);
    if (!group) GTEST_SKIP() << "no control group can be made here";
    const std::string code = R"q(n:6000000;t:([]a:til n;b:til n);i:til n;x:til 2*n
f:{@[{count t x};i;`$]};r:f[];x:0;(r;f[])
)q";
    EXPECT_EQ(run_shell(group.enter() + "vorlen -q -s 3", code).output, "`oom\n6000000\n");
}

// Parsed text takes several times its own memory: a long one is read part by part, unless it has records of many kinds.
TEST(little_memory, json_is_read_where_its_values_fit) {
    const memory_group group(400 << 20);
    if (!group) GTEST_SKIP() << "no control group can be made here";
    const std::string code = R"q(n:4000000;x:"[",(","sv n#("{\"a\":1,\"b\":true}";"{\"a\":2.5,\"b\":false}")),"]"
r:.j.k x;(n;3.5*n div 2;n div 2)~(count r;sum r`a;"j"$sum r`b)
r:0;x[-1+count x]:",";x,:"{\"c\":3}]";@[.j.k;x;`$]
)q";
    EXPECT_EQ(run_shell(group.enter() + "vorlen -q", code).output, "1b\n`wsfull\n");
}
