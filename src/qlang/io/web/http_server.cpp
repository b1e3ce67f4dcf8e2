// A request's method chooses the callback; what that leaves goes to the documents (http_documents.cpp). Responses are
// compressed for those who take it.
#include "qlang/io/web/http_server.h"

#include <algorithm>

#include "qlang/io/net/connections.h"
#include "qlang/io/web/http_documents.h"
#include "qlang/io/wire/deflate.h"
#include "qlang/io/wire/encodings.h"
#include "qlang/run/run_text.h"
#include "qlang/show/log.h"
#include "runtime/ascii.h"
#include "vec/vec.h"

namespace {

// Turns a parsed request into the bytes of one response, or decides beforehand whether it may come
// in. q_http_respond picks get, post, head or change by the method; get, post and change look for
// a bound callback, pack target, body and headers into its argument and run it through call. When
// the GET callback is absent or declines, the document lookup answers; POST and the changing
// methods have no such fallback and give 501. Compression happens in get, whose result head
// reuses. Authentication and the body's size are separate entry points, asked before a response is
// made.
constexpr size_t worth_compressing = 2000;

// A status that is not listed reads as Internal Server Error, 200 included, so this serves
// refusals only.
const char* reason(int status) {
    switch (status) {
    case 400: return "Bad Request";
    case 401: return "Unauthorized";
    case 403: return "Forbidden";
    case 404: return "Not Found";
    case 413: return "Payload Too Large";
    case 431: return "Request Header Fields Too Large";
    case 501: return "Not Implemented";
    default: return "Internal Server Error";
    }
}

// first_lines starts with the status but may carry whole header lines after it, as
// q_http_challenge does. It must not end in a line break, since one is added here.
ref plain(const std::string& first_lines, std::string_view body) {
    return tal_charv("HTTP/1.1 " + first_lines + "\r\nContent-Type: text/plain\r\nContent-Length: " +
                     std::to_string(body.size()) + "\r\nConnection: close\r\n\r\n" + std::string(body));
}

// ---- callbacks ---------------------------------------------------------------------------------

std::optional<ref> handler(std::string_view name) {
    // An unbound name gives nothing, which callers tell apart from a callback that is there and
    // fails.
    tal_t* bound = q_env_peek(tal_sym_intern(name));
    if (bound) return share(bound);
    return std::nullopt;
}

// One leading slash goes: `/trade?x=1` becomes `trade?x=1`, and a target without a slash stays
// whole.
ref target_text(const q_http_head& request) {
    return tal_charv(request.target.substr(request.target.starts_with('/')));
}

// Strangers choose these names, and symbols stay. A program has one for each header that it looks for, but perhaps not
// before it looks: so some short names become symbols, later ones only pass when they are symbols already.
int64_t name_symbol(std::string_view name) { // -1: none
    // A longer name is never made a symbol here, but still passes when it is one already.
    constexpr size_t short_enough = 64;
    static int left = 500;
    const int64_t known = tal_sym_find(name);
    // Once 500 names have been added, left is 0 and an unknown name gives -1; header_dictionary
    // then leaves that header out.
    if (known >= 0 || !left || name.size() > short_enough) return known;
    --left;
    return tal_sym_intern(name);
}

// `more`: what a callback's other arguments do not say. No header's name has a colon, so no client can send it.
struct q_http_part {
    std::string_view name;
    ref value;
};
// Names and values grow in step, so that a place in one list belongs to the same place in the
// other; a header without a symbol is skipped in both. A list that has failed is left alone, and
// its failure goes on into tal_dict_new.
ref header_dictionary(const q_http_head& request, q_http_part more = {}) {
    ref names = tal_vec_new(TAL_SYM, int64_t(request.headers.size()) + 1),
        values = tal_list_new(int64_t(request.headers.size()) + 1);
    const auto add = [&](int64_t name, ref value) {
        if (!names.failed()) names = tal_vec_append(std::move(names), &name);
        if (!values.failed()) values = tal_list_push(std::move(values), std::move(value));
    };
    for (const q_http_header& header : request.headers)
        if (const int64_t name = name_symbol(header.name); name >= 0) add(name, tal_charv(header.value));
    // Interned without name_symbol and its limit, because this name comes from our own code and
    // not from a client.
    if (more.value) add(tal_sym_intern(more.name), std::move(more.value));
    return tal_dict_new(std::move(names), std::move(values));
}

ref with_headers(ref first, const q_http_head& request, q_http_part more = {}) {
    return tal_list_push(tal_list_push(tal_list_new(2), std::move(first)), header_dictionary(request, std::move(more)));
}

// What the handler answers is the whole response. Nothing: it leaves the request to others.
std::optional<ref> call(const char* name, const ref& function, const ref& argument, bool may_decline) {
    // Callers hand over their argument without looking at it; one that could not be built ends
    // here as a 500, before the callback runs.
    if (argument.failed()) return q_http_status(500);
    ref answer = q_ctx_whole(q_apply1(function, argument));
    std::string_view text;
    // Text of another type is copied, so that a successful answer is a char vector in either case.
    if (q_text_of(answer, &text)) return answer->type == TAL_CHARV ? std::move(answer) : tal_charv(text);
    // Without may_decline a null goes on to the 500 below, so that call then always returns a
    // value. post and change depend on this, as they dereference the result unchecked.
    if (may_decline && tal_is_null(answer)) return std::nullopt;
    const std::string head = "http: " + std::string(name) + " returned ";
    if (!answer.failed()) q_log(head + "a non-string - sending 500");
    q_ctx_log_failure(head + "an error - sending 500", answer);
    q_ipc_trace(answer);
    return q_http_status(500);
}

// ---- compressed responses ----------------------------------------------------------------------

// One of the codings that a client lists, as in `deflate, gzip;q=0.5`. A weight of 0 refuses it.
bool wants_gzip(std::string_view item) {
    // Without a semicolon find gives npos, which min turns into the length: `gzip` is then all
    // name, with empty parameters.
    const size_t parameters = std::min(item.find(';'), item.size());
    if (!is_same_word(trim(item.substr(0, parameters)), "gzip")) return false;
    const std::string_view rest = item.substr(parameters);
    // A spelling that does not occur is npos, the largest value, so min picks the one that does.
    // For `;q=0.5` this is 1, and the value below is `0.5`.
    const size_t weight = std::min(rest.find("q="), rest.find("Q="));
    if (weight == rest.npos) return true;
    const std::string_view value = trim(rest.substr(weight + 2));
    // No number is parsed: `1` and `0.5` pass, while `0` and `0.000` refuse, as they have no digit
    // but 0.
    return !value.starts_with('0') || (value.starts_with("0.") && value.find_first_of("123456789") != value.npos);
}

// Goes through the list until one item takes gzip. A client that sends no Accept-Encoding gets the
// response as it is.
bool accepts_gzip(const q_http_head& request) {
    const q_http_header* codings = request.find("Accept-Encoding");
    if (!codings) return false;
    for (std::string_view rest = codings->value; !rest.empty();) {
        const size_t end = std::min(rest.find(','), rest.size());
        if (wants_gzip(rest.substr(0, end))) return true;
        // The last item has no comma after it: end is then the whole length, and end + 1 would go
        // past it.
        rest.remove_prefix(std::min(end + 1, rest.size()));
    }
    return false;
}

// Works on finished bytes, since a callback's answer is a whole response with a head of its own.
// It comes back unchanged when the head cannot be read, when the body is encoded already, or when
// it is too short: 1999 bytes stay plain, 2000 are packed.
ref compressed(ref response) {
    std::string_view text;
    q_text_of(response, &text);
    q_http_head head;
    if (!q_http_read_answer_head(text, &head) || head.find("Transfer-Encoding") || head.find("Content-Encoding") ||
        text.size() - head.size < worth_compressing)
        return response;
    const std::string_view body = text.substr(head.size);
    const ref packed = q_gz_deflate(q_bytes(body), 6);
    // The plain response is still good, so a failure to pack is not reported.
    if (packed.failed()) return response;
    std::string out(text.substr(0, text.find("\r\n") + 2));
    // Content-Length counted the plain body, so it is dropped here and written below with the
    // packed size.
    for (const q_http_header& header : head.headers)
        if (!is_same_word(header.name, "Content-Length"))
            out.append(header.name).append(": ").append(header.value).append("\r\n");
    out += "Content-Length: " + std::to_string(packed->len) + "\r\nContent-Encoding: gzip\r\n\r\n";
    return tal_charv(out.append(chars_of(packed)));
}

// ---- methods -----------------------------------------------------------------------------------

ref get(const q_http_head& request) {
    // A wish to change the protocol is refused before the callback or the documents are asked.
    if (request.find("Upgrade")) return q_http_status(501);
    if (const std::optional<ref> function = handler(".z.ph")) {
        std::optional<ref> answer = call(".z.ph", *function, with_headers(target_text(request), request), true);
        if (answer) return accepts_gzip(request) ? compressed(std::move(*answer)) : std::move(*answer);
    }
    // Reached without a callback, or when it returned null.
    ref document = q_http_document(request.target);
    return accepts_gzip(request) ? compressed(std::move(document)) : std::move(document);
}

// The body is the first element of the argument, so the target travels among the headers as
// `:path`.
ref post(const q_http_head& request, std::string_view body) {
    const std::optional<ref> function = handler(".z.pp");
    if (!function) return q_http_status(501);
    return *call(".z.pp", *function, with_headers(tal_charv(body), request, {":path", target_text(request)}), false);
}

// A load balancer asks so whether a page is there.
ref head(const q_http_head& request) {
    // The GET runs in full, callback included, so that the head is the one that a GET would get,
    // with the length of the body that is cut off below.
    const ref answer = get(request);
    std::string_view text;
    q_text_of(answer, &text);
    const size_t end = text.find("\r\n\r\n");
    // The 4 characters are the last header's line break and the empty line that closes the head.
    // An answer without them goes out whole.
    return end == text.npos ? answer.share() : tal_charv(text.substr(0, end + 4));
}

constexpr std::string_view changing[] = {"PUT", "PATCH", "DELETE", "OPTIONS"};
bool changes(std::string_view method) { return std::ranges::find(changing, method) != std::end(changing); }

// The argument has three elements: the method as a symbol, the target, and the headers with the
// body among them as `:body`. Interning the method adds four symbols at most, since q_http_respond
// lets only those in `changing` come here.
ref change(const q_http_head& request, std::string_view body) {
    const std::optional<ref> function = handler(".z.pm");
    if (!function) return q_http_status(501);
    ref argument = tal_list_push(tal_list_new(3), tal_sym(tal_sym_intern(request.method)));
    argument = tal_list_push(std::move(argument), target_text(request));
    ref headers = header_dictionary(request, {":body", tal_charv(body)});
    return *call(".z.pm", *function, tal_list_push(std::move(argument), std::move(headers)), false);
}

} // namespace

