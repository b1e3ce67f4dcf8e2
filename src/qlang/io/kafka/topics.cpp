// What one asks of a client: publishing, subscriptions, what has been committed, and facts about topics. `marks_of`
// finds where each partition begins and ends; a bounded read stands on it.
#include <algorithm>
#include <unistd.h>

#include "qlang/io/kafka/natives.h"
#include "qlang/values/names.h"
#include "qlang/values/tables.h"
#include "qlang/values/text_lists.h"
#include "runtime/held_back.h"
#include "runtime/interrupt.h"

namespace {

// These markers are negative, so a test for `offset >= 0` tells a real offset from one that is not
// known.
constexpr int64_t beginning = RD_KAFKA_OFFSET_BEGINNING, end_of_log = RD_KAFKA_OFFSET_END,
                  unset = RD_KAFKA_OFFSET_INVALID;

using entry = rd_kafka_topic_partition_t;

// A view into the list's own array: writing to an entry changes the list, even a const one. The
// list must exist, and the view must not be used after an `add` to the same list, which may move
// the array.
std::span<entry> entries(const kafka_list& list) { return {list->elems, size_t(list->cnt)}; }

// The entry returned is good until the next `add` to the same list.
entry* add(const kafka_list& list, const char* topic, int32_t partition, int64_t offset = unset) {
    entry* e = kafka.topic_partition_list_add_(list.get(), topic, partition);
    e->offset = offset;
    return e;
}

// Keeps count and order, so that entry i of the copy stands for the same partition as entry i of
// the source. Callers rely on this when they pair lists by index.
kafka_list copy(const kafka_list& from, int64_t offset) {
    kafka_list list = kafka_list_new(from->cnt);
    for (const entry& e : entries(from)) add(list, e.topic, e.partition, offset);
    return list;
}

failure error_of(rd_kafka_resp_err_t error) { return error ? failure(kafka_error(error)) : failure(); }

// The rows of a table with topic, partition and, where asked for, offset.
failure list_of(tal_t* table, bool with_offsets, kafka_list* out) {
    if (!q_type_is_table(table)) return q_err(Q_ERR_TYPE);
    const auto column = [&](const char* name) { return tal_table_get_col(table, tal_sym_intern(name)); };
    const tal_t *topic = column("topic"), *partition = column("partition"), *offset = column("offset");
    if (!topic || topic->type != TAL_SYM || !partition || !q_type_is_int_vec(partition)) return q_err(Q_ERR_TYPE);
    // The offset column is demanded only where it is used; without it the offsets stay `unset`.
    if (with_offsets && (!offset || !q_type_is_int_vec(offset))) return q_err(Q_ERR_TYPE);
    *out = kafka_list_new(int(topic->len));
    for (int64_t i = 0; i < topic->len; ++i) {
        const std::string name(tal_sym_text(tal_sym_at(topic, i)));
        // A name of 255 bytes passes, one of 256 is a domain error. The rows before it are then
        // already in `*out`, so a caller must not use the list after a failure.
        if (name.size() > 255) return q_err(Q_ERR_DOMAIN);
        add(*out, name.c_str(), int32_t(q_type_ivec_get(partition, i)),
            with_offsets ? q_type_ivec_get(offset, i) : unset);
    }
    return {};
}

// The library allocates the list and the caller comes to own it through `out`. On an error `out`
// is left as it was.
failure assignment(kafka_side& side, kafka_list* out) {
    rd_kafka_topic_partition_list_t* list = nullptr;
    if (const auto error = kafka.assignment_(side.handle, &list)) return kafka_error(error);
    out->reset(list);
    return {};
}

struct metadata_end {
    void operator()(const rd_kafka_metadata_t* m) const { kafka.metadata_destroy_(m); }
};
using metadata = std::unique_ptr<const rd_kafka_metadata_t, metadata_end>;

// Without a topic this asks for all topics of the cluster, with one for that topic alone. The
// topic object is needed only during the call, and is released before the error is looked at so
// that both ways out free it.
failure metadata_of(rd_kafka_t* handle, const char* topic, metadata* out) {
    rd_kafka_topic_t* one = topic ? kafka.topic_new_(handle, topic, nullptr) : nullptr;
    const rd_kafka_metadata_t* found = nullptr;
    const auto error = kafka.metadata_(handle, !topic, one, &found, kafka_wait_ms);
    if (one) kafka.topic_destroy_(one);
    if (error) return kafka_error(error);
    out->reset(found);
    return {};
}

failure partitions_of(rd_kafka_t* handle, const std::string& topic, kafka_list* out) {
    metadata found;
    if (failure problem = metadata_of(handle, topic.c_str(), &found)) return problem;
    if (found->topic_cnt == 0) return kafka_error(RD_KAFKA_RESP_ERR__UNKNOWN_TOPIC);
    const rd_kafka_metadata_topic& t = found->topics[0];
    // The call as a whole can succeed while the topic itself has an error, which stands in its own
    // entry.
    if (t.err) return kafka_error(t.err);
    *out = kafka_list_new(t.partition_cnt);
    // Ids come from the answer and not from the index, as the order of partitions there is not
    // promised.
    for (int i = 0; i < t.partition_cnt; ++i) add(*out, topic.c_str(), t.partitions[i].id);
    return {};
}

// Where each partition begins, and where its next message will be.
struct marks {
    // Both run parallel to the list that `marks_of` was given: entry i of each belongs to
    // partition i of it.
    kafka_list low, high;
};
// The library reads the offset field as a time and overwrites it with the offset found. The two
// markers, given as times, ask for the beginning and the end. Each of the two calls may take `ms`,
// so together they may take twice as long. An empty list gives two empty lists without asking the
// cluster.
failure marks_of(rd_kafka_t* handle, const kafka_list& partitions, int ms, marks* out) {
    out->low = copy(partitions, beginning);
    out->high = copy(partitions, end_of_log);
    if (!partitions->cnt) return {};
    if (failure problem = error_of(kafka.offsets_for_times_(handle, out->low.get(), ms))) return problem;
    // Success here covers the request only. A single partition may still have failed, with its
    // error in its entry, so callers must look there too, with `first_error` or row by row.
    return error_of(kafka.offsets_for_times_(handle, out->high.get(), ms));
}

failure first_error(std::initializer_list<const kafka_list*> lists) {
    for (const kafka_list* list : lists)
        for (const entry& e : entries(*list))
            if (e.err) return kafka_error(e.err);
    return {};
}

// What a commit that waits comes to: the first partition that failed, else the whole.
struct committed {
    rd_kafka_resp_err_t error = RD_KAFKA_RESP_ERR_NO_ERROR;
    // Stays empty when the error is of the commit as a whole, and callers tell the two cases apart
    // by that.
    std::string topic;
    int32_t partition = -1;
    int64_t offset = -1;
};
// Without a queue of ours the library waits for the answer and runs the callback inside this same
// call. That is why `note` may write to a local variable, and why it captures nothing: it has to
// be a plain function pointer.
committed commit_and_wait(rd_kafka_t* handle, const kafka_list& list) {
    committed result;
    const auto note = [](rd_kafka_t*, rd_kafka_resp_err_t error, rd_kafka_topic_partition_list_t* all, void* to) {
        auto& r = *static_cast<committed*>(to);
        r.error = error;
        // The list may be missing when the commit failed as a whole. An error of a partition
        // replaces the general one, as it says more.
        for (int i = 0; all && i < all->cnt; ++i)
            if (const entry& e = all->elems[i]; e.err) {
                r = {e.err, e.topic, e.partition, e.offset};
                return;
            }
    };
    const auto error = kafka.commit_queue_(handle, list.get(), nullptr, note, &result);
    // Covers a call that failed without the callback having noted anything; what the callback
    // noted goes first.
    if (error && !result.error) result.error = error;
    // Having nothing to commit counts as success.
    if (result.error == RD_KAFKA_RESP_ERR__NO_OFFSET) result = {};
    return result;
}

// Unsettled offsets are added or overwritten, the last one winning: commits at 80 and then 50
// leave 50. Settled ones only reset entries already known to `unset`, which `kafka_settle` passes
// over; the entry itself stays in the list.
void remember_pending(kafka_side& side, const kafka_list& list, bool settled) {
    if (!side.pending && settled) return;
    if (!side.pending) side.pending = kafka_list_new();
    for (const entry& e : entries(list)) {
        entry* known = kafka.topic_partition_list_find_(side.pending.get(), e.topic, e.partition);
        if (!known && !settled) known = add(side.pending, e.topic, e.partition);
        if (known) known->offset = settled ? unset : e.offset;
    }
}

} // namespace

