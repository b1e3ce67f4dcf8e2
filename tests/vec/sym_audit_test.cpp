#include "vec/sym_audit.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "process.h" // the test is one
#include "vec/sym.h"

namespace {

TEST(sym_audit, ends_the_process_at_an_item_that_is_no_symbol) {
    ASSERT_EQ(tal_sym_init(), TAL_OK);
    testing::FLAGS_gtest_death_test_style = "threadsafe"; // a process of its own, which reads the environment
    setenv("TAL_SYM_AUDIT", "", 1);
    const auto audit = [] {
        const int64_t ids[] = {0, 1 << 30};
        const ref symbols = tal_vec_from_raw(TAL_SYM, ids, 2);
        audit_symbols(symbols, 0, 1);
        audit_symbols(symbols);
    };
    EXPECT_DEATH(audit(), "TAL_SYM_AUDIT violation: .* len=2 row=1 pos=1073741824");
    unsetenv("TAL_SYM_AUDIT");
}

} // namespace
