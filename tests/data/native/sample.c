// Functions in C for tests/q/native.txt and native_test.cpp.
#define _GNU_SOURCE
#include "vorlen_k.h"

#include <errno.h>
#include <math.h>
#include <pthread.h>
#include <stdlib.h>
#include <string.h>
#include <sys/socket.h>
#include <unistd.h>

// ---- values there and back ----

K same(K x) { return r1(x); }
// `n` is read only for lists and vectors; atoms and types above 97 answer -1.
K type_and_count(K x) { return knk(3, kh(x->t), kj(x->t < 0 || x->t > 97 ? -1 : x->n), kb(x->m == -128)); }

K every_atom(K x) {
    (void)x;
    U guid = {{1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16}};
    // knk takes its items over and learns their number only from the first argument, so 18 must
    // match what follows. kpn takes 2 characters: "te".
    return knk(18, kb(7), ku(guid), kg(255), kh(-2), ki(-3), kj(-4), ke(1.5), kf(2.5), kc('c'), ks("s"), ktj(-KP, 1),
               ktj(-KN, -1), kd(-1), kz(0.5), kt(1000), kp("text"), kpn("text", 2), ka(101));
}
K short_atoms(K x) {
    K month = ka(-KM), minute = ka(-KU), integer = ka(-KI);
    month->i = x->i;
    minute->i = x->i;
    integer->i = x->i;
    return knk(3, month, minute, integer);
}

K a_table(K n) {
    K names = ktn(KS, 2), v = ktn(KJ, n->j), w = ktn(KS, n->j);
    kS(names)[0] = ss("v");
    kS(names)[1] = ss("w");
    // ktn leaves the items unwritten, so each one is filled. Three rows give v as null 1 2 and w
    // as even odd even.
    for (J i = 0; i < n->j; i++) {
        kJ(v)[i] = i ? i : nj;
        kS(w)[i] = i % 2 ? ss("odd") : ss("even");
    }
    return xT(xD(names, knk(2, v, w)));
}
K keyed(K n, K t) { return knt(n->j, t); }
// ktd uses up a reference, and the argument still belongs to the caller, so it gets one more.
K plain(K t) { return ktd(r1(t)); }
// Unless x has one item, the columns differ in length when xT gets them.
K ragged(K x) {
    K names = ktn(KS, 2);
    kS(names)[0] = ss("a");
    kS(names)[1] = ss("b");
    return xT(xD(names, knk(2, r1(x), ktn(KJ, 1))));
}
K reversed(K x) { // a symbol vector's items may change places
    K y = ktn(KS, x->n);
    for (J i = 0; i < x->n; i++) kS(y)[i] = kS(x)[x->n - 1 - i];
    return y;
}
// ss gives one address for one text, so symbols can be compared as pointers. x needs at least two
// items.
K same_address(K x) { return kb(kS(x)[0] == kS(x)[1] && kS(x)[0] == ss("a")); }
K nulls_in(K x) { // written where the engine knows of none
    K y = ktn(x->t, x->n);
    if (x->t == KF) kF(y)[0] = NAN;
    else kJ(y)[0] = nj;
    return y;
}
K marked(K x, K attribute) {
    K y = ktn(KJ, x->n);
    memcpy(kJ(y), kJ(x), x->n * 8);
    y->u = attribute->j;
    return y;
}

// ---- growing ----

K appended(K x) {
    // The list as it was passed in: it is appended to itself below, and jk takes over the
    // reference made for that.
    K item = x;
    J number = 7;
    U guid = {{7}};
    // Growing may move the vector, so ja gets the address of the pointer and x is the one to use
    // afterwards.
    if (x->t == KJ) ja(&x, &number);
    if (x->t == KJ) ja(&x, &number);
    if (x->t == UU) ja(&x, &guid);
    if (x->t == KS) js(&x, ss("more"));
    if (x->t == 0) jk(&x, r1(item));
    return r1(x);
}
K doubled(K x) {
    // Source and target are one vector, which may move while it is being read.
    jv(&x, x);
    return r1(x);
}
K joined(K x, K y) {
    jv(&x, y);
    return r1(x);
}
// For n = 4 the longs are 0 1 2 3 and the names b a a b; vk turns the list of int atoms into a
// vector.
K many(K n) {
    K x = ktn(KJ, 0), list = ktn(0, 0), names = ktn(KS, 0);
    for (J i = 0; i < n->j; i++) {
        ja(&x, &i);
        jk(&list, ki((I)i));
        js(&names, i % 3 ? ss("a") : ss("b"));
    }
    jk(&x, kj(1)); // no list: dropped
    return knk(3, x, vk(list), names);
}

// ---- errors ----

K fails(K text) { return krr(strndupa(kC(text), text->n)); }
K fails_with_errno(K x) {
    (void)x;
    // orr adds the system's text for errno, so this must be set right before it.
    errno = ENOENT;
    return orr("open");
}
K nothing(K x) { return (void)x, (K)0; }
K caught(K text) { // the error as a value
    // Text in a K has no closing zero, so k gets a copy on the stack that has one.
    K x = ee(k(0, strndupa(kC(text), text->n), (K)0));
    // kp copies the message, and r1 keeps a good result, before x is released.
    K y = x->t == -128 ? knk(2, kp("failed"), kp(x->s)) : knk(2, kp("fine"), r1(x));
    r0(x);
    return y;
}