// The pending list is moved out first, so whatever happens below, the same commits are not tried a
// second time. With nothing pending the handle is not touched, which matters for a side that was
// never opened.
void kafka_settle(kafka_side& side) {
    const kafka_list pending = std::move(side.pending);
    rd_kafka_topic_partition_list_t* mine = nullptr;
    if (!pending || kafka.assignment_(side.handle, &mine)) return;
    const kafka_list assigned(mine);
    kafka_list wanted = kafka_list_new(), late = kafka_list_new();
    // Passes over settled entries and partitions no longer assigned here: another consumer may
    // have them by now, and an old offset from us would set it back.
    for (const entry& e : entries(pending))
        if (e.offset >= 0 && kafka.topic_partition_list_find_(assigned.get(), e.topic, e.partition))
            add(wanted, e.topic, e.partition, e.offset);
    if (!wanted->cnt) return;
    const kafka_list there = copy(wanted, unset);
    // There is no result to return an error in, so it goes out as a report.
    if (const auto error = kafka.committed_(side.handle, there.get(), kafka_wait_ms))
        return kafka_report(side.client, error, kafka.err2str_(error));
    // Only what the cluster is behind on is committed again. With 120 wanted, a partition at 100
    // is late, one at 120 or 130 is not. Where nothing was ever committed the offset is negative
    // and so below the one wanted.
    for (int i = 0; i < wanted->cnt; ++i)
        if (const entry& e = wanted->elems[i]; there->elems[i].offset < e.offset)
            add(late, e.topic, e.partition, e.offset);
    if (!late->cnt) return;
    const committed done = commit_and_wait(side.handle, late);
    if (done.error)
        kafka_report(side.client, done.error, kafka.err2str_(done.error),
                     done.topic.empty() ? nullptr : done.topic.c_str(), done.partition, done.offset);
}

