// All is read by place, never by a shared position, so that threads can read one file side by side. To cut it into
// parts, each thread looks from its part's first byte for one that may end a line.
#include "qlang/io/files/text_source.h"

#include <algorithm>
#include <bit>
#include <sys/stat.h>
#include <vector>

#include "ops/rows/texts.h"
#include "qlang/io/files/compressed.h"
#include "qlang/io/files/growth_note.h"
#include "qlang/io/files/named_files.h"
#include "qlang/values/globals.h"
#include "runtime/interrupt.h"
#include "runtime/pool.h"

#if defined(__SSE2__)
#include <emmintrin.h>
#endif

std::string q_text_unread(const std::string& path, std::string_view head) {
    // The start of xz is written in two pieces because a hex escape takes in every hex digit that
    // follows, and `7` is one.
    constexpr struct {
        std::string_view start;
        const char *what, *reader;
    } known[] = {
        {"\x1f\x8b", "compressed by gzip", "zcat"},
        {"\x28\xb5\x2f\xfd", "compressed by zstd", "zstdcat"},
        {"\xfd"
         "7zXZ",
         "compressed by xz", "xzcat"},
        {"BZh91AY&SY", "compressed by bzip2", "bzcat"},
        {"PK\x03\x04", "a zip archive", "unzip -p"},
        {"\xff\xfe", "UTF-16 text", "iconv -f utf-16 -t utf-8"},
        {"\xfe\xff", "UTF-16 text", "iconv -f utf-16 -t utf-8"},
    };
    for (const auto& kind : known) {
        if (!head.starts_with(kind.start)) continue;
        const std::string is = path + " is " + kind.what;
        // A command is only suggested for a path, not for an address.
        return q_io_is_address(path) ? is : is + "; system\"" + kind.reader + " " + path + "\" has its lines";
    }
    return "";
}

failure q_text_refused(const std::string& path, std::string_view head) {
    const std::string why = q_text_unread(path, head);
    if (why.empty()) return {};
    // The text goes in as an argument, so a percent sign in the path is not read as a format.
    return tal_error("io", "%s", why.c_str());
}

failure q_text_source::open(tal_t* source) {
    if (!source) return q_err(Q_ERR_TYPE);
    if (source->type == -TAL_SYM) {
        if (!q_io_is_fsym(source)) return q_err(Q_ERR_TYPE);
        return open_path(q_io_file_path(source));
    }
    if (source->type == TAL_STR) {
        const texts lines(source);
        // The line feed is appended once or not at all, so it stands between lines and not behind
        // the last.
        for (int64_t i = 0; i < lines.size(); ++i) joined.append(i != 0, '\n').append(lines[i]);
        whole = joined;
    } else if (!q_text_of(source, &whole)) {
        if (source->type != TAL_LIST) return q_err(Q_ERR_TYPE);
        for (int64_t i = 0; i < source->len; ++i) {
            std::string_view line;
            if (!q_text_of(tal_items(source)[i], &line)) return q_err(Q_ERR_TYPE);
            if (i) joined += '\n';
            joined += line;
        }
        // A single text is used where it lies, so `source` has to outlive this object; several
        // lines are joined into a member.
        whole = joined;
    }
    whole_size = whole.size();
    return {};
}

// Without what is being added. That may go on, and end, between two looks.
static int64_t counting_size(const std::string& path, const tal_file& file) {
    // A size without proof counts only if two looks in a row agree. As `before` starts at -1, the
    // first look never suffices by itself.
    for (int64_t before = -1;;) {
        const std::optional<q_growing_file> proven = q_growth_proven(path, file);
        const int64_t size = tal_file_stamp::of(file).size;
        if (proven || size == before) return proven ? proven->size : size;
        before = size;
    }
}

failure q_text_source::open_path(const std::string& path) {
    if (tal_eval_get_restricted()) return q_err(Q_ERR_ACCESS);
    file = tal_file_open(path.c_str(), TAL_FILE_READ | TAL_FILE_REGULAR);
    struct stat about;
    if (file && fstat(file.get(), &about) == 0 && S_ISREG(about.st_mode) && about.st_size > 0 &&
        q_io_zip_length(path) < 0) {
        // Later reads stop at this size, even if the file grows meanwhile.
        whole_size = size_t(counting_size(path, file));
        char head[q_text_head];
        const int64_t got = q_io_read_at(file.get(), reinterpret_cast<uint8_t*>(head), sizeof head, 0);
        // A failed read leaves an empty head, which matches no known start, so it refuses nothing
        // here.
        return q_text_refused(path, {head, size_t(std::max<int64_t>(got, 0))});
    }
    // An empty `file` tells the other methods that the text lies in `whole`.
    file = {};
    held = q_io_resource_read(path); // an address, a compressed file, or what has no size
    if (held.failed()) return held.share();
    whole = chars_of(held);
    whole_size = whole.size();
    return q_text_refused(path, whole);
}

// Drops the first `used` bytes of the present text and adds up to `n` behind the rest. From 0 to
// 100, with 80 used and 50 more wanted, it goes on to 80 to 150.
failure q_text_source::more(size_t n, size_t used) {
    if (file) return read_file(n, used);
    start += used;
    // Fewer than were asked for means the end. If exactly `n` are left, only the next call, which
    // adds nothing, finds it.
    at_end = whole.size() - end < n;
    end = at_end ? whole.size() : end + n;
    now = whole.substr(start, end - start);
    return {};
}

