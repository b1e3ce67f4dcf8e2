// The client of the market-data service, against a server that plays it.
#include "server.h"

TEST(massive, asks_the_service_page_by_page) {
    // The request is kept in `seen` before the path chooses an answer, so it is recorded for
    // unknown paths too. The next_url needs the server's own port, which it asks of itself.
    server service(R"(.z.ph:{
      path:first "?" vs x 0; seen::x 0; at:"http://127.0.0.1:",string system "p";
      .h.hy[`json] .j.j $[path like "v3/trades/*";
        $[x[0] like "*page=2*";`status`results!("OK";enlist `t`x!(1714953600000000000;3));
          `status`next_url`results!("DELAYED";at,"/v3/trades/A?page=2";
            (`t`x`a_utc!(1714953600000;1;"2024-05-06T01:02:03Z");`t`x`a_utc!(1714953600000000000;2;"")))];
        path like "v2/*";`status`resultsCount!("OK";0);
        path like "elsewhere";`status`next_url`results!("OK";"http://localhost.example.org/x";enlist enlist[`x]!enlist 1);
        path like "v1/open*";`status`message!("NOT_AUTHORIZED";"no such plan");
        enlist[`market]!enlist "open"]})");
    const auto ask = [&](const std::string& code) {
        const std::string set = ".massive.url:\"http://127.0.0.1:" + service.port + "\"\n.massive.setKey\"se cret\"\n";
        return run_code(set + code);
    };
    // In the first case page one gives the same moment as 1714953600000 and as
    // 1714953600000000000, milliseconds and nanoseconds, and page two gives it in nanoseconds
    // again. So `distinct` must leave one timestamp, while x shows 1 2 from the first page and 3
    // from the second.
    constexpr struct {
        const char *code, *answer;
    } cases[] = {
        {"t:.massive.trades[`A;::];(distinct t`t;t`x)", ",2024.05.06D00:00:00.000000000\n1 2 3\n"},
        {"exec a_utc from .massive.trades[`A;enlist[`maxpages]!enlist 1];.massive.envelope`truncated",
         "massive: stopped after 1 page(s) with a next_url outstanding - it is in .massive.envelope\n1b\n"},
        {".massive.status[]", "market| \"open\"\n"},
        {"count .massive.bars[`A;2024.05.04;2024.05.05;::]", "0\n"},
        {"@[.massive.ohlc[`A;2024.05.04];::;::]", "\"NOT_AUTHORIZED: no such plan\"\n"},
        // The key is for the service alone, and errors do not show it.
        {"@[.massive.i.pages[\"/elsewhere\"];::;::]", "\"access\"\n"},
        {".massive.url:\"http://127.0.0.1:1\";@[.massive.status;::;::]", "\"conn\"\n"},
        {".massive.url:\"http://example.org\";@[.massive.status;::;::]", "\"access\"\n"},
    };
    for (const auto& c : cases) EXPECT_EQ(ask(c.code), c.answer) << c.code;
    // The answer is of no interest here: the call only makes the server remember its request,
    // which must be the last one when `seen` is read. The space in the key has to arrive as %20.
    ask(".massive.bars[`A;2024.05.04;2024.05.05;enlist[`span]!enlist`hour]");
    EXPECT_EQ(service.ask("-1 h\"seen\";"),
              "v2/aggs/ticker/A/range/1/hour/2024-05-04/2024-05-05?adjusted=true&limit=5000&apiKey=se%20cret\n");
}
