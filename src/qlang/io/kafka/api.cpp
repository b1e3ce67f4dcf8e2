/*
 * Opens librdkafka at run time and fills one global table with its functions, through which the
 * Kafka code calls it. The table is kept only when the version and every listed function are
 * there; otherwise it is emptied, and a later call tries again.
 */
#include "qlang/io/kafka/api.h"

#include "runtime/library.h"

kafka_functions kafka;

static bool loaded = false;

failure kafka_load() {
    if (loaded) return {};
    const tal_import imports[] = {
#define KAFKA_IMPORT(name) {"rd_kafka_" #name, reinterpret_cast<void**>(&kafka.name##_)},
        KAFKA_FUNCTIONS(KAFKA_IMPORT)
#undef KAFKA_IMPORT
    };
    void* library = nullptr;
    for (const std::string& place : tal_library_places("VORLEN_KAFKA_LIB", "librdkafka.so.1"))
        if (library = tal_library_open(place.c_str(), nullptr); library) break;
    if (!library) return kafka_error("librdkafka not found - set VORLEN_KAFKA_LIB or install librdkafka 2.0 or later");

    const auto version = reinterpret_cast<int (*)()>(tal_library_find(library, "rd_kafka_version"));
    // The library keeps its major version in the top byte: 2.0.0 is 0x020000ff, just above this
    // bound.
    constexpr int before_2 = 0x01ffffff;
    bool complete = version && version() > before_2;
    for (const tal_import& import : imports) {
        *import.address = tal_library_find(library, import.name);
        complete = complete && *import.address;
    }
    if (complete) {
        loaded = true;
        return {};
    }
    // Asked before the table is emptied, since the answer comes through it.
    const std::string found = kafka.version_str_ ? kafka.version_str_() : "no version";
    kafka = {};
    return kafka_error("librdkafka 2.0 or later required (found " + found + ")");
}

ref kafka_error(std::string_view text) { return q_err_from_text(("kafka: " + std::string(text)).substr(0, 599)); }
ref kafka_error(rd_kafka_resp_err_t error) { return kafka_error(kafka.err2str_(error)); }
