// What was asked of other processes from the command line: a folder for each, with an index of the last texts and the
// newest results. One lock spans reading and writing, as several programs may ask the same process.
#include <algorithm>
#include <filesystem>
#include <sys/stat.h>
#include <unistd.h>

#include "qlang/io/files/file_words.h"
#include "qlang/io/files/named_files.h"
#include "qlang/values/globals.h"
#include "runtime/file.h"

namespace {

namespace fs = std::filesystem;

constexpr std::string_view header = "ts\tok\terror\tbytes\trows\tquery\n";
constexpr int64_t most_rows = 200, most_results = 10, most_bytes = 100 << 20;

// Others have no business with our data.
bool make_private(const fs::path& folder) {
    std::error_code ignored;
    if (fs::is_directory(folder, ignored)) return true;
    return make_private(folder.parent_path()) && (mkdir(folder.c_str(), 0700) == 0 || errno == EEXIST);
}

bool add_row(const tal_file& index, std::string_view row) {
    std::string text(size_t(std::max<off_t>(lseek(index.get(), 0, SEEK_END), 0)), '\0');
    if (pread(index.get(), text.data(), text.size(), 0) != ssize_t(text.size())) return false;
    const bool is_new = text.empty();
    if (is_new) text = header;
    const int64_t rows = std::count(text.begin(), text.end(), '\n') - 1;
    if (!is_new && rows < most_rows) return tal_file_write(index, row.data(), row.size()) == TAL_OK;
    size_t rest = header.size();
    for (int64_t drop = rows + 1 - most_rows; drop > 0 && rest < text.size(); --drop) rest = text.find('\n', rest) + 1;
    text.erase(header.size(), rest - header.size()).append(row);
    return lseek(index.get(), 0, SEEK_SET) == 0 && tal_file_write(index, text.data(), text.size()) == TAL_OK &&
           ftruncate(index.get(), off_t(text.size())) == 0;
}

void forget_old_results(const std::string& folder) {
    std::vector<std::string> names;
    if (tal_dir_list(folder.c_str(), names) != TAL_OK) return;
    int64_t results = 0, bytes = 0;
    for (size_t i = names.size(); i-- > 0;) { // the newest first: their names are times
        const std::string path = folder + "/" + names[i];
        struct stat about;
        if (!names[i].ends_with(".bin") || stat(path.c_str(), &about) != 0) continue;
        bytes += about.st_size;
        if (++results > most_results || bytes > most_bytes) unlink(path.c_str());
    }
}

// keep[folder;time;row;result]: the bytes of a result go into a file called after the time, whose path is the answer.
ref keep_answer(tal_t** args, int64_t n) {
    if (n != 4) return q_err(Q_ERR_RANK);
    std::string_view folder_text, time, row;
    if (!q_text_of(args[0], &folder_text) || !q_text_of(args[1], &time) || !q_text_of(args[2], &row))
        return q_err(Q_ERR_TYPE);
    const std::string folder(folder_text);
    if (!make_private(fs::absolute(folder))) return q_err(Q_ERR_IO);
    const tal_file index = tal_file_open_locked((folder + "/index.tsv").c_str(),
                                                TAL_FILE_READ | TAL_FILE_WRITE | TAL_FILE_CREATE | TAL_FILE_PRIVATE);
    if (!index) return q_err(Q_ERR_IO);
    std::string path;
    if (args[3]->type == TAL_U8) {
        const std::string stem = folder + "/" + std::string(time);
        path = stem + ".bin";
        for (int i = 1; tal_path_is(path.c_str()) != TAL_PATH_NONE; ++i) path = stem + "_" + std::to_string(i) + ".bin";
        const tal_file result = tal_file_open(path.c_str(), TAL_FILE_WRITE | TAL_FILE_CREATE | TAL_FILE_PRIVATE);
        if (!result || tal_file_write(result, tal_data<char>(args[3]), size_t(args[3]->len)) != TAL_OK)
            return q_err(Q_ERR_IO);
        forget_old_results(folder);
    }
    if (!add_row(index, std::string(row) + "\n")) return q_err(Q_ERR_IO);
    return tal_charv(path);
}

} // namespace

void q_io_vl_register() { q_env_bind_native(".vl.i.keep", tal_fn_vary("keep", TAL_FN_RESTRICTED, keep_answer), 4); }
