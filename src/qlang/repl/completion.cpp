/*
 * Finds what a word at the prompt could become by walking the names that are bound in the session,
 * and fetches a short help text for a finished name. q_complete chooses its sources by where the
 * last dot of the word stands, and what they hold goes through name_list::add, which filters by
 * prefix and calls the caller's take for each match. Owners are reached through q_env_peek, so a
 * name without a value adds no members. q_complete_hint goes another way: it calls the q function
 * `.help.oneline` and packs its answer into one line.
 */
#include "qlang/repl/completion.h"

#include <algorithm>

#include "qlang/run/debugger.h"
#include "qlang/session/dot_z.h"
#include "qlang/values/globals.h"
#include "runtime/ascii.h"
#include "runtime/characters.h"
#include "vec/vec.h"

namespace {

bool is_name(std::string_view text) { return tal_dotted_end(text, 0) == text.size(); }

// Passes on the names that begin with the word. There may be very many others, at every key. Keys and columns that are no
// names cannot be typed, and data may have put anything into them.
struct name_list {
    // Both are borrowed from the caller of q_complete, so a name_list must not outlive that call.
    std::string_view word;
    const tal_take_name& take;

    void add(std::string_view before, std::string_view name) {
        // The word is matched in two pieces, so that nothing is joined for names that do not fit.
        // With the word `.z.p` and before `.z.`, common is 3 and the name has to begin with `p`. A
        // word shorter than before leaves nothing for the name to match.
        const size_t common = std::min(before.size(), word.size());
        if (name.empty() || !before.starts_with(word.substr(0, common)) || !name.starts_with(word.substr(common)) ||
            !is_name(name))
            return;
        if (before.empty()) take(name);
        else take(std::string(before).append(name));
    }
};

void add_all(const tal_t* symbols, std::string_view before, name_list& names) {
    // A dictionary may have keys of another type; those add nothing, and neither does null.
    for (int64_t i = 0; symbols && symbols->type == TAL_SYM && i < symbols->len; ++i)
        names.add(before, tal_sym_text(tal_sym_at(symbols, i)));
}

// The entries of a namespace or dictionary, the columns of a table. Nothing is loaded for it.
void add_members(const tal_t* owner, std::string_view before, name_list& names) {
    // Both halves of a keyed table are walked on their own, so key columns and value columns are
    // both offered.
    if (q_type_is_keyed(owner)) {
        add_members(tal_dict_keys(owner), before, names);
        add_members(tal_dict_vals(owner), before, names);
    } else if (q_type_is_dict(owner)) {
        add_all(tal_dict_keys(owner), before, names);
    } else if (q_type_is_table(owner)) {
        for (int64_t i = 0; i < tal_table_ncols(owner); ++i)
            names.add(before, tal_sym_text(tal_table_col_name(owner, i)));
    }
}

tal_t* value_of(std::string_view name) {
    const int64_t id = tal_sym_find(name);
    return id < 0 ? nullptr : q_env_peek(id);
}

// Columns of the table that a query names behind `from`; before it is named, those of every table.
void add_columns(std::string_view line, name_list& names) {
    // The last `from` counts, so an inner query wins over the one around it. In `select from t` it
    // stands at 7, the name begins at 12 and ends at 13. When nothing follows yet, the search
    // gives npos, which is cut to the size of the line so that substr stays in range.
    if (const size_t from = line.rfind("from "); from != line.npos) {
        const size_t begin = std::min(line.find_first_not_of(' ', from + 5), line.size());
        const size_t end = tal_dotted_end(line, begin);
        return add_members(value_of(line.substr(begin, end - begin)), "", names);
    }
    if (line.find("select ") == line.npos && line.find("exec ") == line.npos && line.find("update ") == line.npos)
        return;
    const std::optional<ref> tables = q_env_ns_names(q_env_ctx(), 2);
    for (int64_t i = 0; tables && i < (*tables)->len; ++i)
        add_members(q_env_peek(q_env_fullname(tal_sym_at(*tables, i), nullptr)), "", names);
}

} // namespace

void q_complete(std::string_view line, std::string_view word, const tal_take_name& take) {
    name_list names{word, take};
    // A dot only at the front means that a namespace is being typed, and no dot a bare name.
    // Otherwise the last dot parts owner and member: `.vl.hl` looks in `.vl` and puts `.vl.`
    // before each name.
    const size_t dot = word.rfind('.');
    if (dot == 0) {
        const ref spaces = q_env_ns_roster();
        add_all(spaces, ".", names);
        names.add(".", "z");
    } else if (dot != word.npos) {
        if (word.starts_with(".z."))
            for (std::string_view callback : q_dotz_callbacks())
                if (!value_of(callback)) names.add("", callback);
        add_members(value_of(word.substr(0, dot)), word.substr(0, dot + 1), names);
    } else {
        add_members(value_of(".q"), "", names);
        const ref syntax = q_registry_name_reserved_words();
        add_all(syntax, "", names);
        names.add("", "from");
        // A context of 0 has no symbol to look up; the root is then found under the name `.`.
        const int64_t space = q_env_ctx();
        add_members(space ? q_env_peek(space) : value_of("."), "", names);
        add_columns(line, names);
    }
}

std::string q_complete_hint(std::string_view line) {
    const std::string_view name = trim(line, " \t\n");
    if (name.empty() || name.size() > 64 || is_digit(name[0]) || name[0] == '_' || !is_name(name)) return {};
    tal_t* function = q_env_peek(tal_sym_intern(".help.oneline"));
    if (!function) return {};
    // An own reference keeps the function alive even if its call binds `.help.oneline` anew.
    const ref held = share(function), text = tal_charv(name);
    q_dbg_trap quiet;
    const ref answer = q_apply1(held, text);
    std::string_view told;
    if (answer.failed() || !q_text_of(answer, &told) || told.empty()) return {};
    std::string hint = "\\?" + std::string(name) + " / ";
    // A run of spaces shrinks to two: four between two columns become two, a single one stays.
    for (char c : told) // help stands in columns
        if (c != ' ' || !hint.ends_with("  ")) hint += c;
    return hint;
}
