/*
 * Keeps the list of providers, finds them by handle or by kind and alias, and carries requests to
 * them. Opening makes an entry with a reserved number, connects it and only then lists it; a
 * request first opens again what broke, then goes to a q process through its handle, or to the q
 * function `call` in the namespace of the provider's kind. Hooks can run q code that opens or
 * closes providers, so tokens are shared before a call and the list is looked at again after it.
 * Failures come back as values, and a provider that could not be opened by name is forgotten.
 */
#include "qlang/io/net/providers.h"

#include <algorithm>
#include <fcntl.h>
#include <filesystem>

#include "qlang/io/files/named_files.h"
#include "qlang/io/net/handles.h"
#include "qlang/io/net/workers.h"
#include "qlang/run/evaluation.h"
#include "runtime/file.h"
#include "runtime/socket.h"
#include "vec/vec.h"

namespace {

std::vector<q_provider_ref> providers; // by handle

// The kind is the index into spaces, so the order there has to follow q_vl_kind. For the kind at
// "kafka", the hook "i.open" gives the symbol `.kafka.i.open`.
int64_t name_of(const q_provider& p, std::string_view hook) {
    constexpr std::string_view spaces[] = {"", "vl.i.q", "", "", "duckdb", "kafka"};
    return tal_sym_intern("." + std::string(spaces[p.kind]) + "." + std::string(hook));
}
bool has_hooks(const q_provider& p) { return p.kind == Q_VL_Q || p.kind >= Q_VL_DUCKDB; }

// Compares pointers, not names: a provider closed and made anew under the same alias is another
// one.
bool is_listed(const q_provider_ref& p) { return std::find(providers.begin(), providers.end(), p) != providers.end(); }

// ---- what they are opened with -----------------------------------------------------------------

// The options of a dictionary by name; others than these are refused.
failure options_of(tal_t* x, std::initializer_list<std::pair<std::string_view, ref*>> known) {
    // Values are written as they are met, so a failure further on leaves the earlier options set,
    // and a name given twice keeps its last value.
    const tal_t* names = tal_dict_keys(x);
    if (names->type != TAL_SYM) return q_err(Q_ERR_TYPE);
    for (int64_t i = 0; i < names->len; ++i) {
        const std::string_view name = tal_sym_text(tal_sym_at(names, i));
        const auto* option = std::find_if(known.begin(), known.end(), [&](const auto& k) { return k.first == name; });
        if (option == known.end()) return q_err(Q_ERR_DOMAIN);
        *option->second = collection_elem(tal_dict_vals(x), i);
        if (option->second->failed()) return std::move(*option->second);
    }
    return {};
}

ref connect_q(tal_t* argument) {
    ref target = share(argument), timeout;
    if (q_type_is_dict(argument)) {
        target = {};
        if (failure problem = options_of(argument, {{"conn", &target}, {"timeout", &timeout}})) return problem;
        // A dictionary has to say what to connect to; the timeout may be left out.
        if (!target) return q_err(Q_ERR_DOMAIN);
        // The timeout is added below by making the pair (target; timeout). A conn that is a pair
        // already would end up as a pair within a pair.
        if (timeout && target->len == 2 && (target->type == TAL_LIST || q_type_is_int_vec(target)))
            return q_err(Q_ERR_DOMAIN);
    }
    if (q_handles_vl_in(target)) return q_err(Q_ERR_DOMAIN);
    if (timeout) target = tal_list_of(std::move(target), std::move(timeout));
    return target.failed() ? std::move(target) : q_hopen(target);
}

// Starting again, a worker finds its files where they were, wherever we are then.
failure output_path(const ref& x, const std::string& directory, std::string* path) {
    // Without the option the path stays empty. A relative name is put behind the directory, so
    // "out.log" in "/data" becomes "/data/out.log", while an absolute one replaces the directory
    // altogether.
    if (!x) return {};
    if (!q_io_is_fsym(x) || q_io_file_path(x).empty()) return q_err(Q_ERR_TYPE);
    *path = std::filesystem::path(directory) / q_io_file_path(x);
    return {};
}

// Only a spawned worker takes `argv`, and for it an argument that is no dictionary is `argv`
// itself.
ref start_worker(q_vl_kind kind, tal_t* argument, const std::string& directory) {
    ref arguments, timeout, output, errors;
    failure problem;
    const bool options = q_type_is_dict(argument);
    if (options && kind == Q_VL_QSPAWN)
        problem = options_of(argument,
                             {{"timeout", &timeout}, {"stdout", &output}, {"stderr", &errors}, {"argv", &arguments}});
    else if (options) problem = options_of(argument, {{"timeout", &timeout}, {"stdout", &output}, {"stderr", &errors}});
    else if (kind == Q_VL_QSPAWN) arguments = share(argument);
    else if (!tal_is_null(argument) && !q_type_is_int_atom(argument)) problem = q_err(Q_ERR_TYPE);
    q_worker_place place{.directory = directory};
    // Each step runs only while there is no problem yet, so the first one found is the one
    // reported.
    if (!problem) problem = output_path(output, directory, &place.output);
    if (!problem) problem = output_path(errors, directory, &place.errors);
    if (problem) return problem;
    // The options of a fork are checked all the same, so a wrong one is told before Q_ERR_NOFORK.
    return kind == Q_VL_QFORK ? q_err(Q_ERR_NOFORK) : q_worker_spawn(arguments, timeout, place);
}

// ---- opening and closing -----------------------------------------------------------------------

void drop_token(q_provider& p) {
    // Taken out before anything is closed: should the closing lead back here, the provider has no
    // token any more and the second call returns at once.
    const ref token = std::move(p.token);
    if (!token) return;
    if (p.is_q()) {
        // The lock keeps the connection alive until it is closed; one that has gone or is closed
        // already is left alone.
        if (const q_connection_ref c = std::exchange(p.socket, {}).lock(); c && !c->closed) q_ipc_close(*c);
    } else if (const std::optional<ref> close = q_provider_hook(p, "i.close")) {
        // What `i.close` answers is dropped, an error too, so a provider can be closed even when
        // its hook fails.
        const ref ignored = q_apply1(*close, token);
    }
}

// Argument and time are set only on success. A q process must end up with a handle that q_ipc_find
// knows; for other kinds any answer of `i.open` but a failure becomes the token.
failure connect(q_provider& p, tal_t* argument) {
    if (!p.is_q()) {
        const ref alias = tal_sym(p.alias);
        tal_t* args[] = {alias, argument};
        if (failure problem = replace(p.token, q_apply_name(name_of(p, "i.open"), args, 2))) return problem;
    } else {
        ref handle = p.kind == Q_VL_Q ? connect_q(argument) : start_worker(p.kind, argument, p.directory);
        if (handle.failed()) return handle;
        const q_connection_ref c = q_ipc_find(handle->i64);
        if (!c) { // ourselves, or a file
            // Handle 0 is not ours to close; a file that was just opened is, or it would stay open
            // without an owner.
            if (handle->i64 > 0) const ref closed = q_hclose(handle);
            return q_err(Q_ERR_DOMAIN);
        }
        // A weak reference: the provider does not keep a connection alive, and is_open sees when
        // it has gone.
        p.socket = c;
        p.token = std::move(handle);
    }
    p.argument = share(argument);
    p.opened = q_ipc_now();
    return {};
}

// The descriptor on /dev/null holds the number for as long as the provider has it. The new entry
// is not in the list yet; callers add it once it has a token.
q_provider_ref named(q_vl_kind kind, std::string_view alias) { // null when there is no number for it
    const auto p = std::make_shared<q_provider>();
    p->handle = tal_sock_renumber(open("/dev/null", O_RDONLY | O_CLOEXEC));
    p->kind = kind;
    p->alias = tal_sym_intern(alias);
    p->spec = tal_sym_intern(q_vl_text(kind, alias));
    return p->handle < 0 ? nullptr : p;
}

// Taken off the list first, so what drop_token runs cannot find it any more. Pass a reference of
// your own, never an element of providers, because the erasing moves or destroys that element
// while p is still needed.
void forget(const q_provider_ref& p) {
    std::erase(providers, p);
    drop_token(*p);
    tal_sock_close(std::exchange(p->handle, -1));
}

// A connection that broke keeps its turn in the loop, which reads what had come before, and then tells of its end.
failure open_again(const q_provider_ref& p) {
    // A provider registered by the program has no argument and so is never opened again here.
    if (p->is_open() || !p->argument) return {};
    if (p->is_q()) p->token = {}, p->socket = {};
    else drop_token(*p);
    // A reference of our own, because connect replaces p->argument, and the hook it calls may do
    // so too.
    const ref argument = p->argument.share();
    if (failure problem = connect(*p, argument)) return problem;
    if (is_listed(p)) return {};
    drop_token(*p); // what ran meanwhile closed it
    return q_err(Q_ERR_CONN);
}

ref dispatch(const q_provider_ref& p, tal_t* x, bool wait) {
    if (failure problem = open_again(p)) return problem;
    // Held here so that the token outlives the request even if the provider is closed meanwhile.
    const ref token = p->token.share();
    if (p->is_q()) {
        // The sign tells whether to wait: token 7 is applied as 7 when waiting and as -7 when not.
        const ref handle = tal_i32(wait ? int32_t(token->i64) : -int32_t(token->i64));
        return q_handles_apply(handle, x);
    }
    std::string_view text;
    const bool is_text = q_text_of(x, &text);
    // A call is a list of two or three items that begins with text. This may write to text as
    // well, which does no harm, as text is read below only when x itself is text.
    const bool is_call = x->type == TAL_LIST && (x->len == 2 || x->len == 3) && q_text_of(tal_items(x)[0], &text);
    // A symbol names a table and is answered with its carrier, without sending a request from
    // here. A colon is refused because it separates the parts of the full name.
    if (x->type == -TAL_SYM) {
        const std::string_view table = tal_sym_text(x->i64);
        if (table.empty() || table.find(':') != table.npos) return q_err(Q_ERR_DOMAIN);
        return q_provider_bind(*p, x->i64, tal_sym_intern(q_vl_text(p->kind, tal_sym_text(p->alias), table)));
    }
    // Kafka gets values of other types as they are and leaves the judgement to its hook.
    if (!is_text && !is_call && p->kind != Q_VL_KAFKA) return q_err(Q_ERR_TYPE);
    const ref request = is_text ? tal_charv(text) : share(x), waits = tal_bool(wait);
    return q_provider_call(*p, "call", {request, waits});
}

} // namespace

