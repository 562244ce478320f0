#include "tests/support/command_generator.h"

#include <algorithm>
#include <cstring>
#include <ranges>

#include "firmware/protocol/bmic/blink_record.h"
#include "firmware/protocol/bmic/cache_status.h"
#include "firmware/protocol/bmic/component_buffers.h"
#include "firmware/protocol/bmic/csmi.h"
#include "firmware/protocol/bmic/diagnostics.h"
#include "firmware/protocol/bmic/erase_buffer.h"
#include "firmware/protocol/bmic/fault_buffers.h"
#include "firmware/protocol/bmic/flush_cache_buffer.h"
#include "firmware/protocol/bmic/identify_controller_reply.h"
#include "firmware/protocol/bmic/identify_physical_drive_reply.h"
#include "firmware/protocol/bmic/monitor_replies.h"
#include "firmware/protocol/bmic/nvram_buffers.h"
#include "firmware/protocol/bmic/opcodes.h"
#include "firmware/protocol/bmic/performance_record.h"
#include "firmware/protocol/bmic/wellness.h"
#include "firmware/protocol/devices/scsi.h"
#include "firmware/protocol/events.h"
#include "firmware/protocol/firmware_package.h"
#include "firmware/protocol/lun_reports.h"
#include "firmware/protocol/management_processor/sample.h"
#include "firmware/protocol/management_processor/window.h"
#include "firmware/records/io_path.h"
#include "host/cache.h"
#include "host/drive_firmware.h"
#include "host/management.h"
#include "tests/support/hex_images.h"
#include "tests/support/pic_images.h"
#include "tests/support/window_calls.h"

namespace tarvo::test {
namespace {

constexpr size_t LONGEST_BUFFER = 64 * KiB;
constexpr u8 LOCAL_NVRAM_HANDLE = 7;

// ---- What a command means

struct meaning {
    enum { message, to_volume, to_drive, to_controller, management } kind;
    u8 opcode = 0;
    unsigned target = 0;  // a unit or a drive
    block_range range{};
};

block_range range_in_cdb(const u8 *cdb)
{
    switch (cdb[0] >> 5) {
    case 0:
        return {load_be24(cdb + 1) & 0x1FFFFF, cdb[4] ? cdb[4] : 256u};
    case 4:
        return {load_be64(cdb + 2), load_be32(cdb + 10)};
    case 5:
        return {load_be32(cdb + 2), load_be32(cdb + 6)};
    default:
        return {load_be32(cdb + 2), load_be16(cdb + 7)};
    }
}

meaning meaning_of(const host_command &it)
{
    const ciss_lun &lun = it.request.lun;
    const u8 *cdb = it.request.Cdb;
    if (ciss_type_of(it.request.TypeAttrDir) == CISS_TYPE_MESSAGE)
        return {meaning::message};
    if (lun.mode() == CISS_ADDRESS_VOLUME)
        return cdb[0] == CISS_BMIC_EXT_READ || cdb[0] == CISS_BMIC_EXT_WRITE
                   ? meaning{meaning::management, cdb[1], lun[0]}
                   : meaning{meaning::to_volume, cdb[0], lun[0], range_in_cdb(cdb)};
    if (lun.names_physical_device())
        return {meaning::to_drive, cdb[0], lun[CISS_LUN_TARGET_BYTE]};
    if (cdb[0] == CISS_BMIC_READ || cdb[0] == CISS_BMIC_WRITE)
        return {meaning::management, cdb[6], cdb[1], {load_be32(cdb + 2), load_be16(cdb + 7)}};
    return {meaning::to_controller, cdb[0]};
}

// ---- What it would do

template <typename Layout>
Layout data_as(const host_command &it)
{
    Layout layout{};
    memcpy(&layout, it.data.data(), std::min(it.data.size(), sizeof(layout)));
    return layout;
}

// A command that needs data and comes without it has to be refused, whatever its job.
bool sends_data(const host_command &it)
{
    return (ciss_direction_of(it.request.TypeAttrDir) & CISS_XFER_WRITE) && !it.data.empty();
}

bool leaves_drive_alone(const host_command &it)
{
    switch (it.request.Cdb[0]) {
    case SCSI_WRITE_10:
    case SCSI_WRITE_BUFFER:
        return !sends_data(it);
    case SCSI_TEST_UNIT_READY:
    case SCSI_REQUEST_SENSE:
    case SCSI_READ_6:
    case SCSI_INQUIRY:
    case SCSI_MODE_SENSE_6:
    case SCSI_READ_CAPACITY_10:
    case SCSI_READ_10:
    case SCSI_VERIFY_10:
    case SCSI_SYNCHRONIZE_CACHE_10:
    case SCSI_LOG_SENSE:
    case SCSI_MODE_SENSE_10:
    case SCSI_READ_16:
    case SCSI_SERVICE_ACTION_IN:
    case SCSI_REPORT_LUNS:
    case SCSI_READ_12:
        return true;
    default:
        return false;
    }
}

bool leaves_volume_alone(const host_command &it, const meaning &what, protected_volume kept)
{
    if (what.opcode == BMIC_RESET_CONTROLLER)
        return false;
    if (!sends_data(it))
        return true;

    const bool is_protected = what.target == kept.unit;
    switch (what.opcode) {
    case BMIC_SET_CONFIG:
        return !is_protected;
    case BMIC_SPLIT_RESYNC:
        return !is_protected && data_as<config_buffer>(it).split_volume_number != kept.unit;
    case BMIC_REORDER_UNITS: {
        const auto asked = data_as<reorder_units_request>(it);
        return asked.offset_to_list == 0 && asked.old_unit[kept.unit] == kept.unit;
    }
    case BMIC_FAIL_DRIVE:
        return data_as<u8>(it) >= kept.first_drives;
    case BMIC_MARK_BAD_SECTOR:
        return data_as<mark_bad_buffer>(it).drive >= kept.first_drives;
    case BMIC_INJECT_FAULTS: {
        const auto asked = data_as<inject_faults_buffer>(it);
        return asked.fault_flags == 0 && (asked.drive_bitmap[0] & ((1u << kept.first_drives) - 1)) == 0;
    }
    case BMIC_CLEAR_CONFIG:
        return !(data_as<clear_config_buffer>(it).action_bits & CLEAR_VOLUMES);
    case BMIC_FLUSH_CACHE:
        return data_as<flush_cache_buffer>(it).system_power_action == POWER_ACTION_NONE;
    case BMIC_SET_CTLR_PARAMS:
        return !kept.loses_power ||
               !(data_as<controller_parameter_buffer>(it).drive_cfg_flags & DRIVE_CFG_WRITE_CACHE_ON.bits);
    case BMIC_SET_DIAGS_OPTIONS: {
        // All other options have the controller lie to its host, or give up what protects the data.
        const diags_flags harmless = DIAGS_NO_SURFACE_ANALYSIS | DIAGS_NO_REMAP_ON_READ | DIAGS_QUEUE_DEPTH |
                                     DIAGS_AUTO_EVENTS | DIAGS_READ_COPY_0 | DIAGS_READ_COPY_1;
        return (data_as<le32>(it) & ~harmless.bits) == 0;
    }
    case BMIC_CLI_PASS_THRU:
        return std::string_view(reinterpret_cast<const char *>(it.data.data()), it.data.size()).starts_with("show ");
    default:
        return true;
    }
}

bool is_fair(const host_command &it, protected_volume kept)
{
    const meaning what = meaning_of(it);
    switch (what.kind) {
    case meaning::message:
        return it.request.Cdb[0] != CISS_MSG_RESET || it.request.Cdb[1] != CISS_RESET_CONTROLLER;
    case meaning::to_drive:
        return what.target >= kept.first_drives || leaves_drive_alone(it);
    case meaning::management:
        return leaves_volume_alone(it, what, kept);
    default:
        return what.opcode != SCSI_DROP_DEAD;
    }
}

// ---- Good commands

template <typename Layout>
bytes copy_of(const Layout &layout)
{
    const u8 *start = reinterpret_cast<const u8 *>(&layout);
    return {start, start + sizeof(layout)};
}

// For a machine with six disks: a volume on the first three, one on the next two, and a disk that nobody uses.
class good_commands {
public:
    explicit good_commands(unsigned other) : other_(other)
    {
        add_volume_commands();
        add_drive_commands();
        add_messages();
        add_senses();
        add_settings();
        add_orders();
        add_diagnostics();
    }

