/*
 * Gathers column names and one common type per column from sample records. Parsed records go
 * through add, which opens a column for a key that is new. Raw text goes to add_flat, which knows
 * just the keys found so far and answers 0 for what it can't take, so the caller parses that text
 * and hands it to add.
 */
#include "qlang/io/formats/json_sample.h"

#include "runtime/interrupt.h"

using namespace yyjson;

void json_sample::add(yyjson_val* record) {
    ++records;
    whole.add(formats, record);
    if (!unsafe_yyjson_is_obj(record)) {
        only_objects = false;
        return;
    }
    size_t next = 0;
    yyjson_val* key = unsafe_yyjson_get_first(record);
    // A value lies directly behind its key. `next` guesses that keys come in the known order,
    // which saves the lookup: with a, b, c known, {"a":1,"c":2} misses at place 1, finds c at 2
    // and goes on from 3.
    for (size_t k = unsafe_yyjson_get_len(record); k-- > 0; key = unsafe_yyjson_get_next(key + 1), ++next) {
        if ((k & 4095) == 4095 && tal_interrupted()) return;
        const std::string_view name = json_text(key);
        if (next >= keys.size() || tal_sym_text(keys[next]) != name) {
            const int64_t id = tal_sym_intern(name);
            const auto [known, is_new] = places.try_emplace(id, keys.size());
            next = known->second;
            if (is_new) {
                keys.push_back(id);
                types.emplace_back();
            }
        }
        types[next].add(formats, key + 1);
    }
}

size_t json_sample::add_flat(std::string_view text) {
    if (cutter_keys != keys.size()) {
        if (records < next_cutter) return 0;
        // With 160 keys and 50 records, the next cutter waits for record 60 if keys are added
        // again.
        next_cutter = records + int64_t(keys.size() / 16);
        std::vector<std::string_view> names;
        for (int64_t key : keys) names.push_back(tal_sym_text(key));
        cutter = json_flat_cutter(names);
        cutter_keys = keys.size();
    }
    const size_t length = cutter.cut(text);
    for (size_t k = 0; length && k < keys.size(); ++k) {
        if (!types[k].add_flat(formats, cutter.tokens[k]))
            return 0; // what was added is added again, and changes nothing
    }
    records += length != 0;
    return length;
}
