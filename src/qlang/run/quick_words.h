// Words that answer plain atoms at once, for calls and for loops on registers. False where the word has to be called.
#pragma once

#include "qlang/run/nodes.h"

namespace run {

// The same answer as steps take it: nothing in place of false.
template <bool (*Quick)(q_out x, val& out)>
q_out only_word(q_out x) {
    val out;
    return Quick(x, out) ? q_out(std::move(out)) : q_out{};
}
template <bool (*Quick)(q_out x, q_out y, val& out)>
q_out only_pair(q_out x, q_out y) {
    val out;
    return Quick(x, y, out) ? q_out(std::move(out)) : q_out{};
}

// For the items of a list, which may be lists themselves: those are left to the word, which knows how deep they may lie.
inline bool is_list(q_out x) {
    return x.word >= val::boxed && reinterpret_cast<const tal_t*>(x.word)->type == TAL_LIST;
}
template <bool (*Quick)(q_out x, val& out)>
q_out outside_lists(q_out x) {
    return is_list(x) ? q_out{} : only_word<Quick>(x);
}
template <bool (*Quick)(q_out x, q_out y, val& out)>
q_out outside_lists(q_out x, q_out y) {
    return is_list(y) ? q_out{} : only_pair<Quick>(x, y);
}

bool quick_cast(q_out x, q_out y, val& out); // `` `long$c ``, `` `minute$t ``, `` `year$d ``, `` `$text ``, "J"$text
q_quick_pair quick_cast_to(q_out x);         // the same for this x; null where that makes no difference
bool quick_type(q_out x, val& out);
bool quick_within(q_out x, q_out y, val& out);
bool quick_power(q_out x, q_out y, val& out);
bool quick_signum(q_out x, val& out);
bool quick_bucket(q_out x, q_out y, val& out); // `5 xbar i`, `0D00:05 xbar t`
q_out only_bucket(q_out x, q_out y);           // the same for loops, where most are small numbers

// Short texts, and lists of a few (quick_texts.cpp).
bool quick_split(q_out x, q_out y, val& out);        // `" "vs text`
bool quick_put_together(q_out x, q_out y, val& out); // `" "sv texts`
bool quick_search(q_out x, q_out y, val& out);       // `text ss"ab"`
bool quick_like(q_out x, q_out y, val& out);
// What `first`, `last` or `count` says of the answer of `vs`, `ss` or `xasc` for x and y; null for other words.
q_quick_pair asked_of_two(std::string_view outer, std::string_view inner);
bool quick_string(q_out x, val& out);
bool quick_upper(q_out x, val& out);
bool quick_lower(q_out x, val& out);
bool short_string(const q_out& x, const q_out&, ref& room); // of an atom
q_out text_behind(q_out x, q_out y);                        // `x,string y`, of a text or letter and an atom
q_out name_of_two(q_out x, q_out y);                        // `` ` sv x,y ``, of two names
bool put_text(std::string_view text, ref& room);            // whose letters may be those that lie there
val like(std::string_view text, std::string_view pattern);  // nothing for patterns that `like` doesn't take
bool short_upper(const q_out& x, const q_out&, ref& room);
bool short_lower(const q_out& x, const q_out&, ref& room);
bool short_pad(const q_out& x, const q_out& y, ref& room); // `-6$text`
bool quick_trim(q_out x, val& out);
bool quick_ltrim(q_out x, val& out);
bool quick_rtrim(q_out x, val& out);

// `` `t insert row `` and `` `t upsert row ``, where the table can grow where it lies.
bool quick_insert(q_out x, q_out y, val& out);
bool quick_upsert(q_out x, q_out y, val& out);
bool quick_set(q_out x, q_out y, val& out); // `` `x set y `` for a plain value in the place of another

// The row of a word that is written in q and has a quick way for as many arguments as the call has; else null.
const q_op_row* word_in_q(const q_node& call);
bool takes_plain_values(const q_node& call);                  // a word's function does, as they are
bool only_looks_at_arguments(const q_node& call);             // a word does, which so needs no frame
bool only_looks_now(const q_node& call);                      // the same in a frame, for what the name means now
q_out answer_looking(const q_node& call, tal_t* const* args); // what it says; nothing when it has to be called properly

} // namespace run
