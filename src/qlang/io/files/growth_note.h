// What is said of files that grow, in case the power goes. A disk takes what was written in any order: a file may be as
// long as it was to become and end in zeros, and its header may be older or newer than its items. So a note beside the
// files says how much of them was synced, how much there is now, and the checksum of what lies between.
//
//   t/.growing      for the columns of a table, together
//   .v.growing      for the file v
//
//   | which start of the machine, the files | synced | synced | now | now |
//
// Until the machine starts anew, files are what their headers and lengths say, and nobody needs the note. After that as
// much counts as the note can prove: everything, when the checksums are right, else what was synced. The next writer cuts
// off the rest. The last four are records of the same form; the two of a kind are written in turn, so that one of them is
// whole whenever their writer dies, or the disk has half a page.
//
// The note is mapped, so that writing to it needs no call. A copy of it has another inode than it says: then the files
// were copied too, one after the other.
#pragma once

#include <atomic>
#include <optional>
#include <string>
#include <vector>

#include "qlang/io/files/named_files.h"

struct q_growing_file {
    int64_t synced = 0, size = 0; // bytes: so many are on the disk, so many there are
    uint32_t sum = 0;             // of those between
    uint16_t head_at = no_head;   // the 16 bytes that tell type and count
    uint8_t attribute = 0;        // as the header will have it, which the disk may not know yet
    uint8_t unused = 0;
    static constexpr uint16_t no_head = 0xffff;
};

struct q_growth_record {
    uint64_t turn = 0; // one more each time something is added; what was synced has the turn of its state
    std::vector<q_growing_file> files;
};

class q_growth_note {
public:
    struct member {
        std::string name; // in the note's folder
        uint64_t inode = 0;
        bool operator==(const member&) const = default;
    };
    enum kind : uint8_t { SYNCED, NOW };
    enum : uint64_t {
        ENDED = 1,
        FAILED = 2,
        UNTOLD = 4
    }; // nobody keeps it; a sync has failed; no writer knows of that

    static std::string path_of(const std::string& file);
    static std::string path_in(const std::string& folder) { return folder + ".growing"; }
    static bool is_name(std::string_view name) { return name.starts_with('.') && name.ends_with(".growing"); }

    bool open(const std::string& path, bool to_write = false); // false where there is none that is whole
    // Where there is none. It is on the disk when this returns.
    bool make(const std::string& path, std::vector<member> of, const q_growth_record& now, const struct stat& like);
    // It goes, and who writes next makes a new one. Whoever calls this has locked the file that stands there.
    void end(const std::string& path) const;

    bool is_of_this_start() const;
    bool is_copy() const { return copied; }
    bool is_at(const tal_file& place) const;
    std::atomic_ref<uint64_t> state() const { return word(3); }

    uint64_t turn(kind which) const;
    bool read(kind which, q_growth_record* out) const; // the newest that is whole
    void write(kind which, const q_growth_record& record) const;
    // What counts of the files, after the machine has started anew. Nothing where they are others by now.
    std::optional<q_growth_record> proven(const std::string& folder) const;

    std::vector<member> members;

private:
    std::atomic_ref<uint64_t> word(size_t i) const {
        return std::atomic_ref(reinterpret_cast<uint64_t*>(const_cast<uint8_t*>(mapped.bytes.data()))[i]);
    }
    size_t place_of(kind which, size_t slot) const;
    bool read_slot(kind which, size_t slot, q_growth_record* out) const;
    q_mapped_file mapped;
    size_t records_at = 0;
    bool copied = false;
    int64_t changed_at = 0; // seconds from 1970
};

uint32_t q_checksum(uint32_t before, const void* bytes, size_t n);
uint32_t q_checksum_behind(uint32_t before, uint32_t both,
                           int64_t n); // of the last n bytes, from those of all and the first

// After the machine has started anew, how much of a file counts; nothing when all of it does.
std::optional<q_growing_file> q_growth_proven(const std::string& path, const tal_file& file);
// How much of the only file under a note is on the disk for sure; 0 where nobody knows.
int64_t q_growth_synced(const std::string& note);
// Files under a note stand by themselves again: what does not count is cut off, the rest is on the disk, the note goes.
failure q_growth_settle(const std::string& note);
failure
q_growth_recover(const std::string& note); // the same where the note is of another start; by writers, before all else

extern std::atomic<uint64_t> q_machine_restarts; // that tests pretend
