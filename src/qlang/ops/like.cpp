// `like`, `ss` and `ssr`: patterns of `?`, sets and, for `like`, up to two stars.
#include <algorithm>
#include <atomic>
#include <string>

#include "mem/copy.h"
#include "ops/items/glob.h"
#include "ops/rows/fill.h"
#include "ops/rows/texts.h"
#include "qlang/ops/like.h"
#include "qlang/ops/text_tests.h"
#include "qlang/run/evaluation.h"
#include "qlang/values/text_lists.h"
#include "runtime/interrupt.h"
#include "runtime/pool.h"
#include "vec/vec.h"

// The reference from recent_glob outlives this lookup, so the lambdas below keep pointers into the
// pattern and do not copy it. A pattern that is_like refuses ends with Q_ERR_NYI whatever x is. A
// single text or symbol gets one flag, and the rest is handed to q_str_test.
ref q_like(tal_t* x, tal_t* y) {
    std::string_view text;
    if (!q_text_of(y, &text)) return q_err(Q_ERR_TYPE);
    const glob& pattern = recent_glob(text);
    const size_t stars = pattern.stars();
    if (!pattern.is_like()) return q_err(Q_ERR_NYI);
    if (x->type == TAL_CHARV) return tal_bool(pattern.matches(chars_of(x)));
    if (x->type == -TAL_SYM) return tal_bool(pattern.matches(tal_sym_text(x->i64)));
    if (stars == 2) {
        // With two stars, the texts are merely searched for the piece between them. This agrees
        // with matches as long as nothing stands outside the stars, so a change to what is_like
        // admits concerns this branch too.
        const glob_piece* const piece = &pattern.piece(1);
        return q_str_test(
            x, true, [piece](std::string_view subject) { return piece->find(subject, 0) != std::string_view::npos; });
    }
    return q_str_test(x, true, [p = &pattern](std::string_view subject) { return p->matches(subject); });
}

namespace {

// A pattern without sets and stars is found as it stands.
struct plain_text {
    std::string_view bytes;
    bool is_plain() const { return is_plain_pattern(bytes); }
    size_t size() const { return bytes.size(); }
    size_t find(std::string_view text, size_t from) const { return find_bytes(text, from, bytes); }
};

// Calls f with the start of each match from the left; matches do not overlap. False ends the search.
template <class Pattern, class F>
void each_match(const Pattern& pattern, std::string_view text, F f) {
    // The interrupt is asked for once in 65536 matches, which keeps the check cheap in long texts.
    // A stop looks like an ordinary end from here, so q_ss and q_ssr ask tal_interrupted again
    // before they answer.
    uint32_t found = 0;
    // The search goes on behind the match: "aa" in "aaaa" is found at 0 and 2, not at 1. An empty
    // pattern would add 0 and stay at one place for good, which is why the callers refuse it
    // beforehand.
    for (size_t at = 0; (at = pattern.find(text, at)) != std::string_view::npos; at += pattern.size()) {
        if (!f(at) || (++found % (1 << 16) == 0 && tal_interrupted())) return; // nobody gets what comes of it
    }
}

} // namespace

// f(pattern) of a text that has no stars, in the form in which it is found soonest.
template <class F>
static ref with_pattern(std::string_view text, F&& f) {
    // An empty pattern would keep each_match from moving on. The pattern given to f lives in this
    // call, so what f answers must not point into it.
    if (text.empty()) return q_err(Q_ERR_LENGTH);
    if (const plain_text plain{text}; plain.is_plain()) return f(plain);
    const glob pattern(text);
    return pattern.stars() ? q_err(Q_ERR_LENGTH) : f(pattern.piece(0));
}

template <class Pattern>
static ref starts_in(std::string_view text, const Pattern& pattern) {
    // Room for 4 starts is made at first. When a push fails, the failure itself becomes starts,
    // the lambda's false ends the search, and the caller receives that failure.
    ref starts = tal_vec_new(TAL_I64, 4);
    each_match(pattern, text, [&](size_t at) {
        if (starts.failed()) return false;
        starts = tal_vec_push<int64_t>(std::move(starts), int64_t(at));
        return !starts.failed();
    });
    return starts;
}

