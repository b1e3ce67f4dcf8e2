/*
 * Copies text into XML one UTF-8 character at a time, escaping the two characters that would start
 * markup and replacing those XML can't hold.
 */
#include "qlang/io/formats/xml_text.h"

#include <algorithm>

#include "qlang/values/items.h"
#include "runtime/utf8.h"
#include "vec/vec.h"

namespace {

bool can_stand(const tal_utf8_char& c) {
    if (c.code < 32) return c.code == '\t' || c.code == '\n' || c.code == '\r';
    return c.valid && c.code != 0xfffe && c.code != 0xffff;
}

} // namespace

ref q_xml_text(tal_t* x) {
    std::string_view text;
    if (!q_text_of(x, &text)) return q_err(Q_ERR_TYPE);
    std::string out;
    // Each round drops the bytes it decoded, so "a&b" takes three rounds.
    for (size_t bytes; !text.empty(); text.remove_prefix(bytes)) {
        const tal_utf8_char c = tal_utf8_first(text);
        bytes = c.bytes;
        if (c.code == '&') out += "&amp;";
        else if (c.code == '<') out += "&lt;";
        else out += can_stand(c) ? text.substr(0, bytes) : "\uFFFD";
    }
    return tal_charv(out);
}
