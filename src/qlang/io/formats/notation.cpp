/*
 * Rewrites the date and number columns of a table as texts in the style of cells that a file
 * already has. write_alike picks a way by the type of the column and replaces the column where
 * texts come back. For dates, a time_notation first takes in the cells through add, then says
 * whether their style is clear and differs from the default, and after that writes the values with
 * put. For numbers, mark_of finds the decimal mark, which takes the place of the point in the
 * exact text. Where a value cannot be written without guessing the style, the answer is a schema
 * error.
 */
#include "qlang/io/formats/notation.h"

#include <algorithm>
#include <charconv>

#include "ops/rows/texts.h"
#include "qlang/io/formats/exact_text.h"
#include "qlang/values/enumeration.h"
#include "runtime/ascii.h"
#include "vec/dict.h"

namespace {

bool has_digit(std::string_view s) { return std::any_of(s.begin(), s.end(), is_digit); }

failure unclear(std::string_view name, const char* what) {
    return tal_error("schema", "column %s of the file %s. Give texts as they are to stand there",
                     std::string(name).c_str(), what);
}

// Cuts the digits off the front of `s` and leaves the rest there: with at most 4, `2024-01` gives
// `2024` and leaves `-01`. The result may be empty, which callers test.
std::string_view take_digits(std::string_view& s, size_t most) {
    size_t n = 0;
    while (n < std::min(most, s.size()) && is_digit(s[n])) ++n;
    const std::string_view digits = s.substr(0, n);
    s.remove_prefix(n);
    return digits;
}
int number_of(std::string_view digits) {
    // Stays 0 for empty digits, which add refuses as a day or month. The callers pass two digits
    // at most, so nothing overflows.
    int x = 0;
    std::from_chars(digits.data(), digits.data() + digits.size(), x);
    return x;
}

// A date, and the time of day behind it where there is one.
class time_notation {
public:
    // False when the cell is no date, or one in another notation than those before it.
    bool add(std::string_view cell) {
        std::string_view s = trim(cell);
        // Eight digits in a row also begin with four, so compact dates are read as year, month,
        // day: 20240115 is 2024, 01, 15.
        const bool begins_with_year = s.size() >= 5 && std::all_of(s.begin(), s.begin() + 4, is_digit);
        const bool has_separators = s.size() < 8 || !std::all_of(s.begin(), s.begin() + 8, is_digit);
        std::string_view part[3];
        char between_parts = 0;
        for (int i = 0; i < 3; ++i) {
            // The year may have four digits, the other parts two. Without four digits in front the
            // year is taken to be last, so in 24/01/15 it is 15 until is_unclear looks at it.
            part[i] = take_digits(s, (begins_with_year ? i == 0 : i == 2) ? 4 : 2);
            if (part[i].empty() || part[i].size() == 3) return false;
            if (!has_separators || i == 2) continue;
            // The first separator may be any of the four, the second has to repeat it: 15/01-2024
            // is refused.
            if (s.empty() || (i ? s[0] != between_parts : !is_one_of("-./ ", s[0]))) return false;
            between_parts = s[0];
            s.remove_prefix(1);
        }
        const size_t width = part[begins_with_year ? 0 : 2].size();
        // The first cell sets the style; later ones have to agree in separator, width of the year
        // and its place.
        if (count++ && (between_parts != separator || width != year_width || begins_with_year != year_first))
            return false;
        separator = between_parts;
        year_width = width;
        year_first = begins_with_year;
        for (int i = 0; i < 3; ++i) {
            // Notes which parts change from one cell to the next. is_unclear needs this for years
            // of two digits.
            varies[i] |= count > 1 && last[i] != part[i];
            last[i] = part[i];
        }
        // The bool serves as an index: with the year in front the other parts are 1 and 2,
        // otherwise 0 and 1.
        const std::string_view day_month[] = {part[begins_with_year], part[1 + begins_with_year]};
        for (const std::string_view one : day_month) is_padded &= one.size() == 2;
        const int first = number_of(day_month[0]), second = number_of(day_month[1]);
        if (!first || !second) return false;
        // Both readings start out possible and cells rule them out: 15/01/2024 cannot be month
        // first, while 01/02/2024 leaves both. With the year in front just month before day
        // remains. When neither is left the cells contradict each other, and add fails.
        may_be_day_first &= !year_first && first <= 31 && second <= 12;
        may_be_month_first &= first <= 12 && second <= 31;
        return (may_be_day_first || may_be_month_first) && add_clock(s);
    }

