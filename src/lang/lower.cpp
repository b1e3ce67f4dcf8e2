// Lowering: decides once what every form means. One walk makes a node of each and gives names their places:
// a parameter or what `let` binds is a slot of the call, unless an inner function uses it too; the rest are globals.
#include <algorithm>
#include <vector>

#include "lang/code.h"
#include "lang/evaluate.h"
#include "lang/reader.h"
#include "lang/run_state.h"
#include "lang/values.h"
#include "ops/rows/collect.h"
#include "vec/sym.h"

namespace {

// Turns a tree into nodes that hold their run function, kids and places, so that running needs no
// search for names. lower walks the tree and sends names to name, special words to special and
// other lists to a call; code wraps this for one function and settles its slots. Before a scope is
// lowered its names are declared, and mentioned_names has told which must lie in a shared list
// instead of a slot. Nodes belong to the store of the lowering, which finished hands to the
// resulting lambda. lower_at does the same for a form met at run time, with the names of the
// running function around it.
constexpr int deepest_form = 512, most_arguments = 64;

// The ids of words that lowering looks out for.
struct word_ids {
    // Filled by talric_learn_words, which must have run before the first lowering: names are
    // compared with these ids and not with text.
    int64_t let, do_, fn, self, quote, eval, resolve, null;
} word;

// True for a dotted name, whose root is the part before the path.
bool has_path(int64_t name) { return tal_env_root(name) != name; }

// The word that a name or a function in a form stands for, under whatever name.
int64_t word_meant(const tal_t* x) {
    // Looks at the global value of the name at this moment, so another name given to a native word
    // is recognised by the word's own name. What stands for no native word gives its own id, or -1
    // if it is no symbol.
    const tal_t* f = is_name(x) ? tal_env_get(x->i64) : x;
    if (f && is_function(f) && f->type != TAL_LAMBDA) return tal_sym_find(tal_fn_name(f));
    return x->type == -TAL_SYM ? x->i64 : -1;
}

// Names in inner functions of these forms: what they may use of the one around them.
class mentioned_names {
public:
    explicit mentioned_names(std::span<tal_t* const> forms) {
        for (tal_t* form : forms) look(form, false, 0);
        // has() searches by halves and depends on this order.
        std::sort(names.begin(), names.end());
    }
    bool has(int64_t name) const { return all || std::binary_search(names.begin(), names.end(), name); }

private:
    std::vector<int64_t> names;
    bool all = false; // `eval` and queries may mean any

    static bool looks_at_names(int64_t name) {
        const std::string_view text = tal_sym_text(name);
        return text == "select" || text == "update" || text == "insert" || text == "upsert" ||
               text.starts_with("window");
    }

    void look(const tal_t* x, bool inside, int depth) {
        // Lowering puts an error in place of what lies deeper than deepest_form, so names below
        // twice that depth cannot matter.
        if (!x || depth > 2 * deepest_form) return;
        if (x->type == -TAL_SYM || is_function(x)) {
            const int64_t meant = word_meant(x);
            // Counts even outside of inner functions: a form evaluated later reaches variables
            // through captured lists, never through slots, so every variable here has to be
            // captured.
            all |= meant == word.eval || meant == word.resolve || looks_at_names(meant);
            // Variables bound by let are declared under their root, so a use of a.b in an inner
            // function has to capture a.
            if (inside && x->type == -TAL_SYM) names.push_back(tal_env_root(x->i64));
        } else if (x->type == TAL_LIST || x->type == TAL_DICT) {
            tal_t** items = tal_items(x);
            // The parameter list of the inner function is looked at too. A name that occurs just
            // there is captured without need, which costs a little but stays correct.
            inside |= x->type == TAL_LIST && x->len && word_meant(items[0]) == word.fn;
            for (int64_t i = 0; i < x->len; ++i) look(items[i], inside, depth + 1);
        }
    }
};

// A name as it can be used at some place in the text.
struct variable {
    // For what let binds this is the root of the name, for a parameter the name as written.
    int64_t name;
    int32_t place; // a slot, or an item of the captured variables
    bool captured;
    bool bound; // for certain, when what follows runs
};

// A function while it is lowered.
struct function {
    function* outer;
    bool is_form = false; // no function: what it binds outside of a `do` is global
    mentioned_names mentioned;
    std::vector<variable> names = {};
    size_t scope = 0; // the names from here on belong to the innermost one
    // Slot 0 of a call holds the function itself, so places for variables begin at 1.
    int32_t slots = 1, captured = 0;
    bool returns = false, needs_outer = false;
    // The list of captured variables lies behind the last ordinary slot, whose number is not known
    // until the body is lowered. code() then writes it into the count of these nodes.
    std::vector<talric_node*> uses_list = {}; // nodes that want to know the slot of the captured variables
    // Variables of functions further out that this one or a function in it uses. They are copied
    // into the finished code, where talric_captured looks them up by name.
    std::vector<visible_name> outer_names = {};
};

class lowering {
public:
    node_store store;
    tal_t* nfo = nullptr;

