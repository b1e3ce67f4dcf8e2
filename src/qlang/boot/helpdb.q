/ Help for what the program itself defines. It comes with the readers of help, and is no part of the start.
/ Every line: a name, a call, what the call answers, what it does. A line without an answer is not run. A name may have
/ several, of which lists of names show the first.

.help.i.builtin:flip`name`call`result`meaning!flip(
  / Numbers
  ("abs";"abs -5 3 -2";"5 3 2";"the magnitude, without the sign");
  ("neg";"neg 3 -4";"-3 4";"the other sign");
  ("signum";"signum -7 0 9";"-1 0 1i";"-1, 0 or 1 by the sign");
  ("floor";"floor 2.7 -2.7";"2 -3";"down to a whole number");
  ("ceiling";"ceiling 2.1 -2.1";"3 -2";"up to a whole number");
  ("reciprocal";"reciprocal 4 5";"0.25 0.2";"one divided by it");
  ("sqrt";"sqrt 16 2.25";"4 1.5";"the square root");
  ("exp";"exp 0 1";"1 2.718282";"e to this power");
  ("log";"log 1 10";"0 2.302585";"the natural logarithm");
  ("xexp";"2 xexp 10";"1024f";"x to the power of y");
  ("xlog";"2 xlog 1024";"10f";"the logarithm of y to base x");
  ("div";"7 div 2";"3";"divides and rounds down");
  ("mod";"-7 mod 3";"2";"what is left of a division, with the sign of y");
  ("xbar";"5 xbar 3 7 12";"0 5 10";"down to a multiple of x: buckets");
  ("sin";"sin 0 1.5";"0 0.997495";"the sine of radians");
  ("cos";"cos 0 1.5";"1 0.0707372";"the cosine of radians");
  ("tan";"tan 0 0.5";"0 0.5463025";"the tangent of radians");
  ("asin";"asin 1";"1.570796";"the angle whose sine it is");
  ("acos";"acos 1 0";"0 1.570796";"the angle whose cosine it is");
  ("atan";"atan 1";"0.7853982";"the angle whose tangent it is");
  ("rand";"type rand 10";"-7h";"a random number below x, or an item of a list");

  / Truth
  ("not";"not 1 0 5";"010b";"true for zero, false for all else");
  ("null";"null 1 0N 3";"010b";"where the value is null");
  ("null";"5>0N";"1b";"null is below everything, also in comparisons");
  ("and";"5 and 3";"3";"the smaller one; for booleans, both");
  ("or";"5 or 3";"5";"the larger one; for booleans, either");
  ("all";"all 1 1 0";"0b";"whether every item is true");
  ("any";"any 0 0 1";"1b";"whether some item is true");
  ("within";"3 within 1 5";"1b";"whether it lies between two bounds, ends included");
  ("in";"3 in 1 2 3";"1b";"whether x is an item of y");

  / Totals
  ("count";"count \"abc\"";"3";"the number of items");
  ("count";"";"";"texts are bytes; .regexp.extract_all[x;\"(?s).\"] gives characters");
  ("sum";"sum 1 2 3";"6";"the total");
  ("prd";"prd 2 3 4";"24";"the product");
  ("avg";"avg 1 2 6";"3f";"the mean");
  ("med";"med 1 5 3 9";"4f";"the median");
  ("med";"med x where not null x:1 0N 3 5";"3f";"without nulls, which else count as the smallest");
  ("max";"max 3 9 2";"9";"the largest item");
  ("min";"min 3 9 2";"2";"the smallest item");
  ("dev";"dev 2 4 4 6";"1.414214";"the standard deviation of a population");
  ("sdev";"sdev 2 4 4 6";"1.632993";"the standard deviation of a sample");
  ("var";"var 2 4 4 6";"2f";"the variance of a population");
  ("svar";"svar 2 4 4 6";"2.666667";"the variance of a sample");
  ("wsum";"1 2 3 wsum 10 20 30";"140f";"the total of y weighted by x");
  ("wavg";"1 1 2 wavg 10 20 30";"22.5";"the mean of y weighted by x");
  ("cov";"1 2 3 cov 2 4 7";"1.666667";"the covariance of populations");
  ("scov";"1 2 3 scov 2 4 7";"2.5";"the covariance of samples");
  ("cor";"1 2 3 cor 2 4 6";"1f";"the correlation, -1 to 1");

  / Running totals and windows
  ("sums";"sums 1 2 3";"1 3 6";"the running total");
  ("prds";"prds 1 2 3 4";"1 2 6 24";"the running product");
  ("maxs";"maxs 3 1 4 1 5";"3 3 4 4 5";"the largest item so far");
  ("mins";"mins 3 1 4 1 5";"3 1 1 1 1";"the smallest item so far");
  ("avgs";"avgs 1 2 6";"1 1.5 3";"the mean so far");
  ("deltas";"deltas 1 4 9";"1 3 5";"each item less the one before");
  ("ratios";"ratios 1 2 8";"1 2 4f";"each item divided by the one before");
  ("differ";"differ 1 1 2 2";"1010b";"where an item differs from the one before");
  ("msum";"2 msum 1 2 3 4";"1 3 5 7";"the total of the last x items");
  ("mavg";"2 mavg 1 2 3 4";"1 1.5 2.5 3.5";"the mean of the last x items");
  ("mcount";"2 mcount 1 0N 3";"1 1 1";"how many of the last x items are not null");
  ("mmax";"2 mmax 1 5 2 3";"1 5 5 3";"the largest of the last x items");
  ("mmin";"2 mmin 1 5 2 3";"1 1 2 2";"the smallest of the last x items");
  ("mmin";"2 mmin 0W^1 0N 3 5";"1 1 3 3";"without nulls, which else are the smallest");
  ("mdev";"2 mdev 1 3 3";"0 1 0f";"the deviation of the last x items");
  ("ema";"0.5 ema 1 2 3";"1 1.5 2.25";"the exponential moving average; x weighs the new");
  ("ema";"(2%1+20)ema fills p";"";"over 20 days; without fills nulls count as 0");
  ("fills";"fills 1 0N 3 0N";"1 1 3 3";"nulls take the value before them");
  ("prev";"prev 1 2 3";"0N 1 2";"each item moves one place back");
  ("next";"next 1 2 3";"2 3 0N";"each item moves one place forward");
  ("xprev";"2 xprev 1 2 3 4";"0N 0N 1 2";"each item moves x places back");

  / Lists
  ("til";"til 5";"0 1 2 3 4";"the whole numbers from 0 to below x");
  ("first";"first 7 8 9";"7";"the first item");
  ("last";"last 7 8 9";"9";"the last item");
  ("enlist";"enlist 5";",5";"a list of one item");
  ("raze";"raze (1 2;3 4)";"1 2 3 4";"joins the items of a list");
  ("raze";"count (uj/)(([]a:1 2);([]b:1#4))";"3";"tables whose columns differ, such as months");
  ("reverse";"reverse 1 2 3";"3 2 1";"from last to first");
  ("rotate";"1 rotate 1 2 3";"2 3 1";"the first x items go to the end");
  ("cut";"2 cut 1 2 3 4";"(1 2;3 4)";"pieces of x items, or from given places");
  ("sublist";"2 sublist 7 8 9";"7 8";"at most x items; (start;count) takes from within");
  ("distinct";"distinct 3 1 3 2";"3 1 2";"each item once, in the order of appearance");
  ("group";"group `a`b`a";"`a`b!(0 2;,1)";"where each distinct item stands");
  ("where";"where 0110b";"1 2";"the places of the true items");
  ("flip";"flip (1 2;3 4)";"(1 3;2 4)";"rows become columns");
  ("union";"1 2 union 2 3";"1 2 3";"the distinct items of both");
  ("inter";"1 2 3 inter 2 3 4";"2 3";"the items of x that are in y");
  ("except";"1 2 3 except 2";"1 3";"the items of x that are not in y");
  ("cross";"1 2 cross 3 4";"(1 3;1 4;2 3;2 4)";"every pair");
  ("insert";"t:([]v:1 2);`t insert 3";",2";"adds rows to the table that x names; a new key that comes twice in them is there twice");

  / Order and search
  ("asc";"asc 3 1 2";"`s#1 2 3";"sorted upwards, and marked as sorted");
  ("desc";"desc 3 1 2";"3 2 1";"sorted downwards");
  ("iasc";"iasc 30 10 20";"1 2 0";"the places of the items in rising order");
  ("idesc";"idesc 30 10 20";"0 2 1";"the places of the items in falling order");
  ("rank";"rank 30 10 20";"2 0 1";"the place of each item once sorted");
  ("xrank";"2 xrank 30 10 20 40";"1 0 0 1";"x groups of equal size by order; a percentile: \\?math");
  ("bin";"1 3 5 bin 4";"1";"the last place in sorted x not above y");
  ("bin";"1 3 5f bin`float$4";"1";"both sides need one type");
  ("binr";"1 3 5 binr 4";"2";"the first place in sorted x not below y");
  ("binr";"sum 1 3 5<9";"3i";"the same for a value behind the last, where binr stays at it");
  ("attr";"attr asc 3 1 2";"`s";"what is known of a list: s, u, p, g or nothing");

  / Text
  ("string";"string 42";"\"42\"";"the text of each atom");
  ("lower";"lower \"AbC\"";"\"abc\"";"small letters");
  ("upper";"upper \"AbC\"";"\"ABC\"";"capital letters");
  ("upper";"";"";"texts are bytes; .regexp.extract_all[x;\"(?s).\"] gives characters");
  ("trim";"trim \"  a b \"";"\"a b\"";"without blanks at both ends");
  ("ltrim";"ltrim \"  a\"";",\"a\"";"without blanks at the start");
  ("rtrim";"rtrim \"a  \"";",\"a\"";"without blanks at the end");
  ("like";"\"quick\" like \"qu*\"";"1b";"a pattern with ? * and [...]");
  ("like";"";"";"texts are bytes; .regexp.extract_all[x;\"(?s).\"] gives characters");
  ("rlike";"\"a12\" rlike \"[0-9]+$\"";"1b";"a regular expression");
  ("ss";"\"banana\" ss \"an\"";"1 3";"where a text or pattern begins");
  ("ssr";"ssr[\"a-b\";\"-\";\"+\"]";"\"a+b\"";"replaces each match; a function may make the new text");
  ("vs";"\",\" vs \"a,b,c\"";"(,\"a\";,\"b\";,\"c\")";"splits at x; 2 and 0x0 split numbers");
  ("sv";"\",\" sv (\"ab\";\"cd\")";"\"ab,cd\"";"joins with x; 10 joins digits");
  ("md5";"md5 \"abc\"";"0x900150983cd24fb0d6963f7d28e17f72";"the MD5 digest");

  / Types and code
  ("type";"type 1 2 3";"7h";"the number of a type: \\?types");
  ("value";"value \"2*3\"";"6";"runs q text; of a dictionary, its values");
  ("parse";"parse \"1+2\"";"(+;1;2)";"the tree that a text stands for");
  ("eval";"eval (+;1;2)";"3";"runs a tree");
  ("get";"get `.Q.n";"\"0123456789\"";"the value of a variable or a file");
  ("set";"`a set 5";"`a";"assigns the variable, or writes the file, that x names");
  ("set";"`:t/ set trades";"";"a file for each column; links are stored as values: \\?fkeys");
  ("show";"show 5";"::";"writes a value to the console");
  ("system";"system \"P\"";"7i";"runs a command, as a backslash does: \\?syscmds");
  ("exit";"exit 0";"";"ends the process with a status");
  ("getenv";"getenv `NONE";"\"\"";"a variable of the environment");
  ("setenv";"`A setenv \"1\"";"::";"changes a variable of the environment");
  ("tables";"tables `.";",`t";"the tables of a namespace, sorted");
  ("view";"view `a";"";"the text of a view");
  ("views";"views `.";"`symbol$()";"all views; a change of what their functions read is not seen");

  / Iterators as words
  ("each";"count each (\"ab\";\"c\")";"2 1";"applies x to every item");
  ("peach";"neg peach 1 2";"-1 -2";"as each");
  ("over";"(+) over 1 2 3";"6";"folds a list into one value");
  ("scan";"(+) scan 1 2 3";"1 3 6";"folds a list and keeps every step");
  ("prior";"(-) prior 1 4 9";"1 3 5";"applies x to each item and the one before");

  / Time
  ("gtime";"gtime 2020.01.01D00";"2020.01.01D00:00:00.000000000";"local time as UTC");
  ("ltime";"ltime 2020.01.01D00";"2020.01.01D00:00:00.000000000";"UTC as local time");

  / Dictionaries and tables
  ("key";"key `a`b!1 2";"`a`b";"the keys; of an enumeration, its domain");
  ("keys";"keys ([k:1 2]v:3 4)";",`k";"the names of the key columns");
  ("cols";"cols ([]a:1 2;b:3 4)";"`a`b";"the names of the columns");
  ("meta";"exec t from meta ([]a:1 2)";",\"j\"";"type, foreign key and attribute of each column");
  ("xkey";"keys `a xkey ([]a:1 2;b:3 4)";",`a";"makes these the key columns");
  ("xcol";"cols `x xcol ([]a:1 2;b:3 4)";"`x`b";"new names for the first columns");
  ("xcols";"cols `b xcols ([]a:1 2;b:3 4)";"`b`a";"these columns first");
  ("xasc";"exec a from `a xasc ([]a:3 1 2)";"`s#1 2 3";"rows sorted upwards by columns");
  ("xdesc";"exec a from `a xdesc ([]a:3 1 2)";"3 2 1";"rows sorted downwards by columns");
  ("xgroup";"count `a xgroup ([]a:1 1 2;b:til 3)";"2";"rows gathered by columns");
  ("ungroup";"count ungroup ([]a:1 2;b:(3 4;5 6))";"4";"one row for each nested item");
  ("upsert";"count ([k:1 2]v:3 4) upsert (2;9)";"2";"adds rows, or replaces those with the same key; what a row leaves out becomes null");
  ("upsert";"`:t/ upsert rows";"";"adds rows to a stored table; columns that they lack get nulls");
  ("fkeys";"fkeys ([]a:1 2)";"(`symbol$())!`symbol$()";"the foreign keys and their tables");
  ("fkeys";"update d:`dept$d from get`:t/";"";"links again: files keep the values that links led to");
  ("fby";"(sum;1 2 3) fby `a`b`a";"4 2 4";"a total for each group, at every row");

  / Joins
  ("lj";"exec v from ([]k:1 2)lj([k:1 2]v:3 4)";"3 4";"columns of y for every row of x with the same key");
  ("ljf";"exec v from ([]k:1 2)ljf([k:1 2]v:3 4)";"3 4";"as lj, but nulls of y leave the value of x");
  ("ij";"exec v from ([]k:1 3)ij([k:1 2]v:3 4)";",3";"only the rows whose key is in y");
  ("ijf";"exec v from ([]k:1 3)ijf([k:1 2]v:3 4)";",3";"as ij, but nulls of y leave the value of x");
  ("pj";"exec v from ([]k:1 2;v:1 1)pj([k:1 2]v:3 4)";"4 5";"adds the numbers of rows with the same key");
  ("uj";"cols ([]a:1 2)uj([]b:3 4)";"`a`b";"all rows and all columns of both");
  ("ujf";"cols ([]a:1 2)ujf([]b:3 4)";"`a`b";"as uj, but nulls of y leave the value of x");
  ("ej";"exec v from ej[`k;([]k:1 2);([]k:2 2;v:3 4)]";"3 4";"every pair of rows with equal columns");
  ("aj";"exec v from aj[`t;([]t:2 5);([]t:1 4;v:7 8)]";"7 8";"the latest row of y at the time of each row of x");
  ("aj0";"exec t from aj0[`t;([]t:2 5);([]t:1 4;v:7 8)]";"1 4";"as aj, with the times of y");
  ("ajf";"exec v from ajf[`t;([]t:2 5);([]t:1 4;v:7 8)]";"7 8";"as aj, but nulls of y leave the value of x");
  ("ajf0";"exec t from ajf0[`t;([]t:2 5);([]t:1 4;v:7 8)]";"1 4";"as ajf, with the times of y");
  ("asof";"([]t:1 4;v:7 8) asof (enlist`t)!enlist 5";"(,`v)!,8";"the latest row at a time");
  ("wj";"wj[windows;`s`time;x;(y;(max;`v))]";"";"totals of y in a window around each row, with the row that holds at its start; by words such as sum and med");
  ("wj1";"wj1[windows;`s`time;x;(y;(max;`v))]";"";"totals of only what lies in the window");

  / Matrices
  ("mmu";"(1 2f;3 4f) mmu 1 1f";"3 7f";"the matrix product");
  ("inv";"inv (2 0f;0 4f)";"(0.5 0;0 0.25)";"the inverse of a matrix");
  ("lsq";"(enlist 2 4f) lsq enlist 1 2f";",,2f";"the least-squares solution");

  / Queries and control
  ("select";"select a from ([]a:1 2) where a>1";"+(,`a)!,,2";"rows and columns of a table, as a table");
  ("select";"a:2;exec a from ([]a:1 2 3) where a=a";"1 2 3";"columns hide variables of the same name; i is the row's number");
  ("exec";"exec a from ([]a:1 2) where a>1";",2";"the same as a list or dictionary; a pivot: \\?table");
  ("update";"exec a from update a:2*a from ([]a:1 2)";"2 4";"new or changed columns");
  ("update";"update v:0 from`:t/ where id=7";"";"corrects a stored table, while others write to it");
  ("delete";"cols delete a from ([]a:1 2;b:3 4)";",`b";"without these rows or columns; a foreign key to a row behind them then means another row");
  ("delete";"{[i]exec id from delete from([]id:0 1 2)where id=i}7";"`long$()";"all rows: i is the row's number, and columns hide variables");
  ("where";"exec v from([]v:1 0N 9)where v<5";"1 0N";"null is below everything; columns hide variables, and i is the row's number");
  ("from";"";"";"names the table of a query: \\?select");
  ("by";"exec sum v by s from ([]s:`a`b`a;v:1 2 3)";"`a`b!4 2";"groups the rows of a query");
  ("if";"if[2>1;a:5];a";"5";"runs the rest when the first is true");
  ("do";"a:0;do[3;a+:2];a";"6";"runs the rest that many times");
  ("while";"a:1;while[a<9;a*:2];a";"16";"runs the rest as long as the first is true");

  / Files and connections
  ("hsym";"hsym `a.txt";"`:a.txt";"the name of a file or host from a plain symbol");
  ("csv";"(\"JS\";enlist csv)0:(\"a,b\";\"1,x\")";"+`a`b!(,1;,`x)";"the comma, for 0: reads text as a table; csv 0: table gives the lines");
  ("0:";"`:a.txt 0: (\"ab\";\"cd\")";"`:a.txt";"writes lines; with types and a delimiter on the left, reads columns");
  ("1:";"`:a.bin 1: 0x0102";"`:a.bin";"writes bytes; with types and widths on the left, reads columns");
  ("2:";"f:`mylib 2:(`f;2)";"";"a C function that was written for vorlen_k.h, and how many arguments it takes");
  ("read0";"read0 `:a.txt 0: (\"ab\";\"cd\")";"(\"ab\";\"cd\")";"the lines of a file");
  ("read1";"read1 `:a.txt 0: enlist \"ab\"";"0x61620a";"the bytes of a file");
  ("hcount";"hcount `:a.txt 0: (\"ab\";\"cd\")";"6";"the size of a file");
  ("hdel";"hdel `:a.txt 0: enlist \"ab\"";"`:a.txt";"removes a file");
  ("hopen";"h:hopen `::5000";"";"opens a file or a connection; h\"1+1\" asks, neg[h]\"1+1\" only sends");
  ("hopen";".z.w\"x\"";"";"asks back whoever asks; over another connection both would wait");
  ("hclose";"hclose h";"";"closes what hopen opened");
  ("save";"save `:t";"";"writes the variable t to a file of its name");
  ("load";"load `:t";"";"reads a file into the variable of its name");

  / Verbs
  ("+";"1+2 3";"3 4";"adds");
  ("-";"5-2 3";"3 2";"subtracts; -x beside a value is a negative number");
  ("*";"3*2 3";"6 9";"multiplies; *x is the first item");
  ("%";"6%4";"1.5";"divides, always to a float");
  ("=";"1 2 3=2";"010b";"equal, item by item; of two dictionaries, what only one has stays as it is");
  ("<>";"1 2 3<>2";"101b";"not equal, item by item");
  ("<";"1 2 3<2";"100b";"less");
  (">";"1 2 3>2";"001b";"greater");
  ("<=";"1 2 3<=2";"110b";"at most");
  (">=";"1 2 3>=2";"011b";"at least");
  ("&";"5&3 9";"3 5";"the smaller one; and");
  ("|";"5|3 9";"5 9";"the larger one; or");
  ("^";"0^1 0N 3";"1 0 3";"x where y is null");
  (",";"1 2,3";"1 2 3";"joins; of dictionaries, y wins");
  ("~";"1 2~1 2";"1b";"the same in type and value");
  ("#";"2#7 8 9";"7 8";"takes x items, from the end when negative; names columns or keys");
  ("_";"1_7 8 9";"8 9";"drops x items, or the named columns or keys");
  ("$";"\"i\"$2.6";"3i";"changes the type: \"i\"$, `int$, \"I\"$ reads a text");
  ("?";"7 8 9?8";"1";"the place of y in x; 3?10 draws random items");
  ("!";"`a`b!1 2";"`a`b!1 2";"a dictionary of keys and values");
  ("@";"@[{x+`a};1;{\"caught \",x}]";"\"caught type\"";"applies or indexes: x@y; @[f;x;handler] catches an error; @[x;i;f;y] amends items");
  (".";"(1 2;3 4). 1 0";"3";"applies to a list of arguments; .[x;i;f;y] amends in depth");
  (":";"a:5;a";"5";"assigns; at the start of a statement in a function, returns");
  (":";"m:(1 2;3 4);m[0;1]:9;m 0";"1 9";"an item of an item; m[0][1]:9 is none");
  ("::";"b:1;c::2*b;b:4;c";"2";"at the root a view; in a function, or below \\d, assigns a global");

  / Iterators
  ("'";"1 2+'3 4";"4 6";"each: item by item");
  ("/";"(+/)1 2 3";"6";"over: folds a list into one value");
  ("\\";"(+\\)1 2 3";"1 3 6";"scan: folds a list and keeps every step");
  ("':";"(-':)1 4 9";"1 3 5";"each prior: each item and the one before");
  ("/:";"1 2,/:3 4";"(1 2 3;1 2 4)";"each right: x with every item of y");
  ("\\:";"1 2,\\:3 4";"(1 3 4;2 3 4)";"each left: every item of x with y");

  / Tasks, by the words that others have for them
  ("left join";"exec v from([]k:1 3)lj([k:1 2]v:3 4)";"3 0N";"columns of a table with keys: \\?joins");
  ("outer join";"count([]k:1 2;a:5 6)uj([]k:2 3;b:7 8)";"4";"the rows of both; of tables with keys, one for each key");
  ("merge";"([]k:1 2)lj([k:1 2]v:3 4)";"";"by key; rows one below the other: t,u");
  ("count distinct";"count distinct 3 1 3";"2";"how many different items");
  ("case when";"?[5 1>3;`big;`small]";"`big`small";"item by item; of one truth: $[x>3;`big;`small]");
  ("order by";"`v xdesc t";"";"and `v xasc t; by several: `s`v xasc t");
  ("having";"select from(select sum v by s from t)where v>2";"";"a query of a query");
  ("drop table";"delete t from`.";"";"the variable goes; a stored table's folder: .fs.rmtree`:t/");
  ("limit";"2 sublist 7 8 9";"7 8";"the first rows; -2 the last");
  ("rename";"cols((1#`a)!1#`b)xcol([]a:1 2;c:3 4)";"`b`c";"columns, by old and new name");
  ("schema";"exec c!t from meta([]a:1 2;b:`x`y)";"`a`b!\"js\"";"columns and the letters of their types: \\?types");
  ("stddev";"sdev 2 4 4 6";"1.632993";"of a sample; dev is that of a population");
  ("quantile";"x:3 1 2 9;(asc x)floor .5*count x";"3";"the item so far up in the order");
  ("percentile";"x:til 200;(asc x)floor .9*count x";"180";"the item so far up in the order");
  ("fillna";"0^1 0N 3";"1 0 3";"another value for null; fills takes the one before");
  ("isnull";"null 1 0N";"01b";"where the value is null");
  ("append";"x:1 2;x,:3;x";"1 2 3";"rows: `t upsert rows, also to a stored table");
  ("concat";"\"ab\",\"cd\"";"\"abcd\"";"joins lists and texts; many: raze");
  ("substring";"\"abcdef\"2+til 3";"\"cde\"";"letters by their places, from 0");
  ("strip";"trim \" a b \"";"\"a b\"";"without blanks at both ends");
  ("print";"-1\"text\";";"";"writes a line; show writes a value, 0N!x also passes it on");
  ("string to number";"\"J\"$\"42\"";"42";"capital letters read text; small ones change the type: \"i\"$2.6");
  ("for loop";"{x*x}each 1 2 3";"1 4 9";"a function for each item; do and while are there, too");
  ("lambda";"{x*x}3";"9";"a function; {[a;b]a+b} names its parameters");
  ("exception";"@[{1+x};`a;{\"caught \",x}]";"\"caught type\"";"tries, and catches; '\"why\" signals: \\?debugger");
  ("quit";"exit 0";"";"ends the process; so does \\\\");
  ("import";"\\l file.q";"";"runs a script; names with dots keep it apart: .shop.add:{x+y}");
  ("argv";".z.x";"";"the words behind the script; .Q.opt .z.x has them by option");
  ("argv";".Q.def[`top`min!10 1].Q.opt(\"a.txt\";\"-top\";\"5\")";"`top`min!5 1";"defaults give the types; .Q.x has the words before the options");
  ("file exists";".fs.exists`:none";"0b";"whether there is a file or folder of this name");
  ("sleep";"system\"sleep 0.1\"";"";"waits; better a timer: \\?schedule");
  ("schedule";".z.ts:{show x};system\"t 1000\"";"";"calls .z.ts every second; jobs by the clock: cron");
  ("http server";".z.ph:{.h.hy[`txt;\"hello \",x 0]}";"";"answers browsers at the port of -p; .z.pp and .z.pm take the rest");
  ("publish";"neg[h](`upd;`t;rows)";"";"sends a call; .z.po and .z.pc know who is there");
  ("profile";"\\ts:100 f 5";"";"milliseconds and bytes of 100 calls; .Q.ts measures in a script");
  ("unit test";"\\?.qunit";"";"functions that begin with test, in a namespace; .qunit.runTests` runs them");
  ("timezone";"ltime .z.p";"";"local time, by \\o or the system; gtime goes back");
  ("epoch";"1970.01.01D0+1000000000*1700000000";"2023.11.14D22:13:20.000000000";"a time from its seconds");
  ("epoch";"(\"j\"$2023.11.14D22:13:20-1970.01.01D0)div 1000000000";"1700000000";"the seconds of a time");
  ("query string";"(!/)\"S=&\"0:\"a=1&b=x\"";"`a`b!(,\"1\";,\"x\")";"its names and values; .h.uh undoes %20");
  ("weekday";"2024.03.04 mod 7";"2i";"0 is Saturday, 1 Sunday, 2 Monday");
  ("current date";".z.d";"";"by UTC; .z.D by local time, .z.p with the time of day");
  ("primary key";"exec v from([id:1 2]v:3 4)where id=2";",4";"([id:..]..) has one: upsert replaces rows by it, insert refuses a second");
  ("uuid";"count string first -1?0Ng";"36";"a new one; -n?0Ng draws n of them");
  ("hash";"md5\"abc\"";"0x900150983cd24fb0d6963f7d28e17f72";"and .Q.sha1; more: \\?.crypto and \\?.hash");
  ("tls";"VORLEN_SSL_CERT_FILE=cert.pem VORLEN_SSL_KEY_FILE=key.pem vorlen -p 5001 -E 1";"";"a port for encrypted connections, too");
  ("to_date";"\"D\"$\"2024-03-04\"";"2024.03.04";"also \"P\"$\"2024-03-04T10:00:00\"; null where the text is no date");
  ("to_date";".csv.read[enlist\"04/Mar/2024\";::;\"d\";`header`dateformat!(0b;\"%d/%b/%Y\")]";"";"a list of texts in another form; \"p\" and timestampformat for times. So a file is read, too");
  ("strftime";"ssr[string 2024.03.04;\".\";\"-\"]";"\"2024-03-04\"";".h.iso8601 writes a time as other programs do");
  ("date parts";"`year`mm`dd$2024.03.04";"2024 3 4i";"`hh`uu`ss of a time; in queries time.hh, time.date");
  ("round";"floor .5+2.5 2.4";"3 2";"to cents: .01*floor .5+100*x; as text: .Q.f[2;x]");
  ("else";"$[2>9;`big;2>1;`middle;`small]";"`middle";"conditions in their order, then what is left");
  ("break";"{while[1b;x*:2;if[x>9;:x]]}1";"16";": leaves the function, and so the loop");
  ("recursion";"{$[x<2;1;x*.z.s x-1]}5";"120";".z.s is the function itself");
  ("value_counts";"count each group`a`b`a";"`a`b!2 1";"the largest first: desc; in a table: select count i by s from t");
  ("row_number";"exec 1+rank v by s from([]s:`a`b`a;v:7 5 3)";"`a`b!(2 1;,1)";"in each group, by order; update keeps all rows");
  ("string_agg";"exec \",\"sv string v by s from([]s:`a`b`a;v:1 2 3)";"`a`b!(\"1,3\";,\"2\")";"the texts of a group as one");
  ("sessions";"update s:sums 0D00:30<time-prev time by ip from t";"";"a new number after each pause; sort by time first");
  ("0!";"cols 0!([k:1 2]v:3 4)";"`k`v";"a table without its keys, as t`v wants it; 1!t makes the first column the key");
  ("pad";"-5$\"ab\"";"\"   ab\"";"5$ on the right; with zeros: -3#\"00\",string 7");
  ("comment";"/ text";"";"a whole line, or behind a blank; / alone on a line begins a block, \\ alone ends it");
  ("stdin";"read0`:/dev/stdin";"";"the lines that a pipe brings; read0 0: one text, at a terminal one line. End the script with exit 0");
  ("stderr";"-2\"text\";";"";"writes a line there; -1 to standard output");

  / Errors
  ("'type";"";"";"a value is of a type that does not fit; in a function, perhaps a line that lacks its ;");
  ("'length";"";"";"lists that belong together differ in length");
  ("'rank";"";"";"too many or too few arguments; a table of one row: ([]a:enlist 1)");
  ("'domain";"";"";"a value outside what is allowed");
  ("'parse";"";"";"the text is not q; in a script, perhaps a line that goes on is not indented");
  ("'assign";"";"";"this name cannot be assigned");
  ("'mismatch";"";"";"tables or columns that do not fit together");
  ("'insert";"";"";"a key that is there already");
  ("'limit";"";"";"more than the system allows");
  ("'nyi";"";"";"not in this version");
  ("'os";"";"";"the operating system refused it");
  ("'io";"";"";"a file or device failed");
  ("'oom";"";"";"memory has ended");
  ("'access";"";"";"not allowed for this client, or without the right password");
  ("'badfunc";"";"";"a function that was sent cannot be read");
  ("'badtail";"";"";"a journal ends in half an entry; -11!(-2;file) counts the whole ones");
  ("'cancel";"";"";"the work was given up");
  ("'cast";"";"";"a value that is not in the list that an enumeration stands for");
  ("'conn";"";"";"no connection: refused, timed out, or an untrusted certificate");
  ("'corrupt";"";"";"a file or message is damaged; .Q.salvage reads what is left of a stored table");
  ("'csv";"";"";"a row or option of a CSV file does not fit; .csv.read can skip and keep such rows");
  ("'duckdb";"";"";"what DuckDB says of a statement; .duckdb.err tells more");
  ("'dup";"";"";"a name stands twice");
  ("'format";"";"";"a template of .str.format is wrong");
  ("'index";"";"";"an item outside the list was assigned to");
  ("'loop";"";"";"a view asks for itself, or scripts load each other");
  ("'name";"";"";"no variable has this name");
  ("'nofork";"";"";"processes are not copied on this system: use a qspawn worker");
  ("'option";"";"";"an option that is not known here");
  ("'params";"";"";"more parameters than a function can have");
  ("'printf";"";"";"a template of .str.printf is wrong");
  ("'proc";"";"";"a worker process did not start, or did not answer in time");
  ("'regex";"";"";"a regular expression is wrong");
  ("'splay";"";"";"this shows a stored table: select from it first, or change `:t/ itself");
  ("'stack";"";"";"values or calls are nested too deeply");
  ("'stop";"";"";"Ctrl-C");
  ("'stype";"";"";"a statement must be text");
  ("'threads";"";"";"more threads than -s made");
  ("'value";"";"";"a function or option that is missing");
  ("'wsfull";"";"";"there is not enough memory for the answer");
  ("'s-fail";"";"";"the items are not in order, so they cannot be marked as sorted");
  ("'u-fail";"";"";"an item stands twice, so the list cannot be marked as unique");

  / Commands that begin with a backslash
  ("\\a";"\\a .ns";"";"the tables of a namespace");
  ("\\b";"\\b .ns";"";"the views of a namespace");
  ("\\B";"\\B .ns";"";"the views that must be computed again");
  ("\\c";"\\c lines columns";"";"the console's size; 0N follows the window");
  ("\\C";"\\C lines columns";"";"the size of HTTP displays");
  ("\\cd";"\\cd folder";"";"the working folder");
  ("\\classic";"\\classic 1";"";"tables in the classic display");
  ("\\d";"\\d .ns";"";"the namespace of what is typed");
  ("\\E";"\\E";"";"whether connections are plain, plain and encrypted, or encrypted only: -E");
  ("\\e";"\\e 0|1|2";"";"errors of requests: answered, suspended, or traced here");
  ("\\f";"\\f .ns";"";"the functions of a namespace");
  ("\\g";"\\g 0|1";"";"frees memory after every statement");
  ("\\l";"\\l file";"";"runs a script; a script finds those beside it, too");
  ("\\o";"\\o hours";"";"the offset from UTC, or in minutes above 23");
  ("\\p";"\\p port";"";"listens for connections; 0 stops");
  ("\\P";"\\P 3";"";"floats are shown with so many digits, 0 for all");
  ("\\s";"\\s threads";"";"how many threads help with large vectors");
  ("\\S";"\\S seed";"";"the seed of random numbers");
  ("\\t";"\\t ms";"";"calls .z.ts every so often; \\t expression times it");
  ("\\ts";"\\ts expression";"";"milliseconds and bytes; \\ts:n runs it n times");
  ("\\T";"\\T seconds";"";"how long a request may take");
  ("\\v";"\\v .ns";"";"the variables of a namespace");
  ("\\w";"\\w";"";"memory in use");
  ("\\W";"\\W 0-6";"";"the day that weeks begin on");
  ("\\x";"\\x .z.pg";"";"removes a callback");
  ("\\z";"\\z 0|1";"";"reads dates as month/day or day/month");
  ("\\1";"\\1 file";"";"sends standard output to a file");
  ("\\2";"\\2 file";"";"sends standard error to a file");
  ("\\\\";"\\\\";"";"ends the process");

  / .Q
  (".Q.A";".Q.A";"\"ABCDEFGHIJKLMNOPQRSTUVWXYZ\"";"the capital letters");
  (".Q.a";".Q.a";"\"abcdefghijklmnopqrstuvwxyz\"";"the small letters");
  (".Q.n";".Q.n";"\"0123456789\"";"the digits");
  (".Q.nA";".Q.nA";"\"0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ\"";"digits and capital letters");
  (".Q.an";".Q.an";"\"abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ_0123456789\"";"letters, underscore and digits");
  (".Q.b6";".Q.b6";"\"ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/\"";"the 64 characters of base64");
  (".Q.x10";".Q.x10 12345";"\"AAAAAAADA5\"";"a long in 10 characters");
  (".Q.j10";".Q.j10 \"AAAAAAADA5\"";"12345";"what .Q.x10 wrote");
  (".Q.x12";".Q.x12 12345";"\"0000000009IX\"";"a long in 12 capital letters and digits");
  (".Q.j12";".Q.j12 \"0000000009IX\"";"12345";"what .Q.x12 wrote");
  (".Q.k";".Q.k";"5f";"the version of the language");
  (".Q.K";"type .Q.K";"-14h";"the date of this release");
  (".Q.t";".Q.t 7";"\"j\"";"the letters of the types, by number");
  (".Q.ty";".Q.ty 1 2";"\"j\"";"the letter of a value's type, a capital for atoms");
  (".Q.id";".Q.id `$\"a b\"";"`ab";"a name that q can read");
  (".Q.qt";".Q.qt ([]a:1 2)";"1b";"whether it is a table");
  (".Q.qp";".Q.qp ([]a:1 2)";"0";"whether it is a partitioned table: 1b, 0b for splayed, else 0");
  (".Q.s";".Q.s 1 2";"\"1 2\\n\"";"the text that the console shows");
  (".Q.s1";".Q.s1 1 2";"\"1 2\"";"the value written as q, as by -3!; not all of it can be read again by value: -8! and -9! keep everything");
  (".Q.f";".Q.f[2;3.14159]";"\"3.14\"";"a number with x decimals");
  (".Q.fmt";".Q.fmt[8;2;3.14159]";"\"    3.14\"";"the same, x characters wide");
  (".Q.opt";".Q.opt (\"-a\";\"1\")";"(,`a)!,,\"1\"";"command line options as a dictionary");
  (".Q.def";".Q.def[(enlist`a)!enlist 0] .Q.opt (\"-a\";\"1\")";"(,`a)!,1";"options with the types and defaults of x");
  (".Q.x";".Q.x";"";"what .Q.opt found before the options");
  (".Q.v";"count .Q.v `a`b";"2";"the value of a name, or the value itself");
  (".Q.V";".Q.V ([]a:1 2)";"(,`a)!,1 2";"a table as a dictionary");
  (".Q.ft";"keys .Q.ft[reverse;([k:1 2]v:3 4)]";",`k";"applies x to a keyed table without its keys");
  (".Q.ff";"cols .Q.ff[([]a:1 2);([]b:3 4)]";"`a`b";"adds the columns of y that x lacks, with nulls");
  (".Q.fu";".Q.fu[neg;1 1 2]";"-1 -1 -2";"applies x once to each distinct item");
  (".Q.addmonths";".Q.addmonths[2020.01.31;1]";"2020.03.02";"a date moved by months");
  (".Q.dd";".Q.dd[`a;`b]";"`a.b";"joins names with a point");
  (".Q.ind";"count .Q.ind[([]a:1 2 3);0 2]";"2";"rows by their numbers");
  (".Q.trp";".Q.trp[{x+1};`a;{[e;b]e}]";"\"type\"";"applies x to y; on an error z gets it and the calls that led to it");
  (".Q.trpd";".Q.trpd[+;2 3;{[e;b]e}]";"5";"the same with a list of arguments");
  (".Q.sbt";".Q.sbt";"";"the calls that led to an error, as text");
  (".Q.bt";".Q.bt";"";"writes the calls that led here");
  (".Q.btoa";".Q.btoa \"hello\"";"\"aGVsbG8=\"";"base64 text");
  (".Q.atob";"\"c\"$.Q.atob \"aGVsbG8=\"";"\"hello\"";"what base64 text stands for");
  (".h.br";".h.br";"\"<br>\"";"the line break of a page");
  (".h.c0";"";"";"a colour of links");
  (".h.c1";"";"";"the other colour of links");
  (".h.cd";".h.cd([]a:1 2;b:`x`y)";"(\"a,b\";\"1,x\";\"2,y\")";"a table as lines of CSV");
  (".h.code";".h.code\"see\\tf x\"";"\"see<code><nobr>f x</nobr></code>\"";"text in which parts between tabs are code");
  (".h.d";".h.d";"\" \"";"what stands between the fields of .h.td");
  (".h.ed";"";"";"a table as a spreadsheet");
  (".h.edsn";"";"";"several tables as sheets of one spreadsheet: names!tables");
  (".h.fram";"";"";"a page with a list of links beside what they lead to");
  (".h.ha";".h.ha[\"/t\";\"table\"]";"\"<a href=\\\"/t\\\">table</a>\"";"a link");
  (".h.hb";".h.hb[\"/t\";\"table\"]";"\"<a target=v href=\\\"/t\\\">table</a>\"";"a link that opens in the other frame");
  (".h.hc";".h.hc\"a<b\"";"\"a&lt;b\"";"text without markup of its own");
  (".h.he";"";"";"the response 400 with an error");
  (".h.hn";".h.hn[\"404 Not Found\";`txt;\"none\"]";"";"a response: status, format, body");
  (".h.hp";"";"";"the response with a page of these lines");
  (".h.hr";".h.hr\"abc\"";"\"---\"";"a line as long as the text");
  (".h.hta";".h.hta[`a;enlist[`href]!enlist\"/t\"]";"\"<a href=\\\"/t\\\">\"";"an opening tag with attributes");
  (".h.htac";".h.htac[`p;enlist[`id]!enlist`x;\"text\"]";"\"<p id=\\\"x\\\">text</p>\"";"an element with attributes");
  (".h.htc";".h.htc[`b;\"text\"]";"\"<b>text</b>\"";"an element");
  (".h.html";"";"";"a page with this body");
  (".h.http";".h.http\"see http://a.b\"";"\"see <a href=\\\"http://a.b\\\">http://a.b</a>\"";"text whose addresses are links");
  (".h.hu";".h.hu\"a b&c\"";"\"a%20b%26c\"";"text as part of an address");
  (".h.hug";"";"";"the same, with the characters that stay as they are");
  (".h.hy";"count .h.hy[`txt;\"text\"]";"102";"the response 200: format, body");
  (".h.HOME";".h.HOME";"\"html\"";"the folder of the documents that the server hands out");
  (".h.iso8601";".h.iso8601 2024.05.06D07:08:09";"\"2024-05-06T07:08:09.000000000\"";"a time as other programs write it");
  (".h.jx";"";"";"the lines of a page that shows a value from row j on");
  (".h.ka";".h.ka 1";"\"keep-alive\"";"the header value that keeps a connection, or not");
  (".h.logo";"";"";"what stands above the pages of values");
  (".h.nbr";".h.nbr\"a b\"";"\"<nobr>a b</nobr>\"";"text that is not broken into lines");
  (".h.pre";".h.pre(\"ab\";\"cd\")";"\"<pre>ab\\ncd</pre>\"";"lines as they are");
  (".h.sa";"";"";"the style of links");
  (".h.sb";"";"";"the style of pages");
  (".h.sc";".h.sc";"\"$-.+!*'(),abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ_0123456789\"";"the characters that .h.hu leaves as they are");
  (".h.sites";".h.sites:(\"https://app.example.org\";\"http://localhost:3000\")";"";"other sites whose pages may open a WebSocket here");
  (".h.td";".h.td([]a:1 2;b:`x`y)";"(\"a\\tb\";\"1\\tx\";\"2\\ty\")";"a table as lines with .h.d between the fields");
  (".h.text";".h.text(\"ab\";\"cd\")";"\"<p>ab</p>\\n<p>cd</p>\\n\"";"a paragraph for each line");
  (".h.ty";".h.ty`csv";"\"text/comma-separated-values\"";"how formats are called in responses");
  (".h.uh";".h.uh\"a%20b\"";"\"a b\"";"the text that an address has written");
  (".h.val";"";"";"evaluates what is asked of the web console: value, or a function of yours");
  (".h.xd";"";"";"a table as XML");
  (".h.xmp";"";"";"lines as an example");
  (".h.xs";".h.xs\"a<b&c\"";"\"a&lt;b&amp;c\"";"text as XML");
  (".vl.load_natives";"";"";"binds what a library script calls of the program; scripts begin with it");
  (".vl.hopen_qfork";"";"";"a copy of this process: never on this system, 'nofork");
  (".vl.hopen_qspawn";"";"";"a worker process under a name; arguments or options");
  (".vl.hopen_duckdb";"";"";"a DuckDB database under a name");
  (".vl.hopen_kafka";"";"";"a Kafka client under a name");
  (".Q.ops";"count cols .Q.ops[]";"8";"what is known of each word");
  (".Q.res";"`select in .Q.res";"1b";"reserved words");
  (".Q.hg";"";"";"fetches a web address");
  (".Q.hp";"";"";"posts to a web address: address, type, text");
  (".j.j";".j.j `a`b!1 2";"\"{\\\"a\\\":1,\\\"b\\\":2}\"";"a value as JSON text; symbols of a stored table through value first");
  (".j.k";".j.k \"[1,2,null]\"";"1 2 0n";"the value that JSON text stands for; .j.read is for tables");
  (".j.jd";".j.jd(1 0w;enlist[`null0w]!enlist 1b)";"\"[1,null]\"";"a value as JSON, with options: null0w, prec");
  (".h.tx";"key .h.tx";"`raw`json`jsonl`ndjson`csv`txt`tsv`xml`xls`parquet";"how tables become text, by format; set asks it for files with such an ending");
  (".h.xt";".h.xt[`json;enlist \"[1,2]\"]";",1 2f";"the values of JSON texts");
  (".Q.sha1";".Q.sha1 \"abc\"";"0xa9993e364706816aba3e25717850c26c9cd0d89d";"the SHA-1 digest");
  (".Q.gz";".Q.gz";"";"compresses as gzip; without a level, expands");
  (".Q.gc";".Q.gc[]";"";"gives free memory back to the system");
  (".Q.w";".Q.w[]";"";"memory in use");
  (".Q.ts";"last .Q.ts[+;2 3]";"5";"milliseconds and bytes of a call, and its result");
  (".Q.cn";".Q.cn ([]a:1 2)";"2";"the number of rows");
  (".Q.addr";".Q.addr `localhost";"2130706433i";"the address of a host name");
  (".Q.host";".Q.host .z.a";"";"the host name of an address");
  (".Q.en";".Q.en[`:db;t]";"";"symbols become places in the file db/sym");
  (".Q.salvage";"`:new/t/ set .Q.salvage`:db/t/";"";"the rows of a damaged table before the damage");
  (".Q.fs";".Q.fs[{n::count x};`:a.txt 0: (\"ab\";\"cd\")]";"6";"applies x to the lines of a file, in lumps");
  (".Q.fsn";".Q.fsn[f;`:a.txt;100000]";"";"the same in lumps of z bytes");
  (".Q.lines";".Q.lines[f;lump]";"";"applies f to the whole lines of what lump gives from each offset on");
  (".Q.fps";".Q.fps[f;`:pipe]";"";"as .Q.fs, from a named pipe");
  (".Q.fpn";".Q.fpn[f;`:pipe;100000]";"";"the same in lumps of z bytes");
  (".Q.par";".Q.par[`:db;2024.01.01;`t]";"";"where a table of a partition is stored");
  (".Q.pf";".Q.pf";"";"the column that partitions are by");
  (".Q.pv";".Q.pv";"";"the values of partitions, which we do not have: empty");
  (".Q.PV";".Q.PV";"";"as .Q.pv");
  (".Q.pd";".Q.pd";"";"the folders of partitions, which we do not have: empty");
  (".Q.PD";".Q.PD";"";"as .Q.pd");
  (".Q.pt";".Q.pt";"";"the partitioned tables: none");
  (".Q.pn";".Q.pn";"";"rows in each partition: none");
  (".Q.vp";".Q.vp";"";"tables that partitions lack: none");
  (".Q.D";".Q.D";"";"the segments of partitions: none");
  (".Q.bvi";".Q.bvi[]";"()";"the views of partitions: none");
  (".Q.MAP";".Q.MAP[]";"()";"maps partitions: there are none");
  (".Q.c";"key .Q.c";"";"what .Q is made of");
  (".Q.M";".Q.M";"";"the longest vector that is written at once");

  / .help
  (".help.text";".help.text \"til\"";"";"the answer to a question as a value");
  (".help.find";".help.find \"running total\"";"";"what mentions all these words");
  (".help.get";".help.get `til";"";"what is known of one name");
  (".help.args";".help.args[]";"";"every part of every comment as a table");
  (".help.funcs";".help.funcs";"";"where documented names are defined");
  (".help.types";".help.types";"";"the types: number, letter, size, nulls, infinities");
  (".help.cmdline";".help.cmdline";"";"the options of the command line");
  (".help.url";".help.url";"\"\"";"where help is asked for on the web; nowhere when empty");

  / .z
  (".z.a";".z.a";"";"the IPv4 address of this host, or of who asks");
  (".z.ac";".z.ac:{$[x[0]~\"up\";(2;.h.hy[`txt;\"ok\"]);(4;\"\")]}";"";"decides who is let in by HTTP: (answer;text)");
  (".z.ac";"0";"";"asks for a name and password");
  (".z.ac";"1";"";"lets in, past the passwords of -U");
  (".z.ac";"2";"";"the text is the whole response");
  (".z.ac";"4";"";"leaves it to the passwords of -U");
  (".z.b";".z.b";"";"which views depend on which variables");
  (".z.bm";"";"";"called with a message that is no valid one");
  (".z.c";".z.c";"";"the number of processors");
  (".z.d";".z.d";"";"today, UTC");
  (".z.D";".z.D";"";"today, local time");
  (".z.e";".z.e";"";"the encryption of the connection that asks");
  (".z.ex";".z.ex";"";"the function that failed last");
  (".z.ey";".z.ey";"";"the arguments that it was given");
  (".z.exit";"";"";"{[status]} is called when the process ends");
  (".z.f";".z.f";"";"the script on the command line");
  (".z.H";".z.H";"";"the open connections");
  (".z.h";".z.h";"";"the name of this host");
  (".z.i";".z.i";"";"the number of this process");
  (".z.K";".z.K";"5f";"the version of the language");
  (".z.k";".z.k";"2026.10.26";"the date of this release");
  (".z.N";".z.N";"";"the time of day, local, in nanoseconds");
  (".z.n";".z.n";"";"the time of day, UTC, in nanoseconds");
  (".z.o";".z.o";"`l64";"the operating system");
  (".z.P";".z.P";"";"now, local time");
  (".z.p";".z.p";"";"now, UTC");
  (".z.pc";"";"";"{[handle]} is called when a connection has closed");
  (".z.pd";"";"";"the connections that peach may use");
  (".z.pg";"";"";"{[query]} answers a request");
  (".z.ph";".z.ph:{.h.hy[`txt]first x}";"";"answers HTTP GET: the path and query, then the header");
  (".z.pi";"";"";"{[text]} is given each console line");
  (".z.pm";"";"";"{[request]} answers PUT, PATCH, DELETE: method, path and query, headers; x[2]`:body");
  (".z.po";"";"";"{[handle]} is called when a connection has opened");
  (".z.pp";"";"";"{[request]} answers HTTP POST: the body, then the headers; x[1]`:path");
  (".z.pq";"";"";"{[query]} answers remote consoles");
  (".z.ps";"";"";"{[query]} takes a message that wants no answer");
  (".z.pw";"";"";"{[user;password]} decides who may log in");
  (".z.q";".z.q";"";"whether the process is quiet");
  (".z.s";"{$[x<2;1;x*.z.s x-1]}5";"120";"the function that runs, to call itself");
  (".z.T";".z.T";"";"the time of day, local, in milliseconds");
  (".z.t";".z.t";"";"the time of day, UTC, in milliseconds");
  (".z.ts";"";"";"{[now]} is called by the timer: \\t");
  (".z.u";".z.u";"";"the user, or who asks");
  (".z.v";"key .z.v";"`version`QCFG`QHOME`QINIT`QPATH";"versions and settings of this process");
  (".z.vs";"";"";"{[name;index]} is called when a global is assigned");
  (".z.W";".z.W";"";"what waits to be sent, by connection");
  (".z.w";".z.w";"0i";"the connection that asks, 0 for none");
  (".z.wc";"";"";"{[handle]} is called when a WebSocket has closed");
  (".z.wo";"";"";"{[handle]} is called when a WebSocket has opened");
  (".z.ws";"";"";"{[message]} takes a WebSocket message");
  (".z.X";".z.X";"";"the whole command line");
  (".z.x";".z.x";"";"the arguments behind the script");
  (".z.Z";".z.Z";"";"now, local time, as a datetime");
  (".z.z";".z.z";"";"now, UTC, as a datetime");
  (".z.zd";"";"";"how files are compressed: (block size;method;level)"));

