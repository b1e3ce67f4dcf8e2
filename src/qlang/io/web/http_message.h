// HTTP messages as they arrive, requests and answers alike. llhttp reads them in its strict mode: what two programs
// could understand in two ways is refused.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

struct q_http_header {
    std::string_view name, value;
};

struct q_http_head {
    std::string_view method, target; // of a request
    int status = 0;                  // of an answer
    std::vector<q_http_header> headers;
    size_t size = 0;        // with the empty line
    uint64_t body_size = 0; // as announced; 0 also when it was not

    const q_http_header* find(std::string_view name) const;         // the first, in any case; null for none
    bool lists(std::string_view name, std::string_view word) const; // in any case, as in `Connection: close, upgrade`
};
inline constexpr size_t q_http_head_limit = 16'384, q_http_body_limit = 32 << 20;

// A request's head. 0: more has to come. 200: it is whole. Anything else is the status that refuses it.
int q_http_read_head(std::string_view text, q_http_head* out);

bool q_http_read_answer_head(std::string_view text, q_http_head* out); // of one that is all there

// One answer, in whatever pieces it arrives. What comes before the final answer (100 Continue) is dropped.
class q_http_answer {
public:
    enum state { more, done, malformed, too_large };

    explicit q_http_answer(bool to_head_request);
    ~q_http_answer();
    state feed(std::string_view bytes);
    state end(); // the stream ended: some bodies end with it

    const q_http_head& head() const { return about; } // whole once the body begins
    std::string head_text, body;                      // the body as it was coded, without the chunks' frames

private:
    struct reader;
    std::unique_ptr<reader> reading;
    q_http_head about;
};
