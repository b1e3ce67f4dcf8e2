/ Which part of a q select DuckDB can run, as .sql has it, with the same answer: q's nulls are least and equal, its
/ floats are compared with a tolerance, its whole numbers wrap.

/ Columns that both sides compare, order and add up alike
.sql.i.CLASS:([logical:`int16`int32`int64`int8`uint16`uint32`float32`float64`bool`symbol`date`month`timestamp`timespan`char`timestampus,
    `timestamptz`decimalfloat;
  dtype:(`SMALLINT`INTEGER`BIGINT`TINYINT`USMALLINT`UINTEGER`FLOAT`DOUBLE`BOOLEAN`VARCHAR`DATE`DATE`TIMESTAMP_NS`BIGINT`VARCHAR`TIMESTAMP,
    `$"TIMESTAMP WITH TIME ZONE"),`DECIMAL]
  class:`int`int`int`int`int`int`float`float`bool`symbol`temporal`temporal`temporal`temporal`char`micros`micros`float;letter:"hijhijefbsdmpncppf")
.sql.i.classes:{[schema](schema`col)!.sql.i.class'[schema`logical;schema`dtype]}
.sql.i.class:{[l;d]
  if[(l in``decimalfloat)&d like"DECIMAL(*"; / of up to 15 digits DuckDB makes the same float
    if[(16>digits 0)&0<last digits:"J"$","vs -1_8_d;l:`decimalfloat;d:"DECIMAL"]];
  ((1#`logical)!1#l),.sql.i.CLASS(l;`$d)}

/ The verbs as a select has them, once its names are resolved
.sql.i.fns:{{$[-11h=type f:first first value last 5#parse"select a:(",x,")from t";get f;f]}each";"vs x}
.sql.i.COMPARE:.sql.i.fns"x=y;x<>y;x<y;x>y;x<=y;x>=y"
.sql.i.MIRRORED:0 1 3 2 5 4
.sql.i.HEADS:.sql.i.words"=|<>|<|>|<=|>="
.sql.i.LOGIC:.sql.i.fns"x&y;x|y"
.sql.i.WORDS:`not`null`in`within`count`xbar!.sql.i.fns"not x;null x;x in y;x within y;count x;x xbar y"
.sql.i.SUMS:.sql.i.fns"x+y;x-y;x*y;x%y;neg x"
.sql.i.SIGNS_OF:.sql.i.words"+|-|*|/|-"
.sql.i.LIKE:first .sql.i.fns"x like y"
.sql.i.CAST:first .sql.i.fns"x$y"
.sql.i.VERBS:.sql.i.COMPARE,.sql.i.LOGIC,value 4#.sql.i.WORDS
.sql.i.has:{any x~/:y}
/ Where a verb stands among others. What is applied may also be a list or dictionary, which ? would take apart
.sql.i.which:{[verbs;f](verbs~\:f)?1b}

/ Values become parameters $vl1, $vl2 ..., so that no text of theirs is ever SQL
.sql.i.values:enlist(::)
.sql.i.param:{.sql.i.values,:enlist x;`$"$vl",string -1+count .sql.i.values}

.sql.i.is_apply:{$[0h=type x;1<count x;0b]}
.sql.i.literal:{$[(type[x]in 0 11h)&1=count x;first x;x]}
/ Whether a literal can be compared with a column of this class
.sql.i.fits:{[c;x]
  t:type x;k:c`class;
  $[k=`int;t in -5 -6 -7h;k=`float;t in -5 -6 -7 -8 -9h;k=`symbol;t=-11h;t=neg .Q.t?c`letter]}
.sql.i.fit_all:{[c;x]$[0h<type x;.sql.i.fits[c;first 0#x];0b]}
.sql.i.null_of:{[c]first 0#$[`bool=c`class;0b;(c`letter)$()]}
.sql.i.NAN:(`cast;`DOUBLE;enlist`NaN)
.sql.i.is_null:{[c;x]
  also:`symbol`float!(enlist`;.sql.i.NAN);
  $[c[`class]in key also;(`or;(`$"=";x;also c`class);(`$"is null";x));(`$"is null";x)]}

/ A term keeps rows where the column is null when q's verb says so of that null: SQL itself never does
.sql.i.with_nulls:{[c;x;keeps;term]$[keeps;(`or;term;.sql.i.is_null[c;x]);term]}

/ m xbar x: SQL's remainder has the sign of x
.sql.i.xbar:{[m;x]
  op:{[h;x;y](`$h;x;y)};
  op["-";x;op["%";op["+";op["%";x;m];m];m]]}
/ What is calculated from a date or timestamp, and what that is of infinite ones
.sql.i.with_ends:{[x;ends;finite]
  e:.sql.i.param each ends;
  (`if;(`isinf;x);(`if;(`$">";x;(`cast;`DATE;enlist`$"2000-01-01"));e 0;e 1);finite)}
/ What a date or timestamp tells: x.month and `month$x. DuckDB would round nanoseconds on the way to a date, and knows no
/ parts of an infinite one
.sql.i.part:{[classes;x;part]
  if[not(c:classes x)[`letter]in"dp";:()];
  if[4<i:`date`month`year`mm`dd?part;:()];
  day:$[is_date:c[`letter]="d";x;(`cast;`DATE;(`make_timestamp_ns;.sql.i.xbar["j"$1D](`epoch_ns;x)))];
  finite:$[i=0;day;i=1;(`cast;`DATE;(`date_trunc;enlist`month;day));(`cast;`INTEGER;(`year`month`day i-2;day))];
  ($[is_date&i=0;x;.sql.i.with_ends[x;part$$[is_date;0W -0Wd;0W -0Wp];finite]];`logical`class`letter!$[i<2;(part;`temporal;"dm"i);(`int32;`int;"i")])}
/ A column, or numbers that are calculated from columns: (SQL;its class), or ()
.sql.i.side:{[classes;x]
  if[-11h=type x;:$[`decimalfloat=(c:classes x)`logical;((`cast;`DOUBLE;x);@[c;`logical;:;`float64]);
    not null c`class;(x;c);2=count at:` vs x;.sql.i.part[classes;at 0;at 1];()]];
  if[.sql.i.is_cast x;:.sql.i.part[classes;x 2;$[-10h=type x 1;`date`month"dm"?x 1;first x 1]]];
  if[not .sql.i.is_apply x;
    if[not(type x)in -5 -6 -7 -9h;:()];
    :$[null x;();(.sql.i.param x;`class`letter!($[-9h=type x;`float;`int];.Q.t neg type x))]];
  verb:.sql.i.which[.sql.i.SUMS;x 0];
  if[(verb=5)|not count[x]=3 3 3 3 2 0 verb;:()];
  a:.sql.i.side[classes]each 1_x;
  if[any()~/:a;:()];
  k:a[;1]@\:`class;l:a[;1]@\:`letter;
  if[("e"in l)|not all k in`int`float;:()];
  if[(verb<3)&all"h"=l;a[0;0]:(`cast;`INTEGER;a[0;0]);l:"i"]; / two shorts are an int together
  if[(verb<>3)&all k=`int;:(enlist[.sql.i.SIGNS_OF verb],a[;0];`class`letter`logical!(`int;max l;("hij"!`int16`int32`int64)max l))];
  (enlist[.sql.i.SIGNS_OF verb],.sql.i.double'[a[;0];l];`class`letter`logical!(`float;"f";`float64))}
.sql.i.is_cast:{
  $[.sql.i.is_apply x;$[(x[0]~.sql.i.CAST)&3=count x;(-11h=type x 2)&any x[1]~/:("d";"m";enlist`date;enlist`month);0b];0b]}
.sql.i.double:{[x;letter]$[letter="f";x;(`cast;`DOUBLE;x)]}

/ q compares floats with a tolerance, SQL does not. Two numbers between which the verb changes its mind come closer
/ until nothing is between them
.sql.i.edge:{[f;v;near]60{[f;v;at]m:.5*sum at;$[f[m;v]~f[at 0;v];(m;at 1);(at 0;m)]}[f;v]/near}
.sql.i.float_term:{[x;verb;v]
  null_x:.sql.i.is_null[(enlist`class)!enlist`float;x];
  if[null v;:$[verb=0;null_x;verb=1;(`not;null_x);()]];
  if[0w=abs v;:()];
  near:v+(-1 0 1f)*$[v=0;5e-324;1e-9*abs v];
  if[verb<2;
    equal:.sql.i.COMPARE 0;
    e:.sql.i.param each(last .sql.i.edge[equal;v;near 0 1];first .sql.i.edge[equal;v;near 1 2]);
    :$[verb;(`or;(`$"<";x;e 0);(`$">";x;e 1);null_x);(`between;x;e 0;e 1)]];
  e:.sql.i.edge[.sql.i.COMPARE verb;v;near 0 2];
  $[verb in 3 5;(`between;x;.sql.i.param e 1;.sql.i.param 0w);(`or;(`$"<=";x;.sql.i.param e 0);null_x)]}

/ Microseconds reach further than q's timestamps: what is out of its range is null here
.sql.i.micros_term:{[c;x;verb;v]
  if[any(null v)|v in -0W 0Wp;:()];
  at:$[zoned:`timestamptz=c`logical;{(`make_timestamptz;.sql.i.param 946684800000000+x div 1000)};{(`cast;`TIMESTAMP;.sql.i.param"p"$x)}];
  below:1000 xbar"j"$v;whole:below="j"$v;
  if[verb=6;:(`between;x;at below[0]+1000*not whole 0;at below 1)];
  most:at 8276687236854775000;forever:(`cast;`TIMESTAMP`TIMESTAMPTZ zoned;enlist`infinity);
  if[verb<2;:$[whole;(`$("=";"is distinct from")verb;x;at below);()]];
  from:at below+1000*not whole&verb in 2 5;
  $[verb in 3 5;(`and;(`$">=";x;from);(`or;(`$"<=";x;most);(`$"=";x;forever)));
    (`or;(`$"<";x;from);(`$"is null";x);(`and;(`$">";x;most);(`$"<>";x;forever)))]}

/ In place of a sum that is null. DuckDB solves x+1>2 to x>1, which is another answer where x+1 overflows, but not that
.sql.i.LEAST:(`cast;`BIGINT;enlist`$"-9223372036854775808")
/ A condition as SQL has it; () for one that only q can tell
.sql.i.term:{[classes;x]
  if[-11h=type x;:$[`bool=classes[x]`class;(`$"=";x;1b);()]];
  if[not .sql.i.is_apply x;:()];
  f:x 0;a:1_x;
  if[.sql.i.has[f;.sql.i.LOGIC]&2=count a;
    t:.sql.i.term[classes]each a;
    :$[any()~/:t;();enlist[`and`or .sql.i.LOGIC?f],t]];
  if[f~.sql.i.WORDS`not;:$[()~t:.sql.i.term[classes;a 0];();(`not;(`coalesce;t;0b))]];
  if[f~.sql.i.WORDS`null;
    if[not -11h=type a 0;:()];
    :$[(c:classes a 0)[`class]in`int`float`symbol`temporal;.sql.i.is_null[c;a 0];()]];
  if[2<>count a;:()];
  $[f~.sql.i.LIKE;.sql.i.like[classes;a 0;a 1];.sql.i.compare[classes;f;a]]}
/ What a column, or a number calculated from some, is compared with
.sql.i.compare:{[classes;f;a]
  verb:.sql.i.which[.sql.i.COMPARE;f];
  reads:0<count each .sql.i.reads each a;
  if[(verb<6)&reads~01b;:.sql.i.compare[classes;.sql.i.COMPARE .sql.i.MIRRORED verb;reverse a]];
  if[(verb<6)&all reads;:.sql.i.both_sides[classes;verb;a]];
  if[not reads~10b;:()];
  if[()~s:.sql.i.side[classes;a 0];:()];
  raw:s 0;c:s 1;calculated:.sql.i.is_apply[a 0]&`int=c`class;
  v:$[(verb<6)|f~.sql.i.WORDS`within;.sql.i.as_finer[c];::].sql.i.literal a 1;
  if[c[`class]=`micros;
    ok:$[verb<6;-12h=type v;(f~.sql.i.WORDS`within)&(12h=type v)&2=count v];
    :$[ok;.sql.i.micros_term[c;raw;verb;v];()]];
  if[(c[`class]=`float)|(c[`class]=`int)&(not calculated)&(type v)in -8 -9 9h;
    if[.sql.i.is_apply a 0;raw:.sql.i.number raw];
    if[(type v)in -5 -6 -7 -8 -9h;
      :$[(verb=6)|("e"=c`letter)&-8h=type v;();.sql.i.float_term[.sql.i.double[raw;c`letter];verb;v]]];
    if[(f~.sql.i.WORDS`within)&(2=count v)&(type v)in 6 7 9h;
      t:.sql.i.float_term[.sql.i.double[raw;c`letter]]'[5 4;v];
      :$[any[null v]|any()~/:t;();`and,t]];
    if[.sql.i.is_apply[a 0]|not c[`class]=`float;:()]];
  col:$[calculated;(`coalesce;raw;.sql.i.LEAST);raw];
  none:.sql.i.null_of c;
  if[verb<6;
    if[not .sql.i.fits[c;v];:()];
    if[(c[`class]in`int`temporal)&null v;
      :$[verb=0;(`$"is null";raw);verb=1;(`$"is not null";raw);()]];
    if[(c[`class]=`char)&verb>1;:()];
    :.sql.i.with_nulls[c;raw;f[none;v];(.sql.i.HEADS verb;col;.sql.i.param v)]];
  if[not .sql.i.fit_all[c;v];:()];
  if[f~.sql.i.WORDS`in;:.sql.i.with_nulls[c;raw;none in v;(`list_contains;.sql.i.param v;col)]];
  if[(f~.sql.i.WORDS`within)&(2=count v)&(not any null v)&c[`class]in`int`temporal;
    low:.sql.i.param v 0;
    :(`between;col;low;.sql.i.param v 1)];
  ()}
/ Dates beside timestamps and months beside dates: q compares the finer of the two
.sql.i.as_finer:{[c;v]
  t:abs type v;
  $[(c[`letter]="p")&t in 13 14h;"p"$v;(c[`letter]="d")&t=13h;"d"$v;v]}
/ Whole numbers of two columns
.sql.i.both_sides:{[classes;verb;a]
  if[any()~/:s:.sql.i.side[classes]each a;:()];
  $[all`int=s[;1]@\:`class;enlist[.sql.i.HEADS verb],{(`coalesce;x;.sql.i.LEAST)}each s[;0];()]}
/ ? is a byte to q and a character to SQL, and sets of characters are written in other ways
.sql.i.like:{[classes;x;pattern]
  if[not(-11h=type x)&10h=abs type pattern;:()];
  if[any[pattern in"?[]\\"]|not classes[x][`logical]in`symbol`utf8;:()];
  t:(`glob;x;.sql.i.param(),pattern);
  $[""like pattern;(`or;t;(`$"is null";x));t]}

/ Whether a condition looks at nothing but its own row
.sql.i.pure:{
  if[not .sql.i.is_apply x;:$[-11h=type x;not x=`i;(0h>type x)|1=count x]];
  if[not .sql.i.has[x 0;.sql.i.VERBS,.sql.i.SUMS,(.sql.i.LIKE;.sql.i.CAST)];:0b];
  if[(2=count 1_x)&.sql.i.has[x 0;.sql.i.WORDS[`in`within],enlist .sql.i.LIKE];
    :.sql.i.pure[x 1]&not .sql.i.is_apply[x 2]|-11h=type x 2];
  all .sql.i.pure each 1_x}

/ The names that a phrase reads
.sql.i.reads:{
  t:type x;
  distinct(0#`),$[t=-11h;distinct x,first` vs x;t=99h;raze .z.s each value x;t=0h;$[1<count x;raze .z.s each x;()];()]}

/ ---- totals ----

.sql.i.AGGS:`sum`avg`dev`var`sdev`svar`max`min`first`last`prd`wavg`wsum`cor`cov`scov`any`all!.sql.i.fns["sum x;avg x;dev x;",
  "var x;sdev x;svar x;max x;min x;first x;last x;prd x;x wavg y;x wsum y;x cor y;x cov y;x scov y;any x;all x"]
.sql.i.MOMENTS:`avg`dev`var`sdev`svar!`avg`stddev_pop`var_pop`stddev_samp`var_samp
.sql.i.ENDS:"hijefdmpn"!(0Wh;0Wi;0W;0We;0w;0Wd;0Wm;0Wp;0Wn)
.sql.i.number:{(`nullif;x;.sql.i.NAN)}
/ What q takes for null is NULL before it is summed up
.sql.i.cell:{[s;calculated]
  $[`float=s[1]`class;@[s;0;.sql.i.number];calculated;@[s;0;{(`nullif;x;y)};.sql.i.LEASTS s[1]`letter];s]}
.sql.i.LEASTS:"hij"!(`cast;;)'[`SMALLINT`INTEGER`BIGINT;enlist each`$("-32768";"-2147483648";"-9223372036854775808")]

/ NULL counts as a value
.sql.i.distinct:{[classes;x]
  if[not(x[0]~.sql.i.DISTINCT)&(2=count x)&-11h=type x 1;:()];
  if[not(k:(classes c:x 1)`class)in`int`symbol`temporal`bool;:()];
  n:{(`$"count distinct";x)};
  if[k in`symbol`bool;:(n(`coalesce;c;$[k=`bool;0b;enlist`]);`int64)];
  ((`$"+";n c;(`cast;`BIGINT;(`$">";`count,`$"*";(`count;c))));`int64)}
.sql.i.DISTINCT:first .sql.i.fns"distinct x"

/ (SQL;the logical type of what comes), or ()
.sql.i.total:{[classes;rows;x]
  if[not .sql.i.is_apply x;:()];
  if[x[0]~.sql.i.WORDS`count;:$[-11h=type x 1;(`count,`$"*";`int64);.sql.i.is_apply x 1;.sql.i.distinct[classes;x 1];()]];
  if[null name:.sql.i.which[.sql.i.AGGS;x 0];:()];
  if[not all 0<count each .sql.i.reads each a:1_x;:()];
  if[any()~/:s:.sql.i.side[classes]each a;:()];
  s:.sql.i.cell'[s;.sql.i.is_apply each a];
  c:s[0;1];k:c`class;col:s[0;0];
  if[name in key .sql.i.MOMENTS;:$[k in`int`float;(.sql.i.number(.sql.i.MOMENTS name;col);`float64);()]];
  if[name=`sum;
    if[not k in`int`float`bool;:()];
    to:$[c[`letter]in"bhi";`INTEGER`int32;c[`letter]="j";`BIGINT`int64;c[`letter]="e";`FLOAT`float32;`DOUBLE`float64];
    t:(`cast;to 0;(`coalesce;(`sum;$[k=`bool;(`cast;`INTEGER;col);col]);0));
    :($[k=`float;.sql.i.number t;t];to 1)];
  if[name in`any`all;:$[k=`bool;((`coalesce;(`bool_or`bool_and name=`all;col);name=`all);`bool);()]];
  if[name in`max`min;
    if[k=`symbol;:((`coalesce;(name;(`coalesce;col;enlist`));enlist`);`symbol)];
    if[not k in`int`float`temporal;:()];
    end:.sql.i.ENDS c`letter;
    :((`coalesce;(name;col);.sql.i.param$[name=`max;neg end;end]);c`logical)];
  if[name in`first`last;
    if[(null rows)|not k in`int`float`symbol`temporal;:()];
    t:(name;col;(`$"order by";rows));
    :($[k=`symbol;(`coalesce;t;enlist`);t];c`logical)];
  if[name=`prd;:$["f"=c`letter;(.sql.i.number(`coalesce;(`product;col);1f);`float64);()]];
  if[not all(s[;1]@\:`class)in`int`float;:()];
  w:{(`cast;`DOUBLE;x)}each s[;0];
  op:{[h;x;y](`$h;x;y)};
  if[name=`wsum;:$["e"in s[;1]@\:`letter;();(.sql.i.number(`coalesce;(`sum;op["*";w 0;w 1]);0f);`float64)]];
  if[name=`wavg; / nothing when the weights add up to nothing
    weight:(`sum;op["*";w 0;(`cast;`INTEGER;(`$"is not null";s[1;0]))]);
    :(.sql.i.number op["/";(`sum;op["*";w 0;w 1]);(`nullif;weight;0f)];`float64)];
  if[name=`cor;:(.sql.i.number(`corr;w 0;w 1);`float64)];
  (.sql.i.number($[name=`scov;`covar_samp;`covar_pop];w 0;w 1);`float64)}
/ width xbar a column; time is counted from 2000
.sql.i.bucket:{[classes;width;x]
  if[not(-11h=type x)&(type width)in -7 -16h;:()];
  if[not 0<"j"$width;:()];
  c:classes x;m:.sql.i.param"j"$width;start:946684800000000000;
  $[c[`letter]="n";((`cast;`BIGINT;.sql.i.xbar[m;x]);`timespan);
    c[`letter]="p";(.sql.i.with_ends[x;width xbar 0W -0Wp;
      (`make_timestamp_ns;(`$"+";.sql.i.xbar[m;(`$"-";(`epoch_ns;x);start)];start))];`timestamp);
    (c[`letter]="j")&-7h=type width;((`cast;`BIGINT;.sql.i.xbar[m;x]);`int64);
    ()]}
/ A column that rows are grouped by; a symbol that is NULL is the same as an empty one
.sql.i.key:{[classes;x]
  if[.sql.i.is_apply x;if[x[0]~.sql.i.WORDS`xbar;:.sql.i.bucket[classes;x 1;x 2]]];
  if[not .sql.i.is_cast[x]|-11h=type x;:()];
  if[-11h=type x;if[`utf8=classes[x]`logical;:((`coalesce;x;enlist`);`utf8)]];
  if[()~s:.sql.i.side[classes;x];:()];
  k:s[1]`class;
  $[k in`int`temporal;(s 0;s[1]`logical);k in`bool`symbol;((`coalesce;s 0;$[k=`bool;0b;enlist`]);k);()]}

.sql.i.rows:{[names;logicals;keys1]([]col:names;dtype:count[names]#enlist"";logical:logicals;iskey:names in keys1)}

/ All of it in SQL: totals, by columns or of everything
.sql.i.whole_push:{[tree;terms;classes;index]
  by1:tree 2;phrase:tree 3;
  if[(()~by1)|-11h=type by1;:.sql.i.exec_push[tree;terms;classes;index]];
  if[not[count phrase]&99h=type by1;:.sql.i.last_rows[tree;terms;classes;index]];
  if[not(99h=type phrase)&0<count phrase;:()];
  g:$[99h=type by1;.sql.i.key[classes]each value by1;()];
  t:.sql.i.total[classes;index]each value phrase;
  if[any()~/:g,t;:()];
  k:$[99h=type by1;key by1;0#`];names:k,key phrase;
  if[(count names)<>count distinct lower names;:()];
  ((`sql;tree 0;terms;$[count k;k!g[;0];0b];names!(g,t)[;0];::;{(`;x;`$"nulls first")}each k);
    .sql.i.rows[names;(g,t)[;1];k];::)}

/ exec: q takes its value out of the row that comes, or of each group's
.sql.i.exec_push:{[tree;terms;classes;index]
  by1:tree 2;phrase:tree 3;
  if[not $[99h=type phrase;()~by1;.sql.i.is_apply phrase];:()];
  named:$[99h=type phrase;phrase;(enlist`r)!enlist phrase];
  r:.sql.i.whole_push[(tree 0;();$[()~by1;0b;(enlist`k)!enlist by1];named);terms;classes;index];
  if[()~r;:()];
  rows:(key named)!{(first;x)}each key named;
  (r 0;update iskey:0b from r 1;(tree 0;();$[()~by1;();`k];$[99h=type phrase;rows;rows`r]))}
/ select by: the last row of each group
.sql.i.last_rows:{[tree;terms;classes;index]
  if[null index;:()];
  g:.sql.i.key[classes]each value tree 2;
  if[any()~/:g;:()];
  k:key tree 2;rest:key[classes]except k;
  if[(count k,rest)<>count distinct lower k,rest;:()];
  last1:(`sql;tree 0;terms;k!g[;0];(enlist`n)!enlist(`max;index);::;());
  ((`sql;tree 0;enlist(`in;index;last1);0b;(k,rest)!g[;0],rest;::;{(`;x;`$"nulls first")}each g[;0]);
    .sql.i.rows[k,rest;g[;1],(classes rest)@\:`logical;k];::)}

/ ---- the first rows ----

.sql.i.WAYS:{first first last parse"select[",x,"a]from t"}each"<>"
.sql.i.first_rows:{[tree;classes;index]
  if[(5>count tree)|not 0b~tree 2;:()];
  phrase:tree 3;
  if[not $[99h=type phrase;all -11h=type each value phrase;()~phrase];:()];
  n:tree 4;
  if[(5=count tree)&(-7h=type n)&not null index;if[(n<0)&n>-0W;:(neg n;enlist(`$">:";index))]]; / the last ones, put in order when they are here
  if[not $[-7h=type n;(n>0)&n<0W;7h=type n;$[2=count n;(n[0]>=0)&(n[1]>0)&n[1]<0W;0b];0b];:()];
  order:();
  if[6=count tree;
    if[null index;:()];
    o:tree 5;
    if[1=count o;o:first o];
    if[not 2=count o;:()];
    way:.sql.i.which[.sql.i.WAYS;o 0];
    if[(way=2)|not -11h=type o 1;:()];
    if[not(classes o 1)[`class]in`int`temporal;:()];
    order:enlist(((`$"<:";`$">:")way);o 1;(`$("nulls first";"nulls last"))way)];
  (n;order,$[null index;();enlist(`;index)])}

/ ---- the whole ----

/ What of a q select runs in SQL: (tree;parameters;types of its columns;what is left for q, or ::). The select is as `?`
/ has it, (table;where;by;phrase) and perhaps limit and order; schema says what the table's columns are.
/ @eg .sql.translate[(`t;enlist(>;`x;5);0b;());([]col:`x`y;dtype:("BIGINT";"VARCHAR");logical:`int64`symbol;iskey:00b)]
.sql.translate:{[tree;schema]
  .sql.i.values:enlist(::);
  numbers:select from schema where logical=`index;
  index:first numbers`col;
  schema:select from schema where not logical=`index;
  classes:.sql.i.classes schema;
  names:schema`col;
  terms:$[type[w:tree 1]in 0 11h;w;()];
  / i is a row's number in the whole table, so a query that reads it gets all rows
  counts_rows:`i in(raze .sql.i.reads each terms),.sql.i.reads[tree 2],.sql.i.reads .sql.i.without_counts tree 3;
  moved:();
  if[not counts_rows;
    own:(sums not .sql.i.pure each terms)=0;
    sqls:{[c;ok;t]$[ok;.sql.i.term[c;t];()]}[classes]'[own;terms];
    moved:sqls where not()~/:sqls;
    terms:terms where()~/:sqls];
  if[(not count terms)&(not counts_rows)&5>count tree;
    if[count r:.sql.i.whole_push[tree;moved;classes;index];:(r 0;.sql.i.bound[];r 1;r 2)]];
  top:$[(count terms)|counts_rows;();.sql.i.first_rows[tree;classes;index]];
  read:$[()~tree 3;names;names inter raze .sql.i.reads each terms,(tree 2;tree 3),$[6=count tree;tree 5;()]];
  if[not count read;read:1#names];
  left:(tree 0;$[count terms;terms;()];tree 2;tree 3),$[count top;();4_tree];
  if[left~(tree 0;();0b;());left:(::)];
  kept:select from schema where col in read;
  if[not()~tree 3;kept:update iskey:0b from kept]; / a phrase makes a plain table, perhaps of nothing but keys
  / The rows' numbers come along, and put them in order if DuckDB did not; after an order of its own they may not
  if[$[count top;5=count tree;1b];kept,:numbers];
  ((`sql;tree 0;moved;0b;(kept`col)!kept`col;$[count top;top 0;::];$[count top;top 1;()]);.sql.i.bound[];kept;left)}
.sql.i.bound:{(`$"vl",/:string 1+til count v)!v:1_.sql.i.values}
.sql.i.without_counts:{
  $[99h=type x;key[x]!.z.s each value x;.sql.i.is_apply x;$[x[0]~.sql.i.WORDS`count;();.z.s each x];x]}
