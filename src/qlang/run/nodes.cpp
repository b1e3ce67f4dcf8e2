// Lowering: decides once what each form of a tree means, so that running it only follows pointers. One walk makes a
// node of each form and gives it the runner that fits: a name that is a local gets its slot, a verb its row in the
// table of words, plain numbers a short way.
#include "qlang/run/nodes.h"

#include <algorithm>
#include <vector>

#include "qlang/behaviour/join_values.h"
#include "qlang/run/call.h"
#include "qlang/run/protected_call.h"
#include "qlang/run/queries.h"
#include "qlang/run/quick_words.h"
#include "qlang/run/steps.h"
#include "qlang/values/bare_arguments.h"
#include "qlang/values/word_row.h"
#include "qlang/values/word_values.h"
#include "runtime/interrupt.h"
#include "vec/sym.h"

namespace {

// A call with more arguments becomes a node that fails with a rank error when it is run; an
// assignment with more indices fails likewise.
constexpr int max_args = 60;
// How deep `lower` may nest. A deeper tree ends the whole lowering with a limit error before the
// stack runs out.
constexpr int max_depth = 2048;

bool is_name(const tal_t* x) { return x && x->type == -TAL_SYM; }
// The head is the first item, so the tree of `x+y` has three items and two arguments.
int64_t arg_count(const tal_t* tree) { return tree->len - 1; }

// A derived node keeps its iterator's number in `slot`, so this may say yes where the local isn't
// read. For `give_away` that costs a copy and no more.
bool uses(const q_node* n, int slot) {
    return n->slot == slot || std::any_of(n->kids, n->kids + (n->kids ? n->count : 0),
                                          [slot](const q_node* kid) { return uses(kid, slot); });
}

// What is made last of a lambda's own value may take that, and need not copy it. So may what takes its place, as in
// `x:@[x;i;f;y]`.
void give_away(q_node* last, int assigned = -1) {
    // `value` is set for calls whose head is a known constant. Three kids are the head and two
    // arguments; a flag, such as one for an argument left out, rules the call out.
    if (last->kind != Q_RUN_OTHER || last->count < 3 || last->flags || !last->value) return;
    const q_node& own = *last->kids[1];
    const auto uses_own = [&own](const q_node* other) { return uses(other, own.slot); };
    if (own.kind != Q_RUN_LOCAL) return;
    if (last->run == run::query && own.slot == assigned && run::is_plain_update(*last)) last->slot = assigned;
    // Five kids are the head and four arguments, as in `@[x;i;f;y]`; three are the head and both
    // sides of `x,y`.
    const bool amends = last->count == 5 && (last->value == q_registry_lookup(q_glyph_sym('@'), 2) ||
                                             last->value == q_registry_lookup(q_glyph_sym('.'), 2));
    const bool joins = last->count == 3 && last->value->type == TAL_BINARY && last->row && last->row->calls(q_join);
    // Without an assignment, as in a lambda's last statement, a join or an amend will do. With one
    // it has to be an amend of the very variable that is assigned.
    if (assigned < 0 ? !joins && !amends : !amends || own.slot != assigned) return;
    // In `@[x;x 0;+;1]` the index reads x as well, so x can't be given up to the amend.
    if (amends && std::any_of(last->kids + 2, last->kids + last->count, uses_own)) return;
    last->slot = own.slot;
    last->run = joins ? run::join_last : run::amend_last;
    if (!amends || last->value != q_registry_lookup(q_glyph_sym('@'), 2) || last->kids[3]->kind != Q_RUN_CONST) return;
    const q_op_row* verb = q_registry_row_of(last->kids[3]->value, 2);
    // The 1 keeps a verb whose op is 0 apart from a `number` of 0.
    if (q_quick(verb)) last->number = 1 + int64_t(*verb->dyadic.op);
}

// Builds nodes into blocks that the code's list owns, beside the values that the nodes refer to.
class lowering {
public:
    node_store store;
    std::span<const int64_t> locals; // of a lambda, by slot
    bool in_lambda = false;
    bool only_globals = false;             // what is no local here is none of a caller's
    bool in_root = false;                  // of a lambda that was made there
    q_function_slots* functions = nullptr; // of a lambda
    std::vector<lowered_part> parts;       // of the loops of globals that are being lowered

    // A loop of globals with some of them as locals.
    const q_node* with_locals(const on_registers::global_loop& loop) {
        // Raised for good, as this lowering makes nothing but the loop: `lower` then notes a part
        // for each form, and the caller collects them.
        ++loops;
        functions = store.make<q_function_slots>();
        std::vector<tal_t*> trees(loop.trees, loop.trees + loop.count);
        // The first tree of a `do` is its count. Here it becomes the name of the last local, so
        // the caller has to put the counter at the end of `locals`.
        if (loop.plain == run::do_) trees[0] = store.keep(tal_sym(locals.back())); // the turns that are left
        return functions && trees[0] ? control(loop.plain, trees.data(), loop.count) : nullptr;
    }

    // Null means that the store holds an error and the whole lowering ends; callers pass it up at
    // once. A form that is merely wrong gets a node that fails when it is run, so the statements
    // before it still take place.
    const q_node* lower(tal_t* tree, bool unused = false) {
        if (store.failed()) return nullptr;
        if (depth >= max_depth) return store.fail(q_err(Q_ERR_LIMIT)), nullptr;
        if (tal_interrupted()) return store.fail(q_err(Q_ERR_STOP)), nullptr;
        ++depth;
        q_node* n = form(tree, unused);
        --depth;
        // The flag comes after `form`, so the tests in there see the node's flags without it.
        // Later tests of a lowered kid have to mask it out, as `drops_own` and `amend_own` do.
        if (n && unused) n->flags |= Q_NODE_UNUSED;
        if (n && q_places_wanted) q_places_wanted->carry_over(tree, n);
        // Inside a loop of globals each form is noted with its node. Kids are noted before what
        // contains them.
        if (n && loops) parts.push_back({tree, n});
        return store.failed() ? nullptr : n;
    }

