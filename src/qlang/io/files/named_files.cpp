// What is written appears whole or not at all: a new file beside the old one takes its place at the end. Below stand
// the words that read whole files and parts of them.
#include "qlang/io/files/named_files.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <charconv>
#include <filesystem>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include "interpreter/function.h"
#include "qlang/io/files/compressed.h"
#include "qlang/io/files/file_words.h"
#include "qlang/io/files/growth_note.h"
#include "qlang/io/files/journal.h"
#include "qlang/io/files/lines.h"
#include "qlang/io/files/table_folder.h"
#include "qlang/run/evaluation.h"
#include "qlang/values/damage.h"
#include "runtime/file.h"
#include "runtime/os.h"
#include "runtime/pool.h"

namespace {

// Drops one leading colon, so `:db/t` gives `db/t`. A text with a zero byte in it gives the empty
// path, which callers take for "no path": the system would read such a name only up to that byte.
std::string path_in(std::string_view text) {
    if (text.starts_with(':')) text.remove_prefix(1);
    return text.find('\0') == text.npos ? std::string(text) : std::string();
}

ref io_error() { return q_err(Q_ERR_IO); }

// Files of the kernel have no size, but something in them.
ref read_unsized(const tal_file& file) {
    // Reads on from as many bytes as it already has until nothing more comes. A fault on the way
    // discards what was read before it.
    std::string content;
    uint8_t some[4096];
    int64_t got;
    while ((got = q_io_read_at(file.get(), some, sizeof some, int64_t(content.size()))) > 0)
        content += q_chars({some, size_t(got)});
    return got < 0 ? io_error() : tal_vec_from_raw(TAL_U8, content.data(), int64_t(content.size()));
}

// All there is; from a terminal a line.
std::string read_stream(int descriptor) {
    std::string text;
    const bool terminal = isatty(descriptor);
    char buffer[4096];
    for (;;) {
        // A terminal is read byte by byte so that nothing behind the line feed is taken from the
        // next reader. The line feed itself is not kept.
        const ssize_t got = read(descriptor, buffer, terminal ? 1 : sizeof buffer);
        // A signal that is no interrupt of the evaluation only repeats the read. After an
        // interrupt the loop ends with the text so far, as it does at the end of the stream.
        if (got < 0 && errno == EINTR && !tal_interrupted()) continue;
        if (got <= 0 || (terminal && buffer[0] == '\n')) break;
        text.append(buffer, size_t(got));
    }
    if (terminal && text.ends_with('\r')) text.pop_back();
    return text;
}

// The pipe behind such a path as /dev/stdin or a shell's <(command); -1 for all else. Other pipes are no files: nobody
// may ever write to them.
int given_pipe(std::string_view path) {
    constexpr std::string_view folder = "/dev/fd/";
    int descriptor = path == "/dev/stdin" ? STDIN_FILENO : -1;
    // Without digits behind the folder `descriptor` stays -1; `/dev/fd/63` gives 63. Only a
    // descriptor that is open and is a pipe gets through the test below.
    if (path.starts_with(folder)) std::from_chars(path.data() + folder.size(), path.data() + path.size(), descriptor);
    struct stat about;
    return descriptor >= 0 && fstat(descriptor, &about) == 0 && S_ISFIFO(about.st_mode) ? descriptor : -1;
}

// Cuts a part out of bytes that are already in memory; a failed `bytes` passes through as it is.
// Of 10 bytes, offset 4 with length 100 gives the last 6, and offset 20 gives none. A request for
// everything returns the same vector without a copy.
ref part_of(ref bytes, int64_t offset, int64_t length) {
    if (bytes.failed() || (offset <= 0 && (length < 0 || length >= bytes->len))) return bytes;
    offset = std::clamp<int64_t>(offset, 0, bytes->len);
    const int64_t rest = bytes->len - offset;
    return tal_vec_from_raw(TAL_U8, tal_data<uint8_t>(bytes) + offset, length < 0 ? rest : std::min(length, rest));
}

} // namespace

// Reads errno, so it has to be called before anything else that may set it.
ref q_io_error(const std::string& path) {
    const std::string reason = tal_os_reason(errno);
    return tal_error("io", "%s: %s", reason.c_str(), path.c_str());
}

