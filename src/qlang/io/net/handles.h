// Handles: numbers that stand for the console (0, 1, 2), for open files and for connections. `hopen` makes
// them; applied to a value they send it or write it.
#pragma once

#include <map>

#include "qlang/io/files/journal.h"
#include "qlang/io/net/connections.h"
#include "runtime/file.h"

struct q_open_file {
    tal_file file;
    std::string path;  // as it was given
    std::string place; // the same from the root: the working directory may change
    bool fifo = false; // read only
    int64_t opened = 0;
    std::shared_ptr<q_journal> journal = {}; // once a message was added to the list that it holds
};
extern std::map<int, q_open_file> q_open_files; // by handle

// What a target's text names: `:host:port`, `::port`, `:path`, `:fifo://path`.
struct q_target {
    enum kind_t : uint8_t { connection, file, fifo, unknown } kind;
    std::string path;                 // file, fifo
    std::string host, user, password; // connection
    int port = 0;                     // 0: none that is valid
};
q_target q_target_of(std::string_view text);
// Logs in on a socket that is connected. It is closed when that fails.
failure q_hopen_log_in(int socket, const q_target& who, int timeout_ms, q_connection_ref* out);
// Whether x, or its first item, is the name of a provider or begins like one.
bool q_handles_vl_in(tal_t* x, std::string_view* out = nullptr);

ref q_handles_read1(int64_t handle, int64_t count); // of a pipe that is open
ref q_hopen(tal_t* x);                              // `hopen`
ref q_hopen_problem(tal_t*);                        // why a connection could not be made, the last time
ref q_hclose(tal_t* x);                             // `hclose`
bool q_names_connection(const tal_t* x);            // a symbol that is sent messages, not a file or table
ref q_net_host(tal_t* x);                           // `-12!x`
ref q_net_addr(tal_t* x);                           // `-13!x`
ref q_handles_broadcast_fn(tal_t* x);               // `-25!x`
ref q_handles_deferred(tal_t* x);                   // `-30!x`
ref q_handles_apply(tal_t* handle, tal_t* x);       // `-1"text"`
