// The HTTP side of a port: what browsers and tools get from it.
#include <filesystem>
#include <fstream>
#include <list>

#include "mem/value.h"
#include "server.h"
#include "temporary_folder.h"

namespace {

// Talks to a running server in raw HTTP and compares status, headers and body. Most checks open a
// connection of their own through request() or get(); where timing matters, a test keeps its
// stranger and sends or reads in steps. Between requests the tests change the server's handlers
// with ask(), which runs q code that has a handle h to the server, hence the nested quotes.
std::string request(const server& to, const std::string& text) {
    const stranger one(to);
    one.say(text);
    return one.hear(1 << 20);
}
std::string get(const server& from, const std::string& target, const std::string& headers = "") {
    return request(from, "GET " + target + " HTTP/1.1\r\nHost: localhost\r\n" + headers + "\r\n");
}
std::string body(const std::string& response) {
    // Without a blank line find gives npos, the minimum is size - 4, and the result is empty. This
    // also holds for fewer than 4 characters, as the subtraction and the addition both wrap
    // around.
    return response.substr(std::min(response.find("\r\n\r\n"), response.size() - 4) + 4);
}
// The code stands at 9 to 11 in "HTTP/1.1 200"; a shorter response is returned whole, so that a
// failed comparison shows it.
std::string status(const std::string& response) { return response.size() < 12 ? response : response.substr(9, 3); }

// Runs a script that help on the web shows: so many lines behind the one that begins so.
std::string run_help(const temporary_folder& folder, const std::string& above, int lines) {
    const std::string script = folder + "/web.q";
    return "b:exec first blurb from .help.i.pages where page=`web;`:" + script + " 0:" + std::to_string(lines) +
           "#(1+(b like\"" + above + "*\")?1b)_b;system\"l " + script + "\"";
}

} // namespace

TEST(http, serves_documents) {
    const temporary_folder folder;
    std::filesystem::create_directories(folder + "/sub/d");
    std::ofstream(folder + "/sub/index.html") << "sub";
    std::ofstream(folder + "/a b.CSV") << "x,y\n";
    server s(".h.HOME:\"" + folder + "\"");
    // A folder with a slash at its end gives its index.html, one without gives 404. The path with
    // ".." is refused although it leads to a file that exists. For the 404 cases the empty body
    // checks nothing, since any text ends with it.
    constexpr struct {
        const char *target, *status, *type, *body;
    } cases[] = {
        {"/sub/", "200", "text/html", "sub"},
        {"///sub/index.html#part", "200", "text/html", "sub"},
        {"/a%20b.CSV", "200", "text/comma-separated-values", "x,y\n"},
        {"/sub/d", "404", "text/plain", ""},
        {"/sub/../sub/index.html", "404", "text/plain", ""},
        {"/%2e%2e/x", "404", "text/plain", ""},
        {"/x%0", "404", "text/plain", ""},
        {"/x%00", "404", "text/plain", ""},
    };
    // The first round leaves the built-in handler in place; in the second, one that returns ::
    // must lead to the same answers.
    for (const char* handler : {"", ".z.ph:{::}"}) {
        s.ask("h\"" + std::string(handler) + "\"");
        for (const auto& c : cases) {
            const std::string response = get(s, c.target);
            EXPECT_EQ(status(response), c.status) << c.target;
            EXPECT_NE(response.find("Content-Type: " + std::string(c.type)), std::string::npos) << response;
            EXPECT_TRUE(response.ends_with(c.body)) << response;
        }
    }
    // The folder has neither a start page nor an icon, so both come from the program itself.
    EXPECT_NE(get(s, "/").find("<title>vorlen</title>"), std::string::npos);
    EXPECT_EQ(body(get(s, "/favicon.ico")).size(), 1150u);
    s.stop();
}

