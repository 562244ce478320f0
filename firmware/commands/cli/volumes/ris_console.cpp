// The console's commands on the configuration record.
#include "firmware/commands/cli/volumes/ris_console.h"

#include <cstring>

#include "firmware/commands/cli/drives/health_console.h"
#include "firmware/commands/cli/volumes/background_status.h"
#include "firmware/drives/drive/host_direct.h"
#include "firmware/drives/drive/metadata.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/console/arguments.h"
#include "firmware/runtime/console/cli.h"
#include "firmware/runtime/console/dump.h"
#include "firmware/runtime/console/numbers.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/rtos_lin/rtos.h"
#include "firmware/volumes/ris/save_ris.h"

namespace tarvo {
namespace {

// clang-format off
constexpr field_description ris_entry_header_fields[] = {
    FIELD(ris_entry_header, crc),
    FIELD(ris_entry_header, signature),
    FIELD(ris_entry_header, version),
    FIELD(ris_entry_header, size_in_blks),
    FIELD(ris_entry_header, update_counter),
    FIELD(ris_entry_header, valid_length),
    {}};

// A FIELD with a third argument breaks a nested struct down by that struct's own table, so the
// nested table has to be defined above the one that uses it. The empty entry closes the table and
// must stay last.
constexpr field_description ris_header_fields[] = {
    FIELD(ris_header, drive_id),
    FIELD(ris_header, entry, ris_entry_header_fields),
    {}};

// The disk section carries an entry header of its own, described by the same table as the one
// inside ris_header. The three members after it are arrays, hence FIELD_ARRAY.
constexpr field_description ris_disk_fields[] = {
    FIELD(ris_disk, header, ris_entry_header_fields),
    FIELD_ARRAY(ris_disk, device),
    FIELD_ARRAY(ris_disk, erase),
    FIELD_ARRAY(ris_disk, box),
    {}};

// The first entry is written by hand: it covers everything from offset 0 up to expand_stuff as one
// block, so its size follows when members in front of expand_stuff change. The units' own fields
// are not broken down here; show_logicals does that with logical_fields.
constexpr field_description ris_array_fields[] = {
    {"fields_before_expand", 1, offsetof(ris_array, expand_stuff), 0},
    FIELD(ris_array, expand_stuff),
    FIELD(ris_array, remap_data),
    FIELD(ris_array, last_cfg_chg_time),
    FIELD_ARRAY(ris_array, rebuild_progress, rebuild_progress_fields),
    {}};

// The root table of the whole record, used by show_structure. The ctlr and event_log entries name
// no table of their own, so their members aren't described separately.
constexpr field_description ris_fields[] = {
    FIELD(ris, header, ris_header_fields),
    FIELD(ris, ctlr),
    FIELD(ris, event_log),
    FIELD(ris, disk, ris_disk_fields),
    FIELD(ris, array_config, ris_array_fields),
    {}};

constexpr field_description parameter_table_fields[] = {
    FIELD(parameter_table, cylinders_shuffled),
    FIELD(parameter_table, heads),
    FIELD(parameter_table, translation_sig),
    FIELD(parameter_table, physical_sectors),
    FIELD(parameter_table, write_precomp_shuffled),
    FIELD(parameter_table, max_ecc),
    FIELD(parameter_table, drive_control),
    FIELD(parameter_table, physical_cylinders_shuffled),
    FIELD(parameter_table, physical_heads),
    FIELD(parameter_table, landing_zone_shuffled),
    FIELD(parameter_table, sectors_per_track),
    FIELD(parameter_table, check_sum),
    {}};

constexpr field_description ris_lu_cache_fields[] = {
    FIELD(lu_cache_record, flags),
    FIELD(lu_cache_record, state),
    FIELD(lu_cache_record, number_of_lu),
    FIELD(lu_cache_record, other_lu),
    FIELD(lu_cache_record, algorithm),
    FIELD(lu_cache_record, write_policy),
    FIELD(lu_cache_record, cache_line_size),
    FIELD(lu_cache_record, max_write_cmds),
    FIELD(lu_cache_record, max_read_cmds),
    FIELD(lu_cache_record, cmm_instance_idx),
    FIELD(lu_cache_record, reserved),
    FIELD(lu_cache_record, params),
    {}};

// Describes one layout of a unit. logical_fields uses it twice, for cfg and for old_cfg, so an
// entry added here shows up in both.
constexpr field_description logical_data_fields[] = {
    FIELD(logical_data, drive_type_mix_allowance),
    FIELD(logical_data, volume_state),
    FIELD(logical_data, data_distribution_mode),
    FIELD(logical_data, backed_out_write_drives),
    FIELD(logical_data, parity_distribution_mode),
    FIELD(logical_data, unit_flags),
    FIELD(logical_data, physical_drive_count),
    FIELD(logical_data, primary_drive_count),
    FIELD(logical_data, fault_tolerance_mode),
    FIELD(logical_data, parity_shift_factor),
    FIELD(logical_data, spare_status),
    FIELD(logical_data, additional_information),
    FIELD(logical_data, bios_disable),
    FIELD(logical_data, drive_map),
    FIELD(logical_data, spare_assignment_map),
    FIELD(logical_data, drive_state),
    FIELD(logical_data, replaced_marked_ok_map),
    FIELD(logical_data, operating_system),
    FIELD(logical_data, distribution_factor),
    FIELD(logical_data, alignment_adjust),
    FIELD(logical_data, no_access_yet_zones),
    FIELD(logical_data, no_write_yet_zones),
    FIELD(logical_data, num_parity_groups),
    FIELD(logical_data, drives_per_parity_group),
    FIELD(logical_data, parity_drive_count),
    FIELD(logical_data, redundant_path_flags),
    FIELD(logical_data, blocks_on_volume),
    FIELD(logical_data, blocks_per_row),
    FIELD(logical_data, erase),
    FIELD(logical_data, more_unit_flags),
    FIELD(logical_data, blk_size_shift_factor),
    FIELD(logical_data, offset_to_data),
    FIELD(logical_data, blocks_per_drive),
    FIELD(logical_data, bytes_per_group),
    FIELD(logical_data, drive_parameter_table, parameter_table_fields),
    FIELD(logical_data, miscellaneous_unit_flags),
    FIELD(logical_data, surface),
    FIELD(logical_data, configuration_signature),
    FIELD(logical_data, scratch_pad),
    FIELD(logical_data, page_83_data),
    FIELD(logical_data, roc_flag),
    FIELD(logical_data, controller_order),
    FIELD(logical_data, unit_encryption_flags),
    FIELD(logical_data, split_config_sig),
    FIELD(logical_data, spare_map),
    FIELD(logical_data, raid1),
    FIELD(logical_data, additional_unit_encryption_flags),
    FIELD(logical_data, progress_data),
    FIELD(logical_data, ris_lu_cache, ris_lu_cache_fields),
    {}};

constexpr field_description logical_fields[] = {
    FIELD(logical, volume_label),
    FIELD(logical, volume_identifier),
    FIELD(logical, expand),
    FIELD(logical, cfg, logical_data_fields),
    FIELD(logical, old_cfg, logical_data_fields),
    {}};
// clang-format on

void show_pointer()
{
    // This is the address of the live record, not of the copy that the dump below it is made from.
    UART_Print(0, "global_ris ptr = 0x%lx\n", reinterpret_cast<uintptr_t>(global_ris.get()));
}

// The parameter is there to fit cli_show. The summary comes from print_ris_all, which takes the
// lock itself and reads the live record, not the copy.
void show_all(const ris *image)
{
    show_pointer();
    print_ris_all();
}

void show_hex(const ris *image)
{
    show_pointer();
    dump_hex(image, sizeof *image, DUMP_OFFSETS);
}

void show_header(const ris *image)
{
    dump_data_struct(&image->header, sizeof image->header, ris_header_fields);
}

void show_disk(const ris *image)
{
    dump_data_struct(&image->disk, sizeof image->disk, ris_disk_fields);
}

// The units are picked from the copy as well, so the list and the contents belong to the same
// moment even if the live record changes during the dump. The printed path still names global_ris,
// as that is where the data came from.
void show_logicals(const ris *image)
{
    for (unsigned unit : units_in_use(image)) {
        UART_Print(0, "global_ris->array.logical[%d]:\n", unit);
        dump_data_struct(&image->array_config.logical[unit], sizeof(logical), logical_fields);
    }
}

// Goes from the summary to the fields and then to the units. The last step is needed because
// ris_array_fields doesn't break the units down.
void show_structure(const ris *image)
{
    show_all(image);
    dump_data_struct(image, sizeof *image, ris_fields);
    show_logicals(image);
}

// A dump takes too long to hold the lock for, so it is made from a copy.
template <void (*Show)(const ris *)>
cli_result cli_show(int argc, char **argv)
{
    // Show is a template parameter, so each command gets its own function with the plain argc and
    // argv signature that cli_register takes, and the copying is written once.
    if (!global_ris)
        return cli_refuse("RIS is not present\n");

    // From here on the buffer belongs to this function. The only way out after the null check
    // passes __mem_free, and a new early return would have to free it too.
    ris *image = get_ris_memory();
    if (!image)
        return cli_result::refused;
    {
        // The braces end the lock right after the copy. Show prints at length and must stay
        // outside them.
        interrupts_off lock;
        copy_shared(image, global_ris.get());
    }
    Show(image);
    __mem_free(MEM_LPRAM, image);
    return cli_result::done;
}

cli_result cli_test_has_ris(int argc, char **argv)
{
    if (cli_check_invalid_mode())
        return cli_result::refused;
    if (argc != 1)
        return cli_refuse("Usage: test has_ris <drive #>\n");

    // An empty result means that the text gave no usable number, and the command ends without
    // touching a drive.
    const std::optional<u32> drive = cli_value<u32>(argv[0], "Drive");
    if (!drive)
        return cli_result::refused;
    // The range is tested first, so that drive_params is not indexed with a number beyond the
    // controller's drives.
    if (*drive >= PALMGR.MaxDrivesOnCtlr || !drive_params[*drive].drive_present)
        return cli_refuse("D%03u is not present\n", *drive);

    if (drive_has_orlan_metadata(*drive, get_thread_logical(), XRRAM_buffer(1)))
        UART_Print(0, "  D%03u has a RIS present\n", *drive);
    else
        UART_Print(0, "  D%03u does not have a RIS present\n", *drive);
    // Both answers count as done. A refusal is kept for bad input, an absent drive or the wrong
    // mode.
    return cli_result::done;
}

void allow_raid_offload(u32 unit, bool allowed)
{
    if (!global_ris)
        UART_Print(0, "Done!\n");
    if (!unit_in_use(unit))
        return;

    // The flag is set before save_ris, so the saved record includes it. A unit that isn't in use
    // has already returned above, with nothing changed or saved.
    unit_cfg(unit)->more_unit_flags.set(UNIT_RAID_OFFLOAD, allowed);
    save_ris();
}

// Takes two forms, "unit=<n> <switch>" for one unit and "hba <switch>" for the controller-wide
// setting. Which one it is depends on whether unit_number is null.
cli_result cli_test_raid_offload(int argc, char **argv)
{
    if (cli_check_invalid_mode())
        return cli_result::refused;
    // The count is tested first, so argv[0] is read only when there are two arguments or more. For
    // "unit=3 1" this points at "3", and for "hba 1" it is null.
    const char *unit_number = argc >= 2 ? cli_after(argv[0], "unit=") : nullptr;
    // With "hba 0" unit_number is null but the comparison matches, so the command goes on. With
    // "hba" alone the count of 1 ends it here, before strcmp runs.
    if (!unit_number && (argc < 2 || strcmp(argv[0], "hba") != 0)) {
        UART_Print(0, "   Usage: test raid_offload unit=<unit #> <on=1, off=0> <force>\n");
        return cli_refuse("   Usage: test raid_offload hba <0/1>\n");
    }

    // The hba form has no unit, so a 0 stands in to get past the common check below. It is never
    // used as a unit number, because the hba branch doesn't read it.
    const std::optional<u32> unit = unit_number ? cli_value<u32>(unit_number, "Unit") : 0;
    const std::optional<u64> on = cli_value<u64>(argv[1], "Switch");
    if (!unit || !on)
        return cli_result::refused;
    // Any switch value other than 0 means on, so "unit=3 2" allows offload just as "unit=3 1"
    // does. The unit form changes the configuration record and saves it, while the hba form sets a
    // variable and saves nothing.
    if (unit_number)
        allow_raid_offload(*unit, *on != 0);
    else
        hba_ioaccel_allowed = *on != 0;
    return cli_result::done;
}

}  // namespace

// The six "ris" commands are instances of cli_show and differ only in the function that prints the
// copy. The two "test" commands check the mode and their arguments themselves.
void ris_print_init()
{
    cli_register("ris", nullptr, "show_all", cli_show<show_all>, "Print all of the RIS");
    cli_register("ris", nullptr, "show_hex", cli_show<show_hex>, "Print all of the RIS in hex");
    cli_register("ris", nullptr, "show_structure", cli_show<show_structure>,
                 "Print all of the RIS in structure format");
    cli_register("ris", nullptr, "show_header", cli_show<show_header>, "Print the global RIS header");
    cli_register("ris", nullptr, "show_disk", cli_show<show_disk>, "Print the global RIS disk section");
    cli_register("ris", nullptr, "show_logicals", cli_show<show_logicals>, "Print the global RIS logicals");
    cli_register("test", nullptr, "has_ris", cli_test_has_ris, "Does Drive have a RIS?");
    cli_register("test", nullptr, "raid_offload", cli_test_raid_offload, "Test RAID offload");
    drive_specific_init();
}

}  // namespace tarvo
