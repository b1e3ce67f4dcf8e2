// q columns as SQL reads them: FROM _q_batch(). DuckDB's threads take the rows out of q's memory when they need them, so a
// table is never there twice, and its rows keep their order.
#pragma once

#include <atomic>

#include "qlang/io/duckdb/databases.h"
#include "qlang/io/duckdb/records.h"

struct qd_source_column { // without values it numbers the rows
    std::string name;
    tal_t* values = nullptr;
    qd_map map;
    qd_masks masks;
    const qd_staged* record = nullptr;
};

failure qd_source_register(qd_slot& slot); // once for an instance

class qd_source {
public:
    qd_source(qd_slot& slot, std::vector<qd_source_column> columns, int64_t rows, int64_t first_number = 0);
    ~qd_source();
    qd_source(const qd_source&) = delete;

    // Runs SQL that reads the rows. When a value cannot be written it fails with the first such value's reason.
    ref run(const std::string& sql, const qd_take& take = {});
    ref run_to_own_files(const std::string& sql);

private:
    friend struct qd_source_scan;
    failure fill(duck chunk, int64_t start, int64_t n) const;
    failure first_refusal() const;
    ref run(const std::function<ref()>& statement);

    qd_slot& slot;
    const std::vector<qd_source_column> columns;
    const int64_t rows, first_number;
    std::vector<duck_type> types;
    failure untyped; // a column that has no type there
    std::atomic<bool> refused = false, cut = false;
    bool ends_early = false; // with Ctrl-C
    qd_source* const before; // another one may be read between two statements
};
