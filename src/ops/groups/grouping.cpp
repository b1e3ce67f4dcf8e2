// Four ways to the same answer, chosen by how many groups there can be:
//
//                 codes index the states      codes are numbered by a table
//   few groups    each worker has states of its own, which are merged at the end
//   many groups   rows are dealt out by their codes first, so that the states of one part fit into the cache
#include "ops/groups/grouping.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstring>
#include <memory>
#include <numeric>
#include <sys/random.h>
#include <vector>

#include "ops/keys/code_table.h"
#include "ops/order/radix.h"
#include "ops/order/sort.h"
#include "runtime/pool.h"

const uint64_t code_seed = [] {
    uint64_t seed = 0;
    return getrandom(&seed, sizeof seed, GRND_NONBLOCK) == sizeof seed ? seed : 0x2545f4914f6cdd1d;
}();

namespace {

constexpr uint64_t few_groups = 1 << 15;    // states of so many stay in a core's cache
constexpr uint64_t busy_groups = 512;       // below, rows that follow each other would wait for one state
constexpr uint32_t turns = 4;               // so they take turns among several
constexpr int64_t gathered_groups = 24;     // and of so few the rows of a block are put together first
constexpr int64_t cache_bytes = 512 * 1024; // what one part's states may take

enum class outcome : uint8_t { ok, outside, unordered, oom, cancel, limit };

class grouping {
public:
    grouping(const key_codes& k, const fold_plan& p, const row_set& r, const expression* e)
        : keys(k), plan(p), rows(r), program(e) {
        for (int i = 0; i < plan.input_count; ++i) {
            if (plan.computed[i] >= 0) wanted.push_back(plan.computed[i]);
        }
        if (!wanted.empty()) runs = std::vector<expression_run>(tal_pool_threads());
    }

    outcome run(found_groups* out) {
        uint64_t range = keys.range();
        int64_t n = rows.extent();
        if (n >= int64_t(UINT32_MAX)) return outcome::limit;
        if (keys.none()) return as_one(out);
        if (range && range <= std::min<uint64_t>(few_groups, 64 + 4 * uint64_t(n))) return by_code(out);
        if (seem_to_ascend()) {
            if (outcome o = by_runs(out); o != outcome::unordered) return o;
        }
        if (has_few_codes()) return by_table(out);
        return range && range <= 4 * uint64_t(n) ? by_code_in_parts(out) : by_table_in_parts(out);
    }

private:
    // One block of rows with what the folds read of it.
    struct input_block {
        row_block rows;
        const void* items[aggregate_limit];
        const int64_t* row_numbers = nullptr;
        int64_t row_scratch[block_rows];
        buffer<char> scratch;
    };

    bool read(uint32_t worker, input_block& b, int64_t at, int64_t end) {
        b.rows = rows.block(at, end, b.row_scratch);
        return load(worker, b);
    }

    // What the folds read of its rows.
    bool load(uint32_t worker, input_block& b) {
        expression_run* run = wanted.empty() ? nullptr : &runs[worker];
        if (run) {
            if (!run->is_open() && !run->open(*program, wanted.data(), int(wanted.size()))) return false;
            run->begin(b.rows);
        }
        if (b.rows.rows && plan.input_count && !b.scratch) {
            b.scratch = buffer<char>(plan.input_count * block_rows * 8);
            if (!b.scratch) return false;
        }
        for (int k = 0; k < plan.input_count; ++k) {
            b.items[k] = plan.computed[k] >= 0 ? run->items(plan.computed[k])
                                               : block_items(plan.inputs[k], b.rows,
                                                             b.scratch ? &b.scratch[k * block_rows * 8] : nullptr);
            if (!b.items[k]) return false;
        }
        if (plan.row_numbers) {
            if (rows.ascending() && b.rows.rows) {
                b.row_numbers = b.rows.rows;
            } else { // of a list the places, which say what comes first
                for (int64_t i = 0; i < b.rows.n; ++i) b.row_scratch[i] = b.rows.start + i;
                b.row_numbers = b.row_scratch;
            }
        }
        return true;
    }

