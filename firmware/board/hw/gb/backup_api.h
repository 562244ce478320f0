// What a backend of the backup power layer supplies. backup_power.h says what each operation must do.
#pragma once
#include "firmware/board/hw/gb/backup_power.h"

namespace tarvo {

enum class backup_kind : u32 { none, cache_pic, embedded };

// A backend says for each of its three operations which of these it knows.
enum gb_flag : u32 {
    GB_FLAG_HW_ERROR = 1,
    GB_FLAG_BACKUP_ERROR,
    GB_FLAG_RESTORE_ERROR,
    GB_FLAG_PREVIOUS_BACKUP_ERROR,
    GB_FLAG_PREVIOUS_RESTORE_ERROR,
    GB_FLAG_CHARGE_ERROR,
    GB_FLAG_BROWNOUT_EVENT,
    GB_FLAG_RESTORE_EVENT,
    GB_FLAG_DISABLED,
    GB_FLAG_ERASE_NEEDED,
    GB_FLAG_ERASE_STARTED,
    GB_FLAG_PRESERVATION_EVENT,
    GB_FLAG_IN_BOOTLOADER,
    GB_FLAG_NOT_RESPONDING,
    GB_FLAG_INTERRUPTS_SUPPORTED,
    GB_FLAG_INTERRUPT_ASSERTED,
    GB_FLAG_TRANSPORTABLE_NAND,
    GB_FLAG_FBWC_STATUS,
};

// Only `set_preservation` is never null.
struct backup_api {
    backup_kind kind;
    hal_status (*init)(u32 *type, bool *left_on, u8 *minimum_good);
    hal_status (*get_status)(u32 type, backup_status *status);
    void (*set_preservation)(bool on);
    hal_status (*start_cleanup)();
    u8 (*major_fw_revision)();
    u8 (*minor_fw_revision)();
    bool (*is_flag_set)(gb_flag flag);
    u8 (*get_flag)(gb_flag flag);
    void (*set_flag)(gb_flag flag, u8 value);
    bool (*source_present)();
    bool (*source_charged)();
    u32 (*backup_state)();
    hal_status (*flash_status)(fbwc_flash_status *status);
    hal_status (*start_flash_erase)();

    // These are called only for the kind `cache_pic`.
    bool (*validate_firmware)(bool force);
    hal_status (*program_firmware)(bool force);
    hal_status (*clear_register_bit)(u8 which, u8 mask);
    bool (*clear_preserve_bits)();
    void (*erase_and_enable_preservation)();
    bool (*verify_loaded_image)();
    void (*set_brownout_bit)();
    bool (*clear_flash_missing_error)();
    bool (*restored_without_source)();
    const char *(*decode_backup_status)(u8 code);
    void (*set_restore_source_present)(bool present);
    hal_status (*format_flash)();
    bool (*read_register)(u8 which, u8 *value);
    void (*recheck_hardware)();
    void (*loss_reported)();
    void (*forget_failed_backup)();
};

// Written only during the start.
extern backup_api gb_api;

// ---- What the backends have in common.

extern shared<bool> HAL_batt_status_broke;

// The start of `init`. Unless it gives true, `init` is over and returns HAL_batt_status_broke.
[[nodiscard]] bool module_can_be_backed_up(u32 *type, bool *left_on, u8 *minimum_good);

// The start of `get_status`, whose name is `caller`. False when there is nothing to ask yet.
[[nodiscard]] bool backup_status_can_be_asked(const char *caller);

// The last status, for callers that hold the global lock.
void buffer_backup_status(const backup_status &status);
hal_status get_buffered_backup_status(backup_status *status);

}  // namespace tarvo
