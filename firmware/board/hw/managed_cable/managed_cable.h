// External cables that describe themselves over I2C. A cable is known by its `index`, the signal group of its
// connector. Whatever reaches a cable sleeps, and is for tasks without the global lock.
#pragma once
#include "firmware/base/shared.h"
#include "firmware/board/halapi/hal_status.h"
#include "firmware/board/halapi/nv_device.h"
#include "firmware/board/hooks.h"
#include "firmware/protocol/devices/cable.h"

namespace tarvo {

constexpr unsigned MANCAB_MAX_EXT_PORTS = 4;

enum cable_type : u8 { CABLE_UNDECIDED, CABLE_PASSIVE_COPPER, CABLE_ACTIVE_COPPER, CABLE_OPTICAL, CABLE_NONE };

// `type`, `state` and `eeprom` are under the global lock. The rest is set once, by managed_cable_init.
struct cable_record {
    u8 connector_index;
    u8 connector_number;  // its place among the external connectors
    cable_type type;
    char connector_name[8];
    cable_state state;
    cable_eeprom eeprom;
    const nv_device *device;
};

// By index.
extern const nv_device managed_cable_devices[MANCAB_MAX_EXT_PORTS];

// A bit for each index: the cables that have been discovered, and the connectors that the console has disabled.
extern shared<u8> cable_install_map;
extern shared<u8> cable_dbg_install_mask;

// For the start of a board that manages its cables. That board also has a task wait for EVENT_MANAGED_CABLE, and call
// the handler, which takes note of every cable that has come or gone.
void managed_cable_init();               // nothing calls it
void managed_cable_interrupt_handler();  // nothing calls it
void managed_cable_isr_handler();

// HAL_OK once the cable has been read, even if it then proves unusable.
hal_status discover_managed_cable(u32 index);  // nothing that runs calls it

// Reads the EEPROM of a cable that is present into its record. A failure fails the cable.
hal_status get_managed_cable_data(u32 index);

// ---- Any context, any index.

bool check_valid_cable_index(u32 index);
cable_record *cable_info_for_connector(u32 index);  // null when there is none

// The phys and the host know a connector by its number among the external ones instead. The second leaves `out` alone
// unless the board manages a cable there.
cable_type managed_cable_type(u32 connector_number);
void fill_bmic_sense_subsystem_info_cable_data(u32 connector_number, host_cable_record *out);

void display_managed_cable_info();

}  // namespace tarvo
