// Work on a few blocks of one member while the host goes on using the volume.
#pragma once
#include "firmware/base/records.h"
#include "firmware/records/requests/request_type.h"

namespace tarvo {

struct block_range {
    u64 first;
    u32 count;

    bool overlaps(u64 other_first, u64 other_count) const
    {
        return first - other_first < other_count || other_first - first < count;
    }
};

// The volume that has some of these blocks of the drive and waits for no expansion, or NO_UNIT.
unsigned unit_holding(unsigned drive, block_range range);

// As much of the range as lies in the volume and in one strip, which is what one stripe lock covers.
block_range first_strip_of(const logical_data *volume, block_range range);

// Holds the stripe lock of blocks within one strip, unless somebody else has it: it never waits for the lock.
// For the background task, or with that task paused.
class locked_drive_range {
public:
    locked_drive_range(unsigned unit, logical_data *volume, unsigned drive, block_range range);
    ~locked_drive_range();
    locked_drive_range(const locked_drive_range &) = delete;

    bool held() const { return held_; }

    // The lock is held and no earlier write is still on its way, so what is read may be written back.
    [[nodiscard]] bool may_rewrite() const;

    // The whole range. How a transfer failed is left in physical().
    [[nodiscard]] bool read(u8 *buffer, lreq_type request_type = {}) const;
    [[nodiscard]] bool write(u8 *buffer, lreq_type request_type = {}) const;

    preq_struct *physical() const;

private:
    bool transfer(u8 opcode, lreq_type request_type, u8 *buffer) const;

    const u8 unit_;
    const u16 drive_;
    const block_range range_;
    const bool writes_take_no_lock_;
    const u32 earlier_background_unit_;
    logical_request *const lreq_;
    u16 lock_id_ = 0;
    bool held_ = false;
};

}  // namespace tarvo