    // work(worker, block) for all blocks that have rows; it answers whether to go on.
    template <class F>
    outcome each_block(F&& work) {
        std::atomic<outcome> result = outcome::ok;
        bool ran = parallel_range(rows.extent(), [&](uint32_t worker, int64_t start, int64_t end) {
            if (result.load(std::memory_order_relaxed) != outcome::ok) return;
            input_block b;
            for (int64_t at = start; at < end; at += block_rows) {
                if (!read(worker, b, at, end)) return result.store(outcome::oom, std::memory_order_relaxed);
                if (!b.rows.n) continue; // states are opened for rows only
                outcome o = work(worker, b);
                if (o != outcome::ok) return result.store(o, std::memory_order_relaxed);
            }
        });
        return ran ? result.load() : outcome::cancel;
    }

    // All rows are one group.
    outcome as_one(found_groups* out) {
        std::vector<fold_states> own(tal_pool_threads());
        outcome o = each_block([&](uint32_t worker, const input_block& b) {
            fold_states& s = own[worker];
            if (!s.capacity()) {
                if (!s.open(plan, 1)) return outcome::oom;
                s.clear(0, 1);
            }
            s.total(0, b.items, b.row_numbers, 0, b.rows.n);
            return outcome::ok;
        });
        if (o != outcome::ok) return o;
        if (!out->states.open(plan, 1)) return outcome::oom;
        out->states.clear(0, 1);
        const uint32_t only = 0;
        for (const fold_states& s : own) {
            if (s.capacity()) out->states.merge(s, &only, 1);
        }
        return occupied(out, 1);
    }

    // So few groups that each has many rows in a block: those are put together before anything is read of them, and
    // each fold then runs over a stretch, where nothing waits for the row before.
    outcome by_gathered_rows(found_groups* out) {
        const int64_t range = int64_t(keys.range());
        struct own_groups {
            fold_states states;
            buffer<uint16_t> number;    // by code, from 1 on
            uint32_t code[busy_groups]; // and back
            uint32_t count = 0;
        };
        const uint32_t workers = tal_pool_threads();
        std::unique_ptr<own_groups[]> own(new (std::nothrow) own_groups[workers]);
        if (!own) return outcome::oom;
        std::atomic<outcome> result = outcome::ok;
        auto add_block = [&](uint32_t worker, input_block& b) {
            own_groups& g = own[worker];
            fold_states& s = g.states;
            if (!s.capacity()) {
                g.number = buffer<uint16_t>::zeroed(range);
                if (!g.number || !s.open(plan, range)) return outcome::oom;
                s.clear(0, range);
            }
            uint32_t code[block_rows], number[block_rows];
            if (!keys.codes(b.rows, code)) return outcome::outside;
            const int64_t n = b.rows.n;
            uint32_t unknown = 0;
            for (int64_t i = 0; i < n; ++i) unknown |= (number[i] = uint32_t(g.number[code[i]]) - 1) >> 31;
            for (int64_t i = 0; unknown && i < n; ++i) {
                uint16_t& known = g.number[code[i]];
                if (!known && g.count < busy_groups) g.code[g.count++] = code[i], known = uint16_t(g.count);
                number[i] = uint32_t(known) - 1;
                if (known) continue;
                if (!load(worker, b)) return outcome::oom; // more than were expected
                s.update(code, b.items, b.row_numbers, n);
                return outcome::ok;
            }
            // Several counts of each group take turns.
            uint32_t place[busy_groups][turns], start[busy_groups + 1], sum = 0;
            memset(place, 0, g.count * sizeof place[0]);
            for (int64_t i = 0; i < n; ++i) ++place[number[i]][i % turns];
            for (uint32_t k = 0; k < g.count; ++k) {
                start[k] = sum;
                for (uint32_t& p : place[k]) sum += std::exchange(p, sum);
            }
            start[g.count] = sum;
            int64_t gathered[block_rows];
            for (int64_t i = 0; i < n; ++i)
                gathered[place[number[i]][i % turns]++] = b.rows.rows ? b.rows.rows[i] : b.rows.start + i;
            b.rows.rows = gathered;
            if (!load(worker, b)) return outcome::oom;
            for (uint32_t k = 0; k < g.count; ++k) {
                if (start[k + 1] > start[k])
                    s.total(g.code[k], b.items, b.row_numbers, start[k], start[k + 1] - start[k]);
            }
            return outcome::ok;
        };
        const bool ran = parallel_range(rows.extent(), [&](uint32_t worker, int64_t at, int64_t end) {
            input_block b;
            for (; at < end && result.load(std::memory_order_relaxed) == outcome::ok; at += block_rows) {
                b.rows = rows.block(at, end, b.row_scratch);
                const outcome o = b.rows.n ? add_block(worker, b) : outcome::ok;
                if (o != outcome::ok) result.store(o, std::memory_order_relaxed);
            }
        });
        if (!ran) return outcome::cancel;
        if (result != outcome::ok) return result;
        if (!out->states.open(plan, range)) return outcome::oom;
        out->states.clear(0, range);
        buffer<uint32_t> into(range);
        if (!into) return outcome::oom;
        std::iota(into.get(), into.get() + range, 0);
        for (uint32_t w = 0; w < workers; ++w) {
            if (own[w].states.capacity()) out->states.merge(own[w].states, into.get(), range);
        }
        return occupied(out, range);
    }