// The token of a q process outlives a broken connection, so there the connection itself is asked.
bool q_provider::is_open() const {
    if (!is_q()) return bool(token);
    const q_connection_ref c = socket.lock();
    return c && q_ipc_stands(*c);
}

void q_provider_start() { q_provider_tables_start(); }

void q_provider_end() {
    q_env_on.replaced = nullptr;
    // Gives back the reserved numbers only; no `i.close` runs here.
    for (const q_provider_ref& p : std::exchange(providers, {})) tal_sock_close(p->handle);
}

// A copy, so the caller can go through it while providers are opened or closed.
std::vector<q_provider_ref> q_provider_all() { return providers; }

q_provider_ref q_provider_find(int64_t handle) {
    const auto found =
        std::find_if(providers.begin(), providers.end(), [&](const q_provider_ref& p) { return p->handle == handle; });
    return found == providers.end() ? nullptr : *found;
}

q_provider_ref q_provider_find(q_vl_kind kind, std::string_view alias) {
    const int64_t name = tal_sym_find(alias);
    const auto found = std::find_if(providers.begin(), providers.end(),
                                    [&](const q_provider_ref& p) { return p->kind == kind && p->alias == name; });
    return found == providers.end() ? nullptr : *found;
}

std::optional<ref> q_provider_hook(const q_provider& p, std::string_view name) {
    tal_t* hook = has_hooks(p) ? q_env_get(name_of(p, name)) : nullptr;
    if (!hook) return std::nullopt;
    return share(hook);
}