// ---- publishing ------------------------------------------------------------------------------------------------

ref kafka_produce(kafka_client* client, tal_t** args) {
    std::string topic;
    if (!kafka_short_name(args[0], &topic)) return q_err(Q_ERR_TYPE);
    tal_t *const key = args[1], *const payload = args[2];
    // Only a general list of payloads means many messages; other payloads are a single one. With
    // many, a list or symbol vector of keys gives each message its own, and a key of another type
    // is shared by them all.
    const bool many = payload->type == TAL_LIST, keys = many && (key->type == TAL_LIST || key->type == TAL_SYM);
    if (keys && key->len != payload->len) return q_err(Q_ERR_LENGTH);
    kafka_side& side = client->producer();
    if (failure problem = side.open()) return problem;

    const auto one = [&](tal_t* name, tal_t* value) -> failure {
        constexpr uint8_t bytes = Q_TEXT_BYTES;
        std::string_view key_text, text;
        if (!tal_is_null(value) && !q_text_of(value, &text, bytes)) return q_err(Q_ERR_TYPE);
        if (!tal_is_null(name) && !q_text_of(name, &key_text, bytes | Q_TEXT_SYMBOLS)) return q_err(Q_ERR_TYPE);
        // A null pointer means no value at all, which Kafka keeps apart from an empty one. The
        // view of an empty text may itself have a null pointer, so `""` stands in for it with a
        // size of 0. The key is treated alike.
        const void* const data = tal_is_null(value) ? nullptr : text.data() ? text.data() : "";
        const void* const key_data = tal_is_null(name) ? nullptr : key_text.data() ? key_text.data() : "";
        tal_let_go();
        // The library copies value and key, so both may be freed once the call returns. Leaving
        // the partition unassigned lets the partitioner choose it.
        return error_of(kafka.producev_(side.handle, RD_KAFKA_VTYPE_TOPIC, topic.c_str(), RD_KAFKA_VTYPE_PARTITION,
                                        RD_KAFKA_PARTITION_UA, RD_KAFKA_VTYPE_MSGFLAGS, int(RD_KAFKA_MSG_F_COPY),
                                        RD_KAFKA_VTYPE_VALUE, data, text.size(), RD_KAFKA_VTYPE_KEY, key_data,
                                        key_text.size(), RD_KAFKA_VTYPE_END));
    };
    failure problem;
    if (!many) problem = one(key, payload);
    // Stops at the first failure, but what was queued before it is still sent: with a wrong type
    // in the third of five payloads, two messages go out and the call returns a type error.
    for (int64_t i = 0; many && i < payload->len && !problem; ++i) {
        const ref name = keys ? collection_elem(key, i) : share(key);
        problem = one(name, tal_items(payload)[i]);
    }
    if (problem) return problem;
    // Polling runs delivery reports, which may reach q code that closes the client. The guard puts
    // that off until the return, so neither `client` nor `side` may be used after it.
    const kafka_busy busy(client);
    kafka.poll_(side.handle, 0);
    return tal_null();
}