    explicit good_commands(const known_shelf &shelf) : other_(0) { add_shelf_commands(shelf); }

    std::vector<host_command> all;

private:
    host_command &add(const char *name, const host::lun_address &lun, const bytes &cdb, u8 direction, bytes data)
    {
        host_command &it = all.emplace_back(host_command{.name = name, .data = std::move(data)});
        std::ranges::copy(lun, it.request.lun.bytes);
        std::ranges::copy(cdb, it.request.Cdb);
        it.request.CdbLength = static_cast<u8>(cdb.size());
        it.request.TypeAttrDir = ciss_type_attr_dir(CISS_TYPE_COMMAND, CISS_ATTR_SIMPLE, direction);
        return it;
    }

    void read(const char *name, const host::lun_address &lun, const bytes &cdb, size_t length)
    {
        add(name, lun, cdb, length ? CISS_XFER_READ : CISS_XFER_NONE, bytes(length));
    }

    void write(const char *name, const host::lun_address &lun, const bytes &cdb, size_t length)
    {
        add(name, lun, cdb, CISS_XFER_WRITE, random_blocks(length / 512 + 1, length)).data.resize(length);
    }

    void add_volume_commands()
    {
        for (const unsigned unit : {0u, other_}) {
            const host::lun_address lun = host::volume_lun(unit);
            read("READ 6", lun, {SCSI_READ_6, 0, 0, 9, 4, 0}, 2048);
            read("READ 10", lun, {SCSI_READ_10, 0, 0, 0, 0, 30, 0, 0, 40, 0}, 40 * 512);
            read("READ 12", lun, {SCSI_READ_12, 0, 0, 0, 0, 1, 0, 0, 0, 2, 0, 0}, 1024);
            read("READ 16", lun, {SCSI_READ_16, 0, 0, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0, 17, 0, 0}, 17 * 512);
            write("WRITE 6", lun, {SCSI_WRITE_6, 0, 0, 9, 4, 0}, 2048);
            write("WRITE 10", lun, {SCSI_WRITE_10, 8, 0, 0, 0, 30, 0, 0, 40, 0}, 40 * 512);
            write("WRITE 12", lun, {SCSI_WRITE_12, 0, 0, 0, 0, 1, 0, 0, 0, 2, 0, 0}, 1024);
            write("WRITE 16", lun, {SCSI_WRITE_16, 0, 0, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0, 17, 0, 0}, 17 * 512);
            read("VERIFY 10", lun, {SCSI_VERIFY_10, 0, 0, 0, 0, 3, 0, 0, 90, 0}, 0);
            write("VERIFY 16", lun, {SCSI_VERIFY_16, VERIFY_COMPARE_ALL, 0, 0, 0, 0, 0, 0, 0, 3, 0, 0, 0, 8}, 4096);
            read("TEST UNIT READY", lun, {SCSI_TEST_UNIT_READY, 0, 0, 0, 0, 0}, 0);
            read("REQUEST SENSE", lun, {SCSI_REQUEST_SENSE, 0, 0, 0, 64, 0}, 64);
            read("INQUIRY", lun, {SCSI_INQUIRY, 0, 0, 0, 96, 0}, 96);
            for (const u8 page : {0x00, 0x80, 0x83, 0xB0, 0xB1, 0xC1, 0xC2, 0xC3})
                read("INQUIRY of a page", lun, {SCSI_INQUIRY, 1, page, 0, 255, 0}, 255);
            for (const u8 page : {0x3F, 0x19, 0x59})
                read("MODE SENSE 6", lun, {SCSI_MODE_SENSE_6, 0, page, 0, 192, 0}, 192);
            read("MODE SENSE 10", lun, {SCSI_MODE_SENSE_10, 0, 8, 0, 0, 0, 0, 1, 0, 0}, 256);
            read("READ CAPACITY", lun, {SCSI_READ_CAPACITY_10, 0, 0, 0, 0, 0, 0, 0, 0, 0}, 8);
            read("READ CAPACITY 16", lun, {SCSI_SERVICE_ACTION_IN, 0x10, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 32, 0, 0},
                 32);
            read("REPORT LUNS", lun, {SCSI_REPORT_LUNS, 0, 0, 0, 0, 0, 0, 0, 1, 0, 0, 0}, 256);
            read("SYNCHRONIZE CACHE", lun, {SCSI_SYNCHRONIZE_CACHE_10, 0, 0, 0, 0, 0, 0, 0, 0, 0}, 0);
            read("RESERVE", lun, {SCSI_RESERVE, 0, 0, 0, 0, 0}, 0);
            read("RELEASE", lun, {SCSI_RELEASE, 0, 0, 0, 0, 0}, 0);
            read("START UNIT", lun, {SCSI_START_STOP_UNIT, 0, 0, 0, 1, 0}, 0);
            read("REPORT IDENTIFIER", lun,
                 {SCSI_MAINTENANCE_IN, SCSI_SA_REPORT_DEVICE_IDENTIFIER, 0, 0, 0, 0, 0, 0, 0, 68, 0, 0}, 68);
            write("SET IDENTIFIER", lun,
                  {SCSI_MAINTENANCE_OUT, SCSI_SA_SET_DEVICE_IDENTIFIER, 0, 0, 0, 0, 0, 0, 0, 68, 0, 0}, 68);
        }
    }

