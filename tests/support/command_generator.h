// Commands as a careless or a hostile host sends them: good ones of every kind, with their bytes, lengths, addresses
// and directions changed. A seed always gives the same commands.
//
// Many good commands are meant to lose data or to stop the controller. So the generator is told what to protect, and
// leaves out whatever has such a job there. All that it does give must leave the protected volume whole.
#pragma once
#include <functional>
#include <optional>

#include "driver/ciss_ioctl.h"
#include "tests/support/rig.h"
#include "tests/support/spoiler.h"

namespace tarvo::test {

// The caller's request and his buffer. What is read comes into the buffer too.
struct host_command {
    std::string name;
    passthru_command request{};
    bytes data;
};

struct protected_volume {
    unsigned unit;
    unsigned first_drives;     // its members are drives 0 to first_drives - 1
    bool loses_power = false;  // and then the drives' own caches must have held nothing
};

struct known_shelf {
    unsigned processor;  // its drive number
    u64 expander_address;
    bytes status_page;  // as the processor sends it, and takes it back
};

class command_generator {
public:
    // Unit `other` and its configuration are what the good commands are about that need a volume of their own.
    command_generator(u64 seed, protected_volume kept, unsigned other);

    // From now on some commands are for this shelf.
    void add_shelf(const known_shelf &shelf);

    host_command next();
    const std::vector<host_command> &good_ones() const { return good_; }
    bool may_be_sent(const host_command &it) const;
    std::string next_line();  // for the console
    u64 pick(u64 count) { return odd_.pick(count); }

private:
    void spoil(host_command &it);
    std::string spoil_numbers(std::string_view line);

    spoiler odd_;
    const protected_volume kept_;
    std::vector<host_command> good_;
};

// The blocks that a command writes if it is carried out, when it is a write to this volume.
struct block_range {
    u64 first;
    u64 count;
};
std::optional<block_range> blocks_written(const host_command &it, unsigned unit);

}  // namespace tarvo::test
