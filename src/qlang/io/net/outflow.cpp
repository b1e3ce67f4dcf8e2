// The thread looks every `tick`, as long as anything is to be sent, and sends what there is when the main thread doesn't: one
// that is quick enough sends more at once.
#include "qlang/io/net/outflow.h"

#include <algorithm>
#include <cerrno>
#include <map>
#include <new>
#include <poll.h>
#include <set>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <sys/uio.h>

#include "qlang/io/net/connections.h"
#include "qlang/io/net/open_files.h"
#include "runtime/os.h"
#include "runtime/socket.h"

namespace {

constexpr timespec tick{0, 600'000};
constexpr int patience = 2;                  // looks at which the main thread has sent nothing since the one before
constexpr int quiet_ticks = 10;              // then the thread sleeps until there is something again
constexpr size_t chunk = 1 << 16;            // messages are gathered up to this
constexpr size_t worth_lending = chunk / 16; // shorter ones are copied

// Left as it is when the process exits, as the thread still looks at it.
struct listing {
    std::mutex guard; // only the main thread changes the list
    std::vector<std::shared_ptr<q_outflow>> flows;
    std::atomic<uint32_t> asleep = 0;
    std::atomic<uint64_t> rounds = 0; // in which the main thread sent what there was
    const int bell = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    std::atomic<bool> rung = false;
    tal_thread* thread = nullptr;
};
listing& line = *new listing;

// Only the main thread changes who they are, and adds something.
struct told_together {
    std::vector<q_connection*> owners; // the main thread's own; while no connection has gone, it is still them
    int64_t gone = 0;
    std::mutex guard;
    std::vector<std::shared_ptr<q_outflow>> all;
    bool repeats = false; // somebody is among them twice, and gets each message twice before the next one
    size_t given = 0;     // to so many of them, when there was no memory for the others
    std::shared_ptr<std::string> text;
    std::vector<uint32_t> ends;
};
told_together& common = *new told_together;

} // namespace

q_outflow::q_outflow(q_connection& owner) : owner(owner), socket(owner.handle) {}

const std::shared_ptr<q_outflow>& q_outflow::of(q_connection& c) {
    if (!c.out) c.out = std::make_shared<q_outflow>(c);
    return c.out;
}

int64_t q_outflow::piece::messages() const {
    return std::ranges::count_if(ends, [&](uint32_t end) { return end > sent; });
}

// ---- the main thread -----------------------------------------------------------------------------------------------

void q_outflow::tidy() {
    std::list<piece> old;
    const std::lock_guard ours(changing);
    for (auto p = done.begin(); p != done.end();) {
        const auto next = std::next(p);
        if (p->held) old.splice(old.end(), done, p);
        p = next;
    }
}

void q_outflow::list() {
    if (std::exchange(listed, true)) return;
    {
        const std::lock_guard ours(line.guard);
        line.flows.push_back(shared_from_this());
    }
    look_soon(*owner.loop);
}

void q_outflow::look_soon(tal_poll_t& loop) {
    loop.put_off = true;
    if (!line.thread) line.thread = tal_thread_start(look_after, nullptr);
    if (line.asleep && line.asleep.exchange(0)) tal_wake(line.asleep);
}

void q_outflow::add(const ref& held, byte_span bytes, bool ends_message) {
    if (common_waits) give_common();
    if (broken || bytes.empty()) return;
    const uint32_t end = uint32_t(bytes.size());
    if (put(bytes, {&end, ends_message}, &held, nullptr)) tidy();
    list();
}

bool q_outflow::add_to_all(std::span<q_connection* const> to, byte_span message) {
    const bool same = common.gone == q_ipc_gone && std::ranges::equal(common.owners, to);
    if (!same && common_waits) give_common();
    if (!common_waits)
        for (q_connection* c : to) of(*c)->list();
    std::unique_lock ours(common.guard);
    if (common.given) spread_common();
    if (!same) {
        common.owners.clear();
        common.all.clear();
        for (q_connection* c : to) common.all.push_back(c->out);
        common.repeats = std::set(to.begin(), to.end()).size() < to.size();
        common.gone = q_ipc_gone;
        common.owners.assign(to.begin(), to.end());
    }
    if (!common.text) common.text = std::make_shared<std::string>();
    common.ends.reserve(chunk / q_wire_header_bytes + 1);
    common.text->append(q_chars(message));
    common.ends.push_back(uint32_t(common.text->size()));
    common_waits = true;
    if (common.text->size() < chunk && !common.repeats) return true;
    spread_common();
    return false;
}

void q_outflow::give_common() {
    const std::lock_guard ours(common.guard);
    spread_common();
    common_waits = false;
}

void q_outflow::send() {
    if (common_waits) give_common();
    {
        const std::lock_guard ours(sending);
        send_all();
    }
    tidy();
}

void q_outflow::send_unless_busy() {
    if (common_waits) give_common();
    if (const std::unique_lock ours(sending, std::try_to_lock); ours) send_all();
}

void q_outflow::hurry() {
    if (!line.rung.exchange(true)) eventfd_write(line.bell, 1);
}

void q_outflow::give_up() {
    if (common_waits) give_common();
    {
        const std::lock_guard ours(sending);
        stop();
    }
    tidy();
}

int64_t q_outflow::messages() {
    if (common_waits) give_common();
    const std::lock_guard ours(sending), also(changing);
    int64_t n = 0;
    for (const std::list<piece>* some : {&pieces, &fresh})
        for (const piece& p : *some) n += p.messages();
    return n;
}

int64_t q_outflow::waiting() {
    if (common_waits) give_common();
    const std::lock_guard ours(sending), also(changing);
    int64_t n = unsent;
    for (const std::list<piece>* some : {&pieces, &fresh}) {
        for (const piece& p : *some) {
            const auto end = std::ranges::upper_bound(p.ends, p.sent);
            n -= int64_t((end == p.ends.end() ? p.bytes().size() : *end) - p.sent);
            if (end != p.ends.end()) return n;
        }
    }
    return n;
}

bool q_outflow::says_the_same(q_outflow& as) {
    const std::lock_guard ours(sending), theirs(as.sending);
    if (pieces.empty() || as.pieces.empty()) return false;
    piece& mine = pieces.back();
    const piece& other = as.pieces.back();
    if (!mine.held || !other.held) return false;
    // What one side has taken already is still there, and the other may need some of it.
    const auto* start = static_cast<const uint8_t*>(tal_raw_data(other.held));
    const byte_span whole(start, size_t(other.lent.data() + other.lent.size() - start)), rest = mine.rest();
    if (!q_chars(whole).ends_with(q_chars(rest))) return false;
    for (uint32_t& end : mine.ends) end -= uint32_t(std::min<size_t>(end, mine.sent));
    mine.sent = 0;
    mine.lent = whole.last(rest.size());
    mine.held = other.held.share();
    return true;
}

bool q_outflow::any() { return !line.flows.empty(); }

std::vector<q_connection*> q_outflow::all() {
    if (common_waits) give_common();
    ++line.rounds;
    std::vector<q_connection*> owners;
    const std::lock_guard ours(line.guard);
    std::erase_if(line.flows, [](const auto& flow) {
        if (flow->unsent) return false;
        flow->listed = false;
        return true;
    });
    for (const auto& flow : line.flows) owners.push_back(&flow->owner);
    return owners;
}

int64_t q_outflow::kept_for_clients() {
    int64_t all = 0;
    std::set<const std::string*> texts;
    std::map<const tal_t*, int32_t> values; // and how many pieces keep them
    for (const auto& flow : line.flows) {
        if (flow->owner.outbound) continue;
        const std::lock_guard ours(flow->sending), also(flow->changing);
        for (const std::list<piece>* some : {&flow->pieces, &flow->fresh}) {
            for (const piece& p : *some) {
                if (p.held) ++values[p.held.get()];
                else if (!p.common || texts.insert(p.common.get()).second) all += int64_t(p.bytes().size());
            }
        }
    }
    for (const auto& [value, pieces] : values)
        if (value->rc == pieces) all += value->len * tal_width(value);
    return all;
}

// ---- whoever sends ------------------------------------------------------------------------------------------------

// Small ones are copied, others kept by who lends them. True when the main thread has something to let go of.
bool q_outflow::put(byte_span bytes, std::span<const uint32_t> ends, const ref* held, const shared_text& text) {
    const std::lock_guard ours(changing);
    if (broken) return false;
    size_t before = 0;
    if (bytes.size() < worth_lending) {
        if (fresh.empty() || fresh.back().is_lent() || fresh.back().own.size() + bytes.size() > chunk) {
            if (!done.empty() && !done.front().held) fresh.splice(fresh.end(), done, done.begin());
            else fresh.emplace_back();
        }
        before = fresh.back().own.size();
        fresh.back().own += q_chars(bytes);
    } else {
        piece& next = fresh.emplace_back();
        if (held) next.held = held->share();
        next.common = text;
        next.lent = bytes;
    }
    for (const uint32_t end : ends) fresh.back().ends.push_back(uint32_t(before + end));
    unsent += int64_t(bytes.size());
    return !done.empty() && done.back().held;
}

// Values wait for the main thread. One that has memory of its own stays for the next message.
void q_outflow::finish(std::list<piece>::iterator p) {
    constexpr size_t worth_keeping = 1 << 13;
    if (p->held) return done.splice(done.end(), pieces, p);
    const bool has_one = !done.empty() && !done.front().held;
    if (has_one || p->common || p->own.capacity() > worth_keeping) return void(pieces.erase(p));
    p->own.clear();
    p->ends.clear();
    p->sent = 0;
    done.splice(done.begin(), pieces, p);
}

void q_outflow::stop() {
    const std::lock_guard ours(changing);
    broken = true;
    pieces.splice(pieces.end(), fresh);
    for (const piece& p : pieces) lost_messages += p.messages();
    while (!pieces.empty()) finish(pieces.begin());
    unsent = 0;
    stuck = false;
}

// Under its lock.
void q_outflow::spread_common() {
    if (common.ends.empty()) return;
    for (; common.given < common.all.size(); ++common.given)
        common.all[common.given]->put(q_bytes(*common.text), common.ends, nullptr, common.text);
    common.given = 0;
    common.ends.clear();
    if (common.text->size() < worth_lending) common.text->clear();
    else common.text.reset();
}

// Of what is there now: while the thread is at it, more may be added all the time.
void q_outflow::send_all() {
    {
        const std::lock_guard ours(changing);
        pieces.splice(pieces.end(), fresh);
    }
    if (!q_entries_are_written()) return;
    while (!pieces.empty()) {
        iovec parts[64];
        int n = 0;
        for (const piece& p : pieces) {
            if (n == std::ssize(parts)) break;
            parts[n++] = {const_cast<uint8_t*>(p.rest().data()), p.rest().size()};
        }
        const int64_t sent = tal_sock_send_parts(socket, parts, n);
        if (sent < 0 && errno == EAGAIN) return void(stuck = true);
        if (sent < 0) {
            shutdown(socket, SHUT_RDWR); // the loop finds the end, and closes
            return stop();
        }
        auto left = size_t(sent);
        const std::lock_guard ours(changing);
        while (left) {
            piece& first = pieces.front();
            const size_t now = std::min(left, first.rest().size());
            first.sent += now;
            left -= now;
            if (first.rest().empty()) finish(pieces.begin());
        }
        gone += sent;
        unsent -= sent;
    }
    stuck = false;
}

// ---- the thread ----------------------------------------------------------------------------------------------------

void q_outflow::look_after(void*) {
    uint64_t seen = 0;
    std::vector<std::shared_ptr<q_outflow>> flows;
    std::vector<pollfd> sockets; // of those who did not take all: they are served as soon as they take more
    const auto look = [&] {
        const std::lock_guard ours(line.guard);
        flows = line.flows;
    };
    for (int still = 0, quiet = 0;;) {
        try {
            sockets.push_back({line.bell, POLLIN, 0});
            const bool room = ppoll(sockets.data(), sockets.size(), &tick, nullptr) > 0;
            if (sockets.back().revents) {
                eventfd_t rings;
                eventfd_read(line.bell, &rings);
                line.rung = false;
            }
            sockets.clear();
            // Without a lock as long as the main thread sends: it would wait for us when the system lets us wait.
            const uint64_t now = line.rounds;
            still = std::exchange(seen, now) == now ? still + 1 : 0;
            if (!room && still < patience) continue;
            look();
            quiet = flows.empty() ? quiet + 1 : 0;
            if (quiet == quiet_ticks) {
                line.asleep = 1;
                look(); // who adds something looks at `asleep` behind it
                if (flows.empty() && q_entries_are_written()) tal_sleep_on(line.asleep, 1);
                line.asleep = 0;
                still = quiet = 0;
            }
            q_entries_are_written();
            {
                const std::lock_guard ours(common.guard);
                spread_common();
            }
            for (const auto& flow : flows) {
                const std::unique_lock ours(flow->sending, std::try_to_lock);
                if (ours && flow->unsent && (room || !flow->stuck || tal_sock_io(flow->socket))) flow->send_all();
                if (flow->stuck && !tal_sock_io(flow->socket)) sockets.push_back({flow->socket, POLLOUT, 0});
            }
        } catch (const std::bad_alloc&) { // the next look may find some
        }
        flows.clear();
    }
}
