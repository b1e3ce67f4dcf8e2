// Most totals of totals are totals again. An average is made of those of the parts and how many values they had.
#include "ops/groups/part_totals.h"

#include "ops/rows/collect.h"
#include "ops/totals/real_total.h"

// For first and last, the parts have to be added in the order of their rows.
bool part_totals::admits(agg op) {
    return op == agg::count || op == agg::sum || op == agg::avg || op == agg::min || op == agg::max ||
           op == agg::first || op == agg::last;
}

// An average asks two questions, side by side: {avg, sum} becomes avg and values for total 0, then
// sum for total 1. averages and merge count on that order.
part_totals::part_totals(const std::vector<agg>& wanted) : wanted(wanted) {
    for (size_t i = 0; i < wanted.size(); ++i) {
        asks.push_back({i, wanted[i]});
        if (wanted[i] == agg::avg) asks.push_back({i, agg::values});
    }
}

// The values of a part have to stand in the order of `asks`. Only sums are checked. A part that is
// refused is not kept, but those before it are.
bool part_totals::add(totals_by_key part) {
    for (size_t i = 0; i < asks.size(); ++i) {
        const tal_t* x = part.values[i];
        if (asks[i].op == agg::sum && (x->type == TAL_F32 || tal_may_have_nulls(x))) return false;
    }
    parts.push_back(std::move(part));
    return true;
}

// The same column of all parts.
template <class F>
ref part_totals::joined(F&& column) const {
    ref all = tal_list_new(int64_t(parts.size()));
    for (const totals_by_key& part : parts) all = tal_list_append(std::move(all), column(part));
    if (all.failed()) return all;
    // The rows of the joined column follow the parts in the order they were added, for keys and
    // values alike, so one group number serves them all.
    ref made = join_alike(all);
    return made ? std::move(made) : tal_error("schema", "parts of a column have different types");
}

// `column` is a place in `asks`, not in `wanted`. Counts are added up: 3 and 4 make 7, where
// counting them again would give 2. The answer is empty if find_totals leaves `done` false.
ref part_totals::merged(agg op, size_t column, const row_groups& groups, bool* done) const {
    if (op == agg::avg) return averages(column, groups);
    const ref x = joined([column](auto& part) { return part.values[column].get(); });
    if (x.failed()) return x.share();
    const aggregate total{op == agg::count ? agg::sum : op, x};
    tal_t* number = groups.group;
    totals_by_key found;
    if (failure problem =
            find_totals({&number, size_t(number != nullptr)}, {&total, 1}, row_set::all(x->len), nullptr, done, &found))
        return problem;
    return *done ? std::move(found.values[0]) : ref();
}

// Turns each average back into a sum: 2 over 3 values and 5 over 1 give (6 + 5) / 4 = 2.75, not
// 3.5.
ref part_totals::averages(size_t column, const row_groups& groups) const {
    struct values {
        real_total sum;
        int64_t count = 0;
    };
    std::vector<values> seen{size_t(groups.count)};
    const uint32_t* group = groups.group ? groups.numbers() : nullptr;
    for (const totals_by_key& part : parts) {
        const auto* average = tal_data<double>(part.values[column]);
        const auto* count = tal_data<int64_t>(part.values[column + 1]);
        for (int64_t i = 0; i < part.count(); ++i) {
            // The group numbers run on from part to part, as in the joined keys. Without keys, all
            // rows fall into group 0.
            values& of = seen[group ? *group++ : 0];
            // A part without values has no average to multiply, so it is passed over; a null would
            // spoil the sum.
            if (count[i]) of.sum.add(average[i] * double(count[i])), of.count += count[i];
        }
    }
    ref out = tal_vec_of_len(TAL_F64, groups.count);
    if (out.failed()) return out;
    for (int64_t g = 0; g < groups.count; ++g) {
        const values& of = seen[size_t(g)];
        tal_data<double>(out)[g] = of.count ? of.sum.value() / double(of.count) : type_row<TAL_F64>::null();
    }
    tal_vec_mark_nulls(out);
    return out;
}

// Needs at least one part, as the first tells how many keys there are. Without keys, everything is
// one group.
failure part_totals::merge(bool* done, totals_by_key* out) {
    *done = true;
    row_groups groups;
    groups.count = 1;
    std::vector<ref> keys;
    std::vector<tal_t*> columns;
    for (size_t k = 0; k < parts[0].keys.size(); ++k) {
        // `columns` only borrows what `keys` owns, so `keys` has to live as long as the grouping.
        columns.push_back(keys.emplace_back(joined([k](auto& part) { return part.keys[k].get(); })));
        if (keys.back().failed()) return std::move(keys.back());
    }
    if (!keys.empty()) {
        key_rows words;
        if (failure problem = words.open(columns.data(), int(columns.size()))) return problem;
        if (failure problem = group_rows(words, &groups)) return problem;
        for (const ref& key : keys) {
            // Any row of a group has its key; the first one is taken.
            out->keys.push_back(gather(key, groups.first.get(), groups.count));
            if (out->keys.back().failed()) return std::move(out->keys.back());
        }
    }
    for (size_t column = 0; column < asks.size() && *done; ++column) {
        const size_t total = asks[column].total;
        // The second question of an average was already used up by averages.
        if (column && asks[column - 1].total == total) continue;
        out->values.push_back(merged(wanted[total], column, groups, done));
        if (out->values.back().failed()) return std::move(out->values.back());
    }
    return {};
}