// `GET /` passes; `get /` and a text that begins with a blank do not, nor does a start that ends
// before its first blank.
bool q_http_is_request(std::string_view start) {
    const size_t blank = start.find(' ');
    return blank != start.npos && blank > 0 &&
           std::all_of(start.begin(), start.begin() + blank, [](char c) { return c >= 'A' && c <= 'Z'; });
}

int q_http_body_size(const q_http_head& request, size_t* size) {
    *size = 0;
    if (request.method != "POST" && !changes(request.method)) return 200; // others are answered without it
    if (request.find("Transfer-Encoding")) return 400;
    // A size is handed out only after this test; on a refusal it stays 0.
    if (request.body_size > q_http_body_limit) return 413;
    *size = size_t(request.body_size);
    return 200;
}

bool q_http_credentials(const q_http_head& request, std::string* user, std::string* password) {
    const q_http_header* header = request.find("Authorization");
    // The 6 characters take in the blank after the scheme. A match also means that the value is
    // long enough for the substr(6) below.
    if (!header || !is_same_word(header->value.substr(0, 6), "basic ")) return false;
    const ref coded = tal_charv(trim(header->value.substr(6)));
    if (coded.failed()) return false;
    const ref both = q_dotq_atob_fn(coded);
    if (both.failed()) return false;
    const std::string_view text = chars_of(both);
    // The first colon divides: `a:b:c` is user `a` with password `b:c`. When there is none, user
    // and password stay untouched.
    const size_t colon = text.find(':');
    if (colon == text.npos) return false;
    *user = text.substr(0, colon);
    *password = text.substr(colon + 1);
    return true;
}

