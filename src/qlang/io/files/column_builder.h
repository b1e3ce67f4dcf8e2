// Tables from outside, made piece by piece: threads fill pieces side by side, each with a part of every column, and
// then the pieces go behind each other into the table. No value is made for an item of a typed column.
//
//   table_builder table(names, letters);
//   std::vector<table_piece> pieces = table.pieces(tasks);
//   parallel_each(tasks, [&](uint32_t, int64_t t) { ... pieces[t].columns[0].add<type_row<TAL_I64>>(7); ++pieces[t].rows; });
//   if (failure problem = table.append(pieces)) return problem;
//   ref result = table.take();
#pragma once

#include <span>
#include <string>
#include <vector>

#include "ops/rows/texts.h"
#include "qlang/io/files/text_buffer.h"
#include "qlang/values/type_letters.h"

// Each on cache lines of its own, so that threads that write side by side do not wait for each other.
class alignas(64) column_piece {
public:
    column_piece() {} // `ends` stays as it is: where there are very many columns, clearing it takes the longest

    // Room for n items more. They count once `grew` says so.
    template <class Item>
    Item* room(int64_t n) {
        return reinterpret_cast<Item*>(items.room(size_t(n) * sizeof(Item)));
    }
    void grew(int64_t n, uint32_t width) { items.wrote(items.room(0) + n * width); }
    template <class T>
    void add(typename T::item x) {
        *room<typename T::item>(1) = x;
        grew(1, sizeof x);
    }
    void drop_last(uint32_t width) { items.wrote(items.room(0) - width); }
    // Symbols lie as 4-byte ids. They are found together, which is several times as fast as one by one; until then
    // their texts wait here.
    void add_symbol(std::string_view text) {
        if (waiting == together) intern_waiting();
        texts_waiting.put(text);
        ends[waiting++] = uint32_t(texts_waiting.size());
    }
    void drop_last_symbol();
    static constexpr size_t most_symbols = 256;
    void add_symbols(const std::string_view* texts, size_t n); // so many at most; none may be waiting
    void add_text(std::string_view text) {
        if (values.empty()) texts.add(text);
        else values.push_back(tal_charv(text));
    }
    void add_value(ref value); // anything, also among texts

private:
    friend class table_builder;
    void intern_waiting();
    failure loosen(); // texts are values from now on

    text_buffer items;
    static constexpr size_t together = 64;
    text_buffer texts_waiting;
    uint32_t ends[together];
    size_t waiting = 0;
    text_builder texts;
    std::vector<ref> values;
};

struct alignas(64) table_piece {
    std::vector<column_piece> columns;
    int64_t rows = 0;
};

// Its columns are told by the letters of their types, '*' for texts, '?' for values of any kind.
class table_builder {
public:
    table_builder() = default;
    table_builder(std::vector<int64_t> names, std::string letters)
        : names(std::move(names)), letters(std::move(letters)) {}

    // Interrupted, those of a very wide table lack columns: ask before you fill them.
    std::vector<table_piece> pieces(int64_t n) const;
    // With so many rows, `share` of all that there is to read has been read: columns are made as long as they will be, and
    // do not move.
    void expect(int64_t rows, double share) {
        if (!expected && share < 1) expected = int64_t(1.02 * double(rows) / share) + 1000;
    }
    failure append(std::span<table_piece> pieces, double share = 1); // they are empty then
    int64_t rows() const { return count; }
    ref take(); // the table; the builder is empty then
    failure take_columns(std::vector<ref>* out);

private:
    std::vector<int64_t> names;
    std::string letters;
    struct column {
        failure append(size_t k, std::span<table_piece> pieces, int64_t expected); // column k of the pieces
        ref join();
        ref items;                       // of a type, or texts
        std::vector<column_piece> mixed; // from the first other value on: all that follows, put together at the end
    };

    std::vector<column> columns; // none before the first rows
    int64_t count = 0, expected = 0;
};
