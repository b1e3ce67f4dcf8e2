// Regular expressions: `rlike` and the natives behind .regexp. Patterns that were used lately stay compiled.
#include <memory>
#include <optional>
#include <re2/re2.h>
#include <string>
#include <vector>

#include "ops/items/glob.h"
#include "ops/rows/texts.h"
#include "qlang/ops/regular_expressions.h"
#include "qlang/ops/text_tests.h"
#include "qlang/run/evaluation.h"
#include "qlang/values/globals.h"
#include "qlang/values/items.h"
#include "qlang/values/text_lists.h"
#include "vec/sym.h"

namespace {

// Texts that stand in every match one after the other, for a pattern of nothing but plain characters and `.*`: most
// texts lack them, and a search for them takes a tenth of the time.
std::optional<glob> texts_of(std::string_view pattern) {
    // Open at both ends, since a match may stand anywhere: "foo.*bar" becomes "*foo*bar*". The
    // glob may let through texts that do not match, as the program still decides, but it must not
    // refuse one that does.
    std::string wanted = "*";
    for (size_t i = 0; i < pattern.size(); ++i) {
        const char c = pattern[i];
        if (pattern.substr(i, 2) == ".*") wanted += '*', ++i;
        else if (std::isalnum(uint8_t(c)) || c == ' ' || c == '_') wanted += c;
        else return std::nullopt;
    }
    return glob(wanted + '*');
}

// The program lies on the heap, so its address holds when the cache grows and entries move; the
// address of the entry itself does not.
struct compiled {
    std::string pattern;
    std::unique_ptr<re2::RE2> program;
    std::optional<glob> texts;
    uint64_t used = 0; // by the clock below
};

constexpr size_t cached_patterns = 64;
// Not locked, so a pattern has to be looked up before the work over the texts is shared out, as
// the callers here do.
std::vector<compiled> cache;
uint64_t uses = 0;

// Null when the pattern is damaged or too large. Stays valid until another is asked for.
const compiled* find_compiled(std::string_view pattern) {
    for (compiled& entry : cache) {
        if (entry.pattern != pattern) continue;
        entry.used = ++uses;
        return &entry;
    }
    re2::RE2::Options options;
    // A damaged pattern is reported through ok() and the error of the caller, not in a log.
    options.set_log_errors(false);
    options.set_max_mem(8 << 20);
    auto program = std::make_unique<re2::RE2>(re2::StringPiece(pattern.data(), pattern.size()), options);
    // Failures are not kept, so the same damaged pattern is compiled again each time.
    if (!program->ok()) return nullptr;
    // A new entry has `used` 0 and all others at least 1, so the search below finds it first. Once
    // there are 64 entries, it finds the one that was left unused the longest.
    if (cache.size() < cached_patterns) cache.emplace_back();
    compiled& oldest = *std::min_element(cache.begin(), cache.end(), [](auto& a, auto& b) { return a.used < b.used; });
    oldest = {std::string(pattern), std::move(program), texts_of(pattern), ++uses};
    return &oldest;
}
const re2::RE2* compile(std::string_view pattern) {
    const compiled* found = find_compiled(pattern);
    return found ? found->program.get() : nullptr;
}

// The same program for the calling thread alone: threads that share one wait for each other at every search.
const re2::RE2& of_this_thread(const re2::RE2& program) {
    thread_local std::unique_ptr<re2::RE2> mine;
    // One program for each thread, made anew when the pattern changes. A reference to it holds
    // until the same thread asks for another pattern.
    if (!mine || mine->pattern() != program.pattern())
        mine = std::make_unique<re2::RE2>(program.pattern(), program.options());
    return *mine;
}

using span = re2::StringPiece;
span piece_of(std::string_view text) { return {text.data(), text.size()}; }
ref text_of(const span& s) { return tal_charv(s); }

// Behind the character that begins at `at`.
size_t next_character(std::string_view text, size_t at) {
    // Skips the bytes that continue a UTF-8 character, those of the form 10xxxxxx: from the start
    // of a two-byte letter it answers 2. At the end of the text it answers one more than the size,
    // which ends the loop in each_match.
    do ++at;
    while (at < text.size() && (uint8_t(text[at]) & 0xc0) == 0x80);
    return at;
}

// Calls f with the spans of each match, the whole one first, and stops when it answers false. Each
// search sees the text before it, so that `^` and `\b` mean what they say.
template <class F>
void each_match(const re2::RE2& program, std::string_view text, int groups, F f) {
    std::vector<span> spans(size_t(groups) + 1);
    // The end itself is still searched, since an empty match may stand there.
    for (size_t from = 0; from <= text.size();) {
        if (!program.Match(piece_of(text), from, text.size(), re2::RE2::UNANCHORED, spans.data(), groups + 1)) return;
        if (!f(spans)) return;
        const size_t end = size_t(spans[0].data() - text.data()) + spans[0].size();
        // An empty match moves on by one character, or it would be found again for ever. `x*` in
        // "ab" matches at 0, 1 and 2, and then 3 is past the end.
        from = spans[0].empty() ? next_character(text, end) : end;
    }
}

ref groups_of(const std::vector<span>& spans) {
    // The first span is the whole match and is left out, so a pattern without groups gives an
    // empty list.
    q_results groups(int64_t(spans.size()) - 1);
    for (size_t i = 1; i < spans.size() && groups.add(text_of(spans[i])); ++i) {
    }
    return groups.done_as_list();
}

ref extract(const re2::RE2& program, std::string_view text) {
    ref out = tal_charv("");
    // The comma stores the match and then answers false, so the search ends at the first one.
    // Without a match the empty text stays.
    each_match(program, text, 0, [&](auto& spans) { return out = text_of(spans[0]), false; });
    return out;
}

ref groups(const re2::RE2& program, std::string_view text) {
    ref out = tal_list_new(0);
    each_match(program, text, program.NumberOfCapturingGroups(),
               [&](auto& spans) { return out = groups_of(spans), false; });
    return out;
}

ref groups_all(const re2::RE2& program, std::string_view text) {
    q_results out(4);
    // add() answers whether it went well, so a failure ends the search as well.
    each_match(program, text, program.NumberOfCapturingGroups(),
               [&](auto& spans) { return out.add(groups_of(spans)); });
    return out.done_as_list();
}

ref extract_all(const re2::RE2& program, std::string_view text) {
    q_results out(4);
    each_match(program, text, 0, [&](auto& spans) { return out.add(text_of(spans[0])); });
    return out.done_as_list();
}

// Every search sees what is left as a text of its own. An empty match splits off one character.
ref split(const re2::RE2& program, std::string_view text) {
    q_results out(4);
    while (!text.empty()) {
        span match;
        if (!program.Match(piece_of(text), 0, text.size(), re2::RE2::UNANCHORED, &match, 1)) break;
        size_t piece = size_t(match.data() - text.data());
        // An empty match at the start would take nothing away, so the piece becomes one character.
        // When that is all that is left, it is kept for the last piece: `x*` splits "ab" into "a"
        // and "b", with nothing empty behind.
        if (piece == 0 && match.empty() && (piece = next_character(text, 0)) == text.size()) break;
        if (!out.add(tal_charv(text.substr(0, piece)))) break;
        text.remove_prefix(piece + match.size());
    }
    // The rest is a piece even when empty: "a,b," at "," ends with an empty text, and an empty
    // text gives one empty piece.
    out.add(tal_charv(text));
    return out.done_as_list();
}

// A native over texts: the pattern is compiled once, before any text is touched.
template <ref (*F)(const re2::RE2&, std::string_view)>
ref over_texts(tal_t** args, int64_t n) {
    if (n != 2) return q_err(Q_ERR_RANK);
    std::string_view pattern;
    if (!q_text_of(args[1], &pattern, Q_TEXT_SYMBOLS)) return q_err(Q_ERR_TYPE);
    const re2::RE2* program = compile(pattern);
    if (!program) return q_err(Q_ERR_REGEX);
    // The items of a string column may be handled by several threads, so each uses a program of
    // its own; other subjects use the cached one.
    const bool many = args[0]->type == TAL_STR;
    return q_str_subject_map(args[0], 0, [&](tal_t* item) {
        std::string_view text;
        return q_text_of(item, &text, Q_TEXT_SYMBOLS) ? F(many ? of_this_thread(*program) : *program, text)
                                                      : q_err(Q_ERR_TYPE);
    });
}

ref test(tal_t* subject, tal_t* pattern_text, bool whole) {
    std::string_view pattern;
    if (!q_text_of(pattern_text, &pattern, Q_TEXT_SYMBOLS)) return q_err(Q_ERR_TYPE);
    const compiled* known = find_compiled(pattern);
    if (!known) return q_err(Q_ERR_REGEX);
    // With `whole` the match must cover the text from end to end; otherwise it may lie anywhere in
    // it.
    const auto anchor = whole ? re2::RE2::ANCHOR_BOTH : re2::RE2::UNANCHORED;
    const bool many = subject && subject->type == TAL_STR;
    return q_str_test(subject, false, [=](std::string_view text) {
        // Holds for whole matches too, since their plain characters also have to stand in the text
        // in this order.
        if (known->texts && !known->texts->matches(text)) return false;
        const re2::RE2& mine = many ? of_this_thread(*known->program) : *known->program;
        // Asks for no spans: whether there is a match is enough, and RE2 need not find where it
        // lies.
        return mine.Match(piece_of(text), 0, text.size(), anchor, nullptr, 0);
    });
}

ref test_fn(tal_t** args, int64_t n) {
    if (n != 3) return q_err(Q_ERR_RANK);
    bool whole;
    if (failure problem = q_truth_err(args[2], &whole)) return problem;
    return test(args[0], args[1], whole);
}

ref replace_fn(tal_t** args, int64_t n) {
    if (n != 4) return q_err(Q_ERR_RANK);
    bool all;
    if (failure problem = q_truth_err(args[3], &all)) return problem;
    std::string_view pattern, rewrite;
    if (!q_text_of(args[1], &pattern, Q_TEXT_SYMBOLS)) return q_err(Q_ERR_TYPE);
    const re2::RE2* program = compile(pattern);
    if (!program) return q_err(Q_ERR_REGEX);
    // For a string column the rewrite is checked once and the results go straight into a new
    // column. Everything else, also a column whose rewrite is no text, takes the way below.
    if (args[0]->type == TAL_STR && q_text_of(args[2], &rewrite, Q_TEXT_SYMBOLS)) {
        std::string why;
        // Fails when the rewrite names a group that the pattern lacks, such as \2 with a single
        // group.
        if (!program->CheckRewriteString(piece_of(rewrite), &why)) return q_err(Q_ERR_REGEX);
        const texts from(args[0]);
        return build_texts(from.size(), [&](text_builder& to, int64_t i) {
            // Kept from text to text, so that its memory is used again; the replacement changes it
            // in place.
            thread_local std::string out;
            const re2::RE2& mine = of_this_thread(*program);
            out = from[i];
            if (all) re2::RE2::GlobalReplace(&out, mine, piece_of(rewrite));
            else re2::RE2::Replace(&out, mine, piece_of(rewrite));
            to.add(out);
        });
    }
    return q_str_subject_map(args[0], 0, [&](tal_t* item) {
        std::string_view text;
        if (!q_text_of(item, &text, Q_TEXT_SYMBOLS) || !q_text_of(args[2], &rewrite, Q_TEXT_SYMBOLS))
            return q_err(Q_ERR_TYPE);
        std::string out(text), why;
        if (!program->CheckRewriteString(piece_of(rewrite), &why)) return q_err(Q_ERR_REGEX);
        if (all) re2::RE2::GlobalReplace(&out, *program, piece_of(rewrite));
        else re2::RE2::Replace(&out, *program, piece_of(rewrite));
        return tal_charv(out);
    });
}

// Puts a backslash before characters that could have a meaning, so that the result matches the
// text literally.
ref escape_fn(tal_t** args, int64_t n) {
    if (n != 1) return q_err(Q_ERR_RANK);
    return q_str_subject_map(args[0], 0, [](tal_t* item) {
        std::string_view text;
        return q_text_of(item, &text, Q_TEXT_SYMBOLS) ? tal_charv(re2::RE2::QuoteMeta(piece_of(text)))
                                                      : q_err(Q_ERR_TYPE);
    });
}

// Every name must begin with ".regexp.i.", since q_regex_register cuts off that many characters.
constexpr struct {
    const char* name;
    tal_vary_fn fn;
    int arity;
} natives[] = {
    {".regexp.i.test", test_fn, 3},
    {".regexp.i.extract", over_texts<extract>, 2},
    {".regexp.i.groups", over_texts<groups>, 2},
    {".regexp.i.groups_all", over_texts<groups_all>, 2},
    {".regexp.i.extract_all", over_texts<extract_all>, 2},
    {".regexp.i.split", over_texts<split>, 2},
    {".regexp.i.replace", replace_fn, 4},
    {".regexp.i.escape", escape_fn, 1},
};

} // namespace

// Finds the pattern anywhere in the text.
ref q_rlike(tal_t* x, tal_t* y) { return test(x, y, false); }

void q_regex_register() {
    for (auto& native : natives)
        q_env_bind_native(native.name, tal_fn_vary(native.name + 10, TAL_FN_TEXTS, native.fn), native.arity);
    ref version = tal_charv("v2.0.0"); // the DuckDB whose own regular expressions are the same
    q_env_bind(tal_sym_intern(".regexp.version"), version);
}
