// What the program does with the cache, and says of it.
#include "host/program/cache_report.h"

#include "host/cache.h"
#include "host/program/commands.h"
#include "host/program/wording.h"
#include "host/program/words.h"

namespace tarvo::host {
namespace {

const char *reason_text(u16 code)
{
    switch (code) {
    case DISABLE_BY_HOST:
        return "the host has asked for that";
    case DISABLE_BUSY:
        return "it is being emptied";
    case DISABLE_EXPANDING:
        return "an expansion uses its memory";
    case DISABLE_SUPERCAP_CHARGING:
        return "the super-capacitor is charging";
    case DISABLE_FLASH_ERASING:
        return "the backup flash is being erased";
    case DISABLE_RAM_READ_ERROR:
    case DISABLE_RAM_WRITE_ERROR:
    case DISABLE_TOO_MANY_BAD_LINES:
        return "its memory is faulty";
    case DISABLE_SOURCE_REMOVED:
    case DISABLE_NO_SUPERCAP:
        return "no super-capacitor can be found";
    case DISABLE_BACKUP_FAILED:
        return "a backup has failed";
    case DISABLE_RESTORE_FAILED:
        return "a restore has failed";
    case DISABLE_BACKUP_HARDWARE_ERROR:
        return "the backup hardware has failed";
    case DISABLE_CHARGE_ERROR:
        return "the super-capacitor doesn't charge";
    default:
        return "the controller gives no reason that this program knows";
    }
}

std::string state_text(const cache_status_reply &cache)
{
    if (holds_foreign_data(cache))
        return "off: it holds writes to disks that aren't here, until they are back or 'cache on force' gives them up";
    if (cache.settings.disable_flag)
        return list_volumes().empty() ? "off until there is a volume" : "off until 'cache on'";
    if (!is_on(cache))
        return std::string("off: ") + reason_text(cache.disable_code) + " (code " + std::to_string(cache.disable_code) +
               ")" + (waits_for_set_cache(cache) ? ", until 'cache on'" : "");
    if (cache.settings.mbytes_for_write_cache == 0)
        return "on for reads; write-back is off: there is no cache module";
    return "on with write-back";
}

constexpr cache_status_bits LOST = CACHE_STATUS_DATA_LOST_BY_ERROR | CACHE_STATUS_DATA_LOST_WITH_POWER;

// The controller tells of them only once, unless they have turned the cache off.
cache_status_bits losses_since_load;

std::string troubles(const cache_status_reply &cache)
{
    const cache_status_bits status = status_of(cache) | losses_since_load;
    losses_since_load = status & (LOST | CACHE_STATUS_OBSOLETE_DATA_DISCARDED);

    std::string text;
    if (status.has(LOST) || waits_for_set_cache(cache))
        text += "Writes that were only in the cache are lost, if there were any.\n";
    if (status.has(CACHE_STATUS_OBSOLETE_DATA_DISCARDED))
        text += "Writes that the cache held were given up: their disks have been used without it.\n";
    if (status.has(CACHE_STATUS_LINES_STUCK))
        text += "The cache holds writes that their volume doesn't take.\n";
    for (unsigned unit = 0; unit < MAX_UNITS; unit++) {
        if (cache.extended_cache_failure_map >> unit & 1)
            text += volume_name(unit) + " has lost writes that were in the cache when it failed.\n";
    }
    return text;
}

}  // namespace

std::string cache_troubles_at_load()
{
    losses_since_load = {};
    return troubles(sense_cache());
}

void configure_cache_for_first_volume()
{
    const cache_status_reply cache = sense_cache();
    if (cache.settings.disable_flag && cache.total_memory_size != 0 && !holds_foreign_data(cache))
        set_cache();
}

void cache_command(call &it)
{
    if (!it.arguments.take_if("on"))
        throw user_error("there is only 'cache on'");
    const bool forced = it.arguments.take_if("force");
    it.arguments.expect_end();

    const cache_status_reply before = sense_cache();
    if (is_on(before))
        throw user_error("the cache is on");
    if (list_volumes().empty())
        throw user_error("the cache is off until there is a volume");
    const bool can_be_set = waits_for_set_cache(before) || before.settings.disable_flag;
    if (holds_foreign_data(before) ? !forced : !can_be_set)
        throw user_error("the cache is " + state_text(before));
    set_cache({.uncached_units = before.extended_cache_disabled_unit_map,
               .cache_cfg_flags = before.settings.cache_cfg_flags,
               .more_cache_cfg_flags = before.settings.more_cache_cfg_flags});
    const cache_status_reply after = sense_cache();
    const bool is_due = after.disable_code == DISABLE_EXPANDING ||  // a move may have waited for this
                        after.disable_code == DISABLE_FLASH_ERASING;
    if (!is_on(after) && !is_due)
        throw user_error("the cache is still " + state_text(after));
    losses_since_load = {};
}

std::string cache_note()
{
    const cache_status_reply cache = sense_cache();
    if (cache.total_memory_size == 0)
        return "There is no cache memory.\n";

    std::string text = "The cache of " + std::to_string(cache.total_memory_size) + " MiB is " + state_text(cache);
    if (cache.module_size != 0 && !cache.settings.disable_flag && !holds_foreign_data(cache))
        text += "; " + std::to_string(dirty_cache_lines() * CACHE_LINE_BLOCKS * BLOCK_BYTES / KiB) + " KiB are dirty";
    return text + ".\n" + troubles(cache);
}

}  // namespace tarvo::host
