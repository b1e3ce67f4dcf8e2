// Groups whose states all fit into the cache of a core: each worker has its own, and they are merged at the end.
#include <memory>
#include <numeric>

#include "ops/groups/count_by_part.h"
#include "ops/groups/group_pass.h"
#include "ops/items/lanes.h"

// Rows that are left out get codes behind all others, and take turns among them, too. There is room for whole words.
FOR_EACH_PROCESSOR static void leave_out(const uint64_t* marks, uint32_t* code, int64_t n, uint32_t range) {
    // Marks are read 32 at a time, which works as the low half of a word comes first in memory.
    // The loop also goes on to the end of the last half word: with 40 rows it writes 64 codes, so
    // `code` needs that room past n.
    auto* half_words = reinterpret_cast<const uint32_t*>(marks);
    for (int64_t i = 0; i < n; i += 32) {
        const uint32_t marked = half_words[i / 32];
        // A marked row keeps its code. The others get range to range + turns - 1 by their
        // position, so that neighbours of them do not wait for one state. Whoever calls this needs
        // states for range + turns codes.
        for (uint32_t k = 0; k < 32; ++k) code[i + k] = marked >> k & 1 ? code[i + k] : range + k % uint32_t(turns);
    }
}

// A code below range() + turns for each row.
bool grouping::codes(input_block& b, uint32_t* code) const {
    // A key outside the range is only an error if its row counts. Without marks it fails at once;
    // with marks the block is cut down to the marked rows and tried again. As b may change here,
    // callers take b.rows.n and read the columns afterwards.
    if (!keys.codes(b.rows, code)) {
        if (!b.marks) return false;
        pick_marked(b); // those that are left out may have any key
        return keys.codes(b.rows, code);
    }
    if (b.marks) leave_out(b.marks, code, b.rows.n, uint32_t(keys.range()));
    return true;
}

// A few groups whose codes are far apart are numbered, so that they can take turns as well.
outcome grouping::by_number(found_groups* out) {
    const int64_t range = int64_t(keys.range()) + turns; // with those that are left out
    // What one worker gathers. In `number` 0 stands for a code not met yet, so that zeroed memory
    // is a valid start, and number k belongs to code[k - 1]. A group may have rows in `few` and in
    // `all`, as the choice is made by block; merging brings them together.
    struct own_groups {
        buffer<uint16_t> number;    // by code, from 1 on
        uint32_t code[busy_groups]; // and back
        uint32_t count = 0;
        fold_states few, all; // by number, in turns; and by code, for runs and where there are more of them
    };
    const uint32_t workers = tal_pool_threads();
    std::unique_ptr<own_groups[]> own(new (std::nothrow) own_groups[workers]);
    if (!own) return outcome::oom;
    outcome o = each_block<true>([&](uint32_t worker, input_block& b) {
        own_groups& g = own[worker];
        // Made with the first block a worker gets, so one that gets none takes no memory for it.
        if (!g.number) g.number = buffer<uint16_t>::zeroed(range);
        if (!g.number || !open_own(g.few, busy_groups, true)) return outcome::oom;
        uint32_t code[block_rows], number[block_rows];
        if (!codes(b, code)) return outcome::outside;
        const int64_t n = b.rows.n;
        // In long runs a state is touched once for each run, so neither numbers nor turns are of
        // use, and the rows go by code.
        if (fold_states::in_long_runs(code, n)) {
            if (!open_own(g.all, range) || !read(worker, b)) return outcome::oom;
            g.all.update_runs(code, b.items, b.places, n);
            return outcome::ok;
        }
        uint32_t unknown = 0;
        // A code without a number gives 0 - 1, whose top bit is set, while number 3 gives 2, whose
        // top bit is not. So one pass without branches numbers the block and tells whether there
        // is anything new in it.
        for (int64_t i = 0; i < n; ++i) unknown |= (number[i] = uint32_t(g.number[code[i]]) - 1) >> 31;
        for (int64_t i = 0; unknown && i < n; ++i) {
            uint16_t& known = g.number[code[i]];
            // The code is stored at the old count and its number is the new count, so the first
            // one gets number 1 and state 0.
            if (!known && g.count < busy_groups) g.code[g.count++] = code[i], known = uint16_t(g.count);
            number[i] = uint32_t(known) - 1;
            // No number is left for this code. The whole block then goes by code, also the rows
            // that have been numbered, as nothing of it has entered `few` yet.
            if (known) continue;
            if (!open_own(g.all, range) || !read(worker, b)) return outcome::oom;
            g.all.update(code, b.items, b.places, n, b.next);
            return outcome::ok;
        }
        if (!read(worker, b)) return outcome::oom;
        g.few.update(number, b.items, b.places, n, b.next);
        return outcome::ok;
    });
    if (o != outcome::ok) return o;
    buffer<uint32_t> same(range);
    if (!same || !out->states.open(plan, range)) return outcome::oom;
    // Merging wants a target for each state. States by code keep their places, so this list is
    // just 0, 1, 2 and so on.
    std::iota(same.get(), same.get() + range, 0);
    out->states.clear(0, range);
    for (uint32_t w = 0; w < workers; ++w) {
        own_groups& g = own[w];
        // Packed sums have to be back in the plain states before these are merged, as merge()
        // looks at nothing else.
        g.few.unpack();
        g.all.unpack();
        if (g.count) out->states.merge(g.few, g.code, g.count);
        if (g.all.capacity()) out->states.merge(g.all, same.get(), range);
    }
    // The last `turns` codes are those of rows left out, and they are not listed.
    return occupied(out, range - turns);
}

