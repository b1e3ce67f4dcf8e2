/ .ffi: functions of C libraries, called with q values
/ Types are said by q's letters:
/   b c x    one byte           C        a string, or a buffer that ends in a zero byte
/   h i j    2, 4 and 8 bytes   H I J .. a vector's items, which the function may change
/   e f      float, double      s S      a symbol, symbols
/   r        a pointer, as a long; ` ` as the type of the answer: none
/ A function is named by its symbol, or by `library`function. An argument list ends in ::, so that it stays a list.
/ (f;argument types;answer type) as an argument is the q function f as a C function.

.vl.load_natives`ffi

/ A C function as a q function of one list of arguments
/ @eg .ffi.bind[`pow;"ff";"f"](2f;10f;::)
.ffi.bind:{[funcname;argtypes;returntype].ffi.i.call .ffi.i.bind[funcname;argtypes;returntype]}

/ Calls a C function whose arguments have the types of the values. It answers an int, or what the letter before its name says
/ @eg .ffi.callFunction[("f";`sqrt)](16f;::)
.ffi.callFunction:{[returnfunc;arglist].ffi.i.callfn[returnfunc;arglist]}

/ The value of a C variable: an int, or what the letter before its name says
.ffi.cvar:{[returnvar].ffi.i.cvar returnvar}

/ What errno was after the last call; an int becomes its new value
/ @eg .ffi.setErrno 0N
.ffi.setErrno:{[errnum].ffi.i.errno errnum}

/ How this system's libraries end
.ffi.extension:{[]`dll`so`dylib"wlm"?.ffi.os[]}

/ The bytes of a pointer
.ffi.ptrsize:{[]$[string[.z.o]like"?32";4i;8i]}

/ The system's letter: l, m or w
.ffi.os:{[]first string .z.o}
