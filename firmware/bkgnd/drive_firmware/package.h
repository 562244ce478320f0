// A drive's firmware package, and the states that it goes through. Task context.
#pragma once
#include <span>

#include "firmware/base/flag_set.h"
#include "firmware/base/shared.h"
#include "firmware/protocol/firmware_package.h"
#include "firmware/records/requests/request_status.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/tasks/wait.h"

namespace tarvo {

using ddff_flags = flag_set<struct ddff_flags_tag, u8>;
constexpr ddff_flags DDFF_SCANNED{0x01};  // the start knows which packages there are
constexpr ddff_flags DDFF_STOP{0x02};     // no further drive is to be started
constexpr ddff_flags DDFF_FLASHING{0x04};
constexpr ddff_flags DDFF_TOGETHER{0x08};
constexpr ddff_flags DDFF_FAILED{0x10};  // some drive has, since the start

// The background task and the host's commands share these.
extern shared_flags<ddff_flags> ddff_state;
extern shared<u32> ddff_num_drives_pending;
extern shared<u32> ddff_num_drives_done;

// Whoever reads a package in order to change it has the turn.
inline shared<bool> package_turn;

// The head of a package, in memory that a drive can reach.
class package {
public:
    explicit package(unsigned of_drive) : drive(of_drive), head_(SHRAM_buffer(PACKAGE_HEAD_BYTES)) {}

    enum class revision { must_match, ignored };

    // True when it is whole, all that it points to lies within bounds, and it names this very disk. Nothing else may
    // be called otherwise.
    [[nodiscard]] bool read(revision check);

    // Makes its CRCs fit again, and stores it.
    [[nodiscard]] bool write() const;

    package_front &front() const { return head_.as<package_front>(); }
    package_state state() const { return static_cast<package_state>(front().status.state.get()); }
    bool has(u32 flag) const { return front().descriptor.flags & flag; }
    std::span<const package_command> commands() const;
    bool is_for_its_disk(revision check) const;
    bool operator==(const package &other) const;

    // Only in memory. False when its present state doesn't lead there.
    [[nodiscard]] bool change_state(package_state to, const package_failure *failure = nullptr) const;
    void stamp() const;

    const unsigned drive;

private:
    bool is_sound() const;

    owned_buffer head_;
};

// A drive that is taking new firmware is asked nothing else, and its package is known only from memory. With the turn.
const package *package_being_flashed(unsigned drive);
void set_package_being_flashed(unsigned drive, const package *active);

// The drive has a package area that is the controller's to use.
bool keeps_packages(unsigned drive);

// An expansion is due, and a loss of power during it would cost data. It comes first.
bool expansion_forbids_flashing();

// Blocks of the package area. A range that leaves the area is refused.
[[nodiscard]] request_status ddff_read(void *buffer, unsigned drive, u32 block, u32 bytes);
[[nodiscard]] request_status ddff_write(void *buffer, unsigned drive, u32 block, u32 bytes);

// Asks the drive for the revision that it runs now. False when it doesn't tell.
[[nodiscard]] bool update_drive_firmware_version(unsigned drive);

// Puts the revision into the drive's record.
void note_drive_revision(unsigned drive, const char (&revision)[4]);

// The host has set the clock: stamps the packages that ended during this start's flashing with it.
void ddff_update_time();

// The drive has got another package, which isn't to be stamped when the host sets the clock.
void forget_package_time(unsigned drive);

}  // namespace tarvo
