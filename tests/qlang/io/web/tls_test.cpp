// Encrypted connections, with certificates of our own making.
#include <filesystem>
#include <fstream>

#include "server.h"
#include "temporary_folder.h"

namespace {

// An authority that everybody here trusts, and what it has signed.
struct tls : testing::Test {
    // Tests encrypted connections between real processes, with certificates that openssl makes
    // once for the whole suite in this folder. options() puts the server's settings into the
    // environment and must therefore run before the server starts, which it does as an argument of
    // the constructor. q() and fetch() play the client in a process of its own, while the openssl
    // command stands in where a test needs raw messages or a client certificate.
    static inline std::string folder;

    static void SetUpTestSuite() {
        // Being static, the folder outlives this function and stays until the program ends.
        static const temporary_folder own;
        folder = own + "/";
        // An authority signs itself; signed() makes a key and a request and has the named
        // authority sign it for the given hosts. A lifetime of -1 days gives a certificate that
        // has already expired. The one called good is the only one that also names 127.0.0.1.
        const char* script = R"(
key() { name=$1; shift; openssl req -newkey ec -pkeyopt ec_paramgen_curve:prime256v1 -nodes -keyout $name.key "$@"; }
authority() { key $1 -x509 -out $1.pem -days 2 -subj /CN=$1; }
signed() { # NAME AUTHORITY HOSTS DAYS
    key $1 -out $1.csr -subj /CN=$1
    echo "subjectAltName=$3" >$1.ext
    openssl x509 -req -in $1.csr -CA $2.pem -CAkey $2.key -CAcreateserial -extfile $1.ext -out $1.pem -days $4
}
authority ours
authority foreign
signed good ours DNS:localhost,IP:127.0.0.1 2
signed expired ours DNS:localhost -1
signed other_host ours DNS:example.org 2
signed stranger foreign DNS:localhost 2
)";
        // With -e the shell stops at the first command that fails, and the status below shows it.
        const process_outcome made = run_process({"sh", "-ec", script}, "", {.directory = folder});
        ASSERT_EQ(made.status, 0) << made.output;
    }
    // The variables are set in the test process itself, so servers started by later suites would
    // inherit them.
    static void TearDownTestSuite() {
        for (const char* name : {"VORLEN_SSL_CERT_FILE", "VORLEN_SSL_KEY_FILE", "VORLEN_SSL_CA_CERT_FILE"})
            unsetenv(name);
    }

    // The server's side lies in our own environment while it starts.
    static std::vector<std::string> options(const std::string& name, const std::string& mode = "1") {
        setenv("VORLEN_SSL_CERT_FILE", (folder + name + ".pem").c_str(), 1);
        setenv("VORLEN_SSL_KEY_FILE", (folder + name + ".key").c_str(), 1);
        setenv("VORLEN_SSL_CA_CERT_FILE", (folder + "ours.pem").c_str(), 1);
        return {"-E", mode};
    }
    // What a program without these settings, but with others, answers.
    static std::string q(const std::string& code, std::vector<std::string> environment = {}) {
        // Added last, this is a default: a test that passes its own authority file in environment
        // overrides it.
        environment.push_back("VORLEN_SSL_CA_CERT_FILE=" + folder + "ours.pem"); // the first one of a name holds
        return run_code(code, {.environment = environment});
    }
    static std::string fetch(const server& from, const std::string& host) {
        return "@[.Q.hg;\"https://" + host + ":" + from.port + "/\";{x}]";
    }
};

// The length is given because the text ends with a zero byte, at which the constructor without a
// length would stop.
const std::string login("ann:\3\0", 6);
std::string message(char type, const std::string& text) { // in q's own protocol
    // The 14 bytes are a head of 8, a type byte, an attribute byte and the 4 bytes of the length;
    // "exit 0" thus makes a message of 20.
    const uint32_t length = uint32_t(text.size()), whole = length + 14;
    std::string bytes = {1, type, 0, 0};
    bytes.append(reinterpret_cast<const char*>(&whole), 4).append("\x0a\0", 2);
    return bytes.append(reinterpret_cast<const char*>(&length), 4) + text;
}

constexpr const char* answers = ".z.ph:{.h.hy[`txt]\"secret\"}";

} // namespace