ref kafka_flush(kafka_client* client, int ms) {
    kafka_side& side = client->producer();
    if (failure problem = side.open()) return problem;
    const kafka_busy busy(client);
    const auto error = kafka.flush_(side.handle, ms);
    // The count is reset before either error is returned, so a loss is told by one flush and does
    // not make the next one fail as well. If this flush has an error of its own, that one is
    // returned instead.
    const bool lost = std::exchange(client->undelivered, 0) > 0;
    if (error) return kafka_error(error);
    if (lost && client->last_delivery_error) return kafka_error(client->last_delivery_error);
    return tal_null();
}

// ---- subscriptions ---------------------------------------------------------------------------------------------

ref kafka_subscribe(kafka_client* client, tal_t* topics) {
    // An empty general list holds no symbols but is allowed, as the way to unsubscribe.
    const bool none = topics->type == TAL_LIST && topics->len == 0;
    if (!none && topics->type != -TAL_SYM && topics->type != TAL_SYM) return q_err(Q_ERR_TYPE);
    kafka_side& side = client->consumer();
    const kafka_list list = kafka_list_new();
    for (int64_t i = 0; !none && i < q_count_names(topics); ++i) {
        const std::string name(tal_sym_text(q_name_at(topics, i)));
        if (name.size() > 255) return q_err(Q_ERR_DOMAIN);
        add(list, name.c_str(), RD_KAFKA_PARTITION_UA);
    }
    // Opened only after the names have been checked, so a call with wrong arguments does not
    // create a consumer.
    if (failure problem = side.open()) return problem;
    // A subscription replaces the one before it; topics are not added to it.
    const auto error = list->cnt ? kafka.subscribe_(side.handle, list.get()) : kafka.unsubscribe_(side.handle);
    return error ? kafka_error(error) : tal_null();
}

// A null leaves the list pointer null, which makes the library drop the whole assignment. Without
// an offset column partitions carry `unset`, and reading starts at the committed offset or, where
// there is none, where the consumer's settings say.
ref kafka_assign(kafka_client* client, tal_t* parts) {
    kafka_list list;
    if (!tal_is_null(parts)) {
        const bool offsets = q_type_is_table(parts) && tal_table_get_col(parts, tal_sym_intern("offset"));
        if (failure problem = list_of(parts, offsets, &list)) return problem;
    }
    if (failure problem = client->consumer().open()) return problem;
    const auto error = kafka.assign_(client->consumer().handle, list.get());
    return error ? kafka_error(error) : tal_null();
}