ref q_provider_call(const q_provider& p, std::string_view hook, std::initializer_list<tal_t*> more) {
    if (!has_hooks(p)) return q_err(Q_ERR_DOMAIN);
    const ref token = p.token.share();
    // The token comes first: dispatch calling "call" on a duckdb provider runs `.duckdb.call` with
    // token, request and the waiting flag.
    std::vector<tal_t*> args{token.get()};
    args.insert(args.end(), more);
    return q_apply_name(name_of(p, hook), args.data(), int64_t(args.size()));
}

// A database called main opens when it is first needed.
static failure find_or_open(const q_vl_spec& spec, q_provider_ref* out) {
    *out = q_provider_find(spec.kind, spec.alias);
    // Finding nothing is no failure: out is then null, and each caller has to check it.
    if (*out || spec.alias != "main") return {};
    // Has only a kind, which is all that q_provider_hook needs to find `main`.
    q_provider nobody;
    nobody.kind = spec.kind;
    const std::optional<ref> open = q_provider_hook(nobody, "main");
    const ref nothing = tal_null();
    if (!open) return {};
    // The answer of `main` is not used. The hook has to add the provider itself, and the search
    // after it shows whether it did.
    if (failure why = q_apply1(*open, nothing)) return why;
    *out = q_provider_find(spec.kind, spec.alias);
    return {};
}

