// Reading the copies of the controller's PCI configuration space.
#include "firmware/board/hal_varkel/pci_identity.h"

#include "firmware/base/shared.h"
#include "firmware/board/hal_varkel/hal_resources.h"
#include "firmware/runtime/rtos_lin/rtos.h"
#include "platform/pci.h"

namespace tarvo {
namespace {

// Decodes stored copies of PCI configuration space and derives the packed board and device ids
// from them. HAL_API_Bridge_GetInfo overlays the fixed header on the primary adapter's copy, then
// walks the capability list for the power management and PCI Express blocks; the upstream
// registers come from the disk adapter's copy. The id getters run that whole read on first use and
// then answer from a cached value until reset_cached_board_ids. The speed and de-emphasis settings
// are separate state, merely stored here and handed back.
constexpr u8 PCI_CAP_ID_POWER_MANAGEMENT = 0x01;

// Laid over the raw bytes, so order and sizes must match the bus layout. `other` fills 0x0C to
// 0x2B, which puts the subsystem ids at 0x2C.
struct config_header {
    le16 vendor_id;
    le16 device_id;
    le16 command;
    le16 status;
    u8 revision_id;
    u8 programming_interface;
    u8 subclass;
    u8 class_code;
    u8 other[32];
    le16 subsystem_vendor_id;
    le16 subsystem_id;
};
static_assert(offsetof(config_header, subsystem_vendor_id) == PCI_SUBSYSTEM_VENDOR_ID);

struct capability_header {
    u8 id;
    u8 next;
};

struct power_capability {
    capability_header header;
    le16 capabilities;
    le16 control_status;
    u8 bridge_extensions;
    u8 data;
};

struct express_capability {
    capability_header header;
    le16 capabilities;
    le32 device_capabilities;
    le16 device_control;
    le16 device_status;
    le32 link_capabilities;
    le16 link_control;
    le16 link_status;
};

// Can't clash with a real id: the low half holds the vendor id, and PCI gives 0xFFFF to no vendor.
constexpr u32 ID_NOT_READ = 0xFFFF;
constinit shared<u32> cached_device_id = ID_NOT_READ;
constinit shared<u32> cached_subsys_id = ID_NOT_READ;

// Speed 0 means that nothing has been set yet.
shared<u32> pci_speed;
shared<u32> pci_de_emphasis;

// Null when the function doesn't have it, or when it would run past the copy.
template <typename Capability>
const Capability *find_capability(const u8 *config, u8 id)
{
    const u32 offset = pci_get_capability_offset(config, id);
    // The whole structure has to fit. The 20 bytes of an express_capability are accepted at 0xEC,
    // which ends exactly at 256, and refused at 0xF0.
    if (offset == 0 || offset + sizeof(Capability) > PCI_CONFIG_COPY_BYTES)
        return nullptr;
    return reinterpret_cast<const Capability *>(config + offset);
}

// The initializers are positional and must stay in the order of the fields of pcie_registers.
pcie_registers registers_of(const express_capability *express)
{
    return {express->device_capabilities, express->device_control, express->device_status,
            express->link_capabilities,   express->link_control,   express->link_status};
}

bridge_info read_bridge()
{
    bridge_info bridge;
    HAL_API_Bridge_GetInfo(&bridge);
    return bridge;
}

}  // namespace

u32 pci_get_capability_offset(const u8 *config, u8 id)
{
    // The low two bits of a capability pointer are reserved. With them cleared an offset is at
    // most 0xFC, so the two header bytes read in the loop stay inside the copy.
    constexpr u8 ALIGNMENT_MASK = 0xFC;
    // Without the status bit the list pointer has no meaning and must not be followed.
    if (id == 0 || !(load_le16(config + PCI_STATUS) & PCI_STATUS_CAP_LIST))
        return 0;

    // A list that leads back into itself ends after as many entries as there is room for.
    u8 offset = config[PCI_CAPABILITY_LIST] & ALIGNMENT_MASK;
    for (unsigned entries = 0; offset != 0 && entries < PCI_CONFIG_COPY_BYTES / sizeof(u32); entries++) {
        const auto *capability = reinterpret_cast<const capability_header *>(config + offset);
        if (capability->id == id)
            return offset;
        offset = capability->next & ALIGNMENT_MASK;
    }
    return 0;
}

// The assignment from the header also zeroes the fields it doesn't name, so a caller may pass an
// uninitialized structure and capabilities that aren't found read as 0.
void HAL_API_Bridge_GetInfo(bridge_info *bridge)
{
    const u8 *config = raid_resource_inf.primary_adapter[0].pci_config;
    const auto *header = reinterpret_cast<const config_header *>(config);
    *bridge = {header->vendor_id,   header->device_id,   header->command,
               header->status,      header->revision_id, header->programming_interface,
               header->subclass,    header->class_code,  header->subsystem_vendor_id,
               header->subsystem_id};

    if (const auto *power = find_capability<power_capability>(config, PCI_CAP_ID_POWER_MANAGEMENT)) {
        bridge->pm_capability_id = power->header.id;
        bridge->pm_capabilities = power->capabilities;
        bridge->pm_control_status = power->control_status;
        bridge->pm_data = power->data;
    }
    if (const auto *express = find_capability<express_capability>(config, PCI_CAP_ID_EXP)) {
        bridge->pcie_capability_id = express->header.id;
        bridge->pcie_capabilities = express->capabilities;
        bridge->pcie = registers_of(express);
    }
    if (const auto *express =
            find_capability<express_capability>(raid_resource_inf.disk_adapter.pci_config, PCI_CAP_ID_EXP))
        bridge->upstream = registers_of(express);
}

u32 GetPCISubsystemID()
{
    if (cached_subsys_id == ID_NOT_READ) {
        const bridge_info bridge = read_bridge();
        cached_subsys_id = make_board_id(bridge.subsystem_vendor_id, bridge.subsystem_id);
        DEBUG_ASSERT(cached_subsys_id == raid_resource_inf.primary_adapter[0].board_id);
    }
    return cached_subsys_id;
}

u32 GetPCIDeviceID()
{
    if (cached_device_id == ID_NOT_READ) {
        const bridge_info bridge = read_bridge();
        // Widened before the shift, since a u16 would be promoted to a signed int. Device 0x1234
        // of vendor 0xABCD gives 0x1234ABCD.
        cached_device_id = u32{bridge.device_id} << 16 | bridge.vendor_id;
    }
    return cached_device_id;
}

void reset_cached_board_ids()
{
    cached_device_id = ID_NOT_READ;
    cached_subsys_id = ID_NOT_READ;
}

void SetInitPCIParams(u32 speed, u32 de_emphasis)
{
    pci_speed = speed;
    pci_de_emphasis = de_emphasis;
}

// On HAL_UNAVAILABLE neither output is written.
hal_status GetInitPCIParams(u32 *speed, u32 *de_emphasis)
{
    if (pci_speed == 0)
        return HAL_UNAVAILABLE;
    *speed = pci_speed;
    *de_emphasis = pci_de_emphasis;
    return HAL_OK;
}

}  // namespace tarvo
