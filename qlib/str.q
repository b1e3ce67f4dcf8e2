/ .str: formatting, and tests and changes of a text or of each text in a list; a symbol reads as its text
.vl.load_natives`str

.str.i.text:{$[(type x)in -11 11h;string x;-10h=type x;enlist x;(type x)in 0 10h;x;'`type]}
.str.i.each:{[f;x]$[0h=type x:.str.i.text x;.z.s[f]each x;f x]}
.str.i.all_in:{[s;alphabet]$[count s;all s in alphabet;0b]}
.str.i.cased_in:{[s;alphabet].str.i.all_in[s where s in .Q.a,.Q.A;alphabet]}
.str.i.msg:{[msg;engine;unescape]$[10h=type msg;unescape msg;0h<>type msg;'`type;10h=type first msg;engine msg;'`type]}

/ Without blanks, tabs and line ends at both ends, the start, the end
/ @example .str.strip"  text\n"
.str.strip:{.str.i.each[.str.i.strip;x]}
.str.lstrip:{.str.i.each[.str.i.lstrip;x]}
.str.rstrip:{.str.i.each[.str.i.rstrip;x]}

/ Whether the text begins or ends with another
/ @example .str.startswith["readme.md";"read"]
.str.startswith:{[s;prefix]p:.str.i.text prefix;.str.i.each[{[p;s]p~(count[p]&count s)#s}p;s]}
.str.endswith:{[s;suffix]p:.str.i.text suffix;.str.i.each[{[p;s]p~neg[count[p]&count s]#s}p;s]}

/ The text without one prefix or suffix, unchanged where it has none
/ @example .str.removesuffix["readme.md";".md"]
.str.removeprefix:{[s;prefix]p:.str.i.text prefix;.str.i.each[{[p;s]$[.str.startswith[s;p];count[p]_s;s]}p;s]}
.str.removesuffix:{[s;suffix]p:.str.i.text suffix;.str.i.each[{[p;s]$[.str.endswith[s;p];neg[count p]_s;s]}p;s]}

/ Text from a template with % conversions or {} fields, and its arguments
/ @example .str.printf("%5.1f of %s";3.14159;`pi)
.str.printf:{.str.i.msg[x;.str.i.printf;ssr[;"%%";"%"]]}
/ @example .str.format("{:>8.2f} {:,}";3.14159;1234567)
.str.format:{.str.i.msg[x;.str.i.format;{ssr[ssr[x;"{{";"{"];"}}";"}"]}]}

/ Whether the text holds only such characters, and one at least
/ @example .str.isdigit("123";"12a";"")
.str.isalpha:{.str.i.each[.str.i.all_in[;.Q.a,.Q.A];x]}
.str.isdigit:{.str.i.each[.str.i.all_in[;.Q.n];x]}
.str.isalnum:{.str.i.each[.str.i.all_in[;.Q.a,.Q.A,.Q.n];x]}
.str.isspace:{.str.i.each[.str.i.all_in[;"\t\n\r "];x]}
/ Whether all its letters are of one case, and there is one
.str.isupper:{.str.i.each[.str.i.cased_in[;.Q.A];x]}
.str.islower:{.str.i.each[.str.i.cased_in[;.Q.a];x]}
