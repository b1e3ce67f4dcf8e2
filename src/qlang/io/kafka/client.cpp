/*
 * Keeps the Kafka clients in a fixed set of slots and hands q a token that holds the slot's
 * number. A client has a producer and a consumer side; their settings are tried when it is made,
 * but each handle is opened only when needed. An open side has a pipe which the library writes to
 * when its queue fills; the event loop sees that and serves the side on its own thread. Closing
 * runs the other way, and must finish with the library's objects before the pipe goes.
 */
#include "qlang/io/kafka/client.h"

#include <array>
#include <cstdlib>
#include <fcntl.h>
#include <unistd.h>

#include "qlang/io/net/providers.h"
#include "qlang/values/text_lists.h"
#include "runtime/loop.h"

namespace {

// Or'ed with the slot to make a token: slot 3 gives 0x20000003.
constexpr int32_t token_mark = 0x20000000;
constexpr size_t most_clients = 64, longest_value = 1023, longest_name = 255;

std::array<std::unique_ptr<kafka_client>, most_clients> clients;
bool process_ends = false; // q is gone: nobody is told any more

// Secrets stay out of what we say.
bool is_secret(std::string_view name) {
    // Looks for parts of names, so that `ssl.key.password` and `sasl.password` are both caught.
    return name.find("password") != name.npos || name.find("secret") != name.npos ||
           name.find("key.pem") != name.npos || name.find("jaas") != name.npos || name == "sasl.oauthbearer.config";
}

// Booleans become the words the library expects, whole numbers their decimal digits; other values
// that aren't text are a type error.
failure setting_text(tal_t* value, std::string* out) {
    std::string_view text;
    int64_t number;
    if (value->type == -TAL_B8) *out = value->u8 ? "true" : "false";
    else if (q_text_of(value, &text, Q_TEXT_SYMBOLS | Q_TEXT_BYTE_VECTORS)) *out = text;
    else if (q_type_is_int_atom(value) && q_type_strict_i64(value, &number)) *out = std::to_string(number);
    else return q_err(Q_ERR_TYPE);
    if (out->size() > longest_value) return q_err(Q_ERR_LIMIT);
    return {};
}

void end_all() {
    // Set before the clients close, so that reports raised by closing them no longer call q.
    process_ends = true;
    for (auto& client : clients) client.reset();
}

} // namespace

static failure kafka_settings_of(tal_t* x, kafka_settings* out) {
    if (tal_is_null(x)) return {};
    if (!q_type_is_plain_dict(x)) return q_err(Q_ERR_TYPE);
    tal_t* const names = tal_dict_keys(x);
    const int64_t n = tal_dict_len(x);
    // An empty dictionary passes whatever the type of its keys.
    if (n && names->type != TAL_SYM) return q_err(Q_ERR_TYPE);
    for (int64_t i = 0; i < n; ++i) {
        const std::string name(tal_sym_text(tal_sym_at(names, i)));
        if (name.size() > longest_name) return q_err(Q_ERR_DOMAIN);
        const ref value = collection_elem(tal_dict_vals(x), i);
        std::string text;
        if (failure problem = setting_text(value, &text)) return problem;
        out->emplace_back(name, std::move(text));
    }
    return {};
}

// A later setting overrides an earlier one, so the order is the rule: defaults first, then the
// user's choices, then what this code depends on. `out` changes only on success.
failure kafka_conf_of(rd_kafka_type_t kind, const kafka_settings& settings, kafka_conf* out) {
    kafka_conf conf(kafka.conf_new_());
    char why[512] = "";
    const auto set = [&](const std::string& name, const std::string& value) -> failure {
        if (kafka.conf_set_(conf.get(), name.c_str(), value.c_str(), why, sizeof why) == RD_KAFKA_CONF_OK) return {};
        // The library's own reason may quote the value, so for secrets only the name is told.
        return kafka_error(is_secret(name) ? "the value of " + name + " is refused" : std::string(why));
    };
    // A full queue keeps the library from fetching for up to a second, so it has to last that long.
    if (kind == RD_KAFKA_CONSUMER)
        for (const auto& [name, value] :
             {std::pair("queued.min.messages", "1000000"), std::pair("queued.max.messages.kbytes", "262144")})
            if (failure problem = set(name, value)) return problem;
    for (const auto& [name, value] : settings)
        if (failure problem = set(name, value)) return problem;
    if (failure problem = set("log.queue", "true")) return problem;
    if (kind == RD_KAFKA_CONSUMER)
        if (failure problem = set("enable.auto.commit", "false")) return problem;
    *out = std::move(conf);
    return {};
}

