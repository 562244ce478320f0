// The cache's state as the host gets it: the status word, and the reply of SENSE_CACHE.
#include "firmware/cache/status/status_word.h"

#include "firmware/board/hw/board/board.h"
#include "firmware/board/hw/cache_module.h"
#include "firmware/board/hw/gb/backup_power.h"
#include "firmware/board/nvram/cache_nvram.h"
#include "firmware/cache/cache_memory.h"
#include "firmware/cache/restart.h"
#include "firmware/cache/status/cache_status.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {
namespace {

// Turns the cache's live flags, the NVRAM image and the backup module's errors into the condition
// and the reply that the host sees. `get_cache_status` works in layers: a base condition for a
// configured or unconfigured cache, then the state of the data, then the module's faults, which
// may replace the code. `report_cache_status` polls the backup source first, then fills a zeroed
// reply in one hold of the global lock, so that its parts agree. Reading the state can also change
// the NVRAM image, since losses that belong to another configuration are dropped on the way.
constexpr u8 LOST_WITH_POWER = CACHE_NVRAM_SOURCES_DEPLETED | CACHE_NVRAM_SOURCES_DISCONNECTED;

// ---- The status word. The global lock is held.

// The image is written by the background task, or by whoever has called this.
void forget_losses_in_nvram()
{
    u8 losses = CACHE_NVRAM_UNCORRECTABLE_ERRORS | LOST_WITH_POWER;
    if (gb_clear_error_flash_mem_present())
        losses |= CACHE_NVRAM_FLASH_MISSING;
    // If none of these flags is set, the image isn't marked as changed, so repeated polls cause no
    // needless writes.
    if (!(cache_nvram_contents.cache_nvram_flags & losses))
        return;
    cache_nvram_contents.cache_nvram_flags &= static_cast<u8>(~losses);
    cache_nvram_contents_updated = 1;
}

cache_condition unconfigured_condition()
{
    // Without a configuration only memory errors count. A write error wins when both are set, and
    // the status bits stay empty if no board is present.
    if (!cache.ram_write_error && !cache.ram_read_error)
        return {};
    return {cache.ram_write_error ? DISABLE_RAM_WRITE_ERROR : DISABLE_RAM_READ_ERROR,
            cache_board_present() ? CACHE_STATUS_MEMORY_ERROR | CACHE_STATUS_OFF_FOR_GOOD : cache_status_bits{}};
}

cache_condition configured_condition(bool report_saved)
{
    if (cache.enabled) {
        // A saved code is reported as off for good although the cache is on. One that isn't
        // permanent goes out as `DISABLE_UNKNOWN`, so the host never sees its number here.
        if (const auto saved = saved_disable_code(); saved && report_saved)
            return {is_permanent(*saved) ? static_cast<cache_disable_code>(*saved) : DISABLE_UNKNOWN,
                    CACHE_STATUS_OFF_FOR_GOOD};
        return {.status = CACHE_STATUS_ENABLED};
    }

    // Another configuration's data keeps the cache off until the host gives that data up.
    const auto code = static_cast<cache_disable_code>(cache.disable_code.get());
    const bool for_good = is_permanent(code) || cache.preserved == preserved_data::kept;
    cache_status_bits status = for_good ? CACHE_STATUS_OFF_FOR_GOOD : CACHE_STATUS_OFF_FOR_NOW;
    // Independent of the choice above: a memory error can go with either of the two "off" bits.
    status.set(CACHE_STATUS_MEMORY_ERROR, code == DISABLE_MEMORY_ERROR || code == DISABLE_RAM_READ_ERROR ||
                                              code == DISABLE_RAM_WRITE_ERROR || code == DISABLE_TOO_MANY_BAD_LINES);
    return {code, status};
}

// What the NVRAM remembers counts only for the configuration that it was bound to.
cache_status_bits losses()
{
    // A backup or restore error that was already there as a previous one doesn't count as a new
    // loss.
    const bool by_error = cache.data_lost_error || (gb_backup_error() && !gb_previous_backup_error()) ||
                          (gb_restore_error() && !gb_previous_restore_error());
    const u8 remembered = cache_nvram_contents.cache_nvram_flags;

    cache_status_bits status{};
    // After an automatic reconfiguration neither the NVRAM's flags nor a loss with power is
    // reported, just a loss by error.
    if (cache.auto_reconfigured) {
        status = CACHE_STATUS_AUTO_RECONFIGURED;
        status.set(CACHE_STATUS_DATA_LOST_BY_ERROR, by_error);
    } else if (global_ris->array_config.config_signature == cache_nvram_contents.global_config_sig) {
        status.set(CACHE_STATUS_DATA_LOST_WITH_POWER, cache.data_lost_power || remembered & LOST_WITH_POWER);
        status.set(CACHE_STATUS_DATA_LOST_BY_ERROR, by_error || remembered & CACHE_NVRAM_UNCORRECTABLE_ERRORS);
    } else if (!cache.restart_in_progress) {
        // The signatures differ, so the remembered losses are another configuration's: they are
        // erased, and the status stays empty. During a restart they are left in the image, but
        // aren't reported either.
        forget_losses_in_nvram();
    }
    return status;
}

cache_status_bits state_of_data()
{
    cache_status_bits status = losses();
    status.set(CACHE_STATUS_DATA_RESTORED, cache.preserved == preserved_data::restored);
    status.set(CACHE_STATUS_OBSOLETE_DATA_DISCARDED, cache.obsolete_data_discarded);
    status.set(CACHE_STATUS_LINES_STUCK, cache.lines_perm_locked != 0);
    status.set(CACHE_STATUS_MOST_LINES_STUCK, cache.lines_perm_locked > cache.num_write_cache_lines / 2);
    status.set(CACHE_STATUS_LINES_REMOVED, cache.ecc_removed_lines != 0);
    return status;
}

// ---- The reply

u64 unit_map(const unit_bitmap &units)
{
    // Widened before the shift, because shifting a 32-bit word by 32 is undefined. Words {2, 1}
    // give 0x100000002.
    return u64{units.word[1]} << 32 | units.word[0];
}

void fill_settings(cache_status_reply &reply)
{
    cache_settings &settings = reply.settings;
    settings.reply_length = sizeof reply;
    settings.map_bits = MAX_UNITS;
    settings.settings_length = offsetof(cache_status_reply, extended_cache_disabled_unit_map);
    settings.disable_flag = !cache_configured();
    // Without a record the cache sizes, the unit maps and the map offsets keep the zeros of the
    // caller's `reply{}`.
    if (!global_ris)
        return;

    const ris_controller &record = global_ris->ctlr;
    settings.uncached_units = record.uncached_volume_map.mask();
    settings.mbytes_for_read_cache = record.cache_read_MiB.get();
    settings.mbytes_for_write_cache = record.cache_write_MiB.get();
    // The two unit maps go out twice, as `mask()` and as 64-bit maps. These offsets tell the host
    // where the 64-bit ones begin.
    settings.uncached_map_offset = offsetof(cache_status_reply, extended_cache_disabled_unit_map);
    settings.failure_map_offset = offsetof(cache_status_reply, extended_cache_failure_map);
    settings.cache_cfg_flags = record.cache_cfg_flags.get().bits;
    settings.more_cache_cfg_flags = record.more_cache_cfg_flags.get().bits;
    reply.failed_units = record.lost_cache_volume_map.mask();
    reply.extended_cache_disabled_unit_map = unit_map(record.uncached_volume_map);
    reply.extended_cache_failure_map = unit_map(record.lost_cache_volume_map);
}

void fill_memory(cache_status_reply &reply)
{
    reply.total_memory_size = static_cast<u16>(cache_size_MiB);
    // This size is kept in bytes, unlike `cache_size_MiB`, and so has to be divided.
    reply.read_only_memory_size = static_cast<u16>(non_backed_cache_size / MiB);
    reply.module_size = static_cast<u16>(cache_module_size_MiB());
    reply.read_errors = cache_nvram_contents.read_errors;
    reply.write_errors = cache_nvram_contents.write_errors;
    std::ranges::copy(cache_nvram_contents.error_log, reply.error_log);
    reply.error_log_entries = CACHE_ERROR_LOG_ENTRIES;
    reply.nvram_load_status = static_cast<u8>(cache_nvram_load_status_get().bits);
}

void fill_backup(cache_status_reply &reply, const backup_status &source)
{
    constexpr unsigned FLASH_FLAGS_AT = 4;

    reply.battery_count = battery_count.get();
    reply.good_battery_count = good_battery_count.get();
    reply.required_backup_power_type = cache_module_backup_power_type();
    reply.backup_power_needed = cache_module_backup_power_needed_mw();
    reply.backup_time = cache_module_backup_time_ms();
    // Without the microcontroller the fields below stay zero. They also stay zero for the source
    // when the poll has failed, as `source` is then empty.
    if (!gb_is_cache_pic())
        return;

    reply.cache_hw_rev = gb_get_major_fw_revision();
    reply.installed_batteries = source.source_present != 0;
    reply.failed_batteries = source.source_present && gb_charge_error();
    std::ranges::copy(source.registers, reply.fbwc_hw_status);
    // Has to follow the copy, which would otherwise overwrite this entry with the source's
    // register.
    if (cache_module_fbwc_solution())
        reply.fbwc_hw_status[FLASH_FLAGS_AT] = gb_get_fbwc_status();
}

void fill_condition(cache_status_reply &reply)
{
    constexpr u8 SUPPORT_FLAGS = 0x1C, SUPPORT_RECOVERY = 0x20;

    const cache_condition now = get_cache_status(true);
    reply.status = now.status.bits;
    reply.disable_code = now.code;
    // A backup hardware error counts as a board that is there, even if none is detected.
    reply.board_present = cache_board_present() || now.code == DISABLE_BACKUP_HARDWARE_ERROR;
    reply.always_10 = 10;
    reply.cache_support_flags =
        now.code == DISABLE_BACKUP_FAILED || gb_backup_error() ? SUPPORT_FLAGS | SUPPORT_RECOVERY : SUPPORT_FLAGS;
}

}  // namespace

