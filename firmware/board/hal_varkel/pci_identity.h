// Who the controller is on the PCI bus, read from the copy of its configuration space.
#pragma once
#include "firmware/board/halapi/hal_status.h"
#include "platform/types.h"

namespace tarvo {

// The registers of a PCI Express capability.
struct pcie_registers {
    u32 device_capabilities;
    u16 device_control;
    u16 device_status;
    u32 link_capabilities;
    u16 link_control;
    u16 link_status;

    u8 link_speed() const { return link_status & 0x0F; }  // the generation
    u8 link_width() const { return link_status >> 4 & 0x3F; }
};

// What a capability would fill stays 0 when the function doesn't have it.
struct bridge_info {
    u16 vendor_id;
    u16 device_id;
    u16 command;
    u16 status;
    u8 revision_id;
    u8 programming_interface;
    u8 subclass;
    u8 class_code;
    u16 subsystem_vendor_id;
    u16 subsystem_id;
    u8 pm_capability_id;
    u16 pm_capabilities;
    u16 pm_control_status;
    u8 pm_data;
    u8 pcie_capability_id;
    u16 pcie_capabilities;
    pcie_registers pcie;
    pcie_registers upstream;
};
static_assert(sizeof(bridge_info) == 60);

void HAL_API_Bridge_GetInfo(bridge_info *bridge);

// Subsystem device id << 16 | subsystem vendor id: the board id.
u32 GetPCISubsystemID();

// Device id << 16 | vendor id.
u32 GetPCIDeviceID();

void reset_cached_board_ids();  // nothing calls it

// Where a capability lies in a copy of 256 bytes of configuration space, or 0.
u32 pci_get_capability_offset(const u8 *config, u8 id);

void SetInitPCIParams(u32 speed, u32 de_emphasis);

// -1 when no speed has been set.
hal_status GetInitPCIParams(u32 *speed, u32 *de_emphasis);  // nothing calls it

}  // namespace tarvo
