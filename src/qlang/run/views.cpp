// A view keeps its last value and the names that it reads. An assignment marks the views that read this name, and those
// that read them, as stale; nothing is computed until somebody reads one.
#include "qlang/run/views.h"

#include <algorithm>
#include <vector>

#include "ops/rows/collect.h"
#include "qlang/run/call.h"
#include "qlang/run/debugger.h"
#include "qlang/values/items.h"
#include "qlang/values/provided_names.h"
#include "qlang/values/word_row.h"
#include "runtime/ascii.h"
#include "vec/sym.h"

q_store_path q_storing;

namespace {

enum { EXPR, READS, TEXT, CACHED };                         // slots of a view
enum : uint8_t { STALE = 1, COMPUTING = 2, ELSEWHERE = 4 }; // its header's second byte

std::vector<int64_t> views; // names, in the order of definition; some may hold something else by now
int64_t watcher_name = -1;  // `.z.vs`
bool watched = false;       // it is defined
bool in_watcher = false;

tal_t* view_at(int64_t name) {
    tal_t* value = q_env_peek(name);
    return q_carrier(value) == Q_VIEW ? value : nullptr;
}
bool is_stale(const tal_t* view) { return view->bytes[1] & STALE; }

// `a` has `a.b` in it, so a change of either is one of the other.
bool is_within(std::string_view part, std::string_view whole) {
    return part.size() > whole.size() && part.starts_with(whole) && part[whole.size()] == '.';
}
bool reads(const tal_t* view, int64_t name) {
    const tal_t* names = q_slot(view, READS);
    const std::string_view text = tal_sym_text(name);
    for (int64_t i = 0; i < names->len; ++i) {
        const int64_t read = tal_sym_at(names, i);
        if (read == name) return true;
        if (is_within(tal_sym_text(read), text) || is_within(text, tal_sym_text(read))) return true;
    }
    return false;
}

// A table of another database changes unseen: what reads one, or a view that does, is never known for long.
bool reads_elsewhere(const tal_t* view) {
    const tal_t* names = q_slot(view, READS);
    for (int64_t i = 0; i < names->len; ++i) {
        const int64_t name = tal_sym_at(names, i);
        if (q_handles_vl(tal_sym_text(name)).names_table()) return true;
        const tal_t* value = q_env_peek(name);
        if (q_provider_carrier_is(value) || (q_carrier(value) == Q_VIEW && value->bytes[1] & ELSEWHERE)) return true;
    }
    return false;
}

// Names are looked up in the root, whatever code runs.
class root_scope {
public:
    root_scope() : before(q_env_scope(0)) {}
    ~root_scope() { q_env_scope(before); }
    root_scope(const root_scope&) = delete;

private:
    int64_t before;
};

void drop_former_views() {
    root_scope root;
    std::erase_if(views, [](int64_t name) { return !view_at(name); });
}

// What reads a changed name has to be computed anew, and so has what reads that.
void mark_readers(int64_t name) {
    std::vector<int64_t> changed{name};
    for (size_t i = 0; i < changed.size(); ++i) {
        for (int64_t other : views) {
            tal_t* view = view_at(other);
            if (!view || is_stale(view) || !reads(view, changed[i])) continue;
            view->bytes[1] |= STALE;
            changed.push_back(other);
        }
    }
}

void tell_watcher(int64_t name) {
    tal_t* watcher = q_env_peek(watcher_name);
    if (!watcher || watcher->type == TAL_ERROR) return;
    q_store_path path = std::exchange(q_storing, {});
    std::vector<tal_t*> items(path.items, path.items + path.count);
    for (tal_t*& item : items) {
        if (!item) item = &__tal_null;
    }
    ref which = tal_sym(name), index = items.empty() ? tal_list_new(0) : q_collect(items.data(), path.count),
        held = share(watcher);
    const q_for_now watching(in_watcher, true);
    if (!which.failed() && !index.failed()) ref ignored = q_apply2(held, which, index);
}

void on_change(int64_t name) {
    if (name == watcher_name) watched = q_env_peek(name) != nullptr;
    q_env_watched = !views.empty() || watched;
    if (!q_env_watched) return;
    std::string_view text = tal_sym_text(name);
    if (text.empty()) return;
    if (!views.empty()) {
        try {
            mark_readers(q_env_fullname(name, nullptr));
        } catch (const std::bad_alloc&) { // the variable has its new value, so nothing computed may stay
            for (int64_t view : views) {
                if (tal_t* held = view_at(view)) held->bytes[1] |= STALE;
            }
        }
    }
    if (text[0] == '.' || q_env_scope_ctx() != 0) return;
    if (watched && !in_watcher && q_env_peek(name)) tell_watcher(name);
}

// ---- definition --------------------------------------------------------------------------------

// The names that an expression reads. Those inside functions are not seen.
class reads_of {
public:
    std::vector<int64_t> names;

