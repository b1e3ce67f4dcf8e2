// Queries that the engine answers by itself, against the same queries run phrase by phrase: the results
// must agree in every bit.
#include <gtest/gtest.h>

#include <cstring>
#include <random>

#include "ops/rows/texts.h"
#include "qlang/query/scope.h"
#include "qlang/run/evaluation.h"
#include "qlang/session/startup.h"
#include "qlang/show/value_text.h"
#include "runtime/pool.h"

namespace {

// Walks two values side by side and calls itself for the parts of dictionaries, tables and lists.
// Attributes are not looked at. Two null pointers are equal by the first line, and one null
// pointer makes the values differ.
bool same_bits(const tal_t* a, const tal_t* b) {
    if (a == b) return true;
    // This comes before the types are compared, because the same texts may be a TAL_STR on one
    // side and a list on the other.
    if (a && b &&
        (a->type == TAL_STR || b->type == TAL_STR)) { // which may be kept as lists, or elsewhere in their pool
        const texts all(a), others(b);
        // The sizes are compared in the loop's condition, so columns of different length are never
        // indexed past the shorter one.
        for (int64_t i = 0; i < all.size() && all.size() == others.size(); ++i) {
            if (all[i] != others[i]) return false;
        }
        return all && all.size() == others.size();
    }
    if (!a || !b || a->type != b->type) return false;
    // Floats are compared through their bits here: a 0n matches a 0n of the same bits, while 0 and
    // -0 differ.
    if (tal_is_atom(a)) return a->i64 == b->i64;
    // Failing is an answer too: both ways must fail with the same message.
    if (a->type == TAL_ERROR) return q_err_text(a) == q_err_text(b);
    if (a->type == TAL_DICT) {
        return same_bits(tal_dict_keys(a), tal_dict_keys(b)) && same_bits(tal_dict_vals(a), tal_dict_vals(b));
    }
    if (a->type == TAL_TABLE) {
        // Columns must agree in number, name and order, and then in their contents.
        if (tal_table_ncols(a) != tal_table_ncols(b)) return false;
        for (int64_t i = 0; i < tal_table_ncols(a); ++i) {
            if (tal_table_col_name(a, i) != tal_table_col_name(b, i)) return false;
            if (!same_bits(tal_table_get_col_idx(a, i), tal_table_get_col_idx(b, i))) return false;
        }
        return true;
    }
    // The loops below index both sides up to the length of a, so the lengths must be known to be
    // equal first.
    if (a->len != b->len) return false;
    if (a->type == TAL_LIST) {
        for (int64_t i = 0; i < a->len; ++i) {
            if (!same_bits(tal_items(a)[i], tal_items(b)[i])) return false;
        }
        return true;
    }
    if (a->type == TAL_SYM) {
        // Symbols are compared by what tal_sym_at gives for each place and do not reach the
        // comparison of raw bytes below.
        for (int64_t i = 0; i < a->len; ++i) {
            if (tal_sym_at(a, i) != tal_sym_at(b, i)) return false;
        }
        return true;
    }
    for (int64_t i = 0; i < a->len; ++i) { // a null is seen only where the vector is marked
        if (tal_vec_is_null(a, i) != tal_vec_is_null(b, i)) return false;
    }
    // Raw bytes tell apart what = would call equal, such as 0 and -0 or two sums whose last bits
    // differ by the order of adding.
    return memcmp(tal_raw_data(a), tal_raw_data(b), a->len * tal_width(a)) == 0;
}

std::string shown(tal_t* value) {
    ref text = q_fmt_display_charv(value, text_look::screen);
    return std::string(chars_of(text));
}

// Runs the query by the engine and then phrase by phrase, switched by the global q_query_plain.
// The flag goes back to false before anything else is evaluated, since the tables of later tests
// are made with it off.
void compare(const std::string& query, int rows) {
    q_query_plain = false;
    ref engine = q_eval_text(query);
    q_query_plain = true;
    ref plain = q_eval_text(query);
    q_query_plain = false;
    // The two values are printed only for small tables; for long ones the number of rows and the
    // query have to do.
    EXPECT_TRUE(same_bits(engine, plain)) << rows << " rows: " << query << '\n'
                                          << (rows < 100 ? shown(engine) + shown(plain) : "");
}

// Phrases of any shape over columns of every type; many have no meaning, which both ways must tell alike.
class phrase_maker {
public:
    // Makes a phrase that gives booleans. The depth bounds the nesting: the forms that hold
    // further flags are cases 5 to 7, and at depth 0 the draw stops at 4. Case 4 falls to the
    // default, a comparison of two numbers.
    std::string flags(int depth) {
        static const char* const compares[] = {"=", "<>", "<", ">", "<=", ">="};
        switch (random() % (depth ? 8 : 5)) {
        case 0: return "(" + number(depth) + ")within " + one_of({"2 30", "0N 4", "0.2 5.5"});
        case 1: return column() + one_of({" in 1 2 3", " in `a`c", " in enlist 0N", " in 0 1 2 3 4 5 6 7 8 9 70h"});
        case 2: return one_of({"g", "en", "`b"}) + compares[random() % 6] + one_of({"`a", "`b", "`zz", "g", "en", "`"});
        case 3: return one_of({"g like\"[ab]*\"", "en like\"?\"", "null " + column(), "d.year=2000", "p.hh>3"});
        case 5: return "not " + flags(depth - 1);
        case 6: return "(" + flags(depth - 1) + ")&" + flags(depth - 1);
        case 7: return "(" + flags(depth - 1) + ")|" + flags(depth - 1);
        default: return "(" + number(depth) + ")" + compares[random() % 6] + number(depth);
        }
    }
    // Makes a phrase that gives numbers, or whatever the chosen columns hold. At depth 0, and
    // otherwise one time in four, it ends in a leaf: a column twice as often as a constant. Each
    // other form goes on with a smaller depth, so the phrase stays finite.
    std::string number(int depth) {
        if (depth == 0 || random() % 4 == 0) return random() % 3 ? column() : constant();
        switch (random() % 4) {
        case 0:
            return one_of({"neg ", "abs ", "floor ", "sqrt ", "signum ", "not ", "`int$", "`float$", "\"j\"$"}) +
                   number(depth - 1);
        // Booleans are multiplied as 0 and 1, which brings conditions into arithmetic.
        case 1: return "(" + flags(depth - 1) + ")*" + number(depth - 1);
        default:
            // Only the left side needs parentheses, since q takes everything to the right of an
            // operator as its right argument. Two of the four draws end here, so operators of two
            // arguments are the commonest form.
            return "(" + number(depth - 1) + ")" +
                   one_of({"+", "-", "*", "%", "&", "|", "^", " div ", " mod ", " xbar "}) + number(depth - 1);
        }
    }
    // The whole list is built before one entry is picked, so a column() written inside it uses up
    // a draw even when another entry wins.
    std::string one_of(std::initializer_list<std::string> all) { return all.begin()[random() % all.size()]; }

private:
    // en and ek are not made with the table but added by compare_phrases; i is q's own row number.
    std::string column() { return one_of({"b", "h", "k", "j", "o", "f", "e", "fn", "d", "p", "m", "c", "i", "ek"}); }
    // Nulls, zeros and many types meet here, and 4000000000 is too large for a 32-bit int.
    std::string constant() {
        return one_of({"2", "0", "-3", "0N", "0.5", "0n", "7h", "3i", "1b", "\"b\"", "2000.01.02", "0D00:00:05",
                       "00:07", "4000000000", "2000.01.01D00:01", "0x05", "1e"});
    }
    // The seed is fixed and compare_phrases makes a new maker each time, so every number of rows
    // starts from the same sequence of draws.
    std::mt19937 random{7};
};

void compare_phrases(int rows) {
    // dom holds `a twice, at 0 and at 2. So en=`a must be true for both indices, and comparing
    // indices alone would miss half of the matches. The update works on the global t itself.
    const ref made = q_eval_text("dom:`a`b`a`d;update en:`dom!(count i)#0 1 2 3 2,ek:`int$k from`t");
    ASSERT_FALSE(made.failed()) << q_err_text(made);
    phrase_maker make;
    // Six shapes of query take turns, a hundred of each: rows under one condition, rows under
    // three, columns, one total, totals by group, and an update.
    for (int i = 0; i < 600; ++i) {
        switch (i % 6) {
        case 0: compare("exec i from t where " + make.flags(2), rows); break;
        case 1:
            compare("exec i from t where " + make.flags(1) + "," + make.flags(1) + "," + make.flags(0), rows);
            break;
        case 2:
            compare("exec a:" + make.number(2) + ",b:" + make.flags(2) + " from t where " + make.flags(0), rows);
            break;
        case 3:
            compare("exec " + make.one_of({"sum ", "avg ", "min ", "max ", "count ", "last ", "dev "}) +
                        make.number(2) + " from t where " + make.flags(1),
                    rows);
            break;
        case 4:
            compare("select sum " + make.number(2) + ",max " + make.number(1) + " by g from t where " + make.flags(1),
                    rows);
            break;
        default: compare("update x:" + make.number(2) + " from t where " + make.flags(1), rows);
        }
    }
}

void make_tables(int rows) {
    // Half of the columns hold nulls; the values are few enough to meet in groups.
    std::string n = std::to_string(rows);
    // x runs through 0 to 10006 in a scattered order, without repeating in the first 10007 rows.
    // Tenths in f are inexact, so adding them in another order can show in the last bits. o lies
    // within 8 of the largest int, so o+h can pass it. k and fn hold nulls, and u is t with
    // attributes on h and g and a sorted n.
    ref made = q_eval_text(
        "x:(7919*til " + n +
        ")mod 10007;"
        "t:([]b:0=x mod 3;h:`short$x mod 11;k:(0N 1 2 3 4)x mod 5;j:x*1000000007;o:2147483647-`int$x mod 9;g:`a`b`c`d "
        "x mod 4;"
        "f:0.1*x;e:`real$x%7;fn:(0n 0.1 0.2 0.3 1e300)(x div 5)mod 5;d:2000.01.01+x mod 3;p:2000.01.01D+x*1000000000;"
        "m:`minute$x mod 60;c:\"abc\"x mod 3;s:(x mod 2),'x mod 3);u:update`g#h,`g#g,n:`s#til count t from t");
    ASSERT_FALSE(made.failed()) << q_err_text(made);
}

// What is worked out once for each kind of rows, of columns of few values.
void compare_kinds(int rows) {
    // words has three texts while k is null or 1 to 4, so words k also reaches outside the list.
    // shortened gives an empty symbol for one text and the text as a symbol for the rest. gg mixes
    // short names with a long one.
    const ref made =
        q_eval_text("dom:`a`b`a`d;shortened:{$[x~\"a\";`;`$x]};words:(\"ab\";\"\";\"c\");"
                    "update en:`dom!(count i)#0 1 2 3 2,gg:`aab`b`ab`long_enough_to_lie_elsewhere i mod 4 from`t");
    ASSERT_FALSE(made.failed()) << q_err_text(made);
    for (const std::string phrase : {"upper gg",
                                     "string en",
                                     "`$2#'string gg",
                                     "`$(string gg),'string h",
                                     "string k",
                                     "string`month$d",
                                     "-5$string h",
                                     "ssr[;\"a\";\"-\"]each string gg",
                                     "shortened each string gg",
                                     "{reverse string x}each gg",
                                     "\"a\"vs/:string gg",
                                     "(\"a\"vs/:string gg)[;1]",
                                     "\"J\"$(\"3\"vs/:string k)[;0]",
                                     "(string gg)[;1]",
                                     "(string gg)[;]",
                                     "(words k)[;h]",
                                     "(string gg)like\"*b\"",
                                     "first each string en",
                                     "words k",
                                     "(string til 3)h mod 4",
                                     "\"J\"$string k",
                                     "string j",
                                     "string c",
                                     "(string gg)in(\"b\";\"zz\")",
                                     "(string gg)=\"b\"",
                                     "string[gg],'string f",
                                     "string d.year",
                                     "{x,i}each gg"}) {
        // Each phrase is tried over the whole table, behind two conditions, and as the key of
        // groups. The parentheses in the last two keep a comma inside a phrase from starting
        // another column.
        compare("exec " + phrase + " from t", rows);
        compare("exec x:(" + phrase + ") from t where h>3,b", rows);
        compare("select sum f by x:(" + phrase + ") from t", rows);
    }
}

void compare_queries(int rows) {
    // The order matters: compare_kinds adds en and gg to the t that make_tables has just built,
    // and the queries below that take whole rows carry those columns along.
    make_tables(rows);
    compare_kinds(rows);
    // The list covers totals by one or more keys, distinct counts, sorting with a limit,
    // conditions in a row, fby, updates by group, running and moving words, and text made from
    // numbers. Queries on u go over the columns with attributes.
    for (const char* query :
         {"select count i by g from t",
          "select sum b,sum h,sum k,sum j,sum f,sum e,sum fn by k from t",
          "select avg b,avg h,avg k,avg j,avg f,avg e,avg fn,avg d by g from t",
          "select sum o,avg o,n:sum neg o,sum o+h by g from t",
          "select avg p by g,d from t",
          "select min b,min h,min k,min j,min f,min e,min fn,min d,min p,min m,min c by g from t",
          "select max b,max h,max k,max j,max f,max e,max fn,max d,max p,max m,max c by h from t",
          "select first s,last s,first g,last c,first fn,last p by k,g from t",
          "select sum f*k,max neg j by b from t",
          "select max i,a:first i by d from t",
          "select sum f by fn from t",
          "select count distinct h,count distinct g,count distinct k by y:100*i div 9 from t where h>2",
          "select count distinct h,count distinct j by y:100000*i div 900 from t",
          "select sum h,last j by f,fn,p from t where k>0",
          "select sum h,count distinct k by x:reciprocal f,y:neg j from t",
          "select sum f,max j,last fn by y:(i>24000)*i mod 3000 from t",
          "select sum f,max j,last fn,count i by k,b from t where h<>3",
          "select sum j,sum i,sum 2*j+i-3,sum (i-j)-5*i+h,sum i+k by g from t where h>2",
          "select sum f,max j,last i,first fn,count i by y:100*i div 3 from t",
          "select sum fn,min k,avg h by y:100*i div 3 from t where h>2",
          "select sum f,sum k by y:1000000*i div 700,g from t",
          "select sum f by s from t",
          "select sum f by j from t",
          "select count i,sum f by 7 xbar j,m from t",
          "select sum f,{sum x}f by g from t",
          "select by g from t",
          "select med f,med h,med p,med e,dev j,var k,svar f,sdev e by g from t",
          "select med k,dev b by d,h from t",
          "exec 5#desc j from t",
          "select a:3 sublist asc f,b:3 sublist desc fn from t where h>2",
          "exec 4#asc k from t",
          "exec a:first desc g,b:last asc string j,c:first asc fn,d:last desc p,e:first asc m from t where b",
          "select count distinct h,count distinct k,count distinct f by g from t",
          "select count reverse h,count {3#x}h by g from t",
          "select count distinct j,dev fn by h from t where b",
          "exec sum f by g from t",
          "exec s:max j,avg f by g from t where h>3",
          "select sum m by g from t",
          "select from t where h>3,f<500",
          "select from t where k=0N",
          "select from t where k<>2,g=`a",
          "select from t where g in`a`c,h in 1 2 3h",
          "select from t where f within 10 500,d=2000.01.02",
          "select from t where 5<h,j>avg j",
          "select from t where fn=0.3",
          "select from t where k<2,c=\"a\",b",
          "select f from t where j=max j",
          "select from t where p within 2000.01.01D00:01 2000.01.01D02",
          "select sum f,n:count i by g from t where h>3,f<500",
          "select from t where d>2000.01.01,m<00:30",
          "update z:sum f by g from t",
          "update z:max j by k from t where h>2",
          "update f:avg f by g from t where b",
          "select from t where j=(max;j)fby g",
          "select g,a:(avg;f)fby k,m:(med;h)fby g from t where b",
          "select from t where({x>avg x};j)fby g,({x=prev x};h)fby([]k;b)",
          "select from t where h>3,({x<(max x)-min x};f)fby k,(any;b)fby d",
          "select from t where({x>`a};j)fby g",
          "select from u where h=3h",
          "select from u where k>1,g=`c,h in 3 4h,f<500",
          "select from u where n within 100 300,g=`a",
          "select from u where n>=29000,h=5h,j=max j",
          "select from u where g in`a`zz,n<40",
          "delete from u where h=3h",
          "select sum f by k from u where g=`a,h>3",
          "select[3;>f] from t where h>2",
          "select[2 4;<g] from t",
          "select sum0:sum f,sum1:sum j,sum2:sum h,sum3:sum k,sum4:sum e,sum5:sum b,max6:max "
          "f,max7:max j,max8:max h,max9:max k,max10:max e,max11:max b,avg12:avg f,avg13:avg "
          "j,avg14:avg h,avg15:avg k,avg16:avg e,avg17:avg b by g from t",
          "select f cor j,k cor fn,r:2*f cor h by g from t",
          "select min g,max g,prd fn,prd e by k from t",
          "select count distinct fn,count distinct d by f from t",
          "select from t where s~\\:0 1",
          "select sum c by g from t",
          "select prd h,prd k,prd b,prd f by g from t where h<9",
          "select sum d by g from t",
          "select max abs f-avg f,sum j*f>avg f,dev h-min h,med f-2*avg f,first f-min f,count distinct k=max k by g "
          "from t",
          "select max f-avg f,last h*min k,dev f%max f by k,b from t where h>1",
          "select prd 1+.001*h where k<2,dev f where h>3,var h*f where b,first k where f=max f,count distinct k where "
          "f>avg f "
          "by g from t",
          "select dev f where g=`a,max h where k=1,prd f where h=9,last f where b by g,k from t",
          "select dev f where k=1,f wavg h where b,last g where h=min h by d from t where f>2",
          "select (max f)-min f,100*avg h,neg count i,(last g)=first g,0^first fn by g from t",
          "select sum[f*h]%sum h,(sum k)%count k,1+2*max[d]-min d by k,g from t where f>3",
          "select h wavg f,fn wavg h,k wavg k,(1+h)wavg 2*e by g from t",
          "select 2*h wavg f,d wavg h,3 wavg f by k from t where b",
          "select any b,all b,any fn,all j,r:all[b]|any h=3 by g from t where f>3",
          "select h wsum f,k wsum j,fn wsum b,e wsum h,r:1+h wsum e by g from t",
          "select f cov j,k scov fn,r:2*fn cov h by g from t",
          "select g,a:(any;b)fby k,m:(all;h)fby g from t",
          "update a:any b,r:h cov f by g from t where b",
          "exec (max j)-min j by g from t",
          "exec r:(max j)-min j,f wavg h by g from t",
          "select r:f-avg f,(max f)-min f by g from t",
          "update r:f-avg f by g from t",
          "update f:f%sum f,h:h-min h by k from t where b",
          "update r:(max f)-f,w:h wavg f by g,k from t",
          "update r:g=first g,x:i-min i by d from t",
          "update r:avg[f]>3*h by g from t where f>1",
          "select dev h,var h,sdev k,h cor k,h cov k,svar h by g from t where f>1",
          "select count distinct flip(b;h),r:count distinct([]g;k)by d from t",
          "update r:sums f,s:j-prds h,t:maxs d,u:fills k,v:avgs fn by g from t",
          "update r:3 mavg f,s:7 msum e,t:2 mmin k,u:h+.3 ema f by i mod 3000 from t where h>2",
          "update k:fills k,c:fills c,g:fills g by h from t",
          "update r:deltas f,s:prev k,t:next c,u:2 xprev d,v:-3 xprev j by g from t",
          "select r:(sums;f)fby h,s:(fills;k)fby([]g;b),t:(ratios;e)fby d from t",
          "select r:string 2*f,s:string d+1,t:string h%0,u:string f>1,w:string neg fn from t",
          "select r:string f,s:string d,t:string k,u:string b,w:string fn,x:string c from t where h>1",
          "select r:.Q.f[2]each f,s:{-27!(1;3*x)}each fn,t:{\"|\"sv(string x;\"a\")}each f from t"}) {
        compare(query, rows);
    }
}

struct queries : testing::Test {
    // What lives as long as the runtime, such as the code of words written in q, is made before the tests.
    static void SetUpTestSuite() {
        ASSERT_TRUE(q_runtime_create(0, nullptr));
        ASSERT_EQ(tal_pool_init(3), TAL_OK);
        // Run once on 50 rows before any test, so that the queries themselves make what the
        // runtime keeps; clean() then takes the tables away again.
        compare_queries(50);
        EXPECT_FALSE(q_eval_text("(2 sublist desc 1 2 3;2 sublist asc 1 2 3;@[1 2;0;:;0])").failed());
        EXPECT_FALSE(q_eval_text("do[2;(asc;desc)@\\:1000#(`a;\"text\")]").failed()); // which takes their text
        clean();
    }
    static void TearDownTestSuite() { q_runtime_destroy(); }
    static void clean() {
        EXPECT_TRUE(q_eval_text("1+`a").failed()); // the debugger keeps what the last failure was about
        // Runs after each test, so no test may count on tables from another. Names that a test
        // never made must delete without an error: the test of the largest two makes no x, u or
        // dom.
        EXPECT_FALSE(q_eval_text("delete x,t,u,dom from `.").failed());
    }
    void TearDown() override { clean(); }
};

TEST_F(queries, are_the_same_phrase_by_phrase) {
    // Both bounds are lowered to 10,000 for this test, so that 30,000 rows lie above them and 0
    // and 1 below. They outlive the test, so the old values are kept to be put back.
    const int64_t many = std::exchange(narrow_numbers::many_rows, 10'000);
    const int64_t many_computed = std::exchange(computed_column::many_rows, 10'000);
    // No rows and a single row are the edges: totals of nothing, groups that do not exist, and
    // first and last being the same row.
    for (int rows : {0, 1, 30'000}) compare_queries(rows);
    // This is reached even if a table cannot be made, since a failed ASSERT in make_tables leaves
    // only that function.
    narrow_numbers::many_rows = many;
    computed_column::many_rows = many_computed;
}

TEST_F(queries, of_any_phrases_are_the_same) {
    for (int rows : {1, 5'000}) {
        make_tables(rows);
        // With the bound at 0, even a table of one row goes by the engine's way.
        q_few_rows = 0;
        compare_phrases(rows);
        // The test of few rows below relies on this value, as its 1 and 20 rows must lie under it.
        q_few_rows = 4096;
    }
}

// Few rows are looked through without the engine, and phrases run without being lowered.
TEST_F(queries, of_few_rows_are_the_same) {
    for (int rows : {1, 20}) {
        make_tables(rows);
        compare_phrases(rows);
    }
}

// Found on the way to the groups where those are many; 0 and -0 are equal and keep their order.
TEST_F(queries, for_the_largest_two_are_the_same) {
    // This has to agree with the n in the q text; here it only goes into the messages and keeps
    // such long results from being printed.
    constexpr int rows = 300'000;
    // 7919 and 70001 share no factor, so k takes all 70001 values, with four or five rows to each
    // group. v repeats seven values that include 0, -0 and 0n, and every hundredth is infinite, so
    // ties and nulls fall inside small groups.
    ASSERT_FALSE(
        q_eval_text(
            "n:300000;t:([]k:(7919*til n)mod 70001;v:@[n#0 -0 1 0n 2 -3 0;100*til 3000;:;0w];j:(31*til n)mod 997;"
            "b:0=(til n)mod 3);t:update f:1e9*k,j:0N from t where 0=j mod 5")
            .failed());
    // The limits go from 0 to 2 rows, with keys of many groups, of two groups, and of two columns.
    for (const char* query : {"select 2 sublist desc v by k from t",
                              "select a:2#desc j,b:1 sublist desc b,sum v,count i by k from t where j<>7",
                              "select r:2#desc v by f,b from t", "select 2 sublist desc v by b from t",
                              "select r:0#desc v,2 sublist asc j by k from t"})
        compare(query, rows);
    // n is not among the names that clean() deletes, so it goes here.
    ASSERT_FALSE(q_eval_text("delete n from `.").failed());
}

// Conditions on few rows of an enumeration over many symbols, before and behind others.
TEST_F(queries, over_a_long_domain_are_the_same) {
    // dom has 9000 names, while k<3 leaves 600 of the 20,000 rows, so fewer rows are left than
    // there are names to test. Row r points at 7*r mod 9000, and every fiftieth row is null: row 1
    // is `ab7 and row 2 is `ab14, but the rows that would be `ab700 are all overwritten by nulls.
    ASSERT_FALSE(q_eval_text("dom:`$\"ab\",/:string til 9000;"
                             "t:([]k:(til 20000)mod 100;j:til 20000;en:`dom!@[(7*til 20000)mod 9000;50*til 400;:;0N])")
                     .failed());
    // The same condition on en stands first, last and between others, since the answer must not
    // hang on when it is tested. k<0 leaves it no rows at all, and k<3,j<500,null en keeps just
    // rows 0, 100, 200, 300 and 400.
    for (const char* query :
         {"select from t where k<3,en like\"*12*\"", "select from t where k<3,en like\"*12*\",j>9000",
          "select from t where en like\"*12*\",k<3", "select from t where k<90,en like\"*12*\",upper[en]like\"*5\"",
          "select from t where k<3,upper[en]in`AB7`AB14`AB700", "select from t where k<3,j<500,null en",
          "select from t where k<0,en like\"*12*\"", "select from t where k<3,(en like\"*12*\")|j<500",
          "select from t where k<3,\"ab21\"~/:string en", "select sum j,count i by k from t where k<3,en like\"*1*\"",
          "exec sum j from t where k<3,not en like\"*1*\"", "select u:upper en from t where k<3,en>`ab5"})
        compare(query, 20'000);
}

} // namespace