// Who looks at all values of a group deals the rows out next, and wants to know how many each stretch of them has.
outcome grouping::by_counts(found_groups* out) {
    // With few groups there are several sets of counters, as rows of the same group that follow
    // each other would wait for one counter. Otherwise one set does.
    const int64_t range = int64_t(keys.range()), n = rows.count(), places = keys.range() <= busy_groups ? turns : 1;
    stretch_counts& counts = out->stretches;
    if (!counts.open(n, rows_of_stretch(n, range), range) || !out->states.open(plan, range)) return outcome::oom;
    // A task can't hand back an outcome, so it leaves word here that a key was outside, and the
    // caller looks at it when the tasks are done.
    std::atomic<bool> beyond = false;
    const bool ran = parallel_each(counts.count, [&](uint32_t, int64_t s) {
        // The counter of group g in turn k is at k * range + g. Counting goes on in the task's own
        // memory, and the shared counts are written once at the end.
        std::vector<uint32_t> met(size_t(places * range), 0);
        row_set::room scratch;
        uint32_t code[block_rows];
        // Stretch s begins at s * counts.size, and the last one may be shorter: of 2500 rows in
        // stretches of 1000, the third has 2000 to 2499.
        for (int64_t at = s * counts.size, end = std::min(n, at + counts.size); at < end; at += block_rows) {
            const int64_t some = std::min(block_rows, end - at);
            if (!keys.codes(rows.at({at, some}, &scratch), code)) return beyond.store(true, std::memory_order_relaxed);
            uint32_t* const all = met.data();
            for (int64_t i = 0; i < some;) {
                const int64_t last = std::min(some, i + read_ahead::at_once);
                if (rows.is_all()) ahead.fetch(at + block_rows + i, read_ahead::at_once);
                // Row i + k counts in set k. What is left of a part, and everything when there is
                // one set, goes to set 0 in the loop below.
                for (; places > 1 && i + turns <= last; i += turns) {
                    for (int64_t k = 0; k < turns; ++k) ++all[k * range + code[i + k]];
                }
                for (; i < last; ++i) ++all[code[i]];
            }
        }
        for (int64_t turn = 0; turn < places; ++turn) {
            for (int64_t g = 0; g < range; ++g) counts.of(s)[g] += met[size_t(turn * range + g)];
        }
    });
    if (!ran) return outcome::cancel;
    if (beyond) return outcome::outside;
    constexpr int64_t some = 1024; // what others have counted is slow to come
    // Tasks divide the groups and not the stretches, so no two of them write the same sum. State 0
    // is the count of rows, the only step that a plan has on this way.
    const auto add_up = [&](uint32_t, int64_t start, int64_t end) {
        int64_t* const sum = out->states.of<int64_t>(0);
        out->states.clear(start, end);
        for (int64_t s = 0; s < counts.count; ++s) {
            const uint32_t* const met = counts.of(s);
            for (int64_t g = start; g < end; ++g) sum[g] += met[g];
        }
    };
    if (!parallel_range(range, add_up, some)) return outcome::cancel;
    return occupied(out, range);
}