    // The tree is treated as the body of a function without parameters. around is null for a form
    // by itself, or the chain of functions whose names it may use.
    const talric_code* form(tal_t* tree, function* around) {
        tal_t* only[] = {tree};
        function f{around, true, mentioned_names(only)};
        return code(f, only, nullptr);
    }

private:
    function* now = nullptr;
    int depth = 0;
    int scopes = 0; // open ones of the form that is no function

    // ---- nodes ------------------------------------------------------------------------------------------

    talric_node* node(talric_run_fn fn, tal_t* value = nullptr) {
        talric_node* n = store.make<talric_node>();
        if (n) n->run = fn, n->value = value, n->span = span;
        return n;
    }
    talric_node* constant(tal_t* value) {
        // Constants and errors have the same run function; the kind tells them apart, and quicken
        // looks for it.
        talric_node* n = node(talric_run::fail, value);
        if (n) n->kind = talric_node::constant;
        return n;
    }
    talric_node* constant(ref value) {
        tal_t* kept = store.keep(std::move(value));
        return kept ? constant(kept) : nullptr;
    }
    // A mistake in a form becomes a node that fails when it is run, so one in a branch that is
    // never taken does no harm. A null node, in contrast, gives up the whole lowering.
    talric_node* error(ref why) {
        tal_t* kept = store.keep_any(std::move(why));
        return kept ? node(talric_run::fail, kept) : nullptr;
    }
    talric_node* kids(talric_node* n, std::initializer_list<const talric_node*> all) {
        const talric_node** made = store.make<const talric_node*>(int64_t(all.size()));
        // Passes on a null from any step before, so callers can nest these calls without testing
        // each node.
        if (!n || !made || std::count(all.begin(), all.end(), nullptr)) return nullptr;
        std::copy(all.begin(), all.end(), made);
        n->kids = made;
        n->count = int32_t(all.size());
        return n;
    }
    talric_node* kids(talric_node* n, tal_t* const* trees, int64_t count) {
        // Asks for one place at least, as a word without arguments still needs a pointer that is
        // not null.
        const talric_node** made = store.make<const talric_node*>(std::max<int64_t>(count, 1));
        if (!n || !made) return nullptr;
        for (int64_t i = 0; i < count; ++i) {
            if (!(made[i] = lower(trees[i]))) return nullptr;
        }
        n->kids = made;
        n->count = int32_t(count);
        return n;
    }

    // ---- names ------------------------------------------------------------------------------------------

    void declare(int64_t name) {
        // A name is declared once in a scope, so a second let of it, or a let of a parameter in
        // the body itself, writes to the same place.
        for (size_t i = now->scope; i < now->names.size(); ++i) {
            if (now->names[i].name == name) return;
        }
        const bool captured = now->mentioned.has(name);
        now->names.push_back({name, captured ? now->captured++ : now->slots++, captured, false});
    }
    // What `let` binds in these forms belongs to the scope from its start: functions in it may use each other.
    void declare_lets(const tal_t* x, int level = 0) {
        if (!x || x->type != TAL_LIST || x->len == 0 || level > 2 * deepest_form) return;
        tal_t** items = tal_items(x);
        const int64_t head = word_meant(items[0]);
        // An inner fn or do declares its own names when it is lowered, and what is quoted is not
        // evaluated. Going into them here would put their names into the wrong scope.
        if (head == word.fn || head == word.do_ || head == word.quote) return;
        if (head == word.let && x->len == 3 && items[1]->type == -TAL_SYM && !tal_sym_is_reserved(items[1]->i64))
            declare(tal_env_root(items[1]->i64));
        for (int64_t i = 0; i < x->len; ++i) declare_lets(items[i], level + 1);
    }

