#include "ops/groups/first_codes.h"

#include <algorithm>

#include "runtime/pool.h"

bool first_codes::open(uint32_t* room, int64_t rows, int64_t length, int64_t range) {
    const int64_t count = (rows + length - 1) / length;
    words = range / 64 + 1;
    marks = buffer<uint64_t>(count * words);
    if (!marks) return false;
    for (int64_t s = 0; s < count; ++s) stretches.push_back({marks.get() + s * words, room + s * length});
    return true;
}

void first_codes::begin(int64_t s) { std::fill_n(stretches[size_t(s)].met, words, 0); }

void first_codes::add(int64_t s, const uint32_t* code, int64_t n) {
    stretch& mine = stretches[size_t(s)];
    uint64_t* const met = mine.met;
    uint32_t* next = mine.codes + mine.count;
    for (int64_t i = 0; i < n; ++i) {
        uint64_t &word = met[code[i] / 64], bit = uint64_t{1} << code[i] % 64;
        if (word & bit) continue;
        word |= bit;
        *next++ = code[i];
    }
    mine.count = next - mine.codes;
}

tal_err_t first_codes::list(found_groups* out) {
    bool ran = parallel_range(words, [this](uint32_t, int64_t start, int64_t end) {
        for (int64_t w = start; w < end; ++w) {
            uint64_t before = 0;
            for (stretch& s : stretches) before |= std::exchange(s.met[w], before);
        }
    });
    ran = ran && parallel_each(int64_t(stretches.size()) - 1, [this](uint32_t, int64_t before) {
              stretch& s = stretches[size_t(before) + 1];
              uint32_t* const codes = s.codes;
              int64_t kept = 0;
              for (int64_t i = 0; i < s.count; ++i) {
                  const uint32_t code = codes[kept] = codes[i];
                  kept += !(s.met[code / 64] >> code % 64 & 1);
              }
              s.count = kept;
          });
    if (!ran) return TAL_ERR_CANCEL;
    for (const stretch& s : stretches) out->count += s.count;
    out->state = buffer<uint32_t>(out->count);
    out->code = buffer<uint64_t>(out->count);
    if (!out->state || !out->code) return TAL_ERR_OOM;
    int64_t place = 0;
    for (const stretch& s : stretches) {
        ran = ran && parallel_range(s.count, [&](uint32_t, int64_t start, int64_t end) {
                  for (int64_t i = start; i < end; ++i)
                      out->state[place + i] = uint32_t(out->code[place + i] = s.codes[i]);
              });
        place += s.count;
    }
    out->in_order = true;
    return ran ? TAL_OK : TAL_ERR_CANCEL;
}
