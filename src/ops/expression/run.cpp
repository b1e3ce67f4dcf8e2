// How an expression is worked out. Every step has a room for the items of one block, with a header before them, so
// that a word can be handed the items as a vector; where nothing else reads a step's items, the next one is written
// over them. Columns are read where they lie.
#include <algorithm>
#include <atomic>
#include <bit>
#include <cstring>
#include <numeric>

#include "ops/expression/expression.h"
#include "ops/items/lanes.h"
#include "vec/str.h"

namespace {

constexpr int64_t line = 64, page = 4096;

// Rooms follow each other by whole pages and a line of the cache, and all begin in the last lines of a page, while blocks
// of long columns begin in the second one. A processor that reads on takes an item that has just been written at the same
// place of another page for the one it wants, and waits for it; so, as a rule, steps write a little behind what they read.
int64_t room_bytes(int64_t items) { return (items + line + page - 1) / page * page + line; }
// Answers the header, with the items right behind it. With three rooms, their items begin 192, 128
// and 64 bytes before the end of a page. The header of the next room lies in the spare bytes that
// room_bytes adds behind the items.
tal_t* room_at(char* rooms, int count, int room, int64_t bytes) {
    const auto first_page = (reinterpret_cast<uintptr_t>(rooms) + line * count + page) / page * page;
    return reinterpret_cast<tal_t*>(first_page - uintptr_t(line * count) + uintptr_t(room * bytes)) - 1;
}

} // namespace

// Goes over the steps twice: backwards to count who reads each one, then forwards to hand out
// rooms. Both rely on a step having a higher number than those it reads. The program is set last,
// so a run that found no memory does not count as open.
bool expression_run::open(const expression& e, const int* wanted, int count, int64_t rows) {
    using kind = expression::kind;
    const size_t n = e.steps.size();
    states = std::vector<state>(n);
    // With two readers from the start, the test for exactly one below cannot hold for a wanted
    // step.
    for (int i = 0; i < count; ++i) states[size_t(wanted[i])].readers += 2; // nothing is written over those
    // When a step's turn comes, its readers have been counted already. One that nobody reads
    // passes nothing on to its inputs and gets no room.
    for (size_t k = n; k-- > 0;) {
        if (!states[k].readers) continue;
        for (int input : e.steps[k].from) {
            if (input >= 0) ++states[size_t(input)].readers;
        }
    }
    int places = 0;
    int64_t widest = 8, lines = 0, loops = 0;
    for (size_t k = 0; k < n; ++k) {
        const expression::step& s = e.steps[k];
        state& mine = states[k];
        if (!mine.readers || s.how == kind::constant) continue;
        widest = std::max<int64_t>(widest, s.width);
        for (int input : s.from) {
            // Only loops that go item by item may write over an input, and only with items of the
            // same width: then item i lands where item i was just read. If both inputs would do,
            // the second one's room is taken.
            if (s.how != kind::compute || input < 0 || e.is_constant(input)) continue;
            const state& other = states[size_t(input)];
            if (other.readers == 1 && e.steps[size_t(input)].width == s.width) mine.place = other.place;
        }
        if (mine.place < 0) mine.place = places++;
        loops += s.how != kind::column || std::find(wanted, wanted + count, int(k)) != wanted + count;
        if (s.how == kind::column && !is_in_pieces(s.column)) {
            // For 8-byte items these are 512 * 8 / 64 = 64 lines.
            lines += step_rows * s.width / line;
            mine.column = tal_data<char>(s.column);
            mine.width = s.width;
            // Set once for all blocks, as items() returns early for a column read where it lies
            // and leaves this alone.
            mine.nulls = tal_may_have_nulls(s.column);
        }
        if (s.how != kind::compute) continue;
        mine.loop = s.kernel->bare();
        for (auto& side : mine.loop.sides) {
            // The kernel numbers its operands from zero; from here on the loop holds numbers of
            // steps, which side() can pass straight to items(). A negative one stands for an atom
            // kept in the loop itself.
            if (side.operand >= 0) side.operand = s.from[side.operand];
        }
    }
    ahead.open(lines, std::max<int64_t>(loops, 1));
    const int64_t bytes = room_bytes(std::min(rows, block_rows) * widest);
    // The rooms are shifted by at most one page to reach their places, which the extra pages make
    // up for.
    rooms = buffer<char>(places * bytes + 2 * page);
    if (!rooms) return why = TAL_ERR_OOM, false;
    for (state& s : states) {
        if (s.place < 0) continue;
        s.room = room_at(rooms.get(), places, s.place, bytes);
        s.out = s.room + 1;
    }
    program = &e;
    return true;
}

