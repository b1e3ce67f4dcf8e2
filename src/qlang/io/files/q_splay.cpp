// Tables as directories, and the lists of symbols that their columns stand on. All files are written before the first
// takes its place, and `.d`, which makes a directory a table, comes last. New symbols go behind the list of the domain,
// so that positions in older columns stay right.
#include <algorithm>
#include <map>
#include <sys/stat.h>
#include <unistd.h>

#include "lang/function.h"
#include "qlang/io/files/q_wirefile.h"
#include "qlang/ops/q_append.h"
#include "qlang/ops/q_join.h"
#include "qlang/run/q_env.h"
#include "qlang/run/q_eval.h"
#include "qlang/text/q_lex.h"
#include "qlang/values/q_attr.h"
#include "qlang/values/q_enum.h"
#include "qlang/values/q_list.h"
#include "qlang/values/q_table.h"

namespace {

ref corrupt() { return q_err(Q_ERR_CORRUPT); }

// Of the domain used last: most work goes to one database.
q_symbol_places last_domain;

// Without a slash `rfind` gives npos, and npos + 1 is 0, so the whole path comes back.
std::string_view last_part(std::string_view path) { return path.substr(path.rfind('/') + 1); }

bool is_file(const std::string& path) { return tal_path_is(path.c_str()) == TAL_PATH_FILE; }

// A column's name is joined to the directory to make the path of its file. A separator, `.` or
// `..` in it would lead to something other than a file in that directory, so it is checked when
// writing and also when names come from `.d`.
bool may_name_column(std::string_view name) {
    return !name.empty() && name.find_first_of("/\\") == name.npos && name != "." && name != "..";
}

// A list of symbols becomes the variable that enumerations look into. A name that holds anything else keeps it, and
// so does a list that already goes on where this one ends.
failure bind_domain(int64_t name, tal_t* list) {
    if (!q_env_ident_ok(tal_sym_text(name)) || q_registry_is_reserved(name)) return {};
    tal_t* held = q_env_peek(name);
    if (held && held->type != TAL_SYM) return {};
    // The variable may be longer than the list, as long as it starts with the same symbols:
    // positions that are valid in the file then mean the same in memory.
    bool same = held && held->len >= list->len;
    for (int64_t i = 0; same && i < list->len; ++i) same = tal_sym_at(held, i) == tal_sym_at(list, i);
    if (same) return {};
    const int status = q_env_set(name, list);
    if (status) return q_env_err(status);
    return {};
}

// The file of a domain stands beside the directory or in one above. When there is none yet: beside.
std::string domain_path(std::string directory, int64_t name) {
    const std::string last(tal_sym_text(name)), beside = q_splay_domain_path(directory);
    directory = q_load_absolute(directory);
    // Looks in at most four directories, beginning with the one that holds the table. For
    // `/db/p/t/` and the domain `sym` these are `/db/p/sym`, `/db/sym` and `/sym`; at the root the
    // path stays `/`, so the last round looks at the same place again.
    for (int up = 0; up < 4; ++up) {
        while (directory.size() > 1 && directory.ends_with('/')) directory.pop_back();
        const size_t slash = directory.rfind('/');
        if (slash == directory.npos) break;
        directory.resize(slash + 1);
        if (is_file(directory + last)) return directory + last;
    }
    // `beside` ends in the three letters `sym`, which give way to the name of the domain. It is
    // built from the directory as it was passed in, before that was made absolute.
    return beside.substr(0, beside.size() - 3) + last;
}

failure find_domain(const std::string& directory, int64_t name) {
    const std::string path = domain_path(directory, name);
    if (!is_file(path)) return {};
    const auto now = q_symbol_places::stamp_of(tal_file_open(path.c_str(), TAL_FILE_READ));
    // Same file, size and time as the list learned last, and the variable still begins with that
    // list: then there is nothing to read and nothing to bind. Both are needed, since the variable
    // can be set anew while the file stays as it was.
    if (now == last_domain.file && last_domain.begins(q_env_peek(name))) return {};
    const ref list = q_wirefile_read_column(path);
    // A file that yields no list of symbols is no failure here. The column keeps its positions,
    // and the variable is left alone.
    if (list->type != TAL_SYM) return {};
    last_domain.learn(now, list);
    return bind_domain(name, list);
}

ref column_names(const std::string& directory) {
    if (!is_file(directory + ".d")) return q_err(Q_ERR_TYPE);
    ref names = q_wirefile_read_column(directory + ".d");
    if (names.failed()) return names;
    if (names->type != TAL_SYM) return corrupt();
    for (int64_t i = 0; i < names->len; ++i) {
        if (!may_name_column(tal_sym_text(tal_sym_at(names, i)))) return corrupt();
    }
    return names;
}

// A column as a file; `kept` holds what the image looks into.
struct column_image {
    // `main` is the file of the column itself, `items` the one beside it whose name ends in `#`.
    // Both only point at their items, which `nested` and `kept` own, so this struct has to live
    // until `q_wirefile_put` is done with them.
    q_file_image main, items;
    q_nested_items nested;
    ref kept;
    bool has_items = false;

