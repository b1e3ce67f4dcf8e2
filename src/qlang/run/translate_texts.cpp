// Expressions and functions of texts and short vectors that are tried at once, before the steps that do the same one by one
// (brief_texts.h).
#include "qlang/run/brief_texts.h"
#include "qlang/run/quick_words.h"
#include "qlang/run/registers.h"
#include "qlang/run/translation.h"
#include "qlang/values/function_value.h"

namespace on_registers {

// Makes the nodes of one expression, or finds out whether there can be any.
class translation::brief_nodes {
public:
    // The same walk is done twice: without a store to find out whether each node can be made, then
    // with one to make them. So nothing is taken from the store for an expression that turns out
    // not to fit.
    brief_nodes(const translation& steps, node_store* store) : steps(steps), store(store) {}

    const brief_node* expression(const q_node& n) { return node(n); }
    const brief_node* function(const q_code& code) {
        // Two parameters give 0b11: both have a value from the start and both registers are read.
        // Other locals count as empty until fill has met an assignment to them.
        own = reads = (1u << code.params) - 1, assigns = true;
        return body(code);
    }
    // A try must save enough. One call for each item will do by itself; otherwise there must be
    // texts, and at least 3 values made, or 2 in a function.
    bool is_worth_it() const { // a function leaves out steps, too
        return asks_each || (has_texts && made >= (assigns ? 2 : 3));
    }
    uint32_t reads = 0; // locals, by bit, whose registers it looks at
    bool has_loops = false;

private:
    int made = 0; // values that the usual steps would make
    bool has_texts = false;
    bool asks_each = false; // nobody but a word sees what a function answers for each item
    const translation& steps;
    node_store* const store; // null for who only wants to know
    uint32_t own = 0;        // locals of a function that have a value, by bit
    bool assigns = false;    // they may be assigned
    bool inside = false;     // of a function that is called for each item
    bool of_globals = false;
    static constexpr int few_made = 3; // in each round

    // Without a store the answer is one shared node that only says yes by not being null. With a
    // store, null means that there was no room, and callers pass that on as a failure.
    const brief_node* keep(const brief_node& x) {
        static constexpr brief_node any{};
        if (!store) return &any;
        brief_node* const kept = store->make<brief_node>();
        if (kept) *kept = x;
        return kept;
    }
    const brief_node* node(const q_node& n) {
        brief_node x;
        return fill(x, n) ? keep(x) : nullptr;
    }
    // From the last to the first, as they run; then(i, before) hears of each, and what was made before it.
    static void nothing(int, int) {}
    template <class F = void(int, int)>
    bool kids(brief_node& x, const q_node* const* all, int count, F&& then = nothing) {
        const brief_node** const to = store ? store->make<const brief_node*>(count) : nullptr;
        x.kids = to, x.count = count;
        if (store && !to) return false;
        // The order matters for own as well: in `a+a:1` the assignment on the right is met first,
        // so the a on the left is known to have a value.
        for (int i = count; i-- > 0;) {
            const int before = made;
            const brief_node* const kid = node(*all[i]);
            if (!kid) return false;
            if (to) to[i] = kid;
            then(i, before);
        }
        return true;
    }
    // One statement needs no node around it. Of several, the last gives the answer, so in_order
    // gets false and takes no loop there.
    const brief_node* body(const q_code& code) {
        if (code.count == 1) return node(*code.statements[0]);
        brief_node x{.run = brief::statements};
        return in_order(x, code.statements, code.count, false) ? keep(x) : nullptr;
    }
    // Statements from the first to the last. Only those whose answer is of no use may be loops.
    bool in_order(brief_node& x, const q_node* const* all, int count, bool unused) {
        const brief_node** const to = store ? store->make<const brief_node*>(count) : nullptr;
        x.kids = to, x.count = count;
        for (int i = 0; i < count; ++i) {
            const bool loops = plain_run(*all[i]) == run::while_ && (unused || i < count - 1);
            const brief_node* const one = loops ? loop(*all[i]) : node(*all[i]);
            if (!one || (store && !to)) return false;
            if (to) to[i] = one;
        }
        return true;
    }
    const brief_node* loop(const q_node& n) {
        const uint32_t outside = own;
        const int before = made;
        brief_node x{.run = brief::loop};
        // The condition is the first of the kids and runs in order with the statements. No answer
        // of the loop is used, so a loop may stand even at its end.
        if (!assigns || !in_order(x, n.kids, n.count, true)) return nullptr;
        own = outside; // it may have no round
        // Three values made in each turn are enough to make the try worth it, with or without
        // texts.
        has_loops = true, asks_each |= made - before >= few_made;
        return keep(x);
    }

