// Calls and the entries of dictionaries beside the same programs in Lua 5.4 (Debian package lua5.4), whose own
// process measures them in the same run; and verbs whose time has to grow with the number of columns or levels.
#include <algorithm>
#include <ctime>
#include <string>

#include "measure.h"
#include "qlang/run/evaluation.h"
#include "qlang/session/startup.h"
#include "scripts.h"

namespace {

constexpr int runs = 10;

const struct {
    const char *what, *q, *lua;
} programs[] = {
    {"fib 30, by .z.s", "{$[x<2;x;.z.s[x-1]+.z.s x-2]}30", "fib(30)"},
    {"fib 30, by name", "fib 30", "fib(30)"},
    {"a function of three arguments, in a local", "{g:{x+y+z};i:0;while[i<1000000;i:g[i;1;0]]}0",
     "local g=function(x,y,z) return x+y+z end local i=0 while i<1000000 do i=g(i,1,0) end"},
    {"d[`b]:i", "{d:`a`b`c!1 2 3;i:0;while[i<1000000;d[`b]:i;i+:1]}0",
     "local d={a=1,b=2,c=3} local i=0 while i<1000000 do d.b=i i=i+1 end"},
    {"d[`b]+:i", "{d:`a`b`c!1 2 3;i:0;while[i<1000000;d[`b]+:i;i+:1]}0",
     "local d={a=1,b=2,c=3} local i=0 while i<1000000 do d.b=d.b+i i=i+1 end"},
    {"d[k]:i, k one of 1,000", "{k:x;d:k!til 1000;i:0;while[i<1000000;d[k i mod 1000]:i;i+:1]}s",
     "local k,d=s,{} for i=1,1000 do d[k[i]]=i end local i=0 while i<1000000 do d[k[i%1000+1]]=i i=i+1 end"},
    {"d[`b]:i beside a text", "{d:`a`b`c!(`x;2;\"text\");i:0;while[i<1000000;d[`b]:i;i+:1]}0",
     "local d={a='x',b=2,c='text'} local i=0 while i<1000000 do d.b=i i=i+1 end"},
    {"s+:d`b", "{d:`a`b`c!1 2 3;i:s:0;while[i<1000000;s+:d`b;i+:1]}0",
     "local d={a=1,b=2,c=3} local i,s=0,0 while i<1000000 do s=s+d.b i=i+1 end"},
    {"a global d[`b]:i", "i:0;while[i<1000000;d[`b]:i;i+:1]", "i=0 while i<1000000 do d.b=i i=i+1 end"},
    {"s:s+i*i", "{s:0;i:0;while[i<3000000;s:s+i*i;i:i+1]}0", "local s,i=0,0 while i<3000000 do s=s+i*i i=i+1 end"},
    {"count string[i],\"-\"", "{n:0;i:0;while[i<300000;n+:count string[i],\"-\";i+:1]}0",
     "local n,i=0,0 while i<300000 do n=n+#(tostring(i)..'-') i=i+1 end"},
    {"d[`$string i mod 500]:i", "{d:(0#`)!0#0;i:0;while[i<300000;d[`$string i mod 500]:i;i+:1]}0",
     "local d,i={},0 while i<300000 do d[tostring(i%500)]=i i=i+1 end"},
    {"v[i div 1000]+:i", "{v:1000#0;i:0;while[i<1000000;v[i div 1000]+:i;i+:1]}0",
     "local v,i={},0 for k=0,999 do v[k]=0 end while i<1000000 do local k=i//1000 v[k]=v[k]+i i=i+1 end"},
    {"count, first, sqrt", "{v:1 2 3;n:0f;i:0;while[i<1000000;n+:sqrt[i]+count[v]-first v;i+:1]}0",
     "local v,n,i={1,2,3},0,0 while i<1000000 do n=n+math.sqrt(i)+#v-v[1] i=i+1 end"},
    {"100,000 new entries", "{d:(0#`)!0#0;i:0;while[i<100000;d[x i]:i;i+:1]}many",
     "local d={} for i=1,100000 do d[many[i]]=i end"},
    {"a global s+:i*i", "i:total:0;while[i<500000;total+:i*i;i+:1]",
     "i=0 total=0 while i<500000 do total=total+i*i i=i+1 end"},
    {"a global l,:i", "l:0#0;i:0;while[i<300000;l,:i;i+:1]", "l={} i=0 while i<300000 do l[#l+1]=i i=i+1 end"},
    {"a global v[i mod 1000]+:1", "v:1000#0;i:0;while[i<300000;v[i mod 1000]+:1;i+:1]",
     "v={} for k=1,1000 do v[k]=0 end i=0 while i<300000 do local k=i%1000+1 v[k]=v[k]+1 i=i+1 end"},
    {"a counter in a function", "n:0;i:0;while[i<300000;add i;i+:1]", "n=0 i=0 while i<300000 do add(i) i=i+1 end"},
    {"collatz", "{m:0;i:1;while[i<10000;n:i;c:0;while[n<>1;n:$[n mod 2;1+3*n;n div 2];c+:1];m|:c;i+:1];m}0",
     "local m=0 for i=1,9999 do local n,c=i,0 while n~=1 do if n%2~=0 then n=1+3*n else n=n//2 end c=c+1 end if c>m "
     "then m=c end end"},
    {"sieve", "{n:200000;s:n#1b;i:2;while[n>i*i;if[s i;j:i*i;while[j<n;s[j]:0b;j+:i]];i+:1];sum s}0",
     "local n=200000 local s={} for i=0,n-1 do s[i]=true end local i=2 while i*i<n do if s[i] then local j=i*i while "
     "j<n do s[j]=false j=j+i end end i=i+1 end"},
    {"binary search",
     "{v:2*til 10000;i:n:0;while[i<30000;a:0;b:9999;while[a<b;m:(a+b)div 2;$[v[m]<i;a:m+1;b:m]];n+:a;i+:1];n}0",
     "local v={} for i=0,9999 do v[i]=2*i end local n=0 for i=0,29999 do local a,b=0,9999 while a<b do local "
     "m=(a+b)//2 if v[m]<i then a=m+1 else b=m end end n=n+a end"},
    {"product of matrices",
     "{n:60;a:b:(n;n)#til "
     "n*n;c:(n;n)#0;i:0;while[i<n;j:0;while[j<n;k:s:0;while[k<n;s+:a[i;k]*b[k;j];k+:1];c[i;j]:s;j+:1];i+:1];c}0",
     "local n=60 local a,b,c={},{},{} for i=1,n do a[i],b[i],c[i]={},{},{} for j=1,n do a[i][j]=i*n+j b[i][j]=i*n+j "
     "end end for i=1,n do for j=1,n do local s=0 for k=1,n do s=s+a[i][k]*b[k][j] end c[i][j]=s end end"},
    {"edit distance",
     "{[a;b]m:count a;n:count b;d:til n+1;i:1;while[i<=m;p:d;d[0]:i;j:1;while[j<=n;d[j]:(1+d[j-1])&(1+p "
     "j)&p[j-1]+a[i-1]<>b[j-1];j+:1];i+:1];last d}[300#letters;300#reverse letters]",
     "local a,b=letters:sub(1,300),letters:reverse():sub(1,300) local m,n=#a,#b local d={} for j=0,n do d[j]=j end for "
     "i=1,m do local p=d d={[0]=i} for j=1,n do local c=a:byte(i)~=b:byte(j) and 1 or 0 "
     "d[j]=math.min(1+d[j-1],1+p[j],p[j-1]+c) end end"},
    {"insertion sort",
     "{x:x;i:1;while[i<count x;v:x i;j:i-1;while[$[j>=0;x[j]>v;0b];x[j+1]:x j;j-:1];x[j+1]:v;i+:1];x}reverse til 400",
     "local x={} for i=1,400 do x[i]=400-i end for i=2,#x do local v=x[i] local j=i-1 while j>=1 and x[j]>v do "
     "x[j+1]=x[j] j=j-1 end x[j+1]=v end"},
    {"vowels of a text", "{n:i:0;while[i<count x;if[x[i]in\"aeiou\";n+:1];i+:1];n}letters",
     "local v={a=1,e=1,i=1,o=1,u=1} local n=0 for i=1,#letters do if v[letters:sub(i,i)] then n=n+1 end end"},
    {"a queue", "{q:til 100;i:s:0;while[i<200000;s+:first q;q:1_q;q,:i;i+:1];s}0",
     "local q={} for i=0,99 do q[i+1]=i end local h,t,s=1,100,0 for i=0,199999 do s=s+q[h] q[h]=nil h=h+1 t=t+1 q[t]=i "
     "end"},
    {"a lambda under each", "{$[x mod 2;3*x;x div 2]}each til 500000",
     "local r={} local f=function(x) if x%2~=0 then return 3*x else return x//2 end end for i=0,499999 do r[i+1]=f(i) "
     "end"},
    {"a text of numbers", "{s:\"\";i:0;while[i<100000;s,:string i;i+:1];s}0",
     "local t={} for i=0,99999 do t[#t+1]=tostring(i) end local s=table.concat(t)"},
    {"\",\"vs text", "{i:n:0;while[i<50000;n+:count\",\"vs\"alpha,beta,gamma,12\";i+:1];n}0",
     "local n=0 for i=0,49999 do local t={} for w in ('alpha,beta,gamma,12'):gmatch('[^,]+') do t[#t+1]=w end n=n+#t "
     "end"},
    {"ssr", "{i:n:0;while[i<50000;n+:count ssr[\"hello world\";\"o\";\"0\"];i+:1];n}0",
     "local n=0 for i=0,49999 do n=n+#(string.gsub('hello world','o','0')) end"},
};

// Both sides measure the processor's time: others may be at work.
double seconds_of(const char* text) {
    const std::clock_t start = std::clock();
    keep(q_eval_text(text));
    return double(std::clock() - start) / CLOCKS_PER_SEC;
}

std::string lua_script() {
    std::string script = R"(
local function fib(x) if x<2 then return x end return fib(x-1)+fib(x-2) end
s,many,d={},{},{a=1,b=2,c=3}
letters=('the quick brown fox jumps over the lazy dog '):rep(6818)
function add(x) n=n+x end
for i=1,1000 do s[i]='k'..i end
for i=1,100000 do many[i]='k'..i end
local function run(what,f) local t=os.clock() f() print(what..'\t'..os.clock()-t) end
)";
    for (const auto& p : programs) script += std::string("run('") + p.what + "',function() " + p.lua + " end)\n";
    return script;
}