    // Of n statements the first n-1 have answers that nobody reads; the last one counts unless
    // `all_unused` says otherwise. The array has room for one even when n is 0, so null always
    // means failure.
    const q_node** statements(tal_t* const* trees, int64_t n, bool all_unused = false) {
        const q_node** made = store.make<const q_node*>(std::max<int64_t>(n, 1));
        if (!made) return nullptr;
        for (int64_t i = 0; i < n; ++i) {
            made[i] = lower(trees[i], all_unused || i < n - 1);
            if (!made[i]) return nullptr;
        }
        return made;
    }

    // The same statement, run with a restricted client's rights.
    const q_node* restricted(const q_node* statement) {
        // For a return the rights go inside it: `q_run_body` runs the kid of a return and not the
        // return itself, so a wrapper around the outside would be passed over.
        const bool leaves = statement->kind == Q_RUN_RETURN;
        q_node* made = node(leaves ? run::give_back : run::restricted);
        const q_node** kid = store.make<const q_node*>();
        if (!made || !kid) return nullptr;
        *kid = leaves ? restricted(statement->kids[0]) : statement;
        made->kids = kid;
        made->count = 1;
        if (leaves) made->kind = Q_RUN_RETURN;
        return made;
    }

    // The text of a word, which runs where its quick way does not do.
    const q_node** plainly(const q_node** text, int64_t n, const q_op_row* word) {
        // kids[0] is the text, a single statement or a block of them, and kids[1] is the node
        // itself. What is returned starts at kids[1] and so serves as an array of one statement.
        // `count` stays 1, which keeps a walk over the kids from going round in a circle.
        q_node *made = node(run::plainly), *all = node(run::block);
        const q_node** kids = store.make<const q_node*>(2);
        if (!made || !all || !kids) return nullptr;
        all->kids = text;
        all->count = int32_t(n);
        kids[0] = n == 1 ? text[0] : all;
        kids[1] = made; // which is the only statement
        made->kids = kids;
        made->count = 1;
        made->row = word;
        return kids + 1;
    }

private:
    // `depth` counts the calls of `lower` that are under way, `loops` the loops of globals around
    // the present form. Parts are noted while `loops` is not 0.
    int depth = 0, loops = 0;

    int slot_of(int64_t name) const {
        auto at = std::find(locals.begin(), locals.end(), name);
        return at == locals.end() ? -1 : int(at - locals.begin());
    }

    q_node* node(q_run_fn fn, tal_t* value = nullptr) {
        q_node* n = store.make<q_node>();
        if (n) n->run = fn, n->value = value;
        return n;
    }
    // An error among the values fails when the node is run. A null value comes from a store that
    // has failed and is passed on as null.
    q_node* constant(tal_t* value) {
        if (!value) return nullptr;
        if (value->type == TAL_ERROR) return node(run::fail, value);
        q_node* n = node(run::constant, value);
        if (n) n->kind = q_is_hole(value) ? Q_RUN_HOLE : Q_RUN_CONST;
        return n;
    }
    q_node* error(q_err_kind kind) { return error(q_err(kind)); }
    // The node owns nothing: the store keeps the error and the node points at it.
    q_node* error(ref why) {
        tal_t* made = store.keep_any(std::move(why));
        return made ? node(run::fail, made) : nullptr;
    }

    // A node over the lowered items; a null item is `::`. Nobody looks at the answers behind the first `used`.
    q_node* with_kids(q_run_fn fn, tal_t* const* trees, int64_t n, int64_t used = INT64_MAX) {
        return with_kids(node(fn), trees, n, used);
    }
    q_node* with_kids(q_node* made, tal_t* const* trees, int64_t n, int64_t used) {
        const q_node** kids = store.make<const q_node*>(std::max<int64_t>(n, 1));
        if (!made || !kids) return nullptr;
        for (int64_t i = 0; i < n; ++i) {
            kids[i] = lower(trees[i], i >= used);
            if (!kids[i]) return nullptr;
        }
        made->kids = kids;
        made->count = int32_t(n);
        return made;
    }

    // Atoms of symbols are names, vectors of them are quoted symbols or applications, and a list
    // with items is a form. All else, the empty list too, stands for itself.
    q_node* form(tal_t* tree, bool unused) {
        if (!tree) return constant(&__tal_null);
        if (is_name(tree)) return name(tree->i64);
        if (tree->type == TAL_SYM) return symbols(tree);
        if (tree->type != TAL_LIST || tree->len == 0) return constant(tree);
        return list(tree, unused);
    }

    // Words come before locals, the one-argument form before the two-argument one. That is why
    // `assign` refuses a local with a reserved name: it could be set but not read.
    q_node* name(int64_t sym) {
        tal_t* word = q_registry_lookup(sym, 1);
        if (!word) word = q_registry_lookup(sym, 2);
        if (word) {
            q_node* n = constant(word);
            if (n) n->row = q_registry_row(sym), n->name = sym;
            return n;
        }
        int slot = slot_of(sym);
        // A local with the whole name, dot and all, has been ruled out before the name is split.
        if (q_node* part = slot < 0 ? part_of_local(sym) : nullptr) return part;
        bool self = in_lambda && tal_sym_text(sym) == ".z.s";
        // Where not all names are settled, run::name takes the place of run::global, since the
        // name may belong to a caller.
        q_node* n = node(slot >= 0 ? run::local : self ? run::self : only_globals ? run::global : run::name);
        if (!n) return nullptr;
        if (slot >= 0) n->kind = Q_RUN_LOCAL;
        n->slot = slot;
        n->name = sym;
        return n;
    }

    // `d.mm` for a local d; null for any other name.
    q_node* part_of_local(int64_t sym) {
        // `d.mm` splits at the first dot into `d` and `mm`. Names that begin with a dot, such as
        // `.z.p`, are left alone, and so is any whose first half is no local or whose second half
        // is no quick cast.
        const std::string_view text = tal_sym_text(sym);
        const size_t dot = text.find('.');
        if (!in_root || dot == 0 || dot == text.npos) return nullptr;
        const int64_t whole = tal_sym_intern(text.substr(0, dot)), part = tal_sym_intern(text.substr(dot + 1));
        if (slot_of(whole) < 0 || !run::quick_cast_to({val::sym, part})) return nullptr;
        q_node* made = node(run::part_of_local);
        const q_node** kids = store.make<const q_node*>();
        if (!made || !kids || !(kids[0] = name(whole))) return nullptr;
        made->kids = kids;
        made->count = 1;
        made->name = sym;
        made->number = part;
        return made;
    }

