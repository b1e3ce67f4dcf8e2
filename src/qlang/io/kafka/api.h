// librdkafka, opened when it is first needed: its functions, and owners for what it hands out.
#pragma once

#include <memory>

#include <librdkafka/rdkafka.h>

#include "qlang/values/error_kinds.h"

#define KAFKA_FUNCTIONS(row)                                                                                           \
    row(version_str) row(err2str) row(err2name) row(conf_new) row(conf_destroy) row(conf_set) row(conf_set_opaque)     \
        row(conf_set_error_cb) row(conf_set_stats_cb) row(conf_set_dr_msg_cb) row(conf_set_offset_commit_cb) row(new)  \
            row(destroy) row(poll) row(poll_set_consumer) row(queue_get_consumer) row(queue_get_main)                  \
                row(queue_io_event_enable) row(queue_destroy) row(consumer_poll) row(consume_batch_queue)              \
                    row(consumer_close) row(message_destroy) row(message_errstr) row(message_timestamp)                \
                        row(message_headers) row(header_get_all) row(topic_name) row(topic_new) row(topic_destroy)     \
                            row(subscribe) row(unsubscribe) row(assign) row(assignment) row(commit) row(commit_queue)  \
                                row(committed) row(position) row(pause_partitions) row(resume_partitions)              \
                                    row(seek_partitions) row(offsets_for_times) row(topic_partition_list_new)          \
                                        row(topic_partition_list_destroy) row(topic_partition_list_add)                \
                                            row(topic_partition_list_find) row(producev) row(flush) row(purge)         \
                                                row(conf) row(conf_get) row(metadata) row(metadata_destroy)            \
                                                    row(error_string) row(error_destroy)

// Each name becomes a pointer with the header's own signature: `poll` gives `poll_`, typed as
// `rd_kafka_poll`. The underscore at the end also lets `new` be a member.
struct kafka_functions {
#define KAFKA_MEMBER(name) decltype(&rd_kafka_##name) name##_;
    KAFKA_FUNCTIONS(KAFKA_MEMBER)
#undef KAFKA_MEMBER
};
// All null until kafka_load succeeds, so nothing may be called through it before.
extern kafka_functions kafka;

failure kafka_load();                       // once it went well, always well
ref kafka_error(std::string_view text);     // "kafka: " and the text
ref kafka_error(rd_kafka_resp_err_t error); // with the library's words

// Like the other deleters here it calls through the table; unique_ptr skips it for null.
struct kafka_list_end {
    void operator()(rd_kafka_topic_partition_list_t* list) const { kafka.topic_partition_list_destroy_(list); }
};
using kafka_list = std::unique_ptr<rd_kafka_topic_partition_list_t, kafka_list_end>;
// n only reserves room; the list starts without elements.
inline kafka_list kafka_list_new(int n = 0) { return kafka_list(kafka.topic_partition_list_new_(n)); }

// Key, payload and headers live inside the message, so they must be copied before its owner goes.
struct kafka_message_end {
    void operator()(rd_kafka_message_t* message) const { kafka.message_destroy_(message); }
};
using kafka_message = std::unique_ptr<rd_kafka_message_t, kafka_message_end>;

// rd_kafka_new takes the configuration over when it succeeds: the owner must release it then, and
// still destroys it after a failure.
struct kafka_conf_end {
    void operator()(rd_kafka_conf_t* conf) const { kafka.conf_destroy_(conf); }
};
using kafka_conf = std::unique_ptr<rd_kafka_conf_t, kafka_conf_end>;
