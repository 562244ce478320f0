// The CPLD of a board with managed cables: sixteen one-bit registers behind a few general-purpose pins.
// On a board without it every register reads as 0.
#pragma once
#include "platform/types.h"

namespace tarvo {

// The first register of each kind. There is one for each of the four signal groups; power has one for each of the four
// external connectors.
enum cpld_register : u32 { CPLD_EXTERNAL = 0, CPLD_PRESENT = 4, CPLD_INTERRUPT = 8, CPLD_POWER = 12 };
constexpr u32 CPLD_REGISTERS = 16;

// ---- Any context. An address out of range is refused with a message, and reads as 0.

// The strobe flips a power register and acknowledges an interrupt.
void managed_cable_qv_cpld_toggle_register(u32 address);
bool managed_cable_qv_cpld_read_register(u32 address, bool strobe_after);

// Four registers, the first in bit 0. The power registers can't be read this way.
u8 managed_cable_qv_cpld_read_register_map(u32 first);

// ---- The operations for the descriptor of such a board. The last two are for tasks.

u32 managed_cable_qv_cpld_get_ext_cable_interrupt_map();        // nothing calls it
u32 managed_cable_qv_cpld_get_bp_presence_map();                // nothing calls it
u32 managed_cable_qv_cpld_get_cable_presence_map();             // nothing calls it
bool managed_cable_qv_cpld_is_sig_group_internal(u32 group);    // nothing calls it
void managed_cable_qv_cpld_enable_power_for_cable(u32 index);   // nothing calls it
void managed_cable_qv_cpld_disable_power_for_cable(u32 index);  // nothing calls it

}  // namespace tarvo
