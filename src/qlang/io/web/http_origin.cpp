// Whose page asks? A browser sends its reader's requests for pages of any site, also to us. Only our own may run texts.
#include <unistd.h>

#include "qlang/io/net/connections.h"
#include "qlang/io/web/http_documents.h"
#include "qlang/io/web/http_message.h"
#include "runtime/ascii.h"
#include "runtime/socket.h"
#include "vec/vec.h"

namespace {

std::string header(tal_t* headers, std::string_view name) { // in lower case; empty for none
    const tal_t *names = tal_dict_keys(headers), *values = tal_dict_vals(headers);
    std::string_view text;
    for (int64_t i = 0; i < names->len; ++i) {
        if (!is_same_word(tal_sym_text(tal_sym_at(names, i)), name)) continue;
        const ref value = collection_elem(const_cast<tal_t*>(values), i);
        if (!q_text_of(value, &text)) return "";
        return in_lower_case(std::string(text));
    }
    return "";
}

std::string own_name() {
    char name[256] = "";
    gethostname(name, sizeof name - 1);
    return name;
}

// The name with its domain. Asked for once, as the system may have to ask others and wait for them.
const std::string& own_full_name() {
    static const std::string name = [] {
        uint32_t address;
        return tal_sock_resolve4(own_name().c_str(), &address) ? "" : in_lower_case(tal_sock_host_name(address));
    }();
    return name;
}

// A foreign site can give its own name our address, and then counts as the same site as we.
bool is_own_host(std::string_view host) {
    if (host.empty() || host[0] == '[') return true;
    host = host.substr(0, host.find(':'));
    const std::string name = in_lower_case(own_name());
    return host.find_first_not_of("0123456789.") == host.npos || host == "localhost" || host == name ||
           host == name.substr(0, name.find('.')) || host == own_full_name();
}

bool asks_for_password() {
    const q_connection* c = q_ipc_current();
    return (c && c->needs_password) || q_ipc_callback(".z.pw") || q_ipc_callback(".z.ac");
}

// `origin`: the site of the page that asks; programs have none.
bool is_own(const std::string& origin, const std::string& host) {
    if (!origin.empty() && origin != "http://" + host && origin != "https://" + host) return false;
    return asks_for_password() || is_own_host(host);
}

// `.h.sites` holds one of them, or a list.
bool is_welcome(const std::string& origin) {
    tal_t* sites = q_env_peek(tal_sym_intern(".h.sites"));
    std::string_view text;
    if (q_text_of(sites, &text)) return in_lower_case(std::string(text)) == origin;
    for (int64_t i = 0; sites && sites->type >= 0 && i < sites->len; ++i) {
        const ref site = collection_elem(sites, i);
        if (q_text_of(site, &text, Q_TEXT_SYMBOLS) && in_lower_case(std::string(text)) == origin) return true;
    }
    return false;
}

} // namespace

bool q_http_may_talk(const q_http_head& request) {
    const auto value = [&](std::string_view name) {
        const q_http_header* header = request.find(name);
        return in_lower_case(std::string(header ? header->value : ""));
    };
    const std::string origin = value("Origin");
    return origin.empty() || is_welcome(origin) || is_own(origin, value("Host"));
}

// `.Q.c.own_page headers`
ref q_http_own_page_fn(tal_t* headers) {
    if (!headers || headers->type != TAL_DICT) return q_err(Q_ERR_TYPE);
    if (const tal_t* names = tal_dict_keys(headers); names->type != TAL_SYM && names->len) return q_err(Q_ERR_TYPE);
    const std::string site = header(headers, "Sec-Fetch-Site"), origin = header(headers, "Origin"),
                      host = header(headers, "Host");
    if (!site.empty() && site != "same-origin" && site != "none") return tal_bool(false);
    return tal_bool(is_own(origin, host));
}
