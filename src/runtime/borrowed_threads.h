// Threads for one long piece of work in a process that has none to help it: as many as there are processors, until this
// goes. Sorting and writing a day's table is worth that, as nobody is answered meanwhile.
#pragma once

#include <cstdint>

class borrowed_threads {
public:
    explicit borrowed_threads(int64_t rows); // none for few
    borrowed_threads(const borrowed_threads&) = delete;
    ~borrowed_threads();
    static void refuse(); // the process was told to have a single thread

private:
    bool borrowed = false;
};
