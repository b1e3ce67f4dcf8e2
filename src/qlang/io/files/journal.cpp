/*
 * Appends messages to a list file that several processes may hold open, with the 8 bytes of its
 * header as their lock. `add` turns a value into bytes for `add_bytes`, which takes the header
 * with one exchange while the count there is still ours, or else through the file lock and
 * `catch_up`; `write` then appends, and the new count goes into the header. `end` and `count` tell
 * what this writer knows of the file, and a `count` of -1 sends the next message the slow way.
 * Messages added since the last look stay in `unproven`, from which `take_back` finds what must be
 * written again.
 */
#include "qlang/io/files/journal.h"

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include "qlang/io/files/column_map.h"
#include "qlang/io/wire/value_bytes.h"
#include "qlang/values/frame.h"
#include "qlang/values/items.h"
#include "qlang/values/provided_names.h"
#include "runtime/held_back.h"
#include "runtime/interrupt.h"
#include "runtime/random.h"
#include "runtime/timer.h"

namespace {

constexpr int messages_at = 8;
constexpr size_t header_page = 4096;
// On a little-endian machine these are the bytes ff 01 00 00 and ff 01 00 ff, so a farewell
// differs in the fourth byte. The count is the upper half: header(5) is 0x00000005000001ff.
constexpr uint32_t start = 0x0001ff, farewell_start = 0xff0001ff; // the first half of the header
constexpr uint32_t is_mark = 1u << 31;                            // in the second half, where counts are smaller
constexpr uint64_t header(uint32_t second_half) { return uint64_t(second_half) << 32 | start; }

std::atomic_ref<uint64_t> word(const q_mapped_file& head) {
    return std::atomic_ref(*reinterpret_cast<uint64_t*>(const_cast<uint8_t*>(head.bytes.data())));
}

// The byte of a mark, which no file is long enough to have.
struct flock place_of(uint32_t mark) {
    // Locks of an open file description demand that l_pid is 0, which the empty braces see to.
    struct flock place = {};
    place.l_type = F_WRLCK;
    place.l_whence = SEEK_SET;
    place.l_start = (int64_t(1) << 62) + (mark & ~is_mark);
    place.l_len = 1;
    return place;
}

// Draws random marks until one has a byte that nobody else has locked, ten times at most. The bare
// top bit is left out, as it stands for a mark of nobody. 0 means that there is no mark, and each
// message then takes the file lock.
uint32_t new_mark(const tal_file& file) {
    for (int tries = 0; tries < 10; ++tries) {
        uint32_t mark;
        tal_rand_system(&mark, sizeof mark);
        struct flock place = place_of(mark |= is_mark);
        if (mark != is_mark && fcntl(file.get(), F_OFD_SETLK, &place) == 0) return mark;
    }
    return 0;
}

// Asks whether somebody else's lock stands in the way. One's own does not count, and the mark of
// nobody has no lock, so that it passes for dead at once.
bool is_alive(const tal_file& file, uint32_t mark) {
    struct flock place = place_of(mark);
    return fcntl(file.get(), F_OFD_GETLK, &place) == 0 && place.l_type != F_UNLCK;
}

// Puts another header there as soon as nobody is at work, and answers whether it did: not after a farewell, nor after
// Ctrl-C.
bool replace_header(const tal_file& file, const q_mapped_file& head, uint64_t next) {
    constexpr int shortest_us = 20, longest_us = 1000;
    for (int wait = shortest_us;;) {
        uint64_t now = word(head);
        if (uint32_t(now) != start) return false;
        // A count, or the mark of a dead writer, gives way to the exchange below. Where the header
        // has changed since it was read, that exchange fails and the loop looks afresh.
        if ((now >> 32 & is_mark) && is_alive(file, uint32_t(now >> 32))) {
            if (tal_interrupted()) return false;
            usleep(useconds_t(wait));
            wait = std::min(wait * 2, longest_us);
        } else if (word(head).compare_exchange_strong(now, next)) {
            return true;
        }
    }
}

} // namespace

std::optional<q_journal> q_journal::of(tal_file file, const std::string& path) {
    q_data_file f;
    f.file = std::move(file);
    if (f.open("") || f.kind != q_data_file::object || f.type != TAL_LIST || f.attribute || f.zipped)
        return std::nullopt;
    q_journal out(std::move(f.file), path);
    // With O_APPEND each write lands at the file's real end, even if another program has moved it.
    // `write` relies on this to notice such changes.
    if (!out.head.open_to_write(out.file, header_page) || fcntl(out.file.get(), F_SETFL, O_APPEND) != 0)
        return std::nullopt;
    out.who = q_growth_note::member::of(out.file);
    if (tal_file_is_local(out.file)) out.mark = new_mark(out.file);
    return out;
}