    outcome by_code(found_groups* out) {
        int64_t range = int64_t(keys.range());
        const bool busy = uint64_t(range) <= busy_groups && rows.extent() > tal_task_items;
        if (rows.extent() > tal_task_items && rows.ascending() && plan.input_count > int(busy)) {
            code_table found;
            uint32_t number[block_rows];
            each_sample(4, [&](const uint64_t* code, int64_t n) { found.numbers(code, n, number); });
            if (found.count() <= gathered_groups) return by_gathered_rows(out);
        }
        const uint32_t places = busy ? turns : 1;
        uint32_t workers = tal_pool_threads();
        std::unique_ptr<fold_states[]> own(new (std::nothrow) fold_states[workers]);
        if (!own) return outcome::oom;
        outcome o = each_block([&](uint32_t worker, const input_block& b) {
            fold_states& s = own[worker];
            if (!s.capacity()) {
                if (!s.open(plan, range * places)) return outcome::oom;
                s.clear(0, range * places);
            }
            uint32_t group[block_rows];
            if (!keys.codes(b.rows, group)) return outcome::outside;
            if (s.update_runs(group, b.items, b.row_numbers, b.rows.n)) return outcome::ok;
            if (places > 1) {
                for (int64_t i = 0; i < b.rows.n; ++i) group[i] += uint32_t(i) % turns * uint32_t(range);
            }
            s.update(group, b.items, b.row_numbers, b.rows.n);
            return outcome::ok;
        });
        if (o != outcome::ok) return o;
        if (!out->states.open(plan, range)) return outcome::oom;
        out->states.clear(0, range);
        buffer<uint32_t> into(range * places);
        if (!into) return outcome::oom;
        for (int64_t i = 0; i < range * places; ++i) into[i] = uint32_t(i % range);
        for (uint32_t w = 0; w < workers; ++w) {
            if (own[w].capacity()) out->states.merge(own[w], into.get(), range * places);
        }
        return occupied(out, range);
    }

    // Lists the groups that have rows.
    outcome occupied(found_groups* out, int64_t range) {
        int64_t tasks = (range + tal_task_items - 1) / tal_task_items;
        buffer<int64_t> place(tasks + 1);
        if (!place) return outcome::oom;
        const int64_t* count = out->states.of<int64_t>(0);
        auto end_of = [&](int64_t t) { return std::min(range, (t + 1) * tal_task_items); };
        if (!parallel_each(tasks, [&](uint32_t, int64_t t) {
                int64_t sum = 0;
                for (int64_t g = t * tal_task_items; g < end_of(t); ++g) sum += count[g] != 0;
                place[t] = sum;
            })) {
            return outcome::cancel;
        }
        for (int64_t t = 0; t < tasks; ++t) out->count += std::exchange(place[t], out->count);
        out->state = buffer<uint32_t>(out->count);
        out->code = buffer<uint64_t>(out->count);
        if (!out->state || !out->code) return outcome::oom;
        bool ran = parallel_each(tasks, [&](uint32_t, int64_t t) {
            int64_t k = place[t];
            for (int64_t g = t * tal_task_items; g < end_of(t); ++g) {
                if (!count[g]) continue;
                out->state[k] = uint32_t(g);
                out->code[k++] = uint64_t(g);
            }
        });
        return ran ? outcome::ok : outcome::cancel;
    }

    bool seem_to_ascend() const {
        uint64_t last = 0;
        bool so = true;
        each_sample(16, [&](const uint64_t* code, int64_t n) {
            if (!n) return;
            so &= code[0] >= last && std::is_sorted(code, code + n);
            last = code[n - 1];
        });
        return so;
    }