// Chooses how to go about codes that serve as places of states. Where a sample shows few different
// ones they are numbered, where only the rows of each group are to be counted that is done by
// stretches, and otherwise each worker has a state for each code.
outcome grouping::by_code(found_groups* out) {
    must_tell_occupied();
    const int64_t range = int64_t(keys.range()) + turns; // with those that are left out
    // Turns multiply the memory for states, so they are for few groups, and for more rows than one
    // block has.
    const bool busy = keys.range() <= busy_groups && rows.extent() > block_rows;
    if (!busy && rows.extent() > tal_task_items) {
        code_table found;
        uint32_t number[block_rows];
        // The table is there only for the number of different codes in the sample. A sample may
        // miss some, which by_number() can stand, since it goes over to states by code when its
        // numbers run out.
        each_sample(16, [&](const uint64_t* code, int64_t n) { found.numbers(code, n, number); });
        const bool far_apart = keys.range() > few_groups && found.count() <= int64_t(busy_groups);
        if (found.count() <= int64_t(crowded_groups) || far_apart) return by_number(out);
    }
    // One step in a numbered plan is the count of rows. With a scan some rows would drop out, and
    // stretches count all of theirs.
    if (plan.numbered && plan.step_count() == 1 && !scan && rows.count() > tal_task_items) return by_counts(out);
    uint32_t workers = tal_pool_threads();
    std::unique_ptr<fold_states[]> own(new (std::nothrow) fold_states[workers]);
    if (!own) return outcome::oom;
    outcome o = each_block<true>([&](uint32_t worker, input_block& b) {
        fold_states& s = own[worker];
        if (!open_own(s, range, busy)) return outcome::oom;
        uint32_t group[block_rows];
        if (!codes(b, group)) return outcome::outside;
        if (!read(worker, b)) return outcome::oom;
        if (fold_states::in_long_runs(group, b.rows.n)) s.update_runs(group, b.items, b.places, b.rows.n);
        else s.update(group, b.items, b.places, b.rows.n, b.next);
        return outcome::ok;
    });
    if (o != outcome::ok) return o;
    buffer<uint32_t> same(range);
    if (!same || !out->states.open(plan, range)) return outcome::oom;
    std::iota(same.get(), same.get() + range, 0);
    // A worker that had no block never opened its states, and its capacity of 0 tells so.
    const auto unpack = [&](uint32_t, int64_t w) {
        if (own[w].capacity()) own[w].unpack();
    };
    bool ran = true;
    if (range > int64_t(few_groups)) ran = parallel_each(workers, unpack);
    else
        for (uint32_t w = 0; w < workers; ++w) unpack(0, w); // sooner done than others are woken
    // Each task clears and fills its own part of the groups from the states of all workers, so no
    // locks are needed. For groups 1024 to 2047 it reads from place 1024 of each worker and writes
    // to the same places.
    ran = ran && parallel_range(range, [&](uint32_t, int64_t start, int64_t end) {
              out->states.clear(start, end);
              for (uint32_t w = 0; w < workers; ++w) {
                  if (own[w].capacity()) out->states.merge(own[w], &same[start], end - start, start);
              }
          });
    return ran ? occupied(out, range - turns) : outcome::cancel;
}