    failure make(ref column, q_domain_file* domain) {
        if (column->type == TAL_ENUM) {
            const q_enum_kind kind = q_enum_domain_kind(q_enum_domain(column));
            // Positions in anything but a list of symbols would mean nothing beside this table, so
            // such a column becomes its plain values. This comes before the next step, because
            // those values may be symbols, which then have to be enumerated themselves.
            if (kind != Q_ENUM_SYMBOLS && kind != Q_ENUM_UNBOUND) column = q_enum_decay(column);
            if (column.failed()) return column;
        }
        if (column->type == TAL_SYM) column = domain->enumerate(column);
        if (column.failed()) return column;
        kept = std::move(column);
        if (kept->type == TAL_LIST || kept->type == TAL_STR) {
            if (failure problem = nested.gather(kept)) return problem;
            has_items = true;
            main.head = q_vector_head(uint8_t(77 + nested.type), false, kept->len);
            // Where the count stands in the head; `q_wirefile_put` blanks it there when it
            // compresses the file.
            main.count_at = 8;
            main.items = {reinterpret_cast<const uint8_t*>(nested.ends.data()), nested.ends.size() * 8};
            items.items = q_bytes(nested.data);
            return {};
        }
        if (kept->type <= 0 || kept->type > TAL_ENUM) return q_err(Q_ERR_TYPE);
        return q_wirefile_image(kept, &main);
    }
};

// Tells whether the table needs a domain at all. Opening one takes a lock and creates the file
// when it is not there, which a table of numbers should not cause.
bool holds_symbols(tal_t* table) {
    for (tal_t* column : q_table_columns(table)) {
        if (column->type == TAL_SYM) return true;
        if (column->type == TAL_ENUM && q_enum_domain_kind(q_enum_domain(column)) > Q_ENUM_SYMBOLS) return true;
    }
    return false;
}

} // namespace

std::string q_splay_domain_path(std::string_view directory) {
    while (directory.ends_with('/')) directory.remove_suffix(1);
    // Keeps the part up to the last slash that is left: `/db/t/` gives `/db/sym`, and `t/`, which
    // has no other slash, gives `sym`.
    return std::string(directory.substr(0, directory.rfind('/') + 1)) + "sym";
}

ref q_splay_read(const std::string& directory) {
    if (tal_eval_get_restricted()) return q_err(Q_ERR_ACCESS);
    const ref names = column_names(directory);
    if (names.failed()) return names.share();
    ref table = tal_table_new(names->len);
    std::vector<int64_t> domains;
    int64_t rows = -1;
    for (int64_t i = 0; i < names->len && !table.failed(); ++i) {
        const int64_t name = tal_sym_at(names, i);
        const std::string path = directory + std::string(tal_sym_text(name));
        if (!is_file(path)) return corrupt();
        const ref column = q_wirefile_read_column(path);
        if (column.failed()) return column.share();
        // Each column has to be a list as long as the first; -1 stands for no column read yet. A
        // length that differs, for example 10 rows in one file and 9 in the next, means that the
        // files do not belong together.
        if (!q_is_list(column) || (rows >= 0 && column->len != rows)) return corrupt();
        rows = column->len;
        // Columns often share a domain, so its list is looked for once for the whole table and not
        // again for each column.
        if (column->type == TAL_ENUM && std::ranges::find(domains, q_enum_domain(column)) == domains.end()) {
            domains.push_back(q_enum_domain(column));
            if (failure problem = find_domain(directory, domains.back())) return problem;
        }
        table = tal_table_add_col(std::move(table), name, column);
    }
    if (!table.failed()) q_type_coord_mark(table, Q_STORED_SPLAYED, tal_sym_intern(":" + directory));
    return table;
}