ref kafka_hold(kafka_client* client, tal_t* table) {
    kafka_list back, all, paused = kafka_list_new();
    if (failure problem = list_of(table, true, &back)) return problem;
    kafka_side& side = client->consumer();
    if (failure problem = side.open()) return problem;
    if (failure problem = assignment(side, &all)) return problem;
    // Pausing goes by topic, while seeking goes by the rows given: a table with only partition 0
    // of a topic pauses all its partitions assigned here, but sets back only partition 0.
    for (const entry& e : entries(all))
        if (std::ranges::any_of(entries(back), [&](const entry& b) { return std::string_view(b.topic) == e.topic; }))
            add(paused, e.topic, e.partition);
    // Paused before seeking, as otherwise messages from the new offset could be delivered before
    // the pause took hold.
    if (const auto error = kafka.pause_partitions_(side.handle, paused.get())) return kafka_error(error);
    if (rd_kafka_error_t* error = kafka.seek_partitions_(side.handle, back.get(), kafka_wait_ms)) {
        // The text belongs to the error object, so it is copied before that is destroyed.
        const std::string text = kafka.error_string_(error);
        kafka.error_destroy_(error);
        return kafka_error(text);
    }
    return tal_null();
}

ref kafka_resume(kafka_client* client, tal_t* topic) {
    std::string name;
    if (!tal_is_null(topic) && !kafka_short_name(topic, &name)) return q_err(Q_ERR_TYPE);
    kafka_side& side = client->consumer();
    kafka_list all, list = kafka_list_new();
    if (failure problem = side.open()) return problem;
    if (failure problem = assignment(side, &all)) return problem;
    // A null topic takes in all assigned partitions. A topic of which none is assigned leaves the
    // list empty.
    for (const entry& e : entries(all))
        if (tal_is_null(topic) || name == e.topic) add(list, e.topic, e.partition);
    const auto error = kafka.resume_partitions_(side.handle, list.get());
    return error ? kafka_error(error) : tal_null();
}

ref kafka_commit(kafka_client* client, tal_t* table, bool waits) {
    kafka_list list;
    // Offsets are passed on as given. By Kafka's convention a committed offset is the next one to
    // read, so after message 41 it is 42.
    if (failure problem = list_of(table, true, &list)) return problem;
    kafka_side& side = client->consumer();
    if (failure problem = side.open()) return problem;
    if (!waits) {
        // This returns once the request is under way, and its outcome is not known here. The
        // offsets are therefore remembered as pending, for `kafka_settle` to compare with what the
        // cluster has.
        const auto error = kafka.commit_(side.handle, list.get(), 1);
        if (error && error != RD_KAFKA_RESP_ERR__NO_OFFSET) return kafka_error(error);
        remember_pending(side, list, false);
        return tal_null();
    }
    const committed done = commit_and_wait(side.handle, list);
    if (done.error && done.topic.empty()) return kafka_error(done.error);
    if (done.error)
        return kafka_error("commit " + done.topic + " partition " + std::to_string(done.partition) + ": " +
                           kafka.err2str_(done.error));
    // Takes these partitions off the pending ones. Otherwise, after 80 without waiting and then 40
    // with waiting, `kafka_settle` would find 40 below 80 and commit 80 over the later choice.
    remember_pending(side, list, true);
    return tal_null();
}

// ---- facts -----------------------------------------------------------------------------------------------------

namespace {

ref topics_column(const kafka_list& list) {
    ref column = tal_vec_new(TAL_SYM, list->cnt);
    for (const entry& e : entries(list)) column = tal_vec_push<int64_t>(std::move(column), tal_sym_intern(e.topic));
    return column;
}
ref partitions_column(const kafka_list& list) {
    ref column = tal_vec_new(TAL_I32, list->cnt);
    for (const entry& e : entries(list)) column = tal_vec_push<int32_t>(std::move(column), e.partition);
    return column;
}
template <class F>
ref offsets_column(int n, F&& offset) {
    ref column = tal_vec_new(TAL_I64, n);
    for (int i = 0; i < n; ++i) column = tal_vec_push<int64_t>(std::move(column), offset(i));
    return column;
}
// The negative markers become the null of a long column; 0 is a real offset and stays.
int64_t or_null(int64_t offset) { return offset < 0 ? INT64_MIN : offset; }

} // namespace

