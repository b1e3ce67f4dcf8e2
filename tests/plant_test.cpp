// The scripts of the README's plant, as they stand there but for the port, with kills and the end of a day.
#include <fstream>

#include "server.h"
#include "temporary_folder.h"

namespace {

// The block of the README that begins with this.
std::string script(const std::string& name, const std::string& port) {
    std::ifstream file(REPOSITORY "/README.md");
    const std::string text(std::istreambuf_iterator<char>(file), {});
    const size_t start = text.find("/ " + name);
    std::string found = text.substr(start, text.find("```", start) - start);
    if (const size_t at = found.find("5010"); at != found.npos) found.replace(at, 4, port);
    return found;
}

} // namespace

TEST(plant, loses_and_doubles_nothing) {
    const temporary_folder folder;
    const std::string ports[] = {server().port, server().port}; // two that are free again
    for (const char* name : {"tick.q", "day.q"}) std::ofstream(folder + "/" + name) << script(name, ports[0]);
    std::unique_ptr<running_process> processes[2];
    const auto start = [&](int i) {
        const std::vector<std::string> command = {VORLEN_PROGRAM, i ? "day.q" : "tick.q", "-q", "-p", ports[i]};
        processes[i] = std::make_unique<running_process>(command, process_options{.directory = folder});
    };
    const auto ask = [&](int i, const std::string& code) {
        return run_code("h:hopen " + ports[i] + "\n" + code, {.directory = folder});
    };
    const auto kill_hard = [&](int i) {
        processes[i]->kill_all();
        processes[i]->wait();
    };
    int rows = 0;
    const auto feed = [&] {
        ASSERT_TRUE(becomes([&] { return ask(0, "h\"count W\"") == "1\n"; }));
        ask(0, "do[500;neg[h](`upd;`trades;(2#.z.p;`b`a;10 20f;100 200))];neg[h](`upd;`trades;(.z.p;`c;1f;1));"
               "neg[h](`upd;`trades;`bad)");
        rows += 1001;
        EXPECT_TRUE(becomes([&] { return ask(1, "h\"count trades\"") == std::to_string(rows) + "\n"; }));
    };
    start(0);
    start(1);
    feed();
    for (const int killed : {1, 0, 1}) { // with the other one alive
        kill_hard(killed);
        start(killed);
        feed();
    }
    // The day before ends now.
    ask(0, "h\"day:.z.d-1\"");
    const std::string written = "`$\":days/\",string[.z.d-1],\"/trades/\"";
    EXPECT_TRUE(becomes([&] { return ask(1, "h\"count trades\"") == "0\n"; }));
    EXPECT_EQ(ask(1, "t:get " + written + ";(count t;attr t`sym;string t[`sym]0)"),
              std::to_string(rows) + "\n`p\n,\"a\"\n");
}