// The server takes up new files while it runs.
TEST_F(tls, trusts_only_the_hosts_own_certificate) {
    const auto use = [](const std::string& name) {
        for (const char* part : {".pem", ".key"})
            std::filesystem::copy_file(folder + name + part, folder + "live" + part,
                                       std::filesystem::copy_options::overwrite_existing);
    };
    // The server is started with the name "live", so these files must exist before it.
    use("good");
    const server s(answers, options("live"));
    for (const char* host : {"localhost", "127.0.0.1"}) EXPECT_EQ(q(fetch(s, host)), "\"secret\"\n") << host;
    EXPECT_EQ(q(fetch(s, "localhost"), {"VORLEN_SSL_CA_CERT_FILE=" + folder + "foreign.pem"}), "\"conn\"\n");
    for (const char* name : {"expired", "other_host", "stranger"}) {
        use(name);
        EXPECT_NE(q(fetch(s, "localhost") + ";.vl.tlsinfo[]`last_error").find("verify failed"), std::string::npos)
            << name;
        // Without verification the same certificate is accepted, so the failure above came from
        // the check and not from a broken server.
        EXPECT_EQ(q(fetch(s, "localhost"), {"SSL_VERIFY_SERVER=NO"}), "\"secret\"\n") << name;
    }
}

TEST_F(tls, serves_plain_and_encrypted_clients_on_one_port) {
    server s(".z.ph:{.h.hy[`txt]string[`PROTOCOL in key .z.e],\" \",x 0};.z.pp:{.h.hy[`txt]string count x 0}",
             options("good"));
    // One says nothing and the other just the first four bytes of a TLS record, so the server
    // cannot finish with either while it serves the rest.
    const stranger silent(s), half(s), quick(s); // nobody waits for the first two
    half.say("\x16\x03\x01\x02");
    // The first byte may come late, though not after seconds.
    for (const stranger* one : {&quick, &silent}) {
        one->say("GET / HTTP/1.0\r\n\r\n");
        EXPECT_NE(one->hear(1 << 20).find("HTTP/1.1 200"), std::string::npos);
    }
    EXPECT_EQ(s.ask("h\"count .z.e\""), "0\n");
    // .z.e has a PROTOCOL for encrypted connections alone, so the leading 1 or 0 tells how the
    // request came in.
    EXPECT_EQ(q(".Q.hg\"https://localhost:" + s.port + "/a\""), "\"1 a\"\n");
    EXPECT_EQ(q(".Q.hg\"http://localhost:" + s.port + "/a\""), "\"0 a\"\n");
    // More than any buffer between us holds, in both directions.
    EXPECT_EQ(q(".Q.hp[\"https://localhost:" + s.port + "/\";\"text/plain\";30000000#\"a\"]"), "\"30000000\"\n");
    s.ask("h\".z.ph:{.h.hy[`txt]20000000#\\\"abc\\\"}\"");
    EXPECT_EQ(q("(20000000#\"abc\")~.Q.hg\"https://localhost:" + s.port + "/\""), "1b\n");
    EXPECT_TRUE(half.sent_away());
}

// Two threads send, and one of them reads.
TEST_F(tls, carries_many_messages_both_ways_at_once) {
    const server s("", options("good"));
    std::string input = login;
    for (int i = 0; i < 50; ++i) {
        // Each message makes the server send one back, so answers flow while requests still
        // arrive.
        for (int k = 0; k < 400; ++k) input += message(0, "neg[.z.w]100#0x61");
        input += message(0, "neg[.z.w]100000#0x61");
    }
    const std::string client =
        "openssl s_client -quiet -CAfile ours.pem -connect localhost:" + s.port + " 2>/dev/null|wc -c";
    EXPECT_EQ(run_process({"sh", "-c", client}, input + message(0, "exit 0"), {.directory = folder}).output,
              std::to_string(1 + 20'000 * 114 + 50 * 100'014) + "\n");
}

TEST_F(tls, turns_plain_clients_away) {
    const server s(answers, options("good", "2"));
    const stranger plain(s);
    plain.say("GET / HTTP/1.0\r\n\r\n");
    EXPECT_EQ(plain.hear(100), "");
    EXPECT_EQ(q(fetch(s, "localhost")), "\"secret\"\n");
}

TEST_F(tls, asks_clients_for_certificates) {
    setenv("SSL_VERIFY_CLIENT", "YES", 1);
    const server s("", options("good"));
    // The server took its copy of the environment when it started, and servers of other tests must
    // not ask for certificates.
    unsetenv("SSL_VERIFY_CLIENT");
    const auto client = [&](const std::string& identity) {
        const std::string input = login + message(1, ".z.e[`CERT]`SUBJECT") + message(0, "exit 0");
        return run_process({"sh", "-c",
                            "openssl s_client -quiet -CAfile ours.pem -connect localhost:" + s.port + identity +
                                " 2>/dev/null"},
                           input, {.directory = folder})
            .output;
    };
    EXPECT_EQ(client(""), "");
    EXPECT_EQ(client(" -cert stranger.pem -key stranger.key"), "");
    // This client has to come last: its "exit 0" gets through and ends the server, while those of
    // the two refused clients do not.
    EXPECT_NE(client(" -cert good.pem -key good.key").find("/CN=good"), std::string::npos);
}
