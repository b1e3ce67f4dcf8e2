/*
 * Finds the stored vectors nearest to a query by walking a graph of links in layers, or by
 * measuring rows one by one where that costs less. Building enters the distinct vectors in
 * batches: the nodes of a batch search the graph as it stands, and only then are the links back to
 * them written. A search descends from the entry to layer 0, looks around there, and measures what
 * it found again in double precision. Rows with equal vectors share one node and are chained
 * through `same`. A finished index is not changed any more and is shared through handles, integer
 * atoms that hold a counted pointer.
 */
#include "ops/index/vector_index.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <mutex>
#include <random>
#include <unordered_map>

#include "mem/heap.h"
#include "vec/atom.h"

// ---- the nearest few ---------------------------------------------------------------------------------------

void nearest_rows::offer(neighbour x) {
    // A NaN compares false with everything and would spoil the order of the heap.
    if (std::isnan(x.distance)) return;
    if (heap.size() == most) {
        // The front is the farthest one kept, so a newcomer has to beat it. With `most` 0 the heap
        // is empty and has no front to read.
        if (most == 0 || !(x < heap.front())) return;
        std::pop_heap(heap.begin(), heap.end());
        heap.back() = x;
    } else {
        heap.push_back(x);
    }
    std::push_heap(heap.begin(), heap.end());
}

void nearest_rows::take(nearest_rows&& others) {
    for (const neighbour& x : others.heap) offer(x);
}

std::vector<neighbour> nearest_rows::sorted() && {
    std::sort_heap(heap.begin(), heap.end());
    return std::move(heap);
}

// ---- distances ---------------------------------------------------------------------------------------------

namespace {

constexpr int highest_layer = 15;

// Products of the items of two vectors, or squares of their differences, in 32 sums side by side.
enum class along : bool { products, squares };
template <along What>
[[gnu::always_inline]] inline float sum_along(const float* a, const float* b, int n) {
    using lanes = float __attribute__((vector_size(32)));
    // Four sums that do not wait for each other. With n = 45, one round takes 32 items, one step
    // takes 8, and the last 5 are added singly.
    lanes sum[4] = {};
    int i = 0;
    const auto add = [&](lanes * to) __attribute__((always_inline)) {
        lanes x, y;
        // Copied, since the items need not be aligned to 32 bytes.
        std::memcpy(&x, a + i, sizeof x);
        std::memcpy(&y, b + i, sizeof y);
        if constexpr (What == along::squares) x -= y, y = x;
        *to += x * y;
        i += 8;
    };
    while (i + 32 <= n) add(&sum[0]), add(&sum[1]), add(&sum[2]), add(&sum[3]);
    while (i + 8 <= n) add(&sum[0]);
    const lanes all = (sum[0] + sum[1]) + (sum[2] + sum[3]);
    float total = ((all[0] + all[1]) + (all[2] + all[3])) + ((all[4] + all[5]) + (all[6] + all[7]));
    for (; i < n; ++i) total += What == along::squares ? (a[i] - b[i]) * (a[i] - b[i]) : a[i] * b[i];
    return total;
}

// The same sums, twice as fast where the processor can.
#ifdef __x86_64__
template <along What>
__attribute__((target("avx2"))) float wide_sum_along(const float* a, const float* b, int n) {
    // Inlined here, the loop is compiled for this function's target. It must not run on a
    // processor without AVX2, so callers ask `is_wide` first.
    return sum_along<What>(a, b, n);
}
const bool is_wide = __builtin_cpu_supports("avx2");
#else
template <along What>
float wide_sum_along(const float* a, const float* b, int n) {
    return sum_along<What>(a, b, n);
}
constexpr bool is_wide = false;
#endif

float product(const float* a, const float* b, int n) {
    return is_wide ? wide_sum_along<along::products>(a, b, n) : sum_along<along::products>(a, b, n);
}
float squares(const float* a, const float* b, int n) {
    return is_wide ? wide_sum_along<along::squares>(a, b, n) : sum_along<along::squares>(a, b, n);
}
float scale_of(const float* x, int n) {
    const float length = std::sqrt(product(x, x, n));
    // A zero vector gets the scale 0, so that its distance by cosine comes out as 1 and nothing is
    // divided by 0.
    return length > 0 ? 1 / length : 0;
}

// Which nodes a search has met. A thread keeps its marks, so that none has to clear them.
class met_nodes {
public:
    // A node is met if its mark equals `now`, so raising `now` forgets all earlier marks at once.
    // The marks belong to the thread: a second object made on it while the first is in use would
    // make the first forget too.
    explicit met_nodes(int64_t n) {
        if (int64_t(marks.size()) < n) marks.resize(size_t(n));
        // After 2^32 rounds the number is 0 again, which is also the mark of new places; then the
        // marks are cleared and counting starts at 1.
        if (++now == 0) std::fill(marks.begin(), marks.end(), 0), now = 1;
    }
    bool enter(uint32_t id) { return std::exchange(marks[id], now) != now; }

private:
    static thread_local std::vector<uint32_t> marks;
    static thread_local uint32_t now;
};
thread_local std::vector<uint32_t> met_nodes::marks;
thread_local uint32_t met_nodes::now = 0;

} // namespace

