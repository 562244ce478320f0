// The backend of the backup power layer for a cache module with a microcontroller: the status poll, and the flags.
#include "firmware/board/hw/gb/pic_backend.h"

#include "firmware/board/hal_varkel/gpio.h"
#include "firmware/board/hw/board/board.h"
#include "firmware/board/hw/cache_module.h"
#include "firmware/board/hw/gb/pic_display.h"
#include "firmware/board/hw/gb/pic_flash_memory.h"
#include "firmware/board/hw/gb/pic_registers.h"
#include "firmware/board/hw/gb/pic_start.h"
#include "firmware/board/hw/gb/pic_update.h"
#include "firmware/board/nvram/cache_nvram.h"
#include "firmware/records/cache_state.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

pic_data &pic = gb_pic_data;

// ---- The status poll

bool is_given_up()
{
    return pic.hardware_error && pic.silence.has(PIC_NOT_RESPONDING);
}

bool should_be_idle_but_is_not(const pic_status &status)
{
    return !status.is_idle() && !(status.status_1 & PIC_POWER_EVENTS);
}

void check_idle(const pic_status &status)
{
    if (!should_be_idle_but_is_not(status) || pic.hardware_error)
        return;
    sob_alert("  FBWC - Write cache non-idle\n");
    sob_alert("  FBWC - State [2:0] 0x%X\n\n", status.status_1 & PIC_STATE_MASK);
    pic.hardware_error = true;
}

void gb_pic_set_charge_failure()
{
    pic.charge_error = GB_CHARGE_ERROR;
    u8 charger;
    if (gb_pic_read_pic_register(PIC_CHARGER_STATUS, &charger) && charger & PIC_CHARGER_FAILED) {
        pic.charge_error = GB_CHARGER_FAILURE;
        sob_alert("  Cache module charger circuit failure.\n\n");
    }
}

void check_charge(u8 status)
{
    if (status & PIC_NO_SOURCE)
        return;

    const bool recorded = pic.charge_error != 0;
    if (status & PIC_CHARGE_ERROR && (!recorded || pic.charge_error_is_old)) {
        sob_alert("  FAILED: FBWC - Super-cap charge error!!\n\n");
        gb_pic_set_charge_failure();
        pic.charge_error_is_old = false;
    } else if (status & PIC_PREVIOUS_CHARGE_ERROR && !recorded && !pic.charge_error_is_old) {
        sob_alert("  FBWC - Super-cap had a previous charge error.\n");
        gb_pic_set_charge_failure();
        pic.charge_error_is_old = true;
    } else if (recorded && (status & (PIC_CHARGE_ERROR | PIC_PREVIOUS_CHARGE_ERROR | PIC_CHARGED)) == PIC_CHARGED) {
        sob_alert("  FBWC - Super-cap had a previous charge error. But is OK now\n\n");
        pic.charge_error = 0;
    }
}

void report_silence()
{
    if (pic.source_present)
        sob_alert("FAILED: FBWC - Error Reading Health Status registers. Super-cap last state: present\n");
    else
        sob_alert(" FAILED: FBWC - Error Reading Health Status registers.\n");
    UART_Print(0,
               "%s         Due to being unable to read status registers, the safe for caching will be set to FALSE.\n",
               pic.source_present ? "" : "  ");
    pic.hardware_error = true;
    pic.silence |= PIC_NOT_RESPONDING;
}

// A source that has gone is looked for again only by a start or by gb_recheck_hardware.
hal_status poll(backup_status *record)
{
    if (is_given_up())
        return HAL_OK;

    const bool had_source = pic.source_present;
    pic_status status;
    if (!pic_read_status(&status)) {
        report_silence();
        record->source_present = 0;
        return had_source ? HAL_FAILED : HAL_OK;
    }

    memcpy(record->registers, &status, sizeof record->registers);
    if (had_source) {
        note_source(status);
        record->source_present = pic.source_present;
        record->charged = record->source_present && !(status.status_1 & PIC_NOT_CHARGED);
        if (!record->source_present)
            sob_alert("  FBWC - Super-cap has been disconnected.\n");
        check_charge(status.status_3);
    }
    check_idle(status);
    attend_to_flash_erase();
    return HAL_OK;
}

