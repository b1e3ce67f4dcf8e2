// What the prompt cannot show of DuckDB: a statement that the user ends, and items written with their companions.
#include <gtest/gtest.h>

#include <filesystem>
#include <thread>

#include "process.h"
#include "temporary_folder.h"

#include "qlang/io/duckdb/databases.h"
#include "qlang/io/duckdb/read_columns.h"
#include "qlang/io/duckdb/write_columns.h"
#include "qlang/run/evaluation.h"
#include "qlang/session/startup.h"
#include "runtime/interrupt.h"

namespace {

// Gives each test a fresh runtime. The locals of a test are gone before this destructor runs, so
// once the runtime is destroyed too, the heap must hold nothing; a reference that leaked shows up
// here.
struct duckdb_session : testing::Test {
    duckdb_session() { q_runtime_create(0, nullptr); }
    ~duckdb_session() override {
        q_runtime_destroy();
        EXPECT_EQ(tal_heap_alive(), 0);
    }

    // What a text answers when the user ends it after some time.
    static ref ended_after(int milliseconds, const char* text) {
        // The text is evaluated on the calling thread, while this one plays the user and
        // interrupts after the delay.
        std::thread user([=] {
            std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
            tal_interrupt();
        });
        ref answer = q_eval_text(text);
        // Joined before the interrupt is cleared. A text that finishes early would otherwise leave
        // an interrupt that comes after the clearing and ends the next evaluation.
        user.join();
        tal_interrupt_clear();
        return answer;
    }
};

} // namespace

TEST_F(duckdb_session, a_long_statement_ends_when_the_user_wants_it) {
    // Opens the database beforehand, so that the delay is spent on the statement and not on
    // opening.
    ASSERT_FALSE(q_eval_text(".duckdb.main[]").failed());
    // The join has 10^14 pairs of rows, far too many to finish in 200 milliseconds, so the answer
    // must be the error of the interrupt.
    const ref answer = ended_after(
        200, ".duckdb.exec[.duckdb.main[];\"SELECT sum(a.i*b.i) FROM range(10000000) a(i),range(10000000) b(i)\"]");
    EXPECT_EQ(q_err_text(answer), "stop");
    // The same connection must still take statements afterwards.
    EXPECT_FALSE(q_eval_text(".duckdb.exec[.duckdb.main[];\"SELECT 1 a\"]").failed());
}

TEST_F(duckdb_session, a_write_that_the_user_ends_changes_nothing) {
    ASSERT_FALSE(q_eval_text(".duckdb.set[.duckdb.main[];`t;([]x:1 2 3)]").failed());
    ASSERT_FALSE(q_eval_text("t:([]x:til 5000000;s:5000000#(\"abc\";\"defgh\"))").failed());
    // Whether the interrupt comes before the write is done depends on the machine, so both endings
    // are allowed. The table then has its 3 old rows or the 5000000 new ones, and no number
    // between.
    const bool ended = ended_after(100, ".duckdb.set[.duckdb.main[];`t;t]").failed();
    const ref rows = q_eval_text("count .duckdb.get[.duckdb.main[];`t]");
    ASSERT_FALSE(rows.failed());
    EXPECT_EQ(rows->i64, ended ? 3 : 5000000);
}

TEST(duckdb_option, names_the_file_of_the_main_database) {
    const temporary_folder folder;
    const std::string file = folder + "/main.db";
    // Every call is a process of its own, so what a later one finds must have come from the file.
    // The environment names another file, which the option has to override. The status 7 shows
    // that the program went on to its last statement.
    const auto run = [&](const std::string& sql, const std::string& connection = ".duckdb.main[]") {
        return run_process({VORLEN_PROGRAM, "-q", "-duckdb", file},
                           "show .duckdb.exec[" + connection + ";\"" + sql + "\"]; exit 7\n",
                           {.environment = {"VORLEN_DUCKDB_MAIN=" + file + ".other"}});
    };
    EXPECT_EQ(run("CREATE TABLE kept AS SELECT 42 AS answer").status, 7);
    EXPECT_FALSE(std::filesystem::exists(file + ".wal")); // closed in an orderly way
    EXPECT_NE(run("FROM kept").output.find("| 42 "), std::string::npos);
    // Opens the file by its path instead of through .duckdb.main[], which proves that the table
    // went into this file and not into the one from the environment.
    const std::string again = "hopen(`:vl:duckdb:again;\"" + file + "\")";
    EXPECT_NE(run("FROM kept", again).output.find("| 42 "), std::string::npos);
}

