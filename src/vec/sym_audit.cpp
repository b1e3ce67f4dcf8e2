/*
 * Checks rows `from` up to but not including `to`, and ends the process at the first id outside
 * the symbol table.
 */
#include "vec/sym_audit.h"

#include <cstdio>
#include <cstdlib>

#include "vec/sym.h"

const bool tal_sym_audits = std::getenv("TAL_SYM_AUDIT");

void tal_sym_audit(const tal_t* v, int64_t from, int64_t to) {
    for (int64_t row = from; row < to; ++row) {
        // The count is read again for each row, as other threads may be interning.
        const int64_t id = tal_sym_at(v, row), count = tal_sym_count();
        if (id >= 0 && id < count) continue;
        std::fprintf(stderr,
                     "talvane: TAL_SYM_AUDIT violation: vec=%p type=%d attrs=0x%02x len=%lld row=%lld pos=%lld "
                     "count=%lld\n",
                     static_cast<const void*>(v), v->type, v->attrs, (long long)v->len, (long long)row, (long long)id,
                     (long long)count);
        std::abort();
    }
}
