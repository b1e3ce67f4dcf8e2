// Handles applied to values: `-1"text"` writes a line, `0"text"` runs it.
#include "qlang/ops/verbs.h"
#include "qlang/q_console.h"
#include "qlang/q_ctx.h"

namespace {

// Texts are written one after the other; what is no text is refused when its turn comes.
ref write_texts(tal_t* x, bool newline, bool (*write)(std::string_view, bool)) {
    std::string_view text;
    if (!x) return q_err(Q_ERR_TYPE);
    if (q_text_of(x, &text)) return write(text, newline) ? share(x) : q_err(Q_ERR_IO);
    if (x->type != TAL_LIST && x->type != TAL_STR) return q_err(Q_ERR_TYPE);
    for (int64_t i = 0; i < x->len; ++i) {
        const ref item = collection_elem(x, i);
        if (item.failed()) return item.share();
        if (!q_text_of(item, &text)) return q_err(Q_ERR_TYPE);
        if (!write(text, newline)) return q_err(Q_ERR_IO);
    }
    return share(x);
}

} // namespace

ref q_handles_apply(tal_t* handle, tal_t* x) {
    const int64_t h = handle->type == -TAL_I32 ? int32_t(handle->i64) : handle->i64;
    if (h == 1 || h == -1) return write_texts(x, h < 0, q_console_write);
    if (h == 2 || h == -2) {
        if (x && x->type == TAL_U8)
            return q_console_write_err({tal_data<char>(x), size_t(x->len)}, h < 0) ? share(x) : q_err(Q_ERR_IO);
        return write_texts(x, h < 0, q_console_write_err);
    }
    if (tal_eval_get_restricted()) return q_err(Q_ERR_ACCESS);
    if (h == 0) return x ? q_ctx_remote_value(x) : q_err(Q_ERR_TYPE);
    return q_err(Q_ERR_NYI);
}