// ---- one side ----

failure kafka_side::open() {
    // An open side is left as it is, so callers can ask for it each time.
    if (handle) return {};
    kafka_conf conf;
    if (failure problem = kafka_conf_of(kind, client->settings[kind], &conf)) return problem;
    // Has to come before the handle is made, which takes the configuration with its callbacks.
    kafka_install_reports(conf.get(), client);
    char why[512] = "";
    handle = kafka.new_(kind, conf.get(), why, sizeof why);
    if (!handle) return kafka_error(why);
    (void)conf.release(); // it is the handle's now
    // Sends the main queue's events to the consumer's queue, so that one queue and one poll bring
    // messages, errors and statistics alike.
    if (kind == RD_KAFKA_CONSUMER)
        if (const auto error = kafka.poll_set_consumer_(handle)) {
            close();
            return kafka_error(error);
        }
    queue = kind == RD_KAFKA_CONSUMER ? kafka.queue_get_consumer_(handle) : kafka.queue_get_main_(handle);
    int ends[2];
    if (!queue || pipe2(ends, O_NONBLOCK | O_CLOEXEC) != 0) {
        // Remembered first, because close() sets queue to null.
        const bool no_queue = !queue;
        close();
        return q_err(no_queue ? Q_ERR_DOMAIN : Q_ERR_OS);
    }
    bell = tal_file(ends[0]);
    ring = tal_file(ends[1]);
    // From now on the library writes a byte to the pipe when the queue stops being empty, from
    // whichever of its threads that happens on.
    kafka.queue_io_event_enable_(queue, ring.get(), "1", 1);
    tal_poll_t* loop = tal_runtime_get_poll();
    // Without an event loop the side stays open, but is served only by direct calls.
    if (!loop) return {};
    tal_selector_t selector;
    selector.descriptor = bell.get();
    selector.data = this;
    selector.on_read = [](tal_poll_t&, tal_selector_t& self) {
        kafka_side& side = *static_cast<kafka_side*>(self.data);
        // The pipe is emptied before serving: a byte that arrives meanwhile then stays and wakes
        // the loop again. The other way round it could be lost.
        side.hush();
        kafka_serve(side, 0);
    };
    registration = loop->add(std::move(selector));
    if (registration >= 0) return {};
    close();
    return q_err(Q_ERR_IO);
}

void kafka_side::hush() const {
    char bytes[64];
    // The pipe doesn't block, so an empty one makes read fail and ends the loop.
    while (read(bell.get(), bytes, sizeof bytes) > 0) {
    }
}

// Emptying the pipe first keeps repeated rings from filling it.
void kafka_side::set_bell() const {
    if (!ring) return;
    hush();
    (void)!write(ring.get(), "1", 1);
}

// Also cleans up after an open() that failed halfway, so each step checks that its part exists.
// The loop's registration goes first, so that the side isn't woken during the rest.
void kafka_side::close() {
    if (tal_poll_t* loop = tal_runtime_get_poll(); loop && registration >= 0) loop->remove(registration);
    registration = -1;
    if (queue) {
        // The library has to stop writing to the pipe before its descriptor is closed below.
        kafka.queue_io_event_enable_(queue, -1, nullptr, 0);
        kafka.queue_destroy_(std::exchange(queue, nullptr));
    }
    if (handle && kind == RD_KAFKA_CONSUMER) {
        kafka_settle(*this);
        kafka.consumer_close_(handle);
    } else if (handle) {
        char text[32];
        size_t size = sizeof text;
        // By this timeout a message has been delivered or has failed, so waiting that long gives
        // each one its chance.
        const bool known = kafka.conf_get_(kafka.conf_(handle), "message.timeout.ms", text, &size) == RD_KAFKA_CONF_OK;
        // Counts afresh, so that the message at exit covers only what fails during this close.
        client->undelivered = 0;
        kafka.flush_(handle, known ? atoi(text) : kafka_wait_ms);
        // Whatever is left fails now; the short flush after it lets those delivery reports run and
        // be counted.
        kafka.purge_(handle, RD_KAFKA_PURGE_F_QUEUE | RD_KAFKA_PURGE_F_INFLIGHT);
        kafka.flush_(handle, 100);
        if (process_ends && client->undelivered)
            fprintf(stderr, "kafka: %s: %llu messages undelivered at exit\n", client->name.c_str(),
                    (unsigned long long)client->undelivered);
    }
    if (handle) kafka.destroy_(std::exchange(handle, nullptr));
    pending.reset();
    bell = {};
    ring = {};
}

