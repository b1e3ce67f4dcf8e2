// Clients of a Kafka cluster. Each has at most one producer and one consumer, made when they are first needed.
//
// librdkafka works on threads of its own, and q runs on the main one: when something has come, a byte in a pipe wakes
// the event loop, and all that then happens (messages, reports, errors) happens inside calls made from there. While
// such a call runs the client is busy: q code that it reaches may close the client, which takes effect at its end.
#pragma once

#include <string>
#include <utility>
#include <vector>

#include "qlang/io/kafka/api.h"
#include "runtime/calendar.h"
#include "runtime/file.h"

inline constexpr int64_t kafka_epoch = days_1970_to_2000 * ns_per_day;
inline constexpr int kafka_wait_ms = 5000; // for answers of the cluster

// Settings by name, as the library takes them.
using kafka_settings = std::vector<std::pair<std::string, std::string>>;
failure kafka_conf_of(rd_kafka_type_t kind, const kafka_settings& settings, kafka_conf* out);

struct kafka_client;

struct kafka_side {
    kafka_client* client = nullptr;
    rd_kafka_type_t kind = RD_KAFKA_PRODUCER;
    rd_kafka_t* handle = nullptr; // none before it is opened
    rd_kafka_queue_t* queue = nullptr;
    tal_file bell, ring; // the two ends of the pipe
    int registration = -1;
    kafka_list pending; // of a consumer: what it has committed without waiting, the last offset of each partition

    failure open();
    void close();
    void set_bell() const; // so that the loop comes back to us
    void hush() const;
};

struct kafka_client {
    int64_t alias = 0; // the symbol `:vl:kafka:NAME`
    std::string name;  // its text
    kafka_settings settings[2];
    kafka_side sides[2]; // by rd_kafka_type_t
    bool busy = false, ends = false;
    uint64_t undelivered = 0;
    rd_kafka_resp_err_t last_delivery_error = RD_KAFKA_RESP_ERR_NO_ERROR;
    int64_t most_per_wake = 1000; // messages; up to 10,000 where these are quick
    bool chosen = false;          // by the user, and so it stays

    ~kafka_client();
    kafka_side& producer() { return sides[RD_KAFKA_PRODUCER]; }
    kafka_side& consumer() { return sides[RD_KAFKA_CONSUMER]; }
    failure any_handle(rd_kafka_t** out); // the consumer's where there is only that, else the producer's
};

failure kafka_client_new(tal_t* alias, tal_t* consumer, tal_t* producer, int32_t* token);
failure kafka_client_of(tal_t* x, kafka_client** out); // a token, a handle or a name
void kafka_client_end(kafka_client* client);           // at the end of what it is busy with

// Spans a call into the library in which q code may run.
class kafka_busy {
public:
    explicit kafka_busy(kafka_client* c) : client(c) { client->busy = true; }
    ~kafka_busy() {
        client->busy = false;
        if (client->ends) kafka_client_end(client);
    }
    kafka_busy(const kafka_busy&) = delete;

private:
    kafka_client* client;
};

// ---- messages and reports (batch.cpp) ----

// Columns of messages: topic partition offset msgtime msgkey headers data.
class kafka_batch {
public:
    kafka_batch();
    void add(const rd_kafka_message_t* message);
    ref take(); // the table

private:
    ref topic, partition, offset, time, key, headers, data;
    ref no_bytes, no_headers; // shared by the messages without
    const rd_kafka_topic_t* last_topic = nullptr;
    int64_t last_name = 0;
};

void kafka_install_reports(rd_kafka_conf_t* conf, kafka_client* client);
void kafka_report(kafka_client* client, rd_kafka_resp_err_t error, const char* reason, const char* topic = nullptr,
                  int32_t partition = -1, int64_t offset = -1); // to .kafka.errcb
int64_t kafka_serve(kafka_side& side, int ms);                  // messages delivered

// ---- topics (topics.cpp) ----

void kafka_settle(kafka_side& consumer); // commits what may have got lost
bool kafka_short_name(tal_t* x, std::string* out);