    // Answers whether n can be part of a try, and fills x for it. Most cases set x.run and then
    // give the kids the last word, so x may be half filled after a no and must not be kept.
    bool fill(brief_node& x, const q_node& n) {
        if (n.kind == Q_RUN_LOCAL) {
            // In a function, a local that has had no value on the way here ends the try. Outside
            // of one, the local's register is noted for at_once, which copies just those.
            if (n.slot >= brief_room::most_locals || (assigns && !(own >> n.slot & 1))) return false;
            if (!assigns) reads |= 1u << n.slot; // those of a loop or function around it
            return x.run = brief::local, x.slot = n.slot, true;
        }
        if (n.kind == Q_RUN_CONST) {
            has_texts |= std::abs(n.value->type) == TAL_CHARV;
            // A constant that look can't take has a kind of 0, which makes this a no.
            return x.run = brief::constant, (x.constant = brief::look(look_at(n.value))).kind;
        }
        if (n.kind != Q_RUN_OTHER || (n.flags & ~(Q_NODE_UNUSED | Q_NODE_FREE))) return false;
        // The address of the cell is kept, not what is in it. of_globals keeps calls from
        // remembering answers that could change with it.
        if (n.run == run::global) return x.run = brief::global, x.cell = &n.cell, of_globals = true;
        if (n.run == run::set_local) {
            // The right side comes before the slot gets its bit, so `a:a,1` is refused if a has no
            // value yet.
            if (!assigns || n.slot >= brief_room::most_locals || !kids(x, n.kids, 1)) return false;
            return own |= 1u << n.slot, x.run = brief::assign, x.slot = n.slot, true;
        }
        if (n.run == run::extend || n.run == run::shorten) {
            if (!assigns || n.slot < 0 || n.slot >= brief_room::most_locals) return false;
            x.run = brief::assign, x.slot = n.slot;
            if (n.run == run::shorten) return kids(x, n.kids, 1);
            // `x,:y` is put as `x:x,y`. The node for the old x lives only in this block, which
            // will do: of a local, fill takes the slot and keeps no address.
            const q_node old{.slot = n.slot, .kind = Q_RUN_LOCAL}, *const both[] = {&old, n.kids[0]};
            brief_node joined{.run = brief::chain};
            return ++made, kids(joined, both, 2) && holds(x, keep(joined));
        }
        if (!n.kids) return false;
        if (run::is_choice(n)) {
            // No branch may give a first value to a local, as only one of them will run and the
            // others would leave it empty. Locals that had a value before may be assigned.
            const uint32_t before = own;
            int most = 0; // of the values one is made
            const auto count = [&](int i, int outside) {
                // Branches are at odd places, and the last of an odd count is one too. Setting
                // made back after each keeps them from adding up. If one makes 3 values and the
                // other 1, most is 3 and 2 are added below; what the conditions make stays
                // counted.
                if (i % 2 || i == n.count - 1) most = std::max(most, made - outside), made = outside;
            };
            const bool done = n.count % 2 && kids(x, n.kids, n.count, count) && own == before;
            made += std::max(most - 1, 0); // there would be one in any case
            return x.run = brief::choose, done;
        }
        if (n.run == run::list && !n.count)
            return x.run = brief::constant, x.constant = brief::look(look_at(&q_empty_list)), true;
        if (n.run == run::list) return ++made, x.run = brief::collect, n.count && kids(x, n.kids, n.count);
        if (const iteration what = steps.iteration_of(n); what.f) return iterates(x, what);
        if (const std::string_view name = n.count == 2 ? names_word(x, *n.kids[0]) : ""; !name.empty())
            return ++made, asks_all(x, n, name);
        if (indexes(n)) return x.run = brief::index, kids(x, n.kids, 2);
        return n.value && !n.name && word(x, n); // `d[i;j],:x` has a name, which gets what the word answers
    }
    static bool indexes(const q_node& n) {
        if (n.kind != Q_RUN_OTHER || n.count != 2 || !n.kids || n.flags & ~Q_NODE_UNUSED) return false;
        const q_node& head = *n.kids[0];
        // Types of atoms are negative and become large as uint8_t, as -1 becomes 255, so only
        // lists and dictionaries pass as heads.
        if (head.kind == Q_RUN_CONST) return uint8_t(head.value->type) <= TAL_DICT; // as `"0123456789abcdef"x`
        return !n.value && n.by_head && (head.kind == Q_RUN_LOCAL || head.run == run::global);
    }
    static bool filters(const q_node& n) { // `x where y`, if x is data
        const bool plain = n.kind == Q_RUN_OTHER && n.count == 2 && n.kids && !(n.flags & ~Q_NODE_UNUSED);
        return plain && !n.value && n.by_head && inner_name(*n.kids[1]) == "where";
    }

