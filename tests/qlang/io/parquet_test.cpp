// Parquet files as a reader sees them that is not DuckDB's.
#include <filesystem>
#include <gtest/gtest.h>

#include "patience.h"
#include "process.h"
#include "temporary_folder.h"
#include "terminal.h"

// Checks Parquet files from outside the process that wrote them: a Node script prints the column
// types and rows, and after an interrupted write a fresh process counts the rows. The first test
// writes in one go and compares text. The other two type into a terminal session, wait until the
// write shows on disk, send SIGINT and then look at what is left.
TEST(parquet, files_hold_for_others_what_they_hold_for_q) {
    const folder_to_work_in folder;
    const std::string code = R"(
t:([]s:`a`b;j:1 0N;f:1234567.89 0n;u:12:30 0N;t:10:00:00.5 23:59:59.999;p:2024.01.15D10:30:00.5 0N)
t:update d:2024.01.15 0N,z:2024.01.15T10:30:00.123 0N,x:("a;\"b";""),b:10b,l:(1 2;enlist 3)from t
`:own.parquet set t;
`:day.parquet set 0#t;
.duckdb.exec[.duckdb.main[];"COPY (SELECT 12.34::DECIMAL(10,2) px, 'x' s) TO 'theirs.parquet'"];
`:theirs.parquet upsert([]s:`y`z;px:-500 0n);
exit 7
)";
    // Status 7 comes from the last line of the script, so it shows that the script got that far.
    ASSERT_EQ(run_process({VORLEN_PROGRAM, "-q"}, ".vl.load`parquet;" + code).status, 7);
    const auto seen = [](const char* file) {
        return run_process({"node", REPOSITORY "/tests/parquet_rows.mjs", file}).output;
    };
    const std::string columns = R"(s BYTE_ARRAY UTF8
j INT64 INT_64
f DOUBLE
u INT64 TIME_MICROS TIME
t INT64 TIME_MICROS TIME
p INT64 TIMESTAMP
d INT32 DATE
z INT64 TIMESTAMP_MICROS TIMESTAMP
x BYTE_ARRAY UTF8
b BOOLEAN
)";
    // Times are microseconds since midnight: 12:30 is 45,000 seconds, hence 45000000000. Nulls
    // come back as null, but the empty string stays an empty string.
    EXPECT_EQ(seen("own.parquet"), columns + R"(l LIST
list
element INT64 INT_64
["a",1,1234567.89,45000000000,36000500000,"2024-01-15T10:30:00.500Z","2024-01-15T00:00:00.000Z","2024-01-15T10:30:00.123Z","a;\"b",true,[1,2]]
["b",null,null,null,86399999000,null,null,null,"",false,[3]]
)");
    // An empty table has the same ten column types; what follows for l is not compared.
    EXPECT_EQ(seen("day.parquet").substr(0, columns.size()), columns);
    // The upserted table has its columns in the other order and px as floats; the file keeps its
    // own order and its DECIMAL type.
    EXPECT_EQ(seen("theirs.parquet"), R"(px INT64 DECIMAL DECIMAL
s BYTE_ARRAY UTF8
[12.34,"x"]
[-500,"y"]
[null,"z"]
)");
}

TEST(parquet, files_are_old_or_new_after_ctrl_c) {
    const folder_to_work_in folder;
    for (const std::string write :
         {"`:t.parquet set ", "`:t.parquet upsert ", ".parquet.write[`:t.parquet;;(enlist`compression)!enlist`zstd]"}) {
        run_process({VORLEN_PROGRAM, "-q"}, "`:t.parquet set([]a:til 3;b:3#0f)\n");
        terminal_session user({VORLEN_PROGRAM});
        user.until("q)");
        user.type(write + "([]a:til 5000000;b:5000000?1f)\r");
        const char* const begun = ".t.parquet.tmp";
        // A fast write may have renamed its temporary file before anyone looks, so a t.parquet
        // that has outgrown its three rows counts as begun too.
        becomes([&] { return std::filesystem::exists(begun) || std::filesystem::file_size("t.parquet") > 10'000; });
        user.send(SIGINT);
        user.type("\"at \",\"end\"\r");
        // The echo of the typed line has quotes and a comma between the two words, so "at end" can
        // come from the evaluated result alone.
        EXPECT_NE(user.until("at end").find("at end"), std::string::npos);
        const std::string rows = run_process({VORLEN_PROGRAM, "-q"}, "count get`:t.parquet\n").output;
        // Three rows are the old file; 5000000 is a finished set or write, 5000003 a finished
        // upsert.
        EXPECT_TRUE(rows == "3\n" || rows.starts_with("500000")) << write << rows;
        EXPECT_FALSE(std::filesystem::exists(begun));
    }
}

TEST(parquet, several_files_are_whole_or_gone_after_ctrl_c) {
    const folder_to_work_in folder;
    for (const std::string option :
         {"per_thread_output)!enlist 1b", "file_size_bytes)!enlist 9000000", "partition_by)!enlist`k"}) {
        const std::string rows = "([]k:5000000#til 3;b:5000000?1f)", files = "several";
        terminal_session user({VORLEN_PROGRAM});
        user.until("q)");
        user.type(".parquet.write[`:" + files + ";" + rows + ";(enlist`" + option + "]\r");
        becomes([&] { return std::filesystem::exists(files); });
        user.send(SIGINT);
        user.type("\"at \",\"end\"\r");
        EXPECT_NE(user.until("at end").find("at end"), std::string::npos) << option;
        int left = 0;
        if (std::filesystem::exists(files))
            for (const auto& at : std::filesystem::recursive_directory_iterator(files)) left += at.is_regular_file();
        const std::string count = "count .parquet.read[`:several/**/*.parquet;();()]\n";
        // No file at all is fine, but if one is left, the files together must hold all 5000000
        // rows.
        if (left) {
            EXPECT_EQ(run_process({VORLEN_PROGRAM, "-q"}, count).output, "5000000\n") << option;
        }
        // A folder left from this round would end the next round's wait before its write has
        // begun.
        std::filesystem::remove_all(files);
    }
}