    // One symbol is a quoted one, or the list that a mark says it is; more are a node of names.
    q_node* symbols(tal_t* tree) {
        if (tree->len == 0) return constant(tree);
        if (tree->len == 1) {
            // A single symbol without the mark becomes an atom, marked as a literal so that it
            // isn't taken for a name again.
            int64_t sym = tal_sym_at(tree, 0);
            if ((tree->attrs & Q_SYM_LIST) && !tal_sym_text(sym).empty()) {
                return constant(store.keep(tal_vec_from_raw(TAL_SYM, &sym, 1)));
            }
            ref atom = tal_sym(sym);
            if (!atom.failed()) atom->attrs |= Q_SYM_LITERAL;
            return constant(store.keep(std::move(atom)));
        }
        // A vector `a b` is lowered as the list of the names a and b, so it applies a to b. The
        // store keeps the list because nodes may point into it.
        ref names = tal_list_new(tree->len);
        for (int64_t i = 0; i < tree->len && !names.failed(); ++i)
            names = tal_list_push(std::move(names), tal_sym(tal_sym_at(tree, i)));
        tal_t* made = store.keep(std::move(names));
        return made ? list(made, false) : nullptr;
    }

    // The order of the tests matters: literals, blocks and assignments are told by their heads
    // before anything is taken for a call. A null from the helpers may mean either no such form or
    // a failure, hence the look at the store further down.
    q_node* list(tal_t* tree, bool unused) {
        tal_t** items = tal_items(tree);
        tal_t* head = items[0];
        int64_t n = arg_count(tree);
        if (head == q_registry_list_value()) return literal(items + 1, n);
        if (q_parse_is_seq_head(head)) return block(items + 1, n, unused);
        // With a hole on either side an assignment is a projection, which must not set its target.
        const bool partial = n == 2 && (q_is_hole(items[1]) || q_is_hole(items[2])); // it sets nothing yet
        if (head && tal_is_null(head) && n == 2 && !partial && is_target(items[1]))
            return assign(items[1], nullptr, items[2]);
        // A null head can't be called. Alone it is `::`; with arguments it fails when run.
        if (!head) return n == 0 ? constant(&__tal_null) : error(n > max_args ? Q_ERR_RANK : Q_ERR_TYPE);
        if (is_name(head) && partial) {
            const q_op_row* op = q_marker_row(head->i64);
            if (tal_t* verb = op ? q_registry_row_value(op, 2) : nullptr) {
                // The marker's verb replaces the marker in a new list. Its head is now a value and
                // no name, so lowering it again doesn't come back here.
                ref f = share(verb), x = share(items[1]), y = share(items[2]);
                tal_t* made = store.keep(tal_list_of(f, x, y));
                return made ? list(made, false) : nullptr;
            }
        } else if (is_name(head)) {
            if (q_node* made = word_form(head->i64, items + 1, n, unused)) return made;
        } else if (head->type == -TAL_CHARV && n == 1) {
            if (head->u8 == '\'') return with_kids(run::signal, items + 1, 1);
            // The kind tells `q_run_body` to leave with the answer of the kid.
            if (head->u8 == ':') {
                q_node* made = with_kids(run::give_back, items + 1, 1);
                if (made) made->kind = Q_RUN_RETURN;
                return made;
            }
        } else if (q_carrier(head) == Q_ITERATOR && n == 1) {
            return derive(q_fn_iter(head), items[1]);
        } else if (n > 2 && q_is_builtin(head) && head == q_registry_lookup(q_glyph_sym('$'), 2)) {
            return cond(items + 1, n, unused);
        }
        if (store.failed()) return nullptr;
        // A list of one item quotes it: the item is the answer and is not run. In this way a
        // vector of symbols can stand in a tree as data.
        if (n == 0) return constant(head);
        if (n > max_args) return error(Q_ERR_RANK);
        // The rewritten call keeps the first tree for its flags, which `applied` has found clear.
        if (std::vector<tal_t*> call = applied(tree); !call.empty()) return apply(tree, call.data(), call.size() - 1);
        return apply(tree, items, n);
    }

    // `f@x` and `f .(x;y)` as calls of f; nothing where the arguments are not written out, and for words.
    static std::vector<tal_t*> applied(const tal_t* tree) {
        // `f@x` arrives as (@;f;x) and leaves as f and x. `f .(x;y)` arrives as (.;f;(list;x;y)),
        // and f takes the place of the list's head. Holes, flags, reserved words and more
        // arguments than a bare call carries keep the ordinary form.
        tal_t** part = tal_items(tree);
        if (tree->len != 3 || tree->attrs & (Q_NODE_OPEN | Q_NODE_NO_RIGHT) || !q_is_builtin(part[0])) return {};
        const auto is_there = [](const tal_t* x) { return x && !q_is_hole(x); };
        const tal_t* arguments = part[2];
        if (!is_there(part[1]) || !is_there(arguments) || q_is_builtin(part[1])) return {};
        if (is_name(part[1]) && q_registry_is_reserved(part[1]->i64)) return {};
        if (part[0] == q_registry_lookup(q_glyph_sym('@'), 2)) return {part[1], part[2]};
        const bool written = part[0] == q_registry_lookup(q_glyph_sym('.'), 2) && arguments->type == TAL_LIST &&
                             arguments->len > 1 && arguments->len <= 1 + q_bare_arguments::most &&
                             tal_items(arguments)[0] == q_registry_list_value() &&
                             std::all_of(tal_items(arguments), tal_items(arguments) + arguments->len, is_there);
        if (!written) return {};
        std::vector<tal_t*> call(tal_items(arguments), tal_items(arguments) + arguments->len);
        call[0] = part[1];
        return call;
    }