// The file is opened while the path still leads to it; the descriptor reaches it even after its
// last name has gone.
q_journal::farewell::farewell(const std::string& path) {
    file = tal_file_open(path.c_str(), TAL_FILE_READ | TAL_FILE_WRITE | TAL_FILE_REGULAR);
    if (!file) file = tal_file_open(path.c_str(), TAL_FILE_READ | TAL_FILE_REGULAR);
    if (file) note = q_growth_note::path_of(file);
}

void q_journal::farewell::tell() {
    const q_mapped_writing writing;
    struct stat about;
    uint32_t first = 0;
    q_mapped_file head;
    if (file && fstat(file.get(), &about) == 0 && !about.st_nlink) {
        unlink(note.c_str());
        q_io_read_at(file.get(), reinterpret_cast<uint8_t*>(&first), sizeof first, 0);
        // What nobody can map has no writers to tell, and its lock may be our own.
        if (first == start && head.open_to_write(file, header_page) && !tal_file_lock_ex(file))
            replace_header(file, head, farewell_start);
    }
    file = {};
}

ref q_journal::bytes_of(tal_t* given, int64_t* messages) {
    const ref message = q_provided_to_send(given);
    if (message.failed()) return message.share();
    *messages = is_collection(message) ? message->len : 1;
    return *messages ? q_wire_write_items(message) : tal_vec_new(TAL_U8, 0);
}

bool q_journal::add(tal_t* message, failure* problem) {
    int64_t messages = 0;
    const ref bytes = bytes_of(message, &messages);
    if (bytes.failed()) *problem = bytes.share();
    if (messages == 0 || *problem) return true;
    tal_let_go(); // earlier ones
    return add_bytes(q_bytes(chars_of(bytes)), messages, problem);
}

bool q_journal::has_room_for(int64_t bytes) {
    constexpr int64_t step = 1 << 20;
    if (!mark || count < 0 || head.bytes.empty() || room < 0) return false;
    if (end + bytes <= room) return true;
    rlimit longest;
    // Asks for 1 MiB more than needed, so that few messages cost a call: with `end` 1000 and 500
    // bytes, `room` becomes 1050076. The file's size stays as it is, since `catch_up` compares it
    // with `end`.
    const int64_t wanted = end + bytes + step;
    if (getrlimit(RLIMIT_FSIZE, &longest) != 0 || rlim_t(wanted) > longest.rlim_cur) return false;
    if (fallocate(file.get(), FALLOC_FL_KEEP_SIZE, end, wanted - end) != 0) {
        if (errno == EOPNOTSUPP) room = -1;
        return false;
    }
    room = wanted;
    return true;
}

bool q_journal::add_bytes(byte_span bytes, int64_t more, failure* problem) {
    const q_mapped_writing writing;
    if (head.bytes.empty()) return false; // it was lost the last time
    const uint32_t ours = mark ? mark : is_mark;
    uint64_t expected = header(uint32_t(count));
    // Succeeds only if the header still holds the count that we left. Then nobody who keeps to the
    // lock has written since, and neither the file lock nor a look at the file is needed.
    const bool quick = mark && count >= 0 && word(head).compare_exchange_strong(expected, header(ours));
    if (!quick) {
        if (tal_file_lock_ex(file)) {
            *problem = q_io_error(path);
            return true;
        }
        // It looks at the count, as readers do.
        if (count < 0) *problem = q_catch_full([&] { return q_growth_recover(file, path); });
        if (*problem) {
            tal_file_unlock(file);
            return true;
        }
        if (!replace_header(file, head, header(ours))) {
            tal_file_unlock(file);
            if (writing.lost) *problem = q_io_error(path);
            else if (tal_interrupted()) *problem = q_err(Q_ERR_STOP);
            // Without a problem this is false: the header bears a farewell, and the caller has to
            // open the file that took its place.
            return bool(*problem);
        }
    }
    // Whatever happens, others have their turn again.
    *problem = q_catch_full([&]() -> failure {
        if (!quick) {
            if (failure fault = catch_up()) return fault;
        }
        return write(bytes, more);
    });
    word(head) = header(*problem ? is_mark : uint32_t(count)); // a mark of nobody: the next one looks what is there
    // The header is set before the file lock opens. Otherwise the next writer could take a mark of
    // nobody for a dead one's, and our store would wipe out its own.
    if (!quick) tal_file_unlock(file);
    if (writing.lost) head = {};
    return true;
}

void q_journal::prove() {
    unproven.clear();
    unproven_text.clear();
    proven_end = end;
    proven_count = count;
    proven_at = tal_time_now_ms();
}

