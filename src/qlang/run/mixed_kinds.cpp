/*
 * Answers a verb on two atoms by running the kernel for columns of their types on a single item,
 * and leaves the rest to the caller.
 */
#include "qlang/run/mixed_kinds.h"

#include "ops/items/kernels.h"

bool mixed_kinds::on_columns(tal_op op, const val_out& x, const val_out& y, val_out& to) {
    constexpr unsigned others = 1 << val::none | 1 << val::sym | 1 << val::c8;
    if (others >> x.word & 1 || others >> y.word & 1) return false;
    const auto side = [](const val_out& a) {
        return operand{.type = int8_t(-val::type_of(a.word)), .atom = &a.payload, .nulls = is_null_atom(a)};
    };
    const binary_kernel kernel(op, side(x), side(y));
    const val::kind kind = kernel.type() > 0 ? val::kind_of(-kernel.type()) : val::none;
    if (kind == val::none) return false;
    int64_t item = 0;
    kernel.run(&item, nullptr, nullptr, 1);
    if (kind == val::f64 && std::isnan(std::bit_cast<double>(item))) return false;
    // Narrow answers are widened with their sign: 16 bits of -1 read 65535 in the zeroed item and
    // become -1 again.
    const int width = type_infos[size_t(kernel.type())].width;
    to.word = kind;
    to.payload = width == 4 ? int32_t(item) : width == 2 ? int16_t(item) : item;
    return true;
}
