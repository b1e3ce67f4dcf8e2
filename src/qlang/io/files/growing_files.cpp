#include "qlang/io/files/growing_files.h"

#include <algorithm>
#include <cerrno>
#include <condition_variable>
#include <map>
#include <mutex>
#include <sys/stat.h>
#include <unistd.h>

#include "qlang/io/files/column_map.h"
#include "runtime/os.h"

namespace {

constexpr int64_t quiet_ns = 60'000'000'000;

// None where too many are open, or there is no memory: what was added counts all the same.
std::vector<tal_file> copies_of(std::span<const q_growing::file> files) {
    try {
        std::vector<tal_file> out;
        for (const q_growing::file& f : files) {
            out.push_back(tal_file_open_again(*f.open, TAL_FILE_READ));
            if (!out.back()) return {};
        }
        return out;
    } catch (const std::bad_alloc&) {
        return {};
    }
}

// The system takes what it failed to write for written. Only new bytes reach the disk.
bool write_again(const tal_file& file, int64_t from, int64_t to) {
    const tal_file again = tal_file_open_again(file, TAL_FILE_READ | TAL_FILE_WRITE);
    std::vector<uint8_t> bytes(1 << 20);
    while (again && from < to) {
        const int64_t n = q_io_read_at(again.get(), bytes.data(), std::min(to - from, int64_t(bytes.size())), from);
        if (n <= 0 || tal_file_write_at(again, bytes.data(), size_t(n), from)) return false;
        from += n;
    }
    return bool(again);
}

} // namespace

// Files with their note, from the first time that something is added until it goes.
struct q_growing::kept {
    using note_t = q_growth_note;
    std::string path; // of the note, from the root
    bool alone;       // the only file, which may get another name
    std::vector<note_t::member> members;
    std::optional<note_t> note;  // none in a folder where we may make no files, nor for files that have moved
    q_growth_record now, synced; // the writer's own

    uint64_t own_state = 0;
    std::atomic<uint64_t> last_turn = 0;
    std::atomic<bool> has_changed = false;
    std::atomic<bool> lost = false; // a full disk has no room for the note
    std::mutex lock;
    std::vector<tal_file> changed; // under the lock
    int64_t quiet_since = tal_monotonic_ns();

    std::atomic_ref<uint64_t> state() { return note ? note->state() : std::atomic_ref(own_state); }

    bool is_of(std::span<const file> files, const std::vector<note_t::member>& known) const {
        return std::ranges::equal(files, known, [&](const file& f, const note_t::member& m) {
            return f.who.is(m) && (alone || f.who.name == m.name);
        });
    }
    bool stands_at(std::span<const file> files) {
        if (state() & note_t::ENDED || lost) return false;
        if (!note) return true;
        return note->is_of_this_start() && (note->turn(note_t::NOW) == now.turn || note->read(note_t::NOW, &now)) &&
               std::ranges::equal(files, now.files,
                                  [](const file& f, const q_growing_file& is) { return f.is.size == is.size; });
    }

    // False when the note has ended meanwhile.
    bool add(std::span<const file> files) {
        if (note) {
            const q_mapped_writing writing;
            if (note->turn(note_t::SYNCED) != synced.turn && note->read(note_t::SYNCED, &synced)) {
                for (size_t i = 0; i < files.size(); ++i) { // checksums begin where the disk has everything
                    const q_growing_file& s = synced.files[i];
                    q_growing_file& f = now.files[i];
                    if (s.synced != f.synced || s.size > f.size) continue;
                    f.sum = q_checksum_behind(s.sum, f.sum, f.size - s.size);
                    f.synced = s.size;
                }
            }
            for (size_t i = 0; i < files.size(); ++i) {
                q_growing_file& f = now.files[i];
                const byte_span more = files[i].more;
                f.sum = files[i].sum ? q_checksum_joined(f.sum, *files[i].sum, int64_t(more.size()))
                                     : q_checksum(f.sum, more.data(), more.size());
                f.size += int64_t(more.size());
                f.attribute = files[i].attribute;
                f.to_come = uint64_t(files[i].to_come);
            }
            ++now.turn;
            note->write(note_t::NOW, now);
            last_turn.store(now.turn, std::memory_order_relaxed);
            if (writing.lost) lost = true;
        }
        if (!has_changed) {
            const std::lock_guard guard(lock);
            changed = copies_of(files);
            has_changed = note || !changed.empty();
        }
        return !(state() & note_t::ENDED || lost);
    }

    // What was added between two records.
    bool sync(const q_growth_record& from, const q_growth_record& to, const std::vector<tal_file>& files) {
        bool good = true;
        if (state() & note_t::FAILED) {
            for (size_t i = 0; i < files.size(); ++i)
                good &= write_again(files[i], from.files[i].size, to.files[i].size);
        }
        return good && !tal_files_sync(files);
    }