int64_t q_io_read_at(int descriptor, uint8_t* to, int64_t n, int64_t offset) {
    int64_t done = 0;
    while (done < n) {
        // pread may deliver less than was asked for, so it is repeated from where it stopped. Only
        // 0 means the end of the file.
        const ssize_t got = pread(descriptor, to + done, size_t(n - done), offset + done);
        if (got < 0 && errno == EINTR) continue;
        if (got < 0) return -1;
        if (got == 0) break;
        done += got;
    }
    return done;
}

bool q_io_is_fsym(const tal_t* x) { return x && x->type == -TAL_SYM && tal_sym_text(x->i64).starts_with(':'); }

std::string q_io_file_path(const tal_t* x) {
    std::string_view text;
    if (x && x->type == -TAL_SYM) return q_io_is_fsym(x) ? path_in(tal_sym_text(x->i64)) : std::string();
    return q_text_of(x, &text) ? path_in(text) : std::string();
}

// Here `price` and `:price` name the same file, where q_io_file_path answers the empty path for
// the first.
std::string q_io_path_operand(const tal_t* x) {
    return x && x->type == -TAL_SYM ? path_in(tal_sym_text(x->i64)) : q_io_file_path(x);
}

failure q_io_file_triple(const tal_t* list, bool allow_negative, q_io_part* out) {
    if (list->type != TAL_LIST || list->len < 2 || list->len > 3) return q_err(Q_ERR_TYPE);
    tal_t** item = tal_items(list);
    out->path = q_io_path_operand(item[0]);
    if (out->path.empty() || !q_type_strict_i64(item[1], &out->offset)) return q_err(Q_ERR_TYPE);
    if (list->len == 3 && !q_type_strict_i64(item[2], &out->length)) return q_err(Q_ERR_TYPE);
    // With two items `length` still holds its default of -1, which means "to the end" and must not
    // count as a negative length. That is why it is tested only when it was given.
    if (!allow_negative && (out->offset < 0 || (list->len == 3 && out->length < 0))) return q_err(Q_ERR_DOMAIN);
    return {};
}

ref q_io_read_slice(const std::string& path, int64_t offset, int64_t length) {
    if (tal_eval_get_restricted()) return q_err(Q_ERR_ACCESS);
    if (const int pipe = given_pipe(path); pipe >= 0) {
        // A pipe has no offsets to read from, so it is drained to its end first and the part is
        // cut out afterwards. What was read is gone from the pipe.
        const std::string text = read_stream(pipe);
        return part_of(tal_vec_from_raw(TAL_U8, text.data(), int64_t(text.size())), offset, length);
    }
    const tal_file file = q_open_stored(path, TAL_FILE_READ | TAL_FILE_REGULAR);
    return file ? q_io_read_open(file, offset, length) : q_io_error(path);
}

ref q_io_read_open(const tal_file& file, int64_t offset, int64_t length) {
    struct stat about;
    if (fstat(file.get(), &about) != 0) return io_error();
    const int64_t size = about.st_size;
    // The size cannot tell an empty file from one of the kernel's, so both are read until nothing
    // comes.
    if (size == 0) return part_of(read_unsized(file), offset, length);

    uint8_t magic[q_io_zip_magic.size()];
    // The first bytes decide whether the file is compressed, whatever it is called. Offset and
    // length go along to q_io_unzip, as they count in the expanded content.
    if (size >= int64_t(sizeof magic) && q_io_read_at(file.get(), magic, sizeof magic, 0) == sizeof magic &&
        q_chars({magic, sizeof magic}) == q_io_zip_magic)
        return q_io_unzip(file, offset, length);
    // Keeps the part inside the file: of 100 bytes, offset 90 with length 20 leaves 10 to read,
    // and offset 200 leaves none.
    const int64_t start = std::clamp<int64_t>(offset, 0, size), rest = size - start;
    const int64_t n = length < 0 ? rest : std::min(length, rest);
    ref bytes = tal_vec_of_len(TAL_U8, n);
    if (bytes.failed()) return bytes;
    const int64_t got = q_io_read_at(file.get(), tal_data<uint8_t>(bytes), n, start);
    if (got < 0) return io_error();
    // The file may have become shorter since fstat, so the vector ends with the bytes that really
    // came.
    bytes->len = got;
    return bytes;
}

q_io_hooks q_io_on;

