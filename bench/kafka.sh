#!/usr/bin/env bash
# Messages a second into a table, beside kcat on the same topic: bench/kafka.sh [MESSAGES]. Neither's time to the first
# message counts. The cluster is played by build/release/kafka_cluster; kcat comes from the Debian package of that name.
set -euo pipefail
cd "$(dirname "$0")/.."
n=${1:-1000000}
build=build/release
fifo=$(mktemp -u) log=$(mktemp)
mkfifo "$fifo"
# A partition of that cluster keeps 5 MB, so there are many, and each message goes to any of them.
"$build/kafka_cluster" 1 t 80 <"$fifo" >"$log" 2>/dev/null &
exec 7>"$fifo"
trap 'exec 7>&-; rm -f "$fifo" "$log"' EXIT
until [ -s "$log" ]; do sleep 0.1; done
brokers=$(head -1 "$log")
awk -v n="$n" 'BEGIN{s=sprintf("%180s","");gsub(/ /,"x",s);for(i=0;i<n;++i)printf "{\"x\":%08d,\"s\":\"%s\"}\n",i,s}' |
    kcat -P -b "$brokers" -t t -X sticky.partitioning.linger.ms=0
theirs() { python3 -c "import time,subprocess,sys;a=time.time();subprocess.run(sys.argv[1:],stdout=subprocess.DEVNULL,check=True);print(time.time()-a)" kcat -q -C -b "$brokers" -t t -o beginning "$@"; }
first=$(theirs -c 1)
all=$(theirs -e)
ours=$("${VORLEN_BIN:-$build/vorlen}" -q <<Q
h:hopen(\`:vl:kafka:b;(\`\$("metadata.broker.list";"auto.offset.reset";"group.id"))!("$brokers";\`earliest;\`g))
.kafka.sub[h;\`t;(\`t;\`decode\`max_per_wake!(\`bytes;100000))]
while[not \`t in key\`.;.kafka.i.drain[h;100]]
a:.z.p;m:count t
while[(n:count t)<$n;if[0=.kafka.i.drain[h;5000];'"only ",string n]]
-1 string(.z.p-a)%1e9*($n-m)%$n;
Q
)
python3 -c "
n,a,b=$n,$all-$first,$ours
print(f'{n} messages of 200 bytes: vorlen {n/b:,.0f} a second, kcat {n/a:,.0f}: {a/b:.2f} times as many')"
