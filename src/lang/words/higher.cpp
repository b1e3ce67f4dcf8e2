// Words that apply functions to the items of collections: vectors, lists, and texts as their characters.
//
//   (map f x)            f of each item
//   (map f x y ...)      f of the first items, of the second items, ...; a value that is no collection stands in each
//   (map-left f x y)     f of each item of x, with y as it is
//   (map-right f x y)    f of x as it is, with each item of y
//   (pmap f x ...)       as map, on all threads: f may read globals, and changes none
//   (fold f x)           (f (f x0 x1) x2) ...; the only item as it is, and null for none
//   (fold f start x)     the same from `start` on
//   (fold-right f ...)   from the last item on: (f x0 (f x1 start)); fold-left is fold
//   (scan ...)           the values on the way of fold, without `start`; scan-left and scan-right likewise
//   (filter x flags)     the items whose flag is true
//   (filter f x)         the items for which f is true, in either order
//   (apply f args)       f of the items of a collection
//   (apply f a b ...)    f of these values
//
// What f answers becomes a vector when all of it are atoms of one type, else a list. The first error ends it.
#include <vector>

#include "interpreter/results.h"
#include "lang/atomic.h"
#include "lang/evaluate.h"
#include "lang/run_state.h"
#include "lang/values.h"
#include "ops/rows/collect.h"
#include "ops/rows/gather.h"
#include "runtime/pool.h"

namespace {

ref arity(const char* word, int64_t n) {
    return tal_error("arity", "%s: expected a function and a collection, got %lld args", word, (long long)n);
}
ref not_callable(const tal_t* f) {
    return tal_error("type", "call: expected a callable function, got %s", type_name(f));
}
ref no_collection(const char* word, const tal_t* x) {
    return tal_error("type", "%s: expected a collection, got %s", word, type_name(x));
}

// The collections that a function is mapped over.
struct mapped {
    tal_t* f;
    tal_t* const* args;
    int64_t n, length;
    uint64_t fixed = 0; // arguments that stand as they are

    val call(repeated_call& function, int64_t i) const {
        auto arg = [&](int64_t k) {
            return fixed >> k & 1 || !is_collection(args[k]) ? val::from(args[k]) : item_of(args[k], i);
        };
        if (n == 1) return function(arg(0));
        if (n == 2) {
            val x = arg(0);
            return function(std::move(x), arg(1));
        }
        val_out given[64];
        for (int64_t k = 0; k < n; ++k) given[k] = arg(k);
        return apply_value(f, given, n);
    }
    void run(results& out, int64_t from, int64_t to) const {
        repeated_call function(f);
        for (int64_t i = from; i < to; ++i) {
            if (!out.add(call(function, i))) return;
        }
    }
};

// What the words have in common: a function, and collections of one length.
ref prepare(const char* word, tal_t** args, int64_t n, uint64_t fixed, mapped* out) {
    if (n < 2) return arity(word, n);
    if (!is_function(args[0])) return not_callable(args[0]);
    *out = {args[0], args + 1, n - 1, -1, fixed};
    for (int64_t k = 0; k < out->n; ++k) {
        const tal_t* x = out->args[k];
        if (fixed >> k & 1 || !is_collection(x)) continue;
        if (out->length >= 0 && out->length != x->len)
            return tal_error("length", "%s: operand lengths must match, got %lld and %lld", word,
                             (long long)out->length, (long long)x->len);
        out->length = x->len;
    }
    return {};
}

ref map_with(const char* word, tal_t** args, int64_t n, uint64_t fixed) {
    mapped all;
    if (ref problem = prepare(word, args, n, fixed, &all)) return problem;
    if (all.length < 0) return call_fn(args[0], args + 1, n - 1); // atoms alone
    results out(all.length);
    all.run(out, 0, all.length);
    return out.done();
}

} // namespace

ref tal_map_fn(tal_t** args, int64_t n) { return map_with("map", args, n, 0); }
ref tal_map_left_fn(tal_t** args, int64_t n) {
    return n == 3 ? map_with("map-left", args, n, 2) : arity("map-left", n);
}
ref tal_map_right_fn(tal_t** args, int64_t n) {
    return n == 3 ? map_with("map-right", args, n, 1) : arity("map-right", n);
}

