// Statements while the standard containers get no memory.
#include <gtest/gtest.h>

#include <cstdlib>
#include <new>
#include <string>
#include <utility>

#include "ops/rows/equal.h"
#include "qlang/run/evaluation.h"
#include "qlang/session/startup.h"

// Replaces the program's global operator new with one that can refuse a single chosen allocation
// of the calling thread, and runs q statements with the first, second, third and so on refused. A
// sweep ends when a run leaves part of the countdown unused, as it then made fewer allocations
// than that. Each test arms the countdown right before the statement and disarms it right after,
// so that its own strings and messages use none of it up.
static thread_local int64_t until_refused = 0; // 0 refuses none
int64_t containers_refuse(int64_t nth) { return std::exchange(until_refused, nth); }

// With the countdown at 3, two requests pass, the third gets null and the counter rests at 0, so
// later ones pass again. Zero bytes become one because malloc(0) may return null, which would look
// like a refusal.
void* operator new(size_t bytes, const std::nothrow_t&) noexcept {
    return until_refused > 0 && --until_refused == 0 ? nullptr : std::malloc(bytes ? bytes : 1);
}
void* operator new(size_t bytes) {
    void* p = operator new(bytes, std::nothrow);
    return p ? p : throw std::bad_alloc();
}
void operator delete(void* p) noexcept { std::free(p); }
void operator delete(void* p, size_t) noexcept { std::free(p); }

TEST(refused_containers, answers_are_right_or_say_so) {
    ASSERT_TRUE(q_runtime_create(0, nullptr));
    for (const char* text : {".str.i.format(\"{:,} {:>8.2f}\";1234567;1.5)", "value\"{string x}each 1 2\"",
                             "select sum v by s from([]s:`a`b`a;v:1 2 3)", "ssr[\"abcabc\";\"b?\";upper]"}) {
        // Serialised, each answer is one row of bytes, whatever its type, and is compared as a
        // whole.
        const std::string bytes = std::string("-8!") + text;
        const ref right = q_eval_statement(bytes);
        bool enough = false;
        for (int64_t nth = 1; !enough; ++nth) {
            containers_refuse(nth);
            const ref answer = q_eval_statement(bytes);
            // Disarms and gives what was left: if nth is 5 and the statement allocated three
            // times, 2 is left and this was the last round.
            enough = containers_refuse(0) > 0;
            if (answer.failed()) {
                const std::string_view why = q_err_text(answer);
                EXPECT_TRUE(why == "wsfull" || why == "oom") << text << " without allocation " << nth;
            } else {
                EXPECT_TRUE(atom_eq(answer, right)) << text << " without allocation " << nth;
            }
        }
    }
    q_runtime_destroy();
}

TEST(refused_containers, changes_that_fail_change_nothing) {
    ASSERT_TRUE(q_runtime_create(0, nullptr));
    const auto state = [] { return q_eval_statement("-8!(v;s;l;d;t;k)"); };
    for (const char* change : {
             "v,:1 2",
             "s[2]$:acos 10101b",
             "l[0],:\"text\"",
             "d[`a`x]+:7 8",
             ".[`v;();+;(1 2;`a)]",
             "k[`b;`v]:7",
             "k[;enlist`v]*:2",
             "@[`k;::;-':]",
             "t,:t",
             "`t upsert`s`v!(`z;1)",
             "`t insert([]s:`u`w;v:1 2)",
             "`k upsert([]s:`a`z;v:1 2)",
             "`k insert(`zz;1)",
             "update v:2*v from`t where s=`a",
         }) {
        for (int64_t nth = 1;; ++nth) {
            // Made anew each round, as a change that succeeds alters the variables for the next.
            const ref made = q_eval_statement(
                "v:1.5 0n 3;s:`a`b`c;l:(\"a\";1 2);d:`a`b!1 2;t:([]s:`g#`a`b`a;v:1 2 3);k:([s:`a`b]v:1 2)");
            const ref before = state();
            containers_refuse(nth);
            const ref answer = q_eval_statement(change);
            const bool enough = containers_refuse(0) > 0;
            // Only a failure must leave the old state; a change may succeed in spite of the
            // refusal.
            if (answer.failed()) {
                const ref after = state();
                ASSERT_TRUE(atom_eq(after, before)) << change << " without allocation " << nth;
            }
            if (enough) break;
        }
    }
    q_runtime_destroy();
}

// Who traps errors goes on after that one as after any other, also where a function is made ready for its calls within.
TEST(refused_containers, handlers_hear_of_it) {
    ASSERT_TRUE(q_runtime_create(0, nullptr));
    const ref known = q_eval_statement(
        "f:{0+x/[2;1]};fails:{`wsfull~@[f;x;{`$x}]};turns:{i:n:0;while[i<4;n+:fails value\"{$[x~`a;0;1+x]}\";i+:1];n}");
    int64_t heard = 0;
    bool enough = false;
    for (int64_t nth = 1; !enough; ++nth) {
        // The same call with nothing refused must count no trapped errors, or the round before
        // left something broken.
        const ref right = q_eval_statement("turns 0");
        EXPECT_EQ(right->i64, 0) << "after allocation " << nth;
        containers_refuse(nth);
        const ref answer = q_eval_statement("turns 0");
        enough = containers_refuse(0) > 0;
        if (answer.failed()) EXPECT_EQ(q_err_text(answer), "wsfull");
        else heard += answer->i64;
    }
    // At least one refusal must have reached the handler inside, or the loop proved nothing about
    // trapping.
    EXPECT_GT(heard, 0);
    q_runtime_destroy();
}
