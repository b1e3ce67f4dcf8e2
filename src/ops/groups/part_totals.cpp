// Most totals of totals are totals again. Averages and deviations are made of the number of values in each part, their
// average, and how far they lie from it.
#include "ops/groups/part_totals.h"

#include <cmath>

#include "ops/keys/row_groups.h"
#include "ops/rows/collect.h"

namespace {

bool is_deviation(agg op) { return op >= agg::dev && op <= agg::svar; }

// What is asked of each part for one total.
std::vector<agg> asked_for(agg op) {
    if (op == agg::avg) return {agg::values, agg::avg};
    if (is_deviation(op)) return {agg::values, agg::avg, agg::var};
    return {op};
}

agg merged_by(agg op) { return op == agg::count ? agg::sum : op; }

// Values counted, their mean, and the squares of what lies between them and it.
struct moments_so_far {
    double count = 0, mean = 0, squares = 0;

    void merge(const moments_so_far& other) {
        if (other.count == 0) return;
        const double all = count + other.count, apart = other.mean - mean;
        squares += other.squares + apart * apart * count * other.count / all;
        mean += apart * other.count / all;
        count = all;
    }
    double value(agg op) const {
        const bool sample = op == agg::sdev || op == agg::svar;
        if (count < 1 + sample) return type_row<TAL_F64>::null();
        if (op == agg::avg) return mean;
        const double variance = squares / (count - sample);
        return op == agg::var || op == agg::svar ? variance : std::sqrt(variance);
    }
};

} // namespace

bool part_totals::admits(agg op) {
    return op == agg::count || op == agg::sum || op == agg::avg || op == agg::min || op == agg::max ||
           op == agg::first || op == agg::last || is_deviation(op);
}

failure part_totals::add(std::span<tal_t* const> keys, std::span<const aggregate> totals, const row_set& rows,
                         const expression* computed, bool* done) {
    wanted.clear();
    std::vector<aggregate> asked;
    for (const aggregate& total : totals) {
        wanted.push_back(total.op);
        for (const agg op : asked_for(total.op)) {
            asked.push_back(total);
            asked.back().op = op;
        }
    }
    totals_by_key& part = parts.emplace_back();
    if (failure problem = find_totals(keys, asked, rows, computed, done, &part)) return problem;
    for (size_t i = 0; *done && i < asked.size(); ++i) {
        const bool rounded = asked[i].op == agg::sum && asked[i].column->type == TAL_F32;
        if (rounded || (asked[i].op == agg::sum && tal_may_have_nulls(part.values[i]))) *done = false;
    }
    if (!*done) return {};
    for (int64_t& row : items<int64_t>(part.first)) row += rows_before;
    rows_before += rows.table_rows();
    return {};
}

// The same column of all parts.
template <class F>
ref part_totals::joined(F&& column) const {
    ref all = tal_list_new(int64_t(parts.size()));
    for (const totals_by_key& part : parts) all = tal_list_append(std::move(all), column(part));
    if (all.failed()) return all;
    ref made = join_alike(all);
    return made ? std::move(made) : tal_error("schema", "parts of a column have different types");
}

ref part_totals::moments(agg op, size_t column, const uint32_t* group, int64_t count) const {
    std::vector<moments_so_far> seen{size_t(count)};
    for (const totals_by_key& part : parts) {
        const int64_t* values = tal_data<int64_t>(part.values[column]);
        const double *mean = tal_data<double>(part.values[column + 1]),
                     *variance = is_deviation(op) ? tal_data<double>(part.values[column + 2]) : nullptr;
        for (int64_t i = 0; i < part.first->len; ++i) {
            const double n = double(values[i]);
            seen[group ? *group++ : 0].merge({n, mean[i], variance ? variance[i] * n : 0});
        }
    }
    ref out = tal_vec_of_len(TAL_F64, count);
    if (out.failed()) return out;
    for (int64_t g = 0; g < count; ++g) tal_data<double>(out)[g] = seen[size_t(g)].value(op);
    tal_vec_mark_nulls(out);
    return out;
}

failure part_totals::merge(bool* done, totals_by_key* out) {
    std::vector<ref> keys;
    std::vector<tal_t*> columns;
    for (size_t k = 0; k < parts[0].keys.size(); ++k) {
        columns.push_back(keys.emplace_back(joined([k](auto& part) { return part.keys[k].get(); })));
        if (keys.back().failed()) return std::move(keys.back());
    }
    row_groups groups;
    groups.count = 1;
    int64_t rows = 0;
    for (const totals_by_key& part : parts) rows += part.first->len;
    if (!keys.empty()) {
        key_rows words;
        if (failure problem = words.open(columns.data(), int(columns.size()))) return problem;
        if (failure problem = group_rows(words, &groups)) return problem;
    }
    const uint32_t* group = keys.empty() ? nullptr : groups.numbers();

    // By the engine what it merges by itself.
    std::vector<aggregate> totals;
    std::vector<ref> held;
    const auto merge_column = [&](agg op, ref column) {
        held.push_back(std::move(column));
        totals.push_back({op, held.back()});
    };
    size_t column = 0;
    for (const agg op : wanted) {
        const size_t width = asked_for(op).size();
        if (width == 1) merge_column(merged_by(op), joined([column](auto& part) { return part.values[column].get(); }));
        column += width;
    }
    for (const ref& x : held) {
        if (x.failed()) return x.share();
    }
    tal_t* number = groups.group;
    totals_by_key found;
    if (failure problem =
            find_totals({&number, size_t(group != nullptr)}, totals, row_set::all(rows), nullptr, done, &found))
        return problem;
    if (!*done) return {};

    column = 0;
    size_t next = 0;
    for (const agg op : wanted) {
        const size_t width = asked_for(op).size();
        out->values.push_back(width == 1 ? std::move(found.values[next++]) : moments(op, column, group, groups.count));
        if (out->values.back().failed()) return std::move(out->values.back());
        column += width;
    }
    if (keys.empty()) return {};
    const ref first = joined([](auto& part) { return part.first.get(); });
    if (first.failed()) return first.share();
    out->first = gather(first, groups.first.get(), groups.count);
    for (const ref& key : keys) out->keys.push_back(gather(key, groups.first.get(), groups.count));
    return {};
}
