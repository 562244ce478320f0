// Backup power follows the dirty data.
//
// The next start takes a preserved memory with a disarmed identity text for a failed restore. So the text is armed
// before the module is, and disarmed only when neither the pin nor restored data would make the module keep the memory.
#include "firmware/cache/status/preservation.h"

#include "firmware/board/hw/cache_module.h"
#include "firmware/board/hw/gb/backup_power.h"
#include "firmware/cache/cache_memory.h"
#include "firmware/cache/lines/dirty_queue.h"
#include "firmware/cache/memory_manager.h"
#include "firmware/cache/status/cache_status.h"
#include "firmware/commands/hooks.h"
#include "firmware/records/io_path.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/tasks/task_control.h"
#include "firmware/volumes/ris/save_ris.h"

namespace tarvo {

shared<bool> battery_hot_removed_flag;

namespace {

// Under the global lock.
bool switched_off_before;
u16 last_check_battery_count;

shared<bool> restore_end_deferred;

// An error in the memory is noted by the routine itself, and turns the cache off.
void disarm_identity_text()
{
    interrupts_off lock;
    if (cache.cache_restarted && !batteries_enabled)
        (void)destroy_cache_signature();
}

bool may_end_restore()
{
    const int task = current_task_id();
    return in_task_context() && (task == TASK_PARSE || task == TASK_FLUSH || task == TASK_BKGND);
}

bool source_is_good(const backup_status &status)
{
    constexpr u32 TEST_PERIOD_TICKS = 8 * TICKS_PER_SECOND;
    if (IoPathVars.diags_options & DIAGS_BATTERY_TEST)
        return OS_time_get() / TEST_PERIOD_TICKS % 2 != 0;
    return status.charged && !gb_charge_error() && !gb_hw_error() && !gb_get_disabled_flag();
}

}  // namespace

void turn_batteries_on()
{
    interrupts_off lock;
    const bool may_be_backed =
        memory_module == MEMORY_MODULE_BACKED || fbwcflsh_brnout_restore || gb_data_preservation_event_detected();
    if (batteries_enabled || !may_be_backed)
        return;

    // An error in the memory is noted by the routine itself, and turns the cache off.
    if (cache.cache_restarted && !diag_data_retention_testing())
        (void)arm_cache_signature();

    // A host that has done without backup power isn't told of a failed backup after each loss of power.
    if (good_battery_count >= min_good_battery_count || !allow_caching_despite_fbwc_state())
        gb_set_preservation(true);
    batteries_enabled = true;
}

// The first call switches off whatever an earlier run has left on.
void turn_batteries_off()
{
    interrupts_off lock;
    if (cache.preserved == preserved_data::kept || diag_data_retention_testing() || cmm_config_preserved_needed())
        return;
    if (std::exchange(switched_off_before, true) && !batteries_enabled && !fbwcflsh_brnout_restore)
        return;

    gb_set_preservation(false);
    batteries_enabled = false;
    if (fbwcflsh_brnout_restore)
        clear_restore_brownout();
    else
        disarm_identity_text();
}

void turn_batteries_off_if_cache_empty()
{
    interrupts_off lock;

    // Until the start has taken preserved data over, an empty queue says nothing.
    if (!cache.cache_restarted || cache.restart_in_progress || cache_holds_dirty_data() || cache.bkgnd_using_cache_ram)
        return;
    if (!batteries_enabled && cache.preserved != preserved_data::kept)
        return;

    // Data that wasn't taken over stays preserved: `turn_batteries_off` sees to that.
    if (cache.power_up_flush.exchange(false))
        UART_Print(0, "Power-up-flush complete: Valid data found in write cache has been flushed to disk\n");
    turn_batteries_off();
}

void clear_restore_brownout()
{
    if (!fbwcflsh_brnout_restore || cache.power_up_flush)
        return;
    if (!may_end_restore()) {
        restore_end_deferred = true;
        return;
    }
    if (!fbwcflsh_brnout_restore.exchange(false))
        return;

    interrupts_on unlocked;
    if (gb_is_embedded() ? gb_start_cleanup() == HAL_OK : gb_clear_pic_preserve_bits())
        disarm_identity_text();
    save_ris();
    if (gb_erase_needed())
        gb_erase_flash_and_enable_preservation();
}

void finish_deferred_restore()
{
    if (restore_end_deferred.exchange(false) && !batteries_enabled)
        clear_restore_brownout();
}

void update_battery_status()
{
    backup_status status{};
    {
        // After a failure `status` is still empty: no source is present.
        interrupts_on unlocked;
        (void)gb_get_status(get_battery_type(), &status);
    }

    interrupts_off lock;
    battery_count = status.source_present != 0;
    good_battery_count = status.source_present && source_is_good(status);

    // A microcontroller that has stopped answering says nothing of its source.
    const bool fell = std::exchange(last_check_battery_count, battery_count) != 0 && battery_count == 0;
    if (fell && gb_is_cache_pic() && !gb_hw_error())
        battery_hot_removed_flag = true;
}

bool flash_erase_is_running()
{
    return cache_module_fbwc_solution() && gb_erase_started() && !gb_pic_not_responding();
}

bool batteries_on()
{
    return batteries_enabled;
}

bool module_may_hold_only_copy()
{
    return batteries_enabled || fbwcflsh_brnout_restore || cache.preserved == preserved_data::kept ||
           cache.restart_in_progress || diag_data_retention_testing();
}

bool batteries_charged()
{
    return good_battery_count >= min_good_battery_count || battery_count == 0 || allow_caching_despite_fbwc_state();
}

}  // namespace tarvo