    // Heads that are names but no functions: assignment, control, iterators.
    q_node* word_form(int64_t word, tal_t** args, int64_t n, bool unused) {
        // Null tells `list` to go on with an ordinary call, unless the store has failed meanwhile.
        switch (q_registry_syntax(word)) {
        case Q_IF: return control(run::if_, args, n);
        case Q_WHILE: return control(run::while_, args, n);
        case Q_DO: return control(run::do_, args, n);
        default: break;
        }
        // Two arguments make `:` and markers such as `+:` assignments; the row of a marker's verb
        // goes along, and is null for a plain `:`.
        if (n == 2) {
            const q_op_row* op = q_marker_row(word);
            if (word == q_sym_colon || op) return assign(args[0], op, args[1]);
        }
        if (n == 1) {
            const q_op_row* row = q_registry_row(word);
            if (row && row->cls == Q_OP_ITERATOR) return derive(row->iterator, args[0]);
        }
        return word == q_glyph_sym('$') && n > 2 ? cond(args, n, unused) : nullptr;
    }

    q_node* cond(tal_t** args, int64_t n, bool unused) {
        std::vector<tal_t*> branches(args, args + n);
        std::replace_if(branches.begin(), branches.end(), q_is_hole, nullptr); // one left out answers `::`
        return choice(branches.data(), n, unused);
    }

    // What follows the first condition and its branch is a choice of its own, which finds its way more quickly.
    q_node* choice(tal_t* const* branches, int64_t n, bool unused) {
        constexpr int64_t most = 21;
        // `$[a;b;c;d;e]` has n=5: a and b are lowered here, c, d and e become a choice of their
        // own, and the node gets the kids a, b and that choice. With at most 21 items this nests
        // ten deep; longer ones stay flat, so that the recursion is bounded.
        const int64_t count = n > 3 && n <= most ? 2 : n;
        // The condition is always needed. The branches are marked unused when the whole choice is,
        // though not in a flat node of more than three items.
        q_node* made = with_kids(run::cond, branches, count, unused && count <= 3 ? 1 : count);
        if (!made) return nullptr;
        if (n > 3 && n <= most) {
            const q_node** kids = store.make<const q_node*>(3);
            const q_node* rest = choice(branches + 2, n - 2, unused);
            if (!kids || !rest) return nullptr;
            std::copy(made->kids, made->kids + 2, kids);
            kids[2] = rest;
            made->kids = kids;
            made->count = 3;
        }
        if (made->count != 3) return made;
        const q_node* condition = made->kids[0];
        // `test` is set where `quicken` found a local beside a local or a whole constant. For
        // `$[x<10;a;b]` the node takes over x's slot and the number 10, and a single runner
        // compares and picks the branch.
        if (!condition->test) return made;
        const q_quick_verb* quick = q_quick(condition->row);
        made->run = (condition->kids[2]->kind == Q_RUN_CONST ? quick->with_constant : quick->with_local).choose;
        made->slot = condition->slot;
        made->number = condition->number;
        return made;
    }

    q_node* control(q_run_fn fn, tal_t** args, int64_t n) {
        if (n == 0) return constant(&__tal_null);
        // A `while` or `do` outside a lambda, with globals alone, is kept with its trees, so that
        // it can be lowered again with some globals as locals.
        if (fn != run::if_ && only_globals && !in_lambda && locals.empty()) return loop_of_globals(fn, args, n);
        if (fn == run::if_ || !functions || locals.empty()) return with_kids(fn, args, n, 1);
        // The node keeps the ordinary runner in `plain`, beside what is known of the functions in
        // the locals. The last argument of `with_kids` says that the first item alone, the
        // condition or count, has an answer that is read.
        auto* loop = store.make<on_registers::number_loop>();
        if (loop) loop->run = run::number_loop, loop->plain = fn, loop->functions = functions;
        return with_kids(loop, args, n, 1);
    }

    q_node* loop_of_globals(q_run_fn fn, tal_t** args, int64_t n) {
        // Nested loops share `parts`. An inner loop that starts when three are noted takes those
        // from the fourth on; they stay in the vector, as they belong to the outer loop too.
        const size_t first = parts.size();
        auto* loop = store.make<on_registers::global_loop>();
        if (!loop) return nullptr;
        // The trees are borrowed, so whoever holds the node must hold the tree.
        loop->run = run::global_loop, loop->plain = fn, loop->trees = args;
        ++loops;
        q_node* made = with_kids(loop, args, n, 1);
        --loops;
        // One more than needed, so that a loop without parts still gets a pointer and null means
        // failure.
        lowered_part* kept = made ? store.make<lowered_part>(int64_t(parts.size() - first) + 1) : nullptr;
        if (!kept) return nullptr;
        loop->parts = {kept, std::copy(parts.begin() + int64_t(first), parts.end(), kept)};
        // Cleared behind the outermost loop, as by then each loop has its copy in the store.
        if (!loops) parts.clear();
        return made;
    }

    q_node* block(tal_t** args, int64_t n, bool unused) {
        if (n == 0) return constant(&__tal_null);
        q_node* made = node(run::block);
        if (!made) return nullptr;
        // Passing `unused` on marks the last statement too when nobody reads the block's answer.
        made->kids = statements(args, n, unused);
        made->count = int32_t(n);
        return made->kids ? made : nullptr;
    }

    // A literal of constants is one constant.
    q_node* literal(tal_t** args, int64_t n) {
        q_node* made = with_kids(run::list, args, n);
        if (!made) return nullptr;
        const auto is_hole = [](const q_node* kid) { return kid->kind == Q_RUN_HOLE; };
        // A hole makes the list a projection. Its kind is not Q_RUN_CONST, so such a list is never
        // folded below.
        if (std::any_of(made->kids, made->kids + n, is_hole)) made->flags |= Q_NODE_HOLES;
        bool fixed =
            std::all_of(made->kids, made->kids + n, [](const q_node* kid) { return kid->kind == Q_RUN_CONST; });
        if (!fixed || n == 0) return made;
        // Constants read no slots, so the node can run here without a frame; the store keeps the
        // one value made.
        return constant(store.keep(val(made->run(*made, nullptr)).box()));
    }

