// Checks console transcripts: files that hold what one would see at the prompt.
//
//     Text before the first prompt is for the reader and not checked.
//     q)t:([]s:`a`b;v:1 2)
//     q)count t
//     2
//     q)f:{[x]
//     .)  x+1}
//     q)f`a
//     'type
//
// - A line that begins with "q)" is a statement; lines below it that begin with ".)" continue it. They reach the
//   program as one line, so a comment can only end the last of them.
// - What follows, up to the next "q)", is all that the statement writes, on standard output or standard error.
//   Empty lines at its end do not count: they may part the sections of a file. Text for the reader stands there as
//   a comment: "q)/ Joins".
// - Behind an error the program writes the calls that led to it. A statement whose expected output shows no such
//   line ("  [0]  1+`a") is checked without them.
// - Where the prompt is "t)", statements are talric, and the session is one of the test program `talric`.
// - A file is one session of `vorlen -q`. It starts in an empty folder of its own, removed afterwards, where
//   `data` leads to the repository's tests/data.
// - The session must end with status 0, with no value left alive (the program checks that for TAL_HEAP_CHECK).
//
// transcript_runner [--update] [--program FILE] [--seconds N] [FILE or FOLDER...]
//   --update rewrites the expected output in place; read the difference before you commit it. It leaves a file alone
//   in which text would be lost that may be somebody's and no old output.

#include "process.h"

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <mutex>
#include <sstream>
#include <thread>

namespace fs = std::filesystem;

namespace {

struct step {
    std::string shown;     // the statement's lines as the file has them
    std::string statement; // as one line
    std::string expected;
    std::string blank; // empty lines before the next statement
    std::string actual;
    int line = 0;
};

struct transcript {
    std::string preface;
    std::vector<step> steps;
    bool talric = false;
};

// Moves the empty lines at the end of `text` to the answer.
std::string split_blank_end(std::string& text) {
    size_t end = text.size();
    while (end > 0 && text[end - 1] == '\n' && (end == 1 || text[end - 2] == '\n')) --end;
    std::string blank = text.substr(end);
    text.resize(end);
    return blank;
}

transcript read_transcript(const fs::path& path) {
    transcript result;
    std::ifstream file(path);
    std::string line;
    bool in_statement = false;
    for (int number = 1; std::getline(file, line); ++number) {
        if (line.starts_with("t)") && result.steps.empty()) result.talric = true;
        if (line.starts_with(result.talric ? "t)" : "q)")) {
            result.steps.push_back({.shown = line + "\n", .statement = line.substr(2), .line = number});
            in_statement = true;
        } else if (in_statement && line.starts_with(".)")) {
            result.steps.back().shown += line + "\n";
            result.steps.back().statement += " " + line.substr(2);
        } else {
            in_statement = false;
            (result.steps.empty() ? result.preface : result.steps.back().expected) += line + "\n";
        }
    }
    for (step& s : result.steps) s.blank = split_blank_end(s.expected);
    return result;
}

// After each statement the session prints a line that no test would, so that we know whose output is whose.
std::string marker(size_t i) { return "~~ end of statement " + std::to_string(i) + " ~~"; }

std::string session_input(const transcript& script) {
    std::string input;
    for (size_t i = 0; i < script.steps.size(); ++i) {
        input += script.steps[i].statement;
        if (script.talric) input += "\n(println \"" + marker(i) + "\")\n";
        else input += "\n\\\n-1\"" + marker(i) + "\";\n"; // the backslash leaves the debug prompt
    }
    return input;
}

bool is_trace_line(std::string_view line) {
    return line.starts_with("  [") && line.size() > 3 && std::isdigit(line[3]) && line.find("]  ") != line.npos;
}

std::string without_trace(const std::string& text) {
    std::string kept, line;
    for (std::istringstream stream(text); std::getline(stream, line);)
        if (!is_trace_line(line)) kept += line + "\n";
    return kept;
}

// Gives each statement its part of the output; answers what came after the last one.
std::string attribute_output(transcript& script, const std::string& output) {
    size_t at = 0;
    for (size_t i = 0; i < script.steps.size(); ++i) {
        const std::string mark = marker(i) + "\n";
        const size_t end = output.find(mark, at);
        std::string& actual = script.steps[i].actual;
        if (end == std::string::npos) { // the session ended in this statement
            actual = output.substr(at);
            at = output.size();
        } else {
            actual = output.substr(at, end - at);
            at = end + mark.size();
        }
        if (!actual.empty() && actual.back() != '\n') actual += '\n';
        if (without_trace(script.steps[i].expected) == script.steps[i].expected) actual = without_trace(actual);
        split_blank_end(actual);
    }
    return output.substr(at);
}

std::vector<std::string> lines_of(const std::string& text) {
    std::vector<std::string> lines;
    std::istringstream stream(text);
    for (std::string line; std::getline(stream, line);) lines.push_back(line);
    return lines;
}

// Lines that both sides share stand as they are, the others after "-" (expected) and "+" (got).
std::string difference(const std::string& expected, const std::string& actual) {
    const std::vector<std::string> a = lines_of(expected), b = lines_of(actual);
    size_t head = 0, tail = 0;
    while (head < a.size() && head < b.size() && a[head] == b[head]) ++head;
    while (tail + head < a.size() && tail + head < b.size() && a[a.size() - 1 - tail] == b[b.size() - 1 - tail]) ++tail;
    std::string text;
    auto add = [&](const char* sign, const std::vector<std::string>& lines, size_t from, size_t to) {
        for (size_t i = from; i < to; ++i) {
            if (i == from + 40) {
                text += "  " + std::string(sign) + " ... " + std::to_string(to - i) + " more lines\n";
                break;
            }
            text += "  " + std::string(sign) + " " + lines[i] + "\n";
        }
    };
    add(" ", a, head > 3 ? head - 3 : 0, head);
    add("-", a, head, a.size() - tail);
    add("+", b, head, b.size() - tail);
    add(" ", a, a.size() - tail, std::min(a.size(), a.size() - tail + 3));
    return text;
}

// What stands behind an empty line and is not written by the statement: old output, or meant for the reader.
std::string text_of_unknown_origin(const step& s) {
    const size_t gap = ("\n" + s.expected).find("\n\n");
    const std::string text = gap == std::string::npos ? "" : s.expected.substr(gap + 1);
    return s.actual.find(text) == std::string::npos ? text : "";
}

struct runner {
    fs::path program, data;
    int seconds = 180; // a busy machine, and every check that a compiler can add
    bool update = false;