    void add_drive_commands()
    {
        for (const unsigned drive : {1, 3, 5}) {
            const host::lun_address lun = host::drive_lun(drive);
            read("INQUIRY to a drive", lun, {SCSI_INQUIRY, 0, 0, 0, 96, 0}, 96);
            read("serial number of a drive", lun, {SCSI_INQUIRY, 1, 0x80, 0, 64, 0}, 64);
            read("READ from a drive", lun, {SCSI_READ_10, 0, 0, 0, 0, 7, 0, 0, 9, 0}, 9 * 512);
            read("MODE SENSE to a drive", lun, {SCSI_MODE_SENSE_6, 0, 8, 0, 32, 0}, 32);
            read("LOG SENSE to a drive", lun, {SCSI_LOG_SENSE, 0, 0x6F, 0, 0, 0, 0, 0, 64, 0}, 64);
            read("READ CAPACITY to a drive", lun, {SCSI_READ_CAPACITY_10, 0, 0, 0, 0, 0, 0, 0, 0, 0}, 8);
            read("START STOP to a drive", lun, {SCSI_START_STOP_UNIT, 0, 0, 0, 1, 0}, 0);
            read("IDENTIFY", lun, {SCSI_ATA_PASS_THROUGH_12, 0x08, 0x0E, 0, 1, 0, 0, 0, 0, 0xEC, 0, 0}, 512);
            write("ATA write", lun, {SCSI_ATA_PASS_THROUGH_12, 0x0A, 0x06, 0, 1, 0, 0, 0, 0x40, 0x35, 0, 0}, 512);
            write("WRITE to a drive", lun, {SCSI_WRITE_10, 0, 0, 0, 0, 7, 0, 0, 9, 0}, 9 * 512);
            write("WRITE BUFFER", lun, {SCSI_WRITE_BUFFER, 7, 0, 0, 0, 0, 0, 4, 0, 0}, 1024);
            add("MODE SELECT to a drive", lun, {SCSI_MODE_SELECT_6, 0x10, 0, 0, 24, 0}, CISS_XFER_WRITE,
                {0, 0, 0, 0, 8, 18, 4, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0});
            add("UNMAP", lun, {SCSI_UNMAP, 0, 0, 0, 0, 0, 0, 0, 24, 0}, CISS_XFER_WRITE,
                {0, 22, 0, 16, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 9, 0, 0, 0, 8, 0, 0, 0, 0});
        }
        for (const u8 form :
             {REPORT_PHYSICAL_PLAIN, REPORT_PHYSICAL_NODE_IDS, REPORT_PHYSICAL_DETAILS, REPORT_PHYSICAL_TOPOLOGY})
            read("REPORT PHYSICAL LUNS", {}, {CISS_REPORT_PHYSICAL_LUNS, form, 0, 0, 0, 0, 0, 0, 16, 0, 0, 0}, 4096);
        read("REPORT LOGICAL LUNS", {}, {CISS_REPORT_LOGICAL_LUNS, 1, 0, 0, 0, 0, 0, 0, 4, 0, 0, 0}, 1024);
    }

    void message(const char *name, const host::lun_address &lun, const bytes &cdb)
    {
        add(name, lun, cdb, CISS_XFER_NONE, {}).request.TypeAttrDir =
            ciss_type_attr_dir(CISS_TYPE_MESSAGE, CISS_ATTR_SIMPLE, CISS_XFER_NONE);
    }

    void add_messages()
    {
        message("no-op message", {}, {CISS_MSG_NO_OP});
        message("scan", {}, {CISS_MSG_SCAN, CISS_SCAN_ALL});
        message("reset of a bus", {}, {CISS_MSG_RESET, CISS_RESET_BUS, 0, 0, 0, 0, 0, 1});
        message("reset of a volume", host::volume_lun(0), {CISS_MSG_RESET, CISS_RESET_LUN});
        for (const unsigned drive : {0, 4}) {
            message("reset of a drive", host::drive_lun(drive), {CISS_MSG_RESET, CISS_RESET_TARGET});
            message("reset of a unit", host::drive_lun(drive), {CISS_MSG_RESET, CISS_RESET_LUN});
            message("reset of a nexus", host::drive_lun(drive), {CISS_MSG_RESET, CISS_RESET_NEXUS});
            for (const u8 function : {CISS_TMF_ABORT_TASK_SET, CISS_TMF_CLEAR_TASK_SET, CISS_TMF_QUERY_TASK_SET,
                                      CISS_TMF_QUERY_ASYNC_EVENT})
                message("task set management", host::drive_lun(drive), {CISS_MSG_TASK_MANAGEMENT, function});
            for (const u8 function : {CISS_TMF_ABORT_TASK, CISS_TMF_QUERY_TASK})
                for (const u8 slot : {0x10, 0x20, 0x30})
                    message("task management", host::drive_lun(drive),
                            {CISS_MSG_TASK_MANAGEMENT, function, 0, 0, slot});
        }
    }

    host_command &manage(const char *name, u8 form, u8 opcode, u32 parameter, bytes data, u8 unit = 0)
    {
        bytes cdb = {form, unit, 0, 0, 0, 0, opcode, 0, 0, 0};
        store_be32(&cdb[2], parameter);
        store_be16(&cdb[7], static_cast<u16>(data.size()));
        const u8 direction = data.empty() ? CISS_XFER_NONE : form == CISS_BMIC_READ ? CISS_XFER_READ : CISS_XFER_WRITE;
        return add(name, {}, cdb, direction, std::move(data));
    }