ref kafka_offsets(kafka_client* client) {
    kafka_side& side = client->consumer();
    kafka_list all;
    if (failure problem = side.open()) return problem;
    if (failure problem = assignment(side, &all)) return problem;
    // Each gets a list of its own, because the library writes its answers over the offsets.
    const kafka_list there = copy(all, unset), at = copy(all, unset);
    marks m;
    // With nothing assigned there is nothing to ask, and the result is a table without rows.
    if (all->cnt) {
        if (const auto error = kafka.committed_(side.handle, there.get(), kafka_wait_ms)) return kafka_error(error);
        if (const auto error = kafka.position_(side.handle, at.get())) return kafka_error(error);
    }
    if (failure problem = marks_of(side.handle, all, kafka_wait_ms, &m)) return problem;
    if (failure problem = first_error({&there, &at, &m.low, &m.high})) return problem;
    // The library knows a position only once something has been read. Until then the committed
    // offset serves, and failing that the beginning: with nothing read and 40 committed it is 40,
    // with neither and a low of 12 it is 12.
    const auto position = [&](int i) {
        for (const int64_t offset : {at->elems[i].offset, there->elems[i].offset})
            if (offset >= 0) return offset;
        return or_null(m.low->elems[i].offset);
    };
    ref columns[] = {
        topics_column(all),
        partitions_column(all),
        offsets_column(all->cnt, [&](int i) { return or_null(there->elems[i].offset); }),
        offsets_column(all->cnt, position),
        offsets_column(all->cnt, [&](int i) { return or_null(m.low->elems[i].offset); }),
        offsets_column(all->cnt, [&](int i) { return or_null(m.high->elems[i].offset); }),
        offsets_column(all->cnt,
                       [&](int i) {
                           // With a high of 100 and a position of 40 the lag is 60. It is null
                           // when either is unknown, so that no marker gets into the subtraction.
                           const int64_t high = m.high->elems[i].offset, here = position(i);
                           return high < 0 || here == INT64_MIN ? INT64_MIN : high - here;
                       }),
    };
    return q_table_of({"topic", "partition", "committed", "position", "low", "high", "lag"}, columns);
}

ref kafka_watermarks(kafka_client* client, tal_t* topic) {
    std::string name;
    if (!kafka_short_name(topic, &name)) return q_err(Q_ERR_TYPE);
    rd_kafka_t* handle;
    kafka_list list;
    marks m;
    // Facts about a topic can be asked through either kind of handle, so a client that only
    // produces need not open a consumer for this.
    if (failure problem = client->any_handle(&handle)) return problem;
    if (failure problem = partitions_of(handle, name, &list)) return problem;
    if (failure problem = marks_of(handle, list, kafka_wait_ms, &m)) return problem;
    // One failed partition fails the whole call, which is why the columns below need no `or_null`.
    if (failure problem = first_error({&m.low, &m.high})) return problem;
    ref columns[] = {
        partitions_column(list),
        offsets_column(list->cnt, [&](int i) { return m.low->elems[i].offset; }),
        offsets_column(list->cnt, [&](int i) { return m.high->elems[i].offset; }),
    };
    return q_table_of({"partition", "low", "high"}, columns);
}

ref kafka_metadata(kafka_client* client) {
    rd_kafka_t* handle;
    metadata found;
    marks m;
    if (failure problem = client->any_handle(&handle)) return problem;
    if (failure problem = metadata_of(handle, nullptr, &found)) return problem;
    kafka_list list = kafka_list_new();
    // Runs parallel to `list` and points into `found`, which must therefore live until the rows
    // are built.
    std::vector<const rd_kafka_metadata_partition*> partitions;
    for (int t = 0; t < found->topic_cnt; ++t)
        for (int i = 0; i < found->topics[t].partition_cnt; ++i) {
            partitions.push_back(&found->topics[t].partitions[i]);
            add(list, found->topics[t].topic, partitions.back()->id);
        }
    if (failure problem = marks_of(handle, list, kafka_wait_ms, &m)) return problem;
    // These start empty instead of at the size of `list`, since rows may be left out below.
    ref topic = tal_vec_new(TAL_SYM, 0), partition = tal_vec_new(TAL_I32, 0), leader = tal_vec_new(TAL_I32, 0),
        replicas = tal_list_new(0), low = tal_vec_new(TAL_I64, 0), high = tal_vec_new(TAL_I64, 0);
    for (int i = 0; i < list->cnt; ++i) {
        const entry &from = m.low->elems[i], &to = m.high->elems[i];
        const auto error = from.err ? from.err : to.err;
        if (error == RD_KAFKA_RESP_ERR_UNKNOWN_TOPIC_OR_PART) continue; // deleted meanwhile
        if (error) return kafka_error(error);
        topic = tal_vec_push<int64_t>(std::move(topic), tal_sym_intern(from.topic));
        partition = tal_vec_push<int32_t>(std::move(partition), from.partition);
        // Looked up by i, the index in `list`, and not by the row in the result: once a partition
        // has been skipped the two differ.
        leader = tal_vec_push<int32_t>(std::move(leader), partitions[size_t(i)]->leader);
        replicas = tal_list_push(std::move(replicas), tal_vec_from_raw(TAL_I32, partitions[size_t(i)]->replicas,
                                                                       partitions[size_t(i)]->replica_cnt));
        low = tal_vec_push<int64_t>(std::move(low), from.offset);
        high = tal_vec_push<int64_t>(std::move(high), to.offset);
    }
    ref columns[] = {std::move(topic),    std::move(partition), std::move(leader),
                     std::move(replicas), std::move(low),       std::move(high)};
    return q_table_of({"topic", "partition", "leader", "replicas", "low", "high"}, columns);
}

