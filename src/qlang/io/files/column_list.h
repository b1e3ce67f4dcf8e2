// Which list of names a stored column of symbols stands on. The list's own name is at byte 16 of the column's header,
// for all who read such files. The rest lies in bytes that others leave alone:
//
//   272    where the list is, seen from the table's folder, with a zero behind it: `../sym`
//   4048   | how many names it had | bytes of their texts | checksum of those | checksum of these three |
//   4080   the header of the positions (data_file.h)
//
// Writers first have new names on the disk, then write this, then the rows. Lists only grow, so it is right at any
// moment, also when it is older than the rows, or newer. Columns from before, and an enumeration that was stored by itself,
// say nothing: theirs is the nearest list. Who wants to read a damaged table with whatever list is there clears it.
#pragma once

#include <memory>
#include <string>

#include "mem/error.h"
#include "runtime/file.h"

struct XXH64_state_s;

// The checksum of texts that grow.
class q_text_sum {
public:
    void add(std::string_view more);
    uint64_t value() const;
    int64_t bytes = 0;

private:
    std::unique_ptr<XXH64_state_s, void (*)(XXH64_state_s*)> state{nullptr, nullptr};
};

struct q_found_list {
    std::string path;
    tal_file file;
    tal_file_stamp now;
    explicit operator bool() const { return bool(file); }
};

struct q_column_list {
    std::string place;
    int64_t names = -1, bytes = 0; // -1: nothing is said
    uint64_t sum = 0;

    explicit operator bool() const { return names >= 0; }
    bool operator==(const q_column_list&) const = default;

    static q_column_list in(const uint8_t* head); // of 4096 bytes
    void put(std::string* head) const;
    failure write(const tal_file& column, const q_column_list& old) const;

    bool fits(const tal_file& list, const tal_file_stamp& now) const; // whether it is one that begins with these names
    bool fits(const tal_t* names) const;                              // the same of symbols
    // Where the header says, else the nearest above the folder. `refused`: what stands there and does not fit.
    q_found_list find(const std::string& directory, std::string_view name, std::string* refused = nullptr) const;
};
inline constexpr int64_t q_column_list_at = 4048, q_column_list_bytes = 32;

int q_lists_above(const std::string& directory, std::string_view name); // how many a column may mean that says nothing
std::string q_place_of_list(const std::string& directory, const std::string& path); // seen from there
q_column_list q_list_start(const tal_file& list, const tal_file_stamp& now, int64_t names, int64_t bytes);
// This process has added to a list that it had looked at.
void q_list_has_grown(const tal_file_stamp& before, const tal_file_stamp& now, const q_text_sum& sum);