    struct found_name {
        variable* at;
        int level; // functions further out
    };
    // From the innermost name outward, behind `after` when it is given.
    found_name find(int64_t name, const variable* after = nullptr) {
        // The pointer in the answer leads into names and is good until something is declared
        // again.
        int level = 0;
        for (function* f = now; f; f = f->outer, ++level) {
            for (size_t i = f->names.size(); i-- > 0;) {
                variable& v = f->names[i];
                if (after) {
                    // Skips everything up to and including that entry, so the search goes on with
                    // the next name further out.
                    if (&v == after) after = nullptr;
                } else if (v.name == name) {
                    // Each function on the way from the user to the owner notes the variable with
                    // its own distance. For a variable two functions out, now notes level 2 and
                    // the function around it level 1. From level 2 on a function's home is not
                    // enough and it needs the outer lists too.
                    int far = level;
                    for (function* g = now; far > 0; g = g->outer, --far) {
                        g->needs_outer |= far > 1;
                        g->outer_names.push_back({name, far, v.place});
                    }
                    return {&v, level};
                }
            }
        }
        return {nullptr, 0};
    }

    talric_node* global(int64_t name) {
        if (name == word.null) return constant(&__tal_null);
        // Reached when no variable has the name, so a parameter called self goes before this
        // meaning. A form by itself has no function to stand for and takes it as a global.
        if (name == word.self && !now->is_form) return node(talric_run::itself);
        talric_node* n = node(has_path(name) ? talric_run::dotted : talric_run::global);
        if (!n) return nullptr;
        n->number = name;
        // The entry is looked up once and kept in the node. A dotted name has none and is followed
        // at run time by its id.
        if (!has_path(name) && !(n->global = tal_env_global(name))) store.fail(tal_oom());
        return n;
    }

    talric_node* plain_name(int64_t name, const variable* after = nullptr) {
        const auto [v, level] = find(name, after);
        if (!v) return global(name);
        // A name certain to have a value is read straight from its slot, and its kind lets quicken
        // choose a faster node.
        if (v->bound && !v->captured) {
            talric_node* n = node(talric_run::perhaps);
            if (n) n->kind = talric_node::local, n->slot = v->place;
            return n;
        }
        const int32_t place = v->place;
        const bool captured = v->captured;
        talric_node* n = node(captured ? talric_run::captured : talric_run::perhaps);
        if (!n) return nullptr;
        n->slot = place;
        // While the variable may still be unbound, the node keeps as a kid what the name means
        // further out. In (fn (x) (do (let x (+ x 1)) x)) the x in the sum tries the new slot,
        // finds nothing and falls back to the parameter; the last x reads the new slot directly.
        const talric_node* otherwise = plain_name(name, v);
        if (!kids(n, {otherwise})) return nullptr;
        n->number = level;
        // Level 0 is the function's own captured list, found through a slot that is still to be
        // settled. Other levels go through the lists the function brings along.
        if (captured && level == 0) now->uses_list.push_back(n);
        return n;
    }

    talric_node* name(int64_t name) {
        const int64_t root = tal_env_root(name);
        // Stays whole when it has no path, when a variable bears exactly this name, or when its
        // root is no variable. Otherwise the root is read first and the path followed in its
        // value.
        if (root == name || find(name).at || !find(root).at) return plain_name(name);
        talric_node* n = kids(node(talric_run::below), {plain_name(root)});
        if (n) n->number = name;
        return n;
    }

    // `set` and `let`: the value is kids[0].
    talric_node* set_global(int64_t name, const talric_node* value) {
        talric_node* n = kids(node(talric_run::set_global), {value});
        if (!n) return nullptr;
        n->number = name;
        // Reserved names get no entry, so the node is left with the id alone.
        if (!has_path(name) && !tal_sym_is_reserved(name)) n->global = tal_env_global(name);
        return n;
    }
    talric_node* let(int64_t name, const talric_node* value) {
        // Outside of any do, a let in a form by itself outlives the form and so makes a global.
        if (now->is_form && scopes == 0) return set_global(name, value);
        if (tal_sym_is_reserved(name)) return error(tal_error("reserve", nullptr));
        const int64_t root = tal_env_root(name);
        variable* v = nullptr;
        for (size_t i = now->scope; i < now->names.size(); ++i) {
            if (now->names[i].name == root) v = &now->names[i];
        }
        if (!v) { // in a form that was taken for something else
            declare(root);
            v = &now->names.back();
        }
        talric_node* n = kids(node(v->captured ? talric_run::set_captured : talric_run::set_local), {value});
        if (!n) return nullptr;
        n->slot = v->place;
        // 0 means that the whole variable is set. A path here also tells statements() not to take
        // the root for bound.
        n->number = root == name ? 0 : name;
        if (v->captured) now->uses_list.push_back(n);
        return n;
    }

    // ---- functions --------------------------------------------------------------------------------------

