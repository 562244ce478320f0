// The boot loader of the microcontrollers in backplanes and drive carriers. Their bus's lock guards it.
#pragma once
#include <vector>

#include "platform/scheduler.h"

namespace tarvo::machine {

// A key starts it. It takes Intel HEX records as bytes, erases the application at the first, and starts the new one
// after the closing record. Without a whole application it runs after every reset.
class boot_loader {
public:
    // `application_start_ns` is how long the application takes to come up after an update.
    boot_loader(u8 version, u8 closing_type, u64 application_start_ns);

    bool is_running() const { return clock_ns() >= runs_from_ns_ && clock_ns() < runs_until_ns_; }

    // The first byte of an application is its version. 0 while there is none.
    u8 application_version() const { return whole_ ? application_.front() : 0; }
    const std::vector<u8> &application() const { return application_; }

    // The key register.
    void take_key_byte(u8 byte);
    u8 key_answer() const;

    // The flash port. A record is what one transfer brings, and end_record() is true when there was one.
    void begin_record() { record_.clear(); }
    void take_record_byte(u8 byte) { record_.push_back(byte); }
    bool end_record();
    u8 record_answer() const { return answer_; }

    void reset();

    // As an update leaves it that was cut off.
    void erase_application();

    // So many of the next records are refused, as if they had been garbled on the way.
    unsigned refuses = 0;

    unsigned key_bytes_taken = 0;

private:
    bool store(const std::vector<u8> &record);

    const u8 closing_type_;
    const u64 application_start_ns_;
    std::vector<u8> application_;
    bool whole_ = true;
    bool receiving_ = false;

    u64 runs_from_ns_ = NO_DEADLINE;
    u64 runs_until_ns_ = NO_DEADLINE;
    unsigned key_bytes_matched_ = 0;
    std::vector<u8> record_;
    u8 answer_ = 0;
};

}  // namespace tarvo::machine
