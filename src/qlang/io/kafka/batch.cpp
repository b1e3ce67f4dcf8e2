// What the cluster sends: messages as a table for .kafka.i.deliver, everything else to .kafka.errcb and .kafka.statcb.
#include <algorithm>
#include <array>

#include "ops/rows/collect.h"
#include "qlang/io/kafka/client.h"
#include "qlang/run/evaluation.h"
#include "qlang/show/console.h"
#include "qlang/values/globals.h"
#include "qlang/values/tables.h"
#include "runtime/os.h"

bool kafka_process_ends();

namespace {

ref bytes_of(const void* data, size_t n) { return tal_vec_from_raw(TAL_U8, data, int64_t(n)); }

// Calls a q function by its name, where there is one. What goes wrong there is said, and ends nothing.
void call(const char* name, std::initializer_list<tal_t*> arguments) {
    tal_t* f = q_env_get(tal_sym_intern(name));
    if (!f) return;
    // The function may redefine its own name while it runs; this share keeps it alive until the
    // call is over.
    const ref held = share(f);
    std::vector<tal_t*> args(arguments);
    const ref answer = q_apply(held, args.data(), int64_t(args.size()));
    if (answer.failed()) q_console_report("kafka: '" + std::string(q_err_text(answer)).substr(0, 500));
}

} // namespace

// The columns grow in step, one item for each message. no_bytes and no_headers are made once and
// shared by the rows that have no key or no headers.
kafka_batch::kafka_batch()
    : topic(tal_vec_new(TAL_SYM, 16)), partition(tal_vec_new(TAL_I32, 16)), offset(tal_vec_new(TAL_I64, 16)),
      time(tal_vec_new(TAL_TIMESTAMP, 16)), key(tal_list_new(16)), headers(tal_list_new(16)), data(tal_list_new(16)),
      no_bytes(tal_vec_new(TAL_U8, 0)), no_headers(tal_dict_new(tal_vec_new(TAL_SYM, 0), tal_list_new(0))) {}

// Adds one row. Every path, the early return included, must push exactly one item to each column,
// or the table's columns would differ in length.
void kafka_batch::add(const rd_kafka_message_t* m) {
    // A run of messages from one topic interns its name only once.
    if (m->rkt != last_topic) {
        last_topic = m->rkt;
        last_name = tal_sym_intern(kafka.topic_name_(m->rkt));
    }
    topic = tal_vec_push<int64_t>(std::move(topic), last_name);
    partition = tal_vec_push<int32_t>(std::move(partition), m->partition);
    offset = tal_vec_push<int64_t>(std::move(offset), m->offset);
    rd_kafka_timestamp_type_t kind;
    const int64_t ms = kafka.message_timestamp_(m, &kind);
    const bool known = kind != RD_KAFKA_TIMESTAMP_NOT_AVAILABLE;
    // Kafka counts milliseconds, the column nanoseconds from another epoch: 5 ms become 5'000'000
    // before kafka_epoch is taken off. Without a timestamp the item is INT64_MIN.
    time = tal_vec_push<int64_t>(std::move(time), known ? ms * 1'000'000 - kafka_epoch : INT64_MIN);
    // A missing key and an empty one both have length 0 and look the same here. For the payload
    // the pointer decides, so a missing one becomes null and differs from an empty one.
    key = tal_list_push(std::move(key), m->key_len ? bytes_of(m->key, m->key_len) : no_bytes.share());
    data = tal_list_push(std::move(data), m->payload ? bytes_of(m->payload, m->len) : tal_null());

    rd_kafka_headers_t* all;
    // A message without headers ends up here too, as the library answers that with an error code.
    if (kafka.message_headers_(m, &all) != RD_KAFKA_RESP_ERR_NO_ERROR) {
        headers = tal_list_push(std::move(headers), no_headers.share());
        return;
    }
    ref names = tal_vec_new(TAL_SYM, 4), values = tal_list_new(4);
    const char* name;
    const void* value;
    size_t size;
    // The index past the last header gives an error, which ends the loop. A name that repeats is
    // pushed each time.
    for (size_t i = 0; kafka.header_get_all_(all, i, &name, &value, &size) == RD_KAFKA_RESP_ERR_NO_ERROR; ++i) {
        names = tal_vec_push<int64_t>(std::move(names), tal_sym_intern(name));
        // A header may have a null value; it becomes an empty byte vector.
        values = tal_list_push(std::move(values), bytes_of(value, value ? size : 0));
    }
    headers = tal_list_push(std::move(headers), tal_dict_new(std::move(names), std::move(values)));
}

