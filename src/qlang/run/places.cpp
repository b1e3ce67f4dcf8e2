/*
 * Finds where in a text a failed node or phrase begins, by parsing and lowering the text again
 * with places noted and walking old and new side by side until the wanted pointer turns up. The
 * lambda and the statement entry each build a `reading` and hand it to `place_in`. Answers for
 * lambdas asked without phrases stay in a small table until it is forgotten. The last two
 * functions cut and mark the text for display.
 */
#include "qlang/run/places.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "qlang/values/items.h"
#include "runtime/ascii.h"

namespace {

constexpr size_t nowhere = std::string_view::npos;

// A text that is read again, with the places of what it says.
class reading {
public:
    // `starts` is looked up by address, so its entries mean something only while `tree` and
    // `lowered` keep what was read alive.
    q_text_places places;
    ref tree;

    explicit reading(std::string_view text) {
        const q_for_now no_script(q_parse_origin, {});
        // Both guards have names and so last to the end of the constructor, over the lowering as
        // well as the parse.
        const q_for_now noted(q_places_wanted, &places);
        tree = q_catch_full([&] { return q_parse(text); });
        if (!tree) tree = tal_null();
        // After a failed parse `lowered` stays empty, and `code()` then answers null.
        if (!tree.failed()) lowered = q_carrier(tree) == Q_LAMBDA ? q_lower_lambda(tree) : q_lower_tree(tree);
    }
    const q_code* code() const { return !lowered || lowered.failed() ? nullptr : q_code_of(lowered); }

    // Both walk what ran and what was read again side by side.
    bool find(const q_node* ran, const q_node* read, const q_node* wanted, size_t* place) const {
        bool here = ran == wanted;
        for (int i = 0; !here && ran->kids && i < std::min(ran->count, read->count); ++i)
            here = find(ran->kids[i], read->kids[i], wanted, place);
        // True means that `wanted` was met, even if no place is known. Each caller on the way back
        // out tries `settle` too, so a node without a place gets that of its nearest parent with
        // one.
        return here && (settle(read, place), true);
    }
    bool find(tal_t* ran, tal_t* read, const tal_t* wanted, size_t* place) const {
        bool here = ran == wanted;
        if (!here && ran && read && ran->type == read->type && (ran->type == TAL_LIST || ran->type == TAL_DICT)) {
            const int64_t n = ran->type == TAL_DICT ? 2 : std::min(ran->len, read->len);
            for (int64_t i = 0; !here && i < n; ++i) here = find(tal_items(ran)[i], tal_items(read)[i], wanted, place);
        }
        return here && (settle(read, place), true);
    }

private:
    ref lowered;

    // The place of the innermost one that has any.
    void settle(const void* read, size_t* place) const {
        // A place once set stays: if the parent gives 17, a grandparent at 5 no longer changes it.
        if (auto at = places.starts.find(read); *place == nowhere && at != places.starts.end()) *place = at->second;
    }
};

size_t place_in(const reading& again, const q_code* ran, tal_t* old_tree, tal_t* new_tree, const q_node* failed,
                std::span<const ref> phrases) {
    size_t place = nowhere;
    // Phrases go before the node; one that is found but has no place leaves the search going.
    for (const ref& phrase : phrases)
        if (again.find(old_tree, new_tree, phrase, &place) && place != nowhere) return place;
    const q_code* read = again.code();
    for (int i = 0; failed && ran && read && i < std::min(ran->count, read->count); ++i)
        if (again.find(ran->statements[i], read->statements[i], failed, &place)) break;
    return place;
}

} // namespace

// What was found last, for who asks again and again: a handler that is given the calls of every error.
static struct {
    // Holding the lambda keeps its address from passing to another value, so comparing pointers is
    // enough.
    ref lambda;
    const q_node* failed = nullptr;
    size_t place = nowhere;
} found[4];
static size_t oldest = 0;

void q_places_forget() {
    for (auto& known : found) known = {};
}

size_t q_place_in_lambda(tal_t* lambda, const q_node* failed, std::span<const ref> phrases) {
    std::string_view source;
    tal_t* lowered = q_lambda_lowered(lambda);
    if (!lowered || !q_text_of(q_slot(lambda, Q_LAM_SOURCE), &source) || source.find('\n') == source.npos)
        return nowhere;
    // Only questions without phrases are looked up or kept, since phrases can change the answer. A
    // kept `nowhere` counts as an answer too and spares another parse.
    for (const auto& known : found)
        if (phrases.empty() && known.lambda.get() == lambda && known.failed == failed) return known.place;
    const q_rights own(q_fn_is_restricted(lambda));
    const reading again(source);
    if (q_carrier(again.tree) != Q_LAMBDA) return nowhere;
    const size_t place = place_in(again, q_code_of(lowered), q_slot(lambda, Q_LAM_BODY), q_slot(again.tree, Q_LAM_BODY),
                                  failed, phrases);
    // The slots are taken in turn: with four of them, the fifth answer replaces the first.
    if (phrases.empty()) found[oldest++ % std::size(found)] = {share(lambda), failed, place};
    return place;
}

size_t q_place_in_statement(std::string_view text, tal_t* tree, tal_t* lowered, const q_node* failed,
                            std::span<const ref> phrases) {
    if (text.find('\n') == text.npos) return nowhere;
    const reading again(text);
    // Where the reading itself stopped is the answer, before any walk.
    if (again.places.stopped != nowhere) return again.places.stopped;
    return place_in(again, lowered ? q_code_of(lowered) : nullptr, tree, again.tree, failed, phrases);
}

// Cuts at a character's start: "aé" is three bytes, and with `most` 2 the cut steps back to 1 and
// gives "a..". The two dots come on top of `most`.
std::string q_text_beginning(std::string_view text, size_t most) {
    if (text.size() <= most) return std::string(text);
    while (most > 0 && (text[most] & 0xc0) == 0x80) --most; // whole characters
    return std::string(text.substr(0, most)) + "..";
}

std::string q_text_with_mark(std::string_view text, size_t place, int64_t* row) {
    constexpr size_t all_shown = 2000, line_shown = 160;
    constexpr int64_t few_lines = 12, around = 3;
    *row = place == nowhere ? 0 : std::count(text.begin(), text.begin() + int64_t(std::min(place, text.size())), '\n');
    const int64_t last = std::count(text.begin(), text.end(), '\n');
    // Row 0 means the first line or no known place; neither gets a mark, so a short text is shown
    // as it is.
    if (last == 0 || (*row == 0 && text.size() <= all_shown && last < few_lines))
        return q_text_beginning(text, all_shown);
    const bool whole = last < few_lines;
    std::string out;
    for (int64_t k = 0; k <= last; ++k) {
        const size_t end = std::min(text.find('\n'), text.size());
        std::string_view line = text.substr(0, end);
        text.remove_prefix(std::min(end + 1, text.size()));
        const bool shown = whole || k == 0 || std::abs(k - *row) <= around;
        if (!shown) {
            if (k == 1 || k == *row + around + 1) out += "\n  ..";
            continue;
        }
        if (k) out += '\n';
        if (k && k == *row) {
            out += ">>"; // in the place of two blanks
            for (int blanks = 0; blanks < 2 && line.starts_with(' '); ++blanks) line.remove_prefix(1);
        }
        // `text` is by now only what remains. With 1500 bytes left and 700 written, the sum passes
        // 2000 and the line is cut to 160.
        out += q_text_beginning(line, text.size() + out.size() > all_shown ? line_shown : all_shown);
    }
    return out;
}