failure q_text_source::read_file(size_t n, size_t used) {
    const size_t left = window.size() - used;
    char* begin = window.room(0) - window.size();
    // The unused rest moves to the front. This has to come before more room is asked for, since
    // growing may move the buffer and leave `begin` dangling.
    window.wrote(std::copy_n(begin + used, left, begin));

    constexpr size_t slice = 1 << 20;
    const size_t wanted = n;
    // `wanted` keeps the number asked for, as `at_end` is judged by it and not by this smaller
    // one.
    n = std::min(n, whole_size - std::min(whole_size, size_t(offset)));
    char* to = window.room(n);
    // Rounded up: 2.5 MiB make three slices, the last of them half full.
    std::vector<int64_t> got((n + slice - 1) / slice, 0);
    const bool done = parallel_each(int64_t(got.size()), [&](uint32_t, int64_t i) {
        const size_t from = size_t(i) * slice;
        got[size_t(i)] = q_io_read_at(file.get(), reinterpret_cast<uint8_t*>(to + from),
                                      int64_t(std::min(slice, n - from)), offset + int64_t(from));
    });
    if (!done || tal_interrupted()) return q_err(Q_ERR_STOP);
    size_t all = 0;
    for (int64_t part : got) {
        if (part < 0) return q_err(Q_ERR_IO);
        all += size_t(part);
        // Behind a short slice there would be a gap, so what later slices have read is not
        // counted.
        if (size_t(part) < slice) break;
    }
    offset += int64_t(all);
    window.wrote(to + all);
    at_end = all < wanted;
    now = window.view();
    return {};
}

// Leaves the window alone, so threads can call it side by side, each with its own `memory`. A text
// from a file is valid until that memory is used again; from `whole`, it is not copied. Beyond the
// end the text is empty.
failure q_text_source::read(size_t from, size_t n, text_buffer& memory, std::string_view* out) const {
    n = std::min(n, whole_size - std::min(from, whole_size));
    if (!file) {
        *out = whole.substr(from, n);
        return {};
    }
    memory.clear();
    char* to = memory.room(n);
    const int64_t got = q_io_read_at(file.get(), reinterpret_cast<uint8_t*>(to), int64_t(n), int64_t(from));
    if (got < 0) return q_err(Q_ERR_IO);
    memory.wrote(to + got);
    *out = memory.view();
    return {};
}

failure q_text_source::cut(size_t first, bool (*may_end)(char), std::vector<size_t>* starts) const {
    // A part in which no byte may end one belongs to the part before.
    const size_t n = std::max<size_t>((whole_size - first) / part, 1);
    std::vector<size_t> found(n, 0);
    std::vector<failure> problems(n);
    // The first part always starts at `first`, so there is one task less than parts.
    const bool done = parallel_each(int64_t(n) - 1, [&](uint32_t, int64_t before) {
        const size_t i = size_t(before) + 1;
        text_buffer memory;
        std::string_view text;
        // One byte early: if the byte before the border may end a line, the part starts right at
        // the border. With `first` 0 and parts of 100 bytes, part 2 looks at bytes 199 to 298, and
        // part 3 goes on at 299.
        size_t at = first + i * part - 1;
        const size_t end = at + part;
        // An end is usually near, so the first look takes 4 KiB, and each further one twice as
        // much.
        for (size_t step = 1 << 12; at < end && !found[i]; at += text.size(), step *= 2) {
            problems[i] = read(at, std::min(step, end - at), memory, &text);
            if (problems[i] || text.empty()) return;
            const auto last = std::find_if(text.begin(), text.end(), may_end);
            if (last != text.end()) found[i] = at + size_t(last - text.begin()) + 1;
        }
    });
    if (!done || tal_interrupted()) return q_err(Q_ERR_STOP);
    *starts = {first};
    for (size_t i = 1; i < n; ++i) {
        if (problems[i]) return std::move(problems[i]);
        // 0 means that none was found; a real start lies behind at least one byte.
        if (found[i]) starts->push_back(found[i]);
    }
    // The last entry is the end of the text, so there is one entry more than parts.
    starts->push_back(whole_size);
    return {};
}

// Sets the place for both kinds of source. There is no text until `more` is called again.
void q_text_source::rewind(size_t to) {
    start = end = to;
    offset = int64_t(to);
    at_end = false;
    window.clear();
    now = {};
}

int64_t q_count_char(std::string_view s, char c) {
    size_t i = 0;
    int64_t n = 0;
#if defined(__SSE2__)
    const __m128i wanted = _mm_set1_epi8(c);
    for (; i + 16 <= s.size(); i += 16) {
        const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(s.data() + i));
        // Each equal byte gives one bit of the mask, so the bits set are the matches among 16
        // bytes. What is left over is counted below.
        n += std::popcount(unsigned(_mm_movemask_epi8(_mm_cmpeq_epi8(bytes, wanted))));
    }
#endif
    return n + std::count(s.begin() + int64_t(i), s.end(), c);
}