// Those of the last messages that still are at the file's end go, to be written again behind what others left there.
failure q_journal::take_back(int64_t file_end, std::string* bytes, int64_t* messages) {
    std::string_view ours = unproven_text;
    std::string there(std::min(ours.size(), size_t(file_end)), 0);
    const auto n = int64_t(there.size());
    if (q_io_read_at(file.get(), reinterpret_cast<uint8_t*>(there.data()), n, file_end - n) != n)
        return q_err(Q_ERR_IO);
    *messages = 0;
    for (const added& a : unproven) *messages += a.messages;
    // Drops messages from the front until the rest is what the file ends with. If A, B and C were
    // added and the file was cut between B and C, it ends with C alone: C is written again, while
    // A and B went with the cut.
    for (size_t i = 0; !there.ends_with(ours); ++i) {
        ours.remove_prefix(unproven[i].bytes);
        *messages -= unproven[i].messages;
    }
    *bytes = ours;
    if (ftruncate(file.get(), file_end - int64_t(ours.size())) != 0) return q_err(Q_ERR_CORRUPT);
    end = proven_end;
    count = proven_count;
    // `bytes` has its copy by now, which matters because `catch_up` may end in `prove`, and that
    // clears the text `ours` looks into.
    return catch_up();
}

failure q_journal::write(byte_span bytes, int64_t more) {
    constexpr size_t most_unproven = 1 << 16;
    std::string again;
    const auto forget_last = [&] {
        unproven_text.resize(unproven_text.size() - unproven.back().bytes);
        unproven.pop_back();
    };
    for (;;) {
        // Keeps the top bit of the count free, which tells a mark from a count.
        if (count + more > INT32_MAX) return q_err(Q_ERR_LIMIT);
        const q_growing::file grown[] = {{.open = &file, .who = who, .is = {.size = end}, .more = bytes}};
        if (failure problem = growing.begin(grown)) {
            struct stat about;
            const bool is_cut = fstat(file.get(), &about) == 0 && about.st_size < end; // by another program
            if (is_cut) problem = catch_up();
            if (problem) return problem;
            continue;
        }
        unproven.push_back({bytes.size(), more});
        unproven_text += q_chars(bytes);
        const ssize_t written = ::write(file.get(), bytes.data(), bytes.size());
        if (written < std::ssize(bytes)) {
            // A short write sets no errno, so it is reported as a full disk.
            if (written >= 0) errno = ENOSPC;
            const ref why = q_io_error(path);
            forget_last();
            const off_t now = lseek(file.get(), 0, SEEK_CUR);
            if (written > 0 && ftruncate(file.get(), now - written) != 0) count = -1; // the next writer cuts it off
            return why.share();
        }
        // Between looks the message is taken to be where it was expected. A look comes when the
        // millisecond has changed or more than 64 KiB are kept.
        const bool look = tal_time_now_ms() != proven_at || unproven_text.size() > most_unproven;
        const off_t now = look ? lseek(file.get(), 0, SEEK_CUR) : end + written;
        // An append that ends elsewhere shows that another program has changed the file's length.
        if (now == end + written) {
            failure problem = q_catch_full([&] { return growing.added(grown); });
            if (problem && ftruncate(file.get(), end) == 0) return forget_last(), std::move(problem);
            end = now;
            count += more;
            if (look) prove();
            return {};
        }
        std::string rest;
        if (failure problem = take_back(now, &rest, &more)) return problem;
        if (more == 0) return {};
        // `bytes` only points to the text, so `again` has to own it through the next turn.
        again = std::move(rest);
        bytes = q_bytes(again);
    }
}

// Finds what others have added, and cuts off what a dead one has not finished.
failure q_journal::catch_up() {
    struct stat about;
    if (fstat(file.get(), &about) != 0) return q_err(Q_ERR_IO);
    if (count >= 0 && about.st_size == end) return prove(), failure();
    q_data_file f;
    // The file is lent to `f` for the search and comes back before any return.
    f.file = std::move(file);
    int64_t more = 0, whole = count < 0 ? -1 : f.whole_end(end, &more);
    if (whole < 0) { // nobody has looked yet, or our last message is no longer where it was
        count = 0;
        whole = f.whole_end(messages_at, &more);
    }
    file = std::move(f.file);
    if (whole < 0) {
        count = -1;
        return q_err(Q_ERR_CORRUPT);
    }
    if (about.st_size > whole) { // half a message of a dead writer, or damage among those that are on the disk
        const int64_t synced = q_growth_synced(file);
        // Torn bytes are cut off only if they lie behind what was synced. With 500 bytes, of which
        // 300 are whole, a synced size of 400 is reported as damage and nothing is cut; with 250
        // the file is cut to 300.
        if (whole < synced && synced <= about.st_size) {
            count = -1;
            return q_corrupt(path, "a message is damaged, " + std::to_string(whole) + " bytes from the start");
        }
        if (ftruncate(file.get(), whole) != 0) return q_err(Q_ERR_IO);
    }
    end = whole;
    count += more;
    prove();
    return {};
}
