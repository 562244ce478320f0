// OBEL_INIT. The sample is made whole and then cut to the host's buffer, since it can be asked for again. The stream
// can't, so it gets only the room that the sample leaves there.
#include "firmware/commands/bmic/management_processor/sampling_command.h"

#include <algorithm>
#include <cstring>

#include "firmware/base/arithmetic.h"
#include "firmware/bkgnd/background.h"
#include "firmware/bkgnd/erase/erase.h"
#include "firmware/board/hal_varkel/hal.h"
#include "firmware/board/hal_varkel/pci_identity.h"
#include "firmware/board/hw/board/board.h"
#include "firmware/board/hw/sensors/sensors.h"
#include "firmware/board/nvram/local_nvram.h"
#include "firmware/board/nvram/lockup_log.h"
#include "firmware/board/nvram/manufacturing.h"
#include "firmware/commands/bmic/handler.h"
#include "firmware/commands/bmic/identify/identify.h"
#include "firmware/commands/bmic/management_processor/health_stream.h"
#include "firmware/commands/bmic/management_processor/periodic_sampling.h"
#include "firmware/drives/drive/identify/device_info.h"
#include "firmware/protocol/management_processor/sample.h"
#include "firmware/protocol/management_processor/window.h"
#include "firmware/records/drives/boxes.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive.h"
#include "firmware/records/volumes/expand_progress.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/version.h"
#include "firmware/volumes/raid/state/spares.h"
#include "firmware/volumes/ris/ris_update.h"