// ---- q from C ----

K asks(K text, K x, K y) { return k(0, strndupa(kC(text), text->n), r1(x), r1(y), (K)0); }
K ask_other(K x) { return (void)x, ee(k(1, "1+1", (K)0)); }
// k has no count and reads arguments up to (K)0. Eight follow the function, and the last comes
// back: 8.
K nine(K x) { return (void)x, k(0, "{[a;b;c;d;e;f;g;h]h}", kj(1), kj(2), kj(3), kj(4), kj(5), kj(6), kj(7), kj(8), kj(9), (K)0); }
K dotted(K f, K x) { return dot(f, x); }
K nested(K f, K x) { // C, q, C
    K copy = r1(x);
    J item = 1;
    // k uses up the references to f and the copy; x stays usable and grows only after the call.
    K y = k(0, "@", r1(f), copy, (K)0);
    ja(&x, &item);
    return knk(2, y, r1(x));
}
static K product(K x, K y) { return kj(x->j * y->j); }
// The 2 must match the number of parameters of `product`.
K a_function(K x) { return (void)x, dl((V*)product, 2); }
K bytes_and_back(K x) {
    K bytes = b9(-1, x), y = d9(bytes);
    K refused = ee(b9(4, x)), all = knk(3, kb(okx(bytes)), y, kp(refused->s));
    // Neither okx nor d9 takes the bytes over, so they are released here, as is the error once its
    // text is copied.
    r0(bytes), r0(refused);
    return all;
}

// ---- foreign values ----

static J alive;
// Runs when the last reference to a counter goes; the slot before the value holds this function.
static K finish(K x) {
    --alive;
    free(kK(x)[1]);
    return 0;
}
K counter(K start) {
    K x = ktn(0, 2);
    J* value = malloc(sizeof(J));
    *value = start->j;
    ++alive;
    // As type 112 the two slots are a destructor and a plain pointer, not items to be released one
    // by one.
    x->t = 112;
    kK(x)[0] = (K)finish;
    kK(x)[1] = (K)value;
    return x;
}
// Answers the old value and then counts up, in memory that all holders share: started at 5, it
// gives 5, then 6.
K next(K x) { return x->t == 112 ? kj((*(J*)kK(x)[1])++) : krr("type"); }
K counters(K x) { return (void)x, kj(alive); }

// ---- the event loop ----

static int ends[2];
static K arrived(I d) {
    char text[16];
    // At most 16 bytes a call, without a closing zero, hence kpn with the length. Zero means the
    // other end is closed; the callback is then removed before q is told.
    ssize_t n = read(d, text, sizeof text);
    if (n <= 0) return sd0(d), k(0, "gone", ki(d), (K)0);
    return k(0, "arrived", kpn(text, n), (K)0);
}
K listen_to_pair(K x) {
    (void)x;
    if (socketpair(AF_UNIX, SOCK_STREAM, 0, ends)) return orr("pair");
    // A negative descriptor asks sd1 to make the socket non-blocking. This end listens; `say`
    // writes to the other.
    return sd1(-ends[0], arrived);
}
K say(K text) { return ki((I)write(ends[1], kC(text), text->n)); }
K hang_up(K x) { return (void)x, ki(close(ends[1])); }
K too_many_sockets(K x) {
    (void)x;
    int pair[2], made = 0, open[40];
    for (K y; made < 40 && !socketpair(AF_UNIX, SOCK_STREAM, 0, pair); r0(y)) {
        close(pair[1]);
        // A refusal ends the loop with its error still pending, and ee((K)0) below turns that into
        // a value.
        if (!(y = sd1(pair[0], arrived))) break;
        open[made++] = pair[0];
    }
    for (int i = 0; i < made; i++) sd0(open[i]);
    K refused = ee((K)0), all = knk(2, ki(made), kp(refused->s));
    return r0(refused), all;
}

// Days count from 2000.01.01: dj(0) is 20000101, and ymd gives 8825 for this date.
K dates(K days) { return knk(2, ki(dj(days->i)), ki(ymd(2024, 2, 29))); }

K write_first(K to, K value) {
    kJ(to)[0] = value->j;
    // The new first item may break what the attribute promises. The write is in place, so all who
    // hold the vector see it.
    to->u = 0;
    return 0;
}
K call_by_name(K name) { return k(0, name->s, r1(name), (K)0); }

// ---- plain C, for .ffi ----

static I (*called)(I);
static void* call_it(void* x) { return (void*)(size_t)called(*(I*)x); }
// x may be passed by address because the join waits for the thread. The result travels as a
// pointer-sized number; -1 also stands for a thread that could not be started or joined.
I on_another_thread(I (*f)(I), I x) { // where q cannot run
    pthread_t thread;
    void* answer;
    called = f;
    if (pthread_create(&thread, 0, call_it, &x) || pthread_join(thread, &answer)) return -1;
    return (I)(size_t)answer;
}
I on_this_thread(I (*f)(I), I x) { return f(x) + f(x + 1); }
