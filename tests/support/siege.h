// Bursts of generated commands, by every door that the controller has, beside a volume whose every byte is known.
#pragma once
#include <functional>
#include <list>
#include <optional>

#include "host/management.h"
#include "tests/support/command_generator.h"

namespace tarvo::test {

// The volume that nothing may harm, on drives 0 to 2. A command that writes to it may end before its work, and the
// parser may refuse it after all; so a block may hold what it held before, or what any write since then has brought.
class known_volume {
public:
    static constexpr unsigned MEMBERS = 3;

    known_volume(host::raid_level level, u64 seed, u64 blocks = 0);

    const host::volume_info &info() const { return volume_; }
    protected_volume protection() const { return {volume_.unit, MEMBERS, may_change_}; }

    // From now on it may lose power, be degraded, rebuilt or moved to another layout, as long as it serves its data.
    void allow_changes() { may_change_ = true; }

    void rewrite(u64 seed);
    void expect_write(const host_command &command);
    testing::AssertionResult is_unharmed();

    // Whether any one disk can go. To be asked when everything is flushed and no work is left.
    using disk_reader = std::function<bytes(unsigned drive, u64 first, u64 count)>;
    testing::AssertionResult is_redundant(const disk_reader &peek);

private:
    struct sent_data {
        u64 first;
        bytes data;
    };

    bool is_as_made(const host::volume_info &now) const;
    bool may_hold(u64 block, const u8 *data) const;

    host::volume_info volume_;
    bool may_change_ = false;
    bytes contents_;
    std::vector<sent_data> writes_;
};

class siege {
public:
    // `kept` may be null: then only the controller has to survive.
    siege(rig &r, known_volume *kept, command_generator &source) : rig_(r), kept_(kept), source_(source) {}

    // Sends the commands side by side, with a pause here and there. Fails the test, and cuts the power, when one of
    // them never ends.
    void send(const std::vector<host_command> &commands);

    void send_bursts(
        unsigned count, const std::function<void()> &before_each = [] {});

private:
    struct sender {
        std::string what;
        thread work;
    };

    const thread &start(std::string what, std::function<void()> work);

    rig &rig_;
    known_volume *const kept_;
    command_generator &source_;
    std::list<sender> senders_;
};

}  // namespace tarvo::test
