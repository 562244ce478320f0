// The host driver's side of the virtual PAL: it offers the AHCI functions to the firmware.
#include "driver/vpal_glue.h"

#include <cerrno>

#include "driver/entry_points.h"
#include "firmware/entry_points.h"
#include "firmware/protocol/sg_element.h"
#include "platform/log.h"
#include "platform/pci.h"

namespace tarvo {

driver_callbacks g_DrvrCallbackInterface;

namespace {

void pal_init(pal_root *vm_root)
{
    for (ctlr_info *adapter : adapters.adapter) {
        pal_root *child = adapter ? VmDriver_AddDevice(vm_root) : nullptr;
        if (child) {
            set_virtual_pal_root(adapter, child);
            VmDriver_InitDevice(child, adapter, get_controller_board_id(adapter));
        }
    }
}

void pal_get_raid_resource_info()
{
    printk("<4>%s called\n", __func__);
}

void pal_get_cache_info()
{
    printk("<4>%s called\n", __func__);
}

bool needs_mapping(const sg_element *list, u32 count)
{
    const memory_segment &shared_ram = drvr_raid_resource_inf.segments[0];
    return count != 0 && list[0].address - shared_ram.phys >= shared_ram.size;
}

dma_data_direction direction_of(bool to_device)
{
    return to_device ? DMA_TO_DEVICE : DMA_FROM_DEVICE;
}

}  // namespace

void initialize_pal()
{
    g_DrvrCallbackInterface = {pal_init, pal_get_raid_resource_info, pal_get_cache_info};
}

int tarvo_map_sg_list(ctlr_info *h, sg_element *list, u32 count, bool to_device)
{
    if (!needs_mapping(list, count))
        return 0;

    for (u32 i = 0; i < count; i++) {
        const dma_addr_t mapped = dma_map_single(get_controller_pcidev(h), bytes_at(list[i].address), list[i].length,
                                                 direction_of(to_device));
        if (dma_mapping_error(mapped)) {
            tarvo_unmap_sg_list(h, list, i, to_device);
            return -ENOMEM;
        }
        list[i].address = mapped;
    }
    return 0;
}

void tarvo_unmap_sg_list(ctlr_info *h, const sg_element *list, u32 count, bool to_device)
{
    if (!needs_mapping(list, count))
        return;
    for (const sg_element *element = list; element != list + count; element++)
        dma_unmap_single(get_controller_pcidev(h), element->address, element->length, direction_of(to_device));
}

}  // namespace tarvo
