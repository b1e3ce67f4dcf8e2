// q's words on files: `read0`, `read1`, `0:`, `1:`, `hsym`, `hdel` and their numbered kin.
#pragma once

#include "mem/ref.h"

ref q_read0(tal_t* x);
ref q_read1(tal_t* x);
ref q_io_filetext(tal_t* x, tal_t* y);   // `x 0:y`
ref q_io_filebinary(tal_t* x, tal_t* y); // `x 1:y`
ref q_hsym(tal_t* x);                    // `hsym, -1!x`
ref q_hdel(tal_t* x);
ref q_io_file_size(tal_t* x);          // `-7!x`
ref q_io_filetext_csv_quote(tal_t* x); // `-14!x`
void q_io_fs_register();
void q_io_vl_register();