    // `any` and `all` are written in q.
    static std::string_view names_word(brief_node& x, const q_node& name) {
        // The word is found by its name if it is a global, or by the function itself if the node
        // already holds that. Without a quick way for it the answer is empty, and callers go on to
        // other forms.
        const q_op_row* const row = name.run == run::global             ? q_registry_row(name.name)
                                    : q_carrier(name.value) == Q_LAMBDA ? q_registry_row_of(name.value, 1)
                                                                        : nullptr;
        x.meant = row ? run::quick_way_of(row) : nullptr;
        if (!x.meant) return "";
        return x.named = &name, x.word = brief::word_of(row->name), row->name;
    }
    // A word that answers an atom for a whole vector.
    bool asks_all(brief_node& x, const q_node& n, std::string_view word) {
        const q_node& of = *n.kids[1];
        const iteration all = steps.iteration_of(of);
        const tal_t* const lowered =
            all.f && q_carrier(all.f->value) == Q_LAMBDA ? q_lambda_lowered(all.f->value) : nullptr;
        // A word that came by its name is as open to change as a global, so it counts as one.
        of_globals |= x.named != nullptr;
        asks_each |= all.f && !(lowered && q_code_of(lowered)->computes); // arithmetic is quick already
        // Without a fold over both sides, what the word is asked of is made first, and the word
        // then goes over it.
        if (!run::quick_fold_of(n))
            return x.run = brief::of_word, x.word = brief::word_of(word), kids(x, n.kids + 1, 1);
        x.folds = q_side_folds_of(word, *of.row->dyadic.op);
        if (!x.folds) return false;
        // `sum x*y` can go over x and y without making the product. If the right side is itself `y
        // i`, as in `sum x*y i`, the three parts are handed over and `y i` isn't made either.
        if (!indexes(*of.kids[2])) return x.run = brief::of_fold, kids(x, of.kids + 1, 2);
        const q_node* const three[] = {of.kids[1], of.kids[2]->kids[0], of.kids[2]->kids[1]};
        return x.run = brief::of_fold_at, kids(x, three, 3);
    }

