// What of talric no transcript can show: restricted clients, interrupts.
#include <algorithm>
#include <filesystem>
#include <fstream>

#include <gtest/gtest.h>

#include "interpreter/engine.h"
#include "interpreter/function.h"
#include "lang/environment.h"
#include "lang/evaluate.h"
#include "lang/format.h"
#include "lang/reader.h"
#include "ops/index/vector_index.h"
#include "ops/rows/parts.h"
#include "qlang/io/wire/value_bytes.h"
#include "runtime/interrupt.h"
#include "vec/dict.h"
#include "vec/sym.h"

namespace {

struct talric : testing::Test {
    void SetUp() override { ASSERT_EQ(tal_runtime_create(), TAL_OK); }
    void TearDown() override { tal_runtime_destroy(); }

    static std::string eval(const char* text) {
        const ref answer = tal_eval_str(text);
        if (!answer.failed()) return format_value(answer, fmt_mode::display);
        return std::string(tal_err_code(answer)) + ": " + tal_error_msg(answer);
    }
};

TEST_F(talric, restricted_clients_change_nothing_on_any_path) {
    ASSERT_EQ(eval("(do (set v [1 2]) (set f (fn [] (set v 3))) (set g (fn [w x] (w x))) 0)"), "0");
    tal_eval_set_restricted(true);
    for (const char* text : {"(set v 3)",
                             "(let v 3)",
                             "(f)",
                             "(map (fn [x] (f)) [1])",
                             "(pmap (fn [x] (f)) [1 2])",
                             "(read \"x\")",
                             "(map read [\"x\"])",
                             "(pmap read [\"x\" \"y\"])",
                             "(g read \"x\")",
                             "(apply write [\"x\" \"y\"])",
                             "(load \"x\")",
                             "(.sys.exec \"true\")",
                             "(alter 'v concat 1)",
                             "(del v)",
                             "(set v.w 1)",
                             "(.fs.list \".\")",
                             "(eval (parse \"(set v 3)\"))",
                             "(eval (list set 'v 3))",
                             "(do (let s set) (s v 3))",
                             "(try (f) (fn [e] (f)))",
                             "(fold write \"x\" [\"y\"])",
                             "(modify (table [a] (list [1])) 'a neg)"})
        EXPECT_EQ(eval(text), "access: restricted") << text;
    EXPECT_EQ(eval("(do (let w 3) (+ w (count v)))"), "5");
    tal_eval_set_restricted(false);
    EXPECT_EQ(eval("v"), "[1 2]");
}

TEST_F(talric, every_word_answers_to_its_name) {
    for (const char* name : {"+", "sum", "window-join", ".idx.zone", "strlen", ".time.timer.set"}) {
        tal_t* fn = tal_lang_builtin(name);
        ASSERT_TRUE(fn) << name;
        EXPECT_STREQ(tal_fn_name(fn), name);
    }
    EXPECT_EQ(tal_lang_builtin("no such builtin"), nullptr);
}

TEST_F(talric, an_interrupt_ends_what_runs_and_can_be_caught) {
    tal_interrupt();
    EXPECT_EQ(eval("((fn [] 1))"), "limit: interrupted");
    tal_interrupt_clear();
    EXPECT_EQ(eval("((fn [] 1))"), "1");
}

TEST_F(talric, a_raised_value_dies_with_its_error) {
    EXPECT_EQ(eval("(raise 42)"), "domain: ");
    EXPECT_EQ(eval("(try (nothing) (fn [e] (at e 'name)))"), "name");
}

// A process without q's words can be asked to send a function, and be sent one.
TEST_F(talric, functions_do_not_travel) {
    EXPECT_TRUE(q_wire_serialize(tal_lang_builtin("+"), Q_WIRE_SYNC).failed());
    const std::string text = "{[x] (`vl 2:(`.h.hu;1))[x]}";
    std::string bytes = {100, 0, 10, 0, char(text.size()), 0, 0, 0}; // a function's text, as it comes over the wire
    bytes += text;
    EXPECT_TRUE(q_wire_read_obj({reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()}).value.failed());
}

TEST_F(talric, nesting_has_a_limit_everywhere) {
    const std::string deep(100'000, '('), vectors(100'000, '['), texts(100'000, '\'');
    for (const std::string& text : {deep, vectors, texts}) EXPECT_TRUE(tal_parse(text).failed());
    std::string sum = "1";
    for (int i = 0; i < 400; ++i) sum = "(+ 1 " + sum + ")";
    EXPECT_EQ(eval(sum.c_str()), "401");
    for (int i = 0; i < 400; ++i) sum = "(+ 1 " + sum + ")";
    EXPECT_EQ(eval(sum.c_str()), "limit: eval depth exceeded");
}

TEST_F(talric, nearest_rows_through_an_index) {
    std::vector<float> vectors;
    for (int i = 0; i < 5000; ++i) vectors.insert(vectors.end(), {float(i), float(i % 7)});
    {
        const ref handle = vector_index_handle(vector_index::build(vectors.data(), 5000, 2, vector_metric::l2));
        ASSERT_FALSE(tal_env_set(tal_sym_intern("h"), handle));
    }
    ASSERT_EQ(eval("(do (set t (table [id] (list (til 5000)))) 0)"), "0");
    EXPECT_EQ(eval("(at (select {from: t nearest: (ann h [70 0]) take: 1}) '_dist)"), "[0.0]");
    EXPECT_EQ(eval("(at (select {from: t nearest: (ann h [70 0] 9) take: 2 where: (> id 4000) id: id}) 'id)"),
              "[4001 4002]");
    EXPECT_EQ(eval("(select {from: t nearest: (ann h [1 2 3])})"),
              "length: nearest (ann): query dim does not match index dim");
    EXPECT_EQ(eval("(do (del h) 0)"), "0");
}

// Days 1, 2 and 3 with 2, 0 and 3 rows. The parts of a symbol column keep their ids in different widths.
ref table_in_parts() {
    const auto longs = [](std::vector<int64_t> x) { return tal_vec_from_raw(TAL_I64, x.data(), int64_t(x.size())); };
    const auto symbols = [](uint8_t width, std::vector<const char*> x) {
        ref out = tal_sym_vec_new(width, int64_t(x.size()));
        for (const char* text : x) {
            const int64_t id = tal_sym_intern(text);
            out = tal_vec_append(std::move(out), &id);
        }
        return out;
    };
    ref size = tal_list_of(longs({10, 20}), ref(), longs({30, INT64_MIN, 50}));
    size->type = TAL_PARTED + TAL_I64;
    ref sym =
        tal_list_of(symbols(TAL_SYM_W32, {"a", "b"}), symbols(TAL_SYM_W32, {}), symbols(TAL_SYM_W64, {"b", "a", "b"}));
    sym->type = TAL_PARTED + TAL_SYM;
    ref day = tal_list_of(longs({1, 2, 3}), longs({2, 0, 3}));
    day->type = TAL_MAPCOMMON;
    ref out = tal_table_new(3);
    out = tal_table_add_col(std::move(out), tal_sym_intern("day"), day);
    out = tal_table_add_col(std::move(out), tal_sym_intern("sym"), sym);
    return tal_table_add_col(std::move(out), tal_sym_intern("size"), size);
}

TEST_F(talric, tables_in_parts_answer_like_one) {
    ref parted = table_in_parts();
    ASSERT_FALSE(tal_env_set(tal_sym_intern("p"), parted));
    ASSERT_EQ(eval("(do (set t (table [day sym size] (list [1 1 3 3 3] ['a 'b 'b 'a 'b] [10 20 30 0Nl 50]))) 0)"), "0");
    for (const std::string query :
         {"(select {from: X})",
          "(select {from: X s: (sum size) a: (avg size) d: (dev size) n: (count size)})",
          "(select {from: X by: sym s: (sum size) f: (first size) l: (last size)})",
          "(select {from: X by: day s: (max size)})",
          "(select {from: X where: (== day 3) size: size})",
          "(select {from: X where: (and (in day [2 3]) (> size 40))})",
          "(select {from: X where: (== day 2)})",
          "(select {from: X where: (== day (max day)) s: sym})",
          "(select {from: X where: (> i 3) s: sym n: i})",
          "(select {from: X where: (== day 1) n: 7})",
          "(select {from: X x: (* size 2) desc: size take: 3})",
          "(select {from: X where: (== day 9) by: sym})",
          "(select {from: X by: (div i 2) where: (== day 3) s: (sum size)})",
          "(count (select {from: X where: (> day 1)}))",
          "(select {from: X desc: size take: 2})",
          "(pivot X [day] 'sym 'size sum)",
          "(window {from: X part: sym order: day frame: 'running funcs: {s: (sum size)}})",
          "X",
          "(at X 'day)",
          "(at X 1)",
          "(xdesc X ['sym 'size])",
          "(concat X X)",
          "(value X)",
          "(de (ser X))",
          "(update {from: X size: (* 2 size) where: (== day 3)})",
          "(insert X (list 4 'c 7))",
          "(do (set n 0) (select {from: X take: (do (set n (+ n 1)) 2)}) n)",
          "(insert (select {from: X}) X)",
          "(left-join X (table [sym w] (list ['a] [7])) ['sym])",
          "(anti-join (table [sym] (list ['a 'c])) X ['sym])",
          "(window-join [sym day] (list [0] [2]) (table [sym day] (list ['b] [1])) X {n: (sum size)})"}) {
        std::string parts = query, plain = query;
        std::ranges::replace(parts, 'X', 'p');
        std::ranges::replace(plain, 'X', 't');
        EXPECT_EQ(eval(parts.c_str()), eval(plain.c_str())) << query;
    }
    ref other = tal_list_of(tal_vec_new(TAL_I64, 0));
    other->type = TAL_PARTED + TAL_I64;
    parted = tal_table_add_col(std::move(parted), tal_sym_intern("x"), other);
    ASSERT_FALSE(tal_env_set(tal_sym_intern("p"), parted));
    EXPECT_EQ(eval("(select {from: p})"), "schema: columns have different parts");
}

// Rows are read where they lie, also those of a block that goes on from one part into the next.
TEST_F(talric, parts_are_read_where_they_lie) {
    const int64_t rows[] = {200'000, 0, 99'999, 300'001};
    ref size = tal_list_new(4), key = tal_list_new(4);
    int64_t next = 0;
    for (const int64_t n : rows) {
        ref x = tal_vec_of_len(TAL_I64, n), k = tal_vec_of_len(TAL_I32, n);
        for (int64_t i = 0; i < n; ++i, ++next)
            tal_data<int64_t>(x)[i] = next % 11 ? next % 1009 : INT64_MIN,
            tal_data<int32_t>(k)[i] = int32_t(next / 1000 % 7);
        tal_vec_mark_nulls(x);
        size = tal_list_push(std::move(size), std::move(x));
        key = tal_list_push(std::move(key), std::move(k));
    }
    size->type = TAL_PARTED + TAL_I64;
    key->type = TAL_PARTED + TAL_I32;
    ref day = tal_list_of(tal_vec_from_raw(TAL_I64, rows, 4), tal_vec_from_raw(TAL_I64, rows, 4));
    day->type = TAL_MAPCOMMON;
    ref parted = tal_table_add_col(tal_table_new(3), tal_sym_intern("size"), size);
    parted = tal_table_add_col(std::move(parted), tal_sym_intern("k"), key);
    parted = tal_table_add_col(std::move(parted), tal_sym_intern("day"), day);
    ASSERT_FALSE(tal_env_set(tal_sym_intern("p"), parted));
    const ref plain = without_parts(parted);
    ASSERT_FALSE(tal_env_set(tal_sym_intern("t"), plain));
    for (const std::string query :
         {"(select {from: X by: k s: (sum size) a: (avg size) d: (dev size) n: (count size) f: (first size)})",
          "(select {from: X by: [day k] s: (max (* size 2)) where: (and (> size 500) (> day 100000)) desc: s take: 5})",
          "(select {from: X by: k w: (/ (sum (* size k)) (sum k))})", "(select {from: X a: (avg size) l: (last size)})",
          "(select {from: X where: (< size -9) a: (avg size)})",
          "(select {from: X by: k s: (sum (- size (avg size)))})", "(pivot X [k] 'day 'size avg)",
          "(pivot X [] 'k 'k sum)", "(pivot X [k] 'day 'size med)"}) {
        std::string parts = query, whole = query;
        std::ranges::replace(parts, 'X', 'p');
        std::ranges::replace(whole, 'X', 't');
        EXPECT_EQ(eval(parts.c_str()), eval(whole.c_str())) << query;
    }
}

} // namespace