failure q_provider_live(const q_vl_spec& spec, q_provider_ref* out) {
    if (tal_eval_get_restricted()) return q_err(Q_ERR_ACCESS);
    if (!spec.valid) return q_err(Q_ERR_DOMAIN);
    if (failure why = find_or_open(spec, out)) return why;
    if (!*out) return q_err(Q_ERR_CONN);
    return open_again(*out);
}

// Opening a known name again closes the old token first and keeps the entry with its number. If
// connecting then fails, the entry goes too, so the old connection does not come back.
ref q_provider_hopen(std::string_view text, tal_t* argument) {
    if (tal_eval_get_restricted()) return q_err(Q_ERR_ACCESS);
    const q_vl_spec spec = q_handles_vl(text);
    if (!spec.names_provider()) return q_err(Q_ERR_DOMAIN);
    const ref with = argument ? share(argument) : tal_null();
    q_provider_ref p = q_provider_find(spec.kind, spec.alias);
    const bool known = p != nullptr;
    if (known && p->pinned) return q_err(Q_ERR_DOMAIN);
    if (known) drop_token(*p);
    else p = named(spec.kind, spec.alias);
    if (!p) return q_err(Q_ERR_IO);
    // Set before connect, which starts workers in this directory.
    p->directory = tal_path_absolute(".");
    if (failure problem = connect(*p, with)) {
        forget(p);
        return problem;
    }
    if (!known) providers.push_back(p);
    // An asynchronous name is answered as it was given, so that requests through it still do not
    // wait.
    return tal_sym(spec.async ? tal_sym_intern(text) : p->spec);
}

ref q_provider_hclose(const q_provider_ref& p) {
    if (p->pinned) return q_err(Q_ERR_DOMAIN);
    forget(p);
    return tal_null();
}

ref q_provider_hclose_name(int64_t name) {
    const q_vl_spec spec = q_handles_vl(tal_sym_text(name));
    if (!spec.names_provider()) return q_err(Q_ERR_DOMAIN);
    const q_provider_ref p = q_provider_find(spec.kind, spec.alias);
    // Closing a valid name that is not open is no error.
    return p ? q_provider_hclose(p) : tal_null();
}

// The handle has to be that of a listed provider, or its negative.
ref q_provider_apply(int64_t handle, tal_t* x) { return dispatch(q_provider_find(std::abs(handle)), x, handle > 0); }

ref q_provider_sym_apply(int64_t name, tal_t** args, int64_t n) {
    if (tal_eval_get_restricted()) return q_err(Q_ERR_ACCESS);
    if (n != 1 || !args[0]) return q_err(Q_ERR_RANK);
    const q_vl_spec spec = q_handles_vl(tal_sym_text(name));
    if (!spec.names_provider()) return q_err(Q_ERR_DOMAIN);
    q_provider_ref p;
    if (failure why = find_or_open(spec, &p)) return why;
    return p ? dispatch(p, args[0], !spec.async) : q_err(Q_ERR_CONN);
}

ref q_provider_register_internal(q_vl_kind kind, std::string_view alias, tal_t* token) {
    const q_provider_ref p = named(kind, alias);
    if (!p) return q_err(Q_ERR_IO);
    p->token = share(token);
    p->opened = q_ipc_now();
    p->pinned = true;
    providers.push_back(p);
    return tal_sym(p->spec);
}

ref q_provider_token(const tal_t* x, q_vl_kind kind) {
    q_provider_ref p;
    if (q_is_vl(x)) {
        const q_vl_spec spec = q_handles_vl(tal_sym_text(x->i64));
        if (!spec.names_provider()) return ref();
        // A failure to open `main` is not passed on; the caller just sees null.
        if (const failure why = find_or_open(spec, &p)) return ref();
    } else if (q_type_is_int_atom(x)) {
        p = q_provider_find(q_type_as_i64(x));
    }
    return p && p->kind == kind ? p->token.share() : ref();
}
