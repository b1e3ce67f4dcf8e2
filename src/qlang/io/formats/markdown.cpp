// md4c reads Markdown and tells what it meets; here that becomes a row for each block.
#include "qlang/io/formats/markdown.h"

#include <algorithm>
#include <md4c-html.h>
#include <md4c.h>
#include <string>
#include <vector>

#include "qlang/io/files/text_buffer.h"
#include "qlang/values/globals.h"
#include "qlang/values/items.h"
#include "qlang/values/tables.h"
#include "qlang/values/text_lists.h"
#include "runtime/ascii.h"
#include "runtime/file.h"
#include "runtime/utf8.h"
#include "vec/sym.h"

// Exported by the library, in none of its headers.
extern "C" {
// The layout has to match the library's own, as entity_lookup hands out pointers to its entries. A
// second code point of 0 means that there is just one.
struct entity {
    const char* name;
    unsigned code_points[2];
};
const entity* entity_lookup(const char* name, size_t size);
}

namespace {

// Shared by parse and html, so that the table and the XHTML of one text agree on what is a table,
// a task or struck out.
constexpr unsigned dialect = MD_FLAG_TABLES | MD_FLAG_STRIKETHROUGH | MD_FLAG_TASKLISTS;
constexpr int64_t none = type_row<TAL_I64>::null();

// 0, the surrogates d800 to dfff and numbers beyond 10ffff cannot stand in UTF-8 text, so U+FFFD
// is written for them.
void put_code_point(std::string& out, unsigned c) {
    const bool is_character = c != 0 && c <= 0x10ffff && (c < 0xd800 || c > 0xdfff);
    out += tal_utf8_text(is_character ? c : 0xfffd);
}

// `&amp;`, `&#65;` or `&#x41;`; a name that nobody knows stays as it is.
void put_entity(std::string& out, std::string_view text) {
    // The text still has its `&` and `;`. In `&#x41;` the digits begin at index 3 and are read in
    // base 16 up to the semicolon, which gives 65, an A; in `&#65;` they begin at 2, in base 10.
    if (text.size() > 3 && text[1] == '#') {
        const bool hexadecimal = text[2] == 'x' || text[2] == 'X';
        return put_code_point(
            out, unsigned(std::stoul(std::string(text.substr(hexadecimal ? 3 : 2)), nullptr, hexadecimal ? 16 : 10)));
    }
    const entity* known = entity_lookup(text.data(), text.size());
    if (!known) {
        out += text;
        return;
    }
    put_code_point(out, known->code_points[0]);
    if (known->code_points[1]) put_code_point(out, known->code_points[1]);
}

// Serves the text of blocks as well as attributes. A null character goes through put_code_point to
// come out as U+FFFD; a line break that is no hard one joins the lines with a space.
void put_text(std::string& out, MD_TEXTTYPE type, std::string_view text) {
    switch (type) {
    case MD_TEXT_NULLCHAR: return put_code_point(out, 0);
    case MD_TEXT_BR: out += '\n'; return;
    case MD_TEXT_SOFTBR: out += ' '; return;
    case MD_TEXT_ENTITY: return put_entity(out, text);
    default: out += text;
    }
}

std::string attribute(const MD_ATTRIBUTE& a) {
    std::string out;
    // The library gives one offset more than there are pieces, and the last equals the size. That
    // ends the loop, and makes the read at i + 1 valid for the last piece.
    for (int i = 0; a.text && a.substr_offsets[i] < a.size; ++i) {
        const MD_OFFSET from = a.substr_offsets[i];
        put_text(out, a.substr_types[i], {a.text + from, a.substr_offsets[i + 1] - from});
    }
    return out;
}

// Rows that are shorter than their table's header are filled up. Beyond this many cells, and one for each byte, the text
// has not meant them.
constexpr size_t most_filled_up = 1 << 19;

// Builds the rows from the library's callbacks: enter pushes a block, add collects its text, leave
// stores that text as the value. `open` holds the indices of the blocks around the current place,
// so parents and depths come from it without a tree.
class document {
public:
    explicit document(std::string_view source) : most_cells(source.size() + most_filled_up) {}
    bool has_too_many_cells() const { return cell_count > most_cells; }

