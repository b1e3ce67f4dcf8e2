// Plays a Kafka cluster of some brokers: prints where they are, and runs until its input ends.
//
//     kafka_cluster [BROKERS] [TOPIC PARTITIONS]...
#include <cstdio>
#include <cstdlib>

#include <librdkafka/rdkafka.h>
#include <librdkafka/rdkafka_mock.h>

int main(int count, char** arguments) {
    char why[512];
    rd_kafka_conf_t* settings = rd_kafka_conf_new();
    rd_kafka_conf_set(settings, "log_level", "0", why, sizeof why); // it would tell that it has no brokers of others
    rd_kafka_t* handle = rd_kafka_new(RD_KAFKA_PRODUCER, settings, why, sizeof why);
    if (!handle) return fprintf(stderr, "%s\n", why), 1;
    rd_kafka_mock_cluster_t* cluster = rd_kafka_mock_cluster_new(handle, count > 1 ? atoi(arguments[1]) : 1);
    for (int i = 2; i + 1 < count; i += 2) rd_kafka_mock_topic_create(cluster, arguments[i], atoi(arguments[i + 1]), 1);
    puts(rd_kafka_mock_cluster_bootstraps(cluster));
    fflush(stdout);
    while (getchar() != EOF) {
    }
    rd_kafka_mock_cluster_destroy(cluster);
    rd_kafka_destroy(handle);
}