    // Codes that never descend: every group is a run of rows, and no table has to find it. Each task puts its runs
    // into states of its own; a group that goes on from one task into the next is joined at the end.
    outcome by_runs(found_groups* out) {
        const int64_t extent = rows.extent(), tasks = (extent + tal_task_items - 1) / tal_task_items;
        struct stretch {
            int64_t runs = 0, place = 0; // the first of its groups, once those that go on are joined
            uint64_t first = 0, last = 0;
        };
        std::vector<stretch> stretches(static_cast<size_t>(tasks));
        std::atomic<outcome> result = outcome::ok;
        auto each_task = [&](auto&& f) {
            return parallel_each(tasks, [&](uint32_t worker, int64_t t) {
                if (result.load(std::memory_order_relaxed) != outcome::ok) return;
                const outcome o =
                    f(worker, stretches[size_t(t)], t * tal_task_items, std::min(extent, (t + 1) * tal_task_items));
                if (o != outcome::ok) result.store(o, std::memory_order_relaxed);
            });
        };
        bool ran = each_task([&](uint32_t, stretch& s, int64_t at, int64_t end) {
            int64_t scratch[block_rows];
            uint64_t code[block_rows];
            for (; at < end; at += block_rows) {
                const row_block b = rows.block(at, end, scratch);
                if (!keys.codes(b, code)) return outcome::outside;
                if (!b.n) continue;
                if (!s.runs) s.first = code[0];
                else if (code[0] < s.last) return outcome::unordered;
                int64_t changes = !s.runs || code[0] != s.last, descents = 0;
                for (int64_t i = 1; i < b.n; ++i) {
                    changes += code[i] != code[i - 1];
                    descents += code[i] < code[i - 1];
                }
                if (descents) return outcome::unordered;
                s.runs += changes;
                s.last = code[b.n - 1];
            }
            return outcome::ok;
        });
        if (!ran) return outcome::cancel;
        if (result != outcome::ok) return result;

        int64_t runs = 0, joined = 0;
        const stretch* before = nullptr;
        std::vector<int64_t> goes_on; // runs that belong to the group of the run before
        for (stretch& s : stretches) {
            s.place = runs;
            if (!s.runs) continue;
            if (before && s.first < before->last) return outcome::unordered;
            if (before && s.first == before->last) goes_on.push_back(runs);
            runs += s.runs;
            before = &s;
        }
        if (runs >= int64_t(UINT32_MAX)) return outcome::limit;
        out->code = buffer<uint64_t>(runs);
        out->state = buffer<uint32_t>(runs);
        if (!out->code || !out->state || !out->states.open(plan, runs)) return outcome::oom;
        ran = each_task([&](uint32_t worker, stretch& s, int64_t at, int64_t end) {
            input_block b;
            uint64_t code[block_rows];
            uint32_t group[block_rows];
            int64_t run = s.place - 1;
            uint64_t last = ~s.first;
            out->states.clear(s.place, s.place + s.runs);
            for (; at < end; at += block_rows) {
                if (!read(worker, b, at, end)) return outcome::oom;
                keys.codes(b.rows, code);
                for (int64_t i = 0; i < b.rows.n; ++i) { // without a branch, which nobody could foretell
                    run += code[i] != last;
                    out->code[run] = last = code[i];
                    group[i] = uint32_t(run);
                }
                if (!out->states.update_runs(group, b.items, b.row_numbers, b.rows.n))
                    out->states.update(group, b.items, b.row_numbers, b.rows.n);
            }
            return outcome::ok;
        });
        if (!ran) return outcome::cancel;
        if (result != outcome::ok) return result;
        for (int64_t r = 0; r < runs; ++r) {
            if (joined < int64_t(goes_on.size()) && goes_on[size_t(joined)] == r) {
                out->states.join(out->state[r - joined - 1], uint32_t(r));
                ++joined;
                continue;
            }
            out->state[r - joined] = uint32_t(r);
            out->code[r - joined] = out->code[r];
        }
        out->count = runs - joined;
        return outcome::ok;
    }

