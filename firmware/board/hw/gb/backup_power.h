// The energy source that preserves the cache's memory when the power fails.
#pragma once
#include "firmware/base/shared.h"
#include "firmware/board/halapi/hal_status.h"

namespace tarvo {

constexpr u32 BATTERY_TYPE_SUPERCAP = 1;

struct backup_status {
    u32 source_present;
    u32 charged;
    u8 registers[3];
    u8 reserved[13];
};

extern shared<bool> batteries_enabled;
extern shared<u16> battery_count;
extern bool batteries_were_left_on;
extern u8 min_good_battery_count;
extern bool batt_bit_stuck;
extern bool batt_status_broke;

void init_vavav_eruzud_layer();

// These return HAL_FAILED without a backend, and then leave their outputs alone.
hal_status gb_init(u32 *type, u32 *left_on, u8 *minimum_good);
hal_status gb_get_status(u32 type, backup_status *status);

u32 get_battery_type();
bool gb_is_embedded();
bool gb_is_cache_pic();
u8 gb_get_major_fw_revision();
bool gb_pic_interrupts_supported();
bool gb_pic_interrupt_asserted();
hal_status gb_set_pic_brn_bit();

bool gb_backup_error();
bool gb_restore_error();
void gb_set_backup_error_flag();
void gb_set_restore_error_flag();
bool gb_brownout_event_detected();
bool gb_restore_event_detected();

bool gb_erase_needed();
bool gb_erase_started();
u32 gb_get_erase_status();

void check_batteries();
void turn_batteries_off_if_cache_empty();

}  // namespace tarvo