    // They have been moved or deleted, and are on the disk when everything is. Who adds to them begins with another note.
    bool end_without_files(const tal_file& place, bool stands) {
        if (place ? syncfs(place.get()) != 0 : errno != ENOENT) return false;
        state() |= note_t::ENDED;
        if (stands) note->end(path);
        return true;
    }

    // False when there is nothing left to do.
    bool keep(bool ending) {
        const q_mapped_writing writing;
        const bool goes_on = keep_note(ending);
        if (!writing.lost) return goes_on;
        lost = true;
        unlink(path.c_str()); // it would tell of less than is on the disk
        return false;
    }

    bool keep_note(bool ending) {
        std::vector<tal_file> files;
        {
            const std::lock_guard guard(lock);
            files.swap(changed);
            has_changed = false;
        }
        const auto failed = [&](bool is) {
            if (!is) state() &= ~note_t::FAILED;
            else if (!(state() & note_t::FAILED)) state() |= note_t::FAILED | note_t::UNTOLD;
        };
        const int64_t time = tal_monotonic_ns();
        if (!note) {
            if (!files.empty()) quiet_since = time, failed(tal_files_sync(files) != TAL_OK);
            if (time - quiet_since < quiet_ns) return true;
            state() |= note_t::ENDED;
            if (!has_changed) return false;
            state() &= ~note_t::ENDED;
            return true;
        }
        const tal_file place = tal_file_open(path.c_str(), TAL_FILE_READ | TAL_FILE_REGULAR);
        // One at a time syncs. Who had the lock before may have made another note there, which is not ours to end.
        const bool stands =
            place && note->is_at(place) && !tal_file_lock_ex(place) && tal_file_stands_at(place, path.c_str());
        q_growth_record from, to;
        const bool whole =
            !(state() & note_t::ENDED) && note->read(note_t::SYNCED, &from) && note->read(note_t::NOW, &to);
        // A backup that is copied over the files begins by cutting them short, and writes their list again.
        const auto end_for_others = [&] {
            if (stands) note->end(path);
            state() |= note_t::ENDED;
            return false;
        };
        if (!whole || note->has_other_list(q_folder_of(path))) {
            if (!files.empty()) tal_files_sync(files);
            return end_for_others();
        }
        if (from.turn != to.turn || state() & note_t::FAILED) {
            quiet_since = time;
            // Another process has added to them, or too many were open.
            if (files.empty()) files = note->open_files(q_folder_of(path), TAL_FILE_READ);
            if (files.empty()) return !end_without_files(place, stands);
            bool good = sync(from, to, files);
            if (good) {
                for (size_t i = 0; i < files.size(); ++i) {
                    if (!to.files[i].see_last(files[i])) return end_for_others();
                }
                note->write(note_t::SYNCED, to);
                good = !stands || !tal_file_sync(place);
            }
            failed(!good);
            if (!good) return !ending;
        }
        if (stands && !(ending ? to.turn == last_turn : time - quiet_since > quiet_ns)) return !ending;
        state() |= note_t::ENDED;
        if (note->turn(note_t::NOW) != to.turn) { // somebody was just about to add something
            state() &= ~note_t::ENDED;
            return !ending;
        }
        if (stands) note->end(path);
        return false;
    }
};

namespace {

struct keeper {
    std::mutex lock;
    std::condition_variable news;
    using key = q_growth_note::member; // a table by the name of its note, else the file
    std::map<key, std::shared_ptr<q_growing::kept>> known;
    std::vector<std::shared_ptr<q_growing::kept>> all;
    tal_thread* thread = nullptr;
    bool ending = false;