    // Statements in a scope of their own; a `let` among them binds for those that follow.
    bool statements(tal_t* const* trees, int64_t n, const talric_node** made, bool last_leaves) {
        for (int64_t i = 0; i < n; ++i) {
            // Only the last statement gives the answer of the function, so only there may a return
            // be replaced by its value.
            if (!(made[i] = lower(trees[i], last_leaves && i == n - 1))) return false;
            const talric_node& done = *made[i];
            // Just a let that is itself a statement binds for certain. One inside an if may not
            // run, so its name keeps the fallback.
            if (done.run != talric_run::set_local || done.number) continue;
            for (size_t k = now->scope; k < now->names.size(); ++k) {
                variable& v = now->names[k];
                if (!v.captured && v.place == done.slot) v.bound = true;
            }
        }
        return true;
    }
    // Lowers one function or form and settles its layout: the function in slot 0, parameters from
    // 1, then what let binds, and last the captured list if there is one. now and scopes are
    // exchanged on entry and put back also when lowering failed.
    const talric_code* code(function& f, std::span<tal_t* const> trees, const std::vector<int64_t>* params) {
        function* const before = std::exchange(now, &f);
        const int scopes_before = std::exchange(scopes, f.is_form ? 0 : 1);
        const int32_t takes = params ? int32_t(params->size()) : 0;
        int32_t* moved = nullptr;
        for (int32_t i = 0; i < takes; ++i) {
            const int64_t name = (*params)[size_t(i)];
            const bool captured = f.mentioned.has(name);
            // Arguments arrive in slots, but a captured one belongs in the list. moved gives its
            // item there and -1 for those that stay, and it is null when none is captured. For (fn
            // (x y) (fn () y)) it is -1, 0.
            if (captured && !moved && (moved = store.make<int32_t>(takes))) std::fill(moved, moved + takes, -1);
            if (captured && moved) moved[i] = f.captured;
            f.names.push_back({name, captured ? f.captured++ : i + 1, captured, true});
        }
        f.slots = takes + 1;
        if (!f.is_form) {
            // Done before the first statement is lowered, so that functions among them can refer
            // to names bound further down. A form declares nothing here, as its outermost lets are
            // global.
            for (tal_t* tree : trees) declare_lets(tree);
        }
        const int64_t n = int64_t(trees.size());
        const talric_node** lowered = store.make<const talric_node*>(n);
        const bool good = lowered && statements(trees.data(), n, lowered, !f.is_form);
        now = before;
        scopes = scopes_before;
        talric_code* made = good ? store.make<talric_code>() : nullptr;
        const int64_t used = int64_t(f.outer_names.size());
        visible_name* outer = made && used ? store.make<visible_name>(used) : nullptr;
        if (!made || (used && !outer)) return nullptr;
        std::copy(f.outer_names.begin(), f.outer_names.end(), outer);
        // In the example of x and y above there are 3 slots, so the list gets slot 3 and slots
        // becomes 4. The waiting nodes learn 3, or 0 when nothing is captured; that cannot be
        // confused, since slot 0 is the function.
        if (f.captured) ++f.slots;
        for (talric_node* user : f.uses_list) user->count = f.captured ? f.slots - 1 : 0;
        // One statement, no slots beyond the parameters and no early return: such a body needs
        // nothing but its single node to be run.
        const bool plain = n == 1 && f.slots == takes + 1 && !f.returns;
        *made = {lowered,   int32_t(n),    takes,
                 f.slots,   f.captured,    moved,
                 f.returns, f.needs_outer, plain ? lowered[0] : nullptr,
                 outer,     int32_t(used)};
        return made;
    }

