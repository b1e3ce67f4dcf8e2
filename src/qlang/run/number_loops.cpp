// Runs the steps of a loop. What they make of vectors and texts is held beside the temporary registers until the step
// that uses it is done.
#include <cstring>

#include "ops/items/kernels.h"
#include "qlang/behaviour/append.h"
#include "qlang/behaviour/indexing.h"
#include "qlang/behaviour/join_values.h"
#include "qlang/run/amend.h"
#include "qlang/run/call.h"
#include "qlang/run/register_items.h"
#include "qlang/run/short_vectors.h"
#include "qlang/values/items.h"

namespace {

using namespace on_registers;

// In two halves, as it was written: a load of both at once would have to wait for both stores.
[[gnu::always_inline]] inline void set(q_out& to, uintptr_t word, int64_t payload) {
    // The empty asm emits no instruction, but it tells the compiler that both values sit in
    // general registers and may have changed there, so the two stores below cannot be merged into
    // one wide store.
    asm("" : "+r"(word), "+r"(payload));
    to.word = word;
    to.payload = payload;
}

// What is counted, but is no long.
template <tal_op Op>
[[gnu::noinline]] bool on_counted(const q_out& x, const q_out& y, q_out& to) {
    return on_whole<Op>(x, y, to);
}
// A long beside a float.
template <tal_op Op>
[[gnu::noinline]] bool on_both(q_out x, q_out y, q_out& to) {
    // x and y are copies here, so `to` may be the register of either operand.
    val out;
    if (!on_numbers<Op>(val(x), val(y), out)) return false;
    set(to, out.look().word, out.bits());
    return true;
}
// Floats go from memory to memory without a way through the other registers, which takes as long as to add them.
template <tal_op Op>
[[gnu::always_inline]] inline bool on_reals(double a, double b, q_out& to) {
    val out;
    if (!on_floats<Op>(a, b, out)) return false;
    // A comparison of floats answers a truth value, so it gets the tag b8 and takes the way of
    // `set`, not the float store below.
    if constexpr (is_compare(Op)) return set(to, val::b8, out.bits()), true;
    uintptr_t word = val::f64;
    // As in `set`, this keeps the tag a store of its own, apart from the eight bytes of the
    // payload.
    asm("" : "+r"(word));
    to.word = word;
    const double result = out.as_f64();
    std::memcpy(&to.payload, &result, sizeof result);
    return true;
}
// The quick way for one verb on two registers. The tests run from the likeliest pair of tags to
// the rarest, and `if constexpr` leaves in each verb just the tests that it needs. False means
// that nothing fitted, and the caller then tries vectors or goes aside.
template <tal_op Op>
[[gnu::always_inline]] inline bool computes(const q_out& x, const q_out& y, q_out& to) {
    const auto done = [&to](val out) { set(to, out.look().word, out.bits()); };
    // If on_longs refuses, the answer is false at once: no later case is tried for two longs.
    if (__builtin_expect(x.word == val::i64 && y.word == val::i64, 1)) {
        val out;
        return on_longs<Op>(x.payload, y.payload, out) && (done(std::move(out)), true);
    }
    const auto real = [](const q_out& a) { return std::bit_cast<double>(a.payload); };
    if (x.word == val::f64 && y.word == val::f64) return on_reals<Op>(real(x), real(y), to);
    if constexpr (Op == tal_op::min2 || Op == tal_op::max2) {
        // Payloads of booleans are 0 or 1, so `&` is the smaller and `|` the larger, and the
        // result stays a boolean.
        if (x.word == val::b8 && y.word == val::b8)
            return set(to, val::b8, Op == tal_op::min2 ? x.payload & y.payload : x.payload | y.payload), true;
    }
    if constexpr (Op == tal_op::eq || Op == tal_op::ne) {
        // With equal tags the payloads decide. For 3 and 3, `eq` gives true == true, which is 1,
        // and `ne` gives true == false, which is 0. Floats have been dealt with above, so their
        // bits are not compared here.
        if (x.word == y.word && x.word < val::boxed) // letters, symbols, booleans
            return set(to, val::b8, (x.payload == y.payload) == (Op == tal_op::eq)), true;
    } else if constexpr (is_compare(Op)) {
        // Ordering by payload leaves symbols out. They fall through to on_counted at the end.
        if (x.word == y.word && x.word < val::boxed && x.word != val::sym) {
            val out;
            return on_longs<Op>(x.payload, y.payload, out) && (done(std::move(out)), true);
        }
    } else if (x.word == val::f64 && y.word == val::i64 && y.payload != INT64_MIN) {
        // INT64_MIN is kept out because double() would make an ordinary large negative number of
        // it. Such a pair goes to on_both below, as do comparisons of a long with a float.
        return on_reals<Op>(real(x), double(y.payload), to);
    } else if (x.word == val::i64 && y.word == val::f64 && x.payload != INT64_MIN) {
        return on_reals<Op>(double(x.payload), real(y), to);
    }
    if constexpr (Op == tal_op::add || Op == tal_op::sub || Op == tal_op::mod) { // `d+1`, `d mod 7`
        // This stands before the test for boxed words, so for these three verbs on_whole is
        // offered boxed operands too.
        if (x.word != val::f64 && y.word != val::f64) return on_whole<Op>(x, y, to);
    }
    // A boxed word means a vector or some other value. The VERB steps pass it on to
    // `registers_of::verb`.
    if (x.word >= val::boxed || y.word >= val::boxed) return false;
    return x.word == val::f64 || y.word == val::f64 ? on_both<Op>(x, y, to) : on_counted<Op>(x, y, to);
}

// A comparison: 1 or 0, and -1 when it has to go aside.
template <tal_op Op>
[[gnu::always_inline]] inline int compares(const q_out& x, const q_out& y) {
    // Two longs are answered without writing a register at all, which is what the steps that test
    // and jump mostly need.
    if (__builtin_expect(x.word == val::i64 && y.word == val::i64, 1)) {
        const int64_t a = x.payload, b = y.payload;
        if constexpr (Op == tal_op::eq) return a == b;
        if constexpr (Op == tal_op::ne) return a != b;
        if constexpr (Op == tal_op::lt) return a < b;
        if constexpr (Op == tal_op::le) return a <= b;
        if constexpr (Op == tal_op::gt) return a > b;
        if constexpr (Op == tal_op::ge) return a >= b;
    }
    // Other pairs are computed into a scratch register, so no register of the loop changes when
    // the answer is -1.
    q_out yes;
    return computes<Op>(x, y, yes) ? int(yes.payload) : -1;
}

// `and` or `or` of a comparison and what else has been found.
template <tal_op Op>
[[gnu::always_inline]] inline bool adds_truth(int yes, q_out& so_far) {
    // What was found so far need not be a boolean. Another unboxed value is combined by on_counted
    // with the truth as a boolean beside it, and a boxed one gives false, so that the step goes
    // aside.
    if (__builtin_expect(so_far.word != val::b8, 0))
        return so_far.word < val::boxed && on_counted<Op>({val::b8, yes}, so_far, so_far);
    // With 1 so far and a new 0, min2 stores 1 & 0 = 0 and max2 stores 1 | 0 = 1.
    so_far.payload = Op == tal_op::min2 ? so_far.payload & yes : so_far.payload | yes;
    return true;
}

// The registers of one run of a loop, with the ownership behind them. A boxed word in `r` is a
// bare pointer: its count is held by the local, by `held` for a temporary, or by whatever it was
// read from. A step that gives a local a boxed value must therefore go through `keep`, while a
// temporary may just borrow.
class registers_of {
public:
    // Steps name these by byte offset, not by index. Locals come first, constants start at
    // first_constant and temporaries at first_temporary. With 16 bytes a register, offset 48 is
    // r[3].
    q_out r[registers];

