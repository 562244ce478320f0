// The summary of the volumes that the console shows after the load and after each change of state.
#include "firmware/bkgnd/expand/expand.h"
#include "firmware/commands/cli/volumes/ris_console.h"
#include "firmware/drives/drive/host_direct.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/io_path.h"
#include "firmware/records/volumes/geometry.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/volumes/raid/state/spares.h"
#include "firmware/volumes/ris/ris_update.h"

namespace tarvo {
namespace {

// Prints the configured volumes as text, straight from the live configuration record. print_ris
// takes the lock, prints the controller's settings if all units are wanted, and hands each layout
// of each chosen unit to print_layout. That one prints a title and then calls the helpers for
// members, spares, geometry and encryption in turn. The helpers take no lock and don't check
// global_ris, so they rely on print_ris having done both. Marks for single drives come from
// drive_params, and the controller's encryption state from IoPathVars.
const char *prediction_mark(unsigned drive)
{
    return drive_params[drive].predictive_failure_logged ? "[PF]" : "";
}

// Six drives in two parity groups of three come out as " {D000 D001 D002},{D003 D004 D005}", while
// a unit with one group gets no braces. A member that isn't OK has an extra space in front and its
// state mark behind.
void print_members(unsigned unit, const logical_data *layout)
{
    // Indexed by code_of(state), so the order has to match the codes of member_state_code, and a
    // code added there needs a mark here.
    static constexpr const char *state_mark[] = {"", "[F]", "[R]", "[WR]"};
    const bool grouped = layout->num_parity_groups > 1;

    UART_Print(0, "  U%02u from %u drives:", unit, layout->physical_drive_count);
    for (unsigned slot = 0; slot < layout->physical_drive_count; slot++) {
        const char *separator = " ";
        // The test of grouped comes first, so drives_per_parity_group serves as a divisor only
        // when there is more than one group.
        if (grouped && slot % layout->drives_per_parity_group == 0)
            separator = slot == 0 ? " {" : "},{";

        const unsigned drive = layout->drive_map[slot];
        // drive_state is indexed by the drive number, not by the slot, so the drive must be looked
        // up in drive_map first.
        const member_state_code state = layout->drive_state[drive];
        if (state == MEMBER_OK)
            UART_Print(0, "%sD%03u%s", separator, drive, prediction_mark(drive));
        else
            UART_Print(0, "%s D%03u%s", separator, drive, state_mark[code_of(state)]);
        // When another drive occupies the slot, it is named after the mapped one, as in
        // "D004[F][S=D009]".
        if (layout->occupant(slot) != drive)
            UART_Print(0, "[S=D%03u]", layout->occupant(slot));
    }
    UART_Print(0, "%s\n", grouped ? "}" : "");
}

void print_spares(unsigned unit, const logical_data *layout)
{
    // A spare status of zero suppresses the whole line, whatever the assignment map holds.
    if (!layout->spare_status.get())
        return;

    UART_Print(0, "  U%02u spare status = 0x%X; spare drives:", unit, layout->spare_status.get().bits);
    for (unsigned spare : bits_in(layout->spare_assignment_map.mask()))
        UART_Print(0, " D%03u%s", spare, drive_params[spare].drive_present ? prediction_mark(spare) : "[F]");
    UART_Print(0, "\n");
}

void print_geometry_and_flags(unsigned unit, const logical_data *layout)
{
    const ris_controller &ctlr = global_ris->ctlr;
    // A unit counts as cached only if the cache is configured for the controller and the unit
    // isn't in the map of uncached volumes.
    const bool cached = (ctlr.cache_flags & CACHE_FLAG_CONFIGURED) && !ctlr.uncached_volume_map.has(unit);
    const volume_state_code state = layout->volume_state;

    // The strip size is halved to get KiB, so 256 is shown as 128 KiB. The data drives are counted
    // per parity group, so 4 in each of 2 groups give 8. The "**" says that the state seen through
    // encryption differs from the stored one, and print_encryption then names it.
    UART_Print(0, "  stripsize=%u (%u KiB) volstate=%s%s%s%s datadrives=%u paritygroups=%u cache=%s QJ=%s/%s\n",
               layout->distribution_factor, layout->distribution_factor / 2, volume_state_ascii(state),
               expand_pending(unit) ? "(EXP)" : "", sldd[unit].media_exchanged ? "(MEx)" : "",
               encryption_pseudo_unit_state(layout) != state ? "**" : "",
               layout->primary_drive_count * layout->num_parity_groups, layout->num_parity_groups,
               cached ? "en" : "dis", layout->more_unit_flags & UNIT_RAID_OFFLOAD ? "al" : "dis",
               is_vol_accel_io_path_enabled(unit) ? "enabled" : "dis");
    // Dividing by the blocks in a GiB rounds down, so a volume smaller than that shows 0 GiB.
    UART_Print(0, "  offset=0x%lX logical_blocks=0x%lX (%lu GiB)\n", layout->offset_to_data, layout->blocks_on_volume,
               layout->blocks_on_volume / (GiB / BLOCK_BYTES));
    // bsf is shown as a block size in bytes, not as the stored shift: a factor of 3 prints eight
    // times BLOCK_BYTES.
    UART_Print(0, "  uf=0x%X srf=0x%X dt=%u pdm=%u psf=%u bd=0x%X naz=0x%X nwz=0x%X bsf=%u muf=0x%X\n",
               layout->unit_flags.get().bits, layout->surface.flags.get().bits,
               code_of(layout->drive_type_mix_allowance), layout->parity_distribution_mode, layout->parity_shift_factor,
               layout->bios_disable.bits, layout->no_access_yet_zones.get(), layout->no_write_yet_zones.get(),
               BLOCK_BYTES << layout->blk_size_shift_factor, layout->more_unit_flags.get().bits);
}

void print_encryption(const logical_data *layout)
{
    const volume_state_code apparent = encryption_pseudo_unit_state(layout);
    const bool differs = apparent != layout->volume_state;
    const bool encrypted = layout->unit_encryption_flags.has(CRYPT_ENCRYPTED);
    // A plaintext unit whose two states agree gets no line while the controller's encryption is
    // off.
    if (differs || encrypted || IoPathVars.encryption_enabled)
        UART_Print(0, "  %s unit, iee=%u, uef=0x%X auef=0x%X %s%s\n", encrypted ? "encryption-enabled" : "plaintext",
                   IoPathVars.encryption_enabled.get(), layout->unit_encryption_flags.bits,
                   layout->additional_unit_encryption_flags, differs ? "**" : "",
                   differs ? volume_state_ascii(apparent) : "");
}

void print_layout(unsigned unit, const logical_data *layout)
{
    // The caller picks units, but a unit can have more than one layout, and each is checked by
    // itself.
    if (!layout->in_use())
        return;

    // The current layout is told from the old one by its address, so the caller must pass a
    // pointer into the live record. With a copy, every layout would be marked "(OLD)". The array
    // letter counts from A, so index 2 gives C.
    UART_Print(0, "Array %c Unit U%02u%s: RAID %s\n", static_cast<char>('A' + unit_to_array[unit]), unit,
               layout == unit_cfg(unit) ? "" : "(OLD)",
               raid_level_ascii(layout->fault_tolerance_mode, layout->data_distribution_mode));
    print_members(unit, layout);
    print_spares(unit, layout);
    print_geometry_and_flags(unit, layout);
    print_encryption(layout);
}

void print_controller()
{
    const ris_controller &ctlr = global_ris->ctlr;
    UART_Print(0, "\n***** Configured logical drives (count=%u) *****\n", global_ris->array_config.unit_count.get());
    UART_Print(0, "ccf=0x%02X mccf=0x%08X mscf=0x%02X mocf=0x%08X dcf=0x%02X xp=%u rp=%u std=%u ris_ver=%u\n",
               ctlr.cache_cfg_flags.get().bits, ctlr.more_cache_cfg_flags.get().bits, ctlr.misc_cfg_flags.get().bits,
               ctlr.more_cfg_flags.get().bits, ctlr.drive_cfg_flags.get().bits, ctlr.expand_priority.get(),
               ctlr.rebuild_priority.get(), ctlr.surface_delay.get(), global_ris->header.entry.version);
    UART_Print(0, "Controller-based encryption is %s\n", IoPathVars.encryption_enabled ? "enabled" : "disabled");
}

}  // namespace

void print_ris(unsigned unit)
{
    // Held until the last line, so the null check stays valid and all the lines describe the same
    // state.
    interrupts_off lock;
    if (!global_ris) {
        UART_Print(0, "global_ris=NULL\n");
        return;
    }

    if (unit == ANY_UNIT)
        print_controller();
    // The loop runs over the units in use even for a single unit, so a number that isn't in use
    // prints no layout instead of reading an idle entry.
    for (unsigned each : units_in_use())
        if (unit == each || unit == ANY_UNIT)
            for_each_layout(global_ris.get(), each,
                            [each](const logical_data &layout) { print_layout(each, &layout); });

    if (IoPathVars.abnormal_volume_state)
        UART_Print(0, "abnormal_volume_state=TRUE\n");
    UART_Print(0, "\n");
}

void print_ris_all()
{
    print_ris(ANY_UNIT);
}

}  // namespace tarvo
