// A head is parsed when all of it is there, so its names and values are views into the text that the caller holds.
#include "qlang/io/web/http_message.h"
#include "runtime/ascii.h"
#include "runtime/utf8.h"

#include <algorithm>
#include <cstring>
#include <llhttp.h>
#include <utility>

namespace {

// A 65th header makes on_name stop the parser, which refuses the message.
constexpr size_t most_headers = 64, answer_head_limit = 65'536;

// What llhttp calls while it reads.
struct listener {
    q_http_head* head;
    // Null when just the head is wanted; on_body then drops what it gets.
    std::string* body = nullptr;
    // value_read is false between a header's name and its value; a second value without a new name
    // finds it true and is refused.
    bool to_head_request = false, value_read = true, head_read = false, message_read = false;
};
listener& of(llhttp_t* parser) { return *static_cast<listener*>(parser->data); }

bool names_length(std::string_view header) { return is_same_word(header, "Content-Length"); }

int on_target(llhttp_t* parser, const char* text, size_t n) {
    of(parser).head->target = {text, n};
    return 0;
}

int on_name(llhttp_t* parser, const char* text, size_t n) {
    listener& l = of(parser);
    // Trailers must not join the headers, whose checks are over by then.
    if (l.head_read) return 0; // behind a chunked body
    if (n == 0 || l.head->headers.size() == most_headers) return -1;
    l.head->headers.push_back({{text, n}, {}});
    l.value_read = false;
    if (parser->flags & F_CONTENT_LENGTH && names_length({text, n})) {
        // With the flag set, llhttp would refuse the second line. The count goes back to 0 because
        // digits are added to what is there: 12 said twice would become 1212. on_value then checks
        // that both lines agree.
        parser->flags &= uint16_t(~F_CONTENT_LENGTH); // some say it twice, llhttp reads it once
        parser->content_length = 0;
    }
    return 0;
}

// A line that continues the one before is refused, as others read it in other ways.
int on_value(llhttp_t* parser, const char* text, size_t n) {
    listener& l = of(parser);
    if (l.head_read) return 0;
    if (std::exchange(l.value_read, true)) return -1;
    q_http_header& header = l.head->headers.back();
    header.value = trim({text, n});
    // find gives the first such header, so the first is compared with itself and a later one with
    // the first. The texts must match: `5` and `05` are refused.
    return names_length(header.name) && l.head->find(header.name)->value != header.value ? -1 : 0;
}

int on_head(llhttp_t* parser) {
    listener& l = of(parser);
    l.head_read = true;
    l.head->status = parser->status_code;
    // Kept now, since llhttp changes its own count while it reads the body.
    l.head->body_size = parser->content_length;
    const bool ends = l.to_head_request || parser->status_code == 204 || parser->status_code == 304;
    return ends; // 1: nothing follows, whatever length the head names
}

int on_body(llhttp_t* parser, const char* text, size_t n) {
    std::string* body = of(parser).body;
    if (!body) return 0;
    // The body never outgrows the limit, so the subtraction can't wrap. The -1 reaches feed as
    // HPE_USER, which it reports as too_large.
    if (n > q_http_body_limit - body->size()) return -1;
    body->append(text, n);
    return 0;
}

int on_end(llhttp_t* parser) {
    of(parser).message_read = true;
    return HPE_PAUSED; // what follows is not ours
}

const llhttp_settings_t callbacks = [] {
    llhttp_settings_t s;
    llhttp_settings_init(&s);
    s.on_url = on_target;
    s.on_header_field = on_name;
    s.on_header_value = on_value;
    s.on_headers_complete = on_head;
    s.on_body = on_body;
    s.on_message_complete = on_end;
    return s;
}();

void start(llhttp_t* parser, llhttp_type_t type, listener* l) {
    llhttp_init(parser, type, &callbacks);
    parser->data = l;
}

// Letters of all scripts may stand in an address as they are, which is how curl sends them; llhttp takes ASCII only.
std::string with_plain_address(std::string_view head) {
    std::string plain;
    const std::string_view line = head.substr(0, head.find('\r'));
    if (is_ascii(line)) return plain;
    plain = head;
    // Byte for byte, so that offsets stay the same: a letter of two bytes becomes `xx`.
    // q_http_read_head relies on this when it moves its views back to the real text.
    std::replace_if(
        plain.begin(), plain.begin() + ptrdiff_t(line.size()), [](char c) { return !is_ascii(c); }, 'x');
    return plain;
}

// The head's size; 0 while its end is missing.
size_t head_size(std::string_view text, size_t limit) {
    // The empty line must lie wholly within the limit, its last byte included.
    const size_t end = text.substr(0, limit).find("\r\n\r\n");
    return end == text.npos ? 0 : end + 4;
}

} // namespace

const q_http_header* q_http_head::find(std::string_view name) const {
    const auto found = std::find_if(headers.begin(), headers.end(),
                                    [&](const q_http_header& h) { return is_same_word(h.name, name); });
    return found == headers.end() ? nullptr : &*found;
}

bool q_http_head::lists(std::string_view name, std::string_view word) const {
    const q_http_header* header = find(name);
    std::string_view rest = header ? header->value : "";
    while (!rest.empty()) {
        const size_t end = std::min(rest.find_first_of(" \t,"), rest.size());
        if (is_same_word(rest.substr(0, end), word)) return true;
        // Drops the word and the one separator behind it; at the end there is no separator, hence
        // the min.
        rest.remove_prefix(std::min(end + 1, rest.size()));
    }
    return false;
}