    registers_of(const number_loop& loop, tal_t** locals) : loop(loop), locals(locals) {
        // Constants are copied once. `read` and `write` go over the listed locals and do not renew
        // them.
        std::copy(loop.constants, loop.constants + loop.constant_count, r + first_constant);
        read();
    }
    // Views the used locals anew without owning them. This is needed whenever something other than
    // a step may have changed them, since a register could still have an old pointer.
    void read() {
        for (int i = 0; i < loop.used_count; ++i) r[loop.used[i]] = look_at(locals[loop.used[i]]);
    }
    val write() { // an error when memory ends
        // Everything made for temporaries is let go here, so no boxed temporary may be used after
        // a write. Whatever must outlive it has to be shared beforehand.
        for (ref& made : held) made = ref();
        for (int i = 0; i < loop.assigned_count; ++i) {
            const q_out x = r[loop.assigned[i]];
            // A row is just a table and a row number in the register. A local needs a value of its
            // own, so the record is made now.
            if (is_row(x)) {
                if (val done = q_set_slot(locals[loop.assigned[i]], val(q_table_row_at(table_of(x), x.payload)));
                    done.failed())
                    return done;
            }
            // `keep` stores boxed values in the local as soon as they are made, so just unboxed
            // ones can be newer in the register than in the local.
            if (x.word >= val::boxed) continue; // the local has it
            if (val done = q_set_slot(locals[loop.assigned[i]], val(x)); done.failed()) return done;
        }
        return {};
    }

    void restore(int slot, int from) { // what a local had before the statement changed it
        r[slot] = r[from];
        // The register gets back a bare pointer, so the local has to take a count of its own
        // again.
        if (r[slot].word >= val::boxed) owner(locals[slot]) = share(reinterpret_cast<tal_t*>(r[slot].word));
    }

    // The rest is for steps that meet values. Each answers false where it has to go aside, and nothing has changed.

