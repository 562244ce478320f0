// Giving volumes other unit numbers, and REORDER_UNITS, which does so for all of them.
#include "firmware/commands/bmic/configuration/unit_numbers.h"

#include <algorithm>
#include <utility>

#include "firmware/bkgnd/background.h"
#include "firmware/bkgnd/expand/expand.h"
#include "firmware/bkgnd/rebuild/rebuild.h"
#include "firmware/bkgnd/surface/surface.h"
#include "firmware/commands/bmic/configuration/set_config.h"
#include "firmware/commands/bmic/configuration/volume_commands.h"
#include "firmware/commands/bmic/handler.h"
#include "firmware/commands/parse/dispatch.h"
#include "firmware/drives/core/sg.h"
#include "firmware/protocol/bmic/volume_replies.h"
#include "firmware/records/io_path.h"
#include "firmware/records/volumes/erase_progress.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/volumes/raid/state/spares.h"
#include "firmware/volumes/ris/ris_update.h"
#include "firmware/volumes/ris/save_ris.h"

namespace tarvo {
namespace {

// By new number: the unit that takes it.
struct unit_order {
    u16 old_unit[MAX_UNITS];
};

unit_order read_order(logical_request *lreq)
{
    unit_order order;
    for (u16 unit = 0; unit < MAX_UNITS; unit++)
        order.old_unit[unit] = unit;

    const auto asked = fetch_command_data<reorder_units_request>(lreq);
    const u64 bytes = command_data_bytes(lreq);
    const u32 list_bytes = asked.list_entries * sizeof(le16);
    if (bytes > sizeof asked && asked.offset_to_list != 0 && asked.list_entries <= MAX_UNITS &&
        asked.offset_to_list + list_bytes <= bytes) {
        le16 list[MAX_UNITS];
        MEM_SGHostCopy(lreq, list, list_bytes, asked.offset_to_list, SGCOPY_FROM_HOST | SGCOPY_DIRECT);
        std::copy_n(list, asked.list_entries.get(), order.old_unit);
    } else {
        std::copy_n(asked.old_unit, count_of(asked.old_unit), order.old_unit);
    }
    return order;
}

// Every unit must come once, and none that is in use may get a number that the next load would refuse.
bool is_valid(const unit_order &order)
{
    u64 taken = 0;
    for (unsigned unit = 0; unit < MAX_UNITS; unit++) {
        const unsigned old = order.old_unit[unit];
        if (old >= MAX_UNITS || (taken & unit_bit(old)) || (unit >= MAX_CONFIGURED_UNITS && unit_in_use(old)))
            return false;
        taken |= unit_bit(old);
    }
    return true;
}

u64 renumbered_units(const unit_order &order)
{
    u64 units = 0;
    for (unsigned unit = 0; unit < MAX_UNITS; unit++)
        units |= order.old_unit[unit] != unit ? unit_bit(unit) : 0;
    return units;
}

void apply(unit_order order)
{
    interrupts_off lock;
    u16 *const end = order.old_unit + MAX_UNITS;
    for (u16 unit = 0; unit < MAX_UNITS; unit++) {
        const u16 source = order.old_unit[unit];
        if (source == unit)
            continue;

        // The unit that had this number is from now on found where the other came from.
        swap_units(unit, source);
        std::replace(order.old_unit + unit + 1, end, unit, source);
    }

    finish_configuration_change();
    rebuild_cache_tables();
}

void swap_bits(unit_bitmap &set, unsigned a, unsigned b)
{
    const bool had_a = set.has(a);
    set.set(a, set.has(b));
    set.set(b, had_a);
}

template <typename T>
void follow_swap(shared<T> &unit, unsigned a, unsigned b)
{
    if (unit == a || unit == b)
        unit = static_cast<u8>(a + b - unit);
}

}  // namespace

void swap_units(unsigned a, unsigned b)
{
    assert_interrupts_off();
    logical held;
    copy_shared(&held, unit_entry(a));
    copy_shared(unit_entry(a), unit_entry(b));
    copy_shared(unit_entry(b), &held);

    ris_array &array = global_ris->array_config;
    swap_bits(global_ris->ctlr.lost_cache_volume_map, a, b);
    swap_bits(global_ris->ctlr.uncached_volume_map, a, b);
    swap_bits(array.expand_stuff.failed_expand_volume_map, a, b);
    std::swap(sldd[a], sldd[b]);

    for (unsigned place = 0; place < array.expand_stuff.count; place++)
        follow_swap(array.expand_stuff.queue[place], a, b);
    follow_swap(array.remap_data.unit, a, b);
    follow_swap(array.rebuild_progress[0].unit, a, b);
    follow_swap(xp.unit, a, b);
    follow_swap(IoPathVars.background_unit, a, b);
    follow_swap(rp.unit, a, b);
    rp_logical = IoPathVars.rebuild_running ? get_logical_data(rp.unit) : get_current_logical_data(rp.unit);

    const erase_word erase_of_a = erase_word_of_unit(a);
    set_erase_word_of_unit(a, erase_word_of_unit(b));
    set_erase_word_of_unit(b, erase_of_a);
}

handler_result bmic_reorder_logical_volumes(logical_request *lreq)
{
    if (!global_ris || IoPathVars.abnormal_volume_state)  // the new order could not be saved
        return finish_command(lreq, STATUS_INVALID);

    const unit_order order = read_order(lreq);
    if (!is_valid(order))
        return finish_command(lreq, STATUS_INVALID);

    standstill change(lreq);
    if (!change.cache_is_drained())
        return finish_command(lreq, STATUS_INVALID);
    apply(order);
    surface_restart();

    // The search for volumes to rebuild goes by number, and may now be past one.
    rebuild_needed = true;
    change.let_go_on_but(renumbered_units(order));
    save_ris_and_wait();
    return HANDLER_FINISHED;
}

}  // namespace tarvo
