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