cache_condition get_cache_status(bool report_saved)
{
    interrupts_off lock;
    // Both tests of `cache_configured` fall in one hold of the lock, so `state_of_data`, which
    // reads the record without a null check, runs just for a configured cache.
    cache_condition now = cache_configured() ? configured_condition(report_saved) : unconfigured_condition();
    if (cache_configured())
        now.status |= state_of_data();
    now.status.set(CACHE_STATUS_SOURCE_BIT_STUCK, global_ris && batt_bit_stuck);
    now.status.set(CACHE_STATUS_INCOMPATIBLE_MODULE, cache_board_present() && !board_has_compatible_cache_module());

    if (!cache_module_fbwc_solution())
        return now;
    now.status |= CACHE_STATUS_FLASH_BACKED;
    // Comes last because it replaces whatever code was found before. The status bits gathered so
    // far are kept, and a fault saved in the NVRAM counts like a present one.
    if (gb_hw_error() || cache_nvram_contents.perm_disabled == DISABLE_BACKUP_HARDWARE_ERROR) {
        now.status |= CACHE_STATUS_OFF_FOR_GOOD;
        now.code = DISABLE_BACKUP_HARDWARE_ERROR;
    }
    return now;
}

cache_status_reply report_cache_status()
{
    // The poll may find a fault, and the reply must not show that beside a cache that is still on.
    backup_status source{};
    if (cache_board_present()) {
        // After a failure `source` is still empty: none is present.
        (void)gb_get_status(get_battery_type(), &source);
        check_batteries();
    }

    cache_status_reply reply{};
    {
        interrupts_off lock;
        fill_settings(reply);
        fill_memory(reply);
        fill_backup(reply, source);
        fill_condition(reply);
        // Must follow `fill_condition`, which reads these NVRAM flags; the other way round the
        // reply would miss the losses. The live flags in `cache` aren't touched.
        if (gb_is_cache_pic())
            forget_losses_in_nvram();
    }
    // Tests the reply itself, so a loss is acknowledged only if this reply has told the host of
    // it.
    if (cache_status_bits{reply.status} & CACHE_STATUS_DATA_LOST_BY_ERROR)
        gb_loss_has_been_reported();
    // Called once the lock is released, so that the flags cleared above don't wait for the
    // background task.
    cache_nvram_update();
    return reply;
}

}  // namespace tarvo
