// The thread looks every `tick`, as long as anything is to be sent. Who is found with bytes at two looks in a row is served:
// a main thread that is quick enough sends them itself, more of them at once.
#include "qlang/io/net/outflow.h"

#include <algorithm>
#include <cerrno>
#include <new>
#include <poll.h>
#include <sys/socket.h>
#include <sys/uio.h>

#include "qlang/io/net/connections.h"
#include "runtime/os.h"
#include "runtime/socket.h"

namespace {

constexpr timespec tick{0, 700'000};
constexpr int quiet_ticks = 10;              // then the thread sleeps until there is something again
constexpr size_t chunk = 1 << 16;            // messages are gathered up to this
constexpr size_t worth_lending = chunk / 16; // shorter ones are copied

// Left as it is when the process exits, as the thread still looks at it.
struct listing {
    std::mutex guard; // only the main thread changes the list
    std::vector<std::shared_ptr<q_outflow>> flows;
    std::atomic<uint32_t> asleep = 0;
    std::atomic<uint64_t> rounds = 0; // in which the main thread sent what there was
    tal_thread* thread = nullptr;
};
listing& line = *new listing;

} // namespace

q_outflow::q_outflow(q_connection& owner) : owner(owner), socket(owner.handle) {}

int64_t q_outflow::piece::messages() const {
    return std::ranges::count_if(ends, [&](uint32_t end) { return end > sent; });
}

// ---- the main thread -----------------------------------------------------------------------------------------------

void q_outflow::tidy() {
    constexpr size_t worth_keeping = 1 << 13; // memory of this size stays for the next message
    std::list<piece> old;
    const std::lock_guard ours(changing);
    old.swap(done);
    const auto small = [](const piece& p) { return !p.held && p.own.capacity() <= worth_keeping; };
    if (const auto one = std::ranges::find_if(old, small); one != old.end()) done.splice(done.end(), old, one);
}

void q_outflow::add(const ref& held, byte_span bytes, bool ends_message) {
    if (broken || bytes.empty()) return;
    bool used_up;
    const auto end_in = [&](piece& p, size_t end) {
        if (ends_message) p.ends.push_back(uint32_t(end));
    };
    {
        const std::lock_guard ours(changing);
        if (bytes.size() < worth_lending) {
            if (fresh.empty() || fresh.back().held || fresh.back().own.size() + bytes.size() > chunk) {
                // One that was sent has the memory that the next one needs.
                const auto used = std::ranges::find_if(done, [](const piece& p) { return !p.held; });
                if (used == done.end()) fresh.emplace_back();
                else fresh.splice(fresh.end(), done, used);
                piece& next = fresh.back();
                next.own.clear();
                next.ends.clear();
                next.sent = 0;
            }
            end_in(fresh.back(), fresh.back().own.size() + bytes.size());
            fresh.back().own += q_chars(bytes);
        } else {
            end_in(fresh.emplace_back(), bytes.size());
            fresh.back().held = held.share();
            fresh.back().lent = bytes;
        }
        unsent += int64_t(bytes.size());
        used_up = done.size() > 1;
    }
    if (used_up) tidy();
    if (std::exchange(listed, true)) return;
    {
        const std::lock_guard ours(line.guard);
        line.flows.push_back(shared_from_this());
    }
    owner.loop->put_off = true;
    if (!line.thread) line.thread = tal_thread_start(look_after, nullptr);
    if (line.asleep.exchange(0)) tal_wake(line.asleep);
}

void q_outflow::send() {
    {
        const std::lock_guard ours(sending);
        send_all();
    }
    tidy();
}

void q_outflow::send_unless_busy() {
    if (const std::unique_lock ours(sending, std::try_to_lock); ours) send_all();
}

void q_outflow::give_up() {
    {
        const std::lock_guard ours(sending);
        stop();
    }
    tidy();
}

int64_t q_outflow::messages() {
    const std::lock_guard ours(sending), also(changing);
    int64_t n = 0;
    for (const std::list<piece>* some : {&pieces, &fresh})
        for (const piece& p : *some) n += p.messages();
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

// ---- whoever sends ------------------------------------------------------------------------------------------------

void q_outflow::stop() {
    const std::lock_guard ours(changing);
    broken = true;
    pieces.splice(pieces.end(), fresh);
    for (const piece& p : pieces) lost_messages += p.messages();
    done.splice(done.end(), pieces);
    unsent = 0;
    stuck = false;
}

// Of what is there now: while the thread is at it, more may be added all the time.
void q_outflow::send_all() {
    {
        const std::lock_guard ours(changing);
        pieces.splice(pieces.end(), fresh);
    }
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
            if (first.rest().empty()) done.splice(done.end(), pieces, pieces.begin());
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
    std::vector<pollfd> sockets;
    const auto look = [&] {
        const std::lock_guard ours(line.guard);
        flows = line.flows;
    };
    for (int quiet = 0;;) {
        try {
            look();
            quiet = flows.empty() ? quiet + 1 : 0;
            if (quiet == quiet_ticks) {
                line.asleep = 1;
                look(); // who adds something looks at `asleep` behind it
                if (flows.empty()) tal_sleep_on(line.asleep, 1);
                line.asleep = 0;
            }
            // Who did not take all is served as soon as it takes more.
            sockets.clear();
            for (const auto& flow : flows)
                if (flow->stuck && !tal_sock_io(flow->socket)) sockets.push_back({flow->socket, POLLOUT, 0});
            flows.clear();
            const bool room = ppoll(sockets.data(), sockets.size(), &tick, nullptr) > 0;
            if (const uint64_t now = line.rounds; !room && std::exchange(seen, now) != now) continue;
            look();
            for (const auto& flow : flows) {
                const std::unique_lock ours(flow->sending, std::try_to_lock);
                if (ours && flow->unsent && (room || !flow->stuck || tal_sock_io(flow->socket))) flow->send_all();
            }
        } catch (const std::bad_alloc&) { // the next look may find some
            ppoll(nullptr, 0, &tick, nullptr);
        }
        flows.clear();
    }
}
