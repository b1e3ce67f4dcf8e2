// Files that are larger than what the process may take.
#include <gtest/gtest.h>

#include "process.h"
#include "temporary_folder.h"

TEST(little_memory, compressed_columns_are_read_in_passing) {
    const temporary_folder folder;
    run_code("n:12000000;.z.zd:17 2 1;`:k set til[n]mod 100003;`:v set n#1+til 1000", {.directory = folder});
    const std::string found = run_code(R"(k:get`:k;v:get`:v;r:select sum v by k from([]k;v)
-1 .Q.s1(count r;exec sum v from r;sum v);
peak:first l where(l:read0`:/proc/self/status)like"VmHWM:*"
-1 .Q.s1 180000>"J"$peak inter .Q.n;)",
                                       {.directory = folder, .environment = {"TAL_MEMORY_LIMIT=160"}});
    EXPECT_EQ(found, "100003 6006000000 6006000000\n1b\n");
}
