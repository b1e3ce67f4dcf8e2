/*
 * Puts a fixed table of functions into the q environment under `.kafka.i.`, through which q code
 * works a client. `q_kafka_register` binds each entry to its own instance of `checked`, which
 * tests the count of arguments and, where an entry works on a client, finds that client from the
 * first argument and passes on the rest. So these functions see their own arguments from
 * `args[0]`. Mostly they check types here and leave the work to the `kafka_` functions. A failure
 * goes back to q as the result.
 */
#include "qlang/io/kafka/natives.h"

#include <algorithm>

#include "interpreter/function.h"
#include "qlang/values/globals.h"

namespace {

bool read_int(const tal_t* x, int64_t* out) { return q_type_is_int_atom(x) && q_type_strict_i64(x, out); }

// Squeezes the time into an int: -500 becomes -1, which the library takes as no limit, and
// 5,000,000,000 becomes 2,147,483,647.
bool read_ms(const tal_t* x, int* out) {
    int64_t ms;
    if (!read_int(x, &ms)) return false;
    *out = int(std::clamp<int64_t>(ms, -1, INT32_MAX));
    return true;
}

ref new_client(tal_t** args) {
    int32_t token;
    if (failure problem = kafka_client_new(args[0], args[1], args[2], &token)) return problem;
    return tal_i32(token);
}

ref version(tal_t**) {
    if (failure problem = kafka_load()) return problem;
    return tal_charv(kafka.version_str_());
}

ref rank(tal_t** args) { return q_is_fn(args[0]) ? tal_i64(q_fn_rank(args[0])) : q_err(Q_ERR_RANK); }

ref destroy(kafka_client* client, tal_t**) {
    kafka_client_end(client);
    return tal_null();
}

ref max_wake(kafka_client* client, tal_t** args) {
    int64_t n;
    if (!read_int(args[0], &n)) return q_err(Q_ERR_TYPE);
    if (n <= 0) return q_err(Q_ERR_DOMAIN);
    client->most_per_wake = n;
    client->chosen = true;
    return tal_null();
}

ref drain(kafka_client* client, tal_t** args) {
    int ms;
    if (!read_ms(args[0], &ms)) return q_err(Q_ERR_TYPE);
    // The name is taken before reports are served, since q code run by them may close the client
    // and leave the pointer dangling. From there on the client is looked up again, and one that is
    // gone counts as 0 messages.
    const ref name = tal_sym(client->alias);
    kafka_serve(client->producer(), 0);
    kafka_client* still; // q code may have closed it
    if (failure closed = kafka_client_of(name, &still)) return tal_i64(0);
    return tal_i64(kafka_serve(still->consumer(), ms));
}

// Either the client comes first, or there is none.
constexpr struct native {
    const char* name;
    int arguments;
    ref (*plain)(tal_t** args);
    ref (*run)(kafka_client* client, tal_t** args);
} natives[] = {
    {"new", 3, new_client, nullptr},
    {"version", 1, version, nullptr},
    {"rank", 1, rank, nullptr},
    {"destroy", 1, nullptr, destroy},
    {"handle", 1, nullptr, [](kafka_client* c, tal_t**) { return tal_sym(c->alias); }},
    {"max_wake", 2, nullptr, max_wake},
    {"drain", 2, nullptr, drain},
    {"subscribe", 2, nullptr, [](kafka_client* c, tal_t** args) { return kafka_subscribe(c, args[0]); }},
    {"produce", 4, nullptr, kafka_produce},
    {"flush", 2, nullptr,
     [](kafka_client* c, tal_t** args) {
         int ms;
         return read_ms(args[0], &ms) ? kafka_flush(c, ms) : q_err(Q_ERR_TYPE);
     }},
    {"commit", 3, nullptr,
     [](kafka_client* c, tal_t** args) {
         // The flag from q says not to wait, the parameter says to wait, hence the negation: 1b
         // returns at once, 0b waits for the cluster.
         return args[1]->type == -TAL_B8 ? kafka_commit(c, args[0], !args[1]->u8) : q_err(Q_ERR_TYPE);
     }},
    {"assign", 2, nullptr, [](kafka_client* c, tal_t** args) { return kafka_assign(c, args[0]); }},
    {"hold", 2, nullptr, [](kafka_client* c, tal_t** args) { return kafka_hold(c, args[0]); }},
    {"resume", 2, nullptr, [](kafka_client* c, tal_t** args) { return kafka_resume(c, args[0]); }},
    {"offsets", 1, nullptr, [](kafka_client* c, tal_t**) { return kafka_offsets(c); }},
    {"metadata", 1, nullptr, [](kafka_client* c, tal_t**) { return kafka_metadata(c); }},
    {"watermarks", 2, nullptr, [](kafka_client* c, tal_t** args) { return kafka_watermarks(c, args[0]); }},
    {"read", 6, nullptr, kafka_read},
};

// One instance for each index, so the entry is known while compiling and only the branch that fits
// it is built. The count includes the client: `read` has 6, of which `kafka_read` gets 5.
template <int I>
ref checked(tal_t** args, int64_t n) {
    constexpr const native& self = natives[I];
    if (n != self.arguments) return q_err(Q_ERR_RANK);
    if constexpr (self.plain != nullptr) {
        return self.plain(args);
    } else {
        kafka_client* client;
        if (failure problem = kafka_client_of(args[0], &client)) return problem;
        return self.run(client, args + 1);
    }
}

template <int... I>
void bind_all(std::integer_sequence<int, I...>) {
    (q_env_bind_native((std::string(".kafka.i.") + natives[I].name).c_str(),
                       tal_fn_vary(natives[I].name, TAL_FN_RESTRICTED, checked<I>), natives[I].arguments),
     ...);
}

} // namespace

void q_kafka_register() { bind_all(std::make_integer_sequence<int, int(std::size(natives))>()); }