    [[gnu::noinline]] bool moves(const step& s) { return keep(s.to, val(take(s.a))); }
    // An item that is a value itself.
    [[gnu::noinline]] bool keeps_part(const step& s, const q_out& x) {
        // The part is shared because a local may outlive the list that it was read from, or see
        // that list changed.
        return x.word >= val::boxed && keep(s.to, val(share(reinterpret_cast<tal_t*>(x.word))));
    }
    // Items of a list at several places, or at one that is no plain number or not there.
    [[gnu::noinline]] bool items(const step& s) {
        const auto* list = reinterpret_cast<tal_t*>(at(s.a).word);
        if (at(s.a).word < val::boxed || is_row(at(s.a)) || !is_collection(list)) return false;
        // One text out of a list of texts is copied out directly. The unsigned comparison also
        // turns away negative places: -1 becomes the largest number and is not below the length.
        if (list->type == TAL_STR && uint64_t(at(s.b).payload) < uint64_t(list->len) && at(s.b).word == val::i64)
            return keep(s.to, val(tal_charv(tal_str_view(list, at(s.b).payload))));
        // `take` boxes a plain number too, so the general indexing below gets a value for the
        // index in either case.
        const ref x = take(s.a), index = take(s.b);
        tal_t* args[] = {index};
        if (!is_plain(index)) return false;
        ref found = q_catch_full([&] { return q_noun_index(x, args, 1); });
        return found && keep(s.to, val(std::move(found)));
    }
    [[gnu::noinline]] bool part(const step& s) {
        const q_out list = at(s.a), x = item_of(list, at(s.b));
        // Word 0 says that there is no simple item. `items` then takes the list itself, so it
        // needs no letting go here.
        if (!x.word) return items(s);
        // The part must have its own count before done_with lets the list go, or the register
        // would point into freed memory.
        if (x.word >= val::boxed && !keeps_part(s, x)) return false;
        if (x.word < val::boxed) set(at(s.to), x.word, x.payload);
        return done_with(list, s.a, s.to);
    }
    [[gnu::noinline]] bool verb(tal_op op, const step& s) {
        // The vector left from an earlier round in the slot of the target may be written over,
        // which saves an allocation each round. Targets that are locals have no slot and go on
        // below.
        if (ref* made = holder(s.to); made && q_short_verb(op, at(s.a), at(s.b), *made)) {
            const q_out a = at(s.a), b = at(s.b);
            at(s.to) = {uintptr_t(made->get()), 0};
            return done_with(a, s.a, s.to) && done_with(b, s.b, s.to);
        }
        // `take` moves a temporary out of its slot, so it can arrive here with one owner and be
        // overwritten in place. A local is shared instead and so has a second owner.
        ref x = take(s.a), y = take(s.b);
        const bool plain = is_plain(x) && is_plain(y) && (tal_is_vector(x) || tal_is_vector(y));
        if (!plain || x.failed() || y.failed()) return false;
        // An empty optional means that the verb could not work in place, and the ordinary word is
        // called.
        if (std::optional<ref> answer = apply_binary_in_place(op, x, y)) return keep(s.to, val(std::move(*answer)));
        return keep(s.to, val(q_catch_full([&] { return word_of(op)(x, y); })));
    }
    // What a word answered for a and b, or has to answer yet. They are done with.
    [[gnu::noinline]] bool word(const step& s, q_out x) {
        // Word 0 means that the quick call had no answer, so the node itself is run on the
        // operand.
        return x.word ? answers(s, s.a, x) : word_itself(s, *loop.calls[s.b].node);
    }
    [[gnu::noinline]] bool pair(const step& s, q_out x) {
        // A pair takes two steps: the operands stand in the first, and `b` of the second is the
        // number of the call.
        return x.word ? answers(s, s.b, x) : pair_itself(s, *loop.calls[(&s)[1].b].node);
    }
    // Where that is quick: false leaves it to `pair`.
    [[gnu::noinline]] bool joins_few(const step& s) {
        ref* made = holder(s.to);
        const q_out a = at(s.a), b = at(s.b);
        // Needs a temporary as target, as the result is written into its slot. On false the
        // operands are still in their registers, and `pair_` does the join.
        if (!made || !q_short_join(a, b, *made)) return false;
        at(s.to) = {uintptr_t(made->get()), 0};
        return done_with(a, s.a, s.to) && done_with(b, s.b, s.to);
    }
    [[gnu::noinline]] bool between(const step& s) {
        const uint16_t text = (&s)[1].a;
        val out;
        // The three operands are spread over two steps: `a` and `b` of the first and `a` of the
        // second. If the short way refuses, the two calls are made one after the other: the inner
        // one, kids[2], on `from` and the text, then the outer one on `count` and that result.
        if (!q_short_part(at(s.a), at(s.b), at(text), out)) {
            const q_node& call = *loop.calls[(&s)[1].b].node;
            const ref x = take(text), from = take(s.b), count = take(s.a);
            tal_t* dropped[] = {from, x};
            const ref rest = val(run::answer_alone(*call.kids[2], dropped)).box();
            tal_t* args[] = {count, rest};
            return rest && keep(s.to, run::answer_alone(call, args));
        }
        // Read before `keep` writes the target, which may be the same register.
        const q_out x = at(text);
        return keep(s.to, std::move(out)) && done_with(x, text, s.to);
    }
    // `t,:enlist`a`b!(x;y)`, where the record need not be made
    [[gnu::noinline]] bool inserts(const step& s) {
        const q_out table = at(s.to);
        q_out cells[most_collected];
        // The cells are packed into the steps behind, so s.b may not exceed most_collected, the
        // size of this array.
        for (int i = 0; i < s.b; ++i) cells[i] = at(register_behind(s, i));
        return table.word >= val::boxed && !is_row(table) &&
               q_add_row(reinterpret_cast<tal_t*>(table.word), reinterpret_cast<tal_t*>(at(s.a).word), cells);
    }
    [[gnu::noinline]] bool collect(const step& s) {
        const int count = s.b;
        ref items[most_collected];
        tal_t* all[most_collected];
        const auto from = [&s](int i) { return register_behind(s, i); };
        // An empty collection has no first tag, so `numbers` is false and it goes the general way
        // with a count of 0.
        const uintptr_t first = count ? at(from(0)).word : val::none;
        bool numbers = first == val::i64 || first == val::f64;
        for (int i = 1; i < count; ++i) numbers = numbers && at(from(i)).word == first;
        // Items that are all longs or all floats are written straight into a vector: three longs
        // make a TAL_I64 of length 3. A long beside a float has differing tags and is left to
        // q_collect.
        if (numbers) {
            ref made = tal_vec_of_len(first == val::i64 ? TAL_I64 : TAL_F64, count);
            if (made.failed()) return false;
            for (int i = 0; i < count; ++i) write_number(made, i, at(from(i)));
            return keep(s.to, val(std::move(made)));
        }
        // `all` borrows from `items`, which must own every value until q_collect has returned.
        for (int i = 0; i < count; ++i) {
            items[i] = take(from(i));
            if (items[i].failed()) return false;
            all[i] = items[i];
        }
        return keep(s.to, val(q_catch_full([&] { return q_collect(all, count); })));
    }

