// A client of a cluster that one process plays.
#include "server.h"

namespace {

// Starts a process that plays the brokers and keeps it for the length of the test. The base is
// constructed before brokers, so line() can already read the address list that the process prints
// first.
struct cluster : running_process {
    const std::string brokers;

    cluster()
        : running_process({KAFKA_CLUSTER, "1", "prices", "2", "one", "1", "halves", "1"}, {.takes_input = true}),
          brokers(line()) {}
    // Puts the definition of open before the code and opens h as bob. The name given to open is
    // the consumer group too, so eve, fay and gil each read from the earliest message, whatever
    // others have read.
    std::string ask(const std::string& code) const {
        const std::string open = "open:{hopen(`$\":vl:kafka:\",string "
                                 "x;(`$(\"metadata.broker.list\";\"group.id\";\"auto.offset.reset\"))!(\"" +
                                 brokers + "\";x;`earliest))}\nh:open`bob\n";
        return run_code(open + code);
    }
};

} // namespace

TEST(kafka, lands_messages_in_tables_and_holds_what_fails) {
    const cluster kafka;
    // wait gives up after 199 drains and shows its last check, so a condition that never holds
    // prints 0b instead of hanging.
    const std::string code = R"(
wait:{[h;f]n:0;while[(not f[])&200>n+:1;.kafka.i.drain[h;500]];f[]}
.kafka.pub[h;`prices;`k1`k2`k3;("{\"x\":1,\"s\":\"a\"}";"{\"x\":2,\"s\":\"b\"}";"{\"x\":3,\"s\":\"c\"}")];.kafka.flush[h;60000];
.kafka.sub[h;`prices;`t]
wait[h]{3=@[{count get x};`t;0]}
exec s from `x xasc t
g:open`eve
.kafka.pub[g;`one;::;("{\"x\":1}";"nonsense";::;"{\"x\":2}";"{\"x\":\"a\"}")];.kafka.flush[g;60000];
told:();.kafka.errcb:{[client;code;reason]told,:enlist(client;code;reason`offset)}
.kafka.sub[g;`one;`u]
wait[g]{0<count told}
told
exec paused from .kafka.subs g
.kafka.sub[g;`one;(`u;`store_rejects`tombstones`types!(1b;`skip;enlist[`x]!enlist"j"))]
wait[g]{4=first exec lastoffset from .kafka.subs g}
exec error from reject_errors
value exec first rejected,first tombstones,first lastoffset,first paused from .kafka.subs g
exec lag from .kafka.offsets g
`:vl:kafka:eve:one/ upsert([]x:3 4;at:2024.05.06D07:08:09 0Np);
exec x from .kafka.read[g;(`one;enlist[`offset]!enlist 5 6)]
exec x from`:vl:kafka:eve:one/ where offset within 5 6,x>3
exec count i from`:vl:kafka:eve:prices/ where msgtime>=1969.12.31D23:59:59.999
told:();.kafka.errcb:{[client;code;reason]told,:enlist reason`error}
f:open`fay;.kafka.sub[f;`prices;{[rows;bad;about].duckdb.exec[.duckdb.main[];"selec"]}]
wait[f]{0<count told}
30#first told
.kafka.unsub[f;`prices];f:open`gil;told:();.kafka.pub[f;`halves;::;enlist"{\"px\":100}"];.kafka.flush[f;60000];
.kafka.sub[f;`halves;`halves]
wait[f]{1=@[{count get x};`halves;0]}
.kafka.pub[f;`halves;::;enlist"{\"px\":100.5}"];.kafka.flush[f;60000];
wait[f]{0<count told}
-1 first told;
`:vl:kafka:eve:prices/ upsert([]x:til 100001); / more than a producer's queue holds
@[.kafka.read g;`one;{54#x}]
.[.kafka.pub;(g;`one;`a`b;("aa";"bb";"cc"));::]
@[hopen;(`:vl:kafka:ann;enlist[`nope]!enlist 1);::]
hclose h
@[.kafka.offsets;`:vl:kafka:bob;::]
)";
    // Topic one gets five messages, offsets 0 to 4. The one at 1 is no JSON and pauses the first
    // subscription; with store_rejects it is counted along with offset 4, whose x is text. That
    // makes 2 rejected, 1 tombstone at offset 2, last offset 4 and no pause. The upsert of 3 and 4
    // then lands at offsets 5 and 6.
    EXPECT_EQ(kafka.ask(code), R"(1b
,"a"
,"b"
,"c"
1b
`:vl:kafka:eve `decode 1
,1b
1b
"parse: not JSON: \"nonsense\""
"type: x is \"a\", wanted j"
2
1
4
0b
,0
3 4
,4
3
1b
"duckdb: Parser Error: syntax e"
1b
1b
type: px is 100.5, wanted j; the option types, such as types:(enlist`px)!enlist"f", says it before the first message
"kafka: one partition 0 offset 1 does not decode (parse"
"kafka: pub has 2 keys for 3 payloads"
"kafka: No such configuration property: \"nope\""
"conn"
)");
}