    bool is_unclear() const {
        // A year of two digits might stand in front. It is taken to be last only if the last part
        // stays the same while another changes, as in 15/01/24 and 16/01/24; a single such cell is
        // unclear.
        const bool may_end_with_day = year_width == 2 && (varies[2] || !(varies[0] || varies[1])); // 24/01/15
        return (may_be_day_first && may_be_month_first) || may_end_with_day;
    }
    bool has_clock() const { return between != 0; }
    // The style that needs no rewriting, such as 2024-01-15 10:30:00. Where fractions have to be
    // even and the file has some, the column is still rewritten, since put then gives a fraction
    // to whole seconds too.
    bool is_ours(bool even_fractions) const {
        if (!year_first || separator != '-' || !is_padded || !zone.empty()) return false;
        return !has_clock() || (between == ' ' && has_seconds && !(even_fractions && has_fraction));
    }

    void put(std::string& to, day_time at) const {
        const civil_date date = civil_from_days(at.day);
        const auto put_year = [&] {
            put_padded(to, int(year_width == 2 ? date.year % 100 : date.year), int(year_width));
        };
        const auto put_part = [&](int x) { put_padded(to, x, is_padded ? 2 : 1); };
        const auto put_separator = [&] { separator ? to.push_back(separator) : void(); };
        if (year_first) put_year(), put_separator();
        // Callers have ruled out unclear cells, so exactly one order is left. With the year in
        // front it is the month that comes first.
        put_part(may_be_month_first ? date.month : date.day);
        put_separator();
        put_part(may_be_month_first ? date.day : date.month);
        if (!year_first) put_separator(), put_year();
        if (!has_clock()) return;
        to += between;
        const int64_t seconds = at.ns / ns_per_second;
        int64_t fraction = at.ns % ns_per_second;
        put_padded(to, int(seconds / 3600), 2);
        to += ':';
        put_padded(to, int(seconds / 60 % 60), 2);
        // Seconds are written even if the file shows none, when leaving them out would lose part
        // of the value.
        if (has_seconds || at.ns % ns_per_minute) {
            to += ':';
            put_padded(to, int(seconds % 60), 2);
        }
        if (fraction || has_fraction) {
            // Trailing zeros go, but one digit stays: 500000000 ns becomes .5 and 0 becomes .0.
            // The padding keeps zeros in front, so 50000000 ns is .05.
            int digits = 9;
            while (digits > 1 && fraction % 10 == 0) fraction /= 10, --digits;
            to += '.';
            put_padded(to, int(fraction), digits);
        }
        to += zone;
    }

private:
    static void put_padded(std::string& to, int x, int width) {
        const std::string digits = std::to_string(x);
        to.append(size_t(std::max(0, width - int(digits.size()))), '0').append(digits);
    }
    bool add_clock(std::string_view s) {
        // A cell without a time of day is fine as long as none before it had one. The reverse case
        // fails on the next line, as `between` is then still 0.
        if (s.empty() || !is_one_of(" T", s[0])) return s.empty() && !has_clock();
        if (count > 1 && between != s[0]) return false;
        between = s[0];
        s.remove_prefix(1);
        // Hours, then minutes and seconds as long as colons follow, two digits for each.
        for (int i = 0; i < 3; ++i) {
            if (take_digits(s, 2).size() != 2) return false;
            if (i == 2) has_seconds = true;
            if (i == 2 || s.empty() || s[0] != ':') break;
            s.remove_prefix(1);
        }
        if (s.starts_with('.')) {
            s.remove_prefix(1);
            has_fraction = true;
            if (take_digits(s, 9).empty()) return false;
        }
        const bool is_offset = s.size() > 2 && is_one_of("+-", s[0]) && has_digit(s);
        // An offset is replaced by that of UTC in the same form: +02:00 becomes +00:00, +0200
        // becomes +0000 and +02 becomes +00.
        const std::string_view utc = s.find(':') != s.npos ? "+00:00" : s.size() == 5 ? "+0000" : "+00";
        const std::string_view now = is_offset ? utc : s;
        if (!is_offset && !s.empty() && s != "Z") return false;
        // Either every dated cell names a zone or none does. Once a Z was seen it is kept, even if
        // offsets follow.
        if (count > 1 && now.empty() != zone.empty()) return false;
        if (zone != "Z") zone = now;
        return true;
    }