// ---- clients ----

kafka_client::~kafka_client() {
    busy = true; // nothing is served while it closes
    for (kafka_side& side : sides) side.close();
}

failure kafka_client::any_handle(rd_kafka_t** out) {
    // Takes the consumer only when it alone is open; otherwise the producer, which is opened if
    // need be.
    kafka_side& side = consumer().handle && !producer().handle ? consumer() : producer();
    if (failure problem = side.open()) return problem;
    *out = side.handle;
    return {};
}

bool kafka_short_name(tal_t* x, std::string* out) {
    if (x->type != -TAL_SYM) return false;
    *out = tal_sym_text(x->i64);
    return out->size() <= longest_name;
}

failure kafka_client_new(tal_t* alias, tal_t* consumer, tal_t* producer, int32_t* token) {
    if (failure problem = kafka_load()) return problem;
    std::string name;
    if (!kafka_short_name(alias, &name)) return q_err(Q_ERR_TYPE);
    auto client = std::make_unique<kafka_client>();
    kafka_conf tried; // what the library refuses is refused now
    // The kind serves as index into both sides and settings. Both configurations are built just to
    // be checked, without opening a handle.
    for (const rd_kafka_type_t kind : {RD_KAFKA_PRODUCER, RD_KAFKA_CONSUMER}) {
        client->sides[kind].client = client.get();
        client->sides[kind].kind = kind;
        kafka_settings& settings = client->settings[kind];
        if (failure problem = kafka_settings_of(kind == RD_KAFKA_PRODUCER ? producer : consumer, &settings))
            return problem;
        if (failure problem = kafka_conf_of(kind, settings, &tried)) return problem;
    }
    client->name = q_vl_text(Q_VL_KAFKA, name);
    client->alias = tal_sym_intern(client->name);
    for (size_t slot = 0; slot < most_clients; ++slot) {
        if (clients[slot]) continue;
        // Registered once, with the first client. Exit handlers run in reverse order, so the
        // clients are closed before their array is destroyed.
        static const int once = atexit(end_all);
        (void)once;
        clients[slot] = std::move(client);
        *token = token_mark | int32_t(slot);
        return {};
    }
    return q_err(Q_ERR_LIMIT);
}

// Takes either a token or something the provider can turn into one. The pointer it gives is
// borrowed: the slot still owns the client.
failure kafka_client_of(tal_t* x, kafka_client** out) {
    ref token;
    if (x->type != -TAL_I32 || !(x->i32 & token_mark)) {
        token = q_provider_token(x, Q_VL_KAFKA);
        if (!token) {
            // A Kafka name that has no token means there is no connection; anything else is the
            // wrong type.
            const bool named = x->type == -TAL_SYM && q_handles_vl(tal_sym_text(x->i64)).kind == Q_VL_KAFKA;
            return q_err(named ? Q_ERR_CONN : Q_ERR_TYPE);
        }
        // `token` holds the value that x now points to, so it has to live to the end of the
        // function.
        x = token;
    }
    // Taking the mark off leaves the slot: 0x20000003 gives 3. As unsigned, a negative number
    // becomes large and fails the range check.
    const uint32_t slot = uint32_t(x->i32) & ~uint32_t(token_mark);
    if (x->type != -TAL_I32 || slot >= most_clients || !clients[slot]) return q_err(Q_ERR_CONN);
    *out = clients[slot].get();
    return {};
}

void kafka_client_end(kafka_client* client) {
    client->ends = true;
    // Whoever set busy is still using the client, so it is only marked here; destroying it would
    // pull it away from under them.
    if (client->busy) return;
    for (auto& known : clients)
        if (known.get() == client) {
            const std::unique_ptr<kafka_client> last = std::move(known); // its place is free before q hears of it
            return;
        }
}

bool kafka_process_ends() { return process_ends; }