    // `x,:y` and `x,:enlist y`
    [[gnu::noinline]] bool push(const step& s, bool whole) {
        // Dividing the byte offset by the size of a register gives the number of the local. It is
        // a reference, since growing may put another pointer there.
        tal_t*& x = locals[s.to / sizeof(q_out)];
        if (at(s.to).word < val::boxed || is_row(at(s.to))) return false;
        // One number is first appended directly. When `whole` is set that is skipped, since y must
        // then arrive as one item, and `joins` sees to that.
        if ((whole || !append_number(x, at(s.a))) && !joins(x, s.a, whole)) return false;
        at(s.to) = look_at(x); // it may have moved
        return true;
    }

    // `x[i],:y`, and `x[i]:x[i],y`, where the statement has no verb
    [[gnu::noinline]] bool lengthens(const step& s) {
        // Here s.to names a source, the value to append, and not a target.
        const q_out list = at(s.a), y = at(s.to);
        if (list.word < val::boxed || is_row(list)) return false;
        const item_place place = own_place(reinterpret_cast<tal_t*>(list.word), at(s.b));
        if (append_at(place, y)) return true;
        // The general way changes an item inside the list, so the place must exist and the list
        // must have no other owner who would see the change. A negative place fails the unsigned
        // test.
        if (!place.list || uint64_t(place.at) >= uint64_t(place.list->len) || !held_alone(place.list, TAL_LIST))
            return false;
        tal_t*& item = tal_items(place.list)[place.at];
        if (!is_one(at(s.b)) || y.word < val::boxed || is_row(y) || !is_collection(reinterpret_cast<tal_t*>(y.word)))
            return false;
        if (!is_collection(item) || !item->len || item->type == TAL_CHARV) return false; // others may settle anew
        const q_node& node = *point_at(&s).node;
        // Without node.value the join is direct, and y must then be plain or a list of nothing but
        // plain items.
        if (!node.value && !is_plain(reinterpret_cast<tal_t*>(y.word)) && !holds_plain(y)) return false;
        const q_change joins{node.value, node.row, true, false, true};
        const ref more = take(s.to);
        // The item is moved out of its list, so the list does not count as a second owner while
        // the join lengthens it.
        ref longer = q_catch_full([&] {
            return node.value ? joins.append(std::move(owner(item)), more) : q_join_grow(std::move(owner(item)), more);
        });
        if (!longer || longer.failed()) return false;
        tal_vec_touch(place.list);
        owner(item) = std::move(longer);
        return true;
    }

    [[gnu::noinline]] bool drop(const step& s) {
        tal_t*& x = locals[s.to / sizeof(q_out)];
        const bool done = at(s.to).word >= val::boxed && !is_row(at(s.to)) && !is_row(at(s.a)) &&
                          q_drop_in_place(x, at(s.a), s.b != 0);
        if (done) at(s.to).word = uintptr_t(x); // it may have moved
        return done;
    }

    bool was_made(uint16_t offset) {
        // Locals and constants have no slot, so they answer false. So does a small vector kept as
        // room, which need not be let go. The quick ways of `word_`, `pair_` and `keys_` rest on
        // this.
        const ref* made = holder(offset);
        return made && *made && !is_room(*made);
    }

    // Adds an entry under a key that is new, for the node of this step.
    auto adds_at(const step* now) {
        // The node is looked up inside, so just a round that does add an entry pays for it.
        return [this, now](tal_t* dict, const q_out& key, const q_out& y) {
            return add_entry_of(*point_at(now).node, dict, key, y);
        };
    }

    // ---- aside ----
    //
    // Both answer the step to go on with, or one of these.
    static constexpr int failed = -1, loop_turns = -2;
    q_out answer{};        // the error
    bool gives_up = false; // too much has gone aside

    // The node of the statement or condition runs.
    [[gnu::noinline]] int beside(const step* now, int64_t rounds) {
        const point& p = point_at(now);
        // The node runs its statement from the beginning, so a local that the steps had already
        // changed is put back first. Otherwise the change would be made twice. This must come
        // before write(), which frees the temporary that may hold the old value.
        if (p.changed >= 0 && now - loop.steps >= p.since) restore(p.changed, p.before);
        if (val problem = write(); problem.failed()) return fails_with(std::move(problem));
        ++asides;
        // Up to 32 asides are free. After that the steps are given up once more than a quarter of
        // the rounds went aside: 33 asides give 132, which is too many in 100 rounds but not in
        // 200.
        gives_up = gives_up || (asides > 32 && 4 * asides > rounds);
        val out;
        bool yes = true;
        // A condition chooses between p.yes and p.no, while a statement leaves `yes` true. A node
        // that is itself a number loop is run by its plain function here.
        if (p.condition) yes = run::condition(*p.node, locals, out);
        else out = p.node->run == run::number_loop ? val(plain_run(*p.node)(*p.node, locals)) : q_run(*p.node, locals);
        if (out.failed()) return fails_with(std::move(out));
        // The node worked on the locals, so the registers have to follow before any step goes on.
        read();
        if (!yes) return p.no;
        // The step is any of the condition's, so the loop's beginning is known by its point.
        return p.loop && (tal_interrupted() || gives_up) ? loop_turns : p.yes;
    }
    // The rest of a loop that is no good here, or shall stop.
    [[gnu::noinline]] int without_steps(const step* now) {
        const point& p = point_at(now);
        // The locals must be up to date before the plain loop goes on with them.
        if (val problem = write(); problem.failed()) return fails_with(std::move(problem));
        if (tal_interrupted()) return q_works(*p.loop), fails_with(val(q_err(Q_ERR_STOP)));
        // This stays with the loop, so later runs go straight to the plain way in `number_loop`.
        loop.given_up = true;
        // `again_` has already counted off the round that is about to begin, so it is added back:
        // with 5 to go the register has 4, and do_times gets 5. Other loops go on by their
        // condition.
        val rest = now->op == again ? run::do_times(*p.loop, locals, at(now->a).payload + 1)
                                    : run::while_holds(*p.loop, locals);
        if (rest.failed()) return fails_with(std::move(rest));
        read();
        return p.no;
    }

private:
    // Two registers are packed into each step behind, `to` first and then `a`: item 0 is s[1].to,
    // item 1 is s[1].a and item 2 is s[2].to.
    static uint16_t register_behind(const step& s, int i) { // the i-th of those that stand in the steps behind
        return i % 2 ? (&s)[1 + i / 2].a : (&s)[1 + i / 2].to;
    }

