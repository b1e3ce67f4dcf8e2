// The keys of one side are entered into a hash table, which numbers them, and the other side looks its keys up there.
// Right rows are sorted by that number, and by time within it, unless they lie so already. Finding a time is a search
// by halves within the stretch of its key.
#include "ops/joins/runs.h"

#include <algorithm>
#include <atomic>

#include "ops/index/filter.h"
#include "ops/index/index.h"
#include "ops/index/sets.h"
#include "ops/items/cast.h"
#include "ops/keys/find_ordered.h"
#include "ops/keys/row_table.h"
#include "ops/rows/gather.h"
#include "runtime/pool.h"

tal_err_t number_keys(const join_keys& keys, bool from_left, row_groups* left, row_groups* right, ref* partners) {
    const int64_t n = keys.left_rows, m = keys.right_rows;
    left->count = right->count = 1;
    // Without keys all rows agree and share the number 0, hence the count of 1. With an empty
    // right side every left row gets no_key instead. `partners` stays untouched here, so a caller
    // must be ready to use the numbers.
    if (keys.count == 0 || n == 0 || m == 0) {
        left->group = tal_vec_of_len(TAL_I32, n);
        right->group = tal_vec_of_len(TAL_I32, m);
        if (left->group.failed() || right->group.failed()) return TAL_ERR_OOM;
        std::fill_n(left->numbers(), n, m ? 0 : no_key);
        std::fill_n(right->numbers(), m, 0);
        return TAL_OK;
    }
    key_rows have, want;
    row_table table;
    row_groups *numbered = from_left ? left : right, *other = from_left ? right : left;
    tal_err_t status = from_left ? key_rows::open_pair(have, keys.left, want, keys.right, keys.count, m)
                                 : key_rows::open_pair(have, keys.right, want, keys.left, keys.count, n);
    if (status) return status;
    key_rows::narrow(have, want);
    if (partners && !from_left) {
        ref rows = tal_vec_of_len(TAL_I64, n);
        if (rows.failed()) return TAL_ERR_OOM;
        // An empty optional means that this way was not taken, and the hash table follows.
        // Otherwise the partners are the whole answer, and neither side gets numbers.
        if (const std::optional<tal_err_t> found = find_ordered(have, want, tal_data<int64_t>(rows), true)) {
            *partners = std::move(rows);
            return *found;
        }
    }
    status = group_rows(have, &table, want.len(), numbered);
    if (status) return status;
    // Right rows that the left side lacks get the count itself as their number, so that too must
    // fit into a TAL_I32 vector.
    if (numbered->count >= INT32_MAX) return TAL_ERR_LIMIT;
    other->count = numbered->count;
    // As many numbers as right rows means that no two of them agree. The row that the table finds
    // is then the partner itself and goes straight into `partners`, negative where there is none;
    // the group of the left side stays unset.
    const bool one_each = partners && !from_left && numbered->count == m;
    ref& found = one_each ? *partners : other->group;
    found = tal_vec_of_len(one_each ? TAL_I64 : TAL_I32, want.len());
    if (found.failed()) return TAL_ERR_OOM;
    // With `from_left`, left keys 7, 9, 7 become 0, 1, 0 and the count is 2. Right keys 9, 4
    // become 1 and 2, so the row without a partner sorts behind all real keys.
    const uint32_t *number = numbered->numbers(), missing = from_left ? uint32_t(numbered->count) : no_key;
    bool ran = parallel_range(want.len(), [&](uint32_t, int64_t start, int64_t end) {
        int64_t row[join_block];
        for (int64_t at = start; at < end; at += join_block) {
            int64_t some = std::min(join_block, end - at);
            table.find(want, at, some, one_each ? tal_data<int64_t>(found) + at : row);
            for (int64_t i = 0; i < some && !one_each; ++i)
                other->numbers()[at + i] = row[i] < 0 ? missing : number[row[i]];
        }
    });
    return ran ? TAL_OK : TAL_ERR_CANCEL;
}

// ---- few rows ------------------------------------------------------------------------------------

