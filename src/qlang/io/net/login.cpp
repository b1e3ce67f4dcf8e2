// Who may log in: what the password file says, and then the function .z.pw.
#include <algorithm>
#include <filesystem>
#include <vector>

#include "ops/items/item_text.h"
#include "qlang/io/net/connections.h"
#include "qlang/io/wire/encodings.h"
#include "qlang/run/run_text.h"
#include "qlang/show/log.h"
#include "runtime/ascii.h"
#include "runtime/file.h"
#include "vec/vec.h"

namespace {

struct entry {
    std::string user, secret;
};
std::vector<entry> entries;
std::string file;     // where they stand, from the root on; empty without passwords
tal_file_stamp stamp; // its state when it was read

// Takes as long wherever the first difference is.
bool same(std::string_view a, std::string_view b) {
    uint8_t different = a.size() != b.size();
    for (size_t i = 0; i < std::min(a.size(), b.size()); ++i) different |= uint8_t(a[i] ^ b[i]);
    return !different;
}

bool is_digest(std::string_view secret, size_t digits) {
    return secret.size() == digits && std::all_of(secret.begin(), secret.end(), [](uint8_t c) { return isxdigit(c); });
}

bool matches(std::string secret, std::string_view password) {
    const bool md5 = is_digest(secret, 32);
    if (!md5 && !is_digest(secret, 40)) return secret.size() < 256 && same(secret, password);
    const ref text = tal_charv(password);
    if (text.failed()) return false;
    const ref digest = md5 ? q_md5_fn(text) : q_dotq_sha1_fn(text);
    if (digest.failed()) return false;
    std::string digits(secret.size(), '\0');
    write_hex(digits.data(), tal_raw_data(digest), int(digest->len));
    return same(in_lower_case(std::move(secret)), digits);
}

tal_err_t read_entries() {
    stamp = tal_file_stamp::of(file.c_str());
    std::string text;
    if (const tal_err_t status = tal_file_read(file.c_str(), text)) return status;
    entries.clear();
    for (size_t at = 0; at < text.size();) {
        const size_t end = std::min(text.find('\n', at), text.size());
        std::string line = text.substr(at, end - at);
        at = end + 1;
        if (line.ends_with('\r')) line.pop_back();
        if (line.empty()) continue;
        const size_t colon = std::min(line.find(':'), line.size());
        entries.push_back({line.substr(0, colon), line.substr(std::min(colon + 1, line.size()))});
    }
    return TAL_OK;
}

// A file that has changed is read anew; while it can't be, what it said before holds.
bool is_password(std::string_view user, std::string_view password) {
    if (tal_file_stamp::of(file.c_str()) != stamp && read_entries() != TAL_OK)
        q_log("the password file " + file + " can't be read; what it said before holds");
    const auto found = std::find_if(entries.begin(), entries.end(), [&](const entry& e) { return e.user == user; });
    return found != entries.end() && matches(found->secret, password);
}

// Only a clear yes lets somebody in: true, or a number that is neither null nor 0.
bool says_yes(const tal_t* x) {
    if (!tal_is_atom(x) || !q_type_is_num_tag(x->type) || tal_atom_is_null(x)) return false;
    return x->type == -TAL_F64 || x->type == -TAL_F32 ? x->f64 != 0 : q_type_as_i64(x) != 0;
}

} // namespace

bool q_ipc_passwords_load(const char* path) {
    file = std::filesystem::absolute(path).string(); // \cd may lead elsewhere
    return read_entries() == TAL_OK;
}

bool q_ipc_passwords_on() { return !file.empty(); }

static bool admits(q_connection& c, std::string_view password) {
    if (c.needs_password && !is_password(c.user, password)) return false;
    const std::optional<ref> function = q_ipc_callback(".z.pw");
    if (!function) return true;
    const ref user = tal_sym(tal_sym_intern(c.user)), secret = tal_charv(password);
    if (secret.failed()) return false;
    const q_ipc_serving serving(&c, false);
    const ref answer = q_ctx_whole(q_apply2(*function, user, secret));
    q_ctx_log_failure("ipc: .z.pw hook raised an error - rejecting", answer);
    return !answer.failed() && says_yes(answer);
}

bool q_ipc_admits(q_connection& c, std::string_view password) {
    const bool welcome = admits(c, password);
    if (!welcome && !c.closed) q_ipc_complain(c, "was not let in");
    return welcome;
}