    const number_loop& loop;
    tal_t** locals;
    int64_t asides = 0;
    // One owner for each temporary register, in the same order, so `holder` finds it from the
    // offset alone.
    ref held[most_temporary];

    q_out& at(uint16_t offset) { return *reinterpret_cast<q_out*>(reinterpret_cast<uint8_t*>(r) + offset); }
    // Many steps may share a point, which tells the statement or condition they belong to and
    // where to go on after it.
    const point& point_at(const step* now) const { return loop.points[loop.point_of[now - loop.steps]]; }
    int fails_with(val why) { return answer = std::move(why), failed; }
    ref* holder(uint16_t offset) {
        // Offsets below the temporaries belong to locals and constants, for which the answer is
        // null.
        constexpr size_t first = first_temporary * sizeof(q_out);
        return offset < first ? nullptr : held + (offset - first) / sizeof(q_out);
    }
    bool answers(const step& s, uint16_t second, q_out x) {
        // Both operands are copied before `keep`, because the target may be one of their
        // registers.
        const q_out a = at(s.a), b = at(second);
        return keep(s.to, x) && done_with(a, s.a, s.to) && done_with(b, second, s.to);
    }
    bool word_itself(const step& s, const q_node& call) {
        const ref x = take(s.a);
        tal_t* args[] = {x};
        return !x.failed() && keep(s.to, run::answer_alone(call, args));
    }
    bool pair_itself(const step& s, const q_node& call) {
        const ref x = take(s.a), y = take(s.b);
        tal_t* args[] = {x, y};
        return !x.failed() && !y.failed() && keep(s.to, run::answer_alone(call, args));
    }

    // Few numbers or letters stay where they are, since the next round writes as many over them.
    static bool is_room(const tal_t* v) {
        // Being held alone matters: a vector with another owner could not be written over in the
        // next round.
        return v->len <= few_items && (held_alone(v, TAL_F64) || held_alone(v, TAL_I64) || held_alone(v, TAL_CHARV));
    }
    // Lets go what was made for the register that had x, when the answer has not taken its place.
    bool done_with(const q_out& x, uint16_t offset, uint16_t to) {
        // If the register is also the target, its slot already has the new answer, and clearing it
        // would free that. The result is true in every case, so that calls can be chained with
        // `&&`.
        if (x.word >= val::boxed && offset != to) {
            if (was_made(offset)) *holder(offset) = ref();
        }
        return true;
    }

    // What a register has, owned: what was made for it is given away.
    [[gnu::noinline]] ref take(uint16_t offset) {
        const q_out x = at(offset);
        if (x.word < val::boxed) return val(x).box();
        if (is_row(x)) return q_table_row_at(table_of(x), x.payload);
        auto* value = reinterpret_cast<tal_t*>(x.word);
        ref* made = holder(offset);
        // The slot is given away only if it really owns this value, as a temporary may also borrow
        // from a list or a global. The register still has the bare pointer afterwards, valid no
        // longer than the value itself.
        return made && made->get() == value ? std::move(*made) : share(value);
    }
    [[gnu::noinline]] bool keep(uint16_t to, q_out given) {
        val x(given);
        // An error is not passed on from here: false sends the step aside, where the node runs the
        // statement.
        if (!given.word || x.failed()) return false;
        if (given.word < val::boxed) return set(at(to), given.word, given.payload), true;
        ref value = std::move(x).box();
        at(to) = look_at(value);
        if (at(to).word < val::boxed) return true;
        // A temporary is owned by its slot. A local is written at once, which is why write() can
        // pass over boxed registers.
        if (ref* made = holder(to)) *made = std::move(value);
        else owner(locals[to / sizeof(q_out)]) = std::move(value);
        return true;
    }

    // Whether a list has nothing but atoms and vectors, so that what gets its items stays a list.
    static bool holds_plain(const q_out& list) {
        auto* v = reinterpret_cast<tal_t*>(list.word);
        return v->type == TAL_STR ||
               (v->type == TAL_LIST && std::all_of(tal_items(v), tal_items(v) + v->len, is_plain));
    }