    bool word(brief_node& x, const q_node& n) {
        // Only words built in pass. Their meaning is known here, while other functions have to
        // come through names_word or calls.
        if (!n.row || !q_is_builtin(n.value)) return false;
        if (n.count == 2) {
            const std::string_view name = inner_name(n);
            const bool of_number = name == "neg" || name == "abs";
            made += makes(name);
            if (name == "sum" || name == "max" || name == "min") return asks_all(x, n, name);
            if ((name == "first" || name == "last") && filters(*n.kids[1])) {
                // In `first x where y` the kid is `x where y`. Its head is x, and the second kid
                // of its `where y` is y, so neither the places nor the items picked by them need
                // to be made.
                const q_node* const both[] = {n.kids[1]->kids[0], n.kids[1]->kids[1]->kids[1]};
                asks_each = true; // one of them is an item, and none of the others is
                return x.run = name == "first" ? brief::first_where : brief::last_where, kids(x, both, 2);
            }
            has_texts |= name == "upper" || name == "lower" || name == "string" || name == "trim";
            // Both words are done in one go, so the vector between them isn't made.
            if (name == "where" && inner_name(*n.kids[1]) == "not")
                return x.run = brief::of_word, x.word = brief::word_of("where not"), kids(x, n.kids[1]->kids + 1, 1);
            x.run = of_number ? brief::of_number : brief::of_word;
            if (of_number) x.quick = run::quick_word_of(n);
            else x.word = brief::word_of(name);
            return x.word && kids(x, n.kids + 1, 1);
        }
        if (n.count == 4 && n.row->is("ssr")) return ++made, x.run = brief::replace, kids(x, n.kids + 1, 3);
        // The row may have other forms of the word. The tables asked below are about the one with
        // two arguments, so the value must be that one.
        if (n.count != 3 || n.value != q_registry_row_value(n.row, 2)) return false;
        if (const q_quick_verb* const verb = q_quick_of(n)) {
            x.run = brief::verb_of(*n.row->dyadic.op);
            return x.verb = verb->fn, kids(x, n.kids + 1, 2);
        }
        if (n.run == run::join_last && !inside) return false; // it grows where it lies
        const std::string_view name = n.row->name;
        const q_node &left = *n.kids[1], &right = *n.kids[2];
        if (name == "!") {
            // Only `-27!(n;x)` with the pair written out is taken. Its two items become the kids
            // directly, so the list around them isn't made; any other left side or length is a no.
            const bool decimals = left.kind == Q_RUN_CONST && left.value->type == -TAL_I64 && left.value->i64 == -27;
            made += 2, has_texts = true;
            return x.run = brief::decimals,
                   decimals && right.run == run::list && right.count == 2 && kids(x, right.kids, 2);
        }
        if (name == "$" && left.kind == Q_RUN_CONST && run::quick_cast_to(look_at(left.value)))
            return x.run = brief::of_quick_pair, x.both = run::quick_pair_of(n), kids(x, n.kids + 1, 2);
        made += makes(name);
        if (name == ",") return joins(x, n);
        if (name == ".") return false; // which calls functions, too
        x.run = brief::of_pair, x.pair = brief::pair_of(name);
        return x.pair && kids(x, n.kids + 1, 2);
    }
    // `a,b,c` is `a,(b,c)`. all begins with a, the loop adds b and moves rest on to c, which is
    // added last: three kids for one chain, with no `b,c` in between. The bound leaves a place for
    // rest, which may then itself be a join.
    bool joins(brief_node& x, const q_node& n) {
        const q_node* all[brief::most_joined] = {n.kids[1]};
        const q_node* rest = n.kids[2];
        int count = 1;
        for (; count + 1 < brief::most_joined && rest->count == 3 && is_word(*rest, ","); rest = rest->kids[2])
            all[count++] = rest->kids[1];
        all[count++] = rest;
        if (count == 2) return x.run = brief::of_pair, x.pair = brief::pair_of(","), kids(x, all, 2);
        return x.run = brief::chain, kids(x, all, count);
    }
    // Tells whether a word adds to made: `upper` adds 1, while `count` and the others listed add
    // nothing.
    static bool makes(std::string_view name) {
        constexpr std::string_view others[] = {"neg", "abs", "first", "last", "count",  "key",  "value",
                                               "in",  "~",   "@",     "$",    "enlist", "like", "sum"};
        return std::ranges::find(others, name) == std::end(others);
    }

