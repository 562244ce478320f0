// The hardware that the firmware runs on, as the host driver finds it: register windows, reserved memory, adapters.
#pragma once
#include "firmware/base/wire.h"

namespace tarvo {

constexpr unsigned PCI_CONFIG_COPY_BYTES = 256;
constexpr unsigned MAX_ADAPTER_WINDOWS = 6;
constexpr unsigned MAX_MEMORY_SEGMENTS = 4;
constexpr unsigned MAX_RECORDED_SECONDARIES = 2;

// A board id is the PCI subsystem device id above the subsystem vendor id.
constexpr u32 make_board_id(u16 subsystem_vendor, u16 subsystem_device)
{
    return u32{subsystem_device} << 16 | subsystem_vendor;
}

struct adapter_resource {
    void *registers;  // the mapped register window
    void *bar_virtual[MAX_ADAPTER_WINDOWS];
    u64 bar_physical[MAX_ADAPTER_WINDOWS];
    u32 bar_count;
    u32 board_id;
    u8 msix_vectors;  // 0 when fewer than 2 are enabled
    u8 pci_config[PCI_CONFIG_COPY_BYTES];
};

enum memory_segment_type : u32 { SEGMENT_MEMORY = 0, SEGMENT_OBEL_WINDOW = 2, SEGMENT_OCSD = 3 };

struct memory_segment {
    void *virt;  // null when it could not be mapped
    u32 size;    // in bytes
    u64 phys;
    u32 type;
    u32 region_word;
};

// The memory of a cache module. All zero without one.
struct cache_adapter_resource {
    u32 mem_size;
    void *virt;
    u64 phys;
    u32 metadata_size;
    u32 cache_word;
    u8 *registers;
};

struct disk_adapter_resource {
    void *registers;
    u64 phys;
    u32 board_id;
    u8 pci_config[PCI_CONFIG_COPY_BYTES];
};

enum raid_resource_flags : u32 {
    RESOURCE_WRITE_CACHE = 0x01,
    RESOURCE_NO_CACHE_RAM = 0x02,
    RESOURCE_HAL_DEVICE_OPTION = 0x04,
    RESOURCE_DELAYED_SG_MAPPING = 0x10,
};

// The HAL's copy is a global of the same name, so write `struct raid_resource_inf` where both are in sight.
struct raid_resource_inf {
    u8 primary_adapter_count;
    u8 segment_count;
    u8 host_sw_type;
    adapter_resource primary_adapter[1];

    // The transfer buffer first, then the cache RAM if there is any, then the windows that the option ROM names.
    memory_segment segments[MAX_MEMORY_SEGMENTS];

    cache_adapter_resource cache_adapter;
    u32 flags;
    disk_adapter_resource disk_adapter;
    u8 secondary_adapter_count;
    u32 secondary_ssid[MAX_RECORDED_SECONDARIES];
};

constexpr u32 OROM_SIGNATURE = 0xBAD1CAFE;
constexpr u8 OROM_FLAG_FEATURE = 1 << 2;

struct ocsd_control_info {
    le64 address;
    le32 size;
    le32 parameter;
};

// What the option ROM leaves at the start of the transfer buffer.
struct orom_data {
    le32 signature;
    u8 reserved_4[2];
    u8 flags;
    u8 reserved_7;
    u8 version[4];
    le32 version_word;
    u8 reserved_16[4];
    le32 cache_mem_size;
    u8 reserved_24[8];
    le64 obel_mem_phys;  // the management processor's window
    le32 obel_mem_size;
    le32 sampling_control;
    u8 reserved_48[16];
    ocsd_control_info ocsd;
    u8 reserved_80[944];
};
static_assert(offsetof(orom_data, cache_mem_size) == 20 && offsetof(orom_data, obel_mem_phys) == 32);
static_assert(offsetof(orom_data, ocsd) == 64 && sizeof(orom_data) == 1024);

// The master copy. The runtime translates addresses by its segments and unmaps them at unload.
extern struct raid_resource_inf drvr_raid_resource_inf;

// The first call finds and maps everything; later calls copy the master.
void drvr_get_raid_resource_info(struct raid_resource_inf *record);

// One view of the whole pages of the range, filled with a pattern, for vunmap to undo. Null after a message.
// Nothing calls it.
void *tarvo_map_read_cache(u64 physical, u32 bytes);

}  // namespace tarvo