    q_node* derive(q_iter_id iter, tal_t* operand) {
        if (!operand) return error(Q_ERR_TYPE);
        q_node* made = with_kids(run::derive, &operand, 1);
        if (!made) return nullptr;
        // For this node `slot` is the iterator's number and not a local.
        made->slot = iter;
        const q_node* f = made->kids[0];
        made->row = f->row;
        // A dyadic glyph stands for its two-argument form.
        if (is_name(operand)) {
            // `name` prefers a word's one-argument form, but an iterator such as that of `-/`
            // needs the one for two, so the kid is replaced where there is such a form.
            if (tal_t* dyad = q_registry_lookup(operand->i64, 2); q_is_builtin(dyad)) {
                q_node* word = constant(dyad);
                if (!word) return nullptr;
                word->row = made->row = q_registry_row(operand->i64);
                const q_node** kids = store.make<const q_node*>();
                if (!kids) return nullptr;
                kids[0] = word;
                made->kids = kids;
                f = word;
            }
        }
        // A constant operand lets the derived function be made once, here; that of a local depends
        // on its value and is made at each run.
        if (f->kind != Q_RUN_CONST) return made;
        return constant(store.keep(val(made->run(*made, nullptr)).box()));
    }

    // Two arguments of a verb that is quick with plain numbers.
    static void quicken(q_node* n) {
        // First comes the runner for any two arguments. If the first is a local, a narrower one
        // may follow: for `x+3` `slot` is x's and `number` is 3, for `x+y` `number` is y's slot.
        // `3+x` keeps the first runner.
        const q_quick_verb* quick = q_quick(n->row);
        if (!quick) return;
        const q_node *x = n->kids[1], *y = n->kids[2];
        n->run = quick->run, n->quick = quick->fn;
        if (x->kind != Q_RUN_LOCAL) return;
        n->slot = x->slot;
        const q_local_runners* on = nullptr;
        if (y->kind == Q_RUN_LOCAL) {
            on = &quick->with_local;
            n->number = y->slot;
        }
        if (y->kind == Q_RUN_CONST && y->value->type == -TAL_I64) {
            on = &quick->with_constant;
            n->number = y->value->i64;
        }
        if (on) n->run = on->run, n->test = on->test;
    }

    // `"IVX"!1 5 10` is made only once; nothing for all others.
    static ref written_dict(const q_node& call) {
        // Keys and values must be constant vectors of the same length. An error in making the
        // dictionary is dropped here and the call stays a node, so that it shows up when the call
        // is run.
        const auto is_vector = [](const q_node* kid) { return kid->kind == Q_RUN_CONST && tal_is_vector(kid->value); };
        const bool written = call.value == q_registry_row_value(call.row, 2) && is_vector(call.kids[1]) &&
                             is_vector(call.kids[2]) && call.kids[1]->value->len == call.kids[2]->value->len;
        tal_t* args[] = {written ? call.kids[1]->value : nullptr, written ? call.kids[2]->value : nullptr};
        ref made = written ? q_catch_full([&] { return q_call_native(call.value, args, 2); }) : ref();
        return made && made->type == TAL_DICT ? std::move(made) : ref();
    }

    // Lowers head and arguments, then picks a runner. Each test that succeeds replaces the runner
    // set before it, so the later and more special forms win and the order of the tests must be
    // kept.
    q_node* apply(tal_t* tree, tal_t** items, int64_t n) {
        // Queries have four to six arguments, and whether this is one shows only after its kids
        // are lowered. So a call with four or more gets the larger node beforehand.
        query_node* const query = n >= 4 ? store.make<query_node>() : nullptr;
        q_node* made = n >= 4 ? query : node(run::apply);
        const q_node** kids = store.make<const q_node*>(n + 1);
        if (!made || !kids) return nullptr;
        made->run = run::apply;
        // A symbol vector at the head is data to index; elsewhere it would be a node of names.
        bool data = items[0]->type == TAL_SYM && items[0]->len != 1;
        for (int64_t i = 0; i <= n; ++i) {
            kids[i] = i == 0 && data ? constant(items[0]) : lower(items[i]);
            if (!kids[i]) return nullptr;
        }
        made->kids = kids;
        made->count = int32_t(n + 1);
        made->flags = tree->attrs & (Q_NODE_OPEN | Q_NODE_NO_RIGHT);
        // The head is left out: only a hole among the arguments makes a projection.
        bool holes = std::any_of(kids + 1, kids + n + 1, [](const q_node* kid) { return kid->kind == Q_RUN_HOLE; });
        if (holes) made->flags |= Q_NODE_HOLES;
        const q_node* head = kids[0];
        if (holes && q_is_each_of_each(*made, in_lambda)) return made->run = run::each_of_each, made;
        // Here the head is a local, a global, a lambda, a derived function or an expression.
        // `by_head` marks a call without flags, which is how `argument_uses` later tells that a
        // local is called.
        if (head->kind != Q_RUN_CONST || !q_is_builtin(head->value)) {
            if (!made->flags) made->run = run::call_of(*head, int(n));
            if (q_is_rows_of_sorted(*made)) made->run = run::rows_of_sorted;
            if (q_is_sizes_of_few(*made)) made->run = run::sizes_of_few;
            if (q_is_total_of_lists(*made)) made->run = run::total_of_lists;
            // What iterators make of words is looked at below.
            const bool is_word =
                head->kind == Q_RUN_CONST && (made->run == run::apply || q_carrier(head->value) == Q_DERIVED);
            if (!is_word) return made->by_head = !made->flags, made;
        }
        made->value = head->value;
        made->row = head->row;
        // A constant without a row of its own, such as a derived one, is looked up by its value,
        // as a word of one argument or of two.
        if (!made->row) made->row = q_registry_row_of(head->value, n == 1 ? 1 : 2);
        if (!made->flags && q_is_builtin(head->value)) run::call_directly(*made, int(n));
        if (n == 2 && !made->flags && head->value->type == TAL_BINARY) {
            quicken(made);
        }
        if (n == 2 && q_is_sort_of_sorted(*made)) made->run = run::sort_of_sorted;
        if (!made->flags && q_is_each_of_each(*made, in_lambda)) made->run = run::each_of_each;
        if (n == 2 && !made->flags && q_is_each_of_flipped(*made, in_lambda)) made->run = run::each_of_flipped;
        if (q_run_fn protects = run::protected_call_of(*made)) made->run = protects;
        if (n == 2 && !made->flags && q_is_group_sizes(*made)) made->run = run::group_sizes;
        if (n == 2 && q_is_total_of_lists(*made)) made->run = run::total_of_lists;
        if (n == 2 && !made->flags && made->row && made->row->is("!"))
            if (ref dict = written_dict(*made)) return constant(store.keep(std::move(dict)));
        if (n == 1 && !made->flags) {
            if (const q_run_fn both = run::paired_call_of(*made)) made->run = both;
            if (int64_t end; run::is_end_of_query(*made, &end)) made->run = run::end_of_query, made->number = end;
        }
        if (n <= 2 && !made->flags && q_is_first_rows(*made)) made->run = run::first_rows;
        // `n >= 4` also makes sure that `query` is not null.
        if (n >= 4 && n <= 6 && !made->flags && q_is_query(*made)) {
            query->reads_part = q_is_query_of_part(*made);
            // Functions mostly join and sort a few rows, and have steps for that.
            const q_op_row* const source = in_lambda ? made->kids[1]->row : nullptr;
            const bool few = source && (source->is("lj") || source->is("xasc") || source->is("xdesc"));
            made->run = query->reads_part && !few ? run::query_of_part : run::query;
            if (only_globals && run::has_plain_clauses(*made)) {
                query->locals = locals;
                query->known = store.keep(tal_vec_of_len(TAL_LIST, 3));
            }
        }
        return made;
    }