    explicit reads_of(int64_t view) : view(view) {}
    void expression(const tal_t* tree) {
        if (!tree) return;
        if (tree->type == TAL_SYM && tree->len == 1) { // quoted
            const int64_t name = tal_sym_at(tree, 0);
            if (q_handles_vl(tal_sym_text(name)).names_table()) add(name); // a table of another database
        }
        if (tree->type == -TAL_SYM) variable(tree->i64);
        if (tree->type != TAL_LIST || tree->len < 2) return;
        const bool asks = is_query(tree);
        for (int64_t i = 0; i < tree->len; ++i) {
            if (asks && i > 1) phrases(tal_items(tree)[i]);
            else expression(tal_items(tree)[i]);
        }
    }

private:
    int64_t view;

    void add(int64_t name) {
        if (std::ranges::find(names, name) == names.end()) names.push_back(name);
    }
    void variable(int64_t name) {
        const std::string_view text = tal_sym_text(name);
        if (text.empty() || text == ":" || text.starts_with(".z.")) return;
        if (!q_registry_is_reserved(name) && !q_registry_is_syntax_word(name)) add(name);
    }
    static bool is_query(const tal_t* tree) {
        if (tree->len < 5 || !q_is_fn(tal_items(tree)[0])) return false;
        const q_op_row* row = q_registry_operand_row(tal_items(tree)[0]);
        return row && (row->name == std::string_view("?") || row->name == std::string_view("!"));
    }
    // The conditions, groups or columns of a query: names in them are columns or variables, and only the table knows
    // which. One that is a column costs a needless computation; the view's own name is always one.
    void phrases(const tal_t* part) {
        if (!part) return;
        if (part->type == TAL_DICT) return phrases(tal_dict_vals(part));
        if (part->type == -TAL_SYM && part->i64 != view) variable(part->i64);
        if (part->type == TAL_SYM) {
            for (int64_t i = 0; i < part->len; ++i) {
                if (tal_sym_at(part, i) != view) variable(tal_sym_at(part, i));
            }
        }
        if (part->type != TAL_LIST) return;
        for (int64_t i = 0; i < part->len; ++i) phrases(tal_items(part)[i]);
    }
};

bool is_definition(const tal_t* tree) {
    return tree && tree->type == TAL_LIST && tree->len == 3 && tal_is_null(tal_items(tree)[0]) && tal_items(tree)[1] &&
           tal_items(tree)[1]->type == -TAL_SYM && tal_items(tree)[2];
}

// What stands behind `name::`, without a comment; empty when the text is no such definition.
std::string_view expression_text(std::string_view text, std::string_view name) {
    text = trim_start(text);
    if (!text.starts_with(name)) return {};
    text = trim_start(text.substr(name.size()));
    if (!text.starts_with("::")) return {};
    text = trim_start(text.substr(2));
    bool quoted = false;
    for (size_t i = 0; i < text.size(); ++i) {
        if (text[i] == '"') quoted = !quoted;
        else if (quoted && text[i] == '\\') ++i;
        else if (!quoted && text[i] == '/' && (i == 0 || text[i - 1] == ' ' || text[i - 1] == '\t'))
            text = text.substr(0, i);
    }
    return trim_end(text, " \t\r\n");
}

} // namespace