float vector_index::distance(const target& to, node id) const {
    const float* x = vector(id);
    // The square is left without its root, which does not change the order. Such distances are for
    // the walk only; search gives out those of asked_vector.
    if (metric == vector_metric::l2) return squares(to.vector, x, dim);
    const float together = product(to.vector, x, dim);
    // For (3,4) and (4,3) the product is 24 and both scales are 0.2, which gives 1 - 0.96 = 0.04.
    return metric == vector_metric::ip ? -together : 1 - together * to.scale * scales[id];
}

// ---- walking -----------------------------------------------------------------------------------------------

template <class F>
void vector_index::each_link(node id, int layer, F&& f) const {
    // A list ends at its first no_node or when its room is used up, so whoever writes links must
    // leave no gaps.
    const node *at = links_of(id, layer), *end = at + room(layer);
    for (; at < end && *at != no_node; ++at) f(*at);
}

// Its vector will be read soon.
void vector_index::fetch(node id) const {
    const char *at = reinterpret_cast<const char*>(vector(id)), *end = at + size_t(dim) * sizeof(float);
    for (; at < end; at += 64) __builtin_prefetch(at);
}

// From neighbour to neighbour for as long as it comes nearer.
vector_index::near_node vector_index::descend(const target& to, near_node from, int layer) const {
    for (bool nearer = true; nearer;) {
        nearer = false;
        // The loop stays with the links of the node it began with, even when `from` changes on the
        // way; the next round goes on from the nearest of them. It ends at a node with no nearer
        // link, which need not be the nearest of the layer.
        each_link(from.id, layer, [&](node id) {
            const near_node next{distance(to, id), id};
            if (next < from) from = next, nearer = true;
        });
    }
    return from;
}

// The nearest nodes, nearest first; where `among` is given, of those whose bit is set. The others only lead on.
std::vector<vector_index::near_node> vector_index::look_around(const target& to, near_node from, int layer,
                                                               size_t breadth, const uint64_t* among) const {
    const auto counts = [&](node id) {
        while (among && id != no_node && !(among[id / 64] >> id % 64 & 1)) id = same[id];
        return id != no_node;
    };
    met_nodes met(count);
    met.enter(from.id);
    std::vector<near_node> ahead = {from}, found; // the nearest first; the farthest first
    if (counts(from.id)) found.push_back(from);
    std::vector<node> fresh;
    while (!ahead.empty()) {
        std::pop_heap(ahead.begin(), ahead.end(), std::greater<>());
        const near_node now = ahead.back();
        ahead.pop_back();
        // Once `found` is full and the nearest node ahead is farther than the worst found, the
        // walk is over. `breadth` must be at least 1, or this would read the front of an empty
        // heap.
        if (found.size() == breadth && now > found.front()) break;
        fresh.clear();
        // Links are gathered first and measured afterwards, which gives the fetched vectors time
        // to arrive.
        each_link(now.id, layer, [&](node id) {
            if (!met.enter(id)) return;
            fetch(id);
            fresh.push_back(id);
        });
        if (!ahead.empty()) __builtin_prefetch(links_of(ahead.front().id, layer)); // perhaps the next one
        for (const node id : fresh) {
            const near_node next{distance(to, id), id};
            if (found.size() == breadth && !(next < found.front())) continue;
            ahead.push_back(next);
            std::push_heap(ahead.begin(), ahead.end(), std::greater<>());
            // It is already in `ahead`, so the walk can pass through a node that does not count to
            // others that do.
            if (!counts(id)) continue;
            if (found.size() == breadth) {
                std::pop_heap(found.begin(), found.end());
                found.pop_back();
            }
            found.push_back(next);
            std::push_heap(found.begin(), found.end());
        }
    }
    std::sort_heap(found.begin(), found.end());
    return found;
}

