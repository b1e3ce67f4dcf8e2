/ .regexp: regular expressions over a text, a symbol, or a list or dictionary of them.
/ Flags go into the pattern: (?i) for both cases, (?s) for a dot that matches line ends, (?m) for lines.

.vl.load_natives`regexp

/ Whether the pattern occurs in the text
/ @param s a text, a symbol, or a list or dictionary of them
/ @param p the pattern
/ @eg .regexp.matches["order 66";"[0-9]+"]
.regexp.matches:{[s;p].regexp.i.test[s;p;0b]}

/ Whether the pattern covers the whole text
/ @eg .regexp.full_match["66";"[0-9]+"]
.regexp.full_match:{[s;p].regexp.i.test[s;p;1b]}

/ The first match, "" without one
/ @eg .regexp.extract["order 66";"[0-9]+"]
.regexp.extract:{[s;p].regexp.i.extract[s;p]}

/ What the groups of the first match hold
/ @eg .regexp.groups["key=value";"(.*)=(.*)"]
.regexp.groups:{[s;p].regexp.i.groups[s;p]}

/ Every match
/ @eg .regexp.extract_all["a1b22";"[0-9]+"]
.regexp.extract_all:{[s;p].regexp.i.extract_all[s;p]}

/ What the groups of every match hold
/ @eg .regexp.groups_all["a=1,b=2";"(.)=(.)"]
.regexp.groups_all:{[s;p].regexp.i.groups_all[s;p]}

/ The text with its first match replaced; \1 to \9 in the replacement stand for the groups
/ @eg .regexp.replace["2001-02";"(\\d+)-(\\d+)";"\\2/\\1"]
.regexp.replace:{[s;p;r].regexp.i.replace[s;p;r;0b]}

/ The text with every match replaced
/ @eg .regexp.replace_all["a-b-c";"-";"+"]
.regexp.replace_all:{[s;p;r].regexp.i.replace[s;p;r;1b]}

/ The pieces between the matches
/ @eg .regexp.split["a, b;c";"[,;] *"]
.regexp.split:{[s;p].regexp.i.split[s;p]}

/ The text as a pattern that matches just it
/ @eg .regexp.escape["1+1"]
.regexp.escape:{[s].regexp.i.escape[s]}

/ The DuckDB whose regular expressions are the same
.regexp.version:.regexp.version
/ Whether a DuckDB connection has the same regular expressions
.regexp.duckdb_match:{[h].regexp.version~first(h"SELECT version() AS v")`v}