    talric_node* fn(tal_t* const* args, int64_t n) {
        if (n < 2)
            return error(tal_error("domain", "fn: expected at least 2 args (params body), got %lld", (long long)n));
        const tal_t* list = args[0];
        std::vector<int64_t> params;
        // Parameters may come as a vector of symbols or as a list of names. An empty vector of
        // another type passes the test below and means none.
        for (int64_t i = 0; (list->type == TAL_SYM || list->type == TAL_LIST) && i < list->len; ++i) {
            if (list->type == TAL_SYM) params.push_back(tal_sym_at(list, i));
            else if (tal_items(list)[i]->type == -TAL_SYM) params.push_back(tal_items(list)[i]->i64);
            else return error(tal_error("type", "fn: parameters must be names"));
            if (tal_sym_is_reserved(params.back()))
                return error(tal_error("reserve", "lambda parameter '%s' is in the reserved namespace",
                                       tal_sym_text(params.back()).data()));
        }
        if (list->type != TAL_SYM && list->type != TAL_LIST && !(tal_is_vector(list) && list->len == 0))
            return error(tal_error("type", "fn: parameters must be names"));
        if (int64_t(params.size()) > most_arguments)
            return error(tal_error("domain", "call: too many args, max 64, got %lld", (long long)params.size()));
        talric_node* made = node(talric_run::make_function);
        const std::span<tal_t* const> body(args + 1, size_t(n - 1));
        ref forms = tal_list_new(n - 1);
        for (tal_t* form : body) forms = tal_list_append(std::move(forms), form);
        // make_function reads these by position: the parameters first, then the body forms.
        ref parts = tal_list_of(symbol_vector(params), std::move(forms));
        if (!made || !(made->value = store.keep(std::move(parts)))) return nullptr;
        // Looks through the body for functions further inside, which decides what this function
        // has to capture.
        function f{now, false, mentioned_names(body)};
        if (!(made->body = code(f, body, &params))) return nullptr;
        // code() has made the maker the current function again, so it is the maker's captured list
        // that becomes the home of the new one.
        now->uses_list.push_back(made); // for its home
        return made;
    }

    // ---- forms ------------------------------------------------------------------------------------------

    uint64_t span = 0;

    // `leaves`: what it answers is what the function answers.
    talric_node* lower(tal_t* tree, bool leaves = false) {
        // A failure of the store lasts, so the rest of the walk ends here quickly and the error
        // comes out through finished.
        if (store.failed()) return nullptr;
        if (depth >= deepest_form) return error(tal_error("limit", "eval depth exceeded"));
        const uint64_t before = span;
        // A tree without a span of its own keeps that of the form around it, so a failure can
        // still be placed.
        if (const uint64_t own = tal_nfo_get(nfo, tree)) span = own;
        ++depth;
        talric_node* made = tree->type == -TAL_SYM && is_name(tree)    ? name(tree->i64)
                            : tree->type != TAL_LIST || tree->len == 0 ? constant(tree)
                                                                       : list(tree, leaves);
        --depth;
        span = before;
        return store.failed() ? nullptr : made;
    }

    talric_node* list(tal_t* tree, bool leaves) {
        tal_t** items = tal_items(tree);
        const int64_t n = tree->len - 1;
        tal_t* head = items[0];
        if (is_name(head)) {
            // A variable hides a word of the same name and makes this an ordinary call. If the
            // global is a native word now, that word is built into the code; lambdas are looked up
            // again whenever the call runs.
            if (!find(tal_env_root(head->i64)).at && !has_path(head->i64)) head = tal_env_global(head->i64)->value;
            else if (!find(tal_env_root(head->i64)).at) head = tal_env_get(head->i64);
            else head = nullptr;
        }
        if (head && is_function(head) && head->type != TAL_LAMBDA) return word_call(tree, head, n, leaves);
        if (n > most_arguments)
            return error(tal_error("domain", "call: too many args, max 64, got %lld", (long long)n));
        talric_node* made = kids(node(nullptr), items, n + 1);
        if (!made) return nullptr;
        const talric_node& f = *made->kids[0];
        // Chosen by how the head is read and by the number of arguments, once the kids are
        // lowered. The tree stays in the node because bare_form needs the arguments as written.
        made->run = talric_run::call_of(f.run, f.kind, int(n));
        made->value = tree;
        return made;
    }

    talric_node* word_call(tal_t* tree, tal_t* f, int64_t n, bool leaves) {
        tal_t** args = tal_items(tree) + 1;
        // A wrong number of arguments is known already, but like other mistakes it fails when the
        // call is reached.
        if (f->type == TAL_UNARY && n != 1) return error(tal_error("arity", "expected 1 arg, got %d", int(n)));
        if (f->type == TAL_BINARY && n != 2) return error(tal_error("arity", "expected 2 args, got %d", int(n)));
        const std::string_view word = tal_fn_name(f);
        talric_node* made;
        // return and eval are picked by name besides the flag, since both need to know the place
        // where they stand.
        if ((f->attrs & TAL_FN_SPECIAL) || word == "return" || word == "eval") {
            made = special(tree, f, word, args, n, leaves);
        } else {
            if (n > most_arguments)
                return error(tal_error("domain", "call: too many args, max 64, got %lld", (long long)n));
            made = kids(node(f->type == TAL_UNARY    ? talric_run::word1
                             : f->type == TAL_BINARY ? talric_run::word2
                                                     : talric_run::word_n,
                             store.keep(share(f))),
                        args, n);
            if (made && f->type == TAL_BINARY) quicken(*made, tal_fn_body2(f));
            // The query is told through its slot that the number of rows is enough, and
            // count_query accepts either that number or a full result.
            if (made && word == "count" && made->kids[0]->run == talric_run::query) {
                const_cast<talric_node*>(made->kids[0])->slot = talric_counts;
                made->run = talric_run::count_query;
            }
        }
        // Wrapped around the finished node, so the setting is tested before any argument is
        // evaluated.
        return made && (f->attrs & TAL_FN_RESTRICTED) ? kids(node(talric_run::refuse_restricted), {made}) : made;
    }

