// Files that `hopen` has opened, written through their handles.
#pragma once

#include "qlang/io/net/handles.h"

ref q_open_file_write(q_open_file& to, tal_t* x, bool newline);

// Entries of journals that messages bring are gathered, like the messages that tell others of them (outflow.h). They are in
// their file before anything of those leaves, which may be on the thread that looks after it. False where only the main thread
// can see to that, since another program has meddled with the file.
bool q_entries_are_written();
