#!/usr/bin/env bash
# A partition of that cluster holds 5 MB, so there are many. Messages a second into a table, beside kcat on the same topic: bench/kafka.sh [MESSAGES]. The cluster is played by
# build/release/kafka_cluster; kcat comes from the Debian package of that name.
set -euo pipefail
cd "$(dirname "$0")/.."
n=${1:-1000000}
build=build/release
fifo=$(mktemp -u) log=$(mktemp)
mkfifo "$fifo"
"$build/kafka_cluster" 1 t 80 <"$fifo" >"$log" 2>/dev/null &
exec 7>"$fifo"
trap 'exec 7>&-; rm -f "$fifo" "$log"' EXIT
until [ -s "$log" ]; do sleep 0.1; done
brokers=$(head -1 "$log")
awk -v n="$n" 'BEGIN{s=sprintf("%180s","");gsub(/ /,"x",s);for(i=0;i<n;++i)printf "{\"x\":%08d,\"s\":\"%s\"}\n",i,s}' |
    kcat -P -b "$brokers" -t t
seconds() { python3 -c "import time,subprocess,sys;a=time.time();subprocess.run(sys.argv[1:],stdout=subprocess.DEVNULL,check=True);print(time.time()-a)" "$@"; }
theirs=$(seconds kcat -q -C -b "$brokers" -t t -o beginning -e)
ours=$("$build/vorlen" -q <<Q
h:hopen(\`:vl:kafka:b;(\`\$("metadata.broker.list";"auto.offset.reset";"group.id"))!("$brokers";\`earliest;\`g))
n:0;rows:{n+:count x}
.kafka.sub[h;\`t;(\`t;\`decode\`max_per_wake!(\`bytes;100000))]
while[not \`t in key\`.;.kafka.i.drain[h;100]]
a:.z.p;m:count t
do[300;if[$n>count t;.kafka.i.drain[h;1000]]]
-1 string(.z.p-a)%1e9*($n-m)%$n;
Q
)
python3 -c "
n,a,b=$n,$theirs,$ours
print(f'{n} messages of 200 bytes: vorlen {n/b:,.0f} a second, kcat {n/a:,.0f}: {a/b:.2f} times as many')"