    void quicken(talric_node& n, tal_binary_fn body) {
        const talric_quick* quick = quick_word(body);
        if (!quick) return;
        const talric_node &x = *n.kids[0], &y = *n.kids[1];
        n.run = quick->run;
        // The faster nodes read operands from their own fields. (+ x 1) with x in slot 2 keeps
        // slot 2 and number 1; for two variables number is the slot of the second. An operand that
        // might be unbound has another kind and does not get this far.
        if (x.kind != talric_node::local) return;
        n.slot = x.slot;
        if (y.kind == talric_node::local) {
            n.run = quick->with_local.run;
            n.number = y.slot;
        } else if (y.kind == talric_node::constant && y.value->type == -TAL_I64 && !y.value->attrs) {
            n.run = quick->with_constant.run;
            n.number = y.value->i64;
        }
    }

    talric_node* special(tal_t* tree, tal_t* f, std::string_view word, tal_t** args, int64_t n, bool leaves) {
        if (word == "set" || word == "let") {
            if (args[0]->type != -TAL_SYM)
                return error(tal_error("type", "%s: name must be a symbol, got %s", word.data(), type_name(args[0])));
            // Lowered before the name is given its new value, so the expression still sees what
            // the name meant until then.
            const talric_node* value = lower(args[1]);
            if (!value) return nullptr;
            return word == "set" ? set_global(args[0]->i64, value) : let(args[0]->i64, value);
        }
        if (word == "if") {
            if (n < 2)
                return error(tal_error("domain", "if: expected at least 2 args (cond then), got %lld", (long long)n));
            // Both branches inherit leaves, because either may give the function's answer. Without
            // a third part a false condition answers 0.
            const talric_node *condition = lower(args[0]), *yes = lower(args[1], leaves),
                              *no = n > 2 ? lower(args[2], leaves) : constant(tal_i64(0));
            talric_node* made = kids(node(talric_run::choose), {condition, yes, no});
            // For some conditions test and choice are one step. That node runs in place of the
            // condition, so it needs the condition's slot and number.
            if (const talric_run_fn quick = made ? quick_choice(condition->run) : nullptr) {
                made->run = quick;
                made->slot = condition->slot;
                made->number = condition->number;
            }
            return made;
        }
        if (word == "do") return block(args, n, leaves);
        if (word == "fn") return fn(args, n);
        if (word == "try") return kids(node(talric_run::attempt), args, 2);
        if (word == "and" || word == "or") {
            if (n < 1) return error(tal_error("arity", "expected at least 1 arg, got %lld", (long long)n));
            return kids(node(word == "and" ? talric_run::all_of : talric_run::any_of), args, n);
        }
        if (word == "quote") return quote(args, n);
        if (word == "return") return give_back(args, n, leaves);
        if (word == "eval") return at_this_place(kids(node(talric_run::eval_here), {lower(args[0])}));
        if (word == "resolve") return resolve(args, n);
        if (word == "timeit") {
            if (n < 1) return error(tal_error("arity", "timeit: expects 1 argument, got %lld", (long long)n));
            return kids(node(talric_run::time), args, 1);
        }
        if (word == "alter") {
            if (n < 3)
                return error(
                    tal_error("domain", "alter: expects at least 3 arguments (var, op, ...), got %lld", (long long)n));
            return in_order(talric_known.alter, args, n, 1);
        }
        if (word == "del") {
            if (n < 1) return error(tal_error("arity", "del expects 1 argument, got %lld", (long long)n));
            return in_order(talric_known.del, args, 1, 0);
        }
        // The tree sits in a kid that has no run function, because at_this_place uses the value of
        // the node for its table of names.
        talric_node* made = kids(node(talric_run::query), {node(nullptr, tree)});
        if (made) made->number = reinterpret_cast<int64_t>(tal_fn_body_n(f));
        return at_this_place(made);
    }