bool q_io_is_remote(std::string_view path) {
    constexpr std::string_view stores[] = {"s3://", "gs://", "r2://", "hf://", "az://", "s3a://", "s3n://", "gcs://"};
    return std::ranges::any_of(stores, [&](std::string_view store) { return path.starts_with(store); });
}

bool q_io_is_address(std::string_view path) {
    // The hooks are null until something sets them, so without them only object stores count as
    // addresses.
    return q_io_is_remote(path) || (q_io_on.is_address && q_io_on.is_address(path));
}

std::string_view q_io_claim(std::string_view path) {
    // Cuts at the first `?` or `#`, so that `t.csv?v=2` still ends in `.csv`. The path of a local
    // file stays whole, because both characters may be part of its name.
    return q_io_is_address(path) ? path.substr(0, path.find_first_of("?#")) : path;
}

ref q_io_resource_read(const std::string& path, int64_t offset, int64_t length) {
    if (q_io_is_remote(path)) {
        // Restricted mode is tested here because this way does not pass through q_io_read_slice,
        // which tests it for local files.
        if (tal_eval_get_restricted()) return q_err(Q_ERR_ACCESS);
        const ref address = tal_charv(path);
        tal_t* args[] = {address.get()};
        ref bytes = q_apply_name(tal_sym_intern(".duckdb.i.read1"), args, 1);
        if (bytes.failed()) return bytes;
        // The function answers the whole object, and the part is cut out of it here. An answer
        // that is no byte vector is a type error.
        return bytes->type == TAL_U8 ? part_of(std::move(bytes), offset, length) : q_err(Q_ERR_TYPE);
    }
    // Object stores have returned above, so an address can only come from the `is_address` hook.
    // Whoever sets that one has to set `fetch` too.
    return q_io_is_address(path) ? q_io_on.fetch(path, offset, length) : q_io_read_slice(path, offset, length);
}

static byte_span mapped_bytes(const tal_file& file, size_t n, int protection, int sharing) {
    void* at = mmap(nullptr, n, protection, sharing, file.get(), 0);
    // An empty span stands for "not mapped", which is also how the destructor knows that there is
    // nothing to unmap.
    return at == MAP_FAILED ? byte_span() : byte_span(static_cast<const uint8_t*>(at), n);
}

// To be called while the object holds no mapping, since `bytes` is simply replaced. An empty file
// is turned away beforehand because mmap takes no length of zero.
bool q_mapped_file::open(const tal_file& file) {
    struct stat about;
    if (!file || fstat(file.get(), &about) != 0 || !S_ISREG(about.st_mode) || about.st_size == 0) return false;
    bytes = mapped_bytes(file, size_t(about.st_size), PROT_READ, MAP_PRIVATE);
    return !bytes.empty();
}

bool q_mapped_file::open_to_write(const tal_file& file, size_t n) {
    struct stat about;
    if (!file || fstat(file.get(), &about) != 0 || !S_ISREG(about.st_mode) || about.st_size == 0) return false;
    // MAP_SHARED carries what is written to memory into the file. The file must already reach as
    // far as `n`: touching a page wholly behind its end raises SIGBUS.
    bytes = mapped_bytes(file, n, PROT_READ | PROT_WRITE, MAP_SHARED);
    return !bytes.empty();
}

q_mapped_file::~q_mapped_file() {
    if (!bytes.empty()) munmap(const_cast<uint8_t*>(bytes.data()), bytes.size());
}

namespace {

// A stack of what running statements change, by device and inode, so that two different paths to
// the same place are equal.
std::vector<std::pair<dev_t, ino_t>> changing;

} // namespace

q_io_change::q_io_change(const std::string& path) {
    struct stat about = {};
    // Where the path does not exist yet `about` stays zero. The entry is made all the same,
    // because the destructor takes one off in any case.
    stat(path.c_str(), &about);
    changing.emplace_back(about.st_dev, about.st_ino);
    // Two statements that write to each other's tables give up at different times, so that one of them gets on.
    tal_lock_patience = std::chrono::milliseconds(3000 + getpid() % 64 * 50);
}
q_io_change::~q_io_change() {
    changing.pop_back();
    // Changes may be nested, so the patience goes back to its default only when the outermost one
    // ends. They have to end in the reverse order of their beginning.
    if (changing.empty()) tal_lock_patience = {};
}

