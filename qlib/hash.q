/ .hash: fast fingerprints of text, bytes and symbols; dictionaries and lists item by item
.vl.load_natives`hash
.hash.seeded:{[algo;seed;data].hash.i.hash[algo;seed;data]}
.hash.xxh32:{.hash.i.hash[`xxh32;0;x]}
.hash.xxh64:{.hash.i.hash[`xxh64;0;x]}
.hash.xxh3_64:{.hash.i.hash[`xxh3_64;0;x]}
.hash.xxh3_128:{.hash.i.hash[`xxh3_128;0;x]}
.hash.rapidhash:{.hash.i.hash[`rapidhash;0;x]}
.hash.murmur3_32:{.hash.i.hash[`murmur3_32;0;x]}
.hash.murmur3_128:{.hash.i.hash[`murmur3_128;0;x]}
.hash.murmur3_x64_128:{.hash.i.hash[`murmur3_x64_128;0;x]}
