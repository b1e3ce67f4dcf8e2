// Workers: processes like this one, which serve it alone over a socket that both were born with, and end with it.
#pragma once

#include <span>
#include <string>

#include "mem/ref.h"

struct q_worker_place {
    std::string directory;      // where it starts
    std::string output, errors; // files; empty for our own
};
// Starts one with these arguments (a list of texts, or none) and waits until it answers. The handle of its connection.
ref q_worker_spawn(tal_t* arguments, tal_t* timeout, const q_worker_place& place);
// Their connections are closed. Who did not leave within this time is made to.
void q_worker_end(std::span<const int> workers, int patience_ms);

int q_worker_link(); // in a worker: the socket to who started it; else -1