// Moves the columns out, so nothing may be added afterwards. The names below must stand in the
// same order as the columns.
ref kafka_batch::take() {
    ref columns[] = {std::move(topic), std::move(partition), std::move(offset), std::move(time),
                     std::move(key),   std::move(headers),   std::move(data)};
    return q_table_of({"topic", "partition", "offset", "msgtime", "msgkey", "headers", "data"}, columns);
}

// ---- reports ----

void kafka_report(kafka_client* client, rd_kafka_resp_err_t error, const char* reason, const char* topic,
                  int32_t partition, int64_t offset) {
    // Closing clients at exit still produces reports, but q can't be called any more by then.
    if (kafka_process_ends()) return;
    const ref name = tal_sym(client->alias), code = tal_sym(tal_sym_intern(kafka.err2name_(error)));
    ref names = symbol_vector({"topic", "partition", "offset", "error"});
    // Without a topic, partition and offset are nulls of their usual types, so a handler sees the
    // same four keys and types either way.
    ref values =
        tal_list_of(tal_sym(tal_sym_intern(topic ? topic : "")), topic ? tal_i32(partition) : tal_typed_null(-TAL_I32),
                    topic ? tal_i64(offset) : tal_typed_null(-TAL_I64), tal_charv(reason ? reason : ""));
    const ref about = tal_dict_new(std::move(names), std::move(values));
    if (!about.failed()) call(".kafka.errcb", {name, code, about});
}

// The library runs these callbacks inside the calls that serve its queues, on the calling thread,
// which is why they may call q. They get the client as a bare pointer, so it must outlive the
// handle.
void kafka_install_reports(rd_kafka_conf_t* conf, kafka_client* client) {
    kafka.conf_set_opaque_(conf, client);
    kafka.conf_set_error_cb_(conf, [](rd_kafka_t*, int error, const char* reason, void* client) {
        kafka_report(static_cast<kafka_client*>(client), rd_kafka_resp_err_t(error), reason);
    });
    kafka.conf_set_stats_cb_(conf, [](rd_kafka_t*, char* json, size_t n, void* client) {
        if (kafka_process_ends()) return 0;
        const ref name = tal_sym(static_cast<kafka_client*>(client)->alias), text = tal_charv({json, n});
        call(".kafka.statcb", {name, text});
        // Zero tells the library to free the JSON itself.
        return 0;
    });
    kafka.conf_set_dr_msg_cb_(conf, [](rd_kafka_t*, const rd_kafka_message_t* m, void* opaque) {
        auto* client = static_cast<kafka_client*>(opaque);
        // Reports come for delivered messages too; only failures are counted and told.
        if (!m->err) return;
        ++client->undelivered;
        client->last_delivery_error = m->err;
        kafka_report(client, m->err, kafka.err2str_(m->err), kafka.topic_name_(m->rkt), m->partition, m->offset);
    });
    kafka.conf_set_offset_commit_cb_(
        conf, [](rd_kafka_t*, rd_kafka_resp_err_t error, rd_kafka_topic_partition_list_t* list, void* opaque) {
            auto* client = static_cast<kafka_client*>(opaque);
            // There was nothing to commit, which is no failure.
            if (error == RD_KAFKA_RESP_ERR__NO_OFFSET) return;
            // Errors of single partitions are told with their place. The overall error follows
            // only when no partition had one, so that a failure isn't told twice.
            bool told = false;
            for (int i = 0; list && i < list->cnt; ++i) {
                const rd_kafka_topic_partition_t& p = list->elems[i];
                if (!p.err) continue;
                told = true;
                kafka_report(client, p.err, kafka.err2str_(p.err), p.topic, p.partition, p.offset);
            }
            if (error && !told) kafka_report(client, error, kafka.err2str_(error));
        });
}

