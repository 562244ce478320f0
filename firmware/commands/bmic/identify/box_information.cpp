#include "firmware/commands/bmic/identify/box_information.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "firmware/base/arithmetic.h"
#include "firmware/base/bit_set.h"
#include "firmware/board/hal_varkel/pci_identity.h"
#include "firmware/board/hw/board/board.h"
#include "firmware/board/hw/board/board_power.h"
#include "firmware/board/hw/board/controller_mode.h"
#include "firmware/board/hw/cache_module.h"
#include "firmware/board/hw/managed_cable/managed_cable.h"
#include "firmware/board/hw/sensors/sensors.h"
#include "firmware/board/nvram/bootstrap_nvram.h"
#include "firmware/board/nvram/local_nvram.h"
#include "firmware/board/nvram/manufacturing.h"
#include "firmware/commands/bmic/handler.h"
#include "firmware/drives/encl/i2c_backplane/backplane.h"
#include "firmware/protocol/bmic/box_replies.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/pal_root.h"
#include "firmware/runtime/resource/buffers.h"

namespace tarvo {
namespace {

constexpr u8 BOX_REPLY_FORMAT = 2;
constexpr u8 INVENTORY_VERSION = 1;

template <typename Field>
void fill_from(Field &field, const void *source)
{
    memcpy(&field, source, sizeof field);
}

// ---- A box. The global lock is held.

void describe_processor(box_reply &reply, const drive_parms &sep)
{
    fill_from(reply.serial_number, sep.serial_number);
    if (!sep.inquiry_valid)
        return;
    const auto *inquiry = reinterpret_cast<const u8 *>(&sep.inquiry_data);
    reply.inquiry_valid = 1;
    fill_from(reply.inquiry, inquiry);
    fill_from(reply.more_inquiry, inquiry + sizeof reply.inquiry);
    if (sep.addnl_inq_data)
        memcpy(reply.additional_inquiry, sep.addnl_inq_data,
               std::min<size_t>(sep.addnl_inq_len, sizeof reply.additional_inquiry));
}

void describe_alarms(box_reply &reply, const sas_local_alarm_data &alarms)
{
    reply.alarm_status = alarms.alarm_status.bits;
    reply.temp_status = alarms.temp_status.bits;
    reply.valid_alarm_bits = alarms.valid_alarm_bits.bits;
    reply.alarm_count = alarms.alarm_count;
    std::ranges::copy(alarms.specific_alarm_counts, reply.specific_alarm_counts);
    reply.fan_status = bit_if(alarms.alarm_status.has(ALARM_SOME_FANS), BOX_FANS_DEGRADED) |
                       bit_if(alarms.alarm_status.has(ALARM_FANS), BOX_FANS_FAILED);
}

bool is_storage_device(const drive_parms &params)
{
    const u8 type = params.inquiry_data.peripheral;
    return params.drive_present ||
           (params.non_disk_device_present && (type == SCSI_TYPE_TAPE || type == SCSI_TYPE_WRITE_ONCE ||
                                               type == SCSI_TYPE_OPTICAL || type == SCSI_TYPE_OPTICAL_MEMORY));
}

void describe_bays(box_reply &reply, u32 index)
{
    const box_record &box = sas_enclosure[index];
    reply.bay_count = box.bay_count;
    if (box.bay_hotplug_cnt) {
        std::copy_n(box.bay_hotplug_cnt, box.bay_count.get(), reply.hot_plug_counts);
        std::copy_n(reply.hot_plug_counts, count_of(reply.first_hot_plug_counts), reply.first_hot_plug_counts);
    }

    const auto is_in_box = [index](unsigned drive) { return drive_params[drive].box_index == index; };
    reply.device_map = drives_where([&](unsigned it) { return is_in_box(it) && is_storage_device(drive_params[it]); });

    // Zoning gives out a shelf's bays one by one, so their indexes are no range.
    reply.bay_map = drives_where([&](unsigned drive) {
        if (PALMGR.Flags & PALMGR_ZONING)
            return is_in_box(drive) && is_sas_or_sata(pal_device(drive));
        return drive >= box.first_bay_index && drive < u32{box.first_bay_index} + box.bay_count;
    });
    reply.third_map = reply.bay_map;
    std::ranges::copy(std::array{reply.device_map, reply.bay_map, reply.third_map}, reply.extended_map);
}

void describe_path(box_reply &reply, unsigned entry, u32 expander, unsigned path)
{
    const PALDeviceInfo &device = pal_device(expander);
    const u32 connector = device.Path[path].connector_number;
    const char *name = board_reports_switch_connector_instead_of_board_connector()
                           ? get_switch_connector_name(expander, connector)
                           : board_get_connector_name(connector, device.External);

    (path_is_present(device, path) ? reply.paths_present : reply.paths_failed) |= static_cast<u8>(1 << entry);
    board_connector_name_to_qv_format(reply.path_connector[entry], name);
    if (name)
        fill_from(reply.path_connector_name[entry], name);
    reply.path_box_on_port[entry] = get_box_number_for_device(expander, path);
}

void describe_io_modules(box_reply &reply, const box_record &box)
{
    reply.io_module_present_map = box.io_module_present_map;
    reply.active_io_module = box.active_io_module;
    reply.io_module_failed_map = box.io_module_failed_map;
    reply.io_module_err_map = box.io_module_err_map;

    unsigned modules = 0;
    unsigned paths = 0;
    for (u32 number = 0; number < MAX_IO_MODULES; number++) {
        const enclosure_io_module &module = box.io_module[number];
        if (box.has_io_module(number))
            fill_from(reply.expander_errors[modules++], module.exp_err_info);

        const u32 expander = module.parent_dev_index;
        if (expander > PAL_TOP_MGMT_INDEX || !is_expander(pal_device(expander)))
            continue;
        const PALDeviceInfo &device = pal_device(expander);
        for (const unsigned path : bits_in((device.PathPresentMap | device.PathFailureMap) % (1u << PAL_MAX_PATHS))) {
            if (number == box.active_io_module && path == device.ActivePath)
                reply.active_path = static_cast<u8>(paths);
            describe_path(reply, paths++, expander, path);
        }
    }
}

u16 status_of(const box_record &box)
{
    constexpr struct {
        box_flags flag;
        box_status_bits status;
    } PASSED_ON[] = {
        {BOX_SEP_FEATURE_1, BOX_STATUS_SEP_FEATURE_1},
        {BOX_SEP_FEATURE_2, BOX_STATUS_SEP_FEATURE_2},
        {BOX_IO_MODULE_ERRORS, BOX_STATUS_IO_MODULE_ERRORS},
        {BOX_NO_LINK_ON_SECOND_MODULE, BOX_STATUS_NO_LINK_ON_SECOND_MODULE},
        {BOX_RESERVED_FOR_HOST, BOX_STATUS_RESERVED},
        {BOX_MODULES_ON_ONE_CONNECTOR, BOX_STATUS_MODULES_ON_ONE_CONNECTOR},
    };
    u16 status = box.external ? BOX_STATUS_EXTERNAL : BOX_STATUS_INTERNAL;
    for (const auto &row : PASSED_ON)
        status |= bit_if(box.flags.has(row.flag), row.status);
    return status;
}

void describe_present_box(box_reply &reply, u32 index)
{
    const box_record &box = sas_enclosure[index];
    reply.status |= status_of(box);
    reply.traits = bit_if(box.flags.has(BOX_WITHOUT_BAYS), BOX_TRAIT_NO_BAYS) |
                   bit_if(box.flags.has(BOX_HAS_REDUNDANT_MODULES), BOX_TRAIT_REDUNDANT_MODULES);
    reply.protocol = box.protocol;
    reply.sep_index = box.drive.get();
    reply.num_seps = box.protocol == BOX_UNMANAGED ? 0 : box.num_seps;
    reply.num_expanders = box.num_expanders;
    if (box.num_expanders != 0)
        std::ranges::copy(box.exp_dev_index, reply.expander_index);

    describe_bays(reply, index);
    describe_io_modules(reply, box);
    if (box.alarm_data && !(box.flags & BOX_WITHOUT_BAYS))
        describe_alarms(reply, *box.alarm_data);
    if (box.protocol == BOX_SES)
        describe_processor(reply, drive_params[box.drive]);
    if (box.protocol == BOX_I2C_BACKPLANE_CONTROLLER) {
        reply.pic_application_version = box.tully_pic_application_firmware_version;
        reply.pic_bootloader_version = box.tully_pic_bootloader_firmware_version;
        reply.pic_type = box.tully_pic_type;
        reply.pic_in_bootloader = box.tully_pic_in_bootloader;
        fill_from(reply.pic_product, box.tully_pic_product_string);
    }
}

void describe_box(box_reply &reply, u32 index)
{
    for (unsigned map = 0; map < count_of(reply.extended_map); map++)
        reply.extended_map_offset[map] = static_cast<u16>(offsetof(box_reply, extended_map) + map * sizeof(le32));
    reply.extension_offset = offsetof(box_reply, extended_map);
    reply.format = BOX_REPLY_FORMAT;
    reply.length = sizeof reply;
    reply.map_entries = MAX_DRIVES;

    interrupts_off lock;
    const box_record &box = sas_enclosure[index];
    board_connector_name_to_qv_format(reply.connector, box.connector_name);
    reply.box_on_port = box.box_on_port;
    reply.status = bit_if(!box.present || !pal_device(box.drive).DevPresStatus, BOX_STATUS_NO_SEP);
    if (box.present)
        describe_present_box(reply, index);
}

// ---- The backplanes

// Returns how many there are room for.
unsigned list_backplanes(backplane_inventory_reply &reply)
{
    unsigned count = 0;
    const auto add = [&](const backplane_inventory_entry &entry) {
        if (count < count_of(reply.entry))
            reply.entry[count++] = entry;
    };

    interrupts_off lock;
    for (u32 index = 0; index < MAX_BOXES; index++) {
        const box_record &box = sas_enclosure[index];
        if (box.is_backplane()) {
            const backplane_data &data = bp_data_cache[index];
            add({.kind = BACKPLANE_ON_I2C,
                 .address = static_cast<u8>(get_i2c_backplane_addr_from_handle(data.handle)),
                 .box_number = box.box_on_port,
                 .image = data.image});
        }
        for (const backplane_inventory *it = box.quorin_bp_inventory_head; it && box.protocol == BOX_SES;
             it = it->next) {
            backplane_inventory_entry entry = {
                .kind = BACKPLANE_IN_SHELF, .address = it->slot_byte, .box_number = it->box_number, .image = it->image};
            fill_from(entry.sep_address, it->sep_address);
            add(entry);
        }
    }
    return count;
}

// ---- The board

void describe_connector(subsystem_reply &reply, u32 number, bool external)
{
    const unsigned entry = number + (external ? SUBSYSTEM_CONNECTORS / 2 : 0);
    const char *name = board_get_connector_name(number, external);
    const u32 phys = external ? board_get_external_connector_logical_phy_map(number)
                              : board_get_internal_connector_logical_phy_map(number);
    const auto id = static_cast<u8>(connector_number_to_id(number, external));

    reply.connector[entry].phy_map = phys;
    board_connector_name_to_qv_format(reply.connector[entry].name, name);
    if (name)
        fill_from(reply.connector_name[entry], name);
    reply.connector_detail[entry].id = id;
    reply.connector_detail[entry].mode = static_cast<u8>(get_connector_mode(id));
    if (phys != 0)
        reply.connector_detail[entry].sas_address = load_be64(get_board_wwid()) + std::countr_zero(phys);
    if (external && board_is_managed_cable_supported())
        fill_bmic_sense_subsystem_info_cable_data(number, &reply.cable[number]);
}

void describe_readings(subsystem_reply &reply)
{
    // A sensor that can't be read leaves 0.
    u32 board = 0, cache_module = 0, capacitor = 0;
    (void)sensor_preferred_read(SENSOR_CLASS_TEMPERATURE, SENSOR_LOCATION_CHIP_ASIC, &board);
    (void)sensor_preferred_read_ocsd(SENSOR_CLASS_TEMPERATURE, OCSD_LOCATION_CACHE_MODULE, &cache_module);
    (void)sensor_preferred_read_ocsd(SENSOR_CLASS_TEMPERATURE, OCSD_LOCATION_CAP_PACK, &capacitor);
    reply.board_temperature = static_cast<u8>(board);
    reply.cache_module_temperature = static_cast<u8>(cache_module);
    reply.capacitor_temperature = static_cast<u8>(capacitor);

    u32 power;
    reply.total_power = board_total_power(&power) == HAL_OK ? power : UINT32_MAX;
}

void describe_identity(subsystem_reply &reply)
{
    reply.pcie_ssc_requirements = board_get_pcie_ssc_requirements();
    fill_from(reply.host_serial_number, local_nvram_contents.host_serial_number);
    fill_from(reply.wwid, get_board_wwid());
    fill_from(reply.board_serial_number, get_board_serial_number());
    fill_from(reply.cache_serial_number, get_cache_serial_number());
    reply.bootloader_revision = static_cast<u8>(getBootloaderRev());
    reply.platform_id = static_cast<u8>(getPlatformId());
    reply.platform_image_format = static_cast<u8>(getPlatformImageFormatRev());
    reply.platform_image_revision = static_cast<u8>(getPlatformImageRev());
    fill_from(reply.port_layer_revision, PALRoot[0].PLRev);
    fill_from(reply.option_rom_revision, PALRoot[0].PLOptionRomRev);
    reply.cache_data_width = cache_module_data_width();
    reply.cache_transfer_rate = cache_module_transfer_rate();
}

}  // namespace

handler_result bmic_sense_bus_parameters(logical_request *lreq)
{
    const u8 index = static_cast<u8>(lreq->block);
    if (index >= MAX_BOXES)
        return finish_command(lreq, STATUS_INVALID);

    const owned_buffer buffer = heap_buffer(sizeof(box_reply));
    auto &reply = buffer.as<box_reply>();
    describe_box(reply, index);
    if (sas_enclosure[index].present) {
        bridge_info bridge;
        HAL_API_Bridge_GetInfo(&bridge);
        reply.pci_revision = bridge.revision_id;
        reply.pci_device_id = GetPCIDeviceID();
    }
    return finish_with_buffer(lreq, &reply, sizeof reply);
}

handler_result bmic_get_non_expander_bp_inventory(logical_request *lreq)
{
    const owned_buffer buffer = heap_buffer(sizeof(backplane_inventory_reply));
    auto &reply = buffer.as<backplane_inventory_reply>();
    const unsigned count = i2c_backplane_api_initialized ? list_backplanes(reply) : 0;
    reply.version = INVENTORY_VERSION;
    reply.length = static_cast<u16>(offsetof(backplane_inventory_reply, entry) + count * sizeof reply.entry[0]);
    return finish_with_buffer(lreq, &reply, sizeof reply);
}

handler_result bmic_sense_subsystem_info(logical_request *lreq)
{
    const owned_buffer buffer = heap_buffer(sizeof(subsystem_reply));
    auto &reply = buffer.as<subsystem_reply>();
    reply.length = sizeof reply;
    describe_identity(reply);
    describe_readings(reply);

    reply.internal_connectors = board_get_internal_connector_count();
    reply.external_connectors = board_get_external_connector_count();
    for (u32 number = 0; number < SUBSYSTEM_CONNECTORS / 2; number++) {
        if (number < reply.internal_connectors)
            describe_connector(reply, number, false);
        if (number < reply.external_connectors)
            describe_connector(reply, number, true);
    }
    return finish_with_buffer(lreq, &reply, sizeof reply);
}

}  // namespace tarvo