void expression_run::begin(const row_block& rows) {
    // Stretches can be compared by start and length. A list of rows counts as new each time, since
    // the same pointer may hold other rows by now.
    if (!rows.rows && !now.rows && rows.start == now.start && rows.n == now.n) return;
    ahead.fetch_all();
    now = rows;
    // This makes what all steps hold out of date at once; each is computed again when it is asked
    // for.
    ++block;
}

inline const void* expression_run::side(const state& s, int k) {
    const auto& from = s.loop.sides[k];
    return from.operand < 0 ? &from.atom : items(from.operand);
}

// Asks for the inputs first, which ask for theirs, so a wanted step pulls in all it stands on. The
// block's number is noted before the work: a step read twice is computed once, and a failure stays
// null for the rest of the block.
const void* expression_run::items(int step) {
    state& s = states[size_t(step)];
    if (s.block == block) return s.items;
    s.block = block;
    if (s.column && !now.rows) {
        s.items = s.column + now.start * s.width;
        // The next stretch begins where this one ends. Longer blocks are left out, as the room for
        // lines was reckoned for step_rows.
        if (now.n <= step_rows) ahead.add(static_cast<const char*>(s.items) + now.n * s.width, now.n * s.width / line);
        return s.items;
    }
    if (s.loop.run) {
        const void *x = side(s, 0), *y = side(s, 1);
        if (!x || !y) return s.items = nullptr;
        ahead.fetch();
        // The loop only says that there may be nulls; has_nulls() looks at the items if somebody
        // needs to know.
        s.unsure = s.nulls = s.loop.run(s.out, x, y, now.n);
        return s.items = s.out;
    }
    s.items = nullptr;
    s.nulls = s.unsure = false;
    // compute() sets the items before it has succeeded, so they are taken back here.
    if (!compute(step)) s.items = nullptr;
    return s.items;
}

bool expression_run::has_nulls(int step) {
    state& s = states[size_t(step)];
    // Looks once for a block and keeps the answer. The items must still be there, so this comes
    // before anything writes over them.
    if (s.nulls && s.unsure) s.nulls = lane_has_null(lane_of(program->steps[size_t(step)].type), s.items, now.n);
    s.unsure = false;
    return s.nulls;
}

// The step's items as a value that lives as long as they do.
tal_t* expression_run::view(int k) {
    const expression::step& step = program->steps[size_t(k)];
    state& s = states[size_t(k)];
    if (step.how == expression::kind::constant) return step.value;
    if (s.texts) return s.texts;
    tal_t* v = s.room;
    *v = {};
    v->attrs = TAL_ATTR_NOREF;
    if (has_nulls(k)) v->attrs |= TAL_ATTR_HAS_NULLS;
    // The width as a power of two: 1, 2, 4 and 8 bytes give 0, 1, 2 and 3.
    if (step.type == TAL_SYM) v->attrs |= uint8_t(std::countr_zero(step.width));
    v->type = step.type;
    v->len = now.n;
    // Items in a piece cannot be told as an offset into the column, so they are copied behind the
    // header.
    if (s.items != v + 1 && is_in_pieces(step.column)) s.items = memcpy(v + 1, s.items, size_t(now.n) * step.width);
    if (s.items != v + 1) { // a window into the column
        // A slice of a slice points to the first parent: row 512 of a column that begins at 1000
        // in its parent has the offset 1512.
        const bool within = tal_is_slice(step.column);
        v->attrs |= TAL_ATTR_SLICE;
        v->parent = within ? step.column->parent : step.column;
        v->offset = (within ? step.column->offset : 0) + now.start;
    } else if (step.type == TAL_STR) {
        v->pool = tal_str_pool(step.column ? step.column : step.value.get());
    }
    return v;
}

