// The engine's parts in the order in which they need each other.
#include "interpreter/engine.h"

#include "interpreter/machine.h"
#include "ops/order/symbol_order.h"
#include "runtime/pool.h"
#include "vec/sym.h"

// The program's own language starts last, upon heap and symbols; if it fails, the symbols are
// taken down again before its status is answered.
tal_err_t tal_runtime_create() {
    tal_heap_init();
    if (tal_err_t status = tal_sym_init()) return status;
    if (tal_err_t status = tal_own_language.start ? tal_own_language.start() : TAL_OK) {
        tal_sym_destroy();
        return status;
    }
    return TAL_OK;
}

void tal_runtime_destroy() {
    tal_pool_destroy();
    if (tal_own_language.end) tal_own_language.end();
    // Releasing the spare atoms needs the heap, which therefore goes last.
    spares.free();
    forget_symbol_order();
    tal_sym_destroy();
    tal_heap_destroy();
}
