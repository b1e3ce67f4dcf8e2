// The table of file formats, for whoever asks what an ending means.
#pragma once

#include "mem/ref.h"

void q_formats_start();
ref q_formats_fn(tal_t**, int64_t); // `.Q.c.formats`: the table as q sees it
// `.Q.c.beside`: a function that writes a file is given another place, and the whole file then takes its own.
ref q_beside_fn(tal_t* file, tal_t* write);
