/ .hash: fast fingerprints of text, bytes and symbols, and of each item of a list or dictionary.
/ 32 and 64 bits come as a long, 128 bits as 16 bytes. They are no protection against forgery.

.vl.load_natives`hash

/ By the name of the function, with a seed: 32 bits for xxh32 and the murmur3 functions, 64 for the others
/ @eg .hash.seeded[`xxh64;42;"text"]
.hash.seeded:{[algo;seed;data].hash.i.hash[algo;seed;data]}

/ XXH32
/ @eg .hash.xxh32"text"
.hash.xxh32:{.hash.i.hash[`xxh32;0;x]}

/ XXH64
/ @eg .hash.xxh64`a`b
.hash.xxh64:{.hash.i.hash[`xxh64;0;x]}

/ XXH3 with 64 bits, the fastest for long texts
/ @eg .hash.xxh3_64"text"
.hash.xxh3_64:{.hash.i.hash[`xxh3_64;0;x]}

/ XXH3 with 128 bits
/ @eg .hash.xxh3_128"text"
.hash.xxh3_128:{.hash.i.hash[`xxh3_128;0;x]}

/ rapidhash, version 3
/ @eg .hash.rapidhash"text"
.hash.rapidhash:{.hash.i.hash[`rapidhash;0;x]}

/ MurmurHash3 with 32 bits
/ @eg .hash.murmur3_32"text"
.hash.murmur3_32:{.hash.i.hash[`murmur3_32;0;x]}

/ MurmurHash3 with 128 bits, made of words of 32
/ @eg .hash.murmur3_128"text"
.hash.murmur3_128:{.hash.i.hash[`murmur3_128;0;x]}

/ MurmurHash3 with 128 bits, made of words of 64
/ @eg .hash.murmur3_x64_128"text"
.hash.murmur3_x64_128:{.hash.i.hash[`murmur3_x64_128;0;x]}
