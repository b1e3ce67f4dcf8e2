// Columns by their names, each made when it is first asked for: the rows in force of a table's columns, or the same
// laid out by groups.
#pragma once

#include <optional>
#include <utility>
#include <vector>

#include "mem/error.h"

class named_columns {
public:
    std::optional<ref> find(int64_t name) const {
        for (const auto& [known, column] : columns) {
            if (known == name) return column.share();
        }
        return std::nullopt;
    }
    ref keep(int64_t name, ref column) {         // and hands it on; an error is not kept
        if (columns.empty()) columns.reserve(8); // few read more
        if (column && !column.failed()) columns.emplace_back(name, column.share());
        return column;
    }
    template <class F>
    ref get(int64_t name, F&& make) {
        std::optional<ref> known = find(name);
        return known ? std::move(*known) : keep(name, make());
    }
    void drop(int64_t name) {
        std::erase_if(columns, [=](const auto& known) { return known.first == name; });
    }
    void clear() { columns.clear(); }

private:
    std::vector<std::pair<int64_t, ref>> columns;
};
