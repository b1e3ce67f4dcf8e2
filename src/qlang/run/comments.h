// Comments that document: the one right above a definition, and the one that a file begins with. They
// are gathered while a script runs and handed to `.help.register_definition` and `.help.register_file`.
#pragma once

#include <string>
#include <string_view>

// The comments of one script. Scripts nest: the outer one goes on where it was.
class q_comments {
public:
    explicit q_comments(int64_t file); // a symbol; 0 for text that is in no file
    ~q_comments();
    q_comments(const q_comments&) = delete;
    q_comments& operator=(const q_comments&) = delete;

    void line(std::string_view text); // a line that is a comment
    void gap();                       // something that parts a comment from what follows
    void statement(int64_t line);     // one begins: the comment above it is for what it defines

private:
    static void defined(int64_t name, struct tal_t* value);

    q_comments* outer;
    int64_t file, statement_line = 0;
    std::string comment; // the lines of the present one
    std::string pending; // the one above the statement that runs
    int depth = 0;       // of the calls in which that statement stands
    bool at_head = true; // nothing but comment lines so far

    friend void q_comment_deliver();
};

void q_comment_collect(bool on); // off at first: what the program defines at its own start has its help elsewhere
void q_comment_deliver();        // a statement has ended
void q_comment_reset();
