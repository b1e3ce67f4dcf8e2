// What q can see of the open handles.
#pragma once

#include "mem/ref.h"

ref q_conn_handles(); // .z.H
ref q_conn_queued();  // .z.W: handle to bytes that the other side did not take yet
void q_conn_vl_register();

ref q_conn_bang38(tal_t* x); // `-38!x`
