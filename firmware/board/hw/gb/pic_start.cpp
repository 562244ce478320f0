// The backend's start: what became of the memory while the firmware was away.
//
// The memory is believed only after a brown-out, in which it has kept its power, or after a restore that ran to its
// end. Whatever a failed backup or restore has left in it may look quite right, and must never reach a drive.
#include "firmware/board/hw/gb/pic_start.h"

#include "firmware/board/hw/board/board.h"
#include "firmware/board/hw/cache_module.h"
#include "firmware/board/hw/gb/pic_display.h"
#include "firmware/board/hw/gb/pic_flash_memory.h"
#include "firmware/board/hw/gb/pic_registers.h"
#include "firmware/board/nvram/cache_nvram.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

pic_data &pic = gb_pic_data;

void note_failed_backup(const fbwc_flash_status &flash)
{
    gb_pic_display_backup_status(flash.backup_status);
    gb_pic_display_all_regs();
    pic.backup_error = pic.transfer_failed = true;
    gb_pic_if_flash_not_present_set_flag();
}

void note_failed_restore(const fbwc_flash_status &flash)
{
    gb_pic_display_restore_status(flash.restore_status);
    gb_pic_display_all_regs();
    pic.restore_error = pic.transfer_failed = true;
    gb_pic_if_flash_not_present_set_flag();

    // Left set, the bit would have the next loss of power back the damaged memory up. The alert is all we can do then.
    (void)gb_pic_clear_fcd_brn_bdtf_bits();
}

const char *describe_end_of_restore(const fbwc_flash_status &flash)
{
    return flash.restore_time == RESTORE_TIMED_OUT ? "Timeout" : "Ended with an error";
}

// The module preserves whatever it has, also what a failed transfer has left in the memory.
void note_preserved_memory(pic_event event)
{
    if (pic.backup_error)
        return (void)gb_pic_clear_fcd_brn_bdtf_bits();

    pic.event = event;
    pic.erase = pic_erase::needed;
    pic.restored_without_source = event == pic_event::restore && !pic.source_present;
}

// A flash part that comes from another module brings a backup of which the microcontroller knows nothing.
void gb_pic_check_blackout_using_hal_api_status()
{
    fbwc_flash_status flash;
    if (!query_flash(&flash)) {
        pic.hardware_error = true;
        return;
    }
    if (flash.fbwc_status & FLASH_BACKUP_FAILED && flash.backup_status != BACKUP_SUCCESS) {
        sob_alert("  FAILED: FBWC -- Using HAL API - Backup Fail: \n");
        note_failed_backup(flash);
    }
    if (!(flash.fbwc_status & FLASH_RESTORED))
        return;

    if (flash.restore_status == RESTORE_SUCCESS) {
        if (flash.restore_time == RESTORE_NEVER_RAN)
            return;
        UART_Print(0, "FBWC -- Restore occurred.\n");
        UART_Print(0, "FBWC -- Restore Time =  0x%X\n", flash.restore_time);
        gb_pic_display_critical_reg();
        UART_Print(0, "\n");
        pic.transfer_failed = false;
        note_preserved_memory(pic_event::restore);
    } else if (flash.restore_time == RESTORE_NEVER_RAN) {
        sob_alert("  FAILED: FBWC -- Using HAL API - Restore Fail: Restore Time at 0x0 and restore_status not zero.\n");
        sob_alert("      FBWC - The restore operation started but was aborted.\n");
        note_failed_restore(flash);
    } else {
        sob_alert("  FAILED: FBWC -- Using HAL API - Restore Fail: %s\n", describe_end_of_restore(flash));
        note_failed_restore(flash);
    }
}

void examine_failed_backup(const fbwc_flash_status &flash)
{
    // The failed backup was reported when the flash part was found missing, so only the bit is left to clear. The
    // routine raises an alert if it stays set.
    if (gb_pic_clear_error_flash_mem_present())
        return (void)gb_pic_clear_reg_bit(PIC_FLASH_STATUS, PIC_FLASH_WAS_MISSING);

    sob_alert("  FAILED: FBWC -- Backup Fail: Found BDtF set\n");
    note_failed_backup(flash);
}

