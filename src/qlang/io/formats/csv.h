// Delimited text as tables.
#pragma once

#include "mem/ref.h"

void q_csv_register();                               // the natives of .csv
ref q_csv_read_table(tal_t* source, char delimiter); // 0: found from the text
