/* Functions in C that q calls, and q from C.
 *
 *     #include "vorlen_k.h"
 *     K scaled(K x, K by) {                       // cc -shared -fPIC -o scaled.so scaled.c
 *         if (x->t != KF || by->t != -KF) return krr("type");
 *         K y = ktn(KF, x->n);
 *         for (J i = 0; i < x->n; i++) kF(y)[i] = kF(x)[i] * by->f;
 *         return y;
 *     }
 *
 *     q)scaled:`scaled 2:(`scaled;2)
 *     q)scaled[1 2 3f;10f]
 *
 * A function borrows its arguments, and the caller owns what it returns: an argument is returned as r1(x).
 * Null stands for `::`, or for the error that krr left. Everything here belongs to the thread that runs q. */
#ifndef VORLEN_K_H
#define VORLEN_K_H

#include <stdarg.h>

#ifdef __GNUC__
#pragma GCC system_header /* or -pedantic complains of unnamed members */
#endif

typedef unsigned char G; /* byte, boolean */
typedef char C;
typedef short H;
typedef int I;
typedef long long J;
typedef float E;
typedef double F;
typedef char* S; /* a symbol's text: the same symbol has the same address, and nobody may write there */
typedef void V;
typedef struct { /* guid */
    G g[16];
} U;

/* A value. An atom holds itself in one of g to k; a vector has n items from G0 on, a general list n values.
 * A table is `k`, the dictionary of its columns; a dictionary is a list of its keys and its values. */
typedef struct k0 {
    signed char m; /* the system's */
    unsigned char a;
    signed char t;   /* type: below 0 an atom, 0 a general list */
    unsigned char u; /* attribute: 1 `s#, 2 `u#, 3 `p#, 4 `g#; set it to 0 after writing to such a vector */
    I r;
    union {
        G g;
        H h;
        I i;
        J j;
        E e;
        F f;
        S s;
        struct k0* k;
        struct {
            J n;
            G G0[1];
        };
    };
} * K;

/* Types, by the letters of the functions that make their atoms. */
/* clang-format off */
enum {
    KB = 1, UU, KG = 4, KH, KI, KJ, KE, KF, KC, KS,
    KP,      /* timestamp: J, nanoseconds since 2000 */
    KM,      /* month: I, since 2000.01 */
    KD,      /* date: I, days since 2000.01.01 */
    KZ,      /* datetime: F, days */
    KN,      /* timespan: J, nanoseconds */
    KU,      /* minute: I */
    KV,      /* second: I */
    KT,      /* time: I, milliseconds */
    XT = 98, /* table */
    XD       /* dictionary */
};
/* clang-format on */

/* The items of a vector or list. */
#define kG(x) ((x)->G0)
#define kC(x) ((C*)kG(x))
#define kH(x) ((H*)kG(x))
#define kI(x) ((I*)kG(x))
#define kJ(x) ((J*)kG(x))
#define kE(x) ((E*)kG(x))
#define kF(x) ((F*)kG(x))
#define kS(x) ((S*)kG(x))
#define kU(x) ((U*)kG(x))
#define kK(x) ((K*)kG(x))

/* Nulls and infinities; a real's or float's are NAN and INFINITY of math.h. */
#define nh ((H)-32768)
#define wh ((H)32767)
#define ni ((I)-2147483647 - 1)
#define wi ((I)2147483647)
#define nj ((J)-9223372036854775807LL - 1)
#define wj ((J)9223372036854775807LL)

/* The program exports what is marked K_API, and nothing else. */
#ifdef __cplusplus
#define K_API extern "C"
#else
#define K_API extern
#endif

/* Atoms. */
K_API K ka(I t); /* any type; below 0 with the value 0 */
K_API K kb(I x);
K_API K kg(I x);
K_API K kh(I x);
K_API K ki(I x);
K_API K kj(J x);
K_API K ke(F x);
K_API K kf(F x);
K_API K kc(I x);
K_API K ks(const C* x);
K_API K kd(I x);       /* date */
K_API K kz(F x);       /* datetime */
K_API K kt(I x);       /* time */
K_API K ktj(I t, J x); /* timestamp: -KP, timespan: -KN */
K_API K ku(U x);

/* Vectors and lists. What takes a K inside the new value takes it over. */
K_API K ktn(I t, J n);        /* n items, all 0; t 0 makes a list */
K_API K kpn(const C* x, J n); /* string of n bytes */
K_API K kp(const C* x);
K_API K knk(I n, ...); /* list of n values */
K_API K vaknk(I n, K* x);
K_API K ja(K* x, V* item); /* append an item, which lies at that address */
K_API K js(K* x, S item);  /* ... a symbol, as ss made it */
K_API K jk(K* x, K item);  /* ... a value to a list, which takes it over */
K_API K jv(K* x, K more);  /* ... the items of another vector of this type */
K_API K vi(K x, J i);      /* item i of a list */
K_API K vk(K x);           /* a list of like atoms as a vector; takes x over */

/* Dictionaries and tables. */
K_API K xD(K keys, K values);
K_API K xT(K dictionary);
K_API K ktd(K keyed);      /* a plain table; takes the keyed one over */
K_API K knt(J n, K table); /* a keyed table with its first n columns as keys */

/* Symbols' texts, interned. */
K_API S sn(const C* x, I n);
K_API S ss(const C* x);

/* References. */
K_API K r1(K x); /* one more */
K_API V r0(K x); /* one less */

/* Errors. */
K_API K krr(const C* text); /* the q function that called fails with this text: return krr("type"); */
K_API K orr(const C* text); /* the same, with what errno says */
K_API K ee(K x);            /* x, or for null the error that was left, as a value of type -128 with its text in s */

/* q. Arguments end with a null; the first eight count, and are taken over. h is 0, this process. An error is a
 * value of type -128. */
K_API K k(I h, const C* text, ...);
K_API K vak(I h, const C* text, va_list arguments);
K_API K dot(K f, K arguments); /* f . arguments; null for an error */
K_API K dl(V* f, J n);         /* a C function of n arguments as a q function */

/* Values as bytes. */
K_API K b9(I mode, K x);
K_API K d9(K bytes);
K_API I okx(K bytes); /* whether d9 can read them */

/* Sockets, 32 at most: f(d) is called whenever there is something to read. -d makes d non-blocking first. */
K_API K sd1(I d, K (*f)(I));
K_API V sd0(I d); /* no more, and closes it */
K_API V sd0x(I d, I close);

/* Days since 2000.01.01, as a date and as yyyymmdd. */
K_API I ymd(I year, I month, I day);
K_API I dj(I days);

/* For sources that call them: there is nothing to be done. */
K_API I setm(I x);
K_API I ver(V);
K_API V m9(V);
K_API I gc(V);

#endif
