// By itself DuckDB would keep pages of files, and rows that nobody has read yet, up to four fifths of the machine's memory,
// whatever others have taken of it.
#include "qlang/io/duckdb/memory.h"

#include <algorithm>

#include "mem/heap.h"
#include "mem/limits.h"
#include "qlang/io/net/connections.h"
#include "qlang/text/sql_text.h"

namespace {

constexpr uint64_t megabyte = 1 << 20;

struct {
    duck settings = nullptr;
    uint64_t limit = 0; // in bytes, which we set; 0 for DuckDB's own
    int64_t looked = 0;
    uint64_t heap = 0; // how large ours was then
} state;

enum class scope { connection, everywhere };
bool set(duck settings, scope where, std::string_view name, std::string_view text) {
    const duck_text option = name, value = text;
    return duck_ask(duckdb.config_set_option_text, settings, &option, &value, int(where));
}
bool set(duck settings, scope where, std::string_view name, uint64_t bytes) {
    return set(settings, where, name, std::to_string(bytes / megabyte) + "MiB");
}

} // namespace

failure qd_memory_can_start() {
    constexpr uint64_t needed = 512 * megabyte; // for its threads, and some work
    const uint64_t free = tal_free_addresses();
    if (free >= needed) return {};
    return q_duckdb_fail("open: DuckDB needs " + std::to_string(needed / megabyte) +
                         " MB of addresses, `ulimit -v` leaves " + std::to_string(free / megabyte));
}

void qd_memory_open(duck settings) {
    state = {};
    state.settings = settings;
    // Else what its threads have freed stays with them until they work again.
    if (settings) set(settings, scope::everywhere, "allocator_background_threads", "true");
}

void qd_memory_heed(std::string_view sql) {
    if (!state.settings) return;
    const std::string text = sql_lower(sql);
    if (text.find("memory_limit") != text.npos || text.find("max_memory") != text.npos) qd_memory_open(nullptr);
}

void qd_memory_work_ahead(duck connection) {
    duck settings = nullptr;
    if (duck_ask(duckdb.connection_get_config, connection, &settings))
        set(settings, scope::connection, "streaming_buffer_size", std::min(tal_physical_memory() / 16, 256 * megabyte));
}

void qd_memory_share(uint64_t soon) {
    constexpr int64_t valid = 100'000'000; // nanoseconds
    if (!state.settings) return;
    const uint64_t heap = tal_heap_pool_bytes();
    const int64_t now = q_ipc_now();
    const uint64_t change = std::max(heap, state.heap) - std::min(heap, state.heap);
    if (!soon && now - state.looked < valid && change < 16 * megabyte) return; // looking takes as long as a short query
    state.looked = now;
    state.heap = heap;

    const uint64_t ours = heap + uint64_t(tal_expanded_memory), written = tal_written_memory();
    const uint64_t free = std::min(tal_available_memory(), tal_free_addresses()),
                   has = written - std::min(written, ours);
    constexpr uint64_t uncounted = 64 * megabyte; // that it takes beside what it counts itself
    const uint64_t share = has + (free - std::min(free, soon)) / 4 * 3;
    const uint64_t standard = tal_physical_memory() / 5 * 4, before = state.limit ? state.limit : standard;
    const uint64_t limit = std::clamp(share - std::min(share, uncounted), 32 * megabyte, standard);
    if (limit > before / 16 * 15 && limit < before / 4 * 5) return;
    if (set(state.settings, scope::everywhere, "memory_limit", limit)) state.limit = limit;
}