    bool iterates(brief_node& x, const iteration& what) {
        if (what.iter == Q_EACH && what.count == 1 && !what.part && !names_word(x, *what.f).empty())
            return made += 2, x.run = brief::each_word, kids(x, what.args, 1);
        if (what.f->kind != Q_RUN_CONST || (what.part && what.iter != Q_EACH)) return false;
        // For a derived function as a whole the one inside it is wanted, as the outermost iterator
        // is already in what.iter.
        tal_t* f = what.whole ? q_slot(what.whole, Q_DERIV_FN) : what.f->value;
        const q_op_row* const row = q_is_builtin(f) ? q_registry_operand_row(f) : nullptr;
        made += 2;
        if (what.iter == Q_OVER && what.count == 3 && row && row->is("ssr"))
            return x.run = brief::replace_all, kids(x, what.args, 3);
        // Comes before the forms for words built in, for which it answers an empty list and leaves
        // f as it was.
        if (const auto iterators = taken_apart(what, f); !iterators.empty()) return calls(x, what, f, iterators);
        if (what.count == 1 && what.iter == Q_EACH) {
            if (what.part || !row || !row->monadic.name || !kids(x, what.args, 1)) return false;
            const std::string_view name = row->monadic.name;
            // Counts of all the items are one word over the whole, not a word called for each.
            if (name == "count") return x.run = brief::of_word, x.word = brief::word_of("count each"), true;
            return x.run = brief::each_word, x.word = brief::word_of(name), x.word != nullptr;
        }
        if (what.count != 2 || !row || !row->name) return false;
        // An atom on the left is the same for each item on the right, so each with it does what
        // each right does.
        const bool beside = what.args[0]->kind == Q_RUN_CONST && what.args[0]->value->type < 0;
        x.run = what.iter == Q_EACH_RIGHT || (what.iter == Q_EACH && beside) ? brief::each_right
                : what.iter == Q_EACH_LEFT                                   ? brief::each_left
                                                                             : nullptr;
        return x.run && (x.pair = brief::pair_of(row->name)) && kids(x, what.args, 2);
    }

    // A function that is called for each item of some of its arguments, as in `x f/:\:y`, and the iterators, from the
    // outermost on. None for all else.
    static std::vector<q_iter_id> taken_apart(const iteration& what, tal_t*& f) {
        std::vector<q_iter_id> all{what.iter};
        tal_t* inner = f;
        // In `x f/:\:y` what.iter is the outer each left, and each right comes from the derived
        // function inside. A restricted one ends the walk, and as it is no lambda, the answer is
        // then an empty list.
        for (; q_carrier(inner) == Q_DERIVED && !q_fn_is_restricted(inner); inner = q_slot(inner, Q_DERIV_FN))
            all.push_back(q_fn_iter(inner));
        const auto fits = [&what](q_iter_id iter) {
            return what.count == 1 ? iter == Q_EACH || iter == Q_OVER
                                   : what.count == 2 && (iter == Q_EACH_LEFT || iter == Q_EACH_RIGHT);
        };
        if (q_carrier(inner) != Q_LAMBDA || !std::ranges::all_of(all, fits)) return {};
        return f = inner, all;
    }