// Lists the groups that have rows. These are the ones that `met` tells of, if there is one.
outcome grouping::occupied(found_groups* out, int64_t range, const uint8_t* met) {
    // Done in two passes over equal parts of the range: the first counts the groups in each part,
    // the second writes them from where the parts before it end. So they are listed by ascending
    // code.
    int64_t tasks = (range + tal_task_items - 1) / tal_task_items;
    buffer<int64_t> place(tasks + 1);
    if (!place) return outcome::oom;
    const int64_t* count = out->states.of<int64_t>(0);
    const uint32_t* first = plan.counted || met ? nullptr : first_places(out->states);
    // The first that is at hand tells: `met`, then the first place, which stays UINT32_MAX without
    // rows, then the count.
    const auto is_there = [=](int64_t g) { return met ? met[g] != 0 : first ? first[g] != UINT32_MAX : count[g] != 0; };
    auto end_of = [&](int64_t t) { return std::min(range, (t + 1) * tal_task_items); };
    if (!parallel_each(tasks, [&](uint32_t, int64_t t) {
            int64_t sum = 0;
            for (int64_t g = t * tal_task_items; g < end_of(t); ++g) sum += is_there(g);
            place[t] = sum;
        })) {
        return outcome::cancel;
    }
    // Turns counts into starts: 3, 0 and 2 become 0, 3 and 3, and out->count ends as 5. It has to
    // be 0 before.
    for (int64_t t = 0; t < tasks; ++t) out->count += std::exchange(place[t], out->count);
    out->state = buffer<uint32_t>(out->count);
    out->code = buffer<uint64_t>(out->count);
    if (!out->state || !out->code) return outcome::oom;
    bool ran = parallel_each(tasks, [&](uint32_t, int64_t t) {
        int64_t k = place[t];
        for (int64_t g = t * tal_task_items; g < end_of(t); ++g) {
            if (!is_there(g)) continue;
            out->state[k] = uint32_t(g);
            out->code[k++] = uint64_t(g);
        }
    });
    if (!ran) return outcome::cancel;
    // When places were not wanted, the updates skipped these steps and their states are still as
    // cleared, which find_ends() relies on.
    for (int k = 0; k < plan.step_count() && !wants_places; ++k) {
        if (!plan.steps[k].of_places()) continue;
        const bool last = plan.steps[k].what == fold::last;
        if (outcome o = find_ends(out, last, out->states.of<uint32_t>(k)); o != outcome::ok) return o;
    }
    return outcome::ok;
}

// The first or the last place of each code, in rounds that look at twice as many rows as the one before.
outcome grouping::find_ends(found_groups* out, bool last, uint32_t* found) const {
    if (!out->count) return outcome::ok;
    row_set passed;
    if (scan && (scan->finish(&passed) || passed.failed())) return outcome::oom;
    const row_set& rows = scan ? passed : this->rows;
    const int64_t extent = rows.extent(), tasks = (extent + tal_task_items - 1) / tal_task_items;
    const uint32_t none = last ? 0 : UINT32_MAX; // place 0 is the last that is looked at
    std::atomic<int64_t> missing = out->count;
    // The rounds have 4, 8, 16 tasks and so on: 20 tasks are done as 4, 8 and the remaining 8. A
    // later round has only places that are worse than those of the rounds before, so it can end as
    // soon as no group is missing.
    for (int64_t done = 0, some = 4; done < tasks && missing; done += some, some *= 2) {
        some = std::min(some, tasks - done);
        const bool ran = parallel_each(some, [&](uint32_t, int64_t t) {
            // For last places the tasks count from the end: of 20 tasks, after 4 are done, the
            // next is task 15.
            const int64_t start = (last ? tasks - 1 - done - t : done + t) * tal_task_items,
                          end = std::min(extent, start + tal_task_items);
            int64_t met = 0, scratch[block_rows];
            uint32_t code[block_rows], place[block_rows];
            for (int64_t at = start; at < end; at += block_rows) {
                const row_block b = rows.block(at, end, scratch);
                keys.codes(b, code);
                place_rows(b, at, place);
                for (int64_t k = 0; k < b.n; ++k) {
                    const int64_t i = last ? b.n - 1 - k : k;
                    uint32_t &best = found[code[i]], known = __atomic_load_n(&best, __ATOMIC_RELAXED);
                    // Several threads may offer a place for one group. If another was quicker, or
                    // the exchange failed for no reason, `known` is read anew and compared again,
                    // so the better place stays.
                    while (last ? place[i] > known : place[i] < known) {
                        if (!__atomic_compare_exchange_n(&best, &known, place[i], true, __ATOMIC_RELAXED,
                                                         __ATOMIC_RELAXED))
                            continue;
                        // Only one thread can replace `none` in a state, so each group is taken
                        // off `missing` once.
                        met += known == none;
                        break;
                    }
                }
            }
            missing -= met;
        });
        if (!ran) return outcome::cancel;
    }
    return outcome::ok;
}