TEST(http, serves_what_help_shows) {
    const temporary_folder folder;
    server s(run_help(folder, "The port", 12));
    const auto ask = [&](const std::string& line, const std::string& text = "") {
        const std::string length = "Content-Length: " + std::to_string(text.size());
        return body(request(s, line + " HTTP/1.1\r\n" + length + "\r\n\r\n" + text));
    };
    // The script from the help page starts out with this booking; the requests below build on one
    // another, so their order matters.
    EXPECT_EQ(ask("GET /bookings/2"), "{\"room\":\"b\"}");
    EXPECT_EQ(ask("GET /bookings/7"), "there is none\n");
    ask("POST /bookings", "{\"id\":3,\"room\":\"c\"}");
    ask("PUT /bookings/1", "{\"room\":\"d\"}");
    ask("DELETE /bookings/2");
    // The order of the rows is checked too: 3 was added by the POST, and the PUT leaves 1 behind
    // it.
    EXPECT_EQ(ask("GET /bookings"), "[{\"id\":3,\"room\":\"c\"},{\"id\":1,\"room\":\"d\"}]");
}

TEST(http, gives_users_the_rights_that_help_shows) {
    const temporary_folder folder;
    std::ofstream(folder + "/users") << "ann:a\nbob:b\n";
    const std::string functions = "totals:{[x]([]n:1 2)};detail:{[x]x};secret:{[x]x};";
    server s(functions + run_help(folder, "and nothing else", 4), {"-U", folder + "/users"});
    // The six calls are trapped one by one, so the output is a list with a result or an error text
    // for each.
    const std::string ask =
        "-1 .Q.s1 @[h;;::]each((`detail;`a);(`totals;::);(`secret;1);({x};1);(\"secret\";1);\"secret 1\");";
    EXPECT_EQ(s.ask(ask, ":ann:a"), "(`a;+(,`n)!,1 2;\"access\";\"type\";\"type\";\"access\")\n");
    EXPECT_EQ(s.ask(ask, ":bob:b"), "(\"access\";+(,`n)!,1 2;\"access\";\"access\";\"type\";\"access\")\n");
    const std::string bob = "Authorization: Basic Ym9iOmI=\r\n";
    EXPECT_EQ(body(get(s, "/totals", bob)), "[{\"n\":1},{\"n\":2}]");
    EXPECT_EQ(status(get(s, "/totals")), "401");
    // Bob may call totals, yet not as the text "totals[]", which is what the last address decodes
    // to.
    for (const char* other : {"/detail", "/?secret%201", "/t.csv?totals%5B%5D"})
        EXPECT_EQ(status(get(s, other, bob)), "500");
}