std::vector<neighbour> vector_index::search(const float* query, int64_t k, int64_t breadth, const row_set& rows) const {
    const int64_t wanted = std::min({k, count, rows.count()});
    if (wanted < 1) return {};
    // `wanted` is at most `count`, as clamp requires of its limits.
    breadth = std::clamp(breadth, wanted, count);
    nearest_rows nearest(wanted);
    const asked_vector asked(query, dim, metric);

    // A walk meets some links of each node in sight, and as many more as there are rows that do not count. Where that
    // comes to more than the rows that do, they are looked at one by one.
    const double share = double(rows.count()) / double(std::max(count, rows.table_rows()));
    // With breadth 100, 16 links and a million rows, 100,000 that count give 1600 < 0.1 * 100,000
    // and a walk; 10,000 give 1600 against 0.01 * 10,000 = 100 and a look at each.
    if (entry != no_node && double(breadth) * double(links) < share * double(rows.count())) {
        buffer<uint64_t> among;
        // No bits are needed if every row counts, unless the table has fewer rows than the index:
        // then the nodes past its end must be kept out.
        if (!rows.is_all() || rows.table_rows() < count) {
            among = buffer<uint64_t>::zeroed(count / 64 + 1);
            if (!among) throw std::bad_alloc();
            int64_t scratch[block_rows];
            for (int64_t at = 0; at < rows.extent(); at += block_rows) {
                const row_block block = rows.block(at, rows.extent(), scratch);
                for (int64_t i = 0; i < block.n; ++i) {
                    const int64_t row = block.rows ? block.rows[i] : block.start + i;
                    if (row < count) among[row / 64] |= uint64_t{1} << row % 64;
                }
            }
        }
        const target to{query, scale_of(query, dim)};
        near_node from{distance(to, entry), entry};
        for (int layer = top; layer > 0; --layer) from = descend(to, from, layer);
        const std::vector<near_node> found = look_around(to, from, 0, size_t(breadth), among.get());
        for (const near_node& x : found) {
            // One measurement serves the whole chain, whose vectors are equal. More than `wanted`
            // rows of one chain could not be kept anyway.
            const double away = asked.distance(vector(x.id));
            int64_t offered = 0;
            for (node row = x.id; row != no_node && offered < wanted; row = same[row]) {
                if (!among || among[row / 64] >> row % 64 & 1) nearest.offer({away, row}), ++offered;
            }
        }
        if (nearest.size() == wanted) return std::move(nearest).sorted();
        nearest = nearest_rows(wanted); // some cannot be reached
    }
    // Each block collects its own nearest and takes the lock once, to merge them, not for each
    // row.
    std::mutex guard;
    rows.each_block([&](int64_t, const row_block& block) {
        nearest_rows mine(wanted);
        for (int64_t i = 0; i < block.n; ++i) {
            const int64_t row = block.rows ? block.rows[i] : block.start + i;
            if (row < count) mine.offer({asked.distance(vector(node(row))), row});
        }
        const std::lock_guard lock(guard);
        nearest.take(std::move(mine));
    });
    return std::move(nearest).sorted();
}

// ---- building ----------------------------------------------------------------------------------------------

// Of near nodes those that are nearer to the new one than to each other: links in all directions, also out of a cluster.
std::vector<vector_index::near_node> vector_index::choose(std::vector<near_node> sorted, size_t most) const {
    // `sorted` must come nearest first. For a new node at 0 and others at 1, 2 and -3, with
    // squared distances 1, 4 and 9, the one at 2 is dropped, being only 1 away from the first; -3
    // is 16 away from it and stays. The kept ones move to the front, over places already read.
    size_t kept = 0;
    for (const near_node& x : sorted) {
        if (kept == most) break;
        const target here = target_of(x.id);
        const bool leads_elsewhere =
            std::none_of(sorted.begin(), sorted.begin() + ptrdiff_t(kept),
                         [&](const near_node& y) { return distance(here, y.id) < x.distance; });
        if (leads_elsewhere) sorted[kept++] = x;
    }
    sorted.resize(kept);
    return sorted;
}