hal_status HAL_API_Batt_GetStatus(u32 type, backup_status *record)
{
    if (!backup_status_can_be_asked(__func__))
        return HAL_OK;
    if (!OS_interrupt_status_get())
        return get_buffered_backup_status(record);
    if (!board_supports_data_preservation())
        return HAL_OK;
    if (type != BATTERY_TYPE_SUPERCAP || !cache_module_fbwc_solution()) {
        buffer_backup_status(*record);
        return HAL_FAILED;
    }

    // Nobody waits seconds for a status that can't matter: write-back is off for the whole update.
    if (cache.pic_flash_in_progress)
        return get_buffered_backup_status(record);

    const pic_dialogue dialogue;
    pic.interrupt_asserted = false;
    const hal_status result = poll(record);
    buffer_backup_status(*record);
    return result;
}

// The dialogue keeps polls out until the microcontroller has cleared the bits. An earlier one would report that it
// isn't idle.
bool gb_pic_clear_preserve_bits()
{
    const pic_dialogue dialogue;
    return gb_pic_clear_fcd_brn_bdtf_bits();
}

// ---- Taking errors back

void gb_pic_recheck_hardware()
{
    const pic_dialogue dialogue;
    gb_pic_recheck_in_dialogue();
}

void gb_pic_loss_reported()
{
    const pic_dialogue dialogue;
    if (interrupts_off lock; !std::exchange(cache_nvram_contents.loss_not_reported, 0))
        return;

    // The microcontroller keeps the failure for as long as it has power, and the next start would report it once more.
    // The routine raises an alert if the bit stays.
    if (pic.transfer_failed && !is_given_up())
        (void)gb_pic_clear_fcd_brn_bdtf_bits();
    cache_nvram_write();
}

void gb_pic_forget_failed_backup()
{
    gb_pic_loss_reported();
    pic.backup_error = pic.restore_error = pic.transfer_failed = false;
    pic.previous_errors = 0;
}

// ---- The flags

u8 unknown_flag(const char *operation, gb_flag flag)
{
    UART_Print(0, "%s: unknown flag 0x%X\n", operation, flag);
    return 0;
}

bool gb_pic_api_is_flag_set(gb_flag flag)
{
    constexpr u8 CAN_INTERRUPT = 0x04;

    switch (flag) {
    case GB_FLAG_HW_ERROR:
        return pic.hardware_error;
    case GB_FLAG_BACKUP_ERROR:
        return pic.backup_error;
    case GB_FLAG_RESTORE_ERROR:
        return pic.restore_error;
    case GB_FLAG_PREVIOUS_BACKUP_ERROR:
        return pic.previous_errors & GB_PREVIOUS_BACKUP_ERROR;
    case GB_FLAG_PREVIOUS_RESTORE_ERROR:
        return pic.previous_errors & GB_PREVIOUS_RESTORE_ERROR;
    case GB_FLAG_CHARGE_ERROR:
        return pic.charge_error != 0;
    case GB_FLAG_BROWNOUT_EVENT:
        return pic.event == pic_event::brownout;
    case GB_FLAG_RESTORE_EVENT:
        return pic.event == pic_event::restore;
    case GB_FLAG_ERASE_NEEDED:
        return pic.erase == pic_erase::needed;
    case GB_FLAG_ERASE_STARTED:
        return pic.erase == pic_erase::running;
    case GB_FLAG_IN_BOOTLOADER:
        return pic.silence.has(PIC_IN_BOOTLOADER);
    case GB_FLAG_NOT_RESPONDING:
        return pic.silence.get() == PIC_NOT_RESPONDING;
    case GB_FLAG_INTERRUPTS_SUPPORTED:
        return pic.fbwc_status & CAN_INTERRUPT;
    case GB_FLAG_INTERRUPT_ASSERTED:
        return pic.interrupt_asserted;
    case GB_FLAG_TRANSPORTABLE_NAND:
        return pic.flash_is_removable;
    default:
        return unknown_flag(__func__, flag);
    }
}

u8 gb_pic_api_get_flag(gb_flag flag)
{
    switch (flag) {
    case GB_FLAG_DISABLED:
        return pic.disabled;
    case GB_FLAG_ERASE_NEEDED:
    case GB_FLAG_ERASE_STARTED:
        return static_cast<u8>(pic.erase.get());
    case GB_FLAG_PRESERVATION_EVENT:
        return static_cast<u8>(pic.event.get());
    case GB_FLAG_FBWC_STATUS:
        return pic.fbwc_status;
    default:
        return unknown_flag(__func__, flag);
    }
}