    void add_senses()
    {
        constexpr u32 DRIVE = 1 << 24;  // drive 1, where a parameter has one
        const struct {
            const char *name;
            u8 opcode;
            size_t length;
            u32 parameter = 0;
        } senses[] = {
            {"ID_UNIT", BMIC_ID_UNIT, sizeof(identify_unit_reply)},
            {"ID_UNIT_EXT", BMIC_ID_UNIT_EXT, sizeof(identify_unit_reply)},
            {"ID_CTLR", BMIC_ID_CTLR, sizeof(identify_controller_reply)},
            {"SENSE_UNIT_STATUS", BMIC_SENSE_UNIT_STATUS, sizeof(unit_status_reply)},
            {"SENSE_ORIG_UNIT_STATUS", BMIC_SENSE_ORIG_UNIT_STATUS, sizeof(unit_status_reply)},
            {"GET_SENSE_DATA", BMIC_GET_SENSE_DATA, 1088},
            {"ID_PHYS_DRIVE", BMIC_ID_PHYS_DRIVE, sizeof(identify_physical_drive_reply), DRIVE},
            {"SENSE_BLINKING", BMIC_SENSE_BLINKING, sizeof(blink_record)},
            {"GET_BP_INVENTORY", BMIC_GET_BP_INVENTORY, 1964},
            {"BMIC READ", BMIC_READ, 1, 5},
            {"READ_DRIVE_FW_UPDATE", BMIC_READ_DRIVE_FW_UPDATE, 4096, package_segment_parameter(5, 1, 1)},
            {"SENSE_DRIVE_FW_STATUS", BMIC_SENSE_DRIVE_FW_STATUS, 512, DRIVE},
            {"SENSE_LOCAL_NVRAM", BMIC_SENSE_LOCAL_NVRAM, 512},
            {"SENSE_FACTORY_NVRAM", BMIC_SENSE_FACTORY_NVRAM, 512},
            {"SENSE_CACHE_NVRAM", BMIC_SENSE_CACHE_NVRAM, 512},
            {"I2C_NVRAM_PASSTHRU", BMIC_I2C_NVRAM_PASSTHRU, 256, nvram_passthru_parameter(NVRAM_ID_LOCAL, false, 16)},
            {"SENSE_CONFIG", BMIC_SENSE_CONFIG, sizeof(config_buffer)},
            {"SENSE_ORIG_CONFIG", BMIC_SENSE_ORIG_CONFIG, sizeof(config_buffer)},
            {"SENSE_EXP_ABILITY", BMIC_SENSE_EXP_ABILITY, 116},
            {"SENSE_CTLR_PARAMS", BMIC_SENSE_CTLR_PARAMS, sizeof(controller_parameter_buffer)},
            {"SENSE_BUS_PARAMS", BMIC_SENSE_BUS_PARAMS, 1286, DRIVE},
            {"SENSE_SUBSYS", BMIC_SENSE_SUBSYS, 2048},
            {"CSMI_PASS_THRU", BMIC_CSMI_PASS_THRU, sizeof(csmi_phy_info), CSMI_GET_PHY_INFO},
            {"SENSE_SURFACE", BMIC_SENSE_SURFACE, 512},
            {"SENSE_MP_STATUS", BMIC_SENSE_MP_STATUS, sizeof(monitor_status_reply)},
            {"TAPE_INQ", BMIC_TAPE_INQ, 512},
            {"MON_PERF", BMIC_MON_PERF, sizeof(monitor_reply),
             monitor_parameter(1, MONITOR_LIVE, MONITOR_REFRESH | MONITOR_REPLY)},
            {"SENSE_TH_STATUS", BMIC_SENSE_TH_STATUS, sizeof(threshold_status_reply)},
            {"MP_PARAM_CTL", BMIC_MP_PARAM_CTL, sizeof(monitor_control_buffer), monitor_parameter(1, 0, 0)},
            {"DRV_ERRLOG", BMIC_DRV_ERRLOG, 4096, monitor_parameter(1, MONITOR_SAVED, 0)},
            {"PMS_READ", BMIC_PMS_READ, sizeof(pms_reply), PMS_READ_LONGER | PMS_READ_LONGEST},
            {"SENSE_CACHE", BMIC_SENSE_CACHE, sizeof(cache_status_reply)},
            {"GET_RAID_LAYOUT_MAP", BMIC_GET_RAID_LAYOUT_MAP, 4096},
            {"NOTIFY_ON_EVENT", BMIC_NOTIFY_ON_EVENT, sizeof(event_notify_record)},
            {"a kept event", BMIC_NOTIFY_ON_EVENT, sizeof(event_notify_record), NOTIFY_READ_LOG},
            {"ASYNC_EVENT_NOTIFY", BMIC_ASYNC_EVENT_NOTIFY, 8},
            {"SENSE_ERASE", BMIC_SENSE_ERASE, sizeof(erase_buffer)},
            {"a sensor", BMIC_FIRMWARE_DEBUG, 60, DEBUG_READ_SENSOR},
            {"a sensor's failures", BMIC_FIRMWARE_DEBUG, 4, DEBUG_SET_SENSOR_FAILURES},
            {"the memory", BMIC_FIRMWARE_DEBUG, 24, DEBUG_MEMORY},
            {"the links' rates", BMIC_FIRMWARE_DEBUG, 24, DEBUG_LINK_RATES},
            {"a drive's bandwidth", BMIC_FIRMWARE_DEBUG, 24, DEBUG_DRIVE_BANDWIDTH},
            {"SENSE_DIAGS_OPTIONS", BMIC_SENSE_DIAGS_OPTIONS, 4},
            {"OBEL_INIT", BMIC_OBEL_INIT, 512, 0x00410001},
            {"OBEL_INIT that asks for everything", BMIC_OBEL_INIT, SAMPLE_MOST_BYTES, SAMPLING_STATE_READY},
            {"PAL_PASS_THRU", BMIC_PAL_PASS_THRU, 512},
        };
        for (const auto &it : senses)
            manage(it.name, CISS_BMIC_READ, it.opcode, it.parameter, bytes(it.length));
        manage("SENSE_MIRROR_PAIRS", CISS_BMIC_READ, BMIC_SENSE_MIRROR_PAIRS, 0, bytes(sizeof(mirror_pairs_reply)),
               static_cast<u8>(other_));
        for (const u32 request : {CSMI_GET_LINK_ERRORS, CSMI_GET_SATA_SIGNATURE})
            manage("CSMI_PASS_THRU both ways", CISS_BMIC_WRITE, BMIC_CSMI_PASS_THRU, request, bytes(52))
                .request.TypeAttrDir = ciss_type_attr_dir(CISS_TYPE_COMMAND, CISS_ATTR_SIMPLE, CISS_XFER_BOTH);
        for (const u8 opcode : {BMIC_NOTIFY_ON_EVENT, BMIC_ASYNC_EVENT_NOTIFY})
            read("an event in the extended form", {},
                 {CISS_BMIC_EXT_READ, opcode, 0, 0, 0, 0, 0, NOTIFY_READ_LOG, 0, 0, 2, 0, 0, 0, 0, 0}, 512);
        manage("a direct read", CISS_BMIC_READ, BMIC_READ, 5, bytes(1), PHYSICAL_UNIT_FLAG | 5);
        for (host_command &it : all)  // the length of these counts blocks
            if (it.request.Cdb[6] == BMIC_READ && it.request.Cdb[0] == CISS_BMIC_READ)
                it.data.resize(512);
    }

