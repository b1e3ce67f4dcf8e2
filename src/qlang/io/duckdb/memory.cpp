// By itself DuckDB would keep pages of files, and rows that nobody has read yet, up to four fifths of the machine's memory,
// whatever others have taken of it.
#include "qlang/io/duckdb/memory.h"

#include <algorithm>

#include "mem/heap.h"
#include "mem/limits.h"
#include "qlang/io/net/connections.h"

namespace {

constexpr std::string_view limit_name = "memory_limit";
constexpr uint64_t megabyte = 1 << 20;

struct {
    duck settings = nullptr;
    std::string standard, last; // limits as DuckDB shows them: its own, and the one that we set
    uint64_t limit = 0;         // in bytes; 0 for its own
    int64_t looked = 0;
    uint64_t heap = 0; // how large ours was then
} state;

std::string limit_now() {
    const duck_text name = limit_name;
    duck_value value;
    std::string text;
    int scope = 0;
    if (!duck_ask(duckdb.config_get_option_value, state.settings, &name, value.out(), &scope)) return {};
    const failure ignored = duck_value_text(value, &text);
    return text;
}

enum class scope { connection, everywhere };
bool set(duck settings, scope where, std::string_view name, uint64_t bytes) {
    const std::string text = std::to_string(bytes / megabyte) + "MiB";
    const duck_text option = name, value = std::string_view(text);
    return duck_ask(duckdb.config_set_option_text, settings, &option, &value, int(where));
}

} // namespace

void qd_memory_open(duck settings) {
    state = {};
    state.settings = settings;
    if (settings) state.standard = limit_now();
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
    const uint64_t free = tal_available_memory(), has = written - std::min(written, ours);
    const uint64_t limit = std::max(has + (free - std::min(free, soon)) / 4 * 3, 32 * megabyte);
    const uint64_t standard = tal_physical_memory() / 5 * 4;
    const uint64_t before = state.limit ? state.limit : standard;
    if (limit > before / 8 * 7 && limit < before / 4 * 5) return;
    if (limit >= standard && !state.limit) return;
    const std::string shown = limit_now();
    if (shown != state.standard && shown != state.last) return; // the user has chosen
    if (!set(state.settings, scope::everywhere, limit_name, std::min(limit, standard))) return;
    state.limit = std::min(limit, standard);
    state.last = limit_now();
}
