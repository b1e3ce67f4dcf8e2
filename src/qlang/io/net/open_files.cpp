#include "qlang/io/net/open_files.h"

#include <fcntl.h>
#include <mutex>
#include <unistd.h>

#include "qlang/io/files/growth.h"
#include "qlang/io/wire/value_bytes.h"
#include "qlang/show/console.h"
#include "qlang/values/damage.h"
#include "qlang/values/items.h"
#include "runtime/held_back.h"
#include "runtime/time_limit.h"

namespace {

// ---- entries that wait ---------------------------------------------------------------------------------------------

constexpr int64_t short_enough = 1 << 12, most_together = 1 << 16;

// Of one file at a time. Who uses its journal has the lock, or has seen that none waits.
struct waiting_entries {
    std::mutex guard;
    std::shared_ptr<q_journal> to;
    int handle = -1;
    std::string bytes;
    int64_t count = 0;

    bool write(failure* problem) {
        if (count && (!to->add_bytes(q_bytes(bytes), count, problem) || *problem)) return false;
        forget();
        return true;
    }
    void forget() {
        to.reset();
        bytes.clear();
        count = 0;
    }
};
waiting_entries& waiting = *new waiting_entries; // the other thread may outlive what is taken apart at the end

failure add_anew(q_open_file& to, tal_t* x);

// Another file stands there: they go where a new entry would.
failure add_one_by_one(q_open_file& to, std::string_view bytes) {
    while (!bytes.empty()) {
        const q_wire_decoded entry = q_wire_read_obj(q_bytes(bytes));
        const ref one = entry.value.failed() ? entry.value.share() : q_enlist(entry.value);
        if (one.failed()) return one.share();
        if (failure problem = add_anew(to, one)) return problem;
        bytes.remove_prefix(entry.used);
    }
    return {};
}

void write_waiting() {
    const tal_time_out nobody_hurries; // it may not be the one who is served now that sent them
    std::string left;
    failure problem;
    {
        const std::lock_guard ours(waiting.guard);
        if (waiting.write(&problem)) return;
        left = waiting.bytes;
        waiting.forget();
    }
    const auto file = q_open_files.find(waiting.handle);
    if (file != q_open_files.end()) file->second.journal.reset(); // the next one looks anew
    if (!problem && file != q_open_files.end())
        problem = q_catch_full([&] { return add_one_by_one(file->second, left); });
    if (problem) q_console_report("a journal has lost entries: " + std::string(q_err_text(problem.get())));
}

// False when it must be written at once.
bool waits(const q_open_file& to, std::string_view bytes, int64_t count) {
    const q_connection* c = q_ipc_current();
    if (!c || c->serving || std::ssize(bytes) > short_enough) return false;
    {
        const std::lock_guard ours(waiting.guard);
        const int64_t together = std::ssize(waiting.bytes) + std::ssize(bytes);
        if (waiting.count && (waiting.to != to.journal || together > most_together)) return false;
        if (!to.journal->has_room_for(together)) return false;
        if (!waiting.count) {
            waiting.to = to.journal;
            waiting.handle = to.file.get();
        }
        waiting.bytes += bytes;
        waiting.count += count;
    }
    tal_held_back = write_waiting;
    q_outflow::look_soon(*c->loop);
    return true;
}

// ---- values --------------------------------------------------------------------------------------------------------

// The file may need a new one in its place: the handle goes with it.
failure add_anew(q_open_file& to, tal_t* x) {
    if (failure problem = q_catch_full([&] { return q_wirefile_append_path(to.place, x); })) return problem;
    const tal_file now(open(to.place.c_str(), O_WRONLY | O_APPEND | O_CLOEXEC));
    return now && dup3(now.get(), to.file.get(), O_CLOEXEC) >= 0 ? failure() : failure(q_err(Q_ERR_IO));
}

// Behind what the file holds.
failure add_value(q_open_file& to, tal_t* x) {
    if (!to.journal) {
        constexpr int flags = TAL_FILE_READ | TAL_FILE_WRITE | TAL_FILE_REGULAR;
        if (auto journal = q_journal::of(tal_file_open_again(to.file, flags), to.place))
            to.journal = std::make_shared<q_journal>(std::move(*journal));
    }
    if (!to.journal) return add_anew(to, x);
    int64_t count = 0;
    const ref bytes = q_journal::bytes_of(x, &count);
    if (bytes.failed()) return bytes.share();
    if (!count || waits(to, chars_of(bytes), count)) return {};
    tal_let_go();
    failure problem;
    const bool added = to.journal->add_bytes(q_bytes(chars_of(bytes)), count, &problem);
    if (!added || problem) to.journal.reset(); // the next one looks anew
    return added ? std::move(problem) : add_anew(to, x);
}

} // namespace

bool q_entries_are_written() {
    if (tal_held_back) return tal_let_go(), true;
    const std::lock_guard ours(waiting.guard);
    failure problem;
    return waiting.write(&problem);
}

// Texts and bytes as they are; with a line feed each when the handle is negative. All in one write:
// what several processes append does not mix.
ref q_open_file_write(q_open_file& to, tal_t* x, bool newline) {
    if (to.fifo) return q_err(Q_ERR_NYI);
    std::string_view text;
    std::string lines;
    const auto add = [&] {
        lines += text;
        if (newline) lines += '\n';
    };
    if (x->type == TAL_U8) {
        text = chars_of(x);
        add();
    } else if (q_text_of(x, &text)) {
        add();
    } else if (newline && q_type_is_general(x)) {
        for (int64_t i = 0; i < x->len; ++i) {
            const ref item = collection_elem(x, i);
            if (!q_text_of(item, &text)) return q_err(Q_ERR_TYPE);
            add();
        }
    } else {
        if (failure problem = add_value(to, x)) return problem;
        return share(x);
    }
    if (failure damage = q_damage()) return damage;
    tal_let_go();
    to.journal.reset(); // it has to look what stands there now
    return tal_file_write(to.file, lines.data(), lines.size()) == TAL_OK ? share(x) : q_io_error(to.path);
}