// The rows that are linked, in any order: those that come together do not meet, and rows often lie sorted by what they are
// about. A vector without a length is near to none; only a look at all rows finds it.
std::vector<vector_index::node> vector_index::choose_nodes() {
    std::vector<node> nodes;
    std::unordered_map<std::string_view, node> last;
    same.assign(size_t(count), no_node);
    for (node row = 0; row < count; ++row) {
        const float* x = vector(row);
        // Leaves out NaN and infinite items, and also large ones: an item of 1e20 has a square
        // beyond the range of a float.
        if (!std::isfinite(product(x, x, dim))) continue;
        const std::string_view items(reinterpret_cast<const char*>(x), size_t(dim) * sizeof(float));
        const auto [equal, is_new] = last.try_emplace(items, row);
        // The map holds the latest row of each vector. If rows 2, 5 and 9 are equal, 2 becomes the
        // node, same[2] is 5 and same[5] is 9. The bytes are compared, so 0.0 and -0.0 make
        // different nodes.
        if (is_new) nodes.push_back(row);
        else same[std::exchange(equal->second, row)] = row;
    }
    // The generator has its default seed, so the order is the same in each run.
    std::shuffle(nodes.begin(), nodes.end(), std::mt19937());
    return nodes;
}

// Finds a node's own links. Nobody meets it before others link to it, which `back` asks for.
void vector_index::insert(node id, int breadth, std::vector<link>* back) {
    const target to = target_of(id);
    near_node from{distance(to, entry), entry};
    int layer = top;
    // Above its own level the node needs just a good place to start from. If its level is above
    // `top`, nothing is skipped, and its lists on the layers above `top` stay empty.
    for (; layer > level[id]; --layer) from = descend(to, from, layer);
    for (; layer >= 0; --layer) {
        std::vector<near_node> near = look_around(to, from, layer, size_t(breadth), nullptr);
        // Never empty, as `from` itself is found when no rows are left out. It is taken before the
        // list is moved away.
        from = near.front();
        near = choose(std::move(near), size_t(links));
        node* mine = links_of(id, layer);
        for (const near_node& x : near) {
            *mine++ = x.id;
            back->push_back({layer, x.id, id, x.distance});
        }
    }
}

// New links of one node on one layer. When there are too many, the best of all stay.
void vector_index::link_back(const link* first, const link* end) {
    const auto [layer, id, to, away] = *first;
    node* mine = links_of(id, layer);
    // Links are packed at the front, so the first no_node tells how many there are.
    const int64_t most = room(layer), used = std::find(mine, mine + most, no_node) - mine;
    if (used + (end - first) <= most) {
        for (int64_t i = used; first < end; ++first) mine[i++] = first->to;
        return;
    }
    std::vector<near_node> all;
    const target here = target_of(id);
    // Distances are not stored with links, so those of the old ones are measured again; the new
    // ones bring theirs.
    for (int64_t i = 0; i < used; ++i) all.push_back({distance(here, mine[i]), mine[i]});
    for (; first < end; ++first) all.push_back({first->distance, first->to});
    std::sort(all.begin(), all.end());
    all = choose(std::move(all), size_t(most));
    // `choose` may keep fewer than there were, and old links left behind them would still be
    // followed.
    std::fill_n(mine, most, no_node);
    for (const near_node& x : all) *mine++ = x.id;
}

