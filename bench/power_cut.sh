#!/usr/bin/env bash
# A table, a vector and a journal grow on a file system of their own, and copies of it, taken meanwhile, are what a power cut
# leaves. Each copy is mounted and read: it must open, hold nothing but what was written, and lack at most the last second.
# Needs the right to mount.
#   tools/build release vorlen && bench/power_cut.sh [ext4|xfs] [COPIES]
set -euo pipefail
system=${1:-ext4} copies=${2:-8} vorlen=$(realpath "${VORLEN_BIN:-$(dirname "$0")/../build/release/vorlen}")
cd "$(mktemp -d)"
trap 'umount disk left 2>/dev/null || true; rm -rf "$PWD"' EXIT
mkdir disk left
truncate -s $([ "$system" = xfs ] && echo 400M || echo 64M) image
"mkfs.$system" -q image
mount -o loop image disk

cat > model.q <<'Q'
rows:{i:x+til y;([]id:i;s:`$"s",/:string i div 500;n:{(x mod 7)#string x}each i;f:.5*i)}
entry:{(`upd;x;(x mod 9)#x)}
Q
cat > write.q <<'Q'
\l model.q
`:disk/t/ set rows[0;1000];`:disk/v set til 1000;`:disk/j set entry each til 1000;
system"sync -f disk/t";
n:1000;record:hopen`:log;end:.z.p+0D00:00:01*"J"$first .z.x
while[.z.p<end;k:rand 1 1 1 3 50;`:disk/t/ upsert rows[n;k];`:disk/v upsert n+til k;
  {`:disk/j upsert enlist entry x}each n+til k;n+:k;neg[record]string["j"$.z.p]," ",string n]
\\
Q
cat > read.q <<'Q'
\l model.q
record:flip`time`rows!("JJ";" ")0:`:log;moment:("J"$first .z.x)-946684800000000000
found:@[;::;{`$x}]each({t:get`:left/t/;$[t~rows[0;count t];count t;`wrong]};{v:get`:left/v;$[v~til count v;count v;`wrong]};
  {n:first -11!(-2;`:left/j);$[(n#get`:left/j)~entry each til n;n;`wrong]});
missing:{$[-11h=type x;0n;count t:exec time from record where rows>x,time<=moment;1e-9*moment-first t;0f]}each found
goes:@[{`:left/t/ upsert rows[x;1];get[`:left/t/]~rows[0;x+1]};first found;{`$x}]
-1 .Q.s1`table`vector`journal!found;-1"  seconds missing: ",.Q.s1[missing],"  takes more: ",.Q.s1 goes;
\\
Q
"$vorlen" write.q $((copies * 3 / 2 + 2)) < /dev/null &
writer=$!
sleep 1
for ((i = 1; i <= copies; i++)); do
    sleep 1.$((RANDOM % 9))
    date +%s%N > "time$i"
    kill -STOP $writer # all blocks of the copy are of the same moment
    sleep 0.1
    cp --sparse=always image "copy$i"
    kill -CONT $writer
done
wait $writer
for ((i = 1; i <= copies; i++)); do
    mount -o "loop$([ "$system" = xfs ] && echo ,nouuid)" "copy$i" left
    TAL_MACHINE_START=another "$vorlen" read.q "$(cat "time$i")" < /dev/null
    umount left
    rm "copy$i"
done