// Tries 16 bits for the number of each row where about half of their range is enough for the
// likely groups. If more turn up, that attempt ends with outcome::limit, and all is done again
// with 32 bits.
outcome grouping::by_table(found_groups* out) {
    int64_t first;
    const bool numbered = plan.numbered && rows.is_span(&first) && !keys.are_at_hand();
    if (numbered && likely < UINT16_MAX / 2) {
        if (outcome o = by_table<uint16_t>(out, true); o != outcome::limit) return o;
        *out = {}; // there are more than it seemed
    }
    return by_table<uint32_t>(out, numbered);
}

// Each worker numbers the codes it meets in its own table, and a table of all gives the final
// numbers. Rows keep the number of their worker: the row's block leads to the worker, and
// state_of_own leads from its number to the final one.
template <class Number>
outcome grouping::by_table(found_groups* out, bool numbered) {
    struct own_groups {
        code_table table;
        fold_states states;
    };
    uint32_t workers = tal_pool_threads();
    std::unique_ptr<own_groups[]> own(new (std::nothrow) own_groups[workers]);
    if (!own) return outcome::oom;
    if (numbered) out->state_of_row = tal_vec_of_len(sizeof(Number) == 2 ? TAL_I16 : TAL_I32, rows.extent());
    buffer<uint16_t> worker_of(numbered ? rows.extent() / block_rows + 1 : 0); // by block
    if (out->state_of_row.failed() || !worker_of) return outcome::oom;
    outcome o = each_block([&](uint32_t worker, input_block& b) {
        own_groups& g = own[worker];
        if (!g.states.capacity()) { // room for all at once: each size that is outgrown would leave its pages behind
            if (!g.table.open(keys.range(), rows.extent()) || !g.table.reserve(likely) ||
                !open_own(g.states, likely + 1))
                return outcome::oom;
        }
        uint64_t code[block_rows];
        uint32_t group[block_rows];
        // Blocks start at multiples of block_rows, so one entry tells who did a whole block.
        if (numbered) worker_of[b.at / block_rows] = uint16_t(worker);
        if (!keys.codes(b.rows, code)) return outcome::outside;
        if (!read(worker, b)) return outcome::oom;
        int64_t before = g.table.count();
        if (!g.table.numbers(code, b.rows.n, group)) return outcome::oom;
        int64_t count = g.table.count();
        // Checked before the numbers are copied, as they would be cut off in a narrower type.
        if (count > int64_t{std::numeric_limits<Number>::max()}) return outcome::limit;
        if (numbered) std::copy_n(group, b.rows.n, tal_data<Number>(out->state_of_row) + b.at);
        if (count > g.states.capacity() && !g.states.grow(2 * count)) return outcome::oom;
        // Codes that are new in this block have the numbers from `before` on: if the count goes
        // from 10 to 13, states 10 to 12 are set up. This comes after growing and before the
        // update, which expects states that have a value.
        g.states.clear(before, count);
        g.states.update(group, b.items, b.places, b.rows.n, b.next);
        return outcome::ok;
    });
    if (o != outcome::ok) return o;
    code_table all;
    std::vector<std::vector<uint32_t>>& into = out->state_of_own;
    for (uint32_t w = 0; w < workers; ++w) {
        const int64_t n = own[w].table.count();
        // A worker without groups gets an empty list, too, since lists are found by the number of
        // the worker.
        into.emplace_back(n);
        if (n && !all.numbers(own[w].table.codes(), n, into[w].data())) return outcome::oom;
    }
    // Together the workers may have too many groups even if none of them has.
    if (all.count() > int64_t{std::numeric_limits<Number>::max()}) return outcome::limit;
    if (!out->states.open(plan, all.count())) return outcome::oom;
    out->states.clear(0, all.count());
    for (uint32_t w = 0; w < workers; ++w) {
        if (into[w].empty()) continue;
        own[w].states.unpack();
        out->states.merge(own[w].states, into[w].data(), own[w].table.count());
        // Gives back the memory of this worker before the next one is merged.
        own[w] = {};
    }
    out->thread_of_block = std::move(worker_of);
    out->count = all.count();
    out->state = buffer<uint32_t>(out->count);
    out->code = buffer<uint64_t>(out->count);
    if (!out->state || !out->code) return outcome::oom;
    for (int64_t g = 0; g < out->count; ++g) {
        out->state[g] = uint32_t(g);
        out->code[g] = all.codes()[g];
    }
    return outcome::ok;
}
