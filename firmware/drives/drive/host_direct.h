// The host-direct I/O path and RAID offload. This controller has neither, so their hooks do nothing.
#pragma once
#include "platform/types.h"

namespace tarvo {

extern bool hba_ioaccel_allowed;

constexpr u32 ACCEL_CONFIGURATION_CHANGED = 0x80000000;

inline void set_accel_host_event_notification(u32 notification) {}
inline void update_vol_accel_io_path_handle_changed(unsigned unit) {}
inline void set_volume_accelerated_io_path_enabled() {}
inline void set_volume_raid_offload_allowed(unsigned unit, bool allowed) {}
inline void update_volume_raid_offload(unsigned unit) {}
inline void quiesce_unit_accel_path_io(unsigned unit) {}
inline void update_hba_raid_offload() {}
inline void disable_hba_raid_offload() {}

inline bool is_raid_offload_configured(unsigned unit)
{
    return false;
}
inline bool is_vol_accel_io_path_enabled(unsigned unit)
{
    return false;
}
inline bool is_device_in_io_accel_enabled_unit(unsigned drive)
{
    return false;
}

// Shares a drive's queue between the firmware and a host that reaches it directly. True when the limit changed.
[[nodiscard]] bool check_tamvex_qdepth_settings(unsigned drive);

}  // namespace tarvo