    // Whether a worker's own table would stay small. Codes that come in runs are few in each look, yet the next look
    // has others.
    bool has_few_codes() const {
        if (rows.extent() < 32 * block_rows) return true;
        code_table table;
        uint32_t number[block_rows];
        std::vector<int64_t> last_look;
        int64_t look = 0, in_looks = 0;
        const int64_t seen = each_sample(32, [&](const uint64_t* code, int64_t n) {
            table.numbers(code, n, number);
            last_look.resize(size_t(table.count()));
            ++look;
            for (int64_t i = 0; i < n; ++i) in_looks += std::exchange(last_look[number[i]], look) != look;
        });
        const int64_t found = table.count();
        if (found > in_looks / 2) return found * (rows.extent() / std::max<int64_t>(seen, 1)) < int64_t(few_groups);
        return found <= seen / 2;
    }

    outcome by_table(found_groups* out) {
        struct own_groups {
            code_table table;
            fold_states states;
        };
        uint32_t workers = tal_pool_threads();
        std::unique_ptr<own_groups[]> own(new (std::nothrow) own_groups[workers]);
        if (!own) return outcome::oom;
        outcome o = each_block([&](uint32_t worker, const input_block& b) {
            own_groups& g = own[worker];
            if (!g.states.capacity() && !g.table.open(keys.range(), rows.extent())) return outcome::oom;
            uint64_t code[block_rows];
            uint32_t group[block_rows];
            if (!keys.codes(b.rows, code)) return outcome::outside;
            int64_t before = g.table.count();
            if (!g.table.numbers(code, b.rows.n, group)) return outcome::oom;
            int64_t count = g.table.count();
            if (count > g.states.capacity()) {
                bool room = g.states.capacity() ? g.states.grow(2 * count) : g.states.open(plan, 2 * count);
                if (!room) return outcome::oom;
            }
            g.states.clear(before, count);
            g.states.update(group, b.items, b.row_numbers, b.rows.n);
            return outcome::ok;
        });
        if (o != outcome::ok) return o;
        code_table all;
        int64_t most = 0;
        for (uint32_t w = 0; w < workers; ++w) most += own[w].table.count();
        if (!out->states.open(plan, most)) return outcome::oom;
        out->states.clear(0, most);
        buffer<uint32_t> into(most);
        if (!into) return outcome::oom;
        for (uint32_t w = 0; w < workers; ++w) {
            int64_t n = own[w].table.count();
            if (!n) continue;
            if (!all.numbers(own[w].table.codes(), n, into.get())) return outcome::oom;
            out->states.merge(own[w].states, into.get(), n);
        }
        out->count = all.count();
        out->state = std::move(into);
        out->code = buffer<uint64_t>(out->count);
        if (!out->code) return outcome::oom;
        for (int64_t g = 0; g < out->count; ++g) {
            out->state[g] = uint32_t(g);
            out->code[g] = all.codes()[g];
        }
        return outcome::ok;
    }

    // All rows, dealt out to parts: part p lies in start[p] ... start[p + 1] - 1 of every array.
    template <class Code>
    struct dealt {
        int64_t parts = 0;
        buffer<int64_t> start;
        buffer<Code> code;
        buffer<char> items[aggregate_limit];
        buffer<int64_t> row_numbers;

        const int64_t* numbers_at(int64_t i) const { return row_numbers ? &row_numbers[i] : nullptr; }
        void at(int64_t i, const fold_plan& plan, const void** inputs) const {
            for (int k = 0; k < plan.input_count; ++k) inputs[k] = items[k].get() + i * tal_width(plan.inputs[k]);
        }
    };