    int64_t count = 0;
    char separator = 0, between = 0;
    size_t year_width = 0;
    std::string last[3];
    bool varies[3] = {};
    bool year_first = false, may_be_day_first = true, may_be_month_first = true, is_padded = true;
    bool has_seconds = false, has_fraction = false;
    std::string zone;
};

template <class T>
failure times_alike(const tal_t* column, const cell_texts& cells, std::string_view name, bool even_fractions,
                    ref* out) {
    time_notation notation;
    bool any = false;
    for (const std::string& cell : cells) {
        // Empty cells and words such as `none` say nothing about the notation.
        if (!has_digit(cell)) continue;
        if (!notation.add(cell)) return unclear(name, "writes dates in a way that is not known here, or in several");
        any = true;
    }
    // With `out` left empty the caller keeps the column as it is.
    if (!any || notation.is_ours(even_fractions)) return {};
    const auto* items = tal_data<typename T::item>(column);
    text_builder all;
    std::string text;
    for (int64_t i = 0; i < column->len; ++i) {
        text.clear();
        if (!T::is_null(items[i])) {
            // Asked per value, so a column with nothing but nulls passes even where the order of
            // day and month is open.
            if (notation.is_unclear()) return unclear(name, "does not show whether days or months come first");
            if (items[i] == T::infinity() || items[i] == -T::infinity())
                return unclear(name, "knows no infinite dates");
            day_time at{};
            if constexpr (T::code == TAL_DATE) at.day = items[i];
            else if constexpr (T::code == TAL_DATETIME) at = datetime_split(items[i]);
            else at = timestamp_split(items[i]);
            // Writing just the date would lose the time without a word.
            if (at.ns && !notation.has_clock()) return unclear(name, "has dates without a time of day");
            notation.put(text, at);
        }
        all.add(text);
    }
    *out = all.column();
    return out->failed() ? failure(out->share()) : failure();
}

// The values are the characters themselves, so a mark can be cast from a cell and back into a
// text.
enum class decimal_mark : char { unknown = 0, point = '.', comma = ',' };

// What stands before the decimals, by cells such as 1.234,50; `is_number` says whether there were any.
failure mark_of(const cell_texts& cells, std::string_view name, decimal_mark* mark, bool* is_number) {
    for (const std::string& cell : cells) {
        if (!has_digit(cell)) continue;
        // One cell with both a digit and a letter makes this a column of texts. That is no error:
        // numbers_alike then leaves the column alone.
        if (std::any_of(cell.begin(), cell.end(), is_letter)) return *is_number = false, failure(); // texts of any kind
        *is_number = true;
        if (cell.find_first_not_of("0123456789+-.,' ") != cell.npos)
            return unclear(name, "writes numbers in a way that is not known here");
        const size_t last = cell.find_last_of(".,");
        if (last == cell.npos) continue;
        const char other = cell[last] == '.' ? ',' : '.';
        const bool repeats = cell.find(cell[last]) != last, has_other = cell.find(other) != cell.npos;
        // 1,234 could be either, so it decides nothing. In 1234,567 four digits stand in front,
        // too many for a group of thousands, so the comma marks decimals.
        if (!repeats && !has_other && cell.size() - last == 4 && last < 4) continue; // 1,234: thousands or decimals
        // The last mark stands before the decimals unless it repeats: 1.234,50 gives the comma,
        // and so does 1.234.567, where the points part thousands.
        const auto now = decimal_mark(repeats ? other : cell[last]);
        if (*mark != decimal_mark::unknown && *mark != now) return unclear(name, "writes decimals in several ways");
        *mark = now;
    }
    return {};
}

template <class T>
failure numbers_alike(const tal_t* column, const cell_texts& cells, std::string_view name, ref* out) {
    decimal_mark mark = decimal_mark::unknown;
    bool is_number = false;
    if (failure problem = mark_of(cells, name, &mark, &is_number); problem || !is_number) return problem;
    const auto* items = tal_data<typename T::item>(column);
    text_builder all;
    char text[longest_item_text];
    for (int64_t i = 0; i < column->len; ++i) {
        char* end = T::is_null(items[i]) ? text : write_exact<T>(text, items[i]);
        char* point = std::find(text, end, '.');
        if (point != end) {
            // An unknown mark matters just for values with decimals; whole numbers are written all
            // the same. Separators of thousands are not added.
            if (mark == decimal_mark::unknown) return unclear(name, "does not show what stands before decimals");
            *point = char(mark);
        }
        all.add({text, size_t(end - text)});
    }
    *out = all.column();
    return out->failed() ? failure(out->share()) : failure();
}

} // namespace

failure write_alike(ref* table, std::string_view letters, const std::function<cell_texts(int64_t column)>& cells,
                    bool even_fractions) {
    for (int64_t k = 0; k < int64_t(letters.size()); ++k) {
        const tal_t* column = tal_table_get_col_idx(*table, k);
        // Types outside this range and enumerations are not rewritten.
        if (column->type < 0 || column->type > TAL_STR || q_enum_is(column)) continue;
        const std::string_view name = tal_sym_text(tal_table_col_name(*table, k));
        ref texts;
        failure problem = with_type(column->type, [&]<class T>(type_tag<T>) -> failure {
            if constexpr (T::cls == type_class::instant && T::code != TAL_MONTH)
                return times_alike<T>(column, cells(k), name, even_fractions, &texts);
            else if constexpr (T::cls == type_class::real || T::cls == type_class::integer)
                return letters[size_t(k)] == '*' ? numbers_alike<T>(column, cells(k), name, &texts) : failure();
            else return {};
        });
        if (problem) return problem;
        // Happens column by column, so after an error the columns before it may already be texts.
        if (texts) tal_table_set_col_idx(*table, k, texts);
    }
    return {};
}