    // ---- assignment ----

    // `y _ x` for the variable x and a y that is there already or, with `behind`, `x _ y`.
    static bool drops_own(const q_node& n, int slot, bool behind) {
        // `x:2 _ x` qualifies, and `x:x _ 2` with `behind`. An expression for y will do with
        // `behind` alone: there it is the right argument, which is worked out before x.
        if (!n.row || n.row->name != std::string_view("_") || n.count != 3 || n.flags & ~Q_NODE_UNUSED) return false;
        const q_node &x = *n.kids[behind ? 1 : 2], &y = *n.kids[behind ? 2 : 1];
        return x.kind == Q_RUN_LOCAL && x.slot == slot && (y.kind >= Q_RUN_CONST || (behind && y.kind == Q_RUN_OTHER));
    }

    // `x:@[x;i;f]` and `x:@[x;i;f;y]`, where no quicker way was found.
    static void amend_own(q_node& assigns) {
        // Four kids are `@[x;i;f]`, five are `@[x;i;f;y]`. The first argument has to be the
        // variable assigned: the same slot for a local, the same name for a global.
        const q_node& call = *assigns.kids[0];
        if (call.kind != Q_RUN_OTHER || call.flags & ~Q_NODE_UNUSED || (call.count != 4 && call.count != 5)) return;
        const q_node& x = *call.kids[1];
        const bool own = assigns.slot >= 0 ? x.kind == Q_RUN_LOCAL && x.slot == assigns.slot
                                           : x.run == run::global && x.name == assigns.name;
        if (!own || call.value != q_registry_lookup(q_glyph_sym('@'), 2)) return;
        // `give_away` has found a way for built-in verbs already, which is kept.
        if (call.run == run::amend_last && call.kids[3]->kind == Q_RUN_CONST && q_is_builtin(call.kids[3]->value))
            return;
        assigns.run = run::amend_own;
    }

    static bool is_target(const tal_t* x) {
        // `x[i]` is a list with the name first and at least one index behind it.
        return is_name(x) || (x && x->type == TAL_LIST && x->len > 1 && is_name(tal_items(x)[0]));
    }

    // `x:x+y` is `x+:y`: the verb, and y in the place of the expression. Null for any other.
    static const q_op_row* changes(int64_t name, tal_t** expression) {
        // `x:x-1` gives the row of `-` and leaves 1 as the expression. `x:1-x` gives null, since
        // the variable must be on the left. `*expression` changes on success alone.
        const tal_t* x = *expression;
        if (!x || x->type != TAL_LIST || x->len != 3 || x->attrs & (Q_NODE_OPEN | Q_NODE_NO_RIGHT)) return nullptr;
        tal_t** part = tal_items(x);
        if (!q_is_builtin(part[0]) || !is_name(part[1]) || part[1]->i64 != name || !part[2] || q_is_hole(part[2]))
            return nullptr;
        const q_op_row* row = q_registry_row_of(part[0], 2);
        if (!q_quick(row)) return nullptr;
        *expression = part[2];
        return row;
    }

