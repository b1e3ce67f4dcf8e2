/*
 * Turns a value into the bytes of a data file and puts them on disk, compressed or not. A write
 * first builds an image, whose items may point into the value itself, then compresses it if asked,
 * and hands it to a batch with the note of its attribute; the commit comes last. Nested lists take
 * another way: they are gathered into end positions and one run of bytes. The setting `.z.zd` is
 * checked and read here too.
 */
#include "qlang/io/files/data_file_write.h"

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <numeric>

#include "ops/rows/texts.h"
#include "qlang/io/files/attribute_note.h"
#include "qlang/io/files/data_file.h"
#include "qlang/io/files/table_folder.h"
#include "qlang/io/wire/value_bytes.h"
#include "qlang/values/attribute.h"
#include "qlang/values/enumeration.h"
#include "qlang/values/globals.h"
#include "qlang/values/items.h"

// .z.zd: three numbers, or a method 0 or anything empty for files as they are.
static failure refuses_zip(tal_t* value) {
    if (tal_is_null(value) || (value->type >= 0 && value->type < TAL_TABLE && value->len == 0)) return {};
    if (!q_type_is_int_vec(value) || value->len != 3) return q_err(Q_ERR_TYPE);
    const q_io_zip_how how{q_type_ivec_get(value, 0), q_type_ivec_get(value, 1), q_type_ivec_get(value, 2)};
    // Method 0 passes whatever the other two numbers are; only a real method has them checked.
    return how.algorithm ? q_io_zip_refused(how) : failure();
}

void q_wirefile_start() {
    q_env_on.setting = tal_sym_intern(".z.zd");
    q_env_on.refuses = refuses_zip;
}

q_io_zip_how q_wirefile_default_zip() {
    q_io_zip_how how;
    const tal_t* set = q_env_peek(tal_sym_intern(".z.zd"));
    if (set && q_type_is_int_vec(set) && set->len == 3 && q_type_ivec_get(set, 1)) {
        how = {q_type_ivec_get(set, 0), q_type_ivec_get(set, 1), q_type_ivec_get(set, 2)};
    }
    return how;
}

// Bytes 4 to 7 stay zero, so `adding` is off. Type 7, sorted, with 3 items gives FE 20 07 01, four
// zeros, then the count in the machine's byte order.
std::string q_vector_head(uint8_t type, bool sorted, int64_t count) {
    std::string head(q_vector_head_bytes, '\0');
    head[0] = char(0xfe);
    head[1] = 0x20;
    head[2] = char(type);
    head[3] = sorted;
    std::memcpy(head.data() + 8, &count, 8);
    return head;
}

// Empty for a name that cannot be one.
static std::string q_enum_head(std::string_view domain, int64_t count) {
    if (!q_is_domain_name(domain)) return {};
    std::string head(q_enum_head_bytes, '\0'), tail = q_vector_head(TAL_ENUM, false, count);
    head[0] = tail[0] = char(0xfd);
    head[1] = 0x20;
    tail[1] = 0;
    // As many bytes go out as come in, here and below, so the items still begin at 4096.
    head.replace(16, domain.size(), domain);
    return head.replace(q_enum_head_bytes - 16, 16, tail);
}

failure q_wirefile_image(tal_t* x, q_file_image* out) {
    if (x->type == TAL_ENUM) {
        out->head = q_enum_head(tal_sym_text(tal_enum_domain(x)), x->len);
        if (out->head.empty()) return q_err(Q_ERR_TYPE);
        // The tail begins at 4080 and its sorted byte is the fourth, hence 4096 - 13 = 4083; the
        // count follows at 4088.
        out->head[q_enum_head_bytes - 13] = q_attr_letter(x) == 's';
        out->count_at = q_enum_head_bytes - 8;
    } else if (q_is_plain_type(x->type)) {
        out->head = q_vector_head(uint8_t(x->type), q_attr_letter(x) == 's', x->len);
        out->count_at = 8;
    } else {
        out->body = q_wire_write_obj(x);
        if (out->body.failed()) return std::move(out->body);
        out->head = "\xff\x01";
        // From here on the items are the bytes of the message, which `body` keeps alive.
        x = out->body;
    }
    out->items = {static_cast<const uint8_t*>(tal_raw_data(x)), size_t(x->len) * tal_width(x)};
    return {};
}

failure q_wirefile_zip(q_file_image* image, const q_io_zip_how& how) {
    if (image->count_at) std::fill_n(image->head.begin() + long(image->count_at), 8, '\0');
    // The old items may lie in `body`, so it is replaced only after they have been compressed. The
    // head goes into the compressed data too, which is why it is cleared afterwards.
    ref zipped = q_io_zip(image->items, how, image->head);
    if (zipped.failed()) return zipped;
    image->head.clear();
    image->items = {tal_data<uint8_t>(zipped), size_t(zipped->len)};
    image->body = std::move(zipped);
    return {};
}

