// What the first records of a text say about the columns: their names, in the order of their first appearance, and the type
// that their values have in common.
#pragma once

#include <unordered_map>

#include "qlang/io/formats/json_columns.h"
#include "qlang/io/formats/json_flat.h"

class json_sample {
public:
    explicit json_sample(const q_csv_formats& formats) : formats(formats), cutter({}) {}

    void add(yyjson_val* record);
    size_t
    add_flat(std::string_view text); // the record at the front; answers its length, 0 for one that is to be parsed

    int64_t records = 0;
    bool only_objects = true;
    json_type whole; // of the records themselves
    // Of the objects among them.
    std::vector<int64_t> keys;
    std::vector<json_type> types;

private:
    const q_csv_formats& formats;
    std::unordered_map<int64_t, size_t> places; // of the keys
    json_flat_cutter cutter;                    // for records with all keys that are known
    size_t cutter_keys = 0;
    int64_t next_cutter = 0; // while each record brings keys, it is not made for each
};
