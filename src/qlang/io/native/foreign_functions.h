// `.ffi`: any function of any C library, called with q values. Its types are said by q's letters; a q function
// given as an argument becomes a C function.
#pragma once

void q_ffi_register();
void q_ffi_reset();