    // Leaves `parts` at 0 when one of them would have more than `most` rows.
    template <class Code, class Part>
    outcome deal(dealt<Code>* out, int64_t parts, Part&& part_of, int64_t most = INT64_MAX) {
        int64_t extent = rows.extent(), n = rows.count();
        // Each task counts its rows by part, and then knows where to put them.
        int64_t chunk =
            std::max<int64_t>(extent / (8 * tal_pool_threads()) / tal_task_items * tal_task_items, 8 * tal_task_items);
        int64_t chunks = (extent + chunk - 1) / chunk;
        buffer<int64_t> place = buffer<int64_t>::zeroed(chunks * parts);
        out->start = buffer<int64_t>(parts + 1);
        if (!place || !out->start) return outcome::oom;
        std::atomic<outcome> result = outcome::ok;
        bool ran = parallel_each(chunks, [&](uint32_t, int64_t c) {
            int64_t scratch[block_rows], *count = &place[c * parts];
            Code code[block_rows];
            for (int64_t at = c * chunk, end = std::min(extent, at + chunk); at < end; at += block_rows) {
                row_block b = rows.block(at, end, scratch);
                if (!keys.codes(b, code)) return result.store(outcome::outside, std::memory_order_relaxed);
                for (int64_t i = 0; i < b.n; ++i) ++count[part_of(code[i])];
            }
        });
        if (!ran) return outcome::cancel;
        if (result != outcome::ok) return result;
        int64_t sum = 0;
        for (int64_t p = 0; p < parts; ++p) {
            out->start[p] = sum;
            for (int64_t c = 0; c < chunks; ++c) sum += std::exchange(place[c * parts + p], sum);
            if (sum - out->start[p] > most) return outcome::ok;
        }
        out->start[parts] = sum;
        out->parts = parts;
        out->code = buffer<Code>(n);
        if (!out->code) return outcome::oom;
        for (int k = 0; k < plan.input_count; ++k) {
            out->items[k] = buffer<char>(n * tal_width(plan.inputs[k]));
            if (!out->items[k]) return outcome::oom;
        }
        if (plan.row_numbers) {
            out->row_numbers = buffer<int64_t>(n);
            if (!out->row_numbers) return outcome::oom;
        }
        ran = parallel_each(chunks, [&](uint32_t worker, int64_t c) {
            int64_t* next = &place[c * parts];
            input_block b;
            Code code[block_rows];
            uint32_t to[block_rows];
            for (int64_t at = c * chunk, end = std::min(extent, at + chunk); at < end; at += block_rows) {
                if (!read(worker, b, at, end)) return result.store(outcome::oom, std::memory_order_relaxed);
                int64_t m = b.rows.n;
                keys.codes(b.rows, code);
                for (int64_t i = 0; i < m; ++i) to[i] = uint32_t(next[part_of(code[i])]++);
                for (int64_t i = 0; i < m; ++i) out->code[to[i]] = code[i];
                for (int k = 0; k < plan.input_count; ++k) {
                    with_width(tal_width(plan.inputs[k]), [&]<class Item>(type_tag<Item>) {
                        auto* from = static_cast<const Item*>(b.items[k]);
                        auto* items = reinterpret_cast<Item*>(out->items[k].get());
                        for (int64_t i = 0; i < m; ++i) items[to[i]] = from[i];
                    });
                }
                for (int64_t i = 0; i < m && plan.row_numbers; ++i) out->row_numbers[to[i]] = b.row_numbers[i];
            }
        });
        return ran ? result.load() : outcome::cancel;
    }

    // Runs f(part) for each; it answers whether there was memory.
    template <class F>
    static outcome each_part(int64_t parts, F&& f) {
        std::atomic<bool> oom = false;
        bool ran = parallel_each(parts, [&](uint32_t, int64_t p) {
            if (!f(p)) oom = true;
        });
        return !ran ? outcome::cancel : oom ? outcome::oom : outcome::ok;
    }

    outcome by_code_in_parts(found_groups* out) {
        uint64_t range = keys.range();
        int shift = std::bit_width(uint64_t(cache_bytes / plan.state_bytes)) - 1;
        while ((range >> shift) >= 2048) ++shift;
        dealt<uint32_t> rows_by_part;
        int64_t parts = int64_t((range - 1) >> shift) + 1;
        outcome o = deal(&rows_by_part, parts, [shift](uint32_t code) { return code >> shift; });
        if (o != outcome::ok) return o;
        if (!out->states.open(plan, int64_t(range))) return outcome::oom;
        o = each_part(parts, [&](int64_t p) {
            out->states.clear(p << shift, std::min(int64_t(range), (p + 1) << shift));
            for (int64_t at = rows_by_part.start[p], end = rows_by_part.start[p + 1]; at < end; at += block_rows) {
                const void* items[aggregate_limit];
                rows_by_part.at(at, plan, items);
                out->states.update(&rows_by_part.code[at], items, rows_by_part.numbers_at(at),
                                   std::min(block_rows, end - at));
            }
            return true;
        });
        return o == outcome::ok ? occupied(out, int64_t(range)) : o;
    }