    void enter(MD_BLOCKTYPE type, const void* detail) {
        // An implied paragraph has no leave of its own. Closed here, it does not become the parent
        // of a list nested in the same item.
        end_paragraph();
        switch (type) {
        case MD_BLOCK_THEAD:
        case MD_BLOCK_TBODY: return;
        case MD_BLOCK_TR: row = tal_list_new(4); return;
        case MD_BLOCK_TH:
        case MD_BLOCK_TD: in_cell = true; return;
        default: break;
        }
        // Indexed by the library's block type, so the order has to follow its enum. The parts of a
        // table, which come later there, have returned above.
        constexpr const char* kinds[] = {"doc", "quote", "ul", "ol", "li", "hr", "h", "code", "html", "p", "table"};
        block& b = push(kinds[type]);
        if (type == MD_BLOCK_LI) {
            const auto* item = static_cast<const MD_BLOCK_LI_DETAIL*>(detail);
            if (item->is_task) b.info = item->task_mark;
        } else if (type == MD_BLOCK_H) {
            b.level = static_cast<const MD_BLOCK_H_DETAIL*>(detail)->level;
            // push has filled in the heading before this one; a heading counts as its own instead.
            // Blocks after it get this row as their head until the next heading, whatever its
            // level.
            b.head = heading = int64_t(blocks.size()) - 1;
        } else if (type == MD_BLOCK_CODE) {
            b.info = attribute(static_cast<const MD_BLOCK_CODE_DETAIL*>(detail)->info);
        } else if (type == MD_BLOCK_TABLE) {
            cells = tal_list_new(4);
        }
        in_html = type == MD_BLOCK_HTML;
        // These kinds own text directly. Lists, quotes and items do not, so text that arrives
        // right below them makes add open a paragraph.
        if (type == MD_BLOCK_H || type == MD_BLOCK_CODE || in_html || type == MD_BLOCK_P) leaf = open.back();
    }

    void leave(MD_BLOCKTYPE type) {
        switch (type) {
        case MD_BLOCK_THEAD:
        case MD_BLOCK_TBODY: return;
        case MD_BLOCK_TR: cells = tal_list_push(std::move(cells), std::move(row)); return;
        case MD_BLOCK_TH:
        case MD_BLOCK_TD:
            row = tal_list_push(std::move(row), tal_charv(text));
            text.clear();
            in_cell = false;
            // Counts filled-up cells too, since the library reports them like written ones. The
            // callback in parse compares the count with the limit after a block is left.
            ++cell_count;
            return;
        default: break;
        }
        // Has to come before the pop below: with an implied paragraph still on top of `open`, that
        // pop would take the paragraph and leave the item open.
        end_paragraph();
        if (type == MD_BLOCK_TABLE) blocks[size_t(open.back())].value = std::move(cells);
        pop();
        in_html = false;
    }

    void add(MD_TEXTTYPE type, std::string_view more) {
        if (type == MD_TEXT_HTML && !in_html) return; // markup within a line
        // For `- a` in a tight list the library reports the text right below the item. A paragraph
        // is put in between, so the rows are doc, ul, li, p as they would be in a loose list.
        if (leaf < 0 && !in_cell) {                   // of an item in a list without paragraphs
            push("p");
            leaf = open.back();
            implicit = true;
        }
        put_text(text, type, more);
    }

