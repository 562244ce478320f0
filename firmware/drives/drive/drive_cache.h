// A drive's own write cache, and the queue depth that goes with it.
// Nothing protects data in that cache, so in RAID mode it is on only while losing it does no harm, or by request.
#pragma once
#include "firmware/base/records.h"
#include "firmware/base/shared.h"
#include "firmware/records/requests/request_status.h"

namespace tarvo {

// 0 makes the check of the write caches of drives in HBA mode due at once.
extern shared<u32> last_hba_wce_status_check_time;

// Set from the console. A depth of 0 means no override.
extern shared<u16> max_drive_queue_depth;
extern shared<u8> monitor_tamvex_queue_depth_usage;

// Task context. Applies the rules to a drive, or to all for MAX_DRIVES. Takes a buffer of its own when given none.
void configure_drive_cache(unsigned drive, void *buffer);
bool safe_to_enable_drive_cache(unsigned drive);
bool unit_has_drive_caches_on(unsigned unit);

// Task context. The first flushes all caches and keeps them off whatever the rules say, until the second is called.
// False when a member or spare may still have something in its cache.
[[nodiscard]] bool keep_drive_caches_off();
void allow_drive_caches();

// Task context. Flushes a drive whose cache is on, or all for MAX_DRIVES; a count of 0 reaches to the end. Returns the
// worst driver_status.
[[nodiscard]] request_status synchronize_drive_cache(unsigned drive, u64 block, u32 count);

// A drive that fails a flush has dropped what it could not write, so the next flush succeeds. Whoever relies on the
// drive's data is told, or counts these losses. The first needs the global lock.
void note_drive_cache_loss(unsigned drive);
u32 drive_cache_losses(unsigned drive);

void configure_queue_depth(unsigned drive);
void configure_queue_depth_for_all_drives();

// Task context. Switches a tape's or optical drive's transport layer retries on.
void enable_TLR(unsigned drive);

// Task context. Fetches pending sense data into 18 bytes of SHRAM or XRRAM; returns the last driver_status.
[[nodiscard]] request_status clear_ua_condition(unsigned drive, void *buffer);

}  // namespace tarvo