    // A vector behind others of a list is one item more, whatever the list is.
    static bool is_row_of(const tal_t* x, const tal_t* y) {
        const auto is_row = [](const tal_t* v) {
            return v && v->type > 0 && v->type < TAL_ENUM && v->type != TAL_CHARV;
        };
        // Just the first item is looked at. Texts are no rows here, and an empty list does not
        // count either.
        return held_alone(x, TAL_LIST) && x->len && is_row(tal_items(const_cast<tal_t*>(x))[0]) && is_row(y);
    }
    bool joins(tal_t*& x, uint16_t offset, bool whole) {
        ref y = take(offset);
        // A record put whole behind a table becomes a row of it, without being enlisted.
        if (whole && x->type == TAL_TABLE && q_type_is_plain_dict(y)) return q_table_append_atoms(x, y);
        // Dictionaries are joined entry by entry, but not when y is to be added as one item.
        const bool entries = !whole && q_type_is_plain_dict(x) && is_plain_dict(x) && q_type_is_plain_dict(y);
        if (y.failed() || x->type < 0 || (x->type > TAL_STR && !entries) || x->type == TAL_ENUM) return false;
        if (!is_plain(y) && y->type != TAL_LIST && !entries) return false;
        ref joined;
        if (whole && is_row_of(x, y)) {
            joined = tal_list_append(std::move(owner(x)), y);
        } else {
            // Wrapping y makes the join add one item instead of all that y has.
            if (whole) y = q_enlist(y);
            // x is moved into the join so that the local does not count as another owner and the
            // value can grow where it is.
            if (!y.failed()) joined = q_catch_full([&] { return q_join_amend(std::move(owner(x)), y); });
        }
        if (!joined || joined.failed()) return false;
        owner(x) = std::move(joined);
        return true;
    }
};

// clang-format off
q_out run_steps(const number_loop& loop, tal_t** locals) {
    // Each step jumps to the next by itself, which the processor foresees better than one jump for all (CMakeLists.txt).
    static const void* const places[] = {
        &&aside_,     &&jump_,      &&move_,      &&global_,    &&item_,      &&part_,      &&cell_,
        &&row_,       &&field_,     &&store_,     &&put_,       &&amend_,     &&alter_,     &&lengthen_, &&enter_,     &&insert_,     &&push_,      &&add_one_,
        &&drop_,      &&word_,      &&pair_,      &&keys_,      &&one_key_,   &&join_, &&between_,   &&collect_,   &&turns_,     &&again_,     &&holds_,
        &&fails_,     &&add_,       &&sub_,       &&mul_,       &&div_,       &&idiv_,      &&mod_,
        &&aside_,     &&aside_,     &&aside_,     &&eq_,        &&ne_,        &&lt_,        &&le_,
        &&gt_,        &&ge_,        &&min2_,      &&max2_,      &&aside_, // as tal_op has them
        &&holding_eq, &&holding_ne, &&holding_lt, &&holding_le, &&holding_gt, &&holding_ge, &&failing_eq,
        &&failing_ne, &&failing_lt, &&failing_le, &&failing_gt, &&failing_ge, &&counting_eq, &&counting_ne,
        &&counting_lt, &&counting_le, &&counting_gt, &&counting_ge, &&also_eq, &&also_ne, &&also_lt, &&also_le,
        &&also_gt, &&also_ge, &&or_else_eq, &&or_else_ne, &&or_else_lt, &&or_else_le, &&or_else_gt, &&or_else_ge};
    registers_of all(loop, locals);
    uint8_t* const base = reinterpret_cast<uint8_t*>(all.r);
    const auto r = [base](uint16_t offset) -> q_out& { return *reinterpret_cast<q_out*>(base + offset); };
    // `end` is a step that can be jumped to. Its op has to lead to `aside_`, the one place where
    // the end is tested, so the other steps need no check for it.
    const step *const steps = loop.steps, *const end = steps + loop.number, *at = steps;
    int64_t rounds = 0;
    bool leaves = false; // the loop is given up
    const auto to_let_go = [&all](uint16_t offset) { return all.was_made(offset); };
    const auto to_local = [](uint16_t offset) { return offset < first_constant * sizeof(q_out); };
    int next;
// The op is used as an index without a check, so the order of `places` must be that of the ops. A
// new op needs its label at the same position.
#define GO(where)                                                                                                      \
    do {                                                                                                               \
        at = (where);                                                                                                  \
        goto* places[at->op];                                                                                          \
    } while (false)
    GO(at);

// Three ways in turn: numbers in registers, then vectors through `verb`, then the node of the
// whole statement.
#define VERB(name)                                                                                                     \
    name##_ : if (!computes<tal_op::name>(r(at->a), r(at->b), r(at->to)) && !all.verb(tal_op::name, *at)) goto aside_; \
    GO(at + 1);
    VERB(add) VERB(sub) VERB(mul) VERB(div) VERB(idiv) VERB(mod) VERB(min2) VERB(max2)
    VERB(eq) VERB(ne) VERB(lt) VERB(le) VERB(gt) VERB(ge)
#undef VERB

#define TEST(name)                                                                                                     \
    failing_##name : {                                                                                                 \
        const int yes = compares<tal_op::name>(r(at->a), r(at->b));                                                    \
        if (__builtin_expect(yes < 0, 0)) goto aside_;                                                                 \
        if (yes) GO(at + 1);                                                                                           \
        GO(steps + at->to);                                                                                            \
    }                                                                                                                  \
    holding_##name : {                                                                                                 \
        const int yes = compares<tal_op::name>(r(at->a), r(at->b));                                                    \
        if (__builtin_expect(yes < 0, 0)) goto aside_;                                                                 \
        if (!yes) GO(at + 1);                                                                                          \
        ++rounds;                                                                                                      \
        if (__builtin_expect(tal_interrupted() || leaves, 0)) goto turn;                                               \
        GO(steps + at->to);                                                                                            \
    }                                                                                                                  \
    counting_##name : {                                                                                                \
        const q_out& x = r(at->a);                                                                                     \
        if (__builtin_expect(x.word != val::i64 || x.payload == INT64_MIN, 0)) goto add_;                              \
        set(r(at->to), val::i64, int64_t(uint64_t(x.payload) + uint64_t(r(at->b).payload)));                           \
        ++at;                                                                                                          \
        goto holding_##name;                                                                                           \
    }                                                                                                                  \
    also_##name : {                                                                                                    \
        const int yes = compares<tal_op::name>(r(at->a), r(at->b));                                                    \
        if (__builtin_expect(yes < 0 || !adds_truth<tal_op::min2>(yes, r(at->to)), 0)) goto aside_;                    \
        GO(at + 1);                                                                                                    \
    }                                                                                                                  \
    or_else_##name : {                                                                                                 \
        const int yes = compares<tal_op::name>(r(at->a), r(at->b));                                                    \
        if (__builtin_expect(yes < 0 || !adds_truth<tal_op::max2>(yes, r(at->to)), 0)) goto aside_;                    \
        GO(at + 1);                                                                                                    \
    }
    TEST(eq) TEST(ne) TEST(lt) TEST(le) TEST(gt) TEST(ge)