    ref table() const {
        const int64_t n = int64_t(blocks.size());
        ref columns[] = {tal_vec_of_len(TAL_SYM, n),
                         tal_vec_of_len(TAL_I64, n),
                         tal_vec_of_len(TAL_I64, n),
                         tal_vec_of_len(TAL_I64, n),
                         tal_vec_of_len(TAL_I64, n),
                         tal_list_new(n),
                         tal_list_new(n)};
        for (const ref& column : columns) {
            if (column.failed()) return column.share();
        }
        for (int64_t i = 0; i < n; ++i) {
            const block& b = blocks[size_t(i)];
            // In the order of the first five columns, whose names are given at the end.
            const int64_t longs[] = {tal_sym_intern(b.kind), b.depth, b.parent, b.head, b.level};
            for (int k = 0; k < 5; ++k) tal_data<int64_t>(columns[k])[i] = longs[k];
            columns[5] = tal_list_push(std::move(columns[5]), tal_charv(b.info));
            columns[6] = tal_list_push(std::move(columns[6]), b.value ? b.value.share() : tal_charv(""));
        }
        // The numbers were written straight into the vectors, among them nulls such as the parent
        // of the first block or the level of a paragraph.
        for (const ref& column : columns) tal_vec_mark_nulls(column);
        return q_table_of({"kind", "depth", "parent", "head", "level", "info", "val"}, columns);
    }

private:
    // `parent` and `head` are indices into `blocks`, and so row numbers of the finished table.
    struct block {
        const char* kind;
        int64_t depth, parent, head, level = none;
        std::string info;
        ref value; // none: an empty text
    };

    // The depth is the count of blocks open before this one: for `- a` doc has 0, ul 1, li 2 and p
    // 3. The reference that is returned lasts until the next push, which may move the blocks.
    block& push(const char* kind) {
        blocks.push_back({kind, int64_t(open.size()), open.empty() ? none : open.back(), heading});
        open.push_back(int64_t(blocks.size()) - 1);
        return blocks.back();
    }
    void pop() {
        // Containers are popped without touching `text`. The leaf takes what was collected, and
        // the buffer is emptied for the next one.
        if (open.back() == leaf) {
            blocks[size_t(leaf)].value = tal_charv(text);
            text.clear();
            leaf = -1;
        }
        open.pop_back();
    }
    void end_paragraph() {
        // The flag is cleared along with the test, so a second call does not pop a block that is
        // really open.
        if (std::exchange(implicit, false)) pop();
    }

