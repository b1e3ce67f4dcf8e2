// The natives behind `.str`: text from templates.
#pragma once

#include "mem/ref.h"

void q_strfmt_register();
void q_strns_register();
