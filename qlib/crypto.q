/ .crypto: digests, message authentication and random bytes that nobody can foresee, by the system's OpenSSL.
/ Texts, bytes and symbols are taken as they are; of a list or dictionary, each item.

.vl.load_natives`crypto

/ By the name of the function, one of .crypto.algos[]
/ @eg .crypto.hash[`$"sha2-256";"text"]
.crypto.hash:{[algo;data].crypto.i.hash[algo;data]}

/ Proof that a message comes from someone who has the secret (HMAC)
/ @eg .crypto.hmac[`$"sha2-256";"secret";"text"]
.crypto.hmac:{[algo;secret;data].crypto.i.hmac[algo;secret;data]}

/ Random bytes, for keys and tokens. \S does not reach them
/ @eg .crypto.randbytes 16
.crypto.randbytes:{[n].crypto.i.randbytes n}

/ The names of the digests that this machine can compute
/ @eg .crypto.algos[]
.crypto.algos:{[].crypto.i.algos[]}

/ SHA-256
/ @eg .crypto.sha256"text"
.crypto.sha256:.crypto.hash`$"sha2-256"
