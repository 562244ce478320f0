// Stand-in for the rules that turn the cache on.
#include "firmware/cache/status/cache_status.h"
#include "firmware/cache/cache.h"
#include "firmware/cache/status/memory_health.h"
#include "firmware/cache/status/preservation.h"
#include "firmware/drives/drive/monitor_data.h"

namespace tarvo {

u32 cli_cache_watch_interval;
shared<bool> wcxc_error_logging;

bool flush_write_cache(bool)
{
    save_mp_data_during_cache_flush_command();
    return true;
}

bool write_back_lacks_backup()
{
    return false;
}

void update_cache_status() {}
void request_cache_status_update() {}
void update_battery_status() {}
void turn_batteries_on() {}
void turn_batteries_off() {}
void initialize_cache_LFSR() {}
void log_parity_error(u64, u32, u8) {}
void cli_cache_watch() {}
void check_batteries() {}

void turn_batteries_off_if_cache_empty() {}

}  // namespace tarvo