    std::vector<block> blocks;
    std::vector<int64_t> open; // those around what comes next
    // `heading` is the row of the latest heading, `leaf` the row that receives text, -1 while none
    // does.
    int64_t heading = none, leaf = -1;
    bool implicit = false, in_cell = false, in_html = false;
    // Used by leaves and table cells in turn; both empty it when they end.
    std::string text;
    ref cells, row;
    size_t cell_count = 0, most_cells;
};

// What is thrown must not pass through the library.
template <class F>
int guarded(F&& f) {
    try {
        f();
        return 0;
    } catch (const std::bad_alloc&) {
        // Anything but 0 makes the library stop, and parse then reports the lack of memory.
        return 1;
    }
}

// ---- the row below a table's header ----

int64_t cells_of(std::string_view line) {
    // Quote marks and the outer bars go first, then the bars between cells are counted: `| a | b
    // |` has one left and so 2 cells. An escaped bar is text and does not count.
    line = trim_start(trim_end(line, " \r"), " >");
    if (line.starts_with('|')) line.remove_prefix(1);
    if (line.ends_with('|') && !line.ends_with("\\|")) line.remove_suffix(1);
    int64_t n = 1;
    for (size_t i = 0; i < line.size(); ++i) n += line[i] == '|' && (i == 0 || line[i - 1] != '\\');
    return n;
}

// The line above must have a bar and the same number of cells, or a line of dashes in ordinary
// text would be changed. The length of the dashes is not looked at.
bool is_short_delimiter_row(std::string_view line, std::string_view above) {
    const std::string_view row = trim_start(line, " >");
    return row.find('|') != row.npos && row.find('-') != row.npos && row.find_first_not_of("|-: \r") == row.npos &&
           above.find('|') != above.npos && cells_of(row) == cells_of(above);
}

// One dash for each column is enough there, but the library wants three. Answers the text unchanged where none is short.
std::string_view with_long_dashes(std::string_view text, std::string& changed) {
    std::string_view above, fence;
    size_t copied = 0;
    for (size_t at = 0; at < text.size();) {
        const size_t end = std::min(text.find('\n', at), text.size());
        const std::string_view line = text.substr(at, end - at);
        const std::string_view inner = trim_start(line, " >");
        // Within fenced code a line that looks like a delimiter row is code and must stay. The
        // fence ends at a line that begins with the same three characters.
        if (inner.starts_with("```") || inner.starts_with("~~~")) {
            if (fence.empty()) fence = inner.substr(0, 3);
            else if (inner.starts_with(fence)) fence = {};
        } else if (fence.empty() && is_short_delimiter_row(line, above)) {
            changed += text.substr(copied, at - copied);
            for (size_t i = 0; i < line.size(); ++i) {
                // The first dash of a run becomes three: `|-|:-:|` turns into `|---|:---:|`.
                // Longer runs grow by two, which means the same to the library.
                const bool alone = line[i] == '-' && (i == 0 || line[i - 1] != '-');
                changed.append(alone ? 3 : 1, line[i]);
            }
            copied = end;
        }
        above = line;
        at = end + 1;
    }
    // A delimiter row needs a line above it, so it cannot end at 0, and 0 means that nothing was
    // rewritten. Otherwise the answer points into `changed`, which has to outlive it.
    if (!copied) return text;
    return changed += text.substr(copied);
}

failure source_of(tal_t* x, std::string_view* text, std::string& changed) {
    if (!q_text_of(x, text)) return q_err(Q_ERR_TYPE);
    *text = tal_text_after_mark(*text);
    *text = with_long_dashes(*text, changed);
    // The library counts in 32 bits, and the casts to MD_SIZE would cut off a longer length.
    // Tested after the dashes were lengthened, as that makes the text grow.
    if (text->size() > UINT32_MAX) return q_err(Q_ERR_LIMIT);
    return {};
}

ref parse(tal_t* x) {
    std::string_view text;
    std::string changed;
    if (failure problem = source_of(x, &text, changed)) return problem;
    MD_PARSER parser = {};
    parser.flags = dialect;
    parser.enter_block = [](MD_BLOCKTYPE type, void* detail, void* to) {
        return guarded([&] { static_cast<document*>(to)->enter(type, detail); });
    };
    parser.leave_block = [](MD_BLOCKTYPE type, void*, void* to) {
        document& d = *static_cast<document*>(to);
        // A sum other than 0 stops the library, for lack of memory or for too many cells.
        return guarded([&] { d.leave(type); }) + d.has_too_many_cells();
    };
    // Spans leave no trace: of emphasis or a link just the text within reaches the table.
    parser.enter_span = parser.leave_span = [](MD_SPANTYPE, void*, void*) { return 0; };
    parser.text = [](MD_TEXTTYPE type, const char* more, MD_SIZE n, void* to) {
        return guarded([&] { static_cast<document*>(to)->add(type, {more, n}); });
    };
    document blocks(text);
    if (!md_parse(text.data(), MD_SIZE(text.size()), &parser, &blocks)) return blocks.table();
    // Both reasons to stop look the same from outside, so the count of cells is asked again to
    // tell them apart.
    return q_err(blocks.has_too_many_cells() ? Q_ERR_LIMIT : Q_ERR_WSFULL);
}

ref html(tal_t* x) {
    std::string_view text;
    std::string changed;
    if (failure problem = source_of(x, &text, changed)) return problem;
    struct output {
        text_buffer text;
        bool full = false;
    } out;
    const auto put = [](const char* more, MD_SIZE n, void* to) {
        output& o = *static_cast<output*>(to);
        // This callback cannot stop the library, so a failure is remembered and looked at once
        // md_html has returned.
        o.full |= guarded([&] { o.text.put(std::string_view(more, n)); }) != 0;
    };
    const int failed = md_html(text.data(), MD_SIZE(text.size()), put, &out, dialect, MD_HTML_FLAG_XHTML);
    return failed || out.full ? q_err(Q_ERR_WSFULL) : out.text.take();
}

} // namespace

void q_md_register() {
    q_env_bind_native(".md.i.parse", tal_fn_unary("md_parse", 0, parse), 1);
    q_env_bind_native(".md.i.html", tal_fn_unary("md_html", 0, html), 1);
}