    // Starts with the runner that suits the shape of the assignment, then narrows it step by step.
    // Most steps test `run` as the earlier ones left it, so they can't change places.
    q_node* assign(tal_t* target, const q_op_row* op, tal_t* expression) {
        if (!is_target(target)) return error(Q_ERR_NYI);
        bool indexed = !is_name(target);
        int64_t sym = indexed ? tal_items(target)[0]->i64 : target->i64;
        int slot = slot_of(sym);
        int64_t levels = indexed ? arg_count(target) : 0;
        if (slot >= 0 && q_registry_is_reserved(sym)) return error(q_name_refused(sym));
        if (levels > max_args) return error(Q_ERR_NYI);
        if (!op && !indexed && slot >= 0) op = changes(sym, &expression);

        bool joins = op && op->calls(q_join);
        q_node* made = node(indexed     ? run::store
                            : joins     ? run::extend
                            : op        ? run::change
                            : slot >= 0 ? run::set_local
                                        : run::set_name);
        // `x[i;j]:e` has the kids e, i and j: the value first, then the indices, which makes a
        // count of 3 for two levels.
        const q_node** kids = store.make<const q_node*>(1 + levels);
        if (!made || !kids) return nullptr;
        if (!(kids[0] = lower(expression))) return nullptr;
        for (int64_t i = 0; i < levels; ++i) {
            if (!(kids[1 + i] = lower(tal_items(target)[1 + i]))) return nullptr;
        }
        made->kids = kids;
        made->count = int32_t(1 + levels);
        made->name = sym;
        made->slot = slot;
        made->row = op;
        // Whether the name is locked is settled here for all runs, so it is asked only once the
        // registry is sealed.
        if (q_registry_sealed() && !q_registry_locked(sym)) made->flags |= Q_NODE_FREE;
        if (slot < 0 && only_globals) made->flags |= Q_NODE_GLOBAL;
        const bool free_global = (made->flags & Q_NODE_FREE) && (made->flags & Q_NODE_GLOBAL);
        if (made->run == run::set_name && free_global) made->run = run::set_global;
        made->value = op ? q_registry_row_value(op, 2) : nullptr;
        if (!op && !indexed && functions) functions->note(slot, *kids[0]);
        // `number` is 1 where the variable is on the left of `_`. After a match `run` has changed,
        // so the second turn finds nothing to do.
        for (const bool behind : {false, true}) {
            if (made->run == run::set_local && drops_own(*kids[0], slot, behind))
                made->run = run::shorten, made->number = behind;
        }
        if (made->run == run::set_local) give_away(const_cast<q_node*>(kids[0]), slot);
        if (made->run == run::set_local || made->run == run::set_global) amend_own(*made);
        const q_quick_verb* quick = q_quick(op);
        // With one index, a plain store or a quick verb goes straight to the variable. A hole as
        // the index or a name that isn't free keeps run::store.
        if (levels == 1 && (made->flags & Q_NODE_FREE) && kids[1]->kind != Q_RUN_HOLE && (quick || !op)) {
            if (slot >= 0) made->run = op ? run::change_at_local : run::store_local;
            else if (free_global) made->run = op ? run::change_at_global : run::store_global;
        }
        if (levels == 2 && kids[1]->kind != Q_RUN_HOLE && kids[2]->kind != Q_RUN_HOLE) made->run = run::store_cell;
        // In x[`name]:y the symbol is known beforehand and goes into `number`.
        if (made->run == run::store_local && kids[1]->kind == Q_RUN_CONST && kids[1]->value->type == -TAL_SYM) {
            made->run = run::store_entry;
            made->number = kids[1]->value->i64;
        }
        if (quick) {
            made->quick = quick->fn;
            // Indexed changes have their runners by now, and run::change is left for whole
            // variables such as `x+:1`.
            if (made->run == run::change && slot >= 0) made->run = quick->change_local;
            if (made->run == run::change && free_global) made->run = quick->change_global;
        }
        return made;
    }
};

// What a lambda does with its first locals: how many arguments they are called with, or `other`. `x 0` and `x`name` tell
// nothing, but who does no more with x has a list or record there.
struct argument_uses {
    // In `called` 0 means not seen yet, a positive number is how many arguments the local is
    // called with, and -1 any other or mixed use.
    static constexpr int8_t other = -1;
    int8_t* called;
    int count;

    void add(int slot, int8_t use) {
        // `x[1]` and then `x[1;2]` disagree and end as `other`; nothing brings a slot back from
        // there.
        if (slot >= 0 && slot < count) called[slot] = called[slot] && called[slot] != use ? other : use;
    }
    static bool is_fixed_place(const q_node& call) {
        const q_node& place = *call.kids[1];
        return call.count == 2 && place.kind == Q_RUN_CONST &&
               (is_plain_long(place.value) || place.value->type == -TAL_SYM);
    }
    void look_at(const q_node& n) {
        // A local that is met outside the head of a call is used as a value, which rules out a
        // single rank.
        if (n.kind == Q_RUN_LOCAL) return add(n.slot, other);
        if (n.kind == Q_RUN_CONST || !n.kids) return;
        const bool assigns = n.name && n.slot >= 0;
        if (assigns) add(n.slot, other);
        const bool calls = n.by_head && n.kids[0]->kind == Q_RUN_LOCAL;
        if (calls && !is_fixed_place(n)) add(n.kids[0]->slot, int8_t(n.count - 1));
        // `calls` is 1 where the head is a called local, so the walk starts behind it; otherwise
        // the head would count as a plain use and spoil the number just noted.
        for (int i = calls; i < n.count; ++i) look_at(*n.kids[i]);
    }
};

} // namespace

void q_function_slots::note_arguments(const q_code& code) {
    // Zeroed, as 0 stands for not seen. Parameters come first among the slots, so a slot below
    // `count` is an argument.
    int8_t called[most] = {};
    argument_uses uses{called, std::min(code.params, most)};
    for (int i = 0; i < code.count; ++i) uses.look_at(*code.statements[i]);
    for (int i = 0; i < uses.count; ++i)
        if (called[i] > 0) rank[i] = called[i];
}

// A list or dictionary that ends with a function: an object's data come before what it can do.
static bool ends_with_function(const tal_t* x) {
    // A dictionary holds its keys and then its values, and item 1 is the values.
    if (x && x->type == TAL_DICT) x = tal_items(x)[1];
    return x && x->type == TAL_LIST && x->len && q_is_fn(tal_items(x)[x->len - 1]);
}
bool q_function_slots::lists_functions(const q_node& n) const {
    if (n.kind == Q_RUN_LOCAL) return n.slot < most && lists[n.slot];
    if (n.kind == Q_RUN_CONST) return ends_with_function(n.value);
    // Goes by what the global holds at the time of lowering.
    if (n.run == run::global) return ends_with_function(q_env_cell_look(&n.cell, n.name));
    if (n.run == run::list) return n.count && rank_of(*n.kids[n.count - 1]) > 0;
    // For `names!values` the right side decides.
    return n.kind == Q_RUN_OTHER && n.count == 3 && n.row && n.row->name == std::string_view("!") &&
           lists_functions(*n.kids[2]);
}

void q_function_slots::note(int slot, const q_node& given) {
    // The first rank found stays; a slot of -1, which is a global's, is passed over.
    if (slot < 0 || slot >= most || rank[slot]) return;
    lists[slot] |= lists_functions(given);
    rank[slot] = int8_t(std::max(rank_of(given), 0));
}

int q_function_slots::rank_of(const q_node& n) const {
    if (n.kind == Q_RUN_CONST) return q_is_fn(n.value) ? std::max(q_fn_rank(n.value), 1) : 0;
    if (n.kind == Q_RUN_LOCAL) return has(n.slot) ? rank[n.slot] : 0;
    // A call of a known word has `value` set and counts as giving no function.
    if (n.kind != Q_RUN_OTHER || !n.kids || n.count < 2 || n.value) return 0;
    // What is taken from a list that ends with a function counts as a function of one argument.
    if (lists_functions(*n.kids[0])) return 1;
    // `count` includes the head: `{x+y}[3]` has 2-2+1, so 1 is left, and `{x+y}[3;4]` has 2-3+1,
    // which is 0. Too many arguments go below 0, which `note` raises to 0.
    return rank_of(*n.kids[0]) - n.count + 1; // `{x+y}[3]` lacks one
}

