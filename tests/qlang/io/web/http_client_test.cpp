// What q code gets from web servers, from polite ones and from others. The server is a list of answers by path; what it
// does not know it answers with the request itself.
#include <map>
#include <thread>

#include "server.h"
#include "terminal.h"

namespace {

// Runs q's HTTP client against a local server whose answers are written out byte by byte, and
// compares what the q code prints. A scripted_server looks up the path of a request and sends the
// text stored for it, or echoes the request, which is how the redirect tests see what the client
// sent last. Most tests hand their code to run_code; the one for Ctrl-C needs a terminal session
// and a listener that accepts but does not answer.
std::string sized(const std::string& first, const std::string& body) {
    return "HTTP/1.1 " + first + "\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body;
}

class scripted_server {
    listener clients;

public:
    explicit scripted_server(std::map<std::string, std::string> answers) : answers(std::move(answers)) {
        // The thread starts in the body, when the members that run() uses, clients and answers,
        // have been built. The lambda reads the member answers through this, not the moved-from
        // parameter.
        thread = std::thread([this] { run(); });
    }
    ~scripted_server() {
        shutdown(clients.socket, SHUT_RDWR); // ends accept
        // run() still uses clients and answers, so it must have returned before they are
        // destroyed.
        thread.join();
    }

    const std::string& port = clients.port;

private:
    void run() {
        // Clients are served one after the other, and the close after each answer is what ends a
        // body that has no length.
        for (int socket; (socket = clients.accept()) >= 0; close(socket)) {
            std::string request(65'536, 0);
            const ssize_t n = recv(socket, request.data(), request.size(), 0); // ours come in one piece
            request.resize(n > 0 ? size_t(n) : 0);
            const std::string path = request.substr(0, request.find(" HTTP"));
            // The method is cut off, so "GET /a/b?x=1" is looked up as "/a/b?x=1" and a POST to
            // the same path gets the same answer.
            const auto known = answers.find(path.substr(path.find('/')));
            const std::string answer = known == answers.end() ? sized("200 OK", request) : known->second;
            (void)!send(socket, answer.data(), answer.size(), MSG_NOSIGNAL);
        }
    }
    std::map<std::string, std::string> answers;
    std::thread thread;
};

// The body "old" is what a test sees when the client does not follow the redirect.
std::string moved(const std::string& status, const std::string& to) {
    return "HTTP/1.1 " + status + " Moved\r\nLocation: " + to + "\r\nContent-Length: 3\r\n\r\nold";
}

} // namespace

TEST(http_client, reads_answers) {
    // Errors are trapped and shown as strings, so "conn" here means a refused or broken answer.
    // Two equal lengths are accepted, and the surplus "!" is dropped; two different ones are
    // refused. 33554433 is one byte more than 32 MiB and is refused by its head alone.
    const struct {
        std::string answer, shown;
    } cases[] = {
        {sized("200 OK", "hello"), "\"hello\""},
        {sized("404 Not Found", "none"), "\"none\""},
        {"HTTP/1.0 200 OK\r\n\r\nto the end", "\"to the end\""},
        {"HTTP/1.1 200 OK\r\ntransfer-encoding: Chunked\r\n\r\n3;a=b\r\nabc\r\n02\r\nde\r\n0\r\nT: v\r\n\r\n",
         "\"abcde\""},
        {"HTTP/1.1 100 Continue\r\n\r\n" + sized("200 OK", "late"), "\"late\""},
        {"HTTP/1.1 204 No Content\r\n\r\nx", "\"\""},
        {"HTTP/1.1 304 Not Modified\r\nContent-Length: 6\r\n\r\n", "\"\""},
        {"HTTP/1.1 200 OK\r\nContent-Encoding: br\r\n\r\nkept", "\"kept\""},
        {"HTTP/1.1 200 OK\r\nContent-Encoding: gzip\r\n\r\nno gzip", "\"domain\""},
        {"HTTP/1.1 204 No Content\r\nContent-Encoding: gzip\r\n\r\n", "\"\""},
        {"HTTP/1.1 200 OK\r\nContent-Length: 6\r\n\r\nshort", "\"conn\""},
        {"HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n5\r\nhello\r\n", "\"conn\""},
        {"HTTP/1.1 200 OK\r\nContent-Length: 5\r\nContent-Length: 6\r\n\r\nhello!", "\"conn\""},
        {"HTTP/1.1 200 OK\r\nContent-Length: 5\r\nContent-Length: 5\r\n\r\nhello!", "\"hello\""},
        {"HTTP/1.1 200 OK\r\nContent-Length: 5\r\nTransfer-Encoding: chunked\r\n\r\n0\r\n\r\n", "\"conn\""},
        {"HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked, gzip\r\n\r\n0\r\n\r\n", "\"conn\""},
        {"HTTP/1.1 200 OK\r\nContent-Length: 33554433\r\n\r\n", "\"conn\""},
        {"HTTP/1.1 200 OK\r\nA: " + std::string(70'000, 'a'), "\"wsfull\""},
        {"SSH-2.0-x\r\n\r\n", "\"conn\""},
        {"", "\"conn\""},
    };
    std::map<std::string, std::string> answers;
    std::string code, expected;
    for (const auto& [answer, shown] : cases) {
        answers["/" + std::to_string(answers.size())] = answer;
        expected += shown + "\n";
    }
    const scripted_server s(answers);
    // The loop counts instead of walking the map, which would sort "/10" before "/2" and no longer
    // match the order of expected.
    for (size_t i = 0; i < answers.size(); ++i)
        code += "@[.Q.hg;\"http://localhost:" + s.port + "/" + std::to_string(i) + "\";{x}]\n";
    EXPECT_EQ(run_code(code), expected);
}

TEST(http_client, follows_redirects) {
    scripted_server elsewhere({});
    // The targets of the redirects are unknown to both servers, so they are echoed. "c" replaces
    // the last part of /a/b, "?y=2" just the query, and "//LOCHOST" style targets keep the scheme.
    // A 303 turns the POST into a GET without body, a 307 keeps both. The answers for mailto and
    // for the endless loop are returned as they are.
    const scripted_server s({{"/a/b?x=1", moved("302", "c")},
                             {"/query?x=1", moved("302", "?y=2")},
                             {"/post303", moved("303", "/next")},
                             {"/post307", moved("307", "//LOCALHOST:" + elsewhere.port + "/next")},
                             {"/mail", moved("302", "mailto:a@b")},
                             {"/loop", moved("301", "/loop")}});
    const std::string here = "\"http://ann:pw@localhost:" + s.port;
    const std::string common = "\r\nConnection: close\r\nAccept-Encoding: gzip\r\n",
                      secret = "Authorization: Basic YW5uOnB3\r\n";
    const struct {
        std::string code, heard;
    } cases[] = {
        {".Q.hg" + here + "/a/b?x=1#part\"",
         "GET /a/c HTTP/1.1\r\nHost: localhost:" + s.port + common + secret + "\r\n"},
        {".Q.hg" + here + "/query?x=1\"",
         "GET /query?y=2 HTTP/1.1\r\nHost: localhost:" + s.port + common + secret + "\r\n"},
        {".Q.hp[" + here + "/post303\";\"a/b\";\"body\"]",
         "GET /next HTTP/1.1\r\nHost: localhost:" + s.port + common + secret + "\r\n"},
        // Another port may be another's: it gets the body, but no password.
        {".Q.hp[" + here + "/post307\";\"a/b\";\"body\"]", "POST /next HTTP/1.1\r\nHost: LOCALHOST:" + elsewhere.port +
                                                               common +
                                                               "Content-Type: a/b\r\nContent-Length: 4\r\n\r\nbody"},
        {".Q.hg" + here + "/mail\"", "old"},
        {".Q.hg" + here + "/loop\"", "old"},
        {"(`$\":http://localhost:" + s.port + "\")\"OWN /words\\r\\n\\r\\n\"", sized("200 OK", "OWN /words\r\n\r\n")},
    };
    // The last case writes raw text to the handle and so gets the whole response, head included.
    for (const auto& [code, heard] : cases) EXPECT_EQ(run_code("-1 " + code + ";"), heard + "\n") << code;
}

TEST(http_client, reads_files_and_parts_of_them) {
    const scripted_server other(
        {{"/t.csv?v=1", sized("200 OK", "a,b\n1,x\n2,y\n")}, {"/no", sized("404 Not Found", "")}});
    const std::string file = "`$\":http://localhost:" + other.port + "/t.csv?v=1\"";
    // The file is 12 bytes long: 3 bytes from offset 4 are "1,x", and offset 40 lies behind the
    // end and gives no bytes. A 404 is an error for read1, while .Q.hg returns its body.
    EXPECT_EQ(run_code("read0 " + file + "\n\"c\"$read1(" + file + ";4;3)\nread1(" + file +
                       ";40;3)\nexec a from(\"JS\";enlist\",\")0:" + file + "\nexec a from get " + file +
                       "\n@[read1;`$\":http://localhost:" + other.port + "/no\";{x}]"),
              "\"a,b\"\n\"1,x\"\n\"2,y\"\n\"1,x\"\n`byte$()\n1 2\n1 2\n\"io\"\n");
}

// A server that says nothing holds nobody who presses Ctrl-C.
TEST(http_client, stops_at_ctrl_c) {
    const listener server;
    terminal_session user({VORLEN_PROGRAM});
    user.until("q)");
    user.type(".Q.hg\"http://localhost:" + server.port + "\"\r");
    // Once accept returns, the client has connected, so the signal reaches it during the request
    // and not before.
    const int silent = server.accept();
    user.send(SIGINT);
    EXPECT_NE(user.until("'stop").find("'stop"), std::string::npos);
    close(silent);
}
