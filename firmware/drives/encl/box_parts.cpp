/*
 * Claims and releases the I/O modules of a box record and the memory that hangs from it. Releasing
 * follows one pattern: under the lock the pointer is taken out of the record and an empty value
 * put in, and only then is the memory freed. Nobody can therefore find a pointer to freed memory
 * in a record, even if the lock is given up in between. Allocation is the reverse: the memory is
 * ready before the record points at it.
 */
#include "firmware/drives/encl/box_parts.h"

#include <algorithm>
#include <utility>

#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/memory.h"

namespace tarvo {
namespace {

// Puts `replacement` into a record, and returns what the caller now owns alone.
template <typename T>
T swap_under_lock(T &field, const T &replacement = {})
{
    interrupts_off lock;
    const T old = field;
    field = replacement;
    return old;
}

}  // namespace

u32 get_io_module(u32 index, u32 wanted)
{
    assert_interrupts_off();
    box_record &box = sas_enclosure[index];
    // Without a valid wish, the state of module 0 serves as the index: 0 while it is free, 1 once
    // it is taken. If 1 is taken as well, the test below refuses.
    const u32 module = wanted < MAX_IO_MODULES ? wanted : u32{box.has_io_module(0)};
    if (box.has_io_module(module)) {
        UART_Print(0, "get_io_module: Failed. Box %u, io_module_present_map 0x%X, module_index %u\n", index,
                   box.io_module_present_map.get(), wanted);
        return NO_IO_MODULE;
    }
    box.io_module_present_map |= static_cast<u8>(1 << module);
    box.num_io_module++;
    return module;
}

void set_active_sep(u32 index, u32 module)
{
    assert_interrupts_off();
    box_record &box = sas_enclosure[index];
    if (!box.has_io_module(module))
        return;
    box.active_io_module = static_cast<u8>(module);
    // The box's drive has to follow the active module, since other code reaches the enclosure
    // processor through it.
    box.drive = box.io_module[module].sep_index.get();
}

void free_io_module(u32 index, u32 module)
{
    interrupts_off lock;
    box_record &box = sas_enclosure[index];
    if (!box.has_io_module(module)) {
        UART_Print(0, "free_io_module: Invalid box %u, module %u\n", index, module);
        return;
    }

    box.num_io_module--;
    box.io_module_present_map &= ~(1u << module);
    box.io_module_err_map &= ~(1u << module);
    std::ranges::fill(box.io_module[module].exp_err_info, expander_err_info{});
    // The flag speaks for the whole box. With an error map of 0b11, freeing module 1 leaves 0b01
    // and the flag stays.
    if (box.io_module_err_map == 0)
        box.flags &= ~BOX_IO_MODULE_ERRORS;
    if (box.active_io_module == module)
        box.active_io_module = NO_IO_MODULE;
    // Left to the end because it may give up the lock; by now the maps no longer show the module.
    free_ses_config_pages(box.io_module[module].ses_pages);
}

void free_ses_config_pages(ses_config_pages &pages)
{
    const ses_config_pages gone = swap_under_lock(pages);
    for (const ses_page &page :
         {gone.ses_config_page, gone.ses_status_page, gone.ses_add_status_page, gone.ses_control_page})
        __mem_free(MEM_LPRAM, page.bytes);
}

void free_backplane_inventory(box_record &box)
{
    // `std::exchange` moves on to the next entry before the current one is freed, so no link is
    // read from freed memory.
    for (backplane_inventory *entry = swap_under_lock(box.quorin_bp_inventory_head); entry;)
        __mem_free(MEM_LPRAM, std::exchange(entry, entry->next));
}

void alloc_bay_hotplug_count(box_record &box, unsigned bays)
{
    // The allocation may wait, so it is finished before the lock is taken for the swap.
    __mem_free(MEM_LPRAM, swap_under_lock(box.bay_hotplug_cnt, mem_alloc_zeroed<u16>(MEM_LPRAM, MEM_WAIT, bays)));
}

void alloc_local_alarm_data(box_record &box)
{
    // Allocated ahead, as it may wait. If the record has got alarms by then, they stay and the
    // spare block is freed.
    auto *alarms = mem_alloc_zeroed<sas_local_alarm_data>(MEM_LPRAM, MEM_WAIT);
    {
        interrupts_off lock;
        if (!box.alarm_data)
            std::swap(box.alarm_data, alarms);
    }
    __mem_free(MEM_LPRAM, alarms);
}

void free_box(box_record &box)
{
    // From here on the parts belong to the local copy alone, and the box can be claimed anew while
    // they are being freed.
    box_record gone = swap_under_lock(box, box_record{.active_io_module = NO_IO_MODULE});
    for (enclosure_io_module &module : gone.io_module)
        free_ses_config_pages(module.ses_pages);
    free_backplane_inventory(gone);
    __mem_free(MEM_LPRAM, gone.bay_hotplug_cnt);
    __mem_free(MEM_LPRAM, gone.alarm_data);
}

}  // namespace tarvo