TEST(http, hands_requests_to_callbacks) {
    // The handlers show their arguments: .z.ph the target and a header, .z.pp the body backwards
    // and then the path, .z.pm method, target and body.
    server s("r:.h.hy`txt;.z.ph:{r(x 0),\" \",x[1]`Host};.z.pp:{r reverse[x 0],x[1]`:path};"
             ".z.pm:{r\" \"sv(string x 0;x 1;x[2]`:body)}");
    const auto post = [&](const std::string& headers, const std::string& text) {
        return request(s, "POST /p HTTP/1.1\r\n" + headers + "\r\n" + text);
    };
    // One leading slash is taken off, the second stays.
    EXPECT_EQ(body(get(s, "//a?b=1")), "/a?b=1 localhost");
    EXPECT_EQ(body(post("Content-Length:  5 \r\n", "hello")), "ollehp");
    for (const char* method : {"PUT", "PATCH", "DELETE", "OPTIONS"}) {
        const std::string line = std::string(method) + " /p/1?a=b HTTP/1.1\r\n";
        EXPECT_EQ(body(request(s, line + "Content-Length: 2\r\n\r\nhi")), std::string(method) + " p/1?a=b hi");
        EXPECT_EQ(body(request(s, line + "\r\n")), std::string(method) + " p/1?a=b ");
        EXPECT_EQ(status(request(s, line + "Transfer-Encoding: chunked\r\n\r\n0\r\n\r\n")), "400");
    }
    EXPECT_EQ(status(post("Content-Length: 5\r\nContent-Length: 6\r\n", "")), "400");
    EXPECT_EQ(status(post("Transfer-Encoding: chunked\r\n", "")), "400");
    EXPECT_EQ(status(post("Content-Length: 33554433\r\n", "")), "413");
    EXPECT_EQ(status(post("Content-Length: 99999999999999999999999\r\n", "")), "413");
    // HEAD must give the very head that GET gives, so adding the body of the GET makes the two
    // equal.
    const std::string whole = get(s, "/a"), head = request(s, "HEAD /a HTTP/1.1\r\nHost: localhost\r\n\r\n");
    EXPECT_EQ(head + body(whole), whole);
    EXPECT_EQ(status(request(s, "TRACE / HTTP/1.1\r\n\r\n")), "501");
    EXPECT_EQ(status(request(s, "GET  / HTTP/1.1\r\nbad header\r\n\r\n")), "400");
    EXPECT_EQ(status(get(s, "/", "A: " + std::string(17000, 'a'))), "431");

    // A body that comes late keeps nobody waiting.
    const stranger late(s);
    // One of three bytes is there, and the request of another client must be answered before the
    // other two follow.
    late.say("POST / HTTP/1.1\r\nContent-Length: 3\r\n\r\na");
    EXPECT_EQ(body(get(s, "/b")), "b localhost");
    late.say("bc");
    EXPECT_EQ(body(late.hear(1000)), "cba");

    // Some ask whether they shall send it, some never do.
    const stranger polite(s), broken(s);
    polite.say("POST / HTTP/1.1\r\nExpect: 100-continue\r\nContent-Length: 2\r\n\r\n");
    // The interim answer is 25 bytes long; reading just these leaves the final one for the next
    // hear.
    EXPECT_EQ(polite.hear(25), "HTTP/1.1 100 Continue\r\n\r\n");
    polite.say("ab");
    EXPECT_EQ(body(polite.hear(1000)), "ba");
    broken.say("POST / HTTP/1.1\r\nContent-Length: 3\r\n\r\na");
    // This closes the sending side alone: the server learns that two bytes will not come, and its
    // 400 can still be read.
    shutdown(broken.socket, SHUT_WR);
    EXPECT_EQ(status(broken.hear(1000)), "400");
    // Who has nothing more to say still hears all of a long answer.
    s.ask("h\".z.ph:{r 20000000#\\\"a\\\"}\"");
    const stranger terse(s);
    terse.say("GET / HTTP/1.1\r\n\r\n");
    shutdown(terse.socket, SHUT_WR);
    // The long answer has not been read yet, and the server must still reply to others.
    EXPECT_EQ(s.ask("h\"1\""), "1\n");
    EXPECT_EQ(body(terse.hear(30'000'000)).size(), 20'000'000u);

    // 2000 equal letters shrink to a fraction, so the size of the response tells whether it was
    // compressed. A weight of 0 means that gzip is not wanted.
    s.ask("h\".z.ph:{r 2000#\\\"a\\\"}\"");
    for (const char* yes : {"gzip", "deflate, GZIP", "gzip;q=0.5"})
        EXPECT_LT(get(s, "/", "Accept-Encoding: " + std::string(yes) + "\r\n").size(), 300u) << yes;
    for (const char* no : {"x-gzip", "gzip;q=0", "gzip; q=0.000"})
        EXPECT_GT(get(s, "/", "Accept-Encoding: " + std::string(no) + "\r\n").size(), 2000u) << no;
    s.ask("h\".z.ph:{0x00}\"");
    EXPECT_EQ(status(get(s, "/")), "500");
    EXPECT_EQ(s.line(), "http: .z.ph returned a non-string - sending 500");

    s.ask("h\"system\\\"e 2\\\";.z.ph:{1+`a}\"");
    EXPECT_EQ(status(get(s, "/")), "500");
    // The lines are taken from the server's output in order, so one more or one less in between
    // would shift the rest.
    for (const char* line : {"http: .z.ph returned an error - sending 500", "'type", "  [1]  ph:{1+`a}"})
        EXPECT_EQ(s.line(), line);
}

TEST(http, keeps_one_copy_for_slow_readers) {
    // Each gets a head of its own, of another length.
    const server s(
        "page:10000000#\"0123456789abcdef-\";n:0;.z.ph:{n+:1;\"HTTP/1.1 200 OK\\r\\nSet-Cookie: n=\",(n#\"c\"),"
        "\"\\r\\nContent-Length: 10000000\\r\\n\\r\\n\",page}");
    [[maybe_unused]] const int64_t before = s.megabytes();
    std::string page;
    while (page.size() < 10'000'000) page += "0123456789abcdef-";
    page.resize(10'000'000);
    // A list builds its elements in place and does not move them when it grows.
    std::list<stranger> readers;
    for (int i = 0; i < 30; ++i) {
        readers.emplace_back(s).say("GET / HTTP/1.1\r\nHost: localhost\r\n\r\n");
        // Eight bytes show that the server has begun this answer; the rest waits, so that 30
        // answers are pending at once.
        EXPECT_EQ(readers.back().hear(8), "HTTP/1.1");
    }
#ifndef TAL_BLOCKS_FROM_MALLOC // the sanitizer keeps for a while what was freed
    // Thirty copies of the page would take 300 MB.
    EXPECT_LT(s.megabytes(), before + 100);
#endif
    for (size_t n = 1; const stranger& reader : readers) {
        const std::string response = reader.hear(11'000'000);
        EXPECT_NE(response.find("n=" + std::string(n++, 'c') + "\r\n"), std::string::npos);
        // A plain comparison in EXPECT_TRUE keeps ten million characters out of the message when
        // it fails.
        EXPECT_TRUE(body(response) == page);
    }
}