    // Answers the report of what is wrong; empty when all is well.
    std::string check(const fs::path& path) const {
        transcript script = read_transcript(path);
        if (script.steps.empty()) return path.string() + ": no statement\n";

        std::string folder = (fs::temp_directory_path() / "vorlen-transcript-XXXXXX").string();
        if (!mkdtemp(folder.data())) return path.string() + ": cannot make a folder to run in\n";
        std::error_code ignored;
        fs::create_symlink(data, fs::path(folder) / "data", ignored);

        process_options options;
        options.directory = folder;
        options.seconds = seconds;
        options.environment = {"TAL_HEAP_CHECK=1", "TZ=UTC", "LC_ALL=C.UTF-8", "HOME=" + folder, "QINIT", "LINES",
                               "COLUMNS"};
        const std::vector<std::string> command =
            script.talric ? std::vector<std::string>{(program.parent_path() / "talric").string(), "--lines"}
                          : std::vector<std::string>{program.string(), "-q", "-e", "1"}; // as at a terminal
        const process_outcome outcome = run_process(command, session_input(script), options);
        fs::remove_all(folder, ignored);

        const std::string rest = attribute_output(script, outcome.output);
        std::string report;
        if (update) report = rewrite(path, script);
        else
            for (const step& s : script.steps)
                if (s.actual != s.expected)
                    report += path.string() + ":" + std::to_string(s.line) + "\n  " + s.shown +
                              difference(s.expected, s.actual);
        if (outcome.timed_out)
            report += path.string() + ": still running after " + std::to_string(seconds) + " seconds\n";
        else if (outcome.status != 0 || !rest.empty())
            report +=
                path.string() + ": ended with status " + std::to_string(outcome.status) + "\n" + difference("", rest);
        return report;
    }

    static std::string rewrite(const fs::path& path, const transcript& script) {
        std::string text = script.preface, report;
        for (const step& s : script.steps) {
            text += s.shown + s.actual + s.blank;
            if (const std::string lost = text_of_unknown_origin(s); !lost.empty())
                report += path.string() + ":" + std::to_string(s.line) +
                          ": not updated, since this is no output; delete it, or make it a comment\n" +
                          difference(lost, "");
        }
        if (report.empty()) std::ofstream(path) << text;
        return report;
    }
};

std::vector<fs::path> find_transcripts(const std::vector<fs::path>& places) {
    std::vector<fs::path> files;
    for (const fs::path& place : places) {
        if (!fs::is_directory(place)) files.push_back(place);
        else
            for (const fs::directory_entry& entry : fs::recursive_directory_iterator(place))
                if (entry.path().extension() == ".txt") files.push_back(entry.path());
    }
    std::sort(files.begin(), files.end());
    return files;
}

} // namespace

int main(int count, char** arguments) {
    runner run;
    std::vector<fs::path> places;
    const fs::path here = fs::canonical("/proc/self/exe").parent_path();
    run.program = here / "vorlen";
    for (int i = 1; i < count; ++i) {
        const std::string argument = arguments[i];
        if (argument == "--update") run.update = true;
        else if (argument == "--program" && i + 1 < count) run.program = fs::absolute(arguments[++i]);
        else if (argument == "--seconds" && i + 1 < count) run.seconds = std::atoi(arguments[++i]);
        else if (argument.starts_with("-") || !fs::exists(argument)) {
            std::cerr << "usage: transcript_runner [--update] [--program FILE] [--seconds N] [FILE or FOLDER...]\n";
            return 2;
        } else places.push_back(argument);
    }
    const fs::path tests = fs::path(REPOSITORY) / "tests";
    run.data = tests / "data";
    if (places.empty()) places = {tests / "q", tests / "talric"};

    const std::vector<fs::path> files = find_transcripts(places);
    std::atomic<size_t> next = 0, failed = 0;
    std::mutex printing;
    auto work = [&] {
        for (size_t i; (i = next++) < files.size();) {
            const std::string report = run.check(files[i]);
            if (report.empty()) continue;
            ++failed;
            const std::lock_guard lock(printing);
            std::cout << report << std::flush;
        }
    };
    std::vector<std::thread> threads;
    for (unsigned i = 0; i < std::max(1u, std::thread::hardware_concurrency()); ++i) threads.emplace_back(work);
    for (std::thread& thread : threads) thread.join();

    std::cout << "transcripts: " << files.size() - failed << " passed, " << failed << " failed\n";
    return failed ? 1 : 0;
}
