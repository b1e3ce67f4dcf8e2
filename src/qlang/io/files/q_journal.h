// A list in a file to which one message after the other is added. It stays open between them, so that only what others
// have added meanwhile has to be looked through for an end that a dead writer tore.
#pragma once

#include <optional>

#include "qlang/io/files/q_datafile.h"

class q_journal {
public:
    // Nothing when the file, which may be written, is no such list.
    static std::optional<q_journal> of(tal_file file);
    q_journal(q_journal&&) = default;
    q_journal& operator=(q_journal&&) = default;

    // False when another file has taken its place. Else `problem` says whether the message is in it.
    bool add(tal_t* message, failure* problem);
    bool stands_at(const std::string& path) const { return tal_file_stands_at(file, path.c_str()); }

    // Before a file is replaced or deleted; `tell` tells those who add messages to it once that is done.
    class farewell {
    public:
        explicit farewell(const std::string& path);
        void tell();

    private:
        tal_file file;
    };

private:
    explicit q_journal(tal_file file) : file(std::move(file)) {}
    failure write(tal_t* message);
    failure catch_up();
    // Its position is the end of the last message that is known to be whole.
    tal_file file;
    // Its first page. A message must not take many calls to the system: it is to cost little more than a line of text.
    // So here a farewell is heard, and here each writer raises the count before it writes: while that is still ours,
    // nobody has begun a message behind our last one.
    q_mapped_file head;
    int64_t count = -1; // of the messages up to there; nobody has looked yet
};
