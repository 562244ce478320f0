// The hardware that the firmware runs on, as the host driver finds it.
#include "driver/raid_resources.h"

#include <cstring>
#include <initializer_list>

#include "driver/cache_function.h"
#include "driver/controller.h"
#include "driver/smbios.h"
#include "firmware/protocol/management_processor/window.h"
#include "platform/log.h"
#include "platform/memory.h"

namespace tarvo {

struct raid_resource_inf drvr_raid_resource_inf;

namespace {

using resources = struct raid_resource_inf;

constexpr u32 MIN_TRANSFER_BUFFER_BYTES = 64 * MiB;
constexpr reserved_range FIXED_TRANSFER_BUFFER = {1 * GiB, MIN_TRANSFER_BUFFER_BYTES};

constexpr u32 MAX_OBEL_WINDOW_BYTES = 32767;
constexpr u32 MIN_OCSD_BYTES = 160;
constexpr u32 MAX_OCSD_BYTES = 255;
constexpr u64 OPTION_ROM_ADDRESS_LIMIT = 4 * GiB;

constexpr u8 READ_CACHE_FILL = 0x41;

void describe_disk_adapter(resources &record)
{
    disk_adapter_resource &disk = record.disk_adapter;
    disk = {get_disk_vaddr(), get_disk_paddr(), get_disk_board_id()};
    tarvo_fill_out_pci_config_space(get_disk_h_ptr(), disk.pci_config);

    adapter_resource &primary = record.primary_adapter[0];
    primary.registers = primary.bar_virtual[0] = disk.registers;
    primary.bar_physical[0] = disk.phys;
    primary.bar_count = 1;
    primary.board_id = disk.board_id;
    memcpy(primary.pci_config, disk.pci_config, PCI_CONFIG_COPY_BYTES);
    record.primary_adapter_count = 1;
}

// False when there is nothing at that address.
bool add_segment(resources &record, reserved_range range, memory_segment_type type)
{
    void *mapping = ioremap_nocache(range.address, range.bytes);
    if (mapping)
        record.segments[record.segment_count++] = {mapping, range.bytes, range.address, type};
    return mapping != nullptr;
}

void add_transfer_buffer(resources &record)
{
    reserved_range range = tarvo_smbios_get_raid_resources("$XFB");
    if (range.address == 0)
        printk("xfer buffer is not available!!!\n");
    if (range.address == 0 || range.bytes < MIN_TRANSFER_BUFFER_BYTES)
        range = FIXED_TRANSFER_BUFFER;

    // The transfer buffer is segment 0 even without an address, so that no other segment is ever taken for it.
    if (!add_segment(record, range, SEGMENT_MEMORY)) {
        printk("%s: Invalid address for xfer buffer %lx\n", DRIVER_NAME, range.address);
        record.segments[record.segment_count++] = {.size = range.bytes};
    }
}

void add_cache_ram(resources &record)
{
    const reserved_range range = tarvo_smbios_get_raid_resources("$RAC");
    if (range.address == 0 || range.bytes == 0 || !add_segment(record, range, SEGMENT_MEMORY))
        record.flags |= RESOURCE_NO_CACHE_RAM;
}

void add_cache_module(resources &record)
{
    record.cache_adapter = describe_cache_function();
    if (record.cache_adapter.mem_size != 0)
        record.flags |= RESOURCE_WRITE_CACHE;
}

bool is_plausible(reserved_range window, u32 min_bytes, u32 max_bytes)
{
    return window.address != 0 && window.address < OPTION_ROM_ADDRESS_LIMIT && window.bytes >= min_bytes &&
           window.bytes <= max_bytes;
}

void add_option_rom_windows(resources &record)
{
    const auto *orom = static_cast<const orom_data *>(record.segments[0].virt);
    if (!orom || orom->signature != OROM_SIGNATURE)
        return;

    const reserved_range obel = {orom->obel_mem_phys, orom->obel_mem_size};
    if (is_plausible(obel, WINDOW_LEAST_BYTES, MAX_OBEL_WINDOW_BYTES))
        add_segment(record, obel, SEGMENT_OBEL_WINDOW);

    const reserved_range ocsd = {orom->ocsd.address, orom->ocsd.size};
    if (is_plausible(ocsd, MIN_OCSD_BYTES, MAX_OCSD_BYTES))
        add_segment(record, ocsd, SEGMENT_OCSD);
}

void initialize_storage_adapters()
{
    for (const registry_slot slot : {SLOT_AHCI_8_PORTS, SLOT_AHCI_6_PORTS, SLOT_AHCI_4_PORTS}) {
        if (tarvo_hba[slot])
            adapters.adapter[adapters.count++] = tarvo_hba[slot];
    }
}

void add_secondary_adapters(resources &record)
{
    initialize_storage_adapters();
    record.secondary_adapter_count = static_cast<u8>(get_num_secondary_adapters());
    for (u32 i = 0; i < record.secondary_adapter_count && i < MAX_RECORDED_SECONDARIES; i++) {
        record.secondary_ssid[i] = get_secondary_adapter_ssid(i);
        printk("%s: Adapter[%d]: SSID=0x%x.\n", DRIVER_NAME, i, record.secondary_ssid[i]);
    }
}

}  // namespace

void drvr_get_raid_resource_info(resources *record)
{
    resources &master = drvr_raid_resource_inf;
    if (master.primary_adapter_count != 0) {
        *record = master;
        return;
    }

    if (tarvo_get_iommu_enabled()) {
        printk("%s: Turning on delayed s/g mapping\n", __func__);
        master.flags |= RESOURCE_DELAYED_SG_MAPPING;
    }
    describe_disk_adapter(master);
    add_transfer_buffer(master);
    add_cache_ram(master);
    add_cache_module(master);
    add_option_rom_windows(master);
    add_secondary_adapters(master);

    *record = master;
    const u32 vectors = get_disk_num_msix_vectors();
    record->primary_adapter[0].msix_vectors = vectors >= 2 ? static_cast<u8>(vectors) : 0;
}

void *tarvo_map_read_cache(u64 physical, u32 bytes)
{
    const u32 count = bytes / PAGE_SIZE;
    auto *pages = static_cast<u64 *>(vmklnx_kzalloc(count * sizeof(u64)));
    if (!pages) {
        printk("%s: Could not get page memory\n", __func__);
        return nullptr;
    }
    for (u32 i = 0; i < count; i++)
        pages[i] = physical + u64{i} * PAGE_SIZE;
    void *view = vmap(pages, count);
    vmklnx_kfree(pages);

    if (!view) {
        printk("%s: vmap failed.\n", __func__);
        return nullptr;
    }
    return memset(view, READ_CACHE_FILL, count * PAGE_SIZE);
}

}  // namespace tarvo
