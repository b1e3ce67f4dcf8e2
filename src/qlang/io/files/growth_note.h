// What is said of files that grow, in case the power goes. A disk takes what was written in any order: a file may be as
// long as it was to become and end in zeros, and its header may be older or newer than its items. So a note beside the
// files says how much of them was synced, how much there is now, and the checksum of what lies between.
//
//   t/.growing      for the columns of a table, together
//   .v.growing      for the file v, beside it and not beside a link to it; an attribute tells the file's other names of it
//
//   | which start of the machine, the files | synced | synced | now | now |
//
// Until the machine starts anew, files are what their headers and lengths say, and nobody needs the note. After that as
// much counts as the note can prove: everything, when the checksums are right, else what was synced. The next writer cuts
// off the rest. The last four are records of the same form; the two of a kind are written in turn, so that one of them is
// whole whenever their writer dies, or the disk has half a page.
//
// A killed writer leaves its note. What somebody puts in the place of its files after that, such as a backup, is not what
// the note speaks of, and stays as it is: another file, or one that does not have what was synced, or a table whose list
// of columns was written again.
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
    uint32_t last = 0;            // of the last that were synced, where a record is about those
    static constexpr uint16_t no_head = 0xffff;
    uint64_t head_at : 16 = no_head; // the 16 bytes that tell type and count
    uint64_t attribute : 8 = 0;      // as the header will have it, which the disk may not know yet
    uint64_t to_come : 40 = 0; // bytes that are about to follow a text, and don't count until all of them are there
    bool see_last(const tal_file& file); // false when the file is shorter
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
        int64_t born = 0; // a new file may get the inode of one that is gone
        auto operator<=>(const member&) const = default;
        bool is(const member& other) const { return inode == other.inode && born == other.born; }
        static member of(const tal_file& file, std::string name = "", int64_t* size = nullptr);
        static member named(const tal_file& file); // as it is called now
    };
    enum kind : uint8_t { SYNCED, NOW };
    enum : uint64_t {
        ENDED = 1,
        FAILED = 2,
        UNTOLD = 4
    }; // nobody keeps it; a sync has failed; no writer knows of that

    // Where it is, or would be made: of a table, and of a file that grows by itself.
    static std::string path_in(const std::string& folder) { return folder + ".growing"; }
    static bool is_of_table(const std::string& path) { return path == path_in(q_folder_of(path)); }
    static std::string path_of(const tal_file& file);
    static std::string path_beside(const std::string& file);
    // The file's attribute, which says where. The note may lie beside the file all the same, when their folder was moved or
    // is mounted elsewhere. The attribute stays when the note goes: no other note that lies beside the file is about it.
    static void tell(const tal_file& file, const std::string& note);
    static std::vector<std::string> told_places(const tal_file& file);
    static tal_file left_at(const std::string& path); // the note there if an earlier start of the machine has left it
    static bool is_name(std::string_view name) { return name.starts_with('.') && name.ends_with(".growing"); }

    bool open(const std::string& path, bool to_write = false); // false where there is none that is whole
    // Where there is none. It is on the disk when this returns.
    bool make(const std::string& path, std::vector<member> of, const q_growth_record& now, const struct stat& like);
    // It goes, and who writes next makes a new one. Whoever calls this has locked the file that stands there.
    void end(const std::string& path) const;
    bool is_about(const tal_file& file) const; // which grows by itself, under whatever name

    bool is_of_this_start() const;
    bool is_copy() const { return copied; }
    bool is_at(const tal_file& place) const;
    bool has_other_list(const std::string& folder) const; // somebody has written a table's list of columns again
    std::atomic_ref<uint64_t> state() const { return word(3); }

    uint64_t turn(kind which) const;
    bool read(kind which, q_growth_record* out) const; // the newest that is whole
    void write(kind which, const q_growth_record& record) const;
    // What counts of the files, after the machine has started anew. Nothing where one of them is another by now. `only` is
    // a file that grows by itself, which may have another name. When it has a second file, that comes first.
    std::optional<q_growth_record> proven(const std::string& folder, const tal_file* only = nullptr) const;
    // What counts of a text whose writer is about to add to it, or was when it was killed.
    std::optional<q_growing_file> unfinished(const tal_file& text) const;
    // Nothing where one of them is another.
    std::vector<tal_file> open_files(const std::string& folder, int flags, const tal_file* only = nullptr) const;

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
    bool is_changed_later(const struct stat& file) const;
};

uint32_t q_checksum(uint32_t before, const void* bytes, size_t n);
// Of all bytes, from those of the first and of the last n; and of the last n, from those of the first and of all.
uint32_t q_checksum_joined(uint32_t first, uint32_t last, int64_t n);
inline uint32_t q_checksum_behind(uint32_t first, uint32_t all, int64_t n) { return q_checksum_joined(first, all, n); }

// After the machine has started anew, or while a text grows, how much of a file counts; nothing when all of it does.
std::optional<q_growing_file> q_growth_proven(const std::string& path, const tal_file& file);
int64_t q_growth_synced(const tal_file& file); // how much of it is on the disk for sure; 0 where nobody knows
// Files under a note stand by themselves again: what does not count is cut off, the rest is on the disk, the note goes.
failure q_growth_settle(const std::string& note, const tal_file* only = nullptr);
failure q_growth_settle(const tal_file& file, const std::string& path); // which was opened by this name
// The same where the note is of another start; by writers, before all else.
failure q_growth_recover(const std::string& note, const tal_file* only = nullptr);
failure q_growth_recover(const tal_file& file, const std::string& path);

extern std::atomic<uint64_t> q_machine_restarts; // that tests pretend