#undef TEST

jump_:
    GO(steps + at->to);
move_:
    // Unboxed values are just copied. A boxed one needs an owner if the target is a local, and
    // `moves` sees to that.
    if (r(at->a).word < val::boxed) set(r(at->to), r(at->a).word, r(at->a).payload);
    else if (!all.moves(*at)) goto aside_;
    GO(at + 1);
global_: {
    const q_node& name = *loop.calls[at->b].node;
    // Read anew at each step, since a call or a statement run aside may have set the global
    // meanwhile.
    tal_t* value = q_env_cell_get(&name.cell, name.name);
    if (!value || (value->type > TAL_STR && value->type != TAL_TABLE && !is_plain_dict(value))) goto aside_;
    const q_out x = look_at(value);
    // A temporary may borrow the value from the global, but a local must have its own count.
    if (x.word < val::boxed || !to_local(at->to)) r(at->to) = x;
    else if (!all.keeps_part(*at, x)) goto aside_;
    GO(at + 1);
}
item_: {
    const q_out x = item_of(r(at->a), r(at->b));
    // Subtracting 1 makes one test of two: words from 1 up to boxed pass, while 0 wraps round to
    // the largest number and fails. A boxed item may be borrowed by a temporary. For a local it is
    // shared, and with word 0 `items` tries the general indexing.
    if (__builtin_expect(x.word - 1 < val::boxed - 1 || (x.word && !to_local(at->to)), 1)) set(r(at->to), x.word, x.payload);
    else if (!(x.word ? all.keeps_part(*at, x) : all.items(*at))) goto aside_;
    GO(at + 1);
}
cell_: {
    const q_out x = cell_of(r(at->a), r(at->b), r(at[1].a));
    // Unlike `item_`, there is no second try for word 0: keeps_part refuses it and the statement
    // runs aside.
    if (__builtin_expect(x.word - 1 < val::boxed - 1 || (x.word && !to_local(at->to)), 1)) set(r(at->to), x.word, x.payload);
    else if (!all.keeps_part(*at, x)) goto aside_;
    // The second index stands in the step behind, which is therefore passed over.
    GO(at + 2);
}
row_: {
    const q_out row = row_of(r(at->a), r(at->b));
    // What gives no row may still give an item, so the same step is run again as `item_`.
    if (!row.word) goto item_;
    set(r(at->to), row.word, row.payload);
    GO(at + 1);
}
field_: {
    if (!is_row(r(at->a))) goto item_;
    const q_out x = field_of(r(at->a), r(at->b));
    if (__builtin_expect(x.word - 1 < val::boxed - 1 || (x.word && !to_local(at->to)), 1)) set(r(at->to), x.word, x.payload);
    else if (!all.keeps_part(*at, x)) goto aside_;
    GO(at + 1);
}
store_:
    if (!store_at(r(at->a), r(at->b), r(at->to))) goto aside_;
    GO(at + 1);
put_: {
    tal_t* x = reinterpret_cast<tal_t*>(r(at->a).word);
    if (r(at->a).word < val::boxed) goto aside_;
    tal_t* const part = part_to_change(x, r(at->b));
    // Either the first index leads to a part that can be changed, and the second index is a place
    // in it, or both indexes together name one place in x.
    if (!(part ? store_at({uintptr_t(part), 0}, r(at[1].a), r(at->to))
               : store_item(own_place(x, r(at->b), r(at[1].a)), r(at->to))))
        goto aside_;
    GO(at + 2);
}
amend_:
    // The verb of the amendment is in `b` of the step behind. adds_at is there for a key that the
    // dictionary does not have yet.
    if (!amend_at(tal_op(at[1].b), r(at->a), r(at->b), r(at->to), all.adds_at(at))) goto aside_;
    GO(at + 2);
alter_: {
    tal_t* x = reinterpret_cast<tal_t*>(r(at->a).word);
    if (r(at->a).word < val::boxed) goto aside_;
    tal_t* const part = part_to_change(x, r(at->b));
    if (!(part ? amend_at(tal_op(at[1].b), {uintptr_t(part), 0}, r(at[1].a), r(at->to), all.adds_at(at))
               : amend_in(tal_op(at[1].b), own_place(x, r(at->b), r(at[1].a)), r(at->to))))
        goto aside_;
    GO(at + 2);
}
lengthen_:
    if (!all.lengthens(*at)) goto aside_;
    GO(at + 1);
