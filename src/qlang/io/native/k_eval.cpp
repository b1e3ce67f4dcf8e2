// What C functions ask of q through vorlen_k.h: evaluation, values as bytes, and sockets in the event loop.
#include <algorithm>
#include <functional>

#include "qlang/io/native/k_call.h"
#include "qlang/io/wire/value_bytes.h"
#include "qlang/run/debugger.h"
#include "qlang/values/items.h"
#include "runtime/loop.h"
#include "runtime/socket.h"

namespace {

// A value for C; null for an error, whose text is left.
K answer(ref value) {
    if (value.failed()) return k_fail(std::string(q_err_text(value)).c_str());
    return k_of_tal(value);
}

// What q does for C: no debug prompt opens, no variable of the running lambda is seen, nothing is thrown into C.
ref evaluate(const std::function<ref()>& work) {
    q_dbg_trap trap;
    const q_hidden_locals none;
    return trap.caught(q_catch_full(work));
}

ref apply_text(const C* text, K* x, int64_t n) {
    const ref source = tal_charv(text ? text : "");
    tal_t* args[8] = {source};
    ref value = q_apply_word("value", args, 1);
    // The text is evaluated first. Without arguments that is the answer, else it must give
    // something to apply, as "{x+y}" does for two numbers; args[0] is then used again for the
    // first of them.
    if (!n || value.failed()) return value;
    ref owned[8];
    for (int64_t i = 0; i < n; ++i) {
        owned[i] = k_to_tal(x[i]);
        if (owned[i].failed()) return q_err(Q_ERR_TYPE);
        args[i] = owned[i];
    }
    return q_apply(value, args, n);
}

byte_span bytes_of(K x) { return {kG(x), size_t(x->n)}; }
bool is_bytes(K x) { return x && x->t == KG && !k_is_shim(x); }

// ---- sockets -----------------------------------------------------------------------------------

using socket_reader = K (*)(I);
struct {
    struct {
        I descriptor;
        int id; // in the event loop
    } all[32];
    int count = 0;
} sockets;

void read_socket(tal_poll_t&, tal_selector_t& self) {
    // The event loop has no use for the answer or for an error, so both are dropped before the
    // next event.
    r0(reinterpret_cast<socket_reader>(self.data)(self.descriptor));
    k_error_clear();
}

} // namespace

K k(I h, const C* text, ...) {
    va_list args;
    va_start(args, text);
    K x = vak(h, text, args);
    va_end(args);
    return x;
}

K vak(I h, const C* text, va_list args) {
    K x[8];
    int64_t n = 0;
    // A null K ends the arguments. All are taken over: those past the eighth are released unseen,
    // the others after the evaluation, also when h is not 0 and nothing is evaluated.
    while (K arg = va_arg(args, K)) {
        if (n < 8) x[n++] = arg;
        else r0(arg);
    }
    const ref value = h ? ref() : evaluate([&] { return apply_text(text, x, n); });
    std::for_each_n(x, n, r0);
    return h ? k_fail("nyi") : k_of_tal(value);
}

K dot(K f, K arguments) {
    return answer(evaluate([&]() -> ref {
        const ref function = k_to_tal(f), list = k_to_tal(arguments);
        if (function.failed() || list.failed()) return q_err(Q_ERR_TYPE);
        tal_t* both[] = {function, list};
        return q_apply_word(".", both, 2);
    }));
}

K vk(K x) {
    // Only a general list made for C is rebuilt, which consumes it; anything else is answered as
    // it came, with its reference.
    if (!x || x->t || !k_is_shim(x)) return x;
    ref list = k_take(x);
    if (!list.failed()) list = q_list_collapse(std::move(list));
    return k_of_tal(list);
}

K dl(V* f, J n) {
    if (!f || n < 1 || n > 8) return k_fail("rank");
    const ref function = q_native_new(f, int(n), 0, 0);
    return function.failed() ? k_fail("wsfull") : k_of_tal(function);
}

K b9(I mode, K x) {
    if (mode < -1 || mode > 6 || mode == 4) return k_fail("type");
    const ref value = k_to_tal(x);
    return answer(value.failed() ? value.share() : q_wire_serialize_fn(value));
}

K d9(K bytes) { return answer(is_bytes(bytes) ? q_wire_deserialize_ex(bytes_of(bytes)).value : q_err(Q_ERR_TYPE)); }

I okx(K bytes) {
    if (!is_bytes(bytes) || bytes->n < 8 || kG(bytes)[2]) return 0;
    const q_wire_decoded got = q_wire_deserialize_ex(bytes_of(bytes));
    // Bytes may rightly hold an error, so a failed value with is_sent set passes as well.
    return !got.value.failed() || got.is_sent;
}

K sd1(I d, K (*f)(I)) {
    tal_poll_t* loop = tal_runtime_get_poll();
    const I descriptor = std::abs(d);
    const bool fits = loop && sockets.count < int(std::size(sockets.all));
    // A negative number asks for a non-blocking socket: sd1(-7, f) changes descriptor 7 and then
    // watches it, sd1(7, f) only watches it.
    const bool ready = fits && (d > 0 || tal_sock_set_nonblocking(descriptor) == 0);
    const int id = ready ? loop->add({.descriptor = descriptor, .data = (void*)f, .on_read = read_socket}) : -1;
    // The descriptor is closed on failure, also when all 32 places are taken, so the caller must
    // not use it any more.
    if (id < 0) {
        tal_sock_close(descriptor);
        return k_fail("io");
    }
    sockets.all[sockets.count++] = {descriptor, id};
    return ki(descriptor);
}

V sd0x(I d, I close) {
    for (int i = 0; i < sockets.count; ++i) {
        if (sockets.all[i].descriptor != d) continue;
        if (tal_poll_t* loop = tal_runtime_get_poll()) loop->remove(sockets.all[i].id);
        // The last entry fills the gap, so the entries keep no order.
        sockets.all[i] = sockets.all[--sockets.count];
        break;
    }
    if (close) tal_sock_close(d);
}
V sd0(I d) { sd0x(d, 1); }

// Each turn removes the first entry, so the loop ends. The descriptors stay open, as `close` is 0.
void k_sockets_reset() {
    while (sockets.count) sd0x(sockets.all[0].descriptor, 0);
}