    void add_settings()
    {
        const config_buffer config = host::sense_configuration(other_);
        config_buffer deleted = config;
        deleted.logical_unit_physical_drive_count = 0;
        config_buffer split = config;
        split.configuration_signature += 1;
        split.split_config_sig = config.configuration_signature + 1000;
        split.split_volume_number = 5;
        split.split_up_flags = SPLIT_MIRROR;
        split.fault_tolerance_mode = FT_RAID0;
        split.extended_drive_assignment_map = 1 << 4;
        split.logical_unit_physical_drive_count = 1;
        split.logical_unit_parity_drive_count = 0;
        config_buffer joined = config;
        joined.configuration_signature += 2;
        joined.split_config_sig = config.configuration_signature + 2000;
        joined.split_volume_number = 5;
        joined.split_up_flags = JOIN_MIRROR;
        const config_buffer moved = host::describe_volume({.level = host::raid_level::raid5,
                                                           .drives = {3, 4, 5},
                                                           .strip_blocks = 16,
                                                           .blocks = 400,
                                                           .unit = other_,
                                                           .offset = 0});
        config_buffer with_spare = config;
        with_spare.big_spare_assignment_map[0] = with_spare.extended_spare_assignment_map = 1 << 5;
        const struct {
            cache_settings settings;
            le64 uncached_units;
        } cache = {{.uncached_map_offset = sizeof(cache_settings),
                    .map_bits = MAX_UNITS,
                    .settings_length = sizeof(cache_settings)}};
        reorder_units_request order{};
        for (unsigned i = 0; i < std::size(order.old_unit); i++)
            order.old_unit[i] = static_cast<u8>(i);
        reorder_units_request other_order = order;
        std::swap(other_order.old_unit[other_], other_order.old_unit[4]);
        const bytes wellness = wellness_data({{"BD", {3, 1, 2}},
                                              {"PS", {4}},
                                              {"IV", {1, 0x80, 0, 0, 0, 0, 0, 0, 0, 0}},
                                              {"SN", {'a', 'b', 'c', 'd', 'e', 'f'}},
                                              {"TD", {0x12, 0x34, 0x56, 0, 0x11, 0x30, 0x20, 0x24}},
                                              {"ZZ", {}}});

        const bytes clearing(std::begin(MONITOR_CLEARING_TEXT), std::end(MONITOR_CLEARING_TEXT));

        const struct {
            const char *name;
            u8 opcode;
            bytes data;
            u32 parameter = 0;
        } settings[] = {
            {"SET_CONFIG", BMIC_SET_CONFIG, copy_of(config)},
            {"SET_CONFIG that deletes", BMIC_SET_CONFIG, copy_of(deleted)},
            {"SET_CONFIG that moves", BMIC_SET_CONFIG, copy_of(moved)},
            {"SET_CONFIG with a spare", BMIC_SET_CONFIG, copy_of(with_spare)},
            {"SPLIT_RESYNC", BMIC_SPLIT_RESYNC, copy_of(split)},
            {"SPLIT_RESYNC that joins", BMIC_SPLIT_RESYNC, copy_of(joined)},
            {"REORDER_UNITS", BMIC_REORDER_UNITS, copy_of(order)},
            {"REORDER_UNITS that swaps", BMIC_REORDER_UNITS, copy_of(other_order)},
            {"LABEL_UNIT", BMIC_LABEL_UNIT, bytes(sizeof(label_unit_request), 'x')},
            {"SET_SURFACE_DELAY", BMIC_SET_SURFACE_DELAY, bytes{30, 0, 0, 0}},
            {"SET_MP_DELAY", BMIC_SET_MP_DELAY, bytes{30, 0}},
            {"SET_CTLR_PARAMS", BMIC_SET_CTLR_PARAMS, copy_of(host::sense_parameters())},
            {"SET_CACHE", BMIC_SET_CACHE, copy_of(cache)},
            {"SET_MP_VALUES", BMIC_SET_MP_VALUES, bytes(sizeof(monitor_reply)), monitor_parameter(5, MONITOR_LIVE, 0)},
            {"MP_PARAM_CTL", BMIC_MP_PARAM_CTL, bytes(sizeof(monitor_control_buffer)),
             monitor_parameter(5, 0, 0, MONITOR_CONTROL_WRITE)},
            {"SET_DIAGS_OPTIONS", BMIC_SET_DIAGS_OPTIONS, copy_of(le32{DIAGS_NO_SURFACE_ANALYSIS.bits})},
            {"WRITE_WELLNESS", BMIC_WRITE_WELLNESS, wellness},
            {"I2C_NVRAM_PASSTHRU", BMIC_I2C_NVRAM_PASSTHRU, bytes(16, 0x5A),
             nvram_passthru_parameter(NVRAM_ID_LOCAL, true, 3000)},
            {"SET_FACTORY_NVRAM", BMIC_SET_FACTORY_NVRAM, bytes(FACTORY_NVRAM_BYTES, 0x5A)},
            {"override a sensor", BMIC_FIRMWARE_DEBUG, copy_of(debug_sensor_override{0, OVERRIDE_SET, 40}),
             DEBUG_OVERRIDE_SENSOR},
            {"SET_DRIVE_FW_STATUS", BMIC_SET_DRIVE_FW_STATUS, copy_of(le32{PACKAGE_SCHEDULED}), 5 << 24},
            {"SET_DRIVE_FW_STATUS of all", BMIC_SET_DRIVE_FW_STATUS, copy_of(le32{PACKAGE_HOLD_ALL}), 5 << 24},
            {"MON_PERF that clears", BMIC_MON_PERF, clearing, monitor_parameter(5, MONITOR_LIVE, MONITOR_CLEAR)},
            {"DRV_ERRLOG that clears", BMIC_DRV_ERRLOG, clearing, monitor_parameter(5, MONITOR_SAVED, MONITOR_CLEAR)},
        };
        for (const auto &it : settings)
            manage(it.name, CISS_BMIC_WRITE, it.opcode, it.parameter, it.data, static_cast<u8>(other_));

        const config_buffer added = host::describe_volume({.drives = {5}, .strip_blocks = 16, .blocks = 96, .unit = 6});
        manage("SET_CONFIG that creates", CISS_BMIC_WRITE, BMIC_SET_CONFIG, 0, copy_of(added), 6);
        manage("SET_CONFIG that deletes the new one", CISS_BMIC_WRITE, BMIC_SET_CONFIG, 0, copy_of(deleted), 6);
    }

    void add_orders()
    {
        blink_record blink{.duration = 50, .reply_length = sizeof(blink_record)};
        blink.basic_map[1] = BLINK_LOCATE;
        blink.basic_map[5] = BLINK_TEST_REWRITE;
        erase_buffer erase;
        erase.drives[5] = erase_word{}.with(static_cast<erase_state>(erase_action::start)).bits;
        erase_buffer no_erase;
        no_erase.drives[5] = erase_word{}.with(static_cast<erase_state>(erase_action::stop_or_clear)).bits;
        inject_faults_buffer faults{.time_to_first_error = 1, .error_types = INJECT_DEVICE_RESET};
        faults.drive_bitmap[0] = 1 << 4;
        const bytes package = host::lay_out(host::download_in_pieces(5, bytes(3000, 0x11), "NEW1"));
        const std::string line = "show version\n";
        const std::string module_image = pic_image(0x42);
        const std::string backplane_image = hex_image("Tully Backplane Type=1 Rev=", bytes(300, 0x77));
        const std::string carrier_image = hex_image("Vexal Carrier Type3 Image Rev=", bytes(300, 0x77), 0xFF);

        const struct {
            const char *name;
            u8 opcode;
            bytes data = {};
            u32 parameter = 0;
        } orders[] = {
            {"BLINK_DRIVE_LEDS", BMIC_BLINK_DRIVE_LEDS, copy_of(blink)},
            {"START_REBUILD", BMIC_START_REBUILD},
            {"BMIC WRITE", BMIC_WRITE, bytes(1), 3},
            {"WRITE_TO_MEDIA", BMIC_WRITE_TO_MEDIA, bytes(1), 3},
            {"WRITE_DRIVE_FW_UPDATE", BMIC_WRITE_DRIVE_FW_UPDATE, package, package_segment_parameter(5, 1, 1)},
            {"BYPASS_UNIT_STATE", BMIC_BYPASS_UNIT_STATE},
            {"ACCEPT_MEDIA", BMIC_ACCEPT_MEDIA},
            {"CLI_PASS_THRU", BMIC_CLI_PASS_THRU, {line.begin(), line.end()}},
            {"COMPONENT_FLASH of the module",
             BMIC_COMPONENT_FLASH,
             {module_image.begin(), module_image.end()},
             component_flash_parameter(COMPONENT_CACHE_MODULE, 0)},
            {"COMPONENT_FLASH",
             BMIC_COMPONENT_FLASH,
             {backplane_image.begin(), backplane_image.end()},
             component_flash_parameter(COMPONENT_BACKPLANE, 1)},
            {"COMPONENT_FLASH of a carrier",
             BMIC_COMPONENT_FLASH,
             {carrier_image.begin(), carrier_image.end()},
             component_flash_parameter(COMPONENT_CARRIER, 5)},
            {"CLEAR_CONFIG", BMIC_CLEAR_CONFIG, copy_of(clear_config_buffer{CLEAR_UNUSED_RECORDS, 5})},
            {"RESET_DEVICE", BMIC_RESET_DEVICE, {0, 1, 0, 0}},
            {"BKGND_DISABLE", BMIC_BKGND_DISABLE, {}, 1},
            {"BKGND_ENABLE", BMIC_BKGND_ENABLE},
            {"MON_PERF that saves", BMIC_MON_PERF, bytes(16), monitor_parameter(5, MONITOR_LIVE, MONITOR_SAVE)},
            {"PMS_START", BMIC_PMS_START},
            {"PMS_STOP", BMIC_PMS_STOP},
            {"FLUSH_CACHE", BMIC_FLUSH_CACHE, bytes(sizeof(flush_cache_buffer))},
            {"the end of a wait for events", BMIC_ASYNC_EVENT_NOTIFY},
            {"ERASE", BMIC_ERASE, copy_of(erase)},
            {"ERASE that stops", BMIC_ERASE, copy_of(no_erase)},
            {"FAIL_DRIVE", BMIC_FAIL_DRIVE, {4}},
            {"MARK_BAD_SECTOR", BMIC_MARK_BAD_SECTOR, copy_of(mark_bad_buffer{.drive = 4, .pblock = 20})},
            {"INJECT_FAULTS", BMIC_INJECT_FAULTS, copy_of(faults)},
        };
        for (const auto &it : orders)
            manage(it.name, CISS_BMIC_WRITE, it.opcode, it.parameter, it.data);
        manage("a direct write", CISS_BMIC_WRITE, BMIC_WRITE, 5, bytes(1), PHYSICAL_UNIT_FLAG | 5);
        for (host_command &it : all)
            if (it.request.Cdb[0] == CISS_BMIC_WRITE &&
                (it.request.Cdb[6] == BMIC_WRITE || it.request.Cdb[6] == BMIC_WRITE_TO_MEDIA))
                it.data = random_blocks(1, 77);
    }