int q_http_read_head(std::string_view text, q_http_head* out) {
    out->size = head_size(text, q_http_head_limit);
    // 0 asks for more bytes, which makes sense just while the limit isn't reached; from 16,384
    // bytes without an end it is 431.
    if (!out->size) return text.size() < q_http_head_limit ? 0 : 431;
    const std::string plain = with_plain_address(text.substr(0, out->size));
    const char* read = plain.empty() ? text.data() : plain.data();
    listener l{out};
    llhttp_t parser;
    start(&parser, HTTP_REQUEST, &l);
    const llhttp_errno_t error = llhttp_execute(&parser, read, out->size);
    // The views may point into `plain`, which dies on return. The same offset in `text` gives the
    // caller's bytes, with the original letters.
    const auto stand_in_text = [&](std::string_view& part) {
        if (part.data()) part = text.substr(size_t(part.data() - read), part.size());
    };
    stand_in_text(out->target);
    for (q_http_header& header : out->headers) {
        stand_in_text(header.name);
        stand_in_text(header.value);
    }
    out->method = text.substr(0, text.find(' '));
    // Judged by head_read and not by the error, as on_end pauses the parser and so a good request
    // may end with an error code too.
    if (!l.head_read) {
        const char* reason = llhttp_get_error_reason(&parser);
        const bool too_long = error == HPE_INVALID_CONTENT_LENGTH && reason && strstr(reason, "overflow");
        return error == HPE_INVALID_METHOD ? 501 : too_long ? 413 : 400;
    }
    // With two blanks, as in `GET  /x`, the target starts one byte later than this and the request
    // is refused.
    const bool one_blank = out->target.data() == text.data() + out->method.size() + 1;
    const auto hosts =
        std::ranges::count_if(out->headers, [](const q_http_header& h) { return is_same_word(h.name, "Host"); });
    return parser.http_major == 1 && one_blank && hosts < 2 ? 200 : 400;
}

bool q_http_read_answer_head(std::string_view text, q_http_head* out) {
    out->size = head_size(text, answer_head_limit);
    listener l{out};
    llhttp_t parser;
    start(&parser, HTTP_RESPONSE, &l);
    llhttp_execute(&parser, text.data(), out->size);
    return l.head_read;
}

// ---- answers -------------------------------------------------------------------------------------------------------

struct q_http_answer::reader {
    // The parser points to `l`, and `l` to members of the answer, so neither may change its
    // address while reading goes on.
    llhttp_t parser;
    listener l;
};

q_http_answer::q_http_answer(bool to_head_request) : reading(std::make_unique<reader>()) {
    reading->l = {&about, &body, to_head_request};
}
q_http_answer::~q_http_answer() = default;

q_http_answer::state q_http_answer::feed(std::string_view bytes) {
    listener& l = reading->l;
    if (l.message_read) return done;
    std::string rest;
    while (!l.head_read) {
        head_text += bytes;
        bytes = {};
        about.size = head_size(head_text, answer_head_limit);
        if (!about.size) return head_text.size() < answer_head_limit ? more : too_large;
        // `rest` lives outside the loop because `bytes` will view it. head_text is cut to the head
        // and must then stay unchanged, as the headers are views into it.
        rest = head_text.substr(about.size);
        head_text.resize(about.size);
        start(&reading->parser, HTTP_RESPONSE, &l);
        llhttp_execute(&reading->parser, head_text.data(), head_text.size());
        if (!l.head_read) return malformed;
        // After a 100 the loop starts afresh with what followed, so a 100 and a 200 that arrive in
        // one piece are both handled in this call. 101 is final, since another protocol follows
        // it.
        if (about.status / 100 == 1 && about.status != 101) { // the real one is still to come
            head_text = std::move(rest);
            about = {};
            l = {&about, &body, l.to_head_request};
            continue;
        }
        if (l.message_read) return done; // the length is that of what a GET would bring
        bytes = rest;
    }
    // A coding that is not the chunked one leaves the end of the body to guesses.
    const q_http_header* coding = about.find("Transfer-Encoding");
    // The last coding counts: `gzip, chunked` passes, `gzip` alone doesn't. Without a comma, rfind
    // gives npos, and npos + 1 is 0, the whole value.
    if (coding && !is_same_word(trim(coding->value.substr(coding->value.rfind(',') + 1)), "chunked")) return malformed;
    // An announced length is refused before its body is collected; a chunked body is measured by
    // on_body as it grows.
    if (!coding && about.body_size > q_http_body_limit) return malformed;
    if (bytes.empty()) return more;
    const llhttp_errno_t error = llhttp_execute(&reading->parser, bytes.data(), bytes.size());
    // Asked before the error, because a whole message ends in HPE_PAUSED.
    if (l.message_read) return done;
    if (error == HPE_USER) return too_large;
    return error == HPE_OK ? more : malformed;
}

q_http_answer::state q_http_answer::end() {
    listener& l = reading->l;
    if (!l.head_read) return malformed;
    // A body without length or chunks is complete when the stream ends, and llhttp then calls
    // on_end. One that was cut short leaves message_read false.
    llhttp_finish(&reading->parser);
    return l.message_read ? done : malformed;
}