// Ten times as many columns or levels take about ten times as long.
void grows(const char* what, const char* prepare, const char* text, int small) {
    double seconds[2];
    for (int i : {0, 1}) {
        keep(q_eval_text(std::string("n:") + std::to_string(i ? 10 * small : small) + ";" + prepare));
        seconds[i] = 1e99;
        for (int run = 0; run < 5; ++run) seconds[i] = std::min(seconds[i], seconds_of(text));
    }
    compare(what, seconds[1], "a tenth, 10 times", 10 * seconds[0]);
}

} // namespace

int main(int argc, char** argv) {
    if (!q_runtime_create(argc, argv)) return 1;
    for (const char* text :
         {"fib:{$[x<2;x;fib[x-1]+fib x-2]}", "s:`$\"k\",/:string 1+til 1000", "many:`$\"k\",/:string 1+til 100000",
          "d:`a`b`c!1 2 3", "add:{n+:x}", "letters:299992#\"the quick brown fox jumps over the lazy dog \""}) {
        if (q_eval_text(text).failed()) return 1;
    }
    // In turns, so that both meet the same disturbances.
    quickest lua, ours;
    const std::string script = lua_script();
    for (int i = 0; i < runs; ++i) {
        lua.add_from("lua5.4", script);
        for (const auto& p : programs) ours.add(p.what, seconds_of(p.q));
    }
    for (const auto& p : programs) compare(p.what, ours[p.what], "Lua", lua[p.what]);

    const char* wide = "t:flip(`$\"c\",/:string til n)!n#enlist 1 2";
    grows("t,t with 100,000 columns", wide, "t,t", 10000);
    grows("t uj t with 100,000 columns", wide, "t uj t", 10000);
    grows("1,000 enlists of 1,000 levels", "d:1;do[n;d:(enlist`a)!enlist d]", "do[1000;enlist d]", 100);
    q_runtime_destroy();
}