ref q_splay_flip(tal_t* names, tal_t* symbol) {
    const std::string directory = q_io_file_path(symbol);
    if (names->type != TAL_SYM || !directory.ends_with('/')) return q_err(Q_ERR_TYPE);
    if (tal_eval_get_restricted()) return q_err(Q_ERR_ACCESS);
    const ref whole = is_file(directory + ".d") ? q_splay_read(directory) : tal_table_new(0);
    if (whole.failed()) return whole.share();
    bool there = true;
    // One name that the table on disk lacks makes `there` false for all. With `a` stored and `a`,
    // `b` asked for, both come out as empty lists, and the result is marked as flipped instead of
    // splayed.
    for (int64_t i = 0; i < names->len; ++i) there = there && tal_table_get_col(whole, tal_sym_at(names, i));
    ref out = tal_table_new(names->len);
    for (int64_t i = 0; i < names->len && !out.failed(); ++i) {
        const int64_t name = tal_sym_at(names, i);
        const ref column = there ? share(tal_table_get_col(whole, name)) : tal_list_new(0);
        out = tal_table_add_col(std::move(out), name, column);
    }
    if (!out.failed()) q_type_coord_mark(out, there ? Q_STORED_SPLAYED : Q_STORED_FLIPPED, symbol->i64);
    return out;
}

failure q_splay_write(const std::string& directory, std::string domain_path, tal_t* table, const q_io_zip_how& how) {
    if (!directory.ends_with('/') || !q_type_is_table(table) || tal_table_ncols(table) == 0) return q_err(Q_ERR_TYPE);
    failure problem = q_io_write_refused(directory);
    if (problem) return problem;
    q_domain_file domain;
    // When no domain is opened, `domain` holds no file, and its `commit` and destructor return at
    // once.
    if (holds_symbols(table)) {
        if (domain_path.empty()) domain_path = q_splay_domain_path(directory);
        problem = domain.open(domain_path);
        if (problem) return problem;
    }
    // Nothing changes its place before everything is written; `.d`, which makes the directory a table, comes last.
    q_io_batch batch;
    ref names = tal_vec_new(TAL_SYM, tal_table_ncols(table));
    for (int64_t i = 0; i < tal_table_ncols(table); ++i) {
        const int64_t name = tal_table_col_name(table, i);
        if (!may_name_column(tal_sym_text(name))) return q_err(Q_ERR_TYPE);
        const std::string path = directory + std::string(tal_sym_text(name));
        column_image image;
        problem = image.make(share(tal_table_get_col_idx(table, i)), &domain);
        if (!problem) problem = q_wirefile_put(batch, path, image.main, how);
        // The second file of a nested column. When it has no bytes it is written without
        // compression, whatever `how` says.
        if (!problem && image.has_items)
            problem = q_wirefile_put(batch, path + "#", image.items, image.items.items.empty() ? q_io_zip_how() : how);
        if (!problem && !how.algorithm) problem = q_wirefile_put_attr(batch, path, image.kept, image.main);
        if (problem) return problem;
        names = tal_vec_push<int64_t>(std::move(names), name);
    }
    if (names.failed()) return names;
    q_file_image dot_d;
    problem = q_wirefile_image(names, &dot_d);
    if (!problem) problem = q_wirefile_put(batch, directory + ".d", dot_d, {});
    // The symbols must be in their file before a column with positions into them takes its place.
    // If the batch fails after this, the list merely ends in symbols that no column uses yet, and
    // older positions keep their meaning.
    if (!problem) problem = domain.commit();
    if (problem) return problem;
    return batch.commit();
}