    bool calls(brief_node& x, const iteration& what, tal_t* f, const std::vector<q_iter_id>& iterators) {
        failure problem;
        const q_code* const code = q_lambda_lowered(f) ? q_code_of(q_lambda_lowered(f)) : q_lambda_nodes(f, &problem);
        std::vector<const q_node*> given;
        // Arguments that were fixed before come first, then those given now. With `f[a;]` held is
        // 0b1, so countr_one gives 1, the place of the items.
        const uint32_t held = what.part ? add_held(*what.part, given) : 0;
        given.insert(given.end(), what.args, what.args + what.count);
        x.slot = what.count == 1 ? std::countr_one(held) : 1; // of the last one
        const int count = int(given.size());
        // Every parameter must have its argument and the locals must fit in a room, or the
        // function is left to the usual steps.
        if (!code || code->params != count || code->types || code->slots > brief_room::most_locals) return false;
        if (q_fn_is_restricted(f) || q_registry_row_of(f, 1) || !kids(x, given.data(), count)) return false;
        // The body is looked at with its own locals: with two arguments own is 0b11. What held
        // outside is put back right after body, before anything can return.
        const uint32_t outer = std::exchange(own, (1u << count) - 1);
        const bool assigned = std::exchange(assigns, true), was_inside = std::exchange(inside, true),
                   globals = std::exchange(of_globals, false);
        // of_globals was cleared above, so it now tells of this body alone. It is joined with the
        // outer one afterwards, as a global in here makes the function around it depend on it too.
        const int before = made;
        const brief_node* one = body(*code);
        const bool always_same = !of_globals;
        own = outer, assigns = assigned, inside = was_inside, of_globals |= globals;
        const bool converges = std::ranges::find(iterators, Q_OVER) != iterators.end();
        // A round of `/` has to make at least 3 values, or the steps are as well left to do it.
        if (converges && made - before < few_made) return false;
        has_loops |= converges;
        asks_each |= converges || iterators.size() > 1; // whose functions steps would call from outside
        // Wraps from the innermost iterator to the outermost. In `x f/:\:y` the body first goes
        // into an each over slot 1, and that into an each over slot 0.
        for (size_t i = iterators.size(); one && i-- > 0;) {
            brief_node all{.run = iterators[i] == Q_OVER ? brief::converge : brief::each,
                           .slot = iterators[i] == Q_EACH_LEFT ? 0 : x.slot};
            // With one argument and no globals the answer depends on the item alone, so it can be
            // remembered. Room for that is taken only if the function ends in a choice.
            const bool remembers = store && always_same && count == 1;
            if (remembers && run::is_choice(*code->statements[code->count - 1]))
                all.known = store->make<brief_part>(256);
            one = holds(all, one) ? keep(all) : nullptr;
        }
        x.run = brief::call;
        if (!store) return one;
        // The kids move to a list with one more place, and the body goes last, behind the
        // arguments.
        const brief_node** const all = one ? store->make<const brief_node*>(count + 1) : nullptr;
        if (!all) return false;
        *std::copy_n(x.kids, count, all) = one;
        return x.kids = all, x.count = count + 1, true;
    }
    bool holds(brief_node& x, const brief_node* kid) { // nothing else
        const brief_node** const to = store ? store->make<const brief_node*>(1) : nullptr;
        if (!kid || (store && !to)) return false;
        if (to) *to = kid;
        return x.kids = to, x.count = 1, true;
    }
};

template <class F>
const brief_texts* translation::brief(F&& nodes) {
    // While tried is set, the steps being made are those for a failed try, and their parts get no
    // tries of their own.
    if (!memory || tried || takes_functions) return nullptr;
    // The first walk has no store, so the memory is touched only for what fits and is worth it.
    brief_nodes fits(*this, nullptr), made(*this, memory);
    if (!nodes(fits) || !fits.is_worth_it()) return nullptr;
    const brief_node* const top = nodes(made);
    brief_texts* const all = top ? memory->make<brief_texts>() : nullptr;
    if (all) all->top = top, all->reads = made.reads;
    // Starts 4 below the limit, so that four failures at the start already end the tries.
    if (all && made.has_loops) all->misses = brief_texts::most_misses - 4; // a try takes longer
    return all;
}

// Leaves b of the second step open. The caller must set it to where to go on after a try that
// worked; after one that failed, the steps behind it run.
int translation::tries(const brief_texts& all, const q_node& n, int to) {
    const size_t first = steps.size();
    emit(at_once, to, 0, call_number({.node = &n, .brief = &all}));
    const int on = emit(aside);
    done_by(n, first);
    return on;
}

// nowhere says that there is no try and the usual way is still to be taken; other negative answers
// come from value_of, which has failed. Where the left side is the very local that is wanted, no
// try is made.
int translation::briefly(const q_node& n, int want) {
    const bool grows = n.count == 3 && n.kids && want >= 0 && n.kids[1]->kind == Q_RUN_LOCAL && n.kids[1]->slot == want;
    const brief_texts* const all = grows ? nullptr : brief([&](brief_nodes& x) { return x.expression(n); });
    if (!all) return nowhere;
    const int before = temporary, to = want < 0 ? new_register() : want;
    const int on = tries(*all, n, to);
    tried = true;
    const int made = value_of(n, to);
    tried = false;
    if (made < 0) return made;
    // Both ways must leave the value in the same register, as what follows can't tell which was
    // taken.
    if (made != to) emit(move, to, made);
    steps[size_t(on)].b = here();
    if (points.back().changed < 0) temporary = want < 0 ? to + 1 : before;
    return to;
}

bool translation::function_briefly(const q_code& code) {
    const brief_texts* const all =
        code.slots > brief_room::most_locals ? nullptr : brief([&](brief_nodes& x) { return x.function(code); });
    if (!all) return false;
    static constexpr q_node nothing{.kind = Q_RUN_CONST}; // none of these two steps goes aside
    // The steps lie like this: try at 0, its open step at 1, a jump at 2, leave at 3, the usual
    // steps from 4 on. A try that worked goes to 3, and one that failed goes on at 2 and over the
    // leave.
    begin({.node = &nothing, .answers = true});
    const int to = new_register();
    const int on = tries(*all, nothing, to);
    const int over = emit(jump);
    steps[size_t(on)].b = here();
    emit(leave, 0, to);
    steps[size_t(over)].to = here();
    temporary = to;
    // tried stays set for the rest of the function, so its expressions aren't tried one by one
    // after the whole has failed.
    return tried = true;
}

bool registers_of::at_once(const step& s) {
    const brief_texts& all = *code->calls[s.b].brief;
    // At the limit this returns before misses can go down again, so the step is never tried from
    // then on.
    if (all.misses == brief_texts::most_misses) return false;
    brief_room room;
    // Takes the lowest bit each time and clears it: 0b101 gives slot 0, then slot 2. Atoms are
    // copied as they are, and the rest are looked at where they lie.
    for (uint32_t left = all.reads; left; left &= left - 1) {
        const int slot = std::countr_zero(left);
        const q_out x = get(r[slot]);
        room.locals[slot] = x.word < val::boxed ? brief_part::atom(x.word, x.payload) : brief::look(x);
    }
    const brief_part made = all.top->run(*all.top, room);
    // A text goes into room that the register already has, if there is some and it fits; otherwise
    // a new value is made and kept. A part of kind 0 is a try that failed, and nothing is kept for
    // it.
    ref* const over = made.kind == made.text ? room_at(s.to) : nullptr;
    bool done = true;
    if (made.is_atom()) set(at(s.to), made.kind, made.payload);
    else if (over && run::put_text(made.view(), *over)) set(at(s.to), uintptr_t(over->get()), 0);
    else done = made.kind && keep(s.to, val(brief::value_of(made)));
    // A success takes back one failure, so tries end only where failures outweigh successes by
    // enough to reach the limit.
    if (!done) ++all.misses;
    else if (all.misses) --all.misses;
    return done;
}

} // namespace on_registers