namespace {

// `if[c;:x]` between the statements of a lambda needs no error to end it.
void return_at_once(q_node* statement) {
    // `q_run_body` finds the value under the last kid, so the return has to stand last in the
    // `if`.
    const bool returns = statement->run == run::if_ && statement->count > 1 &&
                         statement->kids[statement->count - 1]->kind == Q_RUN_RETURN;
    if (returns) statement->kind = Q_RUN_RETURN_IF;
}

// Shared by lambdas and bare trees, for which `lambda` is null. The first `params` of `names` are
// the arguments. The result owns the code and its nodes, or is the error that stopped the
// lowering.
ref lower(std::span<const int64_t> names, int64_t params, tal_t* const* trees, int64_t count, const tal_t* lambda,
          bool only_globals) {
    lowering l;
    l.locals = names;
    l.in_lambda = lambda != nullptr;
    l.only_globals = only_globals;
    q_code* code = l.store.make<q_code>();
    if (lambda) l.functions = l.store.make<q_function_slots>();
    if (!code || l.store.failed()) return l.store.finish();
    // The names are copied, so that a frame needs nothing but the code.
    int64_t* slots = l.store.make<int64_t>(std::max<int64_t>(names.size(), 1));
    if (!slots) return l.store.finish();
    std::copy(names.begin(), names.end(), slots);
    // From here `locals` looks at the copy in the store, since nodes made below may keep it while
    // the caller's names go.
    l.locals = {slots, names.size()};
    code->names = slots;
    code->params = int32_t(params);
    code->slots = int32_t(names.size());
    code->count = int32_t(count);
    if (lambda) {
        tal_t* ns = q_slot(lambda, Q_LAM_NS);
        tal_t* types = q_slot(lambda, Q_LAM_PTYPES);
        code->scope = ns ? ns->i64 : 0;
        code->types = types ? tal_data<int64_t>(types) : nullptr;
    }
    l.in_root = lambda && code->scope == 0;
    const q_node** statements = l.statements(trees, count);
    // The frame ends after the last statement, so a local's value can be given up there. This has
    // to come before the restricted wrappers, which would hide the call.
    if (statements && lambda && count) give_away(const_cast<q_node*>(statements[count - 1]));
    if (statements && q_fn_is_restricted(lambda)) {
        std::transform(statements, statements + count, statements, [&](const q_node* n) { return l.restricted(n); });
    } else if (statements && lambda) {
        for (int64_t i = 0; i < count; ++i) return_at_once(const_cast<q_node*>(statements[i]));
    }
    // A lambda that is the text of a word with a native way gets one statement that tries this way
    // and has the text to fall back on.
    const q_op_row* word = statements && count ? q_registry_row_of(lambda, int(params)) : nullptr;
    if (word && (word->monadic.plain1 || word->dyadic.plain2)) {
        statements = l.plainly(statements, count, word);
        code->quick = run::quick_way_of(word);
        code->draws = run::drawing_way_of(word);
        code->count = 1;
    }
    code->statements = statements;
    // `q_enter` runs `only` without the loop over statements. Returns, plain or within an `if`,
    // have another kind and need that loop, so they are kept out.
    if (statements && statements[0] && lambda && count == 1 && code->statements[0]->kind == Q_RUN_OTHER)
        code->only = code->statements[0];
    code->functions = l.functions;
    return l.store.finish();
}

} // namespace

ref q_lower_lambda(tal_t* lambda) {
    const q_rights own(q_fn_is_restricted(lambda)); // functions among its constants are its own, whoever calls it first
    tal_t* params = q_slot(lambda, Q_LAM_PARAMS);
    tal_t* locals = q_slot(lambda, Q_LAM_LOCALS);
    tal_t* body = q_slot(lambda, Q_LAM_BODY);
    int64_t n = locals ? locals->len : 0;
    std::vector<int64_t> names(n);
    for (int64_t i = 0; i < n; ++i) names[i] = tal_sym_at(locals, i);
    // The locals begin with the parameters, whose number is passed beside them. Names that are no
    // locals are looked up as globals.
    return lower(names, params ? params->len : 0, tal_items(body), body->len, lambda, true);
}

failure q_make_steps(tal_t* lambda, const q_code& nodes) {
    if (nodes.types || nodes.params > q_bare_arguments::most || q_fn_is_restricted(lambda)) return {};
    // The work is done on a copy, and `nodes` is overwritten at the end, after the lambda owns the
    // new steps. If keeping them fails, the code never points at steps that are gone.
    q_code code = nodes;
    node_store store;
    if (!q_registry_row_of(lambda, code.params)) {
        // The ranks of the arguments must be noted before q_function_on_registers, which is given
        // them.
        code.functions->note_arguments(code);
        code.on_registers = q_function_on_registers(nodes, *code.functions, store);
    }
    // Asks for a single expression and no locals beyond the parameters.
    if (code.only && code.params && code.params == code.slots) q_find_arithmetic(code, store);
    if (failure why = q_keep_beside_nodes(lambda, store.finish())) return why;
    const_cast<q_code&>(nodes) = code;
    return {};
}

// The lambda must have been lowered, as its code slot holds the list that `made` is added to. What
// is added then lives as long as that list.
failure q_keep_beside_nodes(tal_t* lambda, ref made) {
    if (made.failed()) return made;
    ref& nodes = owner(tal_data<tal_t*>(lambda)[Q_LAM_CODE]);
    return replace(nodes, tal_list_push(std::move(nodes), std::move(made)));
}

// `made` and `parts` point into what the returned reference owns and into the loop's trees, so
// both must outlive their use. On failure `*made` may be null and the result is the error.
ref q_lower_with_locals(const on_registers::global_loop& loop, std::span<const int64_t> names, const q_node** made,
                        std::vector<lowered_part>* parts) {
    lowering l;
    l.locals = names;
    l.only_globals = true;
    *made = l.with_locals(loop);
    *parts = std::move(l.parts);
    return l.store.finish();
}

// A tree on its own is code with one statement, no parameters and no locals.
ref q_lower_tree(tal_t* tree, bool only_globals) { return lower({}, 0, &tree, 1, nullptr, only_globals); }
