// The inventory in the health stream. It is read under the global lock, so that no record mixes two states.
#include "firmware/commands/bmic/management_processor/stream_inventory.h"

#include <algorithm>
#include <bit>
#include <cstdio>
#include <cstring>

#include "firmware/board/hal_varkel/hal.h"
#include "firmware/board/hal_varkel/pci_identity.h"
#include "firmware/board/halapi/controller_memory.h"
#include "firmware/board/hw/board/board.h"
#include "firmware/board/hw/cache_module.h"
#include "firmware/board/hw/gb/backup_power.h"
#include "firmware/board/hw/managed_cable/managed_cable.h"
#include "firmware/board/nvram/local_nvram.h"
#include "firmware/board/nvram/lockup_log.h"
#include "firmware/board/nvram/manufacturing.h"
#include "firmware/cache/cache_memory.h"
#include "firmware/drives/drive/identify/device_info.h"
#include "firmware/drives/encl/i2c_backplane/backplane.h"
#include "firmware/protocol/bmic/identify_physical_drive_reply.h"
#include "firmware/protocol/devices/cable.h"
#include "firmware/records/drives/boxes.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive.h"
#include "firmware/records/volumes/geometry.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/version.h"

namespace tarvo {
namespace {

constexpr u32 INVENTORY_ROOM = 4092;

u32 next_item;
u32 next_index;  // within that item
bool lockup_processed;

// The record is zero to begin with, so a field that is longer than its text is terminated.
template <size_t Bytes>
void set_text(char (&field)[Bytes], const char *text, size_t most = Bytes - 1)
{
    for (size_t i = 0; i < std::min(most, Bytes) && text[i] != 0; i++)
        field[i] = text[i];
}

template <size_t Bytes>
void set_serial_number(char (&field)[Bytes], const drive_parms &params)
{
    const size_t blanks = leading_blanks(params.serial_number, sizeof(params.serial_number));
    memset(field, ' ', Bytes - 1);
    set_text(field, params.serial_number + blanks, std::min(sizeof(params.serial_number) - blanks, Bytes - 1));
}

be16 connector_number(const char *name)
{
    char characters[2];
    board_connector_name_to_qv_format(characters, name);
    return load_le16(characters);
}

// ---- The controller

void describe_identity(health_controller &record)
{
    set_text(record.firmware_version, fw_rev_string);
    set_text(record.hal_version, fw_hal_rev);
    set_text(record.product_id, board_product_id());
    set_text(record.serial_number, get_board_serial_number(), BOARD_SERIAL_NUMBER_CHARS);
    set_text(record.part_number, get_board_part_number());
    snprintf(record.wwid, sizeof(record.wwid), "%016lX", load_be64(get_board_wwid()));
    record.build_number = fw_build_num;
    record.asic_revision = static_cast<char>('A' + asic_version);
    record.cpld_revision = cpld_revision();

    const local_nvram_image &nvram = local_nvram_contents;
    record.incarnation_number = nvram.incarnation_number;
    record.nvram_flags = nvram.nvram_flags.get().bits;
    memcpy(record.previous_host_serial_numbers, nvram.old_host_serial_numbers,
           sizeof(record.previous_host_serial_numbers));
}

void describe_link(health_controller &record)
{
    constexpr const char *speeds[] = {"Unknown", "2.5 GT/s", "5.0 GT/s", "8.0 GT/s"};

    bridge_info bridge;
    HAL_API_Bridge_GetInfo(&bridge);
    const unsigned speed = bridge.pcie.link_speed() < count_of(speeds) ? bridge.pcie.link_speed() : 0;
    set_text(record.pci_link_speed, speeds[speed]);
    record.pci_revision = speed != 0 ? bridge.revision_id : 0;
    record.pci_lanes = bridge.pcie.link_width();
    record.board_id = u32{bridge.subsystem_id} << 16 | bridge.subsystem_vendor_id;
    record.pci_device_id = bridge.device_id;
    record.pci_vendor_id = bridge.vendor_id;
}

void count_attachments(health_controller &record)
{
    record.memory_MiB = cache_module_size_MiB();
    record.cache_pic_revision = gb_is_cache_pic() ? gb_get_major_fw_revision() : 0;
    record.backup_power_sources = battery_count.get();

    record.max_volumes = MAX_CONFIGURED_UNITS;
    record.max_drives_per_volume = MAX_DRIVES;
    record.max_drives = static_cast<u16>(PALMGR.MaxDrivesOnCtlr);
    record.drives = static_cast<u8>(drive_present_count());
    record.enclosures = static_cast<u8>(total_number_of_enclosures());
    for (unsigned box = 0; box < MAX_BOXES; box++)
        if (sas_enclosure[box].present)
            record.expanders += sas_enclosure[box].num_expanders;

    record.volumes = global_ris ? global_ris->array_config.unit_count.get() : 0;
    record.configuration_signature =
        global_ris ? global_ris->array_config.config_signature.get() : local_nvram_contents.global_config_sig.get();
}

bool send_controller(stream_section &section)
{
    health_controller record = {.pci_slot = section.pci_slot};
    describe_identity(record);
    describe_link(record);
    count_attachments(record);
    return send_record(section, RECORD_CONTROLLER, record);
}

// ---- The cache

bool send_cache_module(stream_section &section)
{
    health_cache_module record = {.pci_slot = section.pci_slot,
                                  .transfer_rate = cache_module_transfer_rate(),
                                  .data_width = cache_module_data_width(),
                                  .dram_manufacturer = cache_module_dram_mfg(),
                                  .dram_die_revision = cache_module_dram_die_rev(),
                                  .buffer_manufacturer = cache_module_reg_buf_mfg(),
                                  .buffer_revision = cache_module_reg_buf_rev(),
                                  .flash_manufacturer = cache_module_nand_flash_mfg(),
                                  .flash_revision = cache_module_nand_flash_rev(),
                                  .flash_grade = cache_module_grade() ? 'I' : 'C',
                                  .pcb_manufacturer = cache_module_pcb_vendor()};
    set_text(record.serial_number, get_cache_serial_number());
    set_text(record.transfer_rate_reason, decode_hal_bad_mem_reason(cache_module_transfer_rate_reason()));
    set_text(record.part_number, get_cache_part_number());
    return send_record(section, RECORD_CACHE_MODULE, record);
}

bool send_cache_configuration(stream_section &section)
{
    health_cache_configuration record = {.pci_slot = section.pci_slot, .memory_MiB = static_cast<u16>(cache_size_MiB)};
    if (global_ris) {
        const ris_controller &settings = global_ris->ctlr;
        record.read_MiB = settings.cache_read_MiB.get();
        record.write_MiB = settings.cache_write_MiB.get();
        record.write_percent =
            static_cast<u8>(record.write_MiB * 100 / std::max(record.read_MiB + record.write_MiB, 1));
        record.disabled = !settings.cache_flags.has(CACHE_FLAG_CONFIGURED);
    }
    return send_record(section, RECORD_CACHE_CONFIGURATION, record);
}

// ---- The volumes

void describe_layout(health_volume &record, const logical_data &layout)
{
    const u16 data_drives = static_cast<u16>(layout.num_parity_groups * layout.primary_drive_count);
    const bool grouped = layout.data_distribution_mode == DISTRIBUTION_PARITY_GROUPS;

    set_text(record.level, raid_level_ascii(layout.fault_tolerance_mode, layout.data_distribution_mode));
    record.strip_bytes = layout.distribution_factor * BLOCK_BYTES;
    record.drives = layout.physical_drive_count;
    record.data_drives = data_drives;
    record.parity_drives =
        static_cast<u16>(layout.physical_drive_count - (grouped ? data_drives : layout.primary_drive_count));
    record.parity_groups = layout.num_parity_groups;
    record.size_MiB = layout.blocks_on_volume / (MiB / BLOCK_BYTES);
    record.blocks = layout.blocks_on_volume;
    record.block_bytes = static_cast<u16>(BLOCK_BYTES << layout.blk_size_shift_factor);
    record.drive_map.first_drives = member_mask(&layout);
}

void describe_spares(health_volume &record, const logical_data &layout)
{
    record.spare_map.first_drives = layout.spare_assignment_map.mask();
    record.spares = static_cast<u8>(std::popcount(layout.spare_assignment_map.mask()));
    record.spare_status = layout.spare_status.get().bits;
    for (unsigned member : bits_in(member_mask(&layout)))
        if (layout.spare_map[member] != member)
            record.active_spare_map.first_drives |= drive_bit(layout.spare_map[member]);
}

void describe_surface(health_volume &record, const logical_data &layout)
{
    const surface_flag_bits flags = layout.surface.flags;
    const char *progress = flags & SURFACE_INIT_COMPLETE ? "Complete  " : "Incomplete";
    set_text(record.surface_status, is_redundant(&layout) ? progress : "None      ");
    record.inconsistent = flags.has(SURFACE_INCONSISTENT);
    record.waits_for_first_write = layout.surface.wait_for_first_write != 0;
    record.unreadable_blocks = flags.has(SURFACE_UNREADABLE_BLOCKS);
    record.new_unreadable_blocks = flags.has(SURFACE_UNREADABLE_THIS_PASS);
}

health_volume describe_volume(unsigned unit, u8 pci_slot)
{
    const logical_data &layout = *unit_cfg(unit);
    const ris_controller &settings = global_ris->ctlr;
    health_volume record = {.pci_slot = pci_slot, .unit = static_cast<u8>(unit)};
    describe_layout(record, layout);
    describe_spares(record, layout);
    describe_surface(record, layout);

    record.cache_enabled = settings.cache_flags.has(CACHE_FLAG_CONFIGURED) && !settings.uncached_volume_map.has(unit);
    set_text(record.cache_attribute, record.cache_enabled ? "Enabled " : "Disabled");
    set_text(record.state, volume_state_ascii(encryption_pseudo_unit_state(&layout)), sizeof(record.state));
    set_text(record.data_security, layout.unit_encryption_flags & CRYPT_ENCRYPTED ? "Encrypted" : "Plaintext");
    set_text(record.accelerator_status, layout.more_unit_flags.has(UNIT_RAID_OFFLOAD) ? "allowed " : "disabled");
    record.configuration_signature = layout.configuration_signature;
    memcpy(record.unique_id, layout.page_83_data, sizeof(record.unique_id));
    return record;
}

bool send_volumes(stream_section &section)
{
    return send_each(next_index, MAX_UNITS, [&](u32 unit) {
        return !unit_in_use(unit) || send_record(section, RECORD_VOLUME, describe_volume(unit, section.pci_slot));
    });
}

// ---- The drives, and what they are plugged into

health_drive describe_drive(unsigned drive, u8 pci_slot)
{
    const drive_parms &params = drive_params[drive];
    PALDeviceInfo &device = pal_device(drive);
    const stream_drive_place place = stream_place_of(drive);
    health_drive record = {.pci_slot = pci_slot,
                           .drive = static_cast<u16>(drive),
                           .connector = place.connector,
                           .box = place.box,
                           .bay = place.bay,
                           .authentication = IDP_CARRIER_DATA_VALID,
                           .carrier_authentication = params.authentic_qv_vexal_carrier,
                           .link_rate = device.NegLinkRate[device.ActivePath],
                           .size_bytes = params.blocks * params.block_size,
                           .rpm = params.rpm.get(),
                           .max_link_rate = params.max_link_rate,
                           .form_factor = params.form_factor};

    memcpy(record.wwid, active_path(device).WWN, sizeof(record.wwid));
    set_text(record.type, device.DeviceType == PAL_DEV_SATA ? "SATA" : "SAS ");
    set_text(record.model, params.inquiry_data.product);
    set_serial_number(record.serial_number, params);
    get_device_revision(drive, record.revision, sizeof(record.revision));
    get_device_revision(drive, record.long_revision, sizeof(record.long_revision));
    if (record.carrier_authentication == CARRIER_AUTHENTIC) {
        record.carrier_firmware = params.vc_fw_version;
        record.carrier_bootloader = params.vc_bootloader_fw_version;
    }
    return record;
}

bool send_drives(stream_section &section)
{
    return send_each(next_index, MAX_DRIVES, [&](u32 drive) {
        return !drive_params[drive].drive_present ||
               send_record(section, RECORD_DRIVE, describe_drive(drive, section.pci_slot));
    });
}

health_enclosure describe_enclosure(unsigned index, u8 pci_slot)
{
    const box_record &box = sas_enclosure[index];
    health_enclosure record = {.pci_slot = pci_slot,
                               .box = static_cast<u16>(index),
                               .connector = connector_number(box.connector_name),
                               .box_on_port = u16{box.box_on_port},
                               .external = box.external,
                               .bay_count = u16{box.bay_count},
                               .protocol = box.protocol};

    if (box.protocol == BOX_SES && box.drive < MAX_DRIVES) {
        const drive_parms &processor = drive_params[box.drive];
        set_text(record.model, processor.inquiry_data.product, sizeof(processor.inquiry_data.product));
        set_text(record.revision, processor.inquiry_data.revision);
        set_serial_number(record.serial_number, processor);
        memcpy(record.wwid, active_path(pal_device(box.drive)).WWN, sizeof(record.wwid));
    } else if (box.protocol == BOX_I2C_CARRIERS || box.protocol == BOX_I2C_BACKPLANE_CONTROLLER) {
        get_i2c_backplane_name(index, record.model, sizeof(record.model));
    }
    return record;
}

bool send_enclosures(stream_section &section)
{
    return send_each(next_index, MAX_BOXES, [&](u32 box) {
        return !sas_enclosure[box].present ||
               send_record(section, RECORD_ENCLOSURE, describe_enclosure(box, section.pci_slot));
    });
}

bool fill_cable_info(stream_section &section)
{
    return send_each(next_index, board_get_external_connector_count(), [&](u32 connector) {
        health_cable record = {.pci_slot = section.pci_slot, .connector = static_cast<u16>(connector)};
        fill_bmic_sense_subsystem_info_cable_data(connector, &record.cable);
        return record.cable.state == 0 || send_record(section, RECORD_CABLE, record);
    });
}

// ---- The last lock-up

bool send_last_lockup(stream_section &section)
{
    char text[640];
    size_t length = 0;
    const auto line = [&](const char *format, auto... values) {
        length += snprintf(text + length, sizeof(text) - length, format, values...) + 1;
    };

    const nvram_lockup_context &context = local_nvram_contents.last_lockup_context;
    line("Last Lockup Code = 0x%02X\n", get_last_lockup());
    line("%s", " Last lockup registers:\n");
    for (unsigned i = 0; i < count_of(context.registers); i++)
        line("  Register %u = 0x%08X\n", i, context.registers[i].get());
    line("%s", "\n");
    line("%s", " Last lockup call stack:\n");
    for (const u32 address : context.call_stack)
        line("  0x%08X", address);
    return bb_com_send_xlog(section, RECORD_LAST_LOCKUP, text, length);
}

// A null item is one that other controllers have. It costs a reply all the same.
constexpr bool (*items[])(stream_section &) = {
    send_controller, send_cache_module, send_cache_configuration, nullptr, send_volumes,
    send_drives,     send_enclosures,   fill_cable_info,          nullptr, nullptr,
};

}  // namespace

bool fill_bb_config_data(stream_section &section)
{
    if (section.bytes_available < INVENTORY_ROOM) {
        UART_Print(0, "Not enough bytes_available for bb_config_data_buffer\n");
        return false;
    }

    interrupts_off lock;
    if (get_last_lockup() != 0 && !lockup_processed) {
        lockup_processed = send_last_lockup(section);
    } else if (!items[next_item] || items[next_item](section)) {
        next_item++;
        next_index = 0;
    }
    return next_item == count_of(items);
}

stream_drive_place stream_place_of(unsigned drive)
{
    const drive_parms &params = drive_params[drive];
    return {.connector = connector_number(get_connector_name_for_device(drive, PAL_ACTIVE_PATH)),
            .box = get_box_number_for_device(drive, PAL_ACTIVE_PATH),
            .bay = params.box_index == NO_BOX ? static_cast<u8>(drive + 1) : params.phys_bay_in_box.get()};
}

}  // namespace tarvo
