// Sharing a drive's queue with a host that reaches the drive directly.
#include "firmware/drives/drive/host_direct.h"

#include <algorithm>

#include "firmware/drives/drive/identify/device_info.h"
#include "firmware/ports/pal/pal_api.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/drives/pdd.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {

bool hba_ioaccel_allowed;

namespace {

constexpr int LEAST_LIMIT = 8;
constexpr int STEP = 4;
constexpr int HEADROOM = 8;

// The firmware's limit falls quickly when the drive's queue overflows, and otherwise creeps towards what is free.
int next_limit(int limit, int ceiling, int host, int firmware)
{
    if (ceiling < host + firmware)
        return std::max(limit / 2, LEAST_LIMIT);
    if (limit + HEADROOM < ceiling - host)
        return std::min(limit + STEP, ceiling / 2);
    if (ceiling - host - firmware > HEADROOM)
        return limit;
    return std::max(limit - STEP, LEAST_LIMIT);
}

}  // namespace

bool check_tamvex_qdepth_settings(unsigned drive)
{
    drive_parms &params = drive_params[drive];
    if (!params.drive_present || !is_device_raid_mode(drive) || !params.accel_io_path_enabled)
        return false;

    const u32 host = PAL_API_GetAllAccelPathIoCount(drive);
    const u32 firmware = pdd[drive].pdd_outstanding;
    const u16 ceiling =
        params.write_cache_is_enabled ? params.wce_queue_depth_limit.get() : params.wcd_queue_depth_limit.get();
    const u16 reported = params.bmic_qdepth_limit;
    if (host > reported && !params.qdepth_exceeded_printed.exchange(true))
        sob_warning("OS driver has exceeded the maximum reported qdepth for D%03u (reported=%u, queued=%u)\n", drive,
                    reported, host);

    const u16 limit =
        static_cast<u16>(host > reported ? LEAST_LIMIT : next_limit(params.qdepth_limit, ceiling, host, firmware));
    UART_Print(0, "  D%03u: tamvex=%u/%u, fw=%u/%u, total=%u/%u (WCE=%u)\n", drive, host, reported, firmware, limit,
               host + firmware, ceiling, params.write_cache_is_enabled.get());
    return params.qdepth_limit.exchange(limit) != limit;
}

}  // namespace tarvo
