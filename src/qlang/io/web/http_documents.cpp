// A request's target is decoded first and judged then, since what it hides may lead out of the root. What is served is
// a plain file, which is opened once and looked at afterwards, so that none can take its place between.
#include "qlang/io/web/http_documents.h"

#include <algorithm>
#include <cstring>
#include <fcntl.h>
#include <string>
#include <sys/stat.h>

#include "qlang/io/files/named_files.h"
#include "qlang/io/web/http_server.h"
#include "qlang/values/globals.h"
#include "runtime/ascii.h"
#include "runtime/file.h"
#include "vec/vec.h"

namespace {

// Exactly 32 MiB still goes out; one byte more makes read_document answer 500 before it sets
// memory aside for the content.
constexpr off_t largest = 32 << 20;

constexpr std::string_view page = R"(<!doctype html>
<meta charset="utf-8">
<title>vorlen</title>
<link rel="stylesheet" href="style.css">
<link rel="icon" href="favicon.ico">
<main>
  <h1>vorlen</h1>
  <p>This is the built-in default page, baked into the binary and served
     because no <code>./html</code> directory was found beside the process.
     Create one (with an <code>index.html</code>) to serve your own pages.</p>
</main>
)";

constexpr std::string_view style = R"(:root { color-scheme: light dark; }
body { font: 16px/1.5 system-ui, sans-serif; max-width: 40rem; margin: 4rem auto; padding: 0 1rem; }
h1 { font-weight: 700; }
code { background: rgba(127,127,127,.18); padding: .1em .3em; border-radius: .25em; }
)";

// A bitmap of 16 by 16 pixels, blue, green, red and opacity each, from the lowest row up, and a mask that hides nothing.
std::string icon() {
    // Drawn from the top down, while the loop below walks from row 15 to row 0, as a bitmap stores
    // its lowest row first.
    constexpr const char* rows[16] = {"................", "................", ".##..........##.", ".###........###.",
                                      "..##........##..", "..###......###..", "...##......##...", "...###....###...",
                                      "....##....##....", "....###..###....", ".....##..##.....", ".....######.....",
                                      "......####......", "......####......", ".......##.......", "................"};
    // Lowest byte first: number(1128, 4) gives 68 04 00 00 in hex, and the pixel 0xff0f766e comes
    // out as blue 6e, green 76, red 0f, opacity ff.
    const auto number = [](uint32_t value, int bytes) {
        std::string text;
        for (int i = 0; i < bytes; ++i) text += char(value >> 8 * i);
        return text;
    };
    std::string bytes = number(0, 2) + number(1, 2) + number(1, 2); // an icon with one image
    // 1128 is the size of the image: 40 bytes of header, 16 * 16 * 4 = 1024 of pixels and 64 of
    // mask. It starts at 22, behind 6 bytes of file header and this entry of 16. Whoever changes
    // the picture's size has to change these too.
    bytes += "\x10\x10" + number(0, 2) + number(1, 2) + number(32, 2) + number(1128, 4) + number(22, 4);
    // The height reads 32 for 16 rows, because the format counts the rows of pixels and those of
    // the mask together.
    bytes += number(40, 4) + number(16, 4) + number(32, 4) + number(1, 2) + number(32, 2) + std::string(24, 0);
    for (int row = 15; row >= 0; --row)
        for (int column = 0; column < 16; ++column)
            bytes += rows[row][column] == '#' ? number(0xff0f766e, 4) : number(0, 4);
    // A mask row has 16 bits but is padded to 4 bytes, so 16 rows take 64.
    return bytes + std::string(64, 0);
}

bool is_printable(std::string_view text) {
    // The bytes are taken as unsigned, so those of UTF-8 letters, 128 and up, pass. Line ends
    // fail, which would otherwise start a new header line, and so does a zero byte, at which open
    // would cut the name short.
    return std::all_of(text.begin(), text.end(), [](unsigned char c) { return c >= ' ' && c != 127; });
}

int digit(char c) {
    const char* digits = "0123456789abcdef";
    // strchr also finds the zero that ends the digits, so without the test for c a zero byte would
    // count as 16.
    const char* found = c ? strchr(digits, tolower(uint8_t(c))) : nullptr;
    return found ? int(found - digits) : -1;
}

// Decodes once: `%2e` becomes a dot, `%252e` becomes the text `%2e` and stays so.
bool decode(std::string_view text, std::string* out) {
    for (size_t i = 0; i < text.size(); ++i) {
        if (text[i] != '%') {
            *out += text[i];
            continue;
        }
        // Both digits must be there: `%41` at the end is read, `%4` is refused.
        if (i + 2 >= text.size() || digit(text[i + 1]) < 0 || digit(text[i + 2]) < 0) return false;
        *out += char(digit(text[i + 1]) * 16 + digit(text[i + 2]));
        i += 2;
    }
    // Length and characters are judged after decoding, so `%0a` is refused here like a bare line
    // end. At most 1023 bytes pass.
    return out->size() < 1024 && is_printable(*out);
}