void examine_brownout()
{
    UART_Print(0, "FBWC -- Brown Out: Found BRN set\n");
    gb_pic_display_critical_reg();
    gb_pic_display_counters_reg(pic_counter::brownouts);
    note_preserved_memory(pic_event::brownout);
}

bool restore_has_failed(const fbwc_flash_status &flash)
{
    return flash.restore_time == RESTORE_NEVER_RAN || flash.restore_time == RESTORE_TIMED_OUT ||
           flash.restore_status != RESTORE_SUCCESS;
}

void examine_restore(const fbwc_flash_status &flash)
{
    if (flash.restore_time == RESTORE_NEVER_RAN) {
        sob_alert("  FAILED: FBWC -- Restore Fail: Found FCD set and Restore Time at 0x0\n");
        sob_alert("      FBWC - The restore operation %s.\n",
                  flash.restore_status != RESTORE_SUCCESS ? "started but was aborted" : "did not start");
        return note_failed_restore(flash);
    }
    if (restore_has_failed(flash)) {
        sob_alert("  FAILED: FBWC -- Restore Fail: %s\n", describe_end_of_restore(flash));
        return note_failed_restore(flash);
    }

    UART_Print(0, "  FBWC -- Restore FCD bit set\n");
    UART_Print(0, "  FBWC -- Restore Time =  0x%X\n", flash.restore_time);
    gb_pic_display_critical_reg();
    gb_pic_display_counters_reg(pic_counter::backups);
    UART_Print(0, "\n");
    note_preserved_memory(pic_event::restore);
}

// The microcontroller forgets a failure with the next loss of power, which may come before its code is saved.
void recall_loss()
{
    interrupts_off lock;
    pic.backup_error = cache_nvram_contents.loss_not_reported & LOSS_BY_BACKUP;
    pic.restore_error = cache_nvram_contents.loss_not_reported & LOSS_BY_RESTORE;
}

bool shows_failure(u8 events, const fbwc_flash_status &flash)
{
    return events & PIC_BACKUP_BEGUN ? !(events & PIC_BROWNOUT) : events & PIC_RESTORED && restore_has_failed(flash);
}

// When the power has failed again before this firmware could look, a failed backup or restore shows only in the count.
// A count that has fallen starts anew.
bool has_counted_new_failure(const pic_status &status)
{
    u8 count[2];
    const bool shows_charger = status.status_3 & PIC_CHARGE_ERROR;  // in the second register
    if (shows_charger || !pic_read(PIC_FAILURE_COUNT, count))
        return false;

    const u16 next = static_cast<u16>((count[0] << 8 | count[1]) + 1);
    interrupts_off lock;
    const u16 expected = std::exchange(cache_nvram_contents.next_backup_failure, next);
    if (expected != next)
        cache_nvram_contents_updated = 1;
    return expected != 0 && static_cast<s16>(next - expected) > 0;
}

void examine_power_events(const pic_status &status, const fbwc_flash_status &flash)
{
    const u8 events = status.status_1 & PIC_POWER_EVENTS;
    const bool new_failure = has_counted_new_failure(status);
    if (events == 0)
        recall_loss();
    if (new_failure && !shows_failure(events, flash)) {
        sob_alert("  FAILED: FBWC -- Backup Fail: before the last loss of power\n");
        pic.backup_error = true;
    }
    if (events == 0 && pic.removable_flash_found)
        return gb_pic_check_blackout_using_hal_api_status();

    if (events & PIC_BACKUP_BEGUN && events & PIC_BROWNOUT)
        examine_brownout();
    else if (events & PIC_BACKUP_BEGUN)
        examine_failed_backup(flash);
    else if (events & PIC_RESTORED)
        examine_restore(flash);

    if (status.status_1 & PIC_ATTENTION && !pic.restore_error && !pic.backup_error)
        gb_pic_display_all_regs();
}

