// `","sv text by s`: texts go from their rows right to their place in the text of their group. A first pass over the rows adds
// up how long those are, by chunks of rows, so that all chunks can be written at once.
#include "ops/groups/by_values.h"
#include "ops/keys/deal_rows.h"
#include "ops/rows/texts.h"

std::optional<ref> texts_joined_by_group(const tal_t* strings, const row_groups& numbers, std::string_view separator) {
    const int64_t n = strings->len, count = numbers.count;
    const int64_t chunk = std::max<int64_t>(n / (2 * tal_pool_threads()) + 1, tal_task_items),
                  chunks = (n + chunk - 1) / chunk;
    if (chunks * count > n / 4) return std::nullopt; // a place for each group in each chunk takes too much
    const texts from(strings);
    auto place = buffer<int64_t>::zeroed(chunks * count);
    if (!place) return tal_oom();
    const auto each_chunk = [&](auto&& f) {
        return parallel_each(chunks, [&](uint32_t, int64_t c) {
            each_group_of_rows(numbers, c * chunk, std::min(n, (c + 1) * chunk),
                               [&f, at = &place[c * count]](int64_t row, uint32_t g) { f(row, at[g]); });
        });
    };
    const auto with_separator = [&](int64_t row) { return int64_t(from[row].size() + separator.size()); };
    bool done = each_chunk([&](int64_t row, int64_t& size) { size += with_separator(row); });

    // A separator behind each, the last of which is none of the text's.
    std::vector<int64_t> start(size_t(count) + 1);
    for (int64_t g = 0, at = 0; g < count; ++g) {
        for (int64_t c = 0; c < chunks; ++c) at += std::exchange(place[c * count + g], at);
        start[size_t(g) + 1] = at;
        if (at - start[size_t(g)] > UINT32_MAX) return std::nullopt;
    }
    ref out = done ? tal_str_vec_new(count, start.back()) : ref();
    if (out && out.failed()) return out;
    char* const letters = done && out->pool ? tal_data<char>(out->pool) : nullptr;
    done = done && each_chunk([&](int64_t row, int64_t& at) {
               copy_text(copy_text(letters + at, from[row]), separator);
               at += with_separator(row);
           });
    if (!done) return tal_error("cancel", nullptr);
    for (int64_t g = 0; g < count; ++g) {
        const int64_t first = start[size_t(g)], size = start[size_t(g) + 1] - first - int64_t(separator.size());
        tal_data<tal_str_t>(out)[g] = tal_str_element({letters + first, size_t(size)}, uint64_t(first));
    }
    return count < long_texts ? texts_as_list(out) : std::move(out);
}