// The rows, ascending, whose items are among those wanted, where they are no more than `most`: from an index, or by a look
// at all rows for a few values.
static std::optional<ref> rows_among(tal_t* wanted, tal_t* column, int64_t most) {
    constexpr int64_t few_values = 16;
    if (!tal_is_vector(wanted) || !tal_is_vector(column) || wanted->type != column->type) return std::nullopt;
    const bool positions = column->type == TAL_ENUM;
    // Positions can stand for the values only where both columns count in the same domain.
    if (positions && tal_enum_domain(wanted) != tal_enum_domain(column)) return std::nullopt;
    if (index_of_rows(column)) return index_rows(column, wanted, most);
    const ref places = positions ? tal_vec_from_raw(TAL_I64, tal_data<int64_t>(wanted), wanted->len) : share(wanted),
              values = places.failed() ? places.share() : distinct_rows(places);
    if (values.failed()) return std::nullopt;
    if (values->len > few_values) {
        index_keep_promise(column);
        return std::nullopt;
    }
    expression e;
    const int met = e.in(positions ? e.positions(column) : e.column(column), values);
    row_set rows = row_set::all(column->len);
    if (met == expression::refused || filter(e, &met, 1, &rows) || rows.count() > most) return std::nullopt;
    ref numbers = rows.numbers();
    return numbers.failed() ? std::nullopt : std::optional(std::move(numbers));
}

bool met_rows::open(const join_keys& all, tal_t* right_time) {
    constexpr int64_t few = 64, some = 8; // parts of the right table
    // With 6400 right rows, at most 100 left ones are let in, and a key column helps only if it
    // leaves no more than 800 right rows.
    if (all.right_rows < join_block || all.left_rows > all.right_rows / few) return false;
    // One key column is enough: a right row whose item there is not wanted cannot agree in all
    // keys. The rows kept may still differ in the other keys, which is why every key column is
    // gathered below and compared by the join.
    for (int k = 0; k < all.count && !rows; ++k) {
        if (std::optional<ref> met = rows_among(all.left[k], all.right[k], all.right_rows / some))
            rows = std::move(*met);
    }
    if (!rows) return false;
    const auto take = [&](tal_t* column) { return gather(column, tal_data<int64_t>(rows), rows->len); };
    time = take(right_time);
    bool whole = !time.failed();
    for (int k = 0; k < all.count; ++k) {
        columns.push_back(take(all.right[k]));
        // The bare pointers stay good while `columns` holds the references.
        right.push_back(columns.back().get());
        whole = whole && !columns.back().failed();
    }
    // Taken after the loop, since push_back may move the array that right.data() points to. After
    // a failed gather the members are filled all the same, and only the answer false tells that
    // they must not be used.
    keys = {all.left, right.data(), all.count, all.left_rows, rows->len};
    return whole;
}

ref met_rows::in_whole(ref found) const {
    ref out = tal_cow(std::move(found));
    if (out.failed()) return out;
    // With rows 5, 90, 300 a found 2 becomes 300, while a negative number stays as it is. As
    // `rows` ascends, the order of the row numbers is kept.
    for (int64_t& row : items<int64_t>(out)) row = row < 0 ? row : tal_data<int64_t>(rows)[row];
    return out;
}

// ---- times ---------------------------------------------------------------------------------------

namespace {

bool is_whole(type_class c) { return c == type_class::boolean || c == type_class::byte || c == type_class::integer; }
bool is_time(type_class c) { return c == type_class::instant || c == type_class::duration; }

// The type in which both can be compared; 0 for none.
int8_t common_time(int8_t a, int8_t b) {
    auto known = [](int8_t type) {
        return type > 0 && type < TAL_ENUM &&
               (is_whole(type_infos[type].cls) || is_time(type_infos[type].cls) ||
                type_infos[type].cls == type_class::real);
    };
    if (!known(a) || !known(b)) return 0;
    if (a == b) return a;
    type_class x = type_infos[a].cls, y = type_infos[b].cls;
    if (is_time(x) && is_time(y))
        return x != y ? int8_t{0} : int8_t(x == type_class::instant ? TAL_TIMESTAMP : TAL_TIMESPAN);
    if (is_time(x) || is_time(y)) return x == type_class::real || y == type_class::real ? int8_t{0} : int8_t(TAL_I64);
    return is_whole(x) && is_whole(y) ? TAL_I64 : TAL_F64;
}

} // namespace

