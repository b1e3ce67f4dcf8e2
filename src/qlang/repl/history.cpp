// A record is `time TAB status TAB ms TAB text` and the mark; the text may contain tabs and line feeds.
#include "qlang/repl/history.h"

#include <cstdlib>
#include <sys/stat.h>
#include <unistd.h>
#include <vector>

#include "qlang/run/run_text.h"
#include "qlang/show/value_text.h"
#include "qlang/values/settings.h"
#include "runtime/file.h"
#include "vec/atom.h"

namespace {

// Keeps typed lines in a log file that outlives the session. Opening sets the path, loads the
// newest records into the editor's history and then hooks the logger to the end of each line. The
// logger builds one record and appends it under the lock that loading takes too. Both depend on
// the path and on one flag, which stays false once a load or an append has failed.
constexpr std::string_view header = "time\tstatus\tms\tquery\n", mark = "NSL888\n";
constexpr size_t most_records = 10'000, kept_records = 5'000;
constexpr int64_t most_bytes = 16 << 20;

std::string path;
bool logging = false;

tal_file open_locked() {
    return tal_file_open_locked(path.c_str(), TAL_FILE_READ | TAL_FILE_WRITE | TAL_FILE_CREATE | TAL_FILE_PRIVATE);
}

bool append(const std::string& record) {
    const tal_file file = open_locked();
    if (!file) return false;
    const int64_t size = lseek(file.get(), 0, SEEK_END);
    char last = '\n';
    if (size > 0 && pread(file.get(), &last, 1, size - 1) != 1) return false;
    // What a full disk cut short ends here, or it would swallow this record.
    const std::string text = std::string(size == 0 ? header : last == '\n' ? "" : mark) + record;
    return tal_file_write(file, text.data(), text.size()) == TAL_OK;
}

void log_line(std::string_view text, std::string_view status, int64_t ms) {
    if (!logging) return;
    const ref now = tal_timestamp(q_now_ns(true));
    text_out time;
    q_fmt_atom(time, now);
    std::string record = time.finish().substr(0, 23) + '\t'; // to the millisecond
    // A tab here would shift the fields, as text_of finds the text by counting three tabs.
    for (char c : status) record += uint8_t(c) < 32 ? ' ' : c;
    record += "\t" + std::to_string(ms) + "\t";
    record.append(text).append(mark);
    logging = append(record);
}

// The views point into `text`, which has to outlive them. Each keeps its mark, so load can write
// it back unchanged; a tail without a mark is left out.
std::vector<std::string_view> records_of(std::string_view text) {
    std::vector<std::string_view> out;
    for (size_t at = 0, end; (end = text.find(mark, at)) != text.npos; at = end + mark.size()) {
        if (text.substr(at).starts_with(header)) at += header.size();
        out.push_back(text.substr(at, end + mark.size() - at));
    }
    return out;
}

std::string_view text_of(std::string_view record) {
    for (int field = 0; field < 3; ++field) {
        const size_t tab = record.find('\t');
        if (tab == record.npos) return {};
        record.remove_prefix(tab + 1);
    }
    // The mark holds no tab, so it is still there after three fields are gone and the subtraction
    // cannot wrap.
    return record.substr(0, record.size() - mark.size());
}

// Logs of before had bare lines with zero bytes between. The old file stays, under another name.
bool convert(std::string* text) {
    const std::string backup = path + ".bak";
    // A backup that already exists is never overwritten.
    if (tal_path_is(backup.c_str()) == TAL_PATH_NONE) {
        const tal_file copy = tal_file_open(backup.c_str(), TAL_FILE_WRITE | TAL_FILE_CREATE | TAL_FILE_PRIVATE);
        if (tal_file_write(copy, text->data(), text->size()) != TAL_OK) return false;
    }
    std::string converted(header);
    for (size_t at = 0; at < text->size();) {
        const size_t end = std::min(text->find('\0', at), text->size());
        // Three filler fields put the text where text_of looks for it. Runs of zero bytes add
        // nothing: `a\0\0b` gives two records.
        if (end > at) converted.append("0Np\t?\t0N\t").append(*text, at, end - at).append(mark);
        at = end + 1;
    }
    *text = std::move(converted);
    return tal_file_replace(path.c_str(), *text) == TAL_OK;
}

bool load(tal_hist_t* history) {
    struct stat about;
    // No file yet is a good start: the first append creates it and writes the header.
    if (stat(path.c_str(), &about) != 0) return errno == ENOENT;
    if (!S_ISREG(about.st_mode)) return false;
    const tal_file file = open_locked(); // nobody appends to what is about to be replaced
    const int64_t size = file ? lseek(file.get(), 0, SEEK_END) : -1;
    if (size < 0) return false;
    std::string text(size_t(std::min(size, most_bytes)), '\0');
    if (pread(file.get(), text.data(), text.size(), size - int64_t(text.size())) != ssize_t(text.size())) return false;
    // Reading from the middle most likely starts inside a line, so everything up to the first line
    // feed goes, or the whole text if it has none.
    if (size > most_bytes) text.erase(0, std::min(text.find('\n'), text.size() - 1) + 1);
    if (text.find('\0') != text.npos && !convert(&text)) return false;

    const std::vector<std::string_view> records = records_of(text);
    // With 7,000 records this is 2,000: the newest 5,000 are loaded and the file stays as it is.
    // Only above 10,000 is it cut to those 5,000, so that most starts rewrite nothing.
    const size_t first = records.size() - std::min(records.size(), kept_records);
    for (size_t i = first; i < records.size(); ++i) history->add(text_of(records[i]));
    if (records.size() <= most_records) return true;
    std::string shorter(header);
    for (size_t i = first; i < records.size(); ++i) shorter += records[i];
    return tal_file_replace(path.c_str(), shorter) == TAL_OK;
}

} // namespace

void q_history_open(tal_hist_t* history) {
    const char* home = getenv("HOME");
    path = home && *home ? std::string(home) + "/.qhist" : ".qhist";
    logging = load(history);
    q_ctx_set_line_done(log_line);
}
