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
    for (const char* text : {"fib:{$[x<2;x;fib[x-1]+fib x-2]}", "s:`$\"k\",/:string 1+til 1000",
                             "many:`$\"k\",/:string 1+til 100000", "d:`a`b`c!1 2 3"}) {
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