failure q_io_change::refuses(const std::string& path) {
    if (changing.empty()) return {};
    // Looks at the path and at the folder around it: for `db/t/price` also `db/t/.`, so that a
    // change of the table `db/t` covers its columns. For a bare name the folder is the current
    // one. A place that does not exist matches nothing.
    for (const std::string& place : {path, q_folder_of(path) + "."}) {
        struct stat about;
        if (stat(place.c_str(), &about) == 0 &&
            std::ranges::find(changing, std::pair(about.st_dev, about.st_ino)) != changing.end())
            return tal_error("access", "the statement that runs is about to change %s", path.c_str());
    }
    return {};
}

failure q_io_write_refused(const std::string& path) {
    if (tal_eval_get_restricted()) return q_err(Q_ERR_ACCESS);
    if (path.empty()) return q_err(Q_ERR_TYPE);
    // A mistyped address (`:host:50x0:user:password`) must not become a file that holds the password.
    if (path.substr(0, path.find('/')).find(':') != path.npos) return q_err(Q_ERR_DOMAIN);
    return q_io_change::refuses(path);
}

bool q_io_mkdir_parents(const std::string& path) {
    const size_t slash = path.rfind('/');
    // Without a slash, or with the root alone above it, there is nothing to make.
    return slash == path.npos || slash == 0 || tal_mkdir_p(path.substr(0, slash).c_str()) == TAL_OK;
}

failure q_io_batch::open(const std::string& path) {
    if (failure refused = q_io_write_refused(path)) return refused;
    if (!q_io_mkdir_parents(path)) return q_io_error(path);
    if (!files.emplace_back(path.c_str())) return q_io_error(path);
    // `files` and `paths` run in step: commit finds the place of files[i] in paths[i].
    paths.push_back(path);
    opened = path;
    return {};
}

failure q_io_batch::write(const std::string& path, std::initializer_list<byte_span> pieces) {
    // After open() of the same path its new file is already there and is filled now; any other
    // path is opened first. `opened` is cleared because that file is no longer untouched.
    if (opened != path) {
        if (failure problem = open(path)) return problem;
    }
    opened.clear();
    for (byte_span piece : pieces) {
        if (failure problem = add(piece)) return problem;
    }
    return {};
}

failure q_io_batch::add(byte_span piece) {
    if (files.back().write(piece.data(), piece.size())) return q_io_error(paths.back());
    return {};
}

failure q_io_batch::commit() {
    std::atomic<int> reason = 0; // the system writes many files at once faster than one after the other
    const bool all = parallel_each(int64_t(files.size()), [&](uint32_t, int64_t i) {
        // errno belongs to the thread that had the fault, so it is carried over in `reason` and
        // set again below for q_io_error.
        if (files[size_t(i)].finish()) reason = errno ? errno : EIO;
    });
    if (reason) {
        errno = reason;
        return q_io_error(paths[0]);
    }
    // Up to here no old file has been touched, so any of these returns leaves them all as they
    // were. Removing and replacing begin only when every new file is finished.
    if (failure damage = q_damage()) return damage;
    if (!all) return q_err(Q_ERR_STOP);
    for (const std::string& path : gone) unlink(path.c_str());
    for (size_t i = 0; i < files.size(); ++i) {
        // Made while the old file is still in its place, and told only after the new one has taken
        // it.
        q_journal::farewell old(paths[i]);
        if (files[i].take_place(i + 1 == files.size())) return q_io_error(paths[i]); // they lie in one directory
        old.tell();
    }
    return {};
}

failure q_io_write_all(const std::string& path, std::initializer_list<byte_span> pieces) {
    // Asked before q_table_settle, so that a refused path is left alone by it too. The batch asks
    // again when it opens the file.
    if (failure refused = q_io_write_refused(path)) return refused;
    if (failure problem = q_table_settle(path)) return problem;
    q_io_batch one;
    if (failure problem = one.write(path, pieces)) return problem;
    return one.commit();
}

// ---- hsym hcount read0 read1 -------------------------------------------------------------------

namespace {

int64_t file_symbol(int64_t name) {
    const std::string_view text = tal_sym_text(name);
    // A name that has its colon is returned unchanged, so applying this twice does no harm.
    return text.starts_with(':') ? name : tal_sym_intern(":" + std::string(text));
}

ref as_chars(ref bytes) {
    if (bytes.failed()) return bytes;
    // The type is changed in place, which needs a vector that nobody else holds. Bytes and
    // characters have the same width, so the data stay as they are.
    ref out = tal_cow(std::move(bytes));
    if (!out.failed()) out->type = TAL_CHARV;
    return out;
}

} // namespace