enter_:
    // Refusal does not go aside here: the steps from at + 2 do the same work the longer way, and
    // success jumps past them.
    if (!enters_number(r(at->a), r(at->b), r(at->to))) GO(at + 2);
    GO(steps + at[1].b);
insert_: {
    // The cells fill (b + 1) / 2 steps: with 3 cells that is 2, so `on` is at + 3. Its `b` tells
    // where to go when the row was added; otherwise the steps after it make the record.
    const step* const on = at + 1 + (at->b + 1) / 2;
    if (!all.inserts(*at)) GO(on + 1);
    GO(steps + on->b);
}
push_:
    if (!all.push(*at, false)) goto aside_;
    GO(at + 1);
add_one_:
    if (!all.push(*at, true)) goto aside_;
    GO(at + 1);
drop_:
    if (!all.drop(*at)) goto aside_;
    GO(at + 1);
part_:
    if (!all.part(*at)) goto aside_;
    GO(at + 1);
keys_: {
    // The keys are borrowed from the dictionary. If that was made for a temporary it is to be let
    // go, and the keys would go with it, so `word_` does it with an owned answer.
    tal_t* const keys = to_let_go(at->a) ? nullptr : q_keys_of(r(at->a));
    if (!keys) goto word_;
    set(r(at->to), uintptr_t(keys), 0);
    GO(at + 1);
}
one_key_:
    // Writes nothing itself: it checks that the keys are of the kind that the following steps can
    // work with, and goes aside if not.
    if (r(at->to).word >= val::boxed || !is_one_key(r(at->b), r(at->a))) goto aside_;
    GO(at + 1);
word_: {
    const q_out x = r(at->a), out = loop.calls[at->b].word(x);
    // The quick way needs an unboxed answer and an operand that leaves nothing to free. All else,
    // word 0 included, is for `all.word`.
    if (__builtin_expect(out.word - 1 < val::boxed - 1 && (x.word < val::boxed || !to_let_go(at->a)), 1))
        set(r(at->to), out.word, out.payload);
    else if (!all.word(*at, out)) goto aside_;
    GO(at + 1);
}
pair_: {
    const q_out x = r(at->a), y = r(at->b), out = loop.calls[at[1].b].pair(x, y);
    // Both operands must have nothing to let go, since the quick way below frees nothing.
    const bool plain = (x.word < val::boxed || !to_let_go(at->a)) && (y.word < val::boxed || !to_let_go(at->b));
    if (__builtin_expect(out.word - 1 < val::boxed - 1 && plain, 1)) set(r(at->to), out.word, out.payload);
    else if (!all.pair(*at, out)) goto aside_;
    GO(at + 2);
}
join_:
    if (!all.joins_few(*at)) goto pair_;
    GO(at + 2);
between_:
    if (!all.between(*at)) goto aside_;
    GO(at + 2);
collect_:
    if (!all.collect(*at)) goto aside_;
    // Passes over the steps that just carry registers: 3 items take 2 of them, so the next step is
    // at + 3.
    GO(at + 1 + (at->b + 1) / 2);
turns_:
    // A count that is negative or no long is left to the node.
    if (r(at->a).word != val::i64 || r(at->a).payload < 0) goto aside_;
    // The count is copied because `again_` counts the register down, and the source must keep its
    // value.
    r(at->to) = r(at->a);
    GO(at + 1);
fails_:
    if (r(at->a).word != val::b8 && r(at->a).word != val::i64) goto aside_;
    // Any payload but 0 counts as true and goes on with the next step; 0 jumps.
    if (r(at->a).payload) GO(at + 1);
    GO(steps + at->to);
holds_:
    if (r(at->a).word != val::b8 && r(at->a).word != val::i64) goto aside_;
    if (r(at->a).payload) goto turn;
    GO(at + 1);
again_:
    // Tested before it is lowered: a count of 3 begins rounds at 3, 2 and 1, then ends at 0 and
    // leaves -1.
    if (r(at->a).payload-- > 0) goto turn;
    GO(at + 1);

aside_:
    // Reaching the end also lands here, so this must come before the lookup of a point.
    if (at == end) goto done;
    next = all.beside(at, rounds);
    leaves = all.gives_up;
    // The statement has been run and its loop should begin again, but it is to stop or be given
    // up, so the rest is done without steps.
    if (next == registers_of::loop_turns) next = all.without_steps(at);
    if (next == registers_of::failed) return all.answer;
    // An aside counts as a round too, which goes into the share that `beside` works out.
    ++rounds;
    GO(steps + next);
turn: // a loop begins anew
    // Each new round passes a test for an interrupt, so a loop without end can be stopped. The
    // `holding_` steps make the same test themselves and come here just when it fails.
    if (__builtin_expect(!tal_interrupted() && !leaves, 1)) {
        ++rounds;
        GO(steps + at->to);
    }
    next = all.without_steps(at);
    if (next == registers_of::failed) return all.answer;
    GO(steps + next);
#undef GO
done:
    // Until now unboxed results may exist in the registers alone. Storing them can fail when
    // memory ends, and that error is then the answer.
    if (val problem = all.write(); problem.failed()) return problem;
    return val(tal_null());
}
// clang-format on

} // namespace

namespace run {

q_out number_loop(const q_node& self, tal_t** locals) {
    // The cast is unchecked, so this function may be the `run` of number_loop nodes only.
    const auto& loop = static_cast<const on_registers::number_loop&>(self);
    // A loop once given up skips the steps from its start, as they went aside too often to be
    // worth it, or were stopped.
    return loop.given_up ? loop.plain(self, locals) : run_steps(loop, locals);
}

} // namespace run
