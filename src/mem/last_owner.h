// Functions that run are not counted for each call. Who runs them may take one over when its last owner lets it go.
#pragma once

struct tal_t;

void tal_free_set_takes_over_fn(bool (*fn)(tal_t* function)); // true when it has a new owner