tal_err_t open_times(tal_t* const* columns, int n, sort_key* times) {
    int8_t type = columns[0]->type;
    // The first column is also compared with itself, which refuses an unfit type even where it
    // stands alone. Once 0, the type stays 0.
    for (int k = 0; k < n; ++k) type = common_time(type, columns[k]->type);
    if (!type) return TAL_ERR_TYPE;
    // Only columns that all have this one type get here with it; mixed whole numbers are TAL_I64
    // already.
    if (type == TAL_B8 || type == TAL_U8) type = TAL_I16; // their zero is no null
    for (int k = 0; k < n; ++k) {
        ref column = cast_items(type, columns[k]);
        if (column.failed()) return tal_err_from_obj(column);
        if (tal_err_t status = times[k].open(column, false, true)) return status;
    }
    return TAL_OK;
}

tal_err_t count_falls(const sort_key& times, int64_t n, int64_t* out) {
    std::atomic<int64_t> falls = 0;
    bool ran = parallel_range(n, [&](uint32_t, int64_t start, int64_t end) {
        uint64_t word[join_block + 1];
        int64_t down = 0;
        for (int64_t at = start; at < end; at += join_block) {
            // Each block but the very first also reads the word before it, so a fall across the
            // edge of two blocks or threads is counted once, by the later one. That is why `word`
            // has one place more. Times 3, 5, 4, 4, 1 have two falls, as equal ones do not count.
            int64_t before = at ? 1 : 0, m = std::min(join_block, end - at) + before;
            times.words(at - before, m, 0, word);
            for (int64_t i = 1; i < m; ++i) down += word[i] < word[i - 1];
        }
        falls += down;
    });
    *out = falls;
    return ran ? TAL_OK : TAL_ERR_CANCEL;
}

// ---- runs ----------------------------------------------------------------------------------------

tal_err_t key_runs::lies_so(const row_groups& right, int64_t n, const sort_key* time, bool* yes) {
    const auto* key = right.numbers();
    std::atomic<bool> falls = false;
    bool ran = parallel_range(n, [&](uint32_t, int64_t from, int64_t to) {
        if (falls.load(std::memory_order_relaxed)) return;
        bool down = false;
        for (int64_t i = std::max<int64_t>(from, 1); i < to; ++i) down |= key[i] < key[i - 1];
        if (time && !down) {
            time->words(from, to - from, 0, &times[from]);
            uint64_t before = 0;
            // Read from the sort key and not from times[from - 1], which belongs to another range
            // and may not be written yet.
            if (from) time->words(from - 1, 1, 0, &before);
            // A time may fall where the key changes, but not within one key.
            for (int64_t i = from; i < to; before = times[i++]) down |= times[i] < before && i && key[i] == key[i - 1];
        }
        if (down) falls = true;
    });
    *yes = !falls;
    return ran ? TAL_OK : TAL_ERR_CANCEL;
}

