// A list in a file to which one message after the other is added. It stays open between them, and a message takes a
// single call to the system, so that it costs little more than a line of text.
//
// The file's first 8 bytes, which each writer has mapped, are the lock: | ff 01 00 | farewell | count |. Whoever writes
// first puts its own mark in the count's place, and the new count when it is done. So while the count is the one that we
// left, no other writer has been there. A mark belongs to a byte far behind the file's end that its writer
// keeps locked: when the writer has died, the system has opened that lock, and the next writer cuts off what is torn.
#pragma once

#include <atomic>
#include <optional>

#include "qlang/io/files/data_file.h"
#include "qlang/io/files/growing_files.h"

class q_journal {
public:
    // Nothing when the file, which may be written, is no such list.
    static std::optional<q_journal> of(tal_file file, const std::string& path);
    q_journal(q_journal&&) = default;
    q_journal& operator=(q_journal&&) = default;

    // False when another file has taken its place. Else `problem` says whether the message is in it.
    bool add(tal_t* message, failure* problem);
    // The same in two steps. The second may be left to another thread, as long as nobody else uses this object.
    static ref bytes_of(tal_t* message, int64_t* messages); // `messages`: a list has many, or none
    bool add_bytes(byte_span bytes, int64_t messages, failure* problem);
    bool has_room_for(int64_t bytes); // whether so many will find room, for sure and without other writers' help
    bool stands_at(const std::string& path) const { return tal_file_stands_at(file, path.c_str()); }

    // Before a file is replaced or deleted; `tell` tells those who add messages to it once that is done. Its note goes too,
    // unless the file has other names.
    class farewell {
    public:
        explicit farewell(const std::string& path);
        void tell();

    private:
        tal_file file;
        std::string note;
    };

private:
    q_journal(tal_file file, const std::string& path) : path(path), file(std::move(file)) {}
    failure write(byte_span bytes, int64_t messages);
    failure catch_up();
    void prove();
    failure take_back(int64_t file_end, std::string* bytes, int64_t* messages);
    q_growing growing;
    std::string path; // as it was opened
    tal_file file;
    q_growth_note::member who;
    q_mapped_file head;
    int64_t end = 0;    // of the last message that we know of
    int64_t count = -1; // of the messages up to there; nobody has looked yet
    int64_t room = 0;   // the system keeps it for the file up to there; -1: it never does
    // Whether a message went where we think is looked up once in a millisecond, and what was added since then kept: a
    // program that knows nothing of the lock may have cut the file meanwhile.
    struct added {
        size_t bytes;
        int64_t messages;
    };
    std::vector<added> unproven;
    std::string unproven_text;
    int64_t proven_end = 0, proven_count = -1, proven_at = 0; // ms
    uint32_t mark = 0; // none where the system's locks do not reach everybody who may write: there each message locks
};