ref q_hsym(tal_t* x) {
    if (x->type == -TAL_SYM) return tal_sym(file_symbol(x->i64));
    if (x->type != TAL_SYM) return q_err(Q_ERR_TYPE);
    ref out = tal_vec_of_len(TAL_SYM, x->len);
    for (int64_t i = 0; !out.failed() && i < x->len; ++i) tal_data<int64_t>(out)[i] = file_symbol(tal_sym_at(x, i));
    return out;
}

ref q_io_file_size(tal_t* x) {
    if (tal_eval_get_restricted()) return q_err(Q_ERR_ACCESS);
    const std::string path = q_io_path_operand(x);
    if (path.empty()) return q_err(Q_ERR_TYPE);
    struct stat about;
    const tal_file file = q_open_stored(path, TAL_FILE_READ | TAL_FILE_REGULAR);
    // What cannot be opened as a regular file, such as a directory, is still measured by its path.
    if ((file ? fstat(file.get(), &about) : stat(path.c_str(), &about)) != 0) return q_io_error(path);
    // A compressed file counts with its expanded length; a negative answer means that the size on
    // disk holds.
    const int64_t expanded = q_io_zip_length(path);
    return tal_i64(expanded >= 0 ? expanded : about.st_size);
}

ref q_read1(tal_t* x) {
    if (x->type == -TAL_SYM) {
        const std::string path = q_io_path_operand(x);
        return path.empty() ? q_err(Q_ERR_DOMAIN) : q_io_resource_read(path);
    }
    if (q_type_is_int_atom(x)) return q_err(Q_ERR_NYI);
    // Handle and count come as an integer vector, `5 10`, or as a list that begins with an
    // integer.
    const bool pair =
        x->len == 2 && (q_type_is_int_vec(x) || (x->type == TAL_LIST && q_type_is_int_atom(tal_items(x)[0])));
    if (x->type >= 0 && pair) { // (handle;count)
        const ref handle = collection_elem(x, 0), count = collection_elem(x, 1);
        int64_t n = 0;
        if (handle.failed() || count.failed() || !q_type_strict_i64(count, &n)) return q_err(Q_ERR_TYPE);
        return q_io_on.read_pipe(q_type_as_i64(handle), n);
    }
    if (x->type != TAL_LIST || x->len < 2 || x->len > 3) return q_err(Q_ERR_TYPE);
    // Three items without a file in front are not implemented; two are a type error, as the pair
    // of handle and count was dealt with above.
    if (tal_items(x)[0]->type != -TAL_SYM) return q_err(x->len == 3 ? Q_ERR_NYI : Q_ERR_TYPE);
    q_io_part part;
    if (failure problem = q_io_file_triple(x, false, &part)) return problem;
    return q_io_resource_read(part.path, part.offset, part.length);
}

ref q_read0(tal_t* x) {
    // Handle 0 is standard input, and its text is answered in one piece, not as a list of lines.
    if (q_type_is_int_atom(x) && q_type_as_i64(x) == 0)
        return tal_eval_get_restricted() ? q_err(Q_ERR_ACCESS) : tal_charv(read_stream(STDIN_FILENO));
    ref bytes = q_read1(x);
    if (bytes.failed()) return bytes;
    if (x->type == -TAL_SYM) {
        // Memory may run out while the lines are collected. Their views point into `bytes`, which
        // lives until the strings are made.
        return q_catch_full([&]() -> ref {
            q_lines lines;
            if (failure problem = lines.split(chars_of(bytes))) return problem;
            return q_strings_of_lines(lines.lines);
        });
    }
    ref text = as_chars(std::move(bytes));
    // A part with a length is answered exactly as it stands, and so is what came from a handle.
    if (text.failed() || x->type != TAL_LIST || x->len == 3 || tal_items(x)[0]->type != -TAL_SYM) return text;
    // From an offset on: without the last line's end.
    std::string_view kept = chars_of(text);
    if (kept.ends_with('\n')) kept.remove_suffix(1);
    if (kept.ends_with('\r')) kept.remove_suffix(1);
    // `text` is ours alone after as_chars, so shortening it in place is enough: `ab\r\n` becomes
    // `ab`.
    text->len = int64_t(kept.size());
    return text;
}
