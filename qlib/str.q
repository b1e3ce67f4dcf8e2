/ .str: formatting, and tests and changes of a text or of each text in a list. A symbol reads as its text.

.vl.load_natives`str

.str.i.text:{$[(type x)in -20 -11 11 20h;string x;-10h=type x;enlist x;(type x)in 0 10h;x;'`type]}
.str.i.each:{[f;x]$[0h=type x:.str.i.text x;.z.s[f]each x;f x]}
.str.i.all_in:{[s;alphabet]$[count s;all s in alphabet;0b]}
.str.i.cased_in:{[s;alphabet].str.i.all_in[s where s in .Q.a,.Q.A;alphabet]}
.str.i.msg:{[msg;engine;unescape]$[10h=type msg;unescape msg;0h<>type msg;'`type;10h=type first msg;engine msg;'`type]}

/ Without blanks, tabs and line ends at both ends
/ @eg .str.strip"  text\n"
.str.strip:{.str.i.each[.str.i.strip;x]}

/ Without blanks, tabs and line ends at the start
/ @eg .str.lstrip"  text\n"
.str.lstrip:{.str.i.each[.str.i.lstrip;x]}

/ Without blanks, tabs and line ends at the end
/ @eg .str.rstrip"  text\n"
.str.rstrip:{.str.i.each[.str.i.rstrip;x]}

/ Whether the text begins with the prefix
/ @eg .str.startswith["readme.md";"read"]
.str.startswith:{[s;prefix]p:.str.i.text prefix;.str.i.each[{[p;s]p~(count[p]&count s)#s}p;s]}

/ Whether the text ends with the suffix
/ @eg .str.endswith["readme.md";".md"]
.str.endswith:{[s;suffix]p:.str.i.text suffix;.str.i.each[{[p;s]p~neg[count[p]&count s]#s}p;s]}

/ The text without one such prefix, unchanged where it has none
/ @eg .str.removeprefix["readme.md";"read"]
.str.removeprefix:{[s;prefix]p:.str.i.text prefix;.str.i.each[{[p;s]$[.str.startswith[s;p];count[p]_s;s]}p;s]}

/ The text without one such suffix, unchanged where it has none
/ @eg .str.removesuffix["readme.md";".md"]
.str.removesuffix:{[s;suffix]p:.str.i.text suffix;.str.i.each[{[p;s]$[.str.endswith[s;p];neg[count p]_s;s]}p;s]}

/ Text from a template with % conversions, and its arguments
/ @eg .str.printf("%5.1f of %s";3.14159;`pi)
.str.printf:{.str.i.msg[x;.str.i.printf;ssr[;"%%";"%"]]}

/ Text from a template with {} fields, and its arguments
/ @eg .str.format("{:>8.2f} {:,}";3.14159;1234567)
.str.format:{.str.i.msg[x;.str.i.format;{ssr[ssr[x;"{{";"{"];"}}";"}"]}]}

/ Whether there are letters, and nothing else
/ @eg .str.isalpha("text";"a1";"")
.str.isalpha:{.str.i.each[.str.i.all_in[;.Q.a,.Q.A];x]}

/ Whether there are digits, and nothing else
/ @eg .str.isdigit("123";"a1";"")
.str.isdigit:{.str.i.each[.str.i.all_in[;.Q.n];x]}

/ Whether there are letters or digits, and nothing else
/ @eg .str.isalnum("a1";"a_1")
.str.isalnum:{.str.i.each[.str.i.all_in[;.Q.a,.Q.A,.Q.n];x]}

/ Whether there are blanks, tabs or line ends, and nothing else
/ @eg .str.isspace" \t"
.str.isspace:{.str.i.each[.str.i.all_in[;"\t\n\r "];x]}

/ Whether there are letters, and all of them are upper case
/ @eg .str.isupper("AB1";"Ab";"1")
.str.isupper:{.str.i.each[.str.i.cased_in[;.Q.A];x]}

/ Whether there are letters, and all of them are lower case
/ @eg .str.islower("ab1";"Ab";"1")
.str.islower:{.str.i.each[.str.i.cased_in[;.Q.a];x]}
