// The RAID levels, each as one table of operations, indexed by a volume's fault tolerance code.
#pragma once
#include "firmware/base/limits.h"
#include "firmware/base/records.h"
#include "firmware/protocol/volume_codes.h"
#include "firmware/records/requests/request_status.h"

namespace tarvo {

// Where a range of a volume lies, by drive number. Drives that it does not touch have 0 in both arrays.
struct drive_extent_map {
    u64 start_block[MAX_DRIVES];
    u32 block_count[MAX_DRIVES];
};
static_assert(sizeof(drive_extent_map) == 384);

// Traffic that one block of host data causes in controller memory and at the drives.
struct ddr_transfer_counts {
    u32 small_write[2];
    u32 full_stripe_write[2];
};

struct drive_transfer_counts {
    u32 small_write;
    u32 full_stripe_write;
};

// What a background operation works on.
struct member_range {
    u8 unit;
    logical_data *ld;
    u8 target;         // the drive to write or to check
    bool second_half;  // of a mirrored parity volume
    u64 block;         // on the drives
    u32 count;
    u8 source;  // of a copy
};

// What a background operation does with the data it has gathered for a drive.
enum background_mode : u32 {
    BKGND_MODE_GENERATE = 0,       // write it
    BKGND_MODE_CHECK = 1,          // compare it with what the drive holds
    BKGND_MODE_FIND_MISMATCH = 3,  // compare, and locate the first difference
};

// The result of generating, copying or checking a range, as bits.
enum [[nodiscard]] background_result : u32{
    BKGND_IO_OK = 0,           BKGND_IO_SOURCE_READ_ERROR = 1, BKGND_IO_TARGET_READ_ERROR = 2,
    BKGND_IO_INCONSISTENT = 4, BKGND_IO_WRITE_ERROR = 8,
    BKGND_IO_IMPOSSIBLE = 16,  // never combined with another bit
};

constexpr background_result &operator|=(background_result &result, background_result more)
{
    return result = static_cast<background_result>(result | more);
}

enum class [[nodiscard]] surface_iteration_result{SURFACE_ITERATION_OK, SURFACE_ITERATION_FAILED};
using enum surface_iteration_result;

// Every slot is filled in every table, except `pba_to_lba`.
struct raid_operations {
    // Where a range lies on the drives.
    drive_extent_map (*no_req_mapper)(const logical_data *ld, u64 block, u32 count);

    // Builds and schedules the drive requests of a read or write, piece by piece from `mapped_blocks` on, until the
    // rest has to wait for memory (commands/hooks.h). Task context. The logical request may have completed by the time
    // it returns.
    void (*mapper)(logical_request *lreq, logical_data *ld);

    // The volume state that the members' states call for. Sets `accepted` when it had to declare members good that
    // cannot be rebuilt; the caller then decides whether the volume is held FAILED.
    volume_state_code (*unit_state)(logical_data *ld, bool *accepted);

    // ERROR task, stripe locked. Leaves `driver_status` at STATUS_RECOVERED, with the data where it was wanted, or at
    // STATUS_FAILED. Sets `done_if_drive_fails` for a failed write that may count as done once its drive has been
    // failed.
    void (*regenerate_request)(preq_struct *failed, u8 unit, logical_data *ld, bool *done_if_drive_fails);

    // ERROR task. Rebuilds one sector of a drive at the start of the recovery buffer, as it will be once the writes of
    // `write_sequence` (may be null) are done. The result is for status_failed().
    request_status (*regen_sector)(u32 drive, u64 block, u8 parity_group, logical_data *ld,
                                   preq_struct *write_sequence);

    // Chooses the drive to rebuild and its source, and enters them in the rebuild progress record.
    void (*rebuild_init)(logical_data *ld);

    // Rebuilds a range of the target. `source` is the drive that rebuild_init has chosen to copy from, or
    // REBUILD_NO_DRIVE. `mode` is a background_mode.
    background_result (*rebuild_iteration)(const member_range &range, u32 mode);

    // Scans one range of drive blocks on all members. Returns SURFACE_ITERATION_OK (also at the end of the volume)
    // or SURFACE_ITERATION_FAILED. When not blocking, `num_surface_operations` completions are reported either way.
    surface_iteration_result (*surface_iteration)(u8 unit, u64 block, u32 count, bool blocking);

    // Whether the volume survives the loss of this drive.
    bool (*drive_redundancy)(u32 drive, const logical_data *ld);

    // The volume block that lies at a drive block of the member at `index` of the drive map; false when none does.
    // Null for levels that have no reverse mapping.
    bool (*pba_to_lba)(const logical_data *ld, u32 index, u64 drive_block, u64 *volume_block);

    ddr_transfer_counts (*ddr_transfers)(const logical_data *ld);
    drive_transfer_counts (*drive_transfers)(const logical_data *ld);

    // How many operations one surface iteration starts or accounts for.
    u32 (*num_surface_operations)(const logical_data *ld);
    bool (*supports_non_blocking_background)();
};

constexpr unsigned RAID_API_LEVELS = 8;

// Read-only once `init_raid` has run.
extern raid_operations raid_api[RAID_API_LEVELS];

void init_raid();

// The largest parity row, data and parity strips together, that the recovery buffers are sized for.
u32 get_max_safe_parity_stripe_blocks();
void set_max_safe_parity_stripe_blocks();

}  // namespace tarvo