// Of each text of a string vector. Those without a match share one empty vector, whose count each task raises once.
template <class Pattern>
static ref starts_in_each(tal_t* strings, const Pattern& pattern) {
    const texts from(strings);
    const ref out = tal_vec_of_len(TAL_LIST, from.size()), none = tal_vec_new(TAL_I64, 0);
    if (out.failed() || none.failed()) return q_err(Q_ERR_WSFULL);
    // One task that runs out of memory sets this, and the others give up at their next text.
    // Relaxed order is enough, as it guards no other data and is read for the answer after the
    // tasks have ended.
    std::atomic<bool> full = false;
    const bool done = parallel_range(from.size(), [&, to = tal_items(out)](uint32_t, int64_t start, int64_t end) {
        int32_t without = 0;
        for (int64_t i = start; i < end && !full.load(std::memory_order_relaxed); ++i) {
            // Looking for a first match beforehand costs a second search where there is one, but
            // spares a vector for each text that has none.
            if (pattern.find(from[i], 0) == std::string_view::npos) {
                to[i] = none.get();
                ++without;
            } else if (ref starts = starts_in(from[i], pattern); !starts.failed()) {
                to[i] = starts.detach();
            } else {
                full = true;
            }
        }
        // The pointers to none were stored without being counted, and this adds them in one step.
        // It has to run after an early end of the loop as well, since out gives back the
        // references already in it. The local none keeps the vector alive until then.
        __atomic_fetch_add(&none->rc, without, __ATOMIC_RELAXED);
    });
    return full ? q_err(Q_ERR_WSFULL) : done ? out.share() : q_err(Q_ERR_STOP);
}

ref q_ss(tal_t* x, tal_t* y) {
    std::string_view text, pattern_text;
    const bool each = x->type == TAL_STR;
    // For a string vector, text stays empty and is not read; starts_in_each takes x itself.
    if ((!each && !q_text_of(x, &text)) || !q_text_of(y, &pattern_text)) return q_err(Q_ERR_TYPE);
    ref starts = with_pattern(pattern_text, [&](const auto& pattern) {
        return each ? starts_in_each(x, pattern) : starts_in(text, pattern);
    });
    // After an interrupt the starts may be cut short, so they are dropped for the stop error.
    return tal_interrupted() ? q_err(Q_ERR_STOP) : std::move(starts);
}

// The same for each text of a string vector.
static ref replace_in_each(tal_t* strings, tal_t* pattern_text, tal_t* by) {
    // The replacement has to be a text here; a function in its place ends in the type error, as
    // q_text_of has to accept it.
    std::string_view of, replacement;
    if (!q_text_of(pattern_text, &of) || !q_text_of(by, &replacement)) return q_err(Q_ERR_TYPE);
    const glob pattern(of);
    if (of.empty() || pattern.stars()) return q_err(Q_ERR_LENGTH);
    const texts from(strings);
    return build_texts(from.size(), [&](text_builder& to, int64_t i) {
        // Each thread keeps its buffer from text to text, so its memory is reused. It must be
        // cleared before the next text.
        thread_local std::string out;
        const std::string_view text = from[i];
        size_t copied = 0;
        out.clear();
        each_match(pattern.piece(0), text, [&](size_t at) {
            out.append(text, copied, at - copied).append(replacement);
            copied = at + pattern.piece(0).size();
            return true;
        });
        // A match sets copied to at least the size of the pattern, which is not empty, so 0 means
        // that nothing was found. Such a text is added directly without a way through the buffer.
        if (copied) to.add(out.append(text, copied));
        else to.add(text);
    });
}