void gb_pic_api_set_flag(gb_flag flag, u8 value)
{
    switch (flag) {
    case GB_FLAG_HW_ERROR:
        pic.hardware_error = value;
        break;
    case GB_FLAG_BACKUP_ERROR:
        pic.backup_error = value;
        break;
    case GB_FLAG_RESTORE_ERROR:
        pic.restore_error = value;
        break;
    case GB_FLAG_PREVIOUS_BACKUP_ERROR:
    case GB_FLAG_PREVIOUS_RESTORE_ERROR:
        pic.previous_errors |= value;
        break;
    case GB_FLAG_CHARGE_ERROR:
        pic.charge_error = value;
        break;
    case GB_FLAG_PRESERVATION_EVENT:
        pic.event = static_cast<pic_event>(value);
        break;
    default:
        unknown_flag(__func__, flag);
    }
}

void HAL_API_Batt_Set(bool on)
{
    interrupts_off lock;
    const hal_status status = HAL_API_GPIO_Write_Pin(HAL_GPIO_BATTERY_ENABLE, on);
    DEBUG_ASSERT(status == HAL_OK);
}

}  // namespace

void gb_pic_recheck_in_dialogue()
{
    pic_status status;
    if (!cache_module_fbwc_solution() || !gb_pic_verify_pic_loaded_image() || !pic_read_status(&status) ||
        should_be_idle_but_is_not(status))
        return;

    note_source(status);
    fbwc_flash_status flash;
    if (!pic.hardware_error || !query_flash(&flash) || flash.fbwc_status & FLASH_HARDWARE_ERROR)
        return;

    // An erase that has failed is begun anew first, which keeps write-back off until it has ended.
    UART_Print(0, "Clearing FBWC hardware error\n");
    if (pic.erase == pic_erase::failed || pic.erase == pic_erase::bit_stuck)
        pic.erase = pic_erase::none;
    pic.erase_refused = false;
    attend_to_flash_erase();
    pic.silence.clear();
    pic.hardware_error = pic.erase_refused.get();
}

void gb_pic_api_init(backup_api *api)
{
    pic_dialogue::create_mutex();
    *api = {.kind = backup_kind::cache_pic,
            .init = HAL_API_Batt_Init,
            .get_status = HAL_API_Batt_GetStatus,
            .set_preservation = HAL_API_Batt_Set,
            .major_fw_revision = [] { return pic.version.get(); },
            .is_flag_set = gb_pic_api_is_flag_set,
            .get_flag = gb_pic_api_get_flag,
            .set_flag = gb_pic_api_set_flag,
            .source_present = [] { return pic.source_present.get(); },
            .source_charged = [] { return true; },
            .flash_status = HAL_API_FBWC_Flash_GetStatus,
            .start_flash_erase = HAL_API_FBWC_Flash_StartErase,
            .validate_firmware = gb_pic_validate_flash_fw,
            .program_firmware = gb_pic_program_pic,
            .clear_register_bit = gb_pic_clear_reg_bit,
            .clear_preserve_bits = gb_pic_clear_preserve_bits,
            .erase_and_enable_preservation = gb_pic_flash_memory_erase_and_enable_preservation,
            .verify_loaded_image = gb_pic_verify_pic_loaded_image,
            .set_brownout_bit = gb_pic_set_brn_bit,
            .clear_flash_missing_error = gb_pic_clear_error_flash_mem_present,
            .restored_without_source = [] { return pic.restored_without_source.get(); },
            .decode_backup_status = gb_pic_decode_backup_status,
            .set_restore_source_present = [](bool present) { pic.restored_without_source = !present; },
            .format_flash = HAL_API_FBWC_Flash_Format,
            .read_register = gb_pic_read_pic_register,
            .recheck_hardware = gb_pic_recheck_hardware,
            .loss_reported = gb_pic_loss_reported,
            .forget_failed_backup = gb_pic_forget_failed_backup};
}

void HAL_CO_FBWC_Flash_PIC_Interrupt()
{
    pic.interrupt_asserted = true;
}

}  // namespace tarvo
