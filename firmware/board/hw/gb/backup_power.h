// The energy source that preserves the cache's memory when the power fails, whichever backend looks after it.
// Without a backend, or without its operation, each call gives a fixed answer and leaves its outputs alone.
#pragma once
#include "firmware/base/shared.h"
#include "firmware/board/hal_varkel/backed_memory.h"

namespace tarvo {

constexpr u32 BATTERY_TYPE_SUPERCAP = 1;

struct backup_status {
    u32 source_present;
    u32 charged;
    u8 registers[3];  // from PIC_STATUS_1 on
    u8 reserved[13];
};
static_assert(sizeof(backup_status) == 24);

// The counts and the switch change under the global lock. Management replies read them without it.
extern shared<bool> batteries_enabled;  // the memory may hold data that must be preserved
extern shared<u16> battery_count;
extern shared<u16> good_battery_count;

// The data in the cache has come back from the module's flash, which keeps it until it is on the drives.
extern shared<bool> fbwcflsh_brnout_restore;

// Found at the start.
extern bool batteries_were_left_on;
extern u8 min_good_battery_count;
extern bool batt_bit_stuck;
extern bool batt_status_broke;

// Installs the backend that does nothing.
void init_vavav_eruzud_layer();

u32 get_battery_type();
u32 get_backup_ram_size();  // in MiB
bool gb_is_embedded();
bool gb_is_cache_pic();

// ---- These talk to the hardware: task context, without the global lock.

hal_status gb_init(u32 *type, bool *left_on, u8 *minimum_good);

// Zero the record first. With the global lock held it gives what the last call without the lock has found.
hal_status gb_get_status(u32 type, backup_status *status);

hal_status gb_start_cleanup();
hal_status gb_get_flash_status(fbwc_flash_status *status);
hal_status gb_start_flash_erase();
hal_status gb_format_flash();  // nothing calls it

// The erase has ended when a later gb_get_status clears gb_erase_started. A failure is a hardware error.
void gb_erase_flash_and_enable_preservation();

// Tells the microcontroller that the data it has restored is no longer needed. False when it didn't go idle.
[[nodiscard]] bool gb_clear_pic_preserve_bits();
void gb_set_pic_brn_bit();
hal_status gb_clear_pic_reg_bit(u8 which, u8 mask);            // nothing calls it
[[nodiscard]] bool gb_read_pic_register(u8 which, u8 *value);  // nothing calls it

// Withdraws the hardware error if the microcontroller answers and is idle now, and looks for its source again.
void gb_recheck_hardware();

// The host has been told of a failed backup or restore. After the next start it counts as a previous error.
void gb_loss_has_been_reported();

// The host has accepted what a failed backup or restore has cost.
void gb_forget_failed_backup();

// New firmware, from RLOT_ADDR_FLASH_PIC_FW, which at least 64 bytes of 0xFF must follow. The caller turns write-back
// off and drains the cache between the last two. Unless `force` is set, only a newer version is written.
[[nodiscard]] bool gb_verify_pic_loaded_image();  // false while the bootloader runs
[[nodiscard]] bool gb_validate_pic_flash_fw(bool force);
hal_status gb_program_pic(bool force);

// ---- Any context.

// Arms the backup, or disarms it.
void gb_set_preservation(bool on);

u8 gb_get_major_fw_revision();
u8 gb_get_minor_fw_revision();                            // nothing calls it
u32 gb_get_bkps_state();                                  // nothing calls it
bool gb_backup_power_source_present();                    // nothing calls it
bool gb_backup_power_source_charged();                    // nothing calls it
bool gb_restore_performed_without_ps_present();           // nothing calls it
void gb_set_restore_energy_source_present(bool present);  // nothing calls it
const char *gb_decode_backup_status(u8 code);             // nothing calls it

// A backup failed for want of the removable flash part, which is there now.
bool gb_clear_error_flash_mem_present();

bool gb_hw_error();
bool gb_backup_error();
bool gb_restore_error();
bool gb_previous_backup_error();  // the error is one of an earlier start
bool gb_previous_restore_error();
bool gb_charge_error();
void gb_set_hw_error_flag();
void gb_set_backup_error_flag();
void gb_clear_backup_error_flag();  // nothing that runs calls it
void gb_set_restore_error_flag();

constexpr u8 GB_PREVIOUS_BACKUP_ERROR = 0x02;
constexpr u8 GB_PREVIOUS_RESTORE_ERROR = 0x04;
void gb_set_previous_error_flag(u8 errors);  // nothing calls it

constexpr u8 GB_CHARGE_ERROR = 1;
constexpr u8 GB_CHARGER_FAILURE = 2;
void gb_set_charge_error_flag(u8 error);

// The memory has come through a reset, or through a loss of power. The third is either.
bool gb_brownout_event_detected();
bool gb_restore_event_detected();
bool gb_data_preservation_event_detected();
void gb_clear_brnout_restore_flag();

bool gb_erase_needed();
bool gb_erase_started();
u32 gb_get_erase_status();
u8 gb_get_fbwc_status();
bool gb_get_disabled_flag();
bool gb_pic_in_bootloader();
bool gb_pic_not_responding();
bool gb_pic_interrupts_supported();
bool gb_pic_interrupt_asserted();
bool gb_transportable_nand_supported();  // nothing calls it

}  // namespace tarvo
