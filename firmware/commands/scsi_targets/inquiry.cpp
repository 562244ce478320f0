// INQUIRY and its pages, READ CAPACITY, REQUEST SENSE and the device identifier.
#include "firmware/commands/scsi_targets/inquiry.h"

#include "firmware/board/hal_varkel/hal.h"
#include "firmware/board/hw/board/board.h"
#include "firmware/board/nvram/manufacturing.h"
#include "firmware/commands/parse/ciss_transport.h"
#include "firmware/commands/scsi_targets/replies.h"
#include "firmware/commands/scsi_targets/scsi_target.h"
#include "firmware/drives/core/sg.h"
#include "firmware/drives/drive/host_direct.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/host_transport.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/rtos_lin/rtos.h"
#include "firmware/runtime/version.h"
#include "firmware/volumes/ris/save_ris.h"

#include <algorithm>
#include <cstring>

namespace tarvo {
namespace {

struct inquiry_cdb {
    u8 opcode;
    u8 flags;
    u8 page_code;
    be16 allocation_length;
};

constexpr u8 INQUIRY_REMOVABLE = 0x80;
constexpr u8 VERSION_SCSI_2 = 2;
constexpr u8 VERSION_SPC_3 = 5;
constexpr u8 FORMAT_2_HIERARCHICAL = 0x12;
constexpr u8 INQUIRY_MULTI_PORT = 0x10;
constexpr u8 INQUIRY_COMMAND_QUEUEING = 0x02;

struct standard_inquiry {
    u8 peripheral;
    u8 removable;
    u8 version = VERSION_SPC_3;
    u8 response_format = FORMAT_2_HIERARCHICAL;
    u8 additional_length = sizeof(standard_inquiry) - offsetof(standard_inquiry, features);
    u8 features;
    u8 ports;
    u8 queueing = INQUIRY_COMMAND_QUEUEING;
    char vendor[8];
    char product[16];
    char revision[4];
    char chip_revision;
    u8 reserved[19];
};
static_assert(sizeof(standard_inquiry) == 56);

// ---- The pages of vital product data, each without the header that they all have.

struct vpd_header {
    u8 peripheral;
    u8 page_code;
    be16 page_length;
};

struct serial_number_page {
    char text[BOARD_SERIAL_NUMBER_CHARS];
    u8 terminator;
};

enum : u8 { CODE_SET_BINARY = 1, CODE_SET_ASCII = 2 };
enum : u8 { DESIGNATOR_VENDOR_SPECIFIC = 0, DESIGNATOR_NAA = 3 };

template <typename Value>
struct designator {
    u8 code_set;
    u8 type;
    u8 reserved;
    u8 length = sizeof(Value);
    Value value;
};

template <typename Name>
struct identification_page {
    designator<Name> name;
    designator<le32> unit = {.code_set = CODE_SET_BINARY, .type = DESIGNATOR_VENDOR_SPECIFIC};
};
static_assert(sizeof(identification_page<serial_number_page>) == 28);

constexpr u32 MAX_TRANSFER_BLOCKS = 0xFFFF;

struct block_limits_page {
    u8 reserved_4[2];
    be16 optimal_granularity;
    be32 maximum_transfer;
    be32 optimal_transfer;
    u8 reserved_16[48];
};
static_assert(sizeof(block_limits_page) == 60);

constexpr u16 ROTATION_NOT_REPORTED = 0;
constexpr u16 ROTATION_SOLID_STATE = 1;

struct block_characteristics_page {
    be16 rotation_rate;
    u8 reserved[58];
};

struct geometry_page {
    be16 cylinders;
    u8 heads;
    u8 sectors_per_track;
    u8 fault_tolerance;
    u8 reserved[3];
};

constexpr u8 OFFLOAD_CONFIGURED = 0x01;
constexpr u8 OFFLOAD_ENABLED = 0x02;

struct offload_page {
    u8 flags;
    u8 reserved[3];
};

struct status_page {
    volume_state_code state;
    u8 reserved[3];
    be32 state_bits;
};

constexpr u8 volume_pages[] = {VPD_SUPPORTED_PAGES, VPD_SERIAL_NUMBER,         VPD_DEVICE_IDENTIFICATION,
                               VPD_BLOCK_LIMITS,    VPD_BLOCK_CHARACTERISTICS, VPD_VOLUME_GEOMETRY,
                               VPD_VOLUME_OFFLOAD,  VPD_VOLUME_STATUS};
constexpr u8 controller_pages[] = {VPD_SUPPORTED_PAGES, VPD_SERIAL_NUMBER, VPD_DEVICE_IDENTIFICATION};

const inquiry_cdb &inquiry_of(const logical_request *lreq)
{
    return *reinterpret_cast<const inquiry_cdb *>(lreq->cdb);
}

template <typename Page>
handler_result return_page(logical_request *lreq, const Page &page, u8 peripheral = SCSI_TYPE_DISK)
{
    const inquiry_cdb &cdb = inquiry_of(lreq);
    const vpd_header header = {peripheral, cdb.page_code, sizeof(page)};
    u8 reply[sizeof(header) + sizeof(page)];
    memcpy(reply, &header, sizeof(header));
    memcpy(reply + sizeof(header), &page, sizeof(page));
    return scsi_return_data(lreq, reply, sizeof(reply), cdb.allocation_length);
}

handler_result return_standard_data(logical_request *lreq, standard_inquiry data)
{
    scsi_strncpy(data.revision, fw_version_string, sizeof(data.revision));
    return scsi_return_data(lreq, &data, sizeof(data), inquiry_of(lreq).allocation_length);
}

handler_result refuse_page_code(logical_request *lreq)
{
    constexpr u8 page_code_offset = offsetof(CommandList_struct, Cdb) + offsetof(inquiry_cdb, page_code);
    if (lreq->host.transport == HOST_TRANSPORT_CISS)
        BuildInvalidCISSCmdInfo(nullptr, lreq->host.parent, page_code_offset, 1, inquiry_of(lreq).page_code);
    return scsi_refuse(lreq, ASC_INVALID_FIELD_IN_CDB);
}

serial_number_page board_serial_number()
{
    serial_number_page page = {};
    scsi_strncpy(page.text, get_board_serial_number(), sizeof(page.text));
    return page;
}

// ---- A volume.

u8 volume_peripheral(unsigned unit, const logical_data *volume)
{
    if (unit >= MAX_UNITS)
        return SCSI_QUALIFIER_NOT_SUPPORTED | SCSI_TYPE_UNKNOWN;
    switch (volume ? volume->volume_state.get() : VOL_UNUSED) {
    case VOL_FAILED:
    case VOL_UNUSED:
    case VOL_WRONG_REPLACE:
    case VOL_LOOSE_CABLE:
    case VOL_NOT_AVAILABLE:
        return SCSI_QUALIFIER_NOT_CONNECTED | SCSI_TYPE_DISK;
    default:
        return SCSI_TYPE_DISK;
    }
}

standard_inquiry volume_standard_data(unsigned unit, const logical_data *volume)
{
    standard_inquiry data = {.peripheral = volume_peripheral(unit, volume)};
    if (volume && volume->bios_disable & BIOS_REMOVABLE)
        data.removable = INQUIRY_REMOVABLE;
    scsi_strncpy(data.vendor, "QV", sizeof(data.vendor));
    scsi_strncpy(data.product, "LOGICAL VOLUME", sizeof(data.product));
    return data;
}

auto volume_identification(unsigned unit, const logical_data *volume)
{
    identification_page<decltype(volume->page_83_data)> page = {{.code_set = CODE_SET_BINARY, .type = DESIGNATOR_NAA}};
    memcpy(page.name.value, volume->page_83_data, sizeof(page.name.value));
    page.unit.value = unit;
    return page;
}

block_characteristics_page volume_characteristics(const logical_data *volume)
{
    const drive_type_rule rule = volume->drive_type_mix_allowance;
    const bool solid_state = rule == DRIVE_RULE_SSD || rule == DRIVE_RULE_SAS_SSD || rule == DRIVE_RULE_SATA_SSD;
    return {.rotation_rate = solid_state ? ROTATION_SOLID_STATE : ROTATION_NOT_REPORTED};
}

geometry_page volume_geometry(const logical_data *volume)
{
    const parameter_table &table = volume->drive_parameter_table;
    return {table.cylinders_shuffled.get(), table.heads, table.sectors_per_track, volume->fault_tolerance_mode};
}

offload_page volume_offload(unsigned unit)
{
    offload_page page = {};
    if (is_raid_offload_configured(unit))
        page.flags |= OFFLOAD_CONFIGURED;
    if (is_vol_accel_io_path_enabled(unit))
        page.flags |= OFFLOAD_ENABLED;
    return page;
}

status_page volume_status(unsigned unit, const logical_data *volume)
{
    status_page page = {};
    u32 state_bits = 0;
    get_unit_status(unit, &page.state, nullptr, &state_bits, volume);
    page.state_bits = state_bits;
    return page;
}

handler_result return_volume_page(logical_request *lreq, const logical_data *volume)
{
    switch (inquiry_of(lreq).page_code) {
    case VPD_SUPPORTED_PAGES:
        return return_page(lreq, volume_pages);
    case VPD_SERIAL_NUMBER:
        return return_page(lreq, board_serial_number());
    case VPD_DEVICE_IDENTIFICATION:
        return return_page(lreq, volume_identification(lreq->unit, volume));
    case VPD_BLOCK_LIMITS:
        return return_page(lreq, block_limits_page{.optimal_granularity = volume->distribution_factor,
                                                   .maximum_transfer = MAX_TRANSFER_BLOCKS,
                                                   .optimal_transfer = volume->blocks_per_row});
    case VPD_BLOCK_CHARACTERISTICS:
        return return_page(lreq, volume_characteristics(volume));
    case VPD_VOLUME_GEOMETRY:
        return return_page(lreq, volume_geometry(volume));
    case VPD_VOLUME_OFFLOAD:
        return return_page(lreq, volume_offload(lreq->unit));
    case VPD_VOLUME_STATUS:
        return return_page(lreq, volume_status(lreq->unit, volume));
    default:
        return refuse_page_code(lreq);
    }
}

handler_result scsi_VolumeInquiry(logical_request *lreq)
{
    const inquiry_cdb &cdb = inquiry_of(lreq);
    const logical_data *volume = get_logical_data(lreq->unit);

    // A unit without a volume says so in its standard data, whatever it is asked for.
    if (volume && volume->in_use()) {
        if (cdb.flags & INQUIRY_EVPD)
            return return_volume_page(lreq, volume);
        if (cdb.page_code != 0)
            return refuse_page_code(lreq);
    }
    return return_standard_data(lreq, volume_standard_data(lreq->unit, volume));
}

// ---- The controller.

standard_inquiry controller_standard_data()
{
    standard_inquiry data = {.peripheral = SCSI_TYPE_RAID_CONTROLLER, .ports = INQUIRY_MULTI_PORT};
    if (HAL_cfg_table && HAL_cfg_table->driver_support & CISS_DRIVER_LONG_TIMEOUTS)
        data.version = VERSION_SCSI_2;
    memcpy(data.vendor, board_vendor_id(), sizeof(data.vendor));
    memcpy(data.product, board_product_id(), sizeof(data.product));
    data.chip_revision = static_cast<char>('A' + asic_version);
    return data;
}

handler_result scsi_ControllerInquiry(logical_request *lreq)
{
    const inquiry_cdb &cdb = inquiry_of(lreq);
    if (!(cdb.flags & INQUIRY_EVPD))
        return cdb.page_code == 0 ? return_standard_data(lreq, controller_standard_data()) : refuse_page_code(lreq);

    switch (cdb.page_code) {
    case VPD_SUPPORTED_PAGES:
        return return_page(lreq, controller_pages, SCSI_TYPE_RAID_CONTROLLER);
    case VPD_SERIAL_NUMBER:
        return return_page(lreq, board_serial_number(), SCSI_TYPE_RAID_CONTROLLER);
    case VPD_DEVICE_IDENTIFICATION:
        return return_page(lreq, identification_page<serial_number_page>{
                                     {.code_set = CODE_SET_ASCII, .value = board_serial_number()}});
    default:
        return refuse_page_code(lreq);
    }
}

// ---- Capacity.

// Asks for the end of a stretch of fast blocks, which a volume doesn't have.
constexpr u8 PARTIAL_MEDIUM_INDICATOR = 0x01;

struct read_capacity_10_cdb {
    u8 opcode;
    u8 reserved_1;
    be32 lba;
    u8 reserved_6[2];
    u8 flags;
};

struct read_capacity_16_cdb {
    u8 opcode;
    u8 service_action;
    be64 lba;
    be32 allocation_length;
    u8 flags;
};

u64 last_lba(const logical_data *volume)
{
    return (volume->blocks_on_volume >> volume->blk_size_shift_factor) - 1;
}

u32 block_length(const logical_data *volume)
{
    return BLOCK_BYTES << volume->blk_size_shift_factor;
}

u8 physical_block_exponent(const logical_data *volume)
{
    constexpr u8 EXPONENT_MASK = 0x0F;

    u8 largest = 0;
    for (unsigned slot = 0; slot < volume->physical_drive_count; slot++) {
        const unsigned drive = volume->occupant(slot);
        if (drive < MAX_DRIVES && drive_params[drive].drive_present)
            largest = std::max(largest, drive_params[drive].physical_block_size_shift_factor.get());
    }
    return largest & EXPONENT_MASK;
}

// ---- The device identifier.

struct maintenance_cdb {
    u8 opcode;
    u8 service_action;
    u8 reserved[4];
    be32 length;
};

// The number is taken in one byte order and reported in the other. Tools rely on both.
struct identifier_to_set {
    le32 number;
    char label[sizeof(logical::volume_label)];
};

struct reported_identifier {
    be32 length = sizeof(identifier_to_set);
    be32 number;
    char label[sizeof(logical::volume_label)];
};
static_assert(sizeof(reported_identifier) == 72);

// The volume, when the command is for one and `fields_valid`; else null, with the command refused.
logical_data *volume_for_service_action(logical_request *lreq, u8 service_action, bool fields_valid = true)
{
    if (is_for_controller(lreq) || ((lreq->cdb[1] & SCSI_SERVICE_ACTION_MASK) == service_action && fields_valid))
        return volume_or_refuse(lreq);
    host_set_check_condition(&lreq->host, SENSE_ILLEGAL_REQUEST, ASC_INVALID_FIELD_IN_CDB, ASCQ_NONE);
    return nullptr;
}

}  // namespace

handler_result scsi_Inquiry(logical_request *lreq)
{
    return is_for_controller(lreq) ? scsi_ControllerInquiry(lreq) : scsi_VolumeInquiry(lreq);
}

handler_result scsi_ReadCapacity(logical_request *lreq)
{
    const auto &cdb = *reinterpret_cast<const read_capacity_10_cdb *>(lreq->cdb);
    const logical_data *volume = volume_or_refuse(lreq);
    if (!volume)
        return HANDLER_FINISHED;
    if (cdb.flags & PARTIAL_MEDIUM_INDICATOR || cdb.lba != 0)
        return scsi_refuse(lreq, ASC_INVALID_FIELD_IN_CDB);

    const capacity_10 reply = {static_cast<u32>(std::min<u64>(last_lba(volume), UINT32_MAX)), block_length(volume)};
    return scsi_return_data(lreq, &reply, sizeof(reply), sizeof(reply));
}

handler_result scsi_ServiceActionIn(logical_request *lreq)
{
    const auto &cdb = *reinterpret_cast<const read_capacity_16_cdb *>(lreq->cdb);
    const logical_data *volume = volume_for_service_action(lreq, SCSI_SA_READ_CAPACITY_16);
    if (!volume)
        return HANDLER_FINISHED;
    if (cdb.flags & PARTIAL_MEDIUM_INDICATOR || cdb.lba != 0)
        return scsi_refuse(lreq, ASC_INVALID_FIELD_IN_CDB);

    const capacity_16 reply = {.last_block = last_lba(volume),
                               .block_bytes = block_length(volume),
                               .physical_exponent = physical_block_exponent(volume)};
    return scsi_return_data(lreq, &reply, sizeof(reply), cdb.allocation_length);
}

// Every error has gone out with the command that met it, so there is never anything left to tell.
handler_result scsi_RequestSense(logical_request *lreq)
{
    u8 reply[round_up(sizeof(fixed_sense), sizeof(u32))] = {};
    build_internal_scsi_response_data(reply, SENSE_NO_SENSE, ASC_NONE, ASCQ_NONE);
    return scsi_return_data(lreq, reply, sizeof(reply), sizeof(reply));
}

handler_result scsi_MaintenanceIn(logical_request *lreq)
{
    const auto &cdb = *reinterpret_cast<const maintenance_cdb *>(lreq->cdb);
    if (!volume_for_service_action(lreq, SCSI_SA_REPORT_DEVICE_IDENTIFIER))
        return HANDLER_FINISHED;

    const logical *entry = unit_entry(lreq->unit);
    reported_identifier reply = {.number = entry->volume_identifier};
    memcpy(reply.label, entry->volume_label, sizeof(reply.label));
    return scsi_return_data(lreq, &reply, sizeof(reply), cdb.length);
}

handler_result scsi_MaintenanceOut(logical_request *lreq)
{
    const auto &cdb = *reinterpret_cast<const maintenance_cdb *>(lreq->cdb);
    identifier_to_set identifier = {};
    if (!volume_for_service_action(lreq, SCSI_SA_SET_DEVICE_IDENTIFIER, cdb.length == sizeof(identifier)))
        return HANDLER_FINISHED;
    if (IoPathVars.abnormal_volume_state)  // the identifier could not be saved
        return scsi_check_condition(lreq, SENSE_NOT_READY, ASC_NOT_READY);
    MEM_SGHostCopy(lreq, &identifier, sizeof(identifier), 0, SGCOPY_FROM_HOST);

    interrupts_off lock;
    logical *entry = unit_entry(lreq->unit);
    entry->volume_identifier = identifier.number;
    memcpy(entry->volume_label, identifier.label, sizeof(entry->volume_label));
    save_ris_and_wait();
    return HANDLER_FINISHED;
}

}  // namespace tarvo