namespace tarvo {
namespace {

constexpr u32 EMPTY_SECTION_BYTES = sizeof(le32);

static_assert(sizeof(sample_header) + sizeof(sample_controller) + 3 * sizeof(sample_list) +
                  MAX_UNITS * sizeof(sample_volume) + MAX_BOXES * sizeof(sample_box) +
                  MAX_DRIVES * sizeof(sample_drive) + EMPTY_SECTION_BYTES + STREAM_SECTION_ROOM <=
              SAMPLE_MOST_BYTES);

// ---- The records. They are given zeroed.

void describe_board_temperature(sample_controller &record)
{
    const int sensor = sensor_lookup(SENSOR_CLASS_TEMPERATURE, SENSOR_LOCATION_CHIP_ASIC, SENSOR_PREFERRED, 0);
    if (sensor == NO_SENSOR) {
        record.temperature = record.caution_temperature = TEMPERATURE_UNKNOWN;
        return;
    }
    record.temperature = static_cast<u8>(sensor_last_reading(sensor));
    record.caution_temperature = static_cast<u8>(sensor_thresholds_of(sensor).caution);
    record.max_temperature = static_cast<u8>(sensor_maximum(sensor));
}

void describe_controller(sample_controller &record)
{
    record.section_bytes = sizeof(record);
    memcpy(record.pci, &local_nvram_contents.pci, sizeof(record.pci));
    record.subsystem_id = GetPCISubsystemID();
    memcpy(record.product_id, board_product_id(), sizeof(record.product_id));
    memcpy(record.serial_number, get_board_serial_number(), BOARD_SERIAL_NUMBER_CHARS);
    memcpy(record.firmware_version, fw_rev_string, sizeof(record.firmware_version));
    record.max_drives = MAX_DRIVES;
    record.max_units = MAX_UNITS;
    record.last_lockup = get_last_lockup();
    record.asic_revision = static_cast<char>('A' + asic_version);
    describe_board_temperature(record);
}

void describe_volume(sample_volume &record, unsigned unit)
{
    const logical_data *layout = unit_cfg(unit);
    record.unit = static_cast<u16>(unit);
    record.flags = bit_if<u16>(expand_pending(unit), SAMPLED_VOLUME_EXPANSION_PENDING) |
                   bit_if<u16>(layout->unit_encryption_flags.has(CRYPT_ENCRYPTED), SAMPLED_VOLUME_ENCRYPTED);
    memcpy(record.unique_id, layout->page_83_data, sizeof(record.unique_id));
    record.array = unit_to_array[unit].get();
    record.fault_tolerance_mode = layout->fault_tolerance_mode;
    record.data_distribution_mode = layout->data_distribution_mode;
    record.block_bytes = static_cast<u16>(BLOCK_BYTES << layout->blk_size_shift_factor);
    record.blocks = layout->blocks_on_volume >> layout->blk_size_shift_factor;

    u32 state_bits = 0;
    get_unit_status(unit, &record.state, &record.raw_state, &state_bits, layout);
    record.state_bits = state_bits;
}

void describe_warmth(sample_box &record, unsigned box)
{
    record.lowest_drive_threshold = TEMPERATURE_UNKNOWN;
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++) {
        const drive_parms &params = drive_params[drive];
        record.flags |= bit_if<u16>(params.overheated, SAMPLED_SOME_DRIVE_OVERHEATED);
        if (!params.drive_present || params.box_index != box)
            continue;
        record.highest_drive_temperature = std::max(record.highest_drive_temperature, params.current_temp.get());
        if (params.threshold_temp != 0)
            record.lowest_drive_threshold = std::min(record.lowest_drive_threshold, params.threshold_temp.get());
    }
}

void describe_alarms(sample_box &record, const sas_local_alarm_data &alarms)
{
    record.flags |=
        bit_if<u16>(alarms.temp_status.has(TEMPERATURE_WARNING | TEMPERATURE_CRITICAL), SAMPLED_BOX_TOO_WARM);
    record.valid_alarm_bits = alarms.valid_alarm_bits.bits;
    record.alarm_status = alarms.alarm_status.bits;
    record.temperature_status = alarms.temp_status.bits;
    record.fan_status = bit_if<u8>(alarms.alarm_status.has(ALARM_SOME_FANS), SAMPLED_SOME_FANS_FAILED) |
                        bit_if<u8>(alarms.alarm_status.has(ALARM_FANS), SAMPLED_ALL_FANS_FAILED);
}

void describe_box(sample_box &record, unsigned index)
{
    const box_record &box = sas_enclosure[index];
    record.box = static_cast<u16>(index);
    record.flags = bit_if<u16>(box.external, SAMPLED_BOX_EXTERNAL);
    record.bay_count = u16{box.bay_count};
    record.box_on_port = box.box_on_port;
    record.backplane_id = box.external ? u16{0} : u16{box.i2c_drive_bp_id};
    board_connector_name_to_qv_format(record.connector, box.connector_name);
    describe_warmth(record, index);
    if (box.alarm_data)
        describe_alarms(record, *box.alarm_data);

    if (box.protocol == BOX_SES && box.drive < MAX_DRIVES) {
        const drive_parms &processor = drive_params[box.drive];
        memcpy(record.product, processor.inquiry_data.product, sizeof(record.product));
        memcpy(record.serial_number, processor.serial_number, sizeof(record.serial_number));
        memcpy(record.revision, processor.inquiry_data.revision, sizeof(record.revision));
    }
}

u16 status_of(unsigned drive)
{
    const drive_parms &params = drive_params[drive];
    const bool replaced = global_ris && global_ris->array_config.drive_status[drive] == DRIVE_STATUS_REPLACED;
    const bool still = !params.drive_present || params.drive_spin_state == DRIVE_SPUN_DOWN;

    return bit_if<u16>(params.drive_present, SAMPLED_DRIVE_PRESENT) |
           bit_if<u16>(params.non_disk_device_present, SAMPLED_DRIVE_NON_DISK) |
           bit_if<u16>(configured(drive), SAMPLED_DRIVE_CONFIGURED) | bit_if<u16>(spared(drive), SAMPLED_DRIVE_SPARE) |
           bit_if<u16>(drive_is_in_expanding_unit(drive), SAMPLED_DRIVE_EXPANDING) |
           bit_if<u16>(drive_being_rebuilt(drive), SAMPLED_DRIVE_REBUILDING) |
           bit_if<u16>(replaced, SAMPLED_DRIVE_REPLACED) | bit_if<u16>(params.overheated, SAMPLED_DRIVE_OVERHEATED) |
           bit_if<u16>(still, SAMPLED_DRIVE_NOT_SPINNING) |
           bit_if<u16>(params.mp_live.smart_errors, SAMPLED_DRIVE_PREDICTS_FAILURE) |
           bit_if<u16>(pal_device(drive).External, SAMPLED_DRIVE_EXTERNAL);
}

void describe_health(sample_drive &record, unsigned drive)
{
    const drive_parms &params = drive_params[drive];
    record.status = status_of(drive);
    record.failure_reason = code_of(last_failure_reason_of(drive));
    record.temperature = params.drive_present ? params.current_temp.get() : TEMPERATURE_UNKNOWN;
    record.threshold_temperature = params.threshold_temp;
    record.max_temperature = params.max_temp;
    record.hard_read_errors = params.mp_live.rd_errs_hard.get();
    record.hard_write_errors = params.mp_live.wr_errs_hard.get();
    record.service_minutes = params.mp_live.service_minutes.get();
    if (global_ris)
        record.erase_progress = erase_adjust_percent_complete({global_ris->disk.erase[drive]}).bits;
}

void describe_drive(sample_drive &record, unsigned drive)
{
    const drive_parms &params = drive_params[drive];
    const PALDeviceInfo &device = pal_device(drive);
    record.drive = static_cast<u16>(drive);
    memcpy(record.vendor, params.inquiry_data.vendor, sizeof(record.vendor));
    memcpy(record.product, params.inquiry_data.product, sizeof(record.product));
    memcpy(record.serial_number, params.serial_number, sizeof(record.serial_number));
    get_device_revision(drive, record.revision, sizeof(record.revision));
    record.device_type = device.DeviceType;
    record.blocks = params.blocks.get();
    record.block_bytes = static_cast<u16>(std::min<u32>(params.block_size, UINT16_MAX));

    record.array = drive_to_array[drive];
    record.box = params.box_index.get();
    record.bay = params.phys_bay_in_box.get();
    record.i2c_box_number = params.i2c_box_number;
    record.backplane_id = params.i2c_drive_bp_id.get();
    for (unsigned phy = 0; phy < count_of(record.link_rate) && device.DevPresStatus; phy++)
        record.link_rate[phy] = device.NegLinkRate[phy];
    describe_health(record, drive);
}

// ---- The sections. Each returns its length.

u32 empty_section(u8 *start)
{
    store_le32(start, EMPTY_SECTION_BYTES);
    return EMPTY_SECTION_BYTES;
}

u32 controller_section(u8 *start, u32 asked)
{
    if (!(asked & SAMPLE_CONTROLLER))
        return empty_section(start);
    describe_controller(*reinterpret_cast<sample_controller *>(start));
    return sizeof(sample_controller);
}

template <typename Record, typename Wanted>
u32 list_section(u8 *start, unsigned indexes, void (*describe)(Record &, unsigned), Wanted wanted)
{
    auto *records = reinterpret_cast<Record *>(start + sizeof(sample_list));
    u16 count = 0;
    for (unsigned index = 0; index < indexes; index++)
        if (wanted(index))
            describe(records[count++], index);
    if (count == 0)
        return empty_section(start);

    const auto bytes = static_cast<u32>(sizeof(sample_list) + count * sizeof(Record));
    *reinterpret_cast<sample_list *>(start) = {bytes, count, sizeof(Record)};
    return bytes;
}

// Under the lock, so that the sections agree with each other.
u32 take_sample(u8 *start, u32 asked)
{
    interrupts_off lock;
    u32 used = sizeof(sample_header);
    used += controller_section(start + used, asked);
    used += list_section(start + used, MAX_UNITS, describe_volume,
                         [=](unsigned unit) { return (asked & SAMPLE_VOLUMES) && unit_in_use(unit); });
    used += list_section(start + used, MAX_BOXES, describe_box, [=](unsigned box) {
        const u32 kind = sas_enclosure[box].external ? SAMPLE_EXTERNAL_BOXES : SAMPLE_INTERNAL_BOXES;
        return (asked & kind) && sas_enclosure[box].present;
    });
    used += list_section(start + used, MAX_DRIVES, describe_drive, [=](unsigned drive) {
        const u32 kind = pal_device(drive).External ? SAMPLE_EXTERNAL_DRIVES : SAMPLE_INTERNAL_DRIVES;
        return (asked & kind) && (device_is_present(drive) || configured(drive));
    });
    return used;
}

}  // namespace

handler_result bmic_initiate_period_sampling(logical_request *lreq)
{
    const u32 asked = lreq->block & SAMPLING_KNOWN_BITS;
    periodic_sampling_configure(asked);
    const auto room = static_cast<u32>(std::min<u64>(command_data_bytes(lreq), SAMPLE_MOST_BYTES));
    if (room == 0)
        return HANDLER_FINISHED;

    const owned_buffer reply = heap_buffer(SAMPLE_MOST_BYTES);
    u32 used = take_sample(reply, asked);
    if (asked & SAMPLE_HEALTH_STREAM) {
        stream_section section = bb_com_setup_buffer(reply + used, room - std::min(used, room));
        fill_bb_data(section);
        used += section.length();
    }

    const u16 flags =
        bit_if<u16>(used > room, SAMPLE_WAS_CUT) | bit_if<u16>(host_background_paused, SAMPLE_BACKGROUND_PAUSED);
    reply.as<sample_header>() = {.format = SAMPLE_FORMAT, .flags = flags, .parameter = asked, .used_bytes = used};
    periodic_sampling_reset_timer();
    return finish_with_buffer(lreq, reply, room);
}

}  // namespace tarvo