    void diagnose(const char *name, u8 form, u16 sub_code, u8 function, u16 target, u16 parameter, bytes data)
    {
        const auto length = static_cast<u16>(data.size());
        host_command &it = manage(name, form, BMIC_DIAGS_PASS_THRU, 0, std::move(data));
        const diag_cdb cdb = {form, 0, target, parameter, BMIC_DIAGS_PASS_THRU, sub_code, function, length};
        memcpy(it.request.Cdb, &cdb, sizeof(cdb));
        it.request.CdbLength = sizeof(cdb);
    }

    void add_diagnostics()
    {
        for (const u16 code : {DIAG_SUPPORTED_TESTS, DIAG_RESULTS, DIAG_VERSION, DIAG_PCIE_INFO, DIAG_NOTHING,
                               DIAG_ECC_COUNT, DIAG_MESSAGE_COUNTS})
            diagnose("a diagnostic reply", CISS_BMIC_READ, code, 0, 0, 0, bytes(1152));
        for (const u8 function : {DEVICE_FIND_NEXT, DEVICE_INQUIRY, DEVICE_WWN, DEVICE_BUFFER, DEVICE_COUNT_ELEMENTS,
                                  DEVICE_ELEMENT_STATUS, DEVICE_BOX_DRIVE_MAP, DEVICE_BOX_EXPANDERS,
                                  DEVICE_PHYS_WITH_DRIVES, DEVICE_PHYS_AT_RATE, DEVICE_IO_MODULES, DEVICE_API_REVISION})
            diagnose("the device interface", CISS_BMIC_READ, DIAG_DEVICE_API, function, function == 0 ? DIAG_ALL : 2, 0,
                     bytes(60));
        for (const u8 function :
             {CARRIER_API_REGISTERS, CARRIER_API_VERIFY_AUTHENTICATION, CARRIER_API_ERROR, CARRIER_API_RESET})
            diagnose("the carrier interface", CISS_BMIC_READ, DIAG_CARRIER_API, function, 5, 0, bytes(1024));
        diagnose("a bay's tray", CISS_BMIC_READ, DIAG_CARRIER_API, CARRIER_API_TRAY_OF_BAY, 0, 5, bytes(256));
        diagnose("a carrier's challenge", CISS_BMIC_WRITE, DIAG_CARRIER_API, CARRIER_API_GENERATE_AUTHENTICATION, 0, 0,
                 bytes(sizeof(diag_carrier_challenge), 3));
        diagnose("a carrier's tray", CISS_BMIC_READ, DIAG_CARRIER_API, CARRIER_API_TRAY, 5, 0, bytes(256));
        diagnose("writing a carrier's tray", CISS_BMIC_WRITE, DIAG_CARRIER_API, CARRIER_API_TRAY, 5, 0, bytes(16));
        for (const u8 function : {CARRIER_API_LEDS, CARRIER_API_CLEAR_ACTIVITY})
            diagnose("a carrier", CISS_BMIC_WRITE, DIAG_CARRIER_API, function, 5, 1, {});
        for (const u16 api : {DIAG_CABLE_API, DIAG_BACKPLANE_API})
            for (const u8 function : {0, 4, 5, 0xEF, 0xFF})
                diagnose("a box's interface", CISS_BMIC_READ, api, function, 1, 0, bytes(16));
        for (const u8 function : {CABLE_API_TOGGLE, CABLE_API_RESET})
            diagnose("a cable", CISS_BMIC_WRITE, DIAG_CABLE_API, function, 1, 0, {});
        for (const u8 function : {BACKPLANE_API_RESET, BACKPLANE_API_LEDS, BACKPLANE_API_CLEAR_ACTIVITY})
            diagnose("a backplane", CISS_BMIC_WRITE, DIAG_BACKPLANE_API, function, 1, 1, {});
        diagnose("reading I2C", CISS_BMIC_READ, DIAG_I2C_ACCESS, LOCAL_NVRAM_HANDLE, 16, 32, bytes(32));
        diagnose("writing I2C", CISS_BMIC_WRITE, DIAG_I2C_ACCESS, LOCAL_NVRAM_HANDLE, 3000, 4, bytes(4));
        for (const auto &[test, subtest] : std::initializer_list<std::pair<diag_test_id, u16>>{
                 {TEST_MEMORY, MEMORY_FIXED_PATTERNS},
                 {TEST_MEMORY, MEMORY_MOVING_INVERSION | MEMORY_ECC_COUNT},
                 {TEST_CACHE, CACHE_PATTERN_FILL},
                 {TEST_CACHE, CACHE_LFSR | CACHE_WALKING_ONES | CACHE_DATA_INVERSION},
                 {TEST_DATA_RETENTION, RETENTION_FILL},
                 {TEST_DATA_RETENTION, RETENTION_VERIFY},
                 {TEST_CONTROLLER_LEDS, CONTROLLER_LEDS_BLINK},
                 {TEST_SAS, SAS_SHORT_RUN},
                 {TEST_SAS_PATTERN, PATTERN_JTPAT},
                 {TEST_ENCLOSURE_LEDS, SLOT_LEDS_SHOW},
                 {TEST_ENCLOSURE_LEDS, SLOT_LEDS_STOP}})
            diagnose("a self-test", CISS_BMIC_WRITE, DIAG_QUEUE_TESTS, 1, 0, 0,
                     copy_of(diag_test_cmd{test, 0, subtest, 1}));
    }

