// Files whose names say that they hold a table as text: `get`, `cols`, `meta` and `select from` read them.
#pragma once

#include "mem/ref.h"

void q_formats_start();