std::shared_ptr<const vector_index> vector_index::build(const float* vectors, int64_t n, int dim, vector_metric metric,
                                                        int links, int breadth) {
    // Node numbers must stay below no_node, which marks empty places.
    if (n < 1 || n >= no_node || dim < 1) return nullptr;
    auto made = std::make_shared<vector_index>();
    vector_index& index = *made;
    index.count = n, index.dim = dim, index.metric = metric;
    index.links = links < 1 ? 16 : links;
    if (breadth < 1) breadth = 200;
    index.vectors.assign(vectors, vectors + n * dim);
    for (int64_t i = 0; metric == vector_metric::cosine && i < n; ++i)
        index.scales.push_back(scale_of(index.vector(node(i)), dim));

    // Each layer holds one of `links` nodes of the one below.
    uint32_t state = 42;
    size_t places = 0;
    for (int64_t i = 0; i < n; ++i) {
        state ^= state << 13, state ^= state >> 17, state ^= state << 5;
        // With 16 links, a draw of 0.5 gives 0.25 and thus level 0, and 0.003 gives 2.1 and level
        // 2. With one link the divisor is 0, so the level is set to 0 without using this.
        const double drawn = -std::log(std::max(state / 4294967295.0, 1e-10)) / std::log(double(index.links));
        index.level.push_back(index.links > 1 ? uint8_t(std::min<double>(drawn, highest_layer)) : 0);
        index.upper_start.push_back(places);
        places += index.level.back() * size_t(index.links);
    }
    // Layer 0 has twice the room: with 16 links, 32 places for each node.
    index.ground.assign(size_t(n) * 2 * size_t(index.links), no_node);
    index.upper.assign(places, no_node);

    // Many nodes look for their links at once, and then the others link back, each on one thread. What is found does not
    // depend on the number of threads.
    const std::vector<node> nodes = index.choose_nodes();
    if (nodes.empty()) return made;
    index.entry = nodes[0], index.top = index.level[nodes[0]];
    const size_t all = nodes.size();
    for (size_t next = 1; next < all;) {
        size_t end = next;
        // Nodes of one batch do not find each other, so a batch stays small beside the graph: one
        // node up to 31 entered, 11 at 320, and never more than 1024.
        const size_t most = std::min({all, next + next / 32 + 1, next + 1024});
        while (end < most && index.level[nodes[end]] <= index.top) ++end;
        const bool rises = end == next; // a new top comes alone
        end += rises;
        // A list for each node, so that no two threads add to the same one.
        std::vector<std::vector<link>> found(end - next);
        if (!parallel_each(int64_t(end - next), [&](uint32_t, int64_t i) {
                index.insert(nodes[next + size_t(i)], breadth, &found[size_t(i)]);
            }))
            return nullptr;
        std::vector<link> back;
        for (const auto& some : found) back.insert(back.end(), some.begin(), some.end());
        // Brings together what belongs to one list of links. Being stable, it keeps the order of
        // the batch among equals, whichever thread was first.
        std::stable_sort(back.begin(), back.end(), [](const link& a, const link& b) {
            return a.from != b.from ? a.from < b.from : a.layer < b.layer;
        });
        std::vector<size_t> starts;
        for (size_t i = 0; i < back.size(); ++i) {
            if (i == 0 || back[i].from != back[i - 1].from || back[i].layer != back[i - 1].layer) starts.push_back(i);
        }
        // Closes the last group, as group i ends where group i + 1 starts.
        starts.push_back(back.size());
        if (!parallel_each(int64_t(starts.size()) - 1, [&](uint32_t, int64_t i) {
                index.link_back(&back[starts[size_t(i)]], back.data() + starts[size_t(i) + 1]);
            }))
            return nullptr;
        // Not before the batch is done, as its insertions read both.
        if (rises) index.entry = nodes[next], index.top = index.level[nodes[next]];
        next = end;
    }
    return made;
}

// ---- handles -----------------------------------------------------------------------------------------------

namespace {

using held_index = std::shared_ptr<const vector_index>;

held_index* held_by(const tal_t* handle) { return reinterpret_cast<held_index*>(handle->i64); }

void release_handle(tal_t* handle) {
    // Gives up this handle's share only; the index lives on while others hold it. The payload and
    // the flag are cleared, so vector_index_of finds nothing here afterwards.
    delete held_by(handle);
    handle->i64 = 0;
    handle->attrs &= uint8_t(~TAL_ATTR_HNSW);
}
bool copy_handle(tal_t* copy) { // which still has the payload of the other
    // The copy gets a counted pointer of its own to the same index. If there is no memory for it,
    // the payload becomes 0 and no longer points to what the other handle owns.
    copy->i64 = reinterpret_cast<int64_t>(new (std::nothrow) held_index(*held_by(copy)));
    return copy->i64 != 0;
}

} // namespace

ref vector_index_handle(std::shared_ptr<const vector_index> index) {
    if (!index) return tal_error("domain", "a vector index needs vectors");
    // Set before the flag is, as a flagged atom owns memory that these two have to release or
    // share.
    tal_free_set_hnsw_fn(release_handle, copy_handle);
    auto held = std::make_unique<held_index>(std::move(index));
    ref handle = tal_i64(reinterpret_cast<int64_t>(held.get()));
    if (handle.failed()) return handle;
    // Until here `held` would free the pointer if the atom could not be made; from here the atom
    // owns it.
    held.release();
    handle->attrs |= TAL_ATTR_HNSW;
    return handle;
}

std::shared_ptr<const vector_index> vector_index_of(const tal_t* handle) {
    const bool owns = handle->type == -TAL_I64 && (handle->attrs & TAL_ATTR_HNSW) && handle->i64;
    // The caller gets a share of its own, so the index outlives the handle if need be.
    return owns ? *held_by(handle) : nullptr;
}