std::optional<ref> q_view_define(tal_t* tree, std::string_view text) {
    if (q_env_ctx() != 0)
        return std::nullopt; // views live at the root: elsewhere `::` assigns, as it does in functions
    if (q_frame_depth() > q_dbg_prompt_frames() || tree->type != TAL_LIST || tree->len < 3) return std::nullopt;
    tal_t** item = tal_items(tree);
    bool sequence = q_parse_is_seq_head(item[0]) && is_definition(item[1]);
    if (!sequence && !is_definition(tree)) return std::nullopt;
    tal_t** definition = sequence ? tal_items(item[1]) : item;
    int64_t name = definition[1]->i64;
    std::string_view name_text = tal_sym_text(name), source = expression_text(text, name_text);
    bool taken = q_registry_is_reserved(name) || q_registry_locked(name) || name_text.find('.') != name_text.npos;
    if (taken || source.empty()) return std::nullopt;

    ref expression = share(definition[2]);
    if (sequence) { // the rest of the line belongs to it
        expression = tal_list_new(tree->len);
        for (int64_t i = 0; i < tree->len && !expression.failed(); ++i) {
            tal_t* part = i == 1 ? definition[2] : item[i] ? item[i] : &__tal_null;
            expression = tal_list_append(std::move(expression), part);
        }
    }
    if (expression.failed()) return q_err(Q_ERR_WSFULL);
    reads_of read_by(name);
    read_by.expression(expression);
    if (std::ranges::find(read_by.names, name) != read_by.names.end())
        return q_err(Q_ERR_LOOP); // now, while what it would read is still there
    ref read = symbol_vector(read_by.names), source_text = tal_charv(source);
    if (read.failed() || source_text.failed()) return q_err(Q_ERR_WSFULL);
    ref view = q_view_new(expression, read, source_text);
    if (view.failed()) return view;
    view->bytes[1] = STALE;
    if (std::ranges::find(views, name) == views.end()) views.push_back(name);
    q_env_watched = true;
    root_scope root;
    if (failure problem = q_env_set(name, view)) return problem;
    return tal_null();
}

// ---- reading -----------------------------------------------------------------------------------

ref q_view_value(ref view) {
    tal_t*& cached = tal_data<tal_t*>(view)[CACHED];
    uint8_t& state = view->bytes[1];
    if (cached && (!(state & STALE) || state & COMPUTING)) return share(cached);
    if (state & COMPUTING) return q_err(Q_ERR_LOOP);
    if (!q_frame_push({})) return q_err(Q_ERR_STACK);
    ref value;
    {
        root_scope root;
        const bool restricted = q_fn_is_restricted(view);
        const q_rights rights(restricted || tal_eval_get_restricted());
        state |= COMPUTING;
        value = q_eval(q_slot(view, EXPR));
        if (restricted && q_holds_free_fn(value)) value = q_err(Q_ERR_ACCESS);
        state &= uint8_t(~COMPUTING);
    }
    q_frame_pop();
    if (!value) return q_err(Q_ERR_TYPE);
    if (value.failed()) return value;
    tal_release(std::exchange(cached, value.share().detach()));
    const root_scope root;
    state = reads_elsewhere(view) ? STALE | ELSEWHERE : 0;
    return value;
}

ref q_view(tal_t* x) {
    if (x->type != -TAL_SYM) return q_err(Q_ERR_TYPE);
    root_scope root;
    tal_t* view = view_at(x->i64);
    return view ? share(q_slot(view, TEXT)) : q_err_name(tal_sym_text(x->i64));
}

std::optional<ref> q_view_names(int64_t ns, bool stale) {
    std::vector<int64_t> names;
    if (ns > 0 && tal_sym_text(ns) != ".") {
        if (!q_env_ns_exists(ns)) return std::nullopt;
    } else {
        drop_former_views();
        root_scope root;
        std::ranges::copy_if(views, std::back_inserter(names),
                             [&](int64_t name) { return !stale || is_stale(view_at(name)); });
        std::ranges::sort(names, {}, [](int64_t name) { return tal_sym_text(name); });
    }
    ref out = symbol_vector(names);
    if (!out.failed() && !stale && !names.empty()) out->attrs |= TAL_ATTR_SORTED;
    return out;
}

// `.z.b`: each name that views read, and which of them do.
ref q_view_dependencies() {
    drop_former_views();
    root_scope root;
    std::vector<int64_t> read;
    for (int64_t name : views) {
        const tal_t* names = q_slot(view_at(name), READS);
        for (int64_t i = 0; i < names->len; ++i) {
            if (std::ranges::find(read, tal_sym_at(names, i)) == read.end()) read.push_back(tal_sym_at(names, i));
        }
    }
    ref readers = tal_list_new(int64_t(read.size()));
    for (int64_t name : read) {
        std::vector<int64_t> by;
        std::ranges::copy_if(views, std::back_inserter(by), [&](int64_t view) { return reads(view_at(view), name); });
        if (!readers.failed()) readers = tal_list_push(std::move(readers), symbol_vector(by));
    }
    ref names = symbol_vector(read);
    if (readers.failed() || names.failed()) return q_err(Q_ERR_WSFULL);
    return tal_dict_new(std::move(names), std::move(readers));
}

void q_view_start() {
    watcher_name = tal_sym_intern(".z.vs");
    q_env_on.changed = on_change;
    q_env_on.view_value = q_view_value;
}

void q_view_reset() {
    q_env_on.changed = nullptr;
    q_env_on.view_value = nullptr;
    views.clear();
    q_env_watched = watched = in_watcher = false;
    q_storing = {};
}