tal_err_t key_runs::open(const row_groups& right, int64_t n, sort_key* time, bool in_order) {
    count = right.count;
    // Besides the keys 0 ... count - 1 there is the number `count` for right rows that the left
    // side lacks. start[count] ends the last key and begins those rows, and start[count + 1] is n.
    start = buffer<int64_t>(count + 2);
    if (time) times = buffer<uint64_t>(n);
    if (!start || (time && !times)) return TAL_ERR_OOM;

    bool arranged;
    if (tal_err_t status = lies_so(right, n, time, &arranged)) return status;
    if (!arranged) {
        rows = tal_vec_of_len(TAL_I64, n);
        sort_key by[2];
        if (rows.failed()) return TAL_ERR_OOM;
        if (tal_err_t status = by[0].open(right.group, false, true)) return status;
        // The caller's sort key is used up here, though only where the rows had to be sorted.
        if (time) by[1] = std::move(*time);
        auto* row = tal_data<int64_t>(rows);
        // Sorting by number alone relies on rows of one key staying in their own order. Without
        // times `in_order` must be true, since by[1] is then never opened.
        if (tal_err_t status = sort_rows(by, in_order ? 1 : 2, n, row)) return status;
        bool ran = !time || parallel_range(n, [&](uint32_t, int64_t from, int64_t to) {
            by[1].words(row + from, to - from, 0, &times[from]);
        });
        if (!ran) return TAL_ERR_CANCEL;
    }

    // Where the number rises from one place to the next, the keys between them begin.
    const auto* key = right.numbers();
    const int64_t* row = arranged ? nullptr : tal_data<int64_t>(rows);
    auto key_at = [=](int64_t i) { return int64_t(key[row ? row[i] : i]); };
    // Numbers 0, 0, 2, 2 by place with a count of 3 give the starts 0, 2, 2, 4, 4: key 1 begins
    // where key 2 does and is empty. Each range looks at the number before it, so every start is
    // written by one thread only.
    bool ran = parallel_range(n, [&](uint32_t, int64_t from, int64_t to) {
        int64_t last = from ? key_at(from - 1) : -1;
        for (int64_t i = from; i < to; ++i) {
            for (int64_t k = key_at(i); last < k;) start[++last] = i;
        }
    });
    // The keys behind the last number that occurs are empty and begin at n; without rows all of
    // them do.
    for (int64_t k = n ? key_at(n - 1) : -1; k <= right.count;) start[++k] = n;
    return ran ? TAL_OK : TAL_ERR_CANCEL;
}

// All searches take a step before any takes the next: then the memory serves many of them at once.
void key_runs::search(const uint32_t* key, const uint64_t* time, int64_t n, int64_t* place,
                      std::vector<int64_t>& found) const {
    constexpr int64_t most_remembered = 1 << 16, close = 8;
    // `found` must be empty at the first call for these runs. With more than 65536 keys it stays
    // so, and each search halves the whole stretch of its key.
    if (found.empty() && count <= most_remembered) found.assign(start.get(), start.get() + count);
    int64_t left[join_block], longest = 0;
    for (int64_t i = 0; i < n; ++i) {
        const uint32_t k = key[i];
        const bool known = k != no_key && start[k] < start[k + 1];
        int64_t at = known ? start[k] : 0, end = known ? start[k + 1] : 0;
        // A remembered place serves only if its time is not later than the one sought. Otherwise
        // the whole stretch is searched, so times in any order get the right answer.
        if (known && !found.empty() && times[found[k]] <= time[i]) {
            at = found[k];
            const int64_t near = std::min(end, at + close);
            while (at + 1 < near && times[at + 1] <= time[i]) ++at;
            // Either the next time is later or the stretch is at its end, so `at` is the answer
            // and one place is left. For times 10, 20, 30, 40, a remembered place 0 and the time
            // 25, one step leads to 20, and 30 ends the walk. After a walk of seven steps without
            // an end, the rest is halved.
            if (at + 1 < near || near == end) end = at + 1;
            found[k] = at;
        }
        place[i] = at;
        left[i] = end - at;
        longest = std::max(longest, left[i]);
    }
    // The answer, if there is one, stays within the `left` places from `place` on. The larger half
    // is kept, so 5 places shrink to 3, 2 and 1, and no shorter stretch needs more rounds than the
    // longest. Equal times move on, which finds the last of them.
    for (; longest > 1; longest -= longest / 2) {
        for (int64_t i = 0; i < n; ++i) {
            int64_t half = left[i] / 2;
            place[i] += times[place[i] + half] <= time[i] ? half : 0;
            left[i] -= half;
        }
    }
    for (int64_t i = 0; i < n; ++i) {
        // The first place of a stretch may never have been compared, so its time is tested here. A
        // miss leaves `found` as it was.
        if (left[i] == 0 || times[place[i]] > time[i]) place[i] = -1;
        else if (!found.empty()) found[key[i]] = place[i];
    }
}