// A column written with masks, and read again: the mask for values keeps nulls of q's, the one for NULL makes some.
TEST(duckdb_types, have_names) {
    // A null leaf means that the name must be refused, as for a list of nothing or a name in
    // capitals. The depth counts the lists around the leaf: list(list(enum)) has 2, and its leaf
    // is called symbol.
    const struct {
        const char *name, *leaf;
        int depth;
    } cases[] = {
        {"int64", "int64", 0}, {"list(list(enum))", "symbol", 2}, {"list()", nullptr, 0}, {"LIST(int64)", nullptr, 0}};
    for (const auto& c : cases) {
        qd_map map;
        ASSERT_EQ(q_duckdb_codec_parse_logical(c.name, &map), c.leaf != nullptr) << c.name;
        if (!c.leaf) continue;
        EXPECT_EQ(map.leaf->name, c.leaf);
        EXPECT_EQ(map.depth, c.depth);
    }
}

TEST_F(duckdb_session, companions_say_what_is_null) {
    const ref main = q_eval_text(".duckdb.main[]");
    ASSERT_FALSE(main.failed());
    const duck factory = qd_resolve(main)->factory;
    // The mask in values marks nulls that are to stay values, the one in nulls marks rows to be
    // written as NULL, and :: is no mask. In the first case 001b keeps the last 0N as a value,
    // while the first becomes NULL; both read back as 0N, and the companion tells them apart. In
    // the third, masks lie inside the lists: row 0 keeps its 0N, row 1 has a NULL item, and row 2
    // is NULL as a whole, so it reads back as an empty list with an empty mask.
    const struct {
        const char *column, *values, *nulls, *expected;
    } cases[] = {
        {"0N 1 0N", "001b", "::", "(0N 1 0N;::;001b)"},
        {"(\"a\";\"b\";\"c\")", "::", "010b", "((enlist\"a\";\"\";enlist\"c\");010b;::)"},
        {"(1 0N;0N 2;enlist 3)", "(01b;00b;enlist 0b)", "001b", "((1 0N;0N 2;`long$());001b;(01b;00b;`boolean$()))"},
    };
    for (const auto& c : cases) {
        const ref column = q_eval_text(c.column), values = q_eval_text(c.values), nulls = q_eval_text(c.nulls);
        qd_map map;
        duck_type type;
        duck_chunk chunk;
        duck vector = nullptr;
        // The column itself decides the map, the map the logical type, and the type the chunk of
        // one column. These calls return something true on failure, hence ASSERT_FALSE.
        ASSERT_FALSE(qd_map_write(column, 0, &map)) << c.column;
        ASSERT_FALSE(qd_make_logical(factory, map, &type));
        const duck types = type;
        ASSERT_FALSE(duck_call(duckdb.data_chunk_create, factory, &types, uint64_t(1), chunk.out()));
        // The vector belongs to the chunk, which therefore has to stay alive until the reader is
        // done.
        ASSERT_FALSE(duck_call(duckdb.data_chunk_get_vector, chunk, uint64_t(0), &vector));
        // The masks are borrowed pointers into values and nulls, which live until the end of the
        // round.
        const qd_masks masks = {tal_is_null(values) ? nullptr : values.get(),
                                tal_is_null(nulls) ? nullptr : nulls.get()};
        ASSERT_FALSE(qd_write_data(vector, column, map, 0, 0, column->len, masks)) << c.column;
        ASSERT_FALSE(duck_call(duckdb.vector_set_size, vector, uint64_t(column->len)));

        qd_map back;
        qd_column read;
        // The map for reading is made from the logical type and not taken from the write, so the
        // type must carry enough to find the way back.
        ASSERT_FALSE(qd_map_read_logical(type, &back));
        qd_reader reader(back);
        ASSERT_FALSE(reader.read(vector, column->len));
        ASSERT_FALSE(reader.finish(&read));
        // Puts the answer in the order of the expected texts: values, the mask of NULLs, the mask
        // of nulls that are values. A companion that the reader did not make becomes ::.
        const ref all = tal_list_of(std::move(read.values),
                                    read.companions[QD_ISNULL] ? std::move(read.companions[QD_ISNULL]) : tal_null(),
                                    read.companions[QD_NOTNULL] ? std::move(read.companions[QD_NOTNULL]) : tal_null());
        const ref expected = q_eval_text(c.expected);
        tal_t* both[] = {expected, all};
        const ref same = q_apply_word("~", both, 2);
        // The answer must be a boolean atom, which has a negative type, and true; a result of
        // another type does not pass.
        EXPECT_TRUE(same->type == -TAL_B8 && same->u8) << c.column;
    }
}