    // Deals codes out by their size, so that the parts come out in order. The borders are taken from a look
    // at some rows; where one part becomes far larger than the others, their hashes deal them better.
    struct by_size {
        int shift;
        buffer<uint16_t> part; // by the code's highest bits
        uint32_t operator()(uint64_t code) const { return part[int64_t(code >> shift)]; }
    };
    static constexpr int border_bits = 14;

    bool choose_borders(by_size* out, int64_t parts) const {
        out->shift = std::max(0, int(std::bit_width(keys.range() - 1)) - border_bits);
        int64_t steps = int64_t((keys.range() - 1) >> out->shift) + 1;
        out->part = buffer<uint16_t>(steps);
        auto seen = buffer<uint32_t>::zeroed(steps);
        if (!out->part || !seen) return false;
        int64_t sum = 0, sampled = each_sample(64, [&](const uint64_t*code, int64_t n) {
                             for (int64_t i = 0; i < n; ++i) ++seen[int64_t(code[i] >> out->shift)];
                         });
        for (int64_t k = 0; k < steps; sum += seen[k++])
            out->part[k] = uint16_t(std::min(parts - 1, sum * parts / std::max<int64_t>(sampled, 1)));
        return true;
    }

    // Calls f(codes, n) for blocks from all over the rows; answers how many rows that were.
    template <class F>
    int64_t each_sample(int64_t looks, F&& f) const {
        int64_t n = rows.extent(), sum = 0;
        for (int64_t k = 0; k < looks; ++k) {
            int64_t scratch[block_rows], at = n / looks * k / 64 * 64;
            uint64_t code[block_rows];
            row_block b = rows.block(at, std::min(n, at + block_rows / 2), scratch);
            if (keys.codes(b, code)) f(code, b.n), sum += b.n;
        }
        return sum;
    }

    outcome by_table_in_parts(found_groups* out) {
        int64_t n = rows.count();
        int bits = std::clamp(int(std::bit_width(uint64_t(n >> 15))), 4, 11);
        int64_t parts = int64_t{1} << bits;
        dealt<uint64_t> rows_by_part;
        by_size size;
        if (!choose_borders(&size, parts)) return outcome::oom;
        outcome o = deal(&rows_by_part, parts, size, 8 * (n / parts) + tal_task_items);
        if (o == outcome::ok && !rows_by_part.parts) {
            o = deal(&rows_by_part, parts, [shift = 64 - bits](uint64_t code) { return code_hash(code) >> shift; });
        }
        if (o != outcome::ok) return o;
        // A part has at most as many groups as rows: their states begin where the rows do.
        buffer<int64_t> place(parts + 1);
        buffer<uint32_t> order(n);
        if (!place || !order || !out->states.open(plan, n)) return outcome::oom;
        o = each_part(parts, [&](int64_t p) {
            code_table table;
            int64_t start = rows_by_part.start[p];
            if (!table.reserve(rows_by_part.start[p + 1] - start)) return false;
            for (int64_t at = start, end = rows_by_part.start[p + 1]; at < end; at += block_rows) {
                const void* items[aggregate_limit];
                uint32_t group[block_rows];
                int64_t m = std::min(block_rows, end - at), before = table.count();
                if (!table.numbers(&rows_by_part.code[at], m, group)) return false;
                for (int64_t i = 0; i < m; ++i) group[i] += uint32_t(start);
                out->states.clear(start + before, start + table.count());
                rows_by_part.at(at, plan, items);
                out->states.update(group, items, rows_by_part.numbers_at(at), m);
            }
            place[p] = table.count();
            if (keys.ordered()) return sort_part(table, &rows_by_part.code[start], &order[start], uint32_t(start));
            if (table.count()) memcpy(&rows_by_part.code[start], table.codes(), table.count() * sizeof(uint64_t));
            for (int64_t k = 0; k < table.count(); ++k) order[start + k] = uint32_t(start + k);
            return true;
        });
        if (o != outcome::ok) return o;
        for (int64_t p = 0; p < parts; ++p) out->count += std::exchange(place[p], out->count);
        place[parts] = out->count;
        out->state = buffer<uint32_t>(out->count);
        out->code = buffer<uint64_t>(out->count);
        if (!out->state || !out->code) return outcome::oom;
        return each_part(parts, [&](int64_t p) {
            int64_t start = rows_by_part.start[p], k = place[p], count = place[p + 1] - k;
            memcpy(&out->state[k], &order[start], count * sizeof(uint32_t));
            memcpy(&out->code[k], &rows_by_part.code[start], count * sizeof(uint64_t));
            return true;
        });
    }

