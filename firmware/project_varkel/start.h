// The firmware's start, in two halves, and its stop.
#pragma once
#include "firmware/base/shared.h"

namespace tarvo {

struct orom_data;

// Bits of sw_raid_feature_flags.
constexpr u16 FEATURE_SOFTWARE_RAID = 0x0008;
constexpr u16 FEATURE_ASKED_BY_OPTION_ROM = 0x0010;
constexpr u16 FEATURE_I2C_WORKING = 0x0040;
constexpr u16 FEATURE_WRITE_CACHE_SUPPORTED = 0x0200;
constexpr u16 FEATURE_CACHE_MODULE_MEMORY = 0x0400;

extern shared<u16> sw_raid_feature_flags;
extern shared<u8> startup_complete;           // Init_Task is done
extern shared<u8> parse_ready_to_accept_cmd;  // so are discovery and the loading of the configuration
extern orom_data *optrom_passed_info;         // all zero when the option ROM has left none

// On the host's probing thread. Ends by creating the tasks.
void raid_application_define();

// The Parse task's first act: what needs a task's context.
void Init_Task();

// Reads the local NVRAM.
void I2C_Init_Varkel();

// Asks the host driver again where the management processor's windows are.
void update_obel_data();

// Host thread. They wait up to a minute: for startup_complete, and for parse_ready_to_accept_cmd.
void wait_for_vx_init();
void wait_for_vx_start();

// Host thread or Parse task. Flushes the cache, pauses the background task and disables the adapter.
void stop_background_ios();

// What the host's flush command asks for beyond the flush. Unknown actions do nothing.
// True when the action has disabled the adapter, so that no drive answers any more.
[[nodiscard]] bool perform_power_action(u8 action);

const char *get_operating_system();
u8 cpld_revision();

}  // namespace tarvo