// ---- a range of a topic ----------------------------------------------------------------------------------------

namespace {

// A consumer for one read, in a group of its own, which leaves nothing behind.
class reader {
public:
    // There is no handle if `open` failed before making one. Closing comes first, so that the
    // consumer leaves its group before it is destroyed.
    ~reader() {
        if (!handle) return;
        kafka.consumer_close_(handle);
        kafka.destroy_(handle);
    }
    failure open(const kafka_client* client) {
        // The process id and this counter keep the group apart from those of other reads here and
        // of other processes on the machine. The counter has no lock, as q runs on one thread.
        static int reads = 0;
        kafka_settings settings = client->settings[RD_KAFKA_CONSUMER];
        settings.emplace_back("group.id", "vorlen-read-" + std::to_string(getpid()) + "-" + std::to_string(++reads));
        // Makes the library announce the end of a partition. `kafka_read` needs this where the
        // last offsets hold no message, as after compaction: it would otherwise wait for one until
        // the time ran out.
        settings.emplace_back("enable.partition.eof", "true");
        kafka_conf conf;
        if (failure problem = kafka_conf_of(RD_KAFKA_CONSUMER, settings, &conf)) return problem;
        char why[512] = "";
        // The library takes over the configuration only if it succeeds. So it is released after
        // the check, and on a failure `conf` still frees it.
        handle = kafka.new_(RD_KAFKA_CONSUMER, conf.get(), why, sizeof why);
        if (!handle) return kafka_error(why);
        (void)conf.release();
        // Sends the handle's other events to the consumer's queue too, so that `consumer_poll_`
        // alone serves them all.
        return error_of(kafka.poll_set_consumer_(handle));
    }
    rd_kafka_t* handle = nullptr;
};

struct range {
    int32_t partition;
    int64_t end; // the first offset that is not read
    bool finished = false;
};

} // namespace

