// The backup power layer: each call goes to the backend that is installed.
#include "firmware/board/hw/gb/backup_power.h"

#include "firmware/board/hal_varkel/hal.h"
#include "firmware/board/hw/board/board.h"
#include "firmware/board/hw/dram.h"
#include "firmware/board/hw/gb/backup_api.h"
#include "firmware/records/start_flags.h"
#include "firmware/runtime/resource/console_output.h"

#include <optional>

namespace tarvo {

shared<bool> batteries_enabled;
shared<u16> battery_count;
shared<u16> good_battery_count;
shared<bool> fbwcflsh_brnout_restore;
bool batteries_were_left_on;
u8 min_good_battery_count;
bool batt_bit_stuck;
bool batt_status_broke;

backup_api gb_api;
shared<bool> HAL_batt_status_broke;

namespace {

// Under the global lock.
constinit std::optional<backup_status> buffered_status;

void gb_stub_set_preservation(bool) {}

template <typename Result, typename... Arguments>
Result call_or(std::type_identity_t<Result> otherwise, Result (*operation)(Arguments...), Arguments... arguments)
{
    return operation ? operation(arguments...) : otherwise;
}

template <typename... Arguments>
void call(void (*operation)(Arguments...), std::type_identity_t<Arguments>... arguments)
{
    if (operation)
        operation(arguments...);
}

// The operations that only a microcontroller has.
const backup_api &pic_api()
{
    static constexpr backup_api none{};
    return gb_is_cache_pic() ? gb_api : none;
}

bool is_set(gb_flag flag)
{
    return call_or(false, gb_api.is_flag_set, flag);
}

}  // namespace

void init_vavav_eruzud_layer()
{
    gb_api = {.set_preservation = gb_stub_set_preservation};
    UART_Print(0, "initializing Vavav Eruzud layer...\n");
    sob_passfail(false, "Vavav Eruzud layer initialization\n");
}

u32 get_backup_ram_size()
{
    u8 count = 0;
    hal_memory_region region;
    for (u8 index = 1; HAL_API_RAM_GetMemInfo(index, &count, &region) == HAL_OK; index++) {
        if (const u64 bytes = u64{region.size_KiB} * KiB; region.kind & (HAL_MEMORY_BACKED | HAL_MEMORY_CACHE_MODULE))
            return static_cast<u32>((bytes - bytes % MODULE_MEMORY_UNIT_BYTES) / MiB);
    }
    return 0;
}

// ---- For the backends

bool module_can_be_backed_up(u32 *type, bool *left_on, u8 *minimum_good)
{
    constexpr u32 SMALLEST_MIB = 64, LARGEST_MIB = 4096;

    HAL_batt_status_broke = false;
    *minimum_good = 0;
    if (!board_supports_data_preservation()) {
        *type = BATTERY_TYPE_SUPERCAP;
        *left_on = false;
        return false;
    }

    const u32 size_MiB = dram_dimm_size_MiB();
    if (!std::has_single_bit(size_MiB) || size_MiB < SMALLEST_MIB || size_MiB > LARGEST_MIB) {
        UART_Print(0, "Unknown memory size.. cache_size_MiB=%u\n", size_MiB);
        return false;
    }
    *minimum_good = 1;
    return true;
}

bool backup_status_can_be_asked(const char *caller)
{
    if (!(sw_raid_feature_flags & FEATURE_ASKED_BY_OPTION_ROM))
        return false;
    if (sw_raid_feature_flags & FEATURE_CACHE_MODULE_UP)
        return true;
    UART_Print(0, "Exiting %s because cache module not up yet\n", caller);
    return false;
}

void buffer_backup_status(const backup_status &status)
{
    interrupts_off lock;
    buffered_status = status;
}

hal_status get_buffered_backup_status(backup_status *status)
{
    interrupts_off lock;
    if (!buffered_status) {
        UART_Print(0, "BUG! No batt status available yet!\n");
        DBGBREAKPOINT();
        return HAL_FAILED;
    }
    *status = *buffered_status;
    return HAL_OK;
}

// ---- The calls

hal_status gb_init(u32 *type, bool *left_on, u8 *minimum_good)
{
    return call_or(HAL_FAILED, gb_api.init, type, left_on, minimum_good);
}

hal_status gb_get_status(u32 type, backup_status *status)
{
    return call_or(HAL_FAILED, gb_api.get_status, type, status);
}

hal_status gb_clear_pic_reg_bit(u8 which, u8 mask)
{
    return call_or(HAL_UNAVAILABLE, pic_api().clear_register_bit, which, mask);
}

// clang-format off
u32 get_battery_type() { return BATTERY_TYPE_SUPERCAP; }
bool gb_is_embedded() { return gb_api.kind == backup_kind::embedded; }
bool gb_is_cache_pic() { return gb_api.kind == backup_kind::cache_pic; }

void gb_set_preservation(bool on) { call(gb_api.set_preservation, on); }
hal_status gb_start_cleanup() { return call_or(HAL_OK, gb_api.start_cleanup); }
u8 gb_get_major_fw_revision() { return call_or(0, gb_api.major_fw_revision); }
u8 gb_get_minor_fw_revision() { return call_or(0, gb_api.minor_fw_revision); }
bool gb_backup_power_source_present() { return call_or(false, gb_api.source_present); }
bool gb_backup_power_source_charged() { return call_or(false, gb_api.source_charged); }
u32 gb_get_bkps_state() { return call_or(0, gb_api.backup_state); }
hal_status gb_get_flash_status(fbwc_flash_status *status) { return call_or(HAL_FAILED, gb_api.flash_status, status); }
hal_status gb_start_flash_erase() { return call_or(HAL_FAILED, gb_api.start_flash_erase); }

bool gb_validate_pic_flash_fw(bool force) { return call_or(true, pic_api().validate_firmware, force); }
hal_status gb_program_pic(bool force) { return call_or(HAL_FAILED, pic_api().program_firmware, force); }
bool gb_clear_pic_preserve_bits() { return call_or(true, pic_api().clear_preserve_bits); }
void gb_erase_flash_and_enable_preservation() { call(pic_api().erase_and_enable_preservation); }
bool gb_verify_pic_loaded_image() { return call_or(true, pic_api().verify_loaded_image); }
void gb_set_pic_brn_bit() { call(pic_api().set_brownout_bit); }
bool gb_clear_error_flash_mem_present() { return call_or(false, pic_api().clear_flash_missing_error); }
bool gb_restore_performed_without_ps_present() { return call_or(false, pic_api().restored_without_source); }
const char *gb_decode_backup_status(u8 code) { return call_or("decoding is disabled", pic_api().decode_backup_status, code); }
void gb_set_restore_energy_source_present(bool present) { call(pic_api().set_restore_source_present, present); }
hal_status gb_format_flash() { return call_or(HAL_FAILED, pic_api().format_flash); }
bool gb_read_pic_register(u8 which, u8 *value) { return call_or(false, pic_api().read_register, which, value); }
void gb_recheck_hardware() { call(pic_api().recheck_hardware); }
void gb_loss_has_been_reported() { call(pic_api().loss_reported); }
void gb_forget_failed_backup() { call(pic_api().forget_failed_backup); }

bool gb_hw_error() { return is_set(GB_FLAG_HW_ERROR); }
bool gb_backup_error() { return is_set(GB_FLAG_BACKUP_ERROR); }
bool gb_restore_error() { return is_set(GB_FLAG_RESTORE_ERROR); }
bool gb_previous_backup_error() { return is_set(GB_FLAG_PREVIOUS_BACKUP_ERROR); }
bool gb_previous_restore_error() { return is_set(GB_FLAG_PREVIOUS_RESTORE_ERROR); }
bool gb_charge_error() { return is_set(GB_FLAG_CHARGE_ERROR); }
bool gb_brownout_event_detected() { return is_set(GB_FLAG_BROWNOUT_EVENT); }
bool gb_restore_event_detected() { return is_set(GB_FLAG_RESTORE_EVENT); }
bool gb_erase_needed() { return is_set(GB_FLAG_ERASE_NEEDED); }
bool gb_erase_started() { return is_set(GB_FLAG_ERASE_STARTED); }
bool gb_pic_in_bootloader() { return is_set(GB_FLAG_IN_BOOTLOADER); }
bool gb_pic_not_responding() { return is_set(GB_FLAG_NOT_RESPONDING); }
bool gb_pic_interrupts_supported() { return is_set(GB_FLAG_INTERRUPTS_SUPPORTED); }
bool gb_pic_interrupt_asserted() { return is_set(GB_FLAG_INTERRUPT_ASSERTED); }
bool gb_transportable_nand_supported() { return is_set(GB_FLAG_TRANSPORTABLE_NAND); }

bool gb_get_disabled_flag() { return call_or(0, gb_api.get_flag, GB_FLAG_DISABLED) != 0; }
bool gb_data_preservation_event_detected() { return call_or(0, gb_api.get_flag, GB_FLAG_PRESERVATION_EVENT) != 0; }
u32 gb_get_erase_status() { return call_or(0, pic_api().get_flag, GB_FLAG_ERASE_NEEDED); }
u8 gb_get_fbwc_status() { return call_or(0, pic_api().get_flag, GB_FLAG_FBWC_STATUS); }

void gb_set_hw_error_flag() { call(gb_api.set_flag, GB_FLAG_HW_ERROR, 1); }
void gb_set_backup_error_flag() { call(gb_api.set_flag, GB_FLAG_BACKUP_ERROR, 1); }
void gb_clear_backup_error_flag() { call(gb_api.set_flag, GB_FLAG_BACKUP_ERROR, 0); }
void gb_set_restore_error_flag() { call(gb_api.set_flag, GB_FLAG_RESTORE_ERROR, 1); }
void gb_set_previous_error_flag(u8 errors) { call(gb_api.set_flag, GB_FLAG_PREVIOUS_BACKUP_ERROR, errors); }
void gb_set_charge_error_flag(u8 error) { call(gb_api.set_flag, GB_FLAG_CHARGE_ERROR, error); }
void gb_clear_brnout_restore_flag() { call(gb_api.set_flag, GB_FLAG_PRESERVATION_EVENT, 0); }
// clang-format on

}  // namespace tarvo