// It leads nowhere but down from the root.
bool is_safe(std::string_view path) {
    if (path.find_first_of(":\\") != path.npos) return false;
    // Looks at whole parts between slashes: `a/../b` is refused at its second part, while `a..b`
    // passes.
    for (size_t start = 0; start <= path.size();) {
        const size_t end = std::min(path.find('/', start), path.size());
        const std::string_view part = path.substr(start, end - start);
        if (part == "." || part == "..") return false;
        start = end + 1;
    }
    return true;
}

// A text that .h holds under a name, when it can go into a header or a path.
std::string setting(const tal_t* value, size_t most, const char* otherwise) {
    std::string_view text;
    return q_text_of(value, &text) && !text.empty() && text.size() <= most && is_printable(text) ? std::string(text)
                                                                                                 : otherwise;
}

std::string content_type(std::string_view path) {
    constexpr const char* unknown = "application/octet-stream";
    const size_t dot = path.rfind('.');
    tal_t* types = q_env_peek(tal_sym_intern(".h.ty"));
    if (dot == path.npos || !q_type_is_dict(types)) return unknown;
    const std::string extension = in_lower_case(std::string(path.substr(dot + 1)));
    // An extension without a symbol can't be a key of `.h.ty`, so the search may end here.
    const int64_t known = tal_sym_find(extension); // a stranger's text makes no symbol
    if (known < 0) return unknown;
    const ref key = tal_sym(known);
    const std::optional<ref> type = tal_dict_get(types, key);
    return type ? setting(*type, 63, unknown) : unknown;
}

std::string head_of(std::string_view path, int64_t size) {
    return "HTTP/1.1 200 OK\r\nContent-Type: " + content_type(path) + "\r\nContent-Length: " + std::to_string(size) +
           "\r\nConnection: close\r\n\r\n";
}

// 200 with the content, behind a response's head or alone; 404 or 500.
int read_document(std::string_view path, bool with_head, ref* out) {
    const std::string root = setting(q_env_peek(tal_sym_intern(".h.HOME")), 1023, "html");
    const std::string name = root + "/" + std::string(path);
    // A refused path opens nothing and so ends in the same 404 as a missing file.
    const tal_file file(is_safe(path) ? open(name.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK) : -1); // no pipe holds us
    struct stat about;
    // A directory can be opened for reading too; the test for a regular file turns it away.
    if (!file || fstat(file.get(), &about) != 0 || !S_ISREG(about.st_mode)) return 404;
    if (about.st_size > largest) return 500;
    const std::string head = with_head ? head_of(path, about.st_size) : "";
    *out = tal_vec_of_len(TAL_CHARV, int64_t(head.size()) + about.st_size);
    if (out->failed()) return 500;
    uint8_t* content = std::copy(head.begin(), head.end(), tal_data<uint8_t>(*out));
    // The head has already promised a length, so a file that shrank since fstat gives 500 rather
    // than a short body. If it grew, the part up to the old size is sent.
    return q_io_read_at(file.get(), content, about.st_size, 0) == about.st_size ? 200 : 500;
}

} // namespace

ref q_http_document(std::string_view target) {
    // The query is cut off before decoding, so `/a.css?v=1` asks for `a.css`, but a `%3F` remains
    // part of the name.
    target = trim_start(target.substr(0, target.find_first_of("?#")), "/");
    std::string path;
    if (!decode(target, &path)) return q_http_status(404);
    // `docs/` becomes `docs/index.html`; `docs` without the slash names the directory itself and
    // gets 404.
    if (path.empty() || path.ends_with('/')) path += "index.html";
    ref response;
    const int status = read_document(path, true, &response);
    if (status == 200) return response;
    const std::string built_in = path == "index.html"    ? std::string(page)
                                 : path == "style.css"   ? std::string(style)
                                 : path == "favicon.ico" ? icon()
                                                         : "";
    // Files come first, and a built-in stands in just for a 404: an index.html that is too large
    // still answers 500 instead of hiding behind the default page.
    if (status != 404 || built_in.empty()) return q_http_status(status);
    return tal_charv(head_of(path, int64_t(built_in.size())) + built_in);
}

// `.Q.c.rd`: a document's content, `::` when there is none that may be read.
ref q_http_read_doc_fn(tal_t* x) {
    std::string_view path;
    ref content;
    // Here the path comes from q code and is not decoded: a `%20` in it is looked up as these
    // three characters.
    if (!q_text_of(x, &path) || path.empty() || path.size() > 1023 || !is_printable(path)) return tal_null();
    return read_document(path, false, &content) == 200 ? std::move(content) : tal_null();
}
