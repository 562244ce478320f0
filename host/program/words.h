// Reading what the user typed. Whatever is wrong with it is thrown as a user_error.
#pragma once
#include <stdexcept>
#include <string>
#include <vector>

#include "host/transport.h"

namespace tarvo::host {

struct user_error : std::runtime_error {
    using std::runtime_error::runtime_error;
};

// Throws the outcome's reason, if it has one.
void require(const outcome &result);

// The words of a command, taken from the front. Double quotes keep blanks in a word.
class words {
public:
    // With `others_follow` it is one of several on the shell's line, and may lack its words for want of quotes.
    explicit words(std::string line, bool others_follow = false) : line_(std::move(line)), others_follow_(others_follow)
    {
        skip_blanks();
    }

    bool empty() const { return at_ == line_.size(); }
    std::string peek() const { return words(*this).take("a word"); }

    // Whether this is the next word, which is taken then.
    bool take_if(const std::string &word);

    // `what` names the missing word in the complaint.
    std::string take(const std::string &what);
    u64 take_number(const std::string &what);
    unsigned take_drive();
    unsigned take_volume();

    // All that is left, as it was typed.
    std::string take_rest(const std::string &what);

    void expect_end() const;

private:
    void skip_blanks();
    void expect_more(const std::string &what) const;

    std::string line_;
    bool others_follow_;
    size_t at_ = 0;
};

u64 parse_number(const std::string &word, const std::string &what);  // decimal, or hexadecimal after 0x
u64 parse_size(const std::string &word);                             // bytes, or with K, M, G or T
bytes parse_hex(const std::string &word, const std::string &what);
unsigned parse_drive(const std::string &word);   // "3" or "D003"
unsigned parse_volume(const std::string &word);  // "U00"

std::string drive_name(unsigned drive);
std::string volume_name(unsigned unit);

}  // namespace tarvo::host