ref q_http_status(int status) {
    const std::string line = std::to_string(status) + " " + reason(status);
    return plain(line, line + "\n");
}

ref q_http_challenge() {
    return plain("401 Unauthorized\r\nWWW-Authenticate: Basic realm=\"vorlen\"", "401 Unauthorized\n");
}

std::optional<ref> q_http_authenticate(const q_http_head& request, bool* decided) {
    // At first `decided` says only that the callback exists; status 4 alone takes it back below.
    // Responses that refuse are therefore returned with it true.
    const std::optional<ref> function = handler(".z.ac");
    *decided = function.has_value();
    if (!function) return std::nullopt;
    const ref argument = with_headers(target_text(request), request);
    if (argument.failed()) return q_http_status(500);
    const ref answer = q_ctx_whole(q_apply1(*function, argument));
    const auto refuse = [&](const char* what) {
        const std::string text = "http: .z.ac returned " + std::string(what) + " - 500";
        if (answer.failed()) q_ctx_log_failure(text, answer);
        else q_log(text);
        q_ipc_trace(answer);
        return q_http_status(500);
    };
    if (answer.failed()) return refuse("an error");
    // Expected is a list of two, a status and a text. The text must be there even for a status
    // that makes no use of it.
    std::string_view text;
    if (answer->type != TAL_LIST || answer->len != 2 || !q_text_of(tal_items(answer)[1], &text))
        return refuse("a malformed value");
    const tal_t* status = tal_items(answer)[0];
    if (status->type != -TAL_U8 && status->type != -TAL_CHARV && !q_type_is_int_atom(status))
        return refuse("a malformed value");
    // 0 asks for a password, 1 lets the request in, 2 sends the callback's text as the whole
    // response, and 4 leaves the choice to the password check, as if there were no callback.
    switch (q_type_as_i64(status)) {
    case 0: return q_http_challenge();
    case 1: return std::nullopt;
    case 2: return tal_charv(text);
    case 4: *decided = false; return std::nullopt;
    default: return refuse("an unknown status");
    }
}

// The body counts for POST and the methods in `changing`, the same ones for which q_http_body_size
// gives a size.
ref q_http_respond(const q_http_head& request, std::string_view body) {
    const std::string_view method = request.method;
    if (method == "GET") return get(request);
    if (method == "POST") return post(request, body);
    if (method == "HEAD") return head(request);
    return changes(method) ? change(request, body) : q_http_status(501);
}