// A plain text in a short one: nothing is made but the answer.
static ref replace_in_short(const ref& text, std::string_view of, std::string_view by) {
    // More than 64 matches give an empty ref, and q_ssr then takes its general way. The places
    // stay on the stack, so that the length of the answer is known before it is made.
    constexpr size_t most = 64;
    const std::string_view all = chars_of(text);
    size_t places[most], found = 0;
    for (size_t at = 0; (at = find_bytes(all, at, of)) != all.npos; at += of.size()) {
        if (found == most) return {};
        places[found++] = at;
    }
    if (!found) return text->attrs & ~TAL_ATTR_HAS_NULLS ? ref() : text.share(); // what is marked loses its marks
    // The length is exact, as the parts are written one behind the other without further checks.
    // "a.b.c" with "." replaced by "--" has 5 - 2 * 1 + 2 * 2 = 7 characters.
    ref out = tal_vec_of_len(TAL_CHARV, int64_t(all.size() - found * of.size() + found * by.size()));
    if (out.failed()) return out;
    char* to = tal_data<char>(out);
    size_t copied = 0;
    const auto add = [&to](std::string_view part) { tal_copy(to, part.data(), part.size()), to += part.size(); };
    for (size_t i = 0; i < found; ++i) {
        add(all.substr(copied, places[i] - copied)), add(by);
        copied = places[i] + of.size();
    }
    return add(all.substr(copied)), std::move(out);
}

// The arguments are the text, the pattern, and a replacement that is either a text or a function
// of the matched part. A string vector goes to replace_in_each before a function is looked for.
ref q_ssr(tal_t** args, int64_t n) {
    if (n != 3) return q_err(Q_ERR_RANK);
    if (args[0]->type == TAL_STR) return replace_in_each(args[0], args[1], args[2]);
    std::string_view text, pattern_text, replacement;
    tal_t* f = args[2];
    const bool computed = q_is_fn(f);
    if (!q_text_of(args[0], &text) || !q_text_of(args[1], &pattern_text) ||
        (!computed && !q_text_of(f, &replacement))) {
        return q_err(Q_ERR_TYPE);
    }
    constexpr size_t few = 4096;
    if (!computed && args[0]->type == TAL_CHARV && text.size() < few && replacement.size() < few &&
        !pattern_text.empty() && plain_text{pattern_text}.is_plain()) {
        // An empty ref means that the short way does not apply; a failure is not empty and is
        // returned as it is.
        if (ref short_one = replace_in_short(share(args[0]), pattern_text, replacement)) return short_one;
    }
    const glob pattern(pattern_text);
    if (pattern_text.empty() || pattern.stars()) return q_err(Q_ERR_LENGTH);
    std::string out;
    out.reserve(text.size() + 16);
    // Everything before copied is already in out, changed or not. The rest behind the last match
    // is not appended, but copied straight from text into the answer.
    size_t copied = 0;
    ref failure;
    each_match(pattern.piece(0), text, [&](size_t at) {
        out.append(text, copied, at - copied);
        copied = at + pattern.piece(0).size();
        ref made;
        if (computed) {
            ref match = tal_charv(text.substr(at, copied - at));
            // The function gets the matched part as a char vector of its own. If that cannot be
            // made, its failure takes the place of a result and ends the search in the same way.
            made = match.failed() ? std::move(match) : q_apply1(f, match);
            if (made.failed()) failure = std::move(made);
            else if (!q_text_of(made, &replacement)) failure = q_err(Q_ERR_TYPE);
        }
        // With a function, replacement points into made, which goes away at the end of this
        // lambda. It has to be appended before that.
        if (!failure) out.append(replacement);
        return !failure;
    });
    if (failure) return failure;
    if (tal_interrupted()) return q_err(Q_ERR_STOP);
    const size_t changed = out.size();
    return make_items(TAL_CHARV, int64_t(changed + text.size() - copied), [&](char* to, int64_t start, int64_t end) {
        // The answer is out followed by the tail of text, and a range may touch both. For
        // "a.b.cdef" with "-" for ".", out is "a-b-" and copied is 4. The range 2 to 6 has its
        // middle at 4: it takes "b-" from out, then "cd" from text.
        const size_t from = size_t(start), until = size_t(end), middle = std::clamp(changed, from, until);
        std::copy_n(out.data() + from, middle - from, to + from);
        if (middle < until) std::copy_n(text.data() + copied + (middle - changed), until - middle, to + middle);
        return false;
    });
}