// Without the microcontroller's word the memory isn't believed. The flash still tells whether that is a loss.
hal_status give_up(const fbwc_flash_status &flash, pic_silence why, const char *message)
{
    pic.backup_error = flash.fbwc_status & FLASH_BACKUP_FAILED;
    pic.restore_error = flash.fbwc_status & FLASH_RESTORED;
    pic.transfer_failed = pic.backup_error || pic.restore_error;
    pic.hardware_error = HAL_batt_status_broke = true;
    pic.silence = why;
    sob_alert("FAILED: FBWC - %s\n", message);
    return HAL_FAILED;
}

// False when there is no flash that could back this module up.
bool take_flash_status(fbwc_flash_status *flash)
{
    const bool answered = HAL_API_FBWC_Flash_GetStatus(flash) == HAL_OK;
    const bool valid = answered && flash->fbwc_status & FLASH_STATUS_VALID;
    if (!answered)
        sob_alert("FAILED: HAL_API_Batt_Init: Error call to HAL_API_FBWC_Flash_GetStatus.\n");
    if (!valid && !cache_module_fbwc_solution()) {
        sob_alert("FAILED: HAL_API_Batt_Init - fbwc not initialized.\n");
        return false;
    }

    pic.fbwc_status = static_cast<u8>(flash->fbwc_status & ~FLASH_BACKUP_FAILED);
    if (valid && flash->fbwc_status & FLASH_HARDWARE_ERROR)
        pic.hardware_error = true;
    return true;
}

// The saved code brings a failure back at every start. It is news to the host only until the host has seen it.
void remember_loss()
{
    {
        interrupts_off lock;
        u8 &news = cache_nvram_contents.loss_not_reported;
        if (pic.backup_error)
            news |= LOSS_BY_BACKUP;
        if (pic.restore_error)
            news |= LOSS_BY_RESTORE;
        if (!news) {
            pic.previous_errors = GB_PREVIOUS_BACKUP_ERROR | GB_PREVIOUS_RESTORE_ERROR;
            return;
        }
    }
    cache_nvram_write();
}

hal_status examine_module(const fbwc_flash_status &flash)
{
    pic_status status;
    if (!gb_pic_verify_pic_loaded_image())
        return give_up(flash, PIC_NOT_RESPONDING | PIC_IN_BOOTLOADER, "PIC device stuck in bootloader.");
    if (!pic_read_status(&status))
        return give_up(flash, PIC_NOT_RESPONDING, "PIC device not responding.");

    note_source(status);
    examine_power_events(status, flash);
    gb_pic_display_status();
    return HAL_OK;
}

bool flash_has_been_used()
{
    fbwc_flash_status flash;
    return board_supports_data_preservation() && HAL_API_FBWC_Flash_GetStatus(&flash) == HAL_OK &&
           flash.fbwc_status & (FLASH_BACKUP_FAILED | FLASH_RESTORED | FLASH_ERASE_NEEDED);
}

}  // namespace

hal_status HAL_API_Batt_Init(u32 *type, bool *left_on, u8 *minimum_good)
{
    constexpr u8 VERSION_UNKNOWN = 255;
    pic.version = VERSION_UNKNOWN;

    // An SPD that can't be read any more is no reason to throw away what the module has preserved.
    pic.memory_is_known = module_can_be_backed_up(type, left_on, minimum_good);
    if (!pic.memory_is_known && !flash_has_been_used())
        return HAL_OK;

    fbwc_flash_status flash{};
    if (!take_flash_status(&flash)) {
        HAL_batt_status_broke = true;
        return HAL_FAILED;
    }
    gb_pic_init_transportable_flash_mem_support();
    *type = BATTERY_TYPE_SUPERCAP;
    UART_Print(0, "\nCache module detected, type=0x%X\n", cache_module_type());

    const hal_status status = examine_module(flash);
    remember_loss();
    cache_nvram_update();  // the count of failures, which must not be there before the loss
    if (pic.event != pic_event::none)
        *left_on = true;
    return status;
}

}  // namespace tarvo
