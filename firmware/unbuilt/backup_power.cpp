// Stand-in for backup power: there is no energy source and no backend.
#include "firmware/board/hw/gb/backup_power.h"

namespace tarvo {

// No function here changes these, so they keep the values they start with unless a user of the
// header sets them.
shared<bool> batteries_enabled;
shared<u16> battery_count;
bool batteries_were_left_on;
u8 min_good_battery_count;
bool batt_bit_stuck;
bool batt_status_broke;

void init_vavav_eruzud_layer() {}

hal_status gb_init(u32 *, u32 *, u8 *)
{
    // The three outputs are left unwritten, so a caller must look at the status before it reads
    // them.
    return HAL_FAILED;
}

hal_status gb_get_status(u32, backup_status *)
{
    // As in gb_init, the status record is not filled in.
    return HAL_FAILED;
}

u32 get_battery_type()
{
    return BATTERY_TYPE_SUPERCAP;
}

bool gb_is_embedded()
{
    return false;
}

bool gb_is_cache_pic()
{
    return false;
}

u8 gb_get_major_fw_revision()
{
    return 0;
}

bool gb_pic_interrupts_supported()
{
    return false;
}

bool gb_pic_interrupt_asserted()
{
    return false;
}

hal_status gb_set_pic_brn_bit()
{
    return HAL_FAILED;
}

bool gb_backup_error()
{
    // Stays false even after gb_set_backup_error_flag, which records nothing; gb_restore_error and
    // its setter behave alike.
    return false;
}

bool gb_restore_error()
{
    return false;
}

void gb_set_backup_error_flag() {}

void gb_set_restore_error_flag() {}

bool gb_brownout_event_detected()
{
    return false;
}

bool gb_restore_event_detected()
{
    return false;
}

bool gb_erase_needed()
{
    return false;
}

bool gb_erase_started()
{
    return false;
}

u32 gb_get_erase_status()
{
    return 0;
}

void check_batteries() {}

void turn_batteries_off_if_cache_empty() {}

}  // namespace tarvo