// Whoever guards the door against q clients means browsers too.
TEST(http, asks_for_the_password) {
    server s(".z.pw:{(x=`ann)&y~\"pw\"};.z.ph:{.h.hy[`txt]string .z.u}");
    const std::string right = "Authorization: Basic YW5uOnB3\r\n", wrong = "Authorization: Basic YW5uOnB4\r\n";
    EXPECT_NE(get(s, "/").find("WWW-Authenticate: Basic"), std::string::npos);
    EXPECT_EQ(status(get(s, "/", wrong)), "401");
    EXPECT_EQ(body(get(s, "/", right)), "ann");
    // The first item of what .z.ac returns decides: 1 lets the request in without a password, 2
    // sends the text as the whole response, 4 goes on to the password check, and 0 refuses even
    // the right password.
    s.ask("h\".z.ac:{(`a`b`c`d!((1;\\\"\\\");(2;\\\"own\\\");(4;\\\"\\\");(0;\\\"\\\")))`$x 0}\"", ":ann:pw");
    EXPECT_EQ(status(get(s, "/a")), "200");
    EXPECT_EQ(get(s, "/b"), "own");
    EXPECT_NE(get(s, "/c").find("WWW-Authenticate: Basic"), std::string::npos);
    EXPECT_EQ(status(get(s, "/c", wrong)), "401");
    EXPECT_EQ(status(get(s, "/c", right)), "200");
    EXPECT_EQ(status(get(s, "/d", right)), "401");
    s.stop(":ann:pw");
}

TEST(http, shows_values) {
    server s("t:([]a:til 100;b:`x)");
    // The brackets hold a start and a count: five rows from row 98 on, of which there are just 98
    // and 99.
    EXPECT_EQ(body(get(s, "/t.csv?t%5b98,5%5d")), "a,b\n98,x\n99,x");
    EXPECT_NE(get(s, "/t.csv?t").find("X-Total-Count: 100\r\n"), std::string::npos);
    EXPECT_EQ(status(get(s, "/t.csv?nope")), "400");
    EXPECT_NE(get(s, "/?t%5b50%5d").find("| 50   | x      |\n"), std::string::npos);

    // Texts are run for nobody's pages but our own.
    const auto ask = [&](const std::string& headers) {
        return status(request(s, "GET /?t HTTP/1.1\r\n" + headers + "\r\n"));
    };
    // A missing Host or Sec-Fetch-Site is accepted, and so is an address made of numbers.
    for (const char* own : {"", "Host: 10.0.0.1:5001\r\n", "Host: LOCALHOST\r\nOrigin: http://localhost\r\n",
                            "Host: [::1]:80\r\nsec-fetch-site: none\r\n", "Sec-Fetch-Site: same-origin\r\n"})
        EXPECT_EQ(ask(own), "200") << own;
    // A page on another port of the same host counts as foreign.
    for (const char* foreign :
         {"Sec-Fetch-Site: cross-site\r\n", "Sec-Fetch-Site: same-site\r\n", "Host: example.org\r\n",
          "Host: localhost:80\r\nOrigin: http://localhost:81\r\n", "Host: localhost\r\nOrigin: null\r\n"})
        EXPECT_EQ(ask(foreign), "403") << foreign;
    s.ask("h\".z.pw:{y~\\\"pw\\\"}\"");
    // The same Host was refused above; with .z.pw set and the right password sent it is accepted.
    EXPECT_EQ(ask("Host: example.org\r\nAuthorization: Basic YW5uOnB3\r\n"), "200");
    s.stop(":ann:pw");
}