    // The codes of a table in ascending order, and the states that belong to them.
    static bool sort_part(const code_table& table, uint64_t* code, uint32_t* state, uint32_t first_state) {
        int64_t n = table.count();
        if (!n) return true;
        // The groups' numbers stand in for the lowest bits where a word has no room for both.
        auto [low, high] = std::minmax_element(table.codes(), table.codes() + n);
        uint64_t base = *low;
        int number_bits = std::bit_width(uint64_t(n - 1)), code_bits = std::bit_width(*high - base);
        int dropped = std::max(0, number_bits + code_bits - 64);
        buffer<uint64_t> word(n), other(n);
        if (!word || !other) return false;
        for (int64_t k = 0; k < n; ++k) word[k] = (table.codes()[k] - base) >> dropped << number_bits | uint64_t(k);
        radix_sort_here(word.get(), other.get(), n, number_bits, number_bits + code_bits - dropped);
        for (int64_t k = 0; k < n; ++k) {
            uint32_t number = uint32_t(word[k] & ((uint64_t{1} << number_bits) - 1));
            uint64_t mine = table.codes()[number];
            int64_t at = k;
            for (; dropped && at > 0 && code[at - 1] > mine; --at) code[at] = code[at - 1], state[at] = state[at - 1];
            code[at] = mine;
            state[at] = first_state + number;
        }
        return true;
    }

    const key_codes& keys;
    const fold_plan& plan;
    const row_set& rows;
    const expression* program;
    std::vector<int> wanted; // steps of it
    std::vector<expression_run> runs;
};

// Puts the groups into the order of their keys.
tal_err_t sort_groups(found_groups& groups, const key_codes& keys, int key_count) {
    int64_t n = groups.count;
    std::vector<ref> columns;
    if (keys.ordered()) {
        columns.push_back(tal_vec_of_len(TAL_I64, n));
        if (columns[0].failed()) return TAL_ERR_OOM;
        auto* words = tal_data<uint64_t>(columns[0]);
        for (int64_t g = 0; g < n; ++g) words[g] = groups.code[g] ^ (uint64_t{1} << 63);
    } else {
        for (int k = 0; k < key_count; ++k) {
            columns.push_back(keys.decode(k, groups.code.get(), n));
            if (columns[k].failed()) return tal_err_from_obj(columns[k]);
        }
    }
    tal_t* by[key_limit];
    uint8_t none[key_limit] = {}, first[key_limit];
    for (size_t k = 0; k < columns.size(); ++k) by[k] = columns[k], first[k] = 1;
    ref order = tal_sort_indices(by, none, first, int(columns.size()), n);
    if (order.failed()) return tal_err_from_obj(order);
    buffer<uint32_t> state(n);
    buffer<uint64_t> code(n);
    if (!state || !code) return TAL_ERR_OOM;
    const int64_t* from = tal_data<int64_t>(order);
    bool ran = parallel_range(n, [&](uint32_t, int64_t start, int64_t end) {
        for (int64_t g = start; g < end; ++g) state[g] = groups.state[from[g]], code[g] = groups.code[from[g]];
    });
    if (!ran) return TAL_ERR_CANCEL;
    groups.state = std::move(state);
    groups.code = std::move(code);
    return TAL_OK;
}

} // namespace

tal_err_t find_groups(key_codes& keys, int key_count, const fold_plan& plan, const row_set& rows,
                      const expression* computed, found_groups* out) {
    grouping way(keys, plan, rows, computed);
    outcome o = way.run(out);
    if (o == outcome::outside) {
        if (tal_err_t status = keys.measure()) return status;
        *out = {};
        o = way.run(out);
    }
    if (o == outcome::oom) return TAL_ERR_OOM;
    if (o != outcome::ok) return o == outcome::cancel ? TAL_ERR_CANCEL : TAL_ERR_TYPE;
    if (key_count < 0) return TAL_OK;
    const uint64_t* code = out->code.get();
    return keys.ordered() && std::is_sorted(code, code + out->count) ? TAL_OK : sort_groups(*out, keys, key_count);
}