namespace {

// New rows in the columns' own types: symbols as positions in the list that the column stands on.
failure columns_to_add(const std::string& directory, tal_t* table, tal_t* rows, std::vector<ref>* out) {
    const ref more = q_table_rows_normalize(table, rows, false);
    if (more.failed()) return more.share();
    std::map<int64_t, q_domain_file> domains;
    for (int64_t i = 0; i < tal_table_ncols(table); ++i) {
        tal_t* old = tal_table_get_col_idx(table, i);
        // Rows may come enumerated over some other list, where their positions mean something
        // else. They are turned into plain symbols first and then enumerated over the list of the
        // stored column.
        ref column = q_enum_plain(tal_table_get_col_idx(more, i));
        if (column.failed()) return column;
        if (old->type == TAL_ENUM) {
            if (column->type != TAL_SYM) return q_err(Q_ERR_TYPE);
            const int64_t name = q_enum_domain(old);
            // Columns with the same domain share one open file and one index, so a symbol that is
            // new in two of them is added once and gets the same position in both.
            const auto [domain, fresh] = domains.try_emplace(name);
            if (fresh) {
                if (failure problem = domain->second.open(domain_path(directory, name))) return problem;
            }
            column = domain->second.enumerate(column);
            if (column.failed()) return column;
        } else if (column->type != old->type && !(q_type_is_general(column) && q_type_is_general(old))) {
            return q_err(Q_ERR_TYPE);
        }
        out->push_back(std::move(column));
    }
    // Runs after all columns have passed their checks, so that a wrong type in the last one leaves
    // the lists of symbols as they were. It also runs before the caller adds a row, so the
    // positions are valid by then.
    for (auto& [name, domain] : domains) {
        if (failure problem = domain.commit()) return problem;
    }
    return {};
}

} // namespace

failure q_splay_append(const std::string& directory, tal_t* rows) {
    if (!is_file(directory + ".d")) return q_splay_write(directory, "", rows, q_wirefile_default_zip());
    const ref names = column_names(directory);
    if (names.failed()) return names.share();
    const auto path = [&](int64_t i) { return directory + std::string(tal_sym_text(tal_sym_at(names, i))); };
    ref table = tal_table_new(names->len);
    for (int64_t i = 0; i < names->len; ++i) {
        // Empty columns are enough to learn the names and types that the new rows must fit; the
        // stored rows are not read for this.
        const ref column = q_wirefile_empty_column(path(i));
        if (column.failed()) return column.share();
        table = tal_table_add_col(std::move(table), tal_sym_at(names, i), column);
    }
    if (table.failed()) return table;
    std::vector<ref> columns;
    failure problem = columns_to_add(directory, table, rows, &columns);
    if (problem) return problem;
    {
        // Undoes what it has added unless `keep` is called. If the third column fails, the first
        // two are cut back and no column is longer than another. The block ends before the files
        // are read for the rewrite below, so a growth given up halfway is undone by then.
        q_file_growth growth;
        bool added = true;
        for (size_t i = 0; added && i < columns.size(); ++i) {
            problem = growth.add(path(int64_t(i)), columns[i], &added);
            if (problem) return problem;
        }
        if (added) {
            growth.keep();
            // These notes hold a count, a size and a hash of the column as it was before the new
            // rows, so they no longer fit.
            for (size_t i = 0; i < columns.size(); ++i) unlink((path(int64_t(i)) + ".vlattr").c_str());
            return {};
        }
    }
    // Compressed columns, and those with an attribute, are written anew, and then all are.
    ref more = tal_table_new(int64_t(columns.size()));
    for (size_t i = 0; i < columns.size(); ++i)
        more = tal_table_add_col(std::move(more), tal_table_col_name(table, int64_t(i)), columns[i]);
    const ref old = q_splay_read(directory),
              both = old.failed() || more.failed() ? old.share() : q_join_wrap(old, more);
    if (both.failed()) return both.share();
    q_io_zip_how how;
    // The setting of the first column is used for all columns that are written anew.
    problem = q_io_zip_setting(path(0), &how);
    if (problem) return problem;
    return q_splay_write(directory, "", both, how);
}