// Serves one side for a turn, waiting at most ms for something to come. A consumer's messages are
// gathered into one table and handed to q in a single call; the result is how many there were, and
// 0 for a producer.
int64_t kafka_serve(kafka_side& side, int ms) {
    kafka_client* const client = side.client;
    // A q function called from here may lead back here; the inner call then does nothing.
    if (client->busy || !side.handle) return 0;
    const kafka_busy busy(client);
    if (side.kind == RD_KAFKA_PRODUCER) {
        // Runs the callbacks that are due, delivery reports among them.
        kafka.poll_(side.handle, ms);
        return 0;
    }
    kafka_batch batch;
    int64_t delivered = 0, taken = 0;
    const int64_t most = client->most_per_wake;
    const auto take = [&](rd_kafka_message_t* next) {
        // Owns the message from here on, so those that carry an error are destroyed too.
        const kafka_message m(next);
        ++taken;
        if (!m->err) {
            batch.add(m.get());
            ++delivered;
        } else {
            kafka_report(client, m->err, kafka.message_errstr_(m.get()), m->rkt ? kafka.topic_name_(m->rkt) : nullptr,
                         m->partition, m->offset);
        }
    };
    // Only the first may be waited for. A call for many waits until it has them all, so it gets no time.
    rd_kafka_message_t* first = kafka.consumer_poll_(side.handle, ms);
    if (!first) return 0;
    take(first);
    // Unless the user chose how many come at once, they are as many as others can wait for.
    constexpr int64_t turn_ns = 5'000'000;
    // The clock starts after the wait for the first message, so idle time doesn't count as work.
    const int64_t began = tal_monotonic_ns();
    const auto took = [&] { return tal_monotonic_ns() - began; };
    std::array<rd_kafka_message_t*, 1000> waiting;
    bool emptied = false;
    // Errors don't count as delivered, so `taken` bounds them: with most at 100 the loop ends at
    // 100 messages delivered, or once 200 are taken. A report may also end the client in between.
    while (!emptied && delivered < most && taken / 2 < most && !client->ends && (client->chosen || took() < turn_ns)) {
        // Keeps the table within its limit: with 950 of 1000 delivered, at most 50 more are asked
        // for.
        const size_t room = std::min(waiting.size(), size_t(most - delivered));
        const ssize_t n = kafka.consume_batch_queue_(side.queue, 0, waiting.data(), room);
        emptied = n <= 0;
        if (n > 0) std::for_each_n(waiting.begin(), n, take);
    }
    if (delivered && !client->ends) {
        const ref table = batch.take(), name = tal_sym(client->alias);
        if (table.failed()) q_console_report("kafka: '" + std::string(q_err_text(table)));
        else call(".kafka.i.deliver", {name, table});
    }
    // The library signals only when an empty queue gets its first entry. Stopping with entries
    // left would bring no further wake-up, so the side rings for itself.
    if (!emptied) side.set_bell(); // the others have their turn first
    // Fits the next turn to the speed of this one, the q call included: 500 messages in 10 ms give
    // 500 * 5 / 10 = 250. The bounds keep one odd turn from making it tiny or huge.
    if (delivered && !client->chosen)
        client->most_per_wake = std::clamp<int64_t>(delivered * turn_ns / std::max<int64_t>(took(), 1), 100, 10'000);
    return delivered;
}