    // A native function of the arguments, evaluated from the first to the last; one of them is meant as it stands.
    talric_node* in_order(tal_vary_fn fn, tal_t* const* args, int64_t n, int64_t literal) {
        talric_node* made = kids(node(talric_run::in_order), args, n);
        if (!made) return nullptr;
        // Replaces the lowered node by the tree itself, so this argument is not evaluated: the
        // operator of alter, the name of del. literal must be below n, which the callers have
        // tested.
        const_cast<const talric_node**>(made->kids)[literal] = constant(args[literal]);
        made->number = reinterpret_cast<int64_t>(fn);
        return made;
    }

    talric_node* resolve(tal_t* const* args, int64_t n) {
        if (n < 1) return error(tal_error("arity", "resolve expects at least 1 argument"));
        tal_t* meant = args[n > 1 ? 1 : 0];
        // A symbol that is quoted but names a variable here is read as that variable; other
        // arguments are evaluated as usual.
        const bool local = meant->type == -TAL_SYM && !is_name(meant) && find(tal_env_root(meant->i64)).at;
        const talric_node *first = n > 1 ? lower(args[0]) : constant(&__tal_null),
                          *last = local ? name(meant->i64) : lower(meant);
        return kids(node(talric_run::resolve), {first, last});
    }

    talric_node* block(tal_t* const* args, int64_t n, bool leaves) {
        if (n == 0) return constant(tal_i64(0));
        // New names begin behind the present ones. Afterwards they are cut off again, but their
        // slots are not given to others, so two blocks never share one.
        const size_t names = now->names.size(), scope = std::exchange(now->scope, names);
        ++scopes;
        for (int64_t i = 0; i < n; ++i) declare_lets(args[i]);
        talric_node* made = node(talric_run::block);
        const talric_node** all = store.make<const talric_node*>(n);
        const bool good = made && all && statements(args, n, all, leaves);
        --scopes;
        now->names.resize(names);
        now->scope = scope;
        if (!good) return nullptr;
        made->kids = all;
        made->count = int32_t(n);
        return made;
    }

    talric_node* quote(tal_t* const* args, int64_t n) {
        if (n < 1) return error(tal_error("domain", "quote expects 1 argument"));
        if (!is_name(args[0])) return constant(args[0]);
        // The mark goes on a symbol made for this purpose, so the one in the tree stays as it was.
        ref marked = tal_sym(args[0]->i64);
        if (!marked.failed()) marked->attrs |= TAL_ATTR_QUOTED;
        return constant(std::move(marked));
    }

    talric_node* give_back(tal_t* const* args, int64_t n, bool leaves) {
        if (n > 1) return error(tal_error("domain", "return expects 0 or 1 argument"));
        talric_node* value = n ? lower(args[0], leaves) : constant(&__tal_null);
        // In last place the value is already the answer, and a form has no function to leave, so
        // no jump is needed. In (fn (x) (if x (return 1) 2)) the return is simply 1.
        if (!value || leaves || now->is_form) return value;
        now->returns = true;
        return kids(node(talric_run::leave), {value});
    }

    // What is evaluated here later sees the names of this place: all of them are captured where such a form stands.
    talric_node* at_this_place(talric_node* made) {
        std::vector<visible_name> visible;
        int level = 1;
        for (function* f = now; f; f = f->outer, ++level) {
            // The innermost name comes first and level 1 is the function here. The names are those
            // in scope at this point, so a block that has ended adds none.
            for (size_t i = f->names.size(); i-- > 0;) visible.push_back({f->names[i].name, level, f->names[i].place});
            // The later form may use any of these levels, so each function on the way has to bring
            // its outer lists along.
            if (f->outer) f->needs_outer = true;
        }
        ref table = tal_vec_from_raw(TAL_U8, visible.data(), int64_t(visible.size() * sizeof(visible_name)));
        if (!made || !(made->value = store.keep(std::move(table)))) return nullptr;
        now->uses_list.push_back(made);
        return made;
    }
};

// Makes a lambda of the lowered form and moves the store into it, since code and nodes live there.
// Parameters and body forms stay null. An error kept by the store is returned before the code is
// used.
ref finished(lowering& made, const talric_code* code, tal_t* nfo, tal_t* home, ref outer) {
    ref store = made.store.finish();
    if (store.failed()) return store;
    tal_t* f = tal_alloc(sizeof(talric_lambda));
    if (!f) return tal_oom();
    f->type = TAL_LAMBDA;
    lambda_of(f) = {nullptr, nullptr, store.detach(), outer.detach(), code, share(nfo).detach(), share(home).detach()};
    return ref(f);
}

} // namespace