// ---- the list of symbols -----------------------------------------------------------------------

q_symbol_places::stamp q_symbol_places::stamp_of(const tal_file& file) {
    struct stat now;
    if (!file || fstat(file.get(), &now) != 0) return {};
    // Seconds and nanoseconds in one number: 2 s and 5 ns give 2000000005. Device, inode and size
    // come with it, so that a file put in the place of another is told apart even when the times
    // agree.
    const int64_t ns = now.st_mtim.tv_sec * 1'000'000'000 + now.st_mtim.tv_nsec;
    return {int64_t(now.st_dev), int64_t(now.st_ino), now.st_size, ns};
}

void q_symbol_places::learn(const stamp& of, tal_t* list) {
    file = of;
    count = list->len;
    places.assign(tal_sym_count(), 0);
    // `places` is indexed by the symbol's id and holds its position plus 1, so that 0 can mean
    // absent. Going from the back lets the first place win: for a, b, a the values written are 3,
    // 2 and 1, which leaves a at 1 and b at 2.
    for (int64_t i = count; i > 0; --i) places[size_t(tal_sym_at(list, i - 1))] = uint32_t(i); // the first place counts
}

bool q_symbol_places::begins(const tal_t* list) const {
    if (!list || list->type != TAL_SYM || list->len < count) return false;
    for (int64_t i = 0; i < count; ++i) {
        const size_t id = size_t(tal_sym_at(list, i));
        // A symbol interned after `learn` may have an id beyond the index. A list with a repeated
        // symbol fails as well, since its second place differs from the one kept; it is then
        // simply read again.
        if (id >= places.size() || places[id] != uint32_t(i + 1)) return false;
    }
    return true;
}

failure q_domain_file::open(const std::string& at) {
    if (failure problem = q_io_write_refused(at)) return problem;
    if (!q_io_mkdir_parents(at)) return q_err(Q_ERR_IO);
    path = at;
    name = tal_sym_intern(last_part(path));
    struct stat mine, now;
    do { // whoever had the lock may have put another file in the place of this one
        // An empty file is created when there is none, so that there is something to lock. The
        // destructor removes it if it is still empty.
        file = tal_file_open(path.c_str(), TAL_FILE_READ | TAL_FILE_WRITE | TAL_FILE_CREATE);
        if (tal_file_lock_ex(file) || fstat(file.get(), &mine) != 0) return q_err(Q_ERR_IO);
    } while (stat(path.c_str(), &now) != 0 || now.st_ino != mine.st_ino || now.st_dev != mine.st_dev);
    const auto stamp = q_symbol_places::stamp_of(file);
    if (stamp == last_domain.file) {
        // Takes the index out of `last_domain` while this object may add to it. The destructor
        // hands it back once nothing is pending.
        known = std::exchange(last_domain, {});
        return {};
    }
    // Set before the list is read: the destructor deletes a file whose size is 0, so without this
    // a filled file that cannot be read would be removed on the way out.
    known.file.size = stamp.size;
    const ref list = stamp.size ? q_wirefile_read_column(path) : tal_column_new(TAL_SYM, 0);
    if (list.failed()) return list.share();
    if (list->type != TAL_SYM) return q_err(Q_ERR_TYPE);
    known.learn(stamp, list);
    return {};
}

ref q_domain_file::enumerate(tal_t* symbols) {
    ref positions = tal_vec_of_len(TAL_I64, symbols->len);
    if (positions.failed()) return positions;
    // Symbols interned since the list was learned get a 0 here, which means not in the list. After
    // this the index does not grow in the loop, so `place` stays a valid reference.
    known.places.resize(std::max<size_t>(known.places.size(), tal_sym_count()));
    for (int64_t i = 0; i < symbols->len; ++i) {
        const int64_t id = tal_sym_at(symbols, i);
        uint32_t& place = known.places[size_t(id)];
        if (!place) {
            added.push_back(id);
            // With 3 symbols in the file, the first new one gets place 4, which is position 3.
            // When it comes again it finds that place and is not added twice. The file itself
            // stays as it is until `commit`.
            place = uint32_t(known.count + int64_t(added.size()));
        }
        tal_data<int64_t>(positions)[i] = int64_t(place) - 1;
    }
    return q_enum_stamp(std::move(positions), name);
}