    void run() {
        std::unique_lock guard(lock);
        while (!ending) {
            if (all.empty()) news.wait(guard, [&] { return ending || !all.empty(); });
            news.wait_for(guard, q_between_syncs, [&] { return ending; });
            keep_all(guard, false);
        }
    }
    void keep_all(std::unique_lock<std::mutex>& guard, bool last) {
        const auto now = all;
        guard.unlock();
        std::vector<std::shared_ptr<q_growing::kept>> gone;
        for (const auto& one : now) {
            try {
                if (!one->keep(last)) gone.push_back(one);
            } catch (const std::bad_alloc&) { // its next turn comes
            }
        }
        guard.lock();
        const auto is_gone = [&](const auto& one) { return std::ranges::find(gone, one) != gone.end(); };
        std::erase_if(all, is_gone);
        std::erase_if(known, [&](const auto& entry) { return is_gone(entry.second); });
    }
    void add(const key& of, std::shared_ptr<q_growing::kept> one) {
        const std::lock_guard guard(lock);
        all.push_back(one);
        known[of] = std::move(one);
        if (!thread) thread = tal_thread_start([](void* self) { static_cast<keeper*>(self)->run(); }, this);
        news.notify_all();
    }
    std::shared_ptr<q_growing::kept> find(const key& of) {
        const std::lock_guard guard(lock);
        const auto found = known.find(of);
        return found == known.end() ? nullptr : found->second;
    }
};

keeper& the_keeper() {
    static auto* one = new keeper; // the thread may outlive what is taken apart at the end
    return *one;
}

// Whether a note may lie beside the files: where they are, and where everybody sees the same of it.
bool may_have_note(const q_growing::kept& one, std::span<const q_growing::file> files) {
    const std::string folder = q_folder_of(one.path);
    return std::ranges::all_of(files, [&](const q_growing::file& f) {
        return (one.alone || tal_file_stands_at(*f.open, (folder + f.who.name).c_str())) && tal_file_is_local(*f.open);
    });
}

// Everything is on the disk, and the note says so.
failure make_note(std::span<const q_growing::file> files, q_growing::kept* out) {
    const std::vector<tal_file> copies = copies_of(files);
    struct stat like;
    if (out->alone) q_growth_note::tell(*files.back().open, out->path);
    if (copies.empty() || tal_files_sync(copies) || fstat(copies[0].get(), &like) != 0) return q_io_error(out->path);
    q_growth_record now{.turn = 1, .files = {}};
    for (const q_growing::file& f : files) {
        now.files.push_back(f.is);
        now.files.back().synced = f.is.size;
        if (!now.files.back().see_last(*f.open)) return q_io_error(out->path);
    }
    if (out->note.emplace().make(out->path, out->members, now, like)) return {};
    out->note.reset();
    if (errno != EACCES && errno != EROFS && errno != EPERM) return q_io_error(out->path);
    return {};
}

} // namespace

failure q_growing::begin(std::span<const file> files, const std::function<failure()>& look) {
    const q_mapped_writing writing;
    const bool alone = note.empty();
    const keeper::key key = alone ? files.back().who : q_growth_note::member{note, 0, 0};
    if (!at_work || !at_work->stands_at(files)) at_work = the_keeper().find(key);
    if (!at_work || !at_work->is_of(files, at_work->members) || !at_work->stands_at(files)) {
        if (failure fault = look ? look() : failure()) return fault;
        const auto fresh = std::make_shared<kept>();
        fresh->alone = alone;
        fresh->path = alone ? q_growth_note::path_of(*files.back().open) : tal_path_absolute(note);
        for (const file& f : files) fresh->members.push_back(alone ? q_growth_note::member::named(*f.open) : f.who);
        if (may_have_note(*fresh, files)) {
            // Another process may have made one.
            q_growth_note& there = fresh->note.emplace();
            const bool found = there.open(fresh->path, true) && !there.is_copy() && fresh->is_of(files, there.members);
            if (!found || !fresh->stands_at(files)) {
                // What an earlier start has left was settled before, or is about what the file once was.
                const bool old = !there.members.empty() && !there.is_of_this_start();
                failure problem;
                if (old) unlink(fresh->path.c_str());
                else problem = q_growth_settle(fresh->path, found && alone ? files.back().open : nullptr);
                if (!problem) problem = make_note(files, fresh.get());
                if (problem) return problem;
                fresh->stands_at(files);
            }
        }
        the_keeper().add(key, fresh);
        at_work = fresh;
    }
    if (!(at_work->state() & (q_growth_note::FAILED | q_growth_note::UNTOLD))) return {};
    at_work->state() &= ~q_growth_note::UNTOLD;
    return tal_error("io", "what was added before did not reach the disk: %s", at_work->path.c_str());
}

failure q_growing::added(std::span<const file> files) {
    if (at_work->add(files)) return {};
    std::vector<file> now(files.begin(), files.end());
    for (file& f : now) f.is.size += int64_t(f.more.size()), f.is.attribute = f.attribute;
    return begin(now);
}

void q_growing_sync() {
    std::unique_lock guard(the_keeper().lock);
    the_keeper().keep_all(guard, false);
}

void q_growing_finish() {
    keeper& all = the_keeper();
    std::unique_lock guard(all.lock);
    all.ending = true;
    all.news.notify_all();
    if (tal_thread* thread = std::exchange(all.thread, nullptr)) {
        guard.unlock();
        tal_thread_join(thread);
        guard.lock();
    }
    all.keep_all(guard, true);
    all.known.clear();
    all.all.clear();
    all.ending = false;
}

void q_growing_forget() {
    keeper& all = the_keeper();
    const std::lock_guard guard(all.lock);
    all.known.clear();
    all.all.clear();
}