bool expression_run::call(int k) {
    const expression::step& step = program->steps[size_t(k)];
    state& s = states[size_t(k)];
    // With a memory, the word is asked only about symbols not met before, and the flags come from
    // there. Otherwise it gets the whole block as vectors.
    if (step.memory) {
        const int x = step.from[0];
        const void* ids = items(x);
        if (!ids) return false;
        failure problem = with_width(program->steps[size_t(x)].width, [&]<class Id>(type_tag<Id>) -> failure {
            if constexpr (sizeof(Id) > 8) return TAL_ERR_TYPE;
            else
                return step.memory->flags(
                    static_cast<const Id*>(ids), now.n, static_cast<uint8_t*>(s.out), [&](tal_t* symbols) {
                        return step.binary ? step.binary(symbols, program->constant_of(step.from[1]))
                                           : step.unary(symbols);
                    });
        });
        return problem ? (why = std::move(problem), false) : true;
    }
    tal_t* args[2] = {};
    for (int i = 0; i < 2 && step.from[i] >= 0; ++i) {
        // The items have to be computed before view() can describe them.
        if (!items(step.from[i])) return false;
        args[i] = view(step.from[i]);
    }
    ref answer = step.asks ? (*step.asks)(args[0]) : args[1] ? step.binary(args[0], args[1]) : step.unary(args[0]);
    if (answer && answer.failed()) return why = std::move(answer), false;
    // A longer answer would be written past the room, and a shorter one read past its end. A null
    // answer counts as a wrong type, too.
    if (!answer || answer->type != step.type || answer->len != now.n) return why = TAL_ERR_TYPE, false;
    if (answer->type == TAL_STR) {
        s.items = tal_data<tal_str_t>(answer);
        // Texts are not copied: the answer is kept and its items are read in place until the next
        // block replaces it.
        s.texts = std::move(answer);
        return true;
    }
    if (tal_width(answer) == step.width) {
        memcpy(s.out, tal_raw_data(answer), size_t(now.n) * step.width);
    } else { // symbols have ids of many widths
        for (int64_t i = 0; i < now.n; ++i) static_cast<int64_t*>(s.out)[i] = tal_sym_at(answer, i);
    }
    s.nulls = tal_may_have_nulls(answer);
    return true;
}

// By flags, from either side; one that is a constant has a single item.
template <class Item, bool OneX, bool OneY>
FOR_EACH_PROCESSOR static void choose_items(const uint8_t* flag, const Item* x, const Item* y, int64_t n, Item* to) {
    // A constant has one item, so it is read before the loop and x[i] is not touched for it. For
    // flags 1, 0, 1 with x of 7, 8, 9 and a constant y of 0, the result is 7, 0, 9.
    const Item one_x = OneX ? *x : Item(), one_y = OneY ? *y : Item();
    for (int64_t i = 0; i < n; ++i) {
        const Item yes = OneX ? one_x : x[i], no = OneY ? one_y : y[i];
        to[i] = flag[i] ? yes : no;
    }
}

bool expression_run::compute(int k) {
    using kind = expression::kind;
    const expression::step& step = program->steps[size_t(k)];
    state& s = states[size_t(k)];
    void* out = s.out;
    const int64_t n = now.n;
    const void* in[3] = {};
    s.items = out;
    // A call fetches its own inputs, as it may need them as vectors.
    if (step.how == kind::call) return call(k);
    for (int i = 0; i < 3 && step.from[i] >= 0; ++i) {
        if (!(in[i] = items(step.from[i]))) return false;
    }
    switch (step.how) {
    case kind::column:
        s.items = block_items(step.column, now, out);
        if (s.items != out) ahead.add(static_cast<const char*>(s.items) + n * step.width, n * step.width / line);
        s.nulls = tal_may_have_nulls(step.column);
        break;
    case kind::row_number:
        if (now.rows) memcpy(out, now.rows, size_t(n) * 8);
        else std::iota(static_cast<int64_t*>(out), static_cast<int64_t*>(out) + n, now.start);
        break;
    case kind::constant:
        // One item, however many rows there are; who reads it has to know that, as `choose` does
        // by asking is_constant().
        s.items = &step.item;
        s.nulls = tal_atom_is_null(program->constant_of(k));
        break;
    case kind::compute:
        s.nulls = step.kernel->run(out, in[0], in[1], n);
        s.unsure = true;
        break;
    case kind::same_symbol:
        if (step.same) step.same(out, in[0], in[1], n);
        else memset(out, step.op == tal_op::ne, size_t(n));
        break;
    case kind::in: {
        const expression::step& x = program->steps[size_t(step.from[0])];
        step.set->test(x.type, x.width, in[0], n, static_cast<uint8_t*>(out));
        break;
    }
    case kind::choose: {
        const bool one_x = program->is_constant(step.from[1]), one_y = program->is_constant(step.from[2]);
        with_width(step.width, [&]<class Item>(type_tag<Item>) {
            const auto choose = one_x ? (one_y ? choose_items<Item, true, true> : choose_items<Item, true, false>)
                                      : (one_y ? choose_items<Item, false, true> : choose_items<Item, false, false>);
            choose(static_cast<const uint8_t*>(in[0]), static_cast<const Item*>(in[1]), static_cast<const Item*>(in[2]),
                   n, static_cast<Item*>(out));
        });
        // Errs on the side of nulls: one in an item that was not chosen counts as well.
        s.nulls = has_nulls(step.from[1]) || has_nulls(step.from[2]);
        break;
    }
    case kind::at: {
        const auto last = uint64_t(step.value->len - 1);
        with_width(step.width, [&]<class Item>(type_tag<Item>) {
            with_width(program->steps[size_t(step.from[0])].width, [&]<class Place>(type_tag<Place>) {
                if constexpr (std::is_integral_v<Place>) {
                    const auto* const place = static_cast<const Place*>(in[0]);
                    const auto* const from = tal_data<Item>(step.value);
                    auto* const to = static_cast<Item*>(out);
                    const auto first = Place(step.item);
                    // A position before the first turns into a huge number and is cut to the last
                    // item as well. With first 100 and five items, 102 gives item 2, while 99 and
                    // 200 both give item 4.
                    for (int64_t i = 0; i < n; ++i) to[i] = from[std::min<uint64_t>(Place(place[i] - first), last)];
                }
            });
        });
        s.nulls = tal_may_have_nulls(step.value);
        break;
    }
    default: return false;
    }
    return true;
}