// Reads offsets from `low` up to but not including `high`, within the ends that the partitions
// have at the start; what arrives later is not waited for. The bounds become one `range` for each
// partition with something to read, and polling goes on until all of these are finished.
ref kafka_read(kafka_client* client, tal_t** args) {
    tal_t *const parts = args[1], *const from = args[2], *const to = args[3];
    std::string topic;
    int64_t low, high = INT64_MAX, timeout;
    if (!kafka_short_name(args[0], &topic)) return q_err(Q_ERR_TYPE);
    const bool is_time = from->type == -TAL_TIMESTAMP;
    // From nanoseconds since 2000 to Kafka's milliseconds since 1970: midnight of 2000.01.01 is 0
    // here and becomes 946,684,800,000. Earlier than 1970 becomes 0, which reads from the
    // beginning.
    if (is_time) low = std::max<int64_t>(from->i64 / 1'000'000 + kafka_epoch / 1'000'000, 0);
    else if (!q_type_is_int_atom(from) || !q_type_strict_i64(from, &low)) return q_err(Q_ERR_TYPE);
    const bool by_time = is_time && low > 0; // before 1970 there is nothing, and such times mean something else there
    if (!tal_is_null(to) && (!q_type_is_int_atom(to) || !q_type_strict_i64(to, &high))) return q_err(Q_ERR_TYPE);
    if (!q_type_is_int_atom(args[4]) || !q_type_strict_i64(args[4], &timeout)) return q_err(Q_ERR_TYPE);
    // A negative time becomes 0, so this never waits without limit.
    const int ms = int(std::clamp<int64_t>(timeout, 0, INT32_MAX));
    const bool one = q_type_is_int_atom(parts);
    if (!tal_is_null(parts) && !one && !q_type_is_int_vec(parts)) return q_err(Q_ERR_TYPE);

    // Declared ahead of the batch and the messages, so that they are gone before the handle is
    // destroyed.
    reader r;
    if (failure problem = r.open(client)) return problem;
    kafka_list list = kafka_list_new(), start = kafka_list_new();
    if (tal_is_null(parts)) {
        if (failure problem = partitions_of(r.handle, topic, &list)) return problem;
    } else {
        for (int64_t i = 0; i < (one ? 1 : parts->len); ++i)
            add(list, topic.c_str(), int32_t(one ? q_type_as_i64(parts) : q_type_ivec_get(parts, i)));
    }
    marks m;
    if (failure problem = marks_of(r.handle, list, ms, &m)) return problem;
    if (failure problem = first_error({&m.low, &m.high})) return problem;

    std::vector<range> ranges;
    for (int i = 0; i < list->cnt; ++i) {
        const int64_t first = m.low->elems[i].offset, next = m.high->elems[i].offset, end = std::min(high, next);
        // A negative `low` counts back from the end: -10 with a next offset of 500 begins at 490.
        // The beginning of the partition is the floor, so if that is 495 it begins there.
        const int64_t begin = by_time ? first : std::max(low >= 0 ? low : next + low, first);
        // A partition with nothing in the range is left out of both lists, which keeps entry i of
        // `start` and of `ranges` together.
        if (begin >= end) continue;
        // When reading by time the offset field carries the time in milliseconds, which the call
        // below replaces with the first offset at or after it.
        add(start, topic.c_str(), list->elems[i].partition, by_time ? low : begin);
        ranges.push_back({list->elems[i].partition, end});
    }
    if (by_time && start->cnt) {
        if (failure problem = error_of(kafka.offsets_for_times_(r.handle, start.get(), ms))) return problem;
        // A negative offset means no message is that late. Such a partition starts at its end,
        // where the first message or the end of the partition finishes it with no rows.
        for (int i = 0; i < start->cnt; ++i)
            if (start->elems[i].offset < 0) start->elems[i].offset = ranges[size_t(i)].end;
    }
    kafka_batch batch;
    if (!start->cnt) return batch.take();
    // Assigned directly and not subscribed, so the group has no part in which partitions are read.
    if (failure problem = error_of(kafka.assign_(r.handle, start.get()))) return problem;

    for (size_t left = ranges.size(); left > 0;) {
        if (tal_interrupted()) return q_err(Q_ERR_STOP);
        const kafka_message message(kafka.consumer_poll_(r.handle, ms));
        // The time limits each wait, not the whole read. When it runs out the rows gathered so far
        // are dropped and the error is returned.
        if (!message) return kafka_error(RD_KAFKA_RESP_ERR__TIMED_OUT);
        // The end of a partition comes as a message with an error code, but is no failure.
        if (message->err && message->err != RD_KAFKA_RESP_ERR__PARTITION_EOF) return kafka_error(message->err);
        // The partition alone is enough to find the range, since just one topic is assigned.
        const auto at = std::ranges::find(ranges, message->partition, &range::partition);
        // A finished partition stays assigned and may go on delivering. Passing over it also keeps
        // `left` from being counted down twice.
        if (at == ranges.end() || at->finished) continue;
        if (!message->err && message->offset < at->end) batch.add(message.get());
        // With an end of 100, message 99 is added and finishes the range. If 99 no longer exists,
        // either a later message, which is not added, or the end of the partition does so.
        if (message->err || message->offset >= at->end - 1) at->finished = true, --left;
    }
    return batch.take();
}
