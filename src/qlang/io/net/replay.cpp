// Replay of journals, `-11!`: a data file that holds a list, to which messages were added one by one.
#include "qlang/io/net/replay.h"
#include <unistd.h>

#include "interpreter/function.h"
#include "qlang/io/files/growth_note.h"
#include "qlang/io/wire/value_bytes.h"
#include "qlang/run/evaluation.h"
#include "qlang/run/value_of.h"
#include "runtime/file.h"

namespace {

// Messages begin right behind these 8 bytes. Of the header only the first three are looked at, in
// open_journal.
constexpr size_t header_bytes = 8;

// A journal is read while others write to it, and who begins to cuts off what a dead writer left half-written. So it is
// copied; only a very long one is mapped.
struct journal_text {
    // Only one of these two holds the content, and `bytes` points into it, so the journal has to
    // live as long as any span taken from it.
    q_mapped_file mapped;
    ref copied;
    byte_span bytes;

    bool open(const tal_file& file) {
        constexpr off_t longest_copy = 256 << 20;
        if (lseek(file.get(), 0, SEEK_END) > longest_copy) {
            if (!mapped.open(file)) return false;
            bytes = mapped.bytes;
            return true;
        }
        copied = q_io_read_open(file);
        if (copied.failed()) return false;
        bytes = {tal_data<uint8_t>(copied), size_t(copied->len)};
        return true;
    }
};

failure open_journal(const std::string& path, journal_text* journal) {
    switch (tal_path_is(path.c_str())) {
    case TAL_PATH_FILE: break;
    case TAL_PATH_DIR: return q_err(Q_ERR_NYI);
    default: return q_io_error(path);
    }
    const tal_file file = tal_file_open(path.c_str(), TAL_FILE_READ | TAL_FILE_REGULAR);
    if (!file) return q_io_error(path);
    const std::optional<q_growing_file> proven = q_growth_proven(path, file);
    const bool opened = journal->open(file);
    // What lies behind the proven size is not replayed. The smaller number counts, since `first`
    // must not ask for more bytes than were read.
    if (opened && proven) journal->bytes = journal->bytes.first(std::min(journal->bytes.size(), size_t(proven->size)));
    const bool whole = opened && journal->bytes.size() >= header_bytes;
    // `whole` is tested first, which keeps the three indexes inside the bytes; an empty or very
    // short file is corrupt, too.
    if (!whole || journal->bytes[0] != 0xff || journal->bytes[1] != 0x01 || journal->bytes[2])
        return q_err(Q_ERR_CORRUPT);
    return {};
}

// As if the message had just arrived.
ref run(tal_t* message) {
    static const int64_t callback = tal_sym_intern(".z.ps");
    tal_t* handler = q_env_get(callback);
    // The extra share keeps the function alive while it runs, even when the message itself assigns
    // `.z.ps` anew.
    return handler ? q_apply1(share(handler).get(), message) : q_eval_value(message);
}

ref replay(const std::string& path, int64_t wanted) {
    journal_text journal;
    if (failure problem = open_journal(path, &journal)) return problem;
    const byte_span all = journal.bytes;
    const bool only_count = wanted == -2;
    int64_t count = 0;
    // `count` starts at 0 and grows, so it never equals -1 or -2, and these go to the end. With 0
    // nothing runs, with 3 the loop stops after three messages.
    for (size_t at = header_bytes; at < all.size() && count != wanted; ++count) {
        const q_wire_decoded message = q_wire_read_obj(all.subspan(at));
        // When only counting, a message whose function cannot be made still counts, for its bytes
        // were read to their end.
        if (message.value.failed() && !(message.bad_function && only_count)) {
            if (message.bad_function) return message.value.share();
            if (!only_count) return q_err(Q_ERR_BADTAIL);
            // Whole messages, and where the good part ends: two messages of 20 bytes and then half
            // a one give 2 48.
            const int64_t valid[] = {count, int64_t(at)};
            return tal_vec_from_raw(TAL_I64, valid, 2);
        }
        // Nothing between messages tells their length: the next one begins where the reader
        // stopped.
        at += message.used;
        if (only_count) continue;
        const ref answer = run(message.value);
        // The first failed answer ends the replay; what earlier messages did stays done.
        if (answer.failed()) return answer.share();
    }
    return tal_i64(count);
}

} // namespace

ref q_log_replay(tal_t* x) {
    if (tal_eval_get_restricted()) return q_err(Q_ERR_ACCESS);
    int64_t wanted = -1;
    if (x->type == TAL_LIST) {
        if (x->len != 2 || !q_type_strict_i64(tal_items(x)[0], &wanted)) return q_err(Q_ERR_TYPE);
        if (wanted < -2) return q_err(Q_ERR_DOMAIN);
        x = tal_items(x)[1];
    }
    const std::string path = q_io_file_path(x);
    return path.empty() ? q_err(Q_ERR_TYPE) : replay(path, wanted);
}
