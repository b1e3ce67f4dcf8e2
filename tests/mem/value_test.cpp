/*
 * Checks the names of types, the codes and texts of errors, and the null atoms, including types
 * and codes that don't exist.
 */
#include "mem/value.h"

#include <gtest/gtest.h>

#include "vec/vec.h"

namespace {

TEST(value, names_of_types) {
    // The sign tells an atom from a vector: -11 is "sym", 11 is "SYM". -128 has no positive
    // counterpart in int8_t and must still give "?".
    struct {
        int8_t type;
        const char* name;
    } cases[] = {{-11, "sym"}, {11, "SYM"}, {-98, "TABLE"}, {0, "LIST"}, {21, "STR"},
                 {-21, "str"}, {20, "?"},   {3, "?"},       {127, "?"},  {-128, "?"}};
    for (auto [type, name] : cases) EXPECT_STREQ(tal_type_name(type), name) << int(type);
}

TEST(value, errors_keep_their_own_text) {
    std::string text(1000, 'x');
    ref first = tal_error("reservation", "%s", text.c_str()), second = tal_error("corrupt", "second"),
        bare = tal_error("oom", nullptr);
    // A code keeps its first eight characters.
    EXPECT_STREQ(tal_err_code(first), "reservat");
    EXPECT_EQ(tal_error_msg(first), text);
    // A code that matches no known one counts as a domain error.
    EXPECT_EQ(tal_err_from_obj(first), TAL_ERR_DOMAIN);
    EXPECT_EQ(tal_err_from_obj(second), TAL_ERR_CORRUPT);
    EXPECT_STREQ(tal_error_msg(second), "second");
    EXPECT_STREQ(tal_error_msg(bare), "");
    EXPECT_EQ(tal_err_from_obj(bare), TAL_ERR_OOM);
    EXPECT_STREQ(tal_err_code_str(TAL_ERR_VERSION), "version");
    EXPECT_STREQ(tal_err_code_str(tal_err_t(17)), "error");
}

TEST(value, typed_nulls_are_null) {
    for (int8_t type = -TAL_STR; type < 0; ++type) {
        ref null = tal_typed_null(type);
        // Numbers without a type of their own are passed over.
        if (null.failed()) continue;
        EXPECT_EQ(null->type, type);
        // These four have no value set aside for null, so their typed null reads as an ordinary
        // atom.
        bool has_null = type != -TAL_B8 && type != -TAL_U8 && type != -TAL_SYM && type != -TAL_STR;
        EXPECT_EQ(tal_atom_is_null(null), has_null) << tal_type_name(type);
    }
    // Positive types are vectors, which have no null atom.
    ref refused = tal_typed_null(7);
    EXPECT_EQ(tal_err_from_obj(refused), TAL_ERR_TYPE);
}

} // namespace