    void add_shelf_commands(const known_shelf &shelf)
    {
        const host::lun_address processor = host::drive_lun(shelf.processor);
        for (const u8 page : {0x01, 0x02, 0x07, 0x0A})
            read("RECEIVE DIAGNOSTIC", processor, {SCSI_RECEIVE_DIAGNOSTIC_RESULTS, 1, page, 4, 0, 0}, 1024);
        bytes cdb = {SCSI_SEND_DIAGNOSTIC, 0x10, 0, 0, 0, 0};
        store_be16(&cdb[3], static_cast<u16>(shelf.status_page.size()));
        add("SEND DIAGNOSTIC", processor, cdb, CISS_XFER_WRITE, shelf.status_page);
        read("READ BUFFER", processor, {SCSI_READ_BUFFER, 2, 1, 0, 0, 0, 0, 2, 0, 0}, 512);
        read("a shelf's carrier", processor, {SCSI_BMIC_DATA_IN, 0, 1, 0, 0, 0, 0x23, 0, 32, 0}, 32);

        for (const u8 function : {DEVICE_INQUIRY, DEVICE_WWN, DEVICE_BUFFER, DEVICE_COUNT_ELEMENTS,
                                  DEVICE_ELEMENT_STATUS, DEVICE_BOX_DRIVE_MAP, DEVICE_BOX_EXPANDERS})
            diagnose("the device interface to a shelf", CISS_BMIC_READ, DIAG_DEVICE_API, function,
                     static_cast<u16>(shelf.processor), 0x17, bytes(60));
        diagnose("setting a shelf's elements", CISS_BMIC_WRITE, DIAG_DEVICE_API, DEVICE_SET_ELEMENTS,
                 static_cast<u16>(shelf.processor), 0x17, bytes(60));

        // REPORT GENERAL and DISCOVER.
        for (const u8 function : {0x00, 0x10}) {
            bytes request(2096);
            store_be64(&request[32], shelf.expander_address);
            store_le32(&request[40], function == 0 ? 4 : 12);
            std::ranges::copy(bytes{0x40, function, 0, 0, 0, 0, 0, 0, 0, 2}, &request[44]);
            host_command &it = manage("SMP", CISS_BMIC_WRITE, BMIC_CSMI_PASS_THRU, CSMI_SMP_PASS_THROUGH, request);
            it.request.TypeAttrDir = ciss_type_attr_dir(CISS_TYPE_COMMAND, CISS_ATTR_SIMPLE, CISS_XFER_BOTH);
        }
    }

