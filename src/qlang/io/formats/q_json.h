// JSON: q values as text and back.
#pragma once

#include "mem/ref.h"

ref q_json_serialize(tal_t* x);   // `.j.j, -31!x`
ref q_json_deserialize(tal_t* x); // `.j.k, -29!x`
