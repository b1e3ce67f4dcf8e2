// The natives behind `.kafka`. Each is given the client first.
#pragma once

#include "qlang/io/kafka/client.h"

void q_kafka_register();

ref kafka_produce(kafka_client* client, tal_t** args); // topic, key, payload or payloads
ref kafka_flush(kafka_client* client, int ms);
ref kafka_subscribe(kafka_client* client, tal_t* topics); // all that there are
ref kafka_assign(kafka_client* client, tal_t* parts);
ref kafka_hold(kafka_client* client, tal_t* table); // reads again from there, once it is resumed
ref kafka_resume(kafka_client* client, tal_t* topic);
ref kafka_commit(kafka_client* client, tal_t* table, bool waits);
ref kafka_offsets(kafka_client* client);
ref kafka_watermarks(kafka_client* client, tal_t* topic);
ref kafka_metadata(kafka_client* client);
ref kafka_read(kafka_client* client, tal_t** args); // topic, partitions, low, high, milliseconds