/ The options of the command line, by their first word.
.help.i.builtin,:{flip`name`call`result`meaning!flip{(first" "vs x;x;"";y)}'[x`option;x`what]}select from .help.cmdline where supported;

/ A text of one character is read as that character.
update name:`$name,call:?[0=count each call;name;call],result:((),/:result)from`.help.i.builtin;
.help.i.pad:{$[x>count y;x$y;y," "]};
.help.i.exline:{[pad;call;result;meaning].help.i.pad[pad 0;call],"/ ",.help.i.pad[pad 1;result],meaning};

/ ---- Pages: a summary, lines that open the page, and the names that it lists; without names, its own namespace

.help.i.aliases:`iterators`tutorial`debug`pandas`rest`http`pivot`dataframe!`adverbs`started`debugger`python`web`web`table`table;

/ What others call the words above, where the search would lead astray
.help.i.others:{[names;words](`$raze words)!raze count'[words]#'names}. @[;1;","vs/:]flip(
  (`sums;"cumsum,cumulative sum");
  (`deltas;"diff");
  (`prev;"lag,shift");
  (`next;"lead");
  (`count;"len,length,size");
  (`distinct;"unique,drop_duplicates");
  (`asc;"sorted");
  (`each;"map,list comprehension");
  (`over;"reduce");
  (`where;"filter");
  (`flip;"zip,transpose");
  (`within;"between");
  (`like;"contains");
  (`ssr;"replace");
  (`vs;"split");
  (`rlike;"regex,regexp");
  (`null;"nan,none");
  (`peach;"parallel,thread,threads");
  (`by;"groupby,group by,partition by");
  (`xbar;"resample,histogram");
  (`wavg;"vwap");
  (`finance;"drawdown,business days,interpolation,regression,volatility");
  (`insert;"insert into");
  (`update;"add column");
  (`delete;"drop column");
  (`meta;"describe");
  (`loaders;"read csv,write csv,save table,load table");
  (`sv;"join strings");
  (`til;"enumerate,range");
  (`else;"elif,switch,ternary,if else");
  (`break;"continue,loop");
  (`pad;"zfill");
  (`string_agg;"group_concat");
  (`sessions;"sessionize");
  (`print;"stdout,-1,echo");
  (`stderr;"-2");
  (`.Q.hg;"http request,get request,download");
  (`$"unit test";"setup,pytest");
  (`schema;"create table");
  (`limit;"head,tail,top");
  (`exception;"try,except,catch,throw,raise,signal");
  (`lambda;"function,def");
  (`argv;"getopt,argparse,args,arguments");
  (`stdin;"standard input,input");
  (`to_date;"strptime,parse date,date format");
  (`weekday;"day of week");
  (`$"$";"cast,convert,astype");
  (`$"date parts";"year,month,hour,extract,extract month");
  (`$"order by";"sort_values");
  (`$"::";"global");
  (`$":";"return");
  (`$"0!";"unkey,reset_index");
  (`$"!";"dict,dictionary");
  (`$"-U";"users,auth,basic auth,login"));
.help.i.pages:1!flip`page`summary`webtopic`blurb`members!flip(
  (`started;"first steps";`started;(
    "q)2*3+4                         / right to left, without precedence";
    "14";
    "q)sum x*x:til 5                 / words and verbs take whole lists";
    "30";
    "q)f:{[a;b]a+b};f[2;3]           / a function; x, y and z need no names";
    "5";
    "q)t:([]s:`a`b`a;v:1 2 3)        / a table";
    "q)exec sum v by s from t        / a query";
    "a| 4";
    "b| 2";
    "q)f[2;`a]                       / an error stops within the function";
    "'type";
    "q))b                             / whose values can be looked at";
    "`a";
    "q))\\                            / one backslash leaves it";
    "q)\\l script.q                    / runs a file";
    "q)\\\\                             / ends the process");`til`sum`select`count`type);
  (`sql;"from SQL: what one writes there and here";`sql;(
    "Columns and conditions stand in q's order; a comma means AND.";
    "SELECT s,SUM(v) AS n FROM t GROUP BY s   select n:sum v by s from t";
    "SELECT COUNT(*) FROM t                   count t";
    "SELECT s,COUNT(*) FROM t GROUP BY s      select count i by s from t";
    "SELECT DISTINCT s FROM t                 select distinct s from t";
    "WHERE s='a' AND v BETWEEN 1 AND 5        where s=`a,v within 1 5";
    "WHERE s IN ('a','b') AND v IS NOT NULL   where s in`a`b,not null v";
    "ORDER BY v DESC LIMIT 10                 10 sublist`v xdesc t";
    "CASE WHEN v>2 THEN 1 ELSE 0 END          ?[v>2;1;0]";
    "COALESCE(v,0)                            0^v";
    "t LEFT JOIN u USING (s)                  t lj`s xkey u";
    "t UNION ALL u                            t,u";
    "INSERT INTO t VALUES ('a',4)             `t insert(`a;4)";
    "UPDATE t SET v=0 WHERE s='a'             update v:0 from`t where s=`a";
    "DELETE FROM t WHERE v<0                  delete from`t where v<0";
    "CREATE TABLE t (s VARCHAR,v BIGINT)      t:([]s:0#`;v:0#0)";
    "What surprises:";
    "  update v:0 from t                      answers a new table; `t changes t";
    "  where v<5                              finds nulls, too: below everything";
    "  where id=i                             is about row numbers: columns hide";
    "                                         variables, and i is the row's number";
    "  where(a=1)|b=2                         wants the parentheses: q reads from";
    "                                         the right, without precedence";
    "  where name like\"abc\"                   for texts; = compares their letters";
    "SQL itself runs, too: \\?duckdb");0#`);
  (`python;"from Python: what one writes there and here";`python;(
    "x = 5;  x == 5                           x:5;  x=5, and x~5 for one answer";
    "[1, 2, 3];  {'a': 1, 'b': 2}             1 2 3;  `a`b!1 2";
    "len(x);  range(5);  x[-1];  x[1:3]       count x;  til 5;  last x;  x 1 2";
    "[f(y) for y in x]                        f each x, and often just f x";
    "[y for y in x if y > 2]                  x where x>2";
    "def f(a, b): return a + b                f:{[a;b]a+b}";
    "a if x > 2 else b                        $[x>2;a;b]";
    "for y in x: f(y);  while x < 9:          f each x;  while[x<9;x+:1]";
    "10 / 2;  10 // 3;  10 % 3               10%2;  10 div 3;  10 mod 3";
    "s.split(',');  ','.join(x)               \",\"vs s;  \",\"sv x";
    "str(5);  int('5');  f'{a} b'             string 5;  \"J\"$\"5\";  string[a],\" b\"";
    "print(x);  import m                      show x;  \\l m.q";
    "try: ... except: ...                     @[f;x;{\"failed: \",x}]";
    "open('f').read().splitlines()            read0`:f";
    "t['price'];  t.iloc[0]                   t`price;  t 0";
    "t[t.v > 2]                               select from t where v>2";
    "t.groupby('s').v.sum()                   select sum v by s from t";
    "t.fillna(0).v;  t.v.isna()               0^t`v;  null t`v";
    "What surprises:";
    "  10/2                                   / begins a comment or means over";
    "  2*3+4                                  is 14: from the right, no precedence";
    "  \"abc\"=\"abc\"                            is 111b, by letter; ~ compares all";
    "  \"a\"                                    is a letter; a text: enlist\"a\"";
    "  f(2;3)                                 is one argument, a list; two: f[2;3]";
    "  x 0 -1                                 is two places; x[0]-1 subtracts";
    "  'len                                   as an error: the name has no value";
    "  t`v after t:select sum v by s from t   looks for a row: exec v from t, or 0!t");0#`);
  (`web;"answering browsers and programs: REST";`web;(
    "The port of -p serves browsers and programs; this is a small REST service:";
    "t:([id:1 2]room:`a`b)";
    "answer:{.h.hy[`json].j.j x}";
    "none:.h.hn[\"404 Not Found\";`txt;\"there is none\\n\"]";
    "id:{\"J\"$last\"/\"vs first\"?\"vs x}";
    "/ GET /bookings, GET /bookings/1: the path, then the headers";
    ".z.ph:{$[not x[0]like\"bookings*\";none;null i:id x 0;answer 0!t;";
    "  i in exec id from t;answer t i;none]}";
    "/ POST /bookings {\"id\":3,\"room\":\"c\"}: the body, then headers, with `:path";
    ".z.pp:{`t upsert(\"j\"$r`id;`$(r:.j.k x 0)`room);answer r}";
    "/ PUT, PATCH, DELETE: method, path, then headers, with `:body";
    ".z.pm:{n:id x 1;delete from`t where id=n;";
    "  if[`PUT~x 0;`t upsert(n;`$(.j.k x[2]`:body)`room)];answer n}";
    "What follows ? in a path: (!/)\"S=&\"0:\"room=a&day=1\"; .h.uh undoes %20.";
    "With -e 2 the server tells why a function failed. Who may come in: \\?.z.ac");`.z.ph`.z.pp`.z.pm`.z.ac`.z.ws`.h.hy`.h.hn`.h.he`.h.uh`.h.hu`.j.j`.j.k);
  (`debugger;"where an error stops, and how to look around";`debugger;(
    "An error in a function that was called at the prompt stops there:";
    "q)f:{[a]b:2*a;b+`s}";
    "q)f 1";
    "'type";
    "  [1]  f:{[a]b:2*a;b+`s}";
    "q))a,b                                   / names have their values";
    "1 2";
    "q))`                                     / a backtick: out, to who called it";
    "q)).                                     / a point: back in";
    "q))&                                     / shows the error again";
    "q)).Q.bt[]                               / all calls that led here";
    "q)):5                                    / goes on with 5 as the answer";
    "q))\\                                     / gives up";
    "0N!x shows x and passes it on. Who catches an error sees the calls with";
    "  .Q.trp[f;x;{[e;b]-1 e,\"\\n\",.Q.sbt b}]";
    "\\e 2 has a server show why requests fail, \\e 1 stops there.");0#`);
  (`math;"numbers, totals and running totals";`math;enlist"q)(asc x)floor .9*count x         / a percentile of x";`abs`neg`signum`floor`ceiling`reciprocal`sqrt`exp`log`xexp`xlog`div`mod`xbar`sum`prd`avg`med`max`min`dev`sdev`var`svar`wsum`wavg`cov`scov`cor`sums`prds`maxs`mins`avgs`deltas`ratios`msum`mavg`mcount`mmax`mmin`mdev`ema`mmu`inv`lsq);
  (`strings;"text and patterns";`strings;();`string`lower`upper`trim`ltrim`rtrim`like`rlike`ss`ssr`vs`sv`md5);
  (`temporal;"dates and times";`temporal;enlist"Dates count from 2000.01.01. `date$, `month$, `minute$ and their like cut a time down. \"P\"$\"2024-03-04T10:00:00\" reads one, with its seconds.";`gtime`ltime`xbar`.z.p`.z.P`.z.d`.z.D`.z.t`.z.T`.Q.addmonths);
  (`table;"making, reading and changing tables";`table;(
    "q)t:([]s:`a`b`a;k:`x`x`y;v:1 2 3)";
    "q)exec`x`y#k!v by s:s from t      / a pivot: a column for each k";
    "q)select from t where v=(max;v)fby s / the rows with the largest v of each s");`select`exec`update`delete`insert`upsert`cols`meta`keys`xkey`xcol`xcols`xasc`xdesc`xgroup`ungroup`flip`fby`tables);
  (`finance;"bars, quotes, rolling figures: lines to begin with";`finance;(
    "Trades t (sym time px sz), quotes q (sym time bid), prices px, numbers x y:";
    "q)b:select last px,sum sz by 0D00:05 xbar time from t where sym=`a";
    "q)g:([]time:2024.01.02D09:30+0D00:05*til 78) / a grid: bars without trades, too";
    "q)update fills px,0^sz from g lj b";
    "q)j:aj[`sym`time;t;update at:time from q]    / the last quote before each trade";
    "q)update bid:?[time>at+0D00:01;0n;bid]from j / but none older than a minute";
    "q)c:{[n;x;y]((n mavg x*y)-(n mavg x)*n mavg y)%(n mdev x)*n mdev y}";
    "q)c[20;x;y]                                  / rolling correlation";
    "q)p:{[p;x]i:floor r:p*-1+count x:asc x;x[i]+(r-i)*0f^x[i+1]-x i}";
    "q)p[.5 .95;x]                                / percentiles";
    "q)l:{[x;y;z]i:0|(-2+count x)&x bin z;y[i]+(z-x i)*(y[i+1]-y i)%x[i+1]-x i}";
    "q)l[0 10 20f;0 1 3f;5 15f]                   / on lines between known points";
    "q)d where 1<(d:2024.01.01+til 31)mod 7       / weekdays; holidays: except h";
    "q)max 1-px%maxs px                           / the largest drawdown";
    "q)first enlist[y]lsq(count[x]#1f;x)          / a and b of y=a+b*x";
    "q)sqrt[252]*sdev 1_deltas log px             / volatility of a year");`xbar`aj`wj`wavg`ema`mavg`mdev`ratios`cor`lsq);
  (`joins;"tables put together";`joins;();`lj`ljf`ij`ijf`pj`uj`ujf`ej`aj`aj0`ajf`ajf0`asof`wj`wj1);
  (`handles;"files and connections";`handles;();`hsym`hopen`hclose`read0`read1`hcount`hdel`get`set`save`load`.z.w`.Q.fs,`$("0:";"1:"));
  (`adverbs;"functions applied to the items of lists";`adverbs;();(`$("'";"/";"\\";"':";"/:";"\\:")),`each`over`scan`prior`peach);
  (`ffi;"functions of C libraries";`ffi;(
    "q)pow:.ffi.bind[`pow;\"ff\";\"f\"]          / types: arguments, answer";
    "q)pow(2f;10f;::)                        / one list, which ends in ::";
    "1024f";
    "q).ffi.callFunction[(\"f\";`sqrt)](16f;::)";
    "4f";
    "q)qsort:.ffi.bind[`qsort;\"Jjjk\";\" \"]     / capitals: vectors";
    "q)by:({(x>y)-x<y};\"JJ\";\"i\")              / a q function for C";
    "q)v:3 1 2;qsort(v;3;8;by);v";
    "1 2 3";
    "q)f:`mylib 2:(`f;2)                     / C written for vorlen_k.h");enlist`$"2:");
  (`loaders;"tables from text files";`loaders;(
    "q)`:t.csv set([]s:`a`b;v:1 2)           / the ending says how it is written";
    "q)`:t.csv set 0!select sum v by s from t / not with keys";
    "q)select from`:t.csv                    / and read: csv tsv json jsonl ndjson";
    "q).csv.read[`:t.csv;::;(enlist`s)!enlist\"s\";::]  / with types of your own";
    "q).csv.read[`:t.csv;`t;::;::]           / into the table t, which may be there";
    "q).csv.read[`:t.csv;{[batch;rejects;at]show batch};::;::] / batch by batch";
    "q).j.read[`:t.json;::;::;(enlist`path)!enlist`data`rows]  / rows deep in a document";
    "q).csv.info[`:t.csv;::]                 / the types that would be taken";
    "q)o:`ignore_errors`store_rejects!11b    / bad rows go to reject_errors";
    "q).csv.read[`:t.csv;::;\"sj\";o]";
    "q)`:t.json 0:enlist .j.j t              / one array; set writes rows as lines";
    "q)`:t.csv upsert(`c;3)                  / adds a row, written as the file writes its own");`read0`get`set`.j.j`.j.k`.h.tx,`$"0:");
  (`.j;"JSON";`json;();0#`);
  (`duckdb;"SQL on DuckDB databases";`duckdb;(
    "q)h:hopen(`:vl:duckdb:sales;\"sales.db\")";
    "q)h\"SELECT sum(v) AS v FROM trades\"";
    "q)h(\"SELECT * FROM trades WHERE v>?\";enlist 10)    / a value for each ?";
    "q)h(\"SELECT $a+$b AS c\";`a`b!1 2)                  / or by name";
    "q)t:get`:vl:duckdb:sales:trades/                   / a table over there";
    "q)`:vl:duckdb:sales:trades/ set t                  / stores one; upsert adds rows, or changes them by key";
    "q)`:t.parquet set t                                 / a file that other programs read; get and select read it";
    "q)s)SELECT $x + 1 AS y                              / on the main database, with q's variable x";
    "q).duckdb.err[]                                     / why the last one failed";
    "q).duckdb.exec[.duckdb.main[];\"FROM 'a.parquet'\"]  / without a file");0#`);
  (`namespaces;"what names and symbols mean";`namespaces;(
    "\\d .a     / from here on lim is .a.lim, up to \\d .";
    "f:{lim}   / for good, wherever f is called; the root's is `.[`lim]";
    "get`lim   / a symbol means what \\d says when it is used; `.a.lim is plain";
    "lim::2    / assigns .a.lim, as in functions; at the root it makes a view";
    "\\l x.q    / puts back the namespace that was there before");0#`);
  (`syscmds;"commands that begin with a backslash";`syscmds;();`$("\\a";"\\b";"\\B";"\\c";"\\C";"\\cd";"\\classic";"\\d";"\\e";"\\E";"\\f";"\\g";"\\l";"\\o";"\\p";"\\P";"\\s";"\\S";"\\t";"\\ts";"\\T";"\\v";"\\w";"\\W";"\\x";"\\z";"\\1";"\\2";"\\\\"));
  (`cmdline;"options of the command line";`cmdline;enlist"A script may stand first. What follows the options is in .z.x.";0#`);
  (`types;"types, their numbers, letters and nulls";`types;();0#`);
  (`.z;"this process and its callbacks";`.z;();0#`);
  (`.Q;"utilities";`.Q;();0#`);
  (`.h;"markup, and what the web server answers";`.h;();0#`));

update blurb:((),/:/:blurb)from`.help.i.pages;

.help.i.typelines:{[]
  shown:{"\n"vs -1_.Q.s x};
  raze shown each(select n,c,`$name,`$nul,literal:`${$[30>count x;x;(27#x),".."]}each -3!'literal from .help.types where n<20;
    select n,`$name,literal:`$-3!'literal from .help.types where n>=20)};
.help.i.flaglines:{[]
  f:select from .help.cmdline where supported;
  .help.i.pairs[f`option]f[`what],'{$[null x;"";" (",string[x],")"]}each f`syscmd};

/ ---- What \? alone shows

.help.i.indexlines:{[]
  page:{("\\?",string x;.help.i.pages[x;`summary])};
  spaces:distinct exec ns from .help.namespaces[]where not ns in`.`.z`.Q`.h`.j;
  about:{[ns]own:string[ns],": ";d:.help.oneline ns;$[d like own,"*";count[own]_d;d]};
  rows:(page`started;("\\?til";"any word, verb or command")),(page each`.z`.Q`.h`.j),
    $[count spaces;{[about;ns]("\\?",string ns;about ns)}[about]each spaces;enlist("\\l vl";"loads the standard library")],
    page each`adverbs`syscmds`cmdline`types;
  enlist["vorlen help \302\267 one line per meaning \302\267 \\?name shows it \302\267 \\??name shows it in full"],
    .help.i.pairs[rows[;0];rows[;1]],{x," "sv"\\?",/:string y}'[("topics: ";"guides: ";"extensions: ");(`math`strings`temporal`table`joins`finance`namespaces;`sql`python`web`debug;`handles`loaders`ffi`duckdb)]};

/ ---- Registration. A page never takes the place of a name.

{[lines].help.i.r'[key lines;"\n"sv/:value lines]}
  .help.i.exline[36 24]'[.help.i.builtin`call;.help.i.builtin`result;.help.i.builtin`meaning]group .help.i.builtin`name;
{if[not x in key .help.i.argsd;.help.i.r[x;.help.i.exline[36 0;"\\?",string x;"";y," \302\267 page"]]]}'[exec page from .help.i.pages;exec summary from .help.i.pages];
{if[not x in key .help.i.argsd;.help.i.r[x;.help.i.exline[36 0;"\\?",string x;"";"the same as \\?",string y]]]}'[key .help.i.aliases;value .help.i.aliases];