failure q_domain_file::commit() {
    // A new file is written even when no symbol was added, so that it becomes a valid empty list.
    if (!file || (known.file.size && added.empty())) return {};
    constexpr int attribute_at = 3; // cleared: with more behind it, a sorted list need not be sorted
    const int64_t size = known.file.size;
    // Only a new file needs the 8 bytes of the head. The count in them stays 0, because a reader
    // takes symbols up to the end of the file.
    std::string texts(size ? 0 : 8, '\0');
    if (!size) texts.replace(0, 3, "\xff\x01\x0b");
    for (int64_t id : added) {
        if (!q_put_symbol(tal_sym_text(id), &texts)) return q_err(Q_ERR_DOMAIN);
    }
    q_io_zip_how how;
    failure problem;
    if (size) problem = q_io_zip_setting(path, &how);
    if (problem) return problem;
    // Nothing can be written behind compressed items. The whole file is read, the new texts are
    // put after the old bytes, and the result replaces it.
    if (how.algorithm) {
        const ref old = q_io_read_slice(path);
        if (old.failed()) return old.share();
        tal_data<uint8_t>(old)[attribute_at] = 0;
        q_file_image whole;
        whole.head = q_chars({tal_data<uint8_t>(old), size_t(old->len)});
        whole.items = q_bytes(texts);
        q_io_batch batch;
        problem = q_wirefile_put(batch, path, whole, how);
        if (!problem) problem = batch.commit();
        if (problem) return problem;
    } else if ((size && pwrite(file.get(), "", 1, attribute_at) != 1) || lseek(file.get(), size, SEEK_SET) != size ||
               tal_file_write(file, texts.data(), texts.size()) || tal_file_sync(file)) {
        // Whatever step failed, the file is cut back to its old length, so no half of a symbol is
        // left at the end.
        return ftruncate(file.get(), size) == 0 ? q_err(Q_ERR_IO) : corrupt();
    }
    known.count += int64_t(added.size());
    added.clear();
    known.file = q_symbol_places::stamp_of(file);
    return {};
}

// The index is kept for the next user only when nothing is pending. Places given to symbols that
// did not reach the file would otherwise be handed out as if they were stored.
q_domain_file::~q_domain_file() {
    if (!file) return;
    if (known.file.size == 0) unlink(path.c_str()); // made for a list that was never written
    else if (added.empty() && known.count) last_domain = std::move(known);
}

failure q_domain_file::bind() {
    if (known.begins(q_env_peek(name))) return {};
    const ref list = q_wirefile_read_column(path);
    if (list.failed()) return list.share();
    return bind_domain(name, list);
}

// .Q.en: the table with its symbols enumerated over the list in `directory/sym`.
ref q_dotq_en_fn(tal_t* x, tal_t* table) {
    if (tal_eval_get_restricted()) return q_err(Q_ERR_ACCESS);
    if (!q_io_is_fsym(x) || !q_type_is_table(table)) return q_err(Q_ERR_TYPE);
    return q_catch_full([&]() -> ref {
        std::string path = q_io_file_path(x);
        if (!path.empty() && !path.ends_with('/')) path += '/';
        q_domain_file domain;
        failure problem = domain.open(path + "sym");
        if (problem) return problem;
        ref out = q_table_map_cols(
            table, [&](tal_t* column) { return column->type == TAL_SYM ? domain.enumerate(column) : share(column); });
        if (out.failed()) return out;
        // `bind` reads the list from the file, so the new symbols have to be written first.
        problem = domain.commit();
        if (!problem) problem = domain.bind();
        if (problem) return problem;
        return out;
    });
}