void talric_learn_words() {
    // The order has to be that of the fields of word_ids.
    word = {tal_sym_intern("let"),   tal_sym_intern("do"),   tal_sym_intern("fn"),      tal_sym_intern("self"),
            tal_sym_intern("quote"), tal_sym_intern("eval"), tal_sym_intern("resolve"), tal_sym_intern("null")};
}

ref lower_form(tal_t* form, tal_t* nfo) {
    lowering made;
    made.nfo = nfo;
    made.store.keep(share(form)); // constants are its own
    return finished(made, made.form(form, nullptr), nfo, nullptr, ref());
}

// Tells whether the name is visible at that place, not whether it has a value yet. The node must
// be one that at_this_place has given its table.
bool tal_is_bound_at(const talric_place& place, int64_t name) {
    const auto* names = tal_data<visible_name>(place.node.value);
    return std::any_of(names, names + place.node.value->len / int64_t(sizeof *names),
                       [name](const visible_name& v) { return v.name == name; });
}

ref tal_value_at(const talric_place& place, tal_t* name) {
    // A plain name that is no variable there is taken from the globals without lowering anything.
    if (!tal_is_bound_at(place, name->i64) && !tal_sym_is_dotted(name->i64)) return share(tal_env_get(name->i64));
    ref value = tal_eval_at(place, name);
    // A failure is dropped and answered with an empty ref, so callers test for that and not for an
    // error.
    return value.failed() ? ref() : std::move(value);
}

ref talric_captured(tal_t* f, int64_t name) {
    const talric_lambda& made = lambda_of(f);
    for (const visible_name& v : std::span(made.code->outer_names, size_t(made.code->outer_count))) {
        if (v.name != name) continue;
        // Level 1 is the home, level 2 the first outer list, level 3 the second. Outer lists exist
        // whenever such a level was noted, since find() asks for them then.
        tal_t* list = v.level == 1 ? made.home : tal_items(made.outer)[v.level - 2];
        tal_t* value = list ? tal_items(list)[v.place] : nullptr;
        if (!value) continue; // not bound yet: one further out is meant
        // A function marked this way is handed out through talric_from_home, together with the
        // list it lies in, instead of being shared as it is.
        const bool at_home = value->type == TAL_LAMBDA && (value->attrs & TAL_FN_AT_HOME);
        return at_home ? talric_from_home(value, list) : share(value);
    }
    return ref();
}

ref lower_at(const talric_place& at, tal_t* form) {
    const talric_node& place = at.node;
    tal_t** const locals = at.locals;
    const talric_lambda& running = lambda_of(locals[0]);
    // The functions around that place, as far as names are concerned.
    const auto* names = tal_data<visible_name>(place.value);
    const int64_t n = place.value->len / int64_t(sizeof(visible_name));
    std::vector<function> around;
    // The running function is one level, its home another, and each outer list one more: a home
    // and two outer lists give 4.
    const int levels = 1 + (running.outer ? int(running.outer->len) + 1 : running.home ? 1 : 0);
    for (int i = 0; i < levels; ++i) around.push_back({nullptr, false, mentioned_names(std::span<tal_t* const>())});
    // Linked in a second pass, because growing the vector may move its elements and leave earlier
    // pointers behind.
    for (int i = 0; i + 1 < levels; ++i) around[size_t(i)].outer = &around[size_t(i) + 1];
    // The table begins with the innermost name while find() searches from the back, so reading it
    // from its end restores the order. The names count as captured and not surely bound, so each
    // use keeps its fallback.
    for (int64_t i = n; i-- > 0;) {
        if (names[i].level <= levels)
            around[size_t(names[i].level - 1)].names.push_back({names[i].name, names[i].place, true, false});
    }
    lowering made;
    made.nfo = running.nfo;
    made.store.keep(share(form));
    const talric_code* code = made.form(form, &around[0]);
    ref outer = tal_vec_of_len(TAL_LIST, levels);
    if (outer.failed()) return outer;
    // Seen from the new form the running function is level 1 and its captured list becomes the
    // home. Its own home therefore moves to item 0 here, and its outer lists follow one place
    // further on; places left over are null.
    tal_items(outer)[0] = share(running.home).detach();
    for (int i = 1; i < levels; ++i)
        tal_items(outer)[i] =
            running.outer && i <= running.outer->len ? share(tal_items(running.outer)[i - 1]).detach() : nullptr;
    return finished(made, code, running.nfo, place.count ? locals[place.count] : nullptr, std::move(outer));
}
