// Results of DuckDB as q tables: what is flat goes straight into the column, lists and records are gathered as columns of
// their items and put together at the end.
#pragma once

#include "ops/rows/texts.h"
#include "qlang/io/duckdb/sql_types.h"

// A column, and those beside it that it needs; absent where there was nothing to say.
struct qd_column {
    ref values;
    ref companions[qd_companions];
};

ref qd_silent_until(ref companion, int64_t n); // with items up to row n, which have nothing to say
failure duck_cell_text(duck vector, int64_t row, std::string* text); // as DuckDB shows it

class qd_reader {
public:
    explicit qd_reader(const qd_map& map, int level = 0); // `level`: of its lists, this many are taken off already
    failure read(duck vector, int64_t n);                 // appends the first n rows
    failure finish(qd_column* out);

    // Many threads read a flat column at once, each a part of its rows:
    //
    //   whole.make_room(2 * n);
    //   qd_reader low = whole.part(0), high = whole.part(n);
    //   low.read(...); high.read(...);               // anywhere, n rows each
    //   whole.add(low); whole.add(high);
    bool has_parts() const {
        return !is_list() && !map.is_record() && map.leaf->q_type != TAL_LIST && map.leaf->q_type != TAL_NULL;
    }
    failure make_room(int64_t n); // for n rows in all
    int64_t item_bytes() const { return tal_type_sizes[map.leaf->q_type]; }
    qd_reader part(int64_t first) const;
    failure add(qd_reader& next);

    // How values are read. A row of the table of types names one of these.
    template <class Q, class From = typename Q::item>
    failure plain(duck vector, const duck_view& view, int64_t n);
    template <int64_t Unit>
    failure timestamps(duck vector, const duck_view& view, int64_t n);
    template <class Q, int64_t Micros>
    failure durations(duck vector, const duck_view& view, int64_t n);
    template <bool Signed>
    failure wide(duck vector, const duck_view& view, int64_t n);
    failure dates(duck vector, const duck_view& view, int64_t n);
    failure times(duck vector, const duck_view& view, int64_t n);
    failure times_with_zone(duck vector, const duck_view& view, int64_t n);
    failure times_in_ns(duck vector, const duck_view& view, int64_t n);
    failure months(duck vector, const duck_view& view, int64_t n);
    failure datetimes(duck vector, const duck_view& view, int64_t n);
    failure intervals(duck vector, const duck_view& view, int64_t n);
    failure unsigned_longs(duck vector, const duck_view& view, int64_t n);
    failure decimals(duck vector, const duck_view& view, int64_t n);
    failure decimal_floats(duck vector, const duck_view& view, int64_t n);
    failure big_numbers(duck vector, const duck_view& view, int64_t n);
    failure guids(duck vector, const duck_view& view, int64_t n);
    failure texts(duck vector, const duck_view& view, int64_t n);
    failure chars(duck vector, const duck_view& view, int64_t n);
    failure blobs(duck vector, const duck_view& view, int64_t n);
    failure words(duck vector, const duck_view& view, int64_t n);
    failure nulls(duck vector, const duck_view& view, int64_t n);

private:
    struct range {
        int64_t start, count; // in `parts`; a count below 0: NULL
    };

    bool is_list() const { return level < map.depth; }
    template <class T>
    T* more(int64_t n);
    template <class Q, class From, class F, class Odd, class Explain>
    failure numbers(const duck_view& view, int64_t n, F value, Odd is_odd, Explain explain);
    template <class Q, class From, class F>
    failure instants(const duck_view& view, int64_t n, F value);
    template <class Item>
    void say(int companion, int64_t row, Item x);
    void say_text(int64_t row, std::string_view text);
    tal_str_t keep(std::string_view text);
    failure join_pools();
    void say_null(int64_t row) { say<uint8_t>(QD_ISNULL, row, 1); }

    failure read_list(duck vector, const duck_view& view, int64_t n);
    failure read_record(duck vector, const duck_view& view, int64_t n);
    failure shown(duck vector, const duck_view& view, int64_t n);
    failure finish_list(qd_column* out);
    failure finish_record(qd_column* out);
    void forget_absent_members(std::vector<qd_column>* members) const;

    const qd_map& map;
    int level;
    int64_t rows = 0;
    ref values; // of what is flat
    bool has_nulls = false;
    const qd_reader* all = nullptr; // of a part: its values go there, from row `start` on
    int64_t start = 0;
    ref long_bytes; // of texts in these rows
    struct pool {
        int64_t first, end; // rows
        ref bytes;
    };
    std::vector<pool> pools; // and of those in parts
    ref companions[qd_companions];
    std::vector<qd_reader> parts; // a list's items, a record's fields
    std::vector<range> ranges;    // lists and MAPs: each row's items
    std::vector<int16_t> tags;    // records: -1 for NULL, a UNION's member
    failure problem;
};