    const unsigned other_;
};

}  // namespace

// What is missing here has jobs such as stopping a task, writing to any address, or going through all memory.
constexpr const char *GOOD_LINES[] = {
    "show cache_table unit=0 lba=64",
    "show cache_check",
    "show dev_path_detail 1",
    "show attached_device_info device=1 phy=0",
    "show pal_device_info 2",
    "show preq_struct 8",
    "show preq 5",
    "show lreq 5",
    "show queues",
    "show bkgnd",
    "show stripe_locks",
    "show report_physical_luns 2",
    "show temperature 1",
    "show xrram_pool 2",
    "show bios_flags 0",
    "show rpi_info 0",
    "bmic id_ctlr",
    "bmic id_unit unit=1",
    "bmic read unit=0 block=40 count=2",
    "bmic sense_config unit=0 count=372",
    "bmic id_phys_drive pdrive=2",
    "bmic sense_unit_status unit=0 count=512",
    "bmic flush_cache",
    "bmic i2c_nvram_passthru count=36 block=16",
    "bmic set_ctlr_params expand_priority=1 rebuild_priority=2",
    "bmic_hex pms_read count=512 block=0x400",
    "bmic_hex get_raid_layout_map unit=0 count=512",
    "ciss inquiry unit=0 cdb[1]=1 cdb[2]=0x83",
    "ciss read_10 unit=0 block=7 count=3",
    "ciss verify_16 unit=0 block=7 count=3",
    "ciss mode_sense_6 unit=0 cdb[2]=8 count=192",
    "ciss sync_cache_10 unit=0",
    "ciss report_luns count=64",
    "calc 6 * 7",
    "log lreq 16 wrap",
    "log preq 3 wrap",
    "log malloc 4",
    "log stop",
    "set max_drive_queue_depth 2",
    "set rebuild_priority 200",
    "set io_log_params 0x30003 2 50",
    "set gas_gauge_timer 1",
    "test read_phys_block 1 7",
    "test has_ris 1",
    "test lreq_sgl 2",
    "test alloc 100",
    "test mem_defrag",
    "test mapper 0 5 9",
    "test raid_offload unit=0 1",
    "test reset drive=1",
    "test start_rpi 0",
    "drive show_drive_params 1",
    "drive show_errlog 1",
    "drive clear_errlog 1",
    "drive is_attached 1",
    "phy show_info",
    "phy test_error 1 0",
    "phy enable_index 1 1",
    "ris show_all",
    "ris show_logicals",
    "ris show_drive_specific 0",
    "ris set_bandwidth 1 7 8 9",
    "sensor show_info 1",
    "services start 2 20 3",
    "services stop 1",
    "hal i2c read 1 16 32",
    "hal leds 1 1",
    "mancab reg_read addr=4 conn=0",
    "tully_test show_regs 0",
    "vc_test show_tray 1",
    "vc_test readh 8 0 16 1",
    "local_nvram show_all",
    "local_nvram set_tdp_level 5",
    "lu_cache 0",
    "show most",
    "show events",
    "show platform_nvram",
    "show ciss_cfg_space",
    "show obel",
    "show vol_ids",
    "show pms",
    "show palmgr",
    "show pointers",
    "show globals",
    "show cache",
    "show sensor",
    "show power",
    "show chkblk",
    "show malloc",
    "show dma",
    "set fls_setting 2",
    "set ciss_rpl_dbg 2",
    "set verbose_failure 1",
    "set verbose_vxeer_output 1",
    "set monitor_tamvex_qdepth 1",
    "set expand_priority 3",
    "set misc_cfg_flags 8",
    "set more_cfg_flags 4",
    "set more_cache_cfg_flags 0x401",
    "test free lpram",
    "test alloc preq 3",
    "test free preq",
    "test alloc xrram 5",
    "test free xrram",
    "test reset all_drives interval=2",
    "test reset interval=0",
    "hal cpu",
    "hal reg",
    "hal ram rac 7",
    "hal xor 4096 1",
    "hal gpio read 9",
    "hal fbwc get_status",
    "hal i2c scan",
    "hal i2c discover",
    "hal i2c mux reset",
    "hal i2c mpi read",
    "hal i2c direct_read 0 160 5 0 16",
    "hw board info",
    "hw board start",
    "hw pic reflash",
    "services status 1",
    "services restart 1",
    "services disable 2",
    "services enable 2",
    "log all",
    "log dma 9 wrap",
    "ahci stats detail reset",
    "drive show_errlog_all",
    "drive show_phy_rates",
    "drive show_temp",
    "phy set_rates 9 1 1",
    "phy set_rates_min",
    "phy set_rates_max",
    "phy check_errors",
    "phy throttled",
    "phy show_bandwidth",
    "ris show_bandwidth 1",
    "ris clear_all_bandwidth",
    "ris show_structure",
    "ris show_disk",
    "mancab reg_toggle addr=4",
    "mancab intr_status",
    "mancab dump_data conn=0",
    "mancab host_event conn=0 detail=1",
    "mancab add_cable conn=0",
    "mancab remove_cable conn=0",
    "mancab set_state conn=0 state=1",
    "mancab trigger_isr",
    "tully_test bp_info 0",
    "tully_test reset_bus 0 100",
    "tully_test reg_write 40 9 0",
    "vc_test bp_info 0",
    "vc_test reset_bus 0 100",
    "vc_test read_regsh 8",
    "vc_test readd 1 0 16",
    "vc_test writed 5 200 4 9",
    "vc_test write_byteh 8 200 9",
    "vc_test clear_wp 5",
    "vc_test write_tray 5 3 1",
    "vc_test flash 8 1 1",
    "local_nvram set_nvram_flags 1",
    "local_nvram set_more_nvram_flags 1",
    "local_nvram set_override_sas_speed 1",
    "local_nvram set_forced_zmr_mode 1",
    "local_nvram clear_phy_map",
    "local_nvram clear_bandwidth",
    "local_nvram clear_power_mode",
    "local_nvram moved_pci_slot",
    "local_nvram pri_boot_vol_id 00112233445566778899AABBCCDDEEFF",
};

// For a controller that keeps its power: these may switch off what posted data needs to outlive a cut.
constexpr const char *POWER_LINES[] = {
    "set drive_cfg_flags 1", "set cache_cfg_flags 2", "hal batt off",
    "hal batt on",           "hal fbwc erase",        "hal gpio write 9 1",
    "hal i2c write 7 16 32", "cache show_nvram",      "hal i2c direct_write 0 160 5 3000 9 4",
};

// Lines that may harm the drive or the volume that they name.
struct harmful_line {
    const char *text;
    bool names_volume = false;
};
constexpr harmful_line HARMFUL_LINES[] = {
    {"test fail_drive 4"},
    {"test unfail_drive 4"},
    {"test force_rebuild 4"},
    {"test mark_ure 4 30"},
    {"test erase pattern=1 pdrive=5"},
    {"test set_predict_fail_drive 4"},
    {"test clear_predict_fail_drive 4"},
    {"ahci remove 4"},
    {"ahci add 4"},
    {"set bios_flags 1 1", true},
    {"bmic write unit=1 block=9 count=1", true},
    {"ciss write_10 unit=1 block=41 count=1", true},
};

// ---- Spoiling them

command_generator::command_generator(u64 seed, protected_volume kept, unsigned other)
    : odd_(seed), kept_(kept), good_(good_commands(other).all)
{}

void command_generator::add_shelf(const known_shelf &shelf)
{
    std::ranges::move(good_commands(shelf).all, std::back_inserter(good_));
}

void command_generator::spoil(host_command &it)
{
    passthru_command &request = it.request;
    switch (pick(12)) {
    case 0:
    case 1:
    case 2:
        return odd_.spoil_number({request.Cdb, std::max<size_t>(request.CdbLength, 1)});
    case 3:
        request.Cdb[pick(CISS_CDB_BYTES)] ^= static_cast<u8>(1 << pick(8));
        return;
    case 4:
        request.CdbLength = static_cast<u8>(pick(CISS_CDB_BYTES + 1));
        return;
    case 5:
        request.TypeAttrDir = ciss_type_attr_dir(odd_.chance(8) ? static_cast<u8>(pick(8)) : u8{CISS_TYPE_COMMAND},
                                                 static_cast<u8>(pick(8)), static_cast<u8>(pick(4)));
        return;
    case 6:
        request.lun = odd_.chance(3) ? request.lun : good_[pick(good_.size())].request.lun;
        if (odd_.chance(3))
            request.lun[pick(CISS_LUN_BYTES)] = static_cast<u8>(odd_.odd_value());
        return;
    case 7:
        it.data.resize(odd_.chance(4) ? pick(LONGEST_BUFFER) : it.data.size() * pick(3) + pick(3));
        return;
    case 8:
        it.data.resize(it.data.size() - std::min<size_t>(it.data.size(), 1 + pick(8)));
        return;
    case 9:
        request.Timeout = static_cast<u16>(odd_.odd_value());
        return;
    default:
        for (u64 left = 1 + pick(3); left > 0; left--)
            odd_.spoil_number(it.data);
    }
}

host_command command_generator::next()
{
    for (;;) {
        host_command it = good_[pick(good_.size())];
        for (u64 left = pick(4); left > 0; left--)
            spoil(it);
        if (may_be_sent(it))
            return it;
    }
}

bool command_generator::may_be_sent(const host_command &it) const
{
    return is_fair(it, kept_);
}

std::string command_generator::spoil_numbers(std::string_view line)
{
    std::string spoiled;
    for (size_t at = 0; at < line.size();) {
        const size_t end = std::min(line.find_first_of(" =", at), line.size() - 1) + 1;
        const std::string_view word = line.substr(at, end - at);
        const bool is_number = at > 0 && isdigit(word[0]);
        spoiled += is_number && odd_.chance(3) ? std::to_string(odd_.chance(2) ? pick(70) : odd_.odd_value()) + " "
                                               : std::string(word);
        at = end;
    }
    return spoiled;
}

std::string command_generator::next_line()
{
    const std::string context = odd_.chance(8) ? "!" : "";  // that of HEARTBEAT, rather than of BKGND
    if (!kept_.loses_power && odd_.chance(12))
        return context + spoil_numbers(POWER_LINES[pick(std::size(POWER_LINES))]);
    if (!odd_.chance(8))
        return context + spoil_numbers(GOOD_LINES[pick(std::size(GOOD_LINES))]);
    for (;;) {
        const auto &[text, names_volume] = HARMFUL_LINES[pick(std::size(HARMFUL_LINES))];
        const std::string line = spoil_numbers(text);
        const unsigned protected_ones = names_volume ? kept_.unit + 1 : kept_.first_drives;
        const bool names_protected = std::ranges::any_of(std::views::iota(0u, protected_ones), [&](unsigned number) {
            const std::string word = std::to_string(number) + " ";
            return line.find(" " + word) != line.npos || line.find("=" + word) != line.npos;
        });
        if (!names_protected)
            return line;
    }
}

std::optional<block_range> blocks_written(const host_command &it, unsigned unit)
{
    const meaning what = meaning_of(it);
    const bool writes =
        what.kind == meaning::management
            ? what.opcode == BMIC_WRITE || what.opcode == BMIC_WRITE_TO_MEDIA
            : what.kind == meaning::to_volume && (what.opcode == SCSI_WRITE_6 || what.opcode == SCSI_WRITE_10 ||
                                                  what.opcode == SCSI_WRITE_12 || what.opcode == SCSI_WRITE_16);
    return writes && what.target == unit ? std::optional(what.range) : std::nullopt;
}

}  // namespace tarvo::test
