/*
 * Offers the CSV reader to q: reading with options, looking at a text without a sink, and listing
 * the options. One table holds the name, the help and the setter of each option, and serves both
 * the parsing and the listing. The setters fill an all_options, from which read_options settles
 * the characters that depend on each other before a csv_reader gets the result.
 */
#include "qlang/io/formats/csv.h"

#include "qlang/io/formats/csv_reader.h"
#include "qlang/values/globals.h"

namespace {

// A character that means something, or none where the text is empty.
failure character(tal_t* value, std::optional<char>* out) {
    // An atom and a vector of characters are both taken. Empty text leaves *out as it was, so a
    // caller that wants "none" has to reset it first.
    if (value->type != -TAL_CHARV && value->type != TAL_CHARV) return q_err(Q_ERR_TYPE);
    std::string_view text;
    q_text_of(value, &text);
    if (text.size() > 1 || text == "\n" || text == "\r") return q_err(Q_ERR_DOMAIN);
    if (!text.empty()) *out = text[0];
    return {};
}

// The three characters wait here until all options are read, because the escape falls back on the
// quote and the quote may be given later. `quote_given` tells an empty quote, which turns quoting
// off, from none given.
struct all_options {
    csv_options read;
    std::optional<char> quote, escape, comment;
    bool quote_given = false;
};

const q_loader_option<all_options> option_table[] = {
    {"delim", "between fields; , ; | or a tab is found out",
     [](all_options& o, tal_t* x) -> failure {
         if (x->type != -TAL_CHARV) return q_err(Q_ERR_TYPE);
         if (is_line_end(char(x->u8))) return q_err(Q_ERR_DOMAIN);
         // `known` goes with the delimiter: it says that this one was chosen and need not be found
         // from the text.
         o.read.dialect.delimiter = char(x->u8);
         o.read.dialect.known = true;
         return {};
     }},
    {"quote", "what fields may stand in; \"\" for nothing",
     [](all_options& o, tal_t* x) {
         o.quote_given = true;
         o.quote.reset();
         return character(x, &o.quote);
     }},
    {"escape", "before a quote within a field: the quote itself",
     [](all_options& o, tal_t* x) { return character(x, &o.escape); }},
    {"comment", "from here on a line is a comment", [](all_options& o, tal_t* x) { return character(x, &o.comment); }},
    {"header", "1b: the first line has names, 0b: it is a row",
     [](all_options& o, tal_t* x) {
         bool given = false;
         failure problem = q_option_flag(x, &given);
         o.read.header = given;
         return problem;
     }},
    {"dateformat", "such as %d/%m/%Y; %b for Jan to Dec",
     [](all_options& o, tal_t* x) { return q_option_format(x, false, &o.read.formats.date); }},
    {"timestampformat", "such as %Y-%m-%dT%H:%M:%S%z; %f for fractions",
     [](all_options& o, tal_t* x) { return q_option_format(x, true, &o.read.formats.timestamp); }},
    {"sample_size", "how many rows decide on the types: 20480",
     [](all_options& o, tal_t* x) { return q_option_number(x, 1, &o.read.sample_size); }},
    {"buffer_size", "bytes of text for each batch: 1048576",
     [](all_options& o, tal_t* x) { return q_option_number(x, 1, &o.read.buffer_size); }},
    {"skip", "how many lines at the start to leave out",
     [](all_options& o, tal_t* x) { return q_option_number(x, 0, &o.read.skip); }},
    {"ignore_errors", "1b: rows that do not fit are left out",
     [](all_options& o, tal_t* x) { return q_option_flag(x, &o.read.ignore_errors); }},
    {"null_padding", "1b: fields that a row lacks are null",
     [](all_options& o, tal_t* x) { return q_option_flag(x, &o.read.null_padding); }},
    {"strict_mode", "0b: a quote in the wrong place is text",
     [](all_options& o, tal_t* x) {
         // The option is the opposite of the field it sets, so it is read into a variable of its
         // own and turned round.
         bool strict = true;
         failure problem = q_option_flag(x, &strict);
         o.read.dialect.lenient = !strict;
         return problem;
     }},
    {"store_rejects", "1b: the same, and reject_errors tells of them",
     [](all_options& o, tal_t* x) { return q_option_flag(x, &o.read.store_rejects); }},
    {"rejects_table", "the name of another table that tells of them",
     [](all_options& o, tal_t* x) {
         // Naming the table is enough to have rejects stored; store_rejects need not be given as
         // well.
         o.read.store_rejects = true;
         return q_option_name(x, &o.read.rejects_table);
     }},
    {"xcol", "new names of columns, as xcol takes them",
     [](all_options& o, tal_t* x) { return q_option_xcol(x, &o.read.xcol); }},
};

// Later steps rest on earlier ones, so the order matters. With quote "'" and no escape, both
// become "'", and a quote within a field is written twice. With quote "" quoting is off, and
// `quote` still gets '"', which the check below then ignores. *out is written only when all is
// well.
failure read_options(tal_t* given, csv_options* out) {
    all_options o;
    if (failure problem = q_loader_options(option_table, o, given)) return problem;
    csv_dialect& d = o.read.dialect;
    if (o.quote_given) d.quoting = o.quote.has_value();
    d.quote = o.quote.value_or('"');
    d.escape = o.escape.value_or(d.quote);
    d.comment = o.comment.value_or(0);
    // A delimiter that is not known yet cannot be compared here. A comment of 0 means there is
    // none. So ";" as both delimiter and quote is refused, but not when quoting is off.
    const bool clash = (d.known && d.quoting && d.delimiter == d.quote) ||
                       (d.comment && ((d.known && d.comment == d.delimiter) || (d.quoting && d.comment == d.quote)));
    if (clash) return q_err(Q_ERR_DOMAIN);
    *out = std::move(o.read);
    return {};
}

ref csv_read_fn(tal_t** args, int64_t n) {
    q_loader_sink sink;
    tal_t* types;
    // The arguments are checked before args[3] is touched, as n may be anything.
    if (failure problem = q_loader_arguments(args, n, &sink, &types)) return problem;
    csv_options options;
    if (failure problem = read_options(args[3], &options)) return problem;
    options.types = types;
    return csv_reader(std::move(options), std::move(sink)).read(args[0]);
}

ref csv_info_fn(tal_t** args, int64_t n) {
    if (n != 2) return q_err(Q_ERR_RANK);
    csv_options options;
    if (failure problem = read_options(args[1], &options)) return problem;
    // The same reader and the same options as for reading, so what it tells comes from the same
    // settings; only this flag differs, and the sink is empty.
    options.info = true;
    return csv_reader(std::move(options), {}).read(args[0]);
}

// The answer comes from the table itself, so an option added there is told of without a change
// here.
ref csv_options_fn(tal_t**, int64_t) { return q_loader_options_told(option_table); }

} // namespace

// The functions are made with a variable count, and the last number here is the count they are
// bound with. It has to agree with what they use: csv_read_fn goes up to args[3], and csv_info_fn
// refuses anything but two.
void q_csv_register() {
    q_env_bind_native(".csv.i.read", tal_fn_vary("csv_read", 0, csv_read_fn), 4);
    q_env_bind_native(".csv.i.info", tal_fn_vary("csv_info", 0, csv_info_fn), 2);
    q_env_bind_native(".csv.i.options", tal_fn_vary("csv_options", 0, csv_options_fn), 1);
}

ref q_csv_read_table(tal_t* source, char delimiter) {
    csv_options options;
    // With 0 neither field is touched. No option goes through read_options here, so all else keeps
    // its default.
    if (delimiter) {
        options.dialect.delimiter = delimiter;
        options.dialect.known = true;
    }
    return csv_reader(std::move(options), {}).read(source);
}