ref tal_pmap_fn(tal_t** args, int64_t n) {
    mapped all;
    if (ref problem = prepare("pmap", args, n, 0, &all)) return problem;
    if (all.length < 0) return call_fn(args[0], args + 1, n - 1);
    // Parts small enough that an expensive one holds nobody up, large enough that handing them out costs nothing.
    const int64_t parts = std::min<int64_t>(all.length, 16 * int64_t(tal_pool_threads()));
    std::vector<ref> made(static_cast<size_t>(parts));
    std::vector<std::vector<talric_frame>> traces(made.size());
    const bool restricted = tal_eval_get_restricted();
    std::atomic<bool> failed = false;
    const bool ran = parallel_each(parts, [&](uint32_t, int64_t part) {
        if (failed.load(std::memory_order_relaxed)) return;
        side_by_side here(restricted);
        const int64_t from = all.length * part / parts, to = all.length * (part + 1) / parts;
        results out(to - from);
        all.run(out, from, to);
        made[size_t(part)] = out.done();
        if (!made[size_t(part)].failed()) return;
        failed = true;
        traces[size_t(part)] = here.take_trace();
    });
    ref lists = tal_list_new(parts);
    for (size_t i = 0; i < made.size(); ++i) {
        if (made[i].failed()) {
            talric_trace_add(std::move(traces[i]));
            return std::move(made[i]);
        }
        if (made[i]) lists = tal_list_push(std::move(lists), std::move(made[i]));
    }
    if (lists.failed()) return lists;
    if (!ran || lists->len < parts) return tal_error("cancel", nullptr);
    if (parts == 0) return lists;
    if (parts == 1) return share(tal_items(lists)[0]);
    if (ref whole = join_alike(lists)) return whole;
    results out(all.length);
    for (tal_t* part : items<tal_t*>(lists)) {
        for (int64_t i = 0; i < part->len; ++i) out.add(item_of(part, i));
    }
    return out.done();
}

// ---- fold and scan -----------------------------------------------------------------------------------------

namespace {

// Calls each(value) with every value on the way; answers the last.
template <class F>
val accumulate(const char* word, tal_t** args, int64_t n, bool from_right, F&& each) {
    if (n != 2 && n != 3) return val(arity(word, n));
    tal_t* x = args[n - 1];
    if (!is_function(args[0])) return val(not_callable(args[0]));
    if (!is_collection(x)) return val(no_collection(word, x));
    int64_t i = 0;
    auto next = [&] { return item_of(x, from_right ? x->len - ++i : i++); };
    val value;
    if (n == 3) value = val::from(args[1]);
    else if (x->len == 0) return val(tal_null());
    else each(value = next());
    repeated_call f(args[0]);
    while (i < x->len) {
        val item = next();
        value = from_right ? f(std::move(item), std::move(value)) : f(std::move(value), std::move(item));
        if (value.failed()) return value;
        each(value);
    }
    return value;
}

ref fold(const char* word, tal_t** args, int64_t n, bool from_right) {
    return accumulate(word, args, n, from_right, [](const val&) {}).box();
}
ref scan(const char* word, tal_t** args, int64_t n, bool from_right) {
    results out(n > 0 && is_collection(args[n - 1]) ? args[n - 1]->len : 0);
    val last = accumulate(word, args, n, from_right, [&](const val& value) { out.add(value.copy()); });
    return last.failed() ? std::move(last).box() : out.done();
}

} // namespace

ref tal_fold_fn(tal_t** args, int64_t n) { return fold("fold", args, n, false); }
ref tal_fold_left_fn(tal_t** args, int64_t n) { return fold("fold-left", args, n, false); }
ref tal_fold_right_fn(tal_t** args, int64_t n) { return fold("fold-right", args, n, true); }
ref tal_scan_fn(tal_t** args, int64_t n) { return scan("scan", args, n, false); }
ref tal_scan_left_fn(tal_t** args, int64_t n) { return scan("scan-left", args, n, false); }
ref tal_scan_right_fn(tal_t** args, int64_t n) { return scan("scan-right", args, n, true); }

// ---- filter and apply --------------------------------------------------------------------------------------

ref tal_filter_fn(tal_t* x, tal_t* y) {
    tal_t* from = is_function(x) ? y : x;
    if (!is_collection(from)) return no_collection("filter", from);
    ref flags = share(y);
    if (is_function(x) || is_function(y)) {
        repeated_call f(is_function(x) ? x : y);
        flags = tal_vec_of_len(TAL_B8, from->len);
        if (flags.failed()) return flags;
        for (int64_t i = 0; i < from->len; ++i) {
            const ref kept = f(item_of(from, i)).box();
            if (kept.failed()) return kept.share();
            tal_data<uint8_t>(flags)[i] = tal_truth(kept);
        }
    }
    if (flags->type != TAL_B8)
        return tal_error("type", "filter: expected a function or a b8 vector, got %s", type_name(flags));
    if (flags->len != from->len)
        return tal_error("length", "filter: operand lengths must match, got %lld and %lld", (long long)from->len,
                         (long long)flags->len);
    const ref rows = true_positions(flags);
    return rows.failed() ? rows.share() : gather(from, tal_data<int64_t>(rows), rows->len);
}

ref tal_apply_fn(tal_t** args, int64_t n) {
    if (n < 2) return arity("apply", n);
    if (n > 2 || !is_collection(args[1])) return call_fn(args[0], args + 1, n - 1);
    const ref given = args[1]->type == TAL_LIST ? share(args[1]) : boxed_items(args[1]);
    return given.failed() ? given.share() : call_fn(args[0], tal_items(given), given->len);
}