ref evaluate(const expression& e, int step, const row_set& rows) {
    if (rows.failed()) return tal_error("cancel", nullptr);
    // The type can differ, as for positions of an enumeration read as longs; then the items have
    // to be written out.
    if (tal_t* column = e.column_of(step); column && column->type == e.type(step)) return rows.column(column);
    if (ref all = rows.is_all() ? e.asked_of_column(step) : ref()) return all;
    ref out = e.vector_of(step, rows.count());
    if (out.failed()) return out;
    // One run for each thread, picked by the worker's number, so rooms and states need no locks.
    std::vector<expression_run> runs(tal_pool_threads());
    std::atomic<bool> nulls = false, failed = false;
    const uint32_t width = tal_width(out);
    const int64_t some_rows = e.is_one_loop(step) ? block_rows : e.rows_at_once({step}, rows.extent());
    const bool drops = can_copy_marked(width) && !e.calls_words(step) && !e.is_one_loop(step);
    const bool ran = rows.each_block([&](uint32_t worker, int64_t place, const row_block& b) {
        expression_run& run = runs[worker];
        if (failed.load(std::memory_order_relaxed)) return;
        if (!run.is_open() && !run.open(e, &step, 1)) return failed.store(true, std::memory_order_relaxed);
        char* to = tal_data<char>(out) + place * width;
        const auto compute = [&](const row_block& some, const uint64_t* marks) { // all of them, or those marked
            run.begin(some);
            // With marks, the items go to the step's own room first, as those not marked must not
            // reach the result. Otherwise the last loop writes straight into it.
            run.write_to(step, marks ? nullptr : to);
            const void* items = run.items(step);
            if (!items) return failed.store(true, std::memory_order_relaxed);
            int64_t n = some.n;
            // From here n is the number of items kept, by which the place in the result moves on.
            if (marks) copy_marked(items, width, marks, n = count_marks(marks, n), to);
            else if (items != to) memcpy(to, items, size_t(n) * width); // a column's own
            if (run.has_nulls(step)) nulls.store(true, std::memory_order_relaxed);
            to += n * width;
        };
        // Where many rows are meant, all are computed: that is less work than to gather what is read for them.
        const int64_t whole = std::min(block_rows, rows.table_rows() - b.start);
        // With 1000 rows in the stretch, at least 250 must be marked. Words that are called are
        // left out, so they see no rows that were not asked for.
        const bool computes_all = b.marks && drops && b.n >= whole / 4;
        if (b.rows && !computes_all) return compute(b, nullptr);
        const int64_t n = computes_all ? whole : b.n;
        // Marks hold 64 rows to a word, so each part must begin at a multiple of 64; 512 rows are
        // 8 words.
        for (int64_t at = 0; at < n; at += some_rows)
            compute({b.start + at, std::min(some_rows, n - at)}, computes_all ? b.marks + at / 64 : nullptr);
    });
    // The runs are asked first, since a word's own error tells more than the general one below.
    for (expression_run& run : runs) {
        if (failure problem = run.problem()) return problem;
    }
    if (failed) return tal_oom();
    if (!ran) return tal_error("cancel", nullptr);
    if (nulls) out->attrs |= TAL_ATTR_HAS_NULLS;
    return out;
}