failure q_wirefile_put_value(q_io_batch& batch, const std::string& path, tal_t* value, const q_io_zip_how& how) {
    q_file_image image;
    failure problem = q_wirefile_image(value, &image);
    if (problem) return problem;
    const std::string beside = path + q_attr_beside;
    std::string note;
    batch.remove(path + q_runs_beside);
    problem = q_wirefile_put(batch, path, image, how);
    // A file that is itself such a note gets none of its own.
    const bool is_column = q_is_plain_type(value->type) || value->type == TAL_SYM || value->type == TAL_ENUM;
    if (!problem && is_column && !path.ends_with(q_attr_beside))
        problem = q_attr_note_for(q_attr_letter(value), value->len, image, &note);
    if (problem) return problem;
    if (!note.empty()) return batch.write(beside, {q_bytes(note)});
    // An older note would otherwise go on describing the values just replaced.
    batch.remove(beside);
    return {};
}

failure q_wirefile_write(const std::string& path, tal_t* value, const q_io_zip_how& how) {
    std::error_code none;
    if (std::filesystem::exists(path, none) && !std::filesystem::is_regular_file(path, none)) {
        // No system call has failed here, so errno is set by hand for the error to have a reason.
        errno = std::filesystem::is_directory(path, none) ? EISDIR : EINVAL;
        return q_io_error(path);
    }
    if (failure problem = q_table_settle(path)) return problem;
    q_io_batch batch;
    if (failure problem = q_wirefile_put_value(batch, path, value, how)) return problem;
    return batch.commit();
}

bool q_put_symbol(std::string_view text, std::string* out) {
    // A zero within would end the symbol early and make two of it when read back. `out` is then
    // left as it was.
    if (text.find('\0') != text.npos) return false;
    out->append(text).append(1, '\0');
    return true;
}

// Start with a fresh object: only `type` is reset, and a failure can leave part of the items
// behind.
failure q_nested_items::gather(tal_t* list, int64_t start) {
    if (list->type != TAL_LIST && list->type != TAL_STR) return q_err(Q_ERR_TYPE);
    type = 0;
    if (const texts all(list); all && all.size() >= long_texts) {
        // Each task writes its texts where they belong, so all must know first where that is.
        constexpr int64_t per_task = 1 << 14;
        // Rounded up: 40000 texts make 3 tasks, the last with 7232.
        const int64_t n = all.size(), tasks = (n + per_task - 1) / per_task;
        std::vector<int64_t> begin(size_t(tasks) + 1, 0);
        ends.resize(size_t(n));
        bool whole = parallel_each(tasks, [&](uint32_t, int64_t t) {
            int64_t bytes = 0;
            for (int64_t i = t * per_task; i < std::min(n, (t + 1) * per_task); ++i)
                ends[size_t(i)] = bytes += int64_t(all[i].size());
            // Each task fills only its own slot, one further on, so that the sums become
            // beginnings: sizes 10, 20, 5 turn 0 10 20 5 into 0 10 30 35, the last being the
            // total.
            begin[size_t(t) + 1] = bytes;
        });
        std::partial_sum(begin.begin(), begin.end(), begin.begin());
        data.resize(size_t(begin.back()));
        // If the first pass was cut short the sizes are incomplete, so nothing may be copied by
        // them.
        whole = whole && parallel_each(tasks, [&](uint32_t, int64_t t) {
                    char* to = data.data() + begin[size_t(t)];
                    for (int64_t i = t * per_task; i < std::min(n, (t + 1) * per_task); ++i) {
                        // Until now the end counted from the task's first text: 4 becomes 114 with
                        // `start` 100 and 10 bytes before the task.
                        ends[size_t(i)] += start + begin[size_t(t)];
                        to = std::copy(all[i].begin(), all[i].end(), to);
                    }
                });
        type = TAL_CHARV;
        if (!whole) return q_err(Q_ERR_STOP);
        return {};
    }
    type = type_of(list);
    for (int64_t i = 0; i < list->len; ++i) {
        std::string_view bytes;
        int8_t item_type = TAL_CHARV;
        if (list->type == TAL_STR) {
            bytes = tal_str_view(list, i);
        } else if (const tal_t* item = tal_items(list)[i]; q_type_is_empty_list(item)) {
            // `()` fits any type and adds no bytes, so its end repeats the one before.
            item_type = type;
        } else if (!q_text_of(item, &bytes)) {
            item_type = item->type;
            if (!q_is_plain_type(item_type)) return q_err(Q_ERR_TYPE);
            bytes = {static_cast<const char*>(tal_raw_data(item)), size_t(item->len) * tal_width(item)};
        }
        if (item_type != type) return q_err(Q_ERR_TYPE);
        data += bytes;
        // Ends count bytes, not items: 8-byte lists of 2, 0 and 1 items end at 16, 16 and 24.
        ends.push_back(start + int64_t(data.size()));
    }
    return {};
}

// The first item other than `()` decides. Whether the rest agree, and whether the type can be
// stored, is left to `gather`.
int8_t q_nested_items::type_of(const tal_t* list) {
    if (list->type == TAL_STR) return list->len ? int8_t(TAL_CHARV) : int8_t(0);
    for (const tal_t* item : std::span(tal_items(list), size_t(list->len))) {
        std::string_view text;
        if (!q_type_is_empty_list(item)) return q_text_of(item, &text) ? int8_t(TAL_CHARV) : item->type;
    }
    return 0;
}

failure q_lists_refused(std::string_view column) {
    return tal_error("type", "column %s: lists are stored when they are texts, or all of one type other than symbol",
                     std::string(column).c_str());
}
