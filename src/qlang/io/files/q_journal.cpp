/*
 * Adds messages to a list in a file that several processes may hold open, each write under an
 * exclusive lock. `of` checks that the file is such a list and maps its head; `add` then looks
 * there under the lock for a farewell and for the count, and goes through the file again only when
 * that count is not its own. `farewell` is the other side: opened before a file is replaced, it
 * marks the old one afterwards, so that writers still holding it move on.
 */
#include "qlang/io/files/q_journal.h"

#include <algorithm>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "qlang/io/wire/q_wire.h"
#include "qlang/values/q_list.h"

namespace {

// Two marker bytes, the type, the attribute and a count of 4 bytes come first: 2 + 1 + 1 + 4 = 8.
constexpr int messages_at = 8;
constexpr int farewell_at = 3, count_at = 4; // the attribute, which a file without a name does not need
constexpr uint8_t farewell_byte = 0xff;

} // namespace

std::optional<q_journal> q_journal::of(tal_file file) {
    q_data_file f;
    f.file = std::move(file);
    if (f.open("") || f.kind != q_data_file::object || f.type != TAL_LIST || f.attribute || f.zipped)
        return std::nullopt;
    q_journal out(std::move(f.file));
    const int opened = out.file.get();
    // With O_APPEND each write goes to the end of the file, wherever the position stands, so the
    // position is free to mark the last whole message.
    if (!out.head.open(out.file, true) || fcntl(opened, F_SETFL, O_APPEND) != 0 ||
        lseek(opened, messages_at, SEEK_SET) != messages_at)
        return std::nullopt;
    return out;
}

q_journal::farewell::farewell(const std::string& path) {
    uint8_t first[3];
    tal_file old = tal_file_open(path.c_str(), TAL_FILE_READ | TAL_FILE_WRITE | TAL_FILE_REGULAR);
    if (old && q_io_read_at(old.get(), first, sizeof first, 0) == sizeof first && first[0] == 0xff && first[1] == 1 &&
        first[2] == TAL_LIST)
        file = std::move(old);
}

void q_journal::farewell::tell() {
    struct stat about;
    // A file that still has a name was not replaced, and its writers may go on. The lock keeps the
    // mark from falling into the middle of an `add`.
    if (file && !tal_file_lock_ex(file) && fstat(file.get(), &about) == 0 && !about.st_nlink)
        tal_file_write_at(file, &farewell_byte, 1, farewell_at);
    file = {};
}

bool q_journal::add(tal_t* message, failure* problem) {
    if (tal_file_lock_ex(file)) {
        *problem = q_err(Q_ERR_IO);
        return true;
    }
    const bool there = head.bytes[farewell_at] != farewell_byte;
    if (there) *problem = write(message);
    tal_file_unlock(file);
    return there;
}

failure q_journal::write(tal_t* message) {
    const int64_t more = q_is_list(message) ? message->len : 1;
    if (more == 0) return {};
    auto* const promised = reinterpret_cast<uint32_t*>(const_cast<uint8_t*>(head.bytes.data()) + count_at);
    // Compared in 64 bits, so the first -1 equals no stored count and the first call looks through
    // the file.
    if (*promised != count) {
        if (failure problem = catch_up()) return problem;
    }
    if (count + more > INT32_MAX) return q_err(Q_ERR_LIMIT);
    const ref bytes = q_wire_write_items(message);
    if (bytes.failed()) return bytes.share();
    *promised = uint32_t(count + more);
    // The count is already raised here. When the write fails it stays too high, which sends the
    // next `add` through `catch_up`.
    const ssize_t written = ::write(file.get(), tal_data<char>(bytes), size_t(bytes->len));
    if (written == bytes->len) {
        count += more;
        return {};
    }
    // Moves the position back over the torn part and cuts the file there.
    if (written > 0 && ftruncate(file.get(), lseek(file.get(), -written, SEEK_CUR)) != 0) return q_err(Q_ERR_CORRUPT);
    return q_err(Q_ERR_IO);
}

// Finds what others have added, and cuts off what a dead one has not finished.
failure q_journal::catch_up() {
    q_data_file f;
    f.file = std::move(file);
    int64_t more = 0;
    const int64_t whole = f.whole_end(lseek(f.file.get(), 0, SEEK_CUR), &more);
    file = std::move(f.file);
    if (whole < 0) return q_err(Q_ERR_CORRUPT);
    if (ftruncate(file.get(), whole) != 0 || lseek(file.get(), whole, SEEK_SET) != whole) return q_err(Q_ERR_IO);
    // The first -1 counts as 0: with 5 messages found it becomes 5, while 7 with 2 found becomes
    // 9.
    count = std::max<int64_t>(count, 0) + more;
    return {};
}
