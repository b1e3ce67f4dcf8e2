#include "qlang/io/files/q_journal.h"

#include <cstring>
#include <sys/stat.h>
#include <unistd.h>

#include "qlang/io/wire/q_wire.h"
#include "qlang/values/q_list.h"

namespace {

constexpr int farewell_at = 3, count_at = 4; // the attribute, which a file without a name does not need
constexpr uint8_t farewell_byte = 0xff;

failure bodies_of(tal_t* value, std::string* out, int64_t* added) {
    *added = q_is_list(value) ? value->len : 1;
    for (int64_t i = 0; i < *added; ++i) {
        const ref item = q_is_list(value) ? q_item(value, i) : share(value);
        const ref body = item.failed() ? item.share() : q_wire_write_obj(item);
        if (body.failed()) return body.share();
        out->append(tal_data<char>(body), size_t(body->len));
    }
    return {};
}

} // namespace

std::optional<q_journal> q_journal::of(tal_file file) {
    q_data_file f;
    f.file = std::move(file);
    if (f.open("") || f.kind != q_data_file::object || f.type != TAL_LIST || f.attribute || f.zipped)
        return std::nullopt;
    q_journal out(std::move(f.file));
    if (!out.head.open(out.file, true)) return std::nullopt;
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
    if (there) *problem = write(lseek(file.get(), 0, SEEK_END), message);
    tal_file_unlock(file);
    return there;
}

failure q_journal::write(int64_t size, tal_t* message) {
    if (size != end) {
        q_data_file f;
        f.file = std::move(file);
        int64_t more = 0;
        const int64_t whole = size < end ? -1 : f.whole_end(end, &more);
        file = std::move(f.file);
        if (whole < 0) return q_err(Q_ERR_CORRUPT);
        if (whole < size && ftruncate(file.get(), whole) != 0) return q_err(Q_ERR_IO);
        end = whole;
        count += more;
    }
    std::string bytes;
    int64_t more;
    if (failure problem = bodies_of(message, &bytes, &more)) return problem;
    if (count + more > INT32_MAX) return q_err(Q_ERR_LIMIT);
    if (tal_file_write_at(file, bytes.data(), bytes.size(), end))
        return ftruncate(file.get(), end) == 0 ? q_err(Q_ERR_IO) : q_err(Q_ERR_CORRUPT);
    end += int64_t(bytes.size());
    count += more;
    const int32_t now = int32_t(count);
    std::memcpy(const_cast<uint8_t*>(head.bytes.data()) + count_at, &now, sizeof now);
    return {};
}
