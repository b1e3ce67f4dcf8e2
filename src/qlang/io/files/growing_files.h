// The files that this process adds to. What was added is on the disk a second later: a thread syncs what has changed, and
// writers don't wait for it. The note beside the files (growth_note.h) follows: writers put down what there is, the thread
// what was synced. The note goes once nothing has come for a minute, and when the process ends.
#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <span>

#include "qlang/io/files/growth_note.h"

class q_growing {
public:
    struct file {
        const tal_file* open = nullptr;
        q_growth_note::member who;
        q_growing_file is;                // before anything is added
        byte_span more;                   // what is added
        uint8_t attribute = 0;            // afterwards
        std::optional<uint32_t> sum = {}; // of what is added, where that was taken while it was written
        int64_t to_come = 0; // so much more will be added next. Texts say so first, as no header tells what counts
    };
    explicit q_growing(std::string note = "")
        : note(std::move(note)) {} // of a table; a file that grows by itself has its own

    // Before anything is written. The first time, and after others have changed the files, `look` may find fault with
    // them, then these and the note are synced. An error too when something that was added before never reached the disk.
    failure begin(std::span<const file> files, const std::function<failure()>& look = {});
    failure added(std::span<const file> files); // when all of it is written

    struct kept;

private:
    std::string note;
    std::shared_ptr<kept> at_work;
};

inline std::chrono::milliseconds q_between_syncs{400};
void q_growing_sync();   // everything that was added is on the disk
void q_growing_finish(); // the same, and the notes go; before the process ends
void q_growing_forget(); // nothing of that
