// Checks a host's command for a physical device and queues it there, with the host's own buffers.
#include "firmware/commands/parse/pass_through.h"

#include "firmware/bkgnd/surface/rapid_parity_init.h"
#include "firmware/commands/bmic/handler.h"
#include "firmware/commands/parse/ciss_transport.h"
#include "firmware/commands/parse/host_data.h"
#include "firmware/commands/scsi_targets/scsi_target.h"
#include "firmware/drives/core/elevator.h"
#include "firmware/drives/core/request_core.h"
#include "firmware/drives/core/sg.h"
#include "firmware/drives/drive/identify/device_info.h"
#include "firmware/drives/drive/spin.h"
#include "firmware/ports/pal/task_management.h"
#include "firmware/protocol/bmic/csmi.h"
#include "firmware/protocol/devices/ata.h"
#include "firmware/protocol/devices/scsi_pages.h"
#include "firmware/protocol/devices/smp.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive.h"
#include "firmware/records/drives/drive_address.h"
#include "firmware/records/drives/pal_root.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/records/requests/physical_pool.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/records/requests/scsi_opcodes.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/resource/console_output.h"

#include <algorithm>
#include <cstring>

namespace tarvo {
namespace {

// Bytes 4 and 5 of a physical device's address.
constexpr unsigned LUN_UNIT_BYTE = 4;
constexpr unsigned LUN_PATH_BYTE = 5;
constexpr u8 LUN_NAMES_PATH = 0x80;
constexpr u8 LUN_PATH_MASK = 0x07;

constexpr u32 NO_TIMEOUT = 0x7FFFFFFF;
constexpr u32 LAST_TIMEOUT_IN_SECONDS = 64799;  // with the scale on, what lies above counts hours
constexpr u32 SECONDS_PER_HOUR = 3600;

constexpr u8 QUEUE_SIMPLE = 0;
constexpr u8 QUEUE_HEAD = 1;
constexpr u8 QUEUE_ORDERED = 2;

constexpr u8 SHORTEST_CDB_BYTES = 6;

constexpr u8 DIRECT_DRIVE_MASK = 0x7F;
constexpr u32 LONG_TRANSFER_BLOCKS = 1024;
constexpr u32 SHORT_TRANSFER_TIMEOUT_S = 20;
constexpr u32 LONG_TRANSFER_TIMEOUT_S = 60;

// The start of the host's buffer in a CSMI pass-through.
struct csmi_header {
    csmi_ioctl_header ioctl_header;
    u8 route[4];
    u8 sas_address[PAL_WWN_BYTES];
    le32 length;                 // of an SMP request; of a CDB only the low byte
    u8 cdb[SCSI_MAX_CDB_BYTES];  // or the start of the SMP request
};
static_assert(sizeof(csmi_header) == 60);

constexpr u32 CSMI_SMP_RESPONSE_OFFSET = 1072;
constexpr u32 CSMI_SMP_RESPONSE_BYTES = 1024;
constexpr u32 CSMI_SMP_MAX_REQUEST_BYTES = CSMI_SMP_RESPONSE_OFFSET - offsetof(csmi_header, cdb);

// The command, whichever way it came.
struct device_command {
    bool by_csmi;
    u32 device;
    u8 path;
    u8 cdb[SCSI_MAX_CDB_BYTES];
    u8 cdb_length;
    u32 smp_request_bytes;
};

bool is_smp(const device_command &command)
{
    return command.cdb[0] == SMP_FRAME_REQUEST && is_expander(pal_device(command.device));
}

u32 find_by_sas_address(const u8 *address)
{
    interrupts_off lock;
    u32 device = 0;
    while (device < PAL_MAX_DEVICES && (!pal_device(device).DevPresStatus ||
                                        memcmp(active_path(pal_device(device)).WWN, address, PAL_WWN_BYTES) != 0))
        device++;
    return device;
}

// The device moves an SMP request and its response in place, so both must lie in the first piece of the buffer.
bool csmi_buffer_holds(const logical_request *lreq, u32 bytes)
{
    return lreq->block_count >= bytes && lreq->sg_count != 0 && lreq->sg[0].length >= bytes;
}

// Takes target and command from the host's buffer, and makes the command list address that target.
[[nodiscard]] request_status unwrap_csmi(logical_request *lreq, device_command &command)
{
    constexpr u32 least = sizeof(csmi_header::ioctl_header);
    if (lreq->block_count < least)
        UART_Print(0, "WARNING: CSMI buffer size requested not as large as expected (%u, %u)\n", least,
                   lreq->block_count);
    if (!csmi_buffer_holds(lreq, sizeof(csmi_header)))
        return STATUS_INVALID;

    const owned_buffer buffer = SHRAM_buffer(sizeof(csmi_header), MEM_NO_WAIT);
    if (!buffer)
        return STATUS_FAILED;
    MEM_SGHostCopy(lreq, buffer, sizeof(csmi_header), 0, SGCOPY_FROM_HOST);

    const auto &csmi = buffer.as<csmi_header>();
    command.device = find_by_sas_address(csmi.sas_address);
    if (command.device == PAL_NO_DEVICE)
        return STATUS_INVALID;
    set_lun_address(&lreq->host.parent->command->LunAddrBytes[CISS_LUN_TARGET_BYTE], command.device);

    memcpy(command.cdb, csmi.cdb, sizeof(command.cdb));
    command.cdb_length = static_cast<u8>(csmi.length);
    command.smp_request_bytes = csmi.length;
    const bool fits =
        is_smp(command) ? csmi.length <= CSMI_SMP_MAX_REQUEST_BYTES : command.cdb_length <= SCSI_MAX_CDB_BYTES;
    return fits ? STATUS_GOOD : STATUS_INVALID;
}

// MAX_DRIVES when the address is not that of a device that takes commands.
u32 addressed_device(const ciss_lun &lun)
{
    const bool well_formed = (lun.mode() == CISS_ADDRESS_PERIPHERAL || lun.mode() == CISS_ADDRESS_MASKED) &&
                             (lun[3] & CISS_LUN_ADDRESS_MASK) == 0 && lun[0] == 0 && lun[7] >> CISS_LUN_MODE_SHIFT == 0;
    const u32 device = extract_drive_from_lun_address(&lun[CISS_LUN_TARGET_BYTE]);
    return well_formed && device < MAX_DRIVES && pal_device(device).DeviceType != PAL_DEV_SGPIO ? device : MAX_DRIVES;
}

// Outside RAID mode the host may try its luck with a disk that the firmware has given up on.
bool reachable_although_unusable(u32 index)
{
    const PALDeviceInfo &device = pal_device(index);
    return !IoPathVars.all_connectors_raid && device.DevPresStatus && is_sas_or_sata(device) &&
           !(device.DevState & DEV_REMOVED);
}

// What the host wrote behind an erase would stay on a disk that is reported as erased.
bool is_kept_for_erase(u32 device)
{
    return drive_params[device].offline == OFFLINE_FOR_ERASE;
}

// The command changes neither the disk's medium nor its settings. A SMART log can carry commands of its own, which
// write blocks or switch caches.
bool ata_command_only_asks(const u8 *cdb)
{
    constexpr u8 SMART_WRITE_LOG = 0xD6;
    const u8 features = cdb[cdb[0] == SCSI_ATA_PASS_THROUGH_12 ? 3 : 4];
    switch (passed_ata_command(cdb)) {
    case ATA_READ_LOG_EXT:
    case ATA_CHECK_POWER_MODE:
    case ATA_IDENTIFY_DEVICE:
        return true;
    case ATA_SMART:
        return features != SMART_WRITE_LOG;
    default:
        return false;
    }
}

// An ATA command can damage blocks without any data, or name a direction that isn't its own, so it is judged itself.
bool leaves_medium_alone(const u8 *cdb)
{
    if (is_ata_pass_through(cdb))
        return ata_command_only_asks(cdb);
    const u8 direction = scsi_opcode_to_data_direction(cdb[0]);
    return direction == SCSI_DIRECTION_IN || direction == SCSI_DIRECTION_NONE;
}

bool may_switch_write_cache_on(const u8 *cdb)
{
    return cdb[0] == SCSI_MODE_SELECT_6 || cdb[0] == SCSI_MODE_SELECT_10 ||
           (is_ata_pass_through(cdb) && !ata_command_only_asks(cdb));
}

// A flush skips a drive whose cache counts as off.
void count_write_cache_as_on(logical_request *, void *drive)
{
    static_cast<drive_parms *>(drive)->write_cache_is_enabled = 1;
}

// Decides whether the device may have this command, and on which path.
bool admit(logical_request *lreq, const ciss_lun &lun, device_command &command)
{
    const PALDeviceInfo &device = pal_device(command.device);
    const bool usable = device_is_present(command.device);

    if (!usable && !reachable_although_unusable(command.device)) {
        host_set_check_condition(&lreq->host, SENSE_ILLEGAL_REQUEST, ASC_LUN_NOT_SUPPORTED);
        return false;
    }
    if (command.by_csmi ? drive_params[command.device].drive_present != 0 : is_expander(device))
        return false;
    if (is_kept_for_erase(command.device) && !leaves_medium_alone(command.cdb))
        return false;
    if (is_smp(command) && !csmi_buffer_holds(lreq, CSMI_SMP_RESPONSE_OFFSET + CSMI_SMP_RESPONSE_BYTES))
        return false;

    if (!(lun[LUN_PATH_BYTE] & LUN_NAMES_PATH)) {
        command.path = device.ActivePath;
        return true;
    }
    command.path = lun[LUN_PATH_BYTE] & LUN_PATH_MASK;
    return command.path < PAL_MAX_PATHS && path_is_present(device, command.path);
}

bool bit_bucket_suffices(const logical_request *lreq)
{
    return std::none_of(lreq->sg, lreq->sg + lreq->sg_count, [](const sg_element &element) {
        return element.address == BIT_BUCKET_ADDRESS && element.length > BIT_BUCKET_BYTES;
    });
}

u32 timeout_in_seconds(u16 timeout)
{
    if (timeout == 0)
        return NO_TIMEOUT;
    if (TimeoutScaleMode && timeout > LAST_TIMEOUT_IN_SECONDS)
        return (timeout - LAST_TIMEOUT_IN_SECONDS) * SECONDS_PER_HOUR;
    return timeout;
}

// The controller waits for the host's other commands before many of its own, and takes in no more meanwhile. That must
// not be for an erase, or for a command that the device has lost and whose sender has set no limit.
void set_timeout(preq_struct *preq, u16 timeout)
{
    preq->timeout_value = timeout_in_seconds(timeout);
    if (preq->timeout_value > LONG_TRANSFER_TIMEOUT_S)
        leave_logical_io_count(&preq->logical->host);
}

u8 cdb_length_of(const device_command &command)
{
    if (const u8 known = scsi_opcode_to_CDB_length(command.cdb[0]))
        return known;
    return is_device_raid_mode(command.device) ? SHORTEST_CDB_BYTES
                                               : std::min<u8>(command.cdb_length, SCSI_MAX_CDB_BYTES);
}

u8 queue_type_of(const logical_request *lreq, u32 device)
{
    if (lreq->queue_attribute == CISS_ATTR_HEAD_OF_QUEUE && !RPI_undergoing_in_drive(device))
        return QUEUE_HEAD;
    return lreq->queue_attribute == CISS_ATTR_ORDERED ? QUEUE_ORDERED : QUEUE_SIMPLE;
}

// What every request on the host's behalf starts with.
void prepare(preq_struct *preq, logical_request *lreq, u32 device, u8 path)
{
    lreq->physical_count = 1;
    lreq->wake_id = WAKE_NOBODY;

    preq->logical = lreq;
    preq->originator_code = ORIG_PASS_THROUGH;
    preq->operation_type = DISK_OPERATION;
    preq->actual_drive = static_cast<u16>(device);
    preq->path = path;
    preq->stripe_operation = 0;
    preq->block = 0;
    preq->retry_count = 0;
    preq->reset_count = 0;
    preq->physical_transfer.sg_offset = 0;
    preq->physical_transfer.sg_count = 0;
    preq->physical_transfer.bytes_to_transfer = 0;
    preq->physical_transfer.host_sg_flags = ALL_HOST_ELEMENTS;
}

void add_element(transfer_description &transfer, u64 address, u32 bytes)
{
    if (address == BIT_BUCKET_ADDRESS) {
        address = address_of(bit_bucket);
        transfer.host_sg_flags &= ~(u64{1} << transfer.sg_count);
    }
    transfer.sg[transfer.sg_count++] = {address, bytes, 0};
    transfer.bytes_to_transfer += bytes;
}

void describe_smp(preq_struct *preq, const device_command &command)
{
    transfer_description &transfer = preq->physical_transfer;
    const u64 buffer = preq->logical->sg[0].address;

    preq->request_type = PREQ_TYPE_SMP;
    preq->cdb_length = static_cast<u8>(std::min<u32>(command.smp_request_bytes, SCSI_MAX_CDB_BYTES));
    if (pal_device(command.device).Flags & DEV_FLAG_EXPANDER)
        add_element(transfer, buffer + offsetof(csmi_header, cdb), command.smp_request_bytes);
    add_element(transfer, buffer + CSMI_SMP_RESPONSE_OFFSET, CSMI_SMP_RESPONSE_BYTES);
}

// A list of the first `bytes` of the host's buffer, however many pieces that has.
void map_host_buffer(preq_struct *preq, u32 bytes)
{
    preq->physical_transfer.bytes_to_transfer = bytes;
    build_sg(preq, 0, 0, 0);
}

void describe_data(preq_struct *preq)
{
    const logical_request *lreq = preq->logical;
    if (lreq->sg_count <= INLINE_SG_ELEMENTS) {
        for (unsigned i = 0; i < lreq->sg_count; i++)
            add_element(preq->physical_transfer, lreq->sg[i].address, lreq->sg[i].length);
        return;
    }

    map_host_buffer(preq, sg_total_bytes(lreq));
}

handler_result send_to_device(preq_struct *preq)
{
    const unsigned device = preq->actual_drive;
    if (drive_params[device].drive_spin_state != DRIVE_SPINNING && preq->cdb[0] != SCSI_START_STOP_UNIT)
        // A drive that didn't start fails the host's command, which tells the host.
        (void)RequestDriveSpinUpOrDown(device, true, nullptr, nullptr);

    queue_elevator_request(preq, false);
    return HANDLER_IN_FLIGHT;
}

}  // namespace

handler_result bmic_CissScsiMapper(logical_request *lreq)
{
    // Only a host's command has an address.
    if (!lreq->host.parent || !lreq->host.parent->command)
        return finish_command(lreq, STATUS_INVALID);
    const CommandList_struct &list = *lreq->host.parent->command;

    device_command command = {};
    command.by_csmi = lreq->command == BMIC_CSMI_PASS_THRU && lreq->block == CSMI_SMP_PASS_THROUGH;
    if (!command.by_csmi) {
        memcpy(command.cdb, lreq->cdb, sizeof(command.cdb));
        command.cdb_length = list.CdbLength;
    } else if (const request_status status = unwrap_csmi(lreq, command); status != STATUS_GOOD) {
        return finish_command(lreq, status);
    }

    command.device = addressed_device(list.LunAddrBytes);
    if (command.device == MAX_DRIVES || !admit(lreq, list.LunAddrBytes, command) || !bit_bucket_suffices(lreq))
        return finish_command(lreq, STATUS_INVALID);

    IoPathVars.host_io_seen = 1;
    preq_struct *preq = get_physical_from_logical(lreq);
    prepare(preq, lreq, command.device, command.path);
    memcpy(preq->cdb, command.cdb, sizeof(preq->cdb));
    preq->scsi_lun = list.LunAddrBytes[LUN_UNIT_BYTE];
    set_timeout(preq, list.Timeout);
    preq->q_type = queue_type_of(lreq, command.device);
    preq->physical_transfer.flags = data_goes_to_device(command.device, command.cdb) ? XFER_WRITE : XFER_READ;
    if (is_smp(command)) {
        describe_smp(preq, command);
    } else {
        preq->cdb_length = cdb_length_of(command);
        describe_data(preq);
    }

    // The cache may come on at any moment from now on. Until the command has ended, the controller may ask the drive
    // for its settings and still find it off.
    if (may_switch_write_cache_on(command.cdb)) {
        drive_parms *drive = &drive_params[command.device];
        count_write_cache_as_on(lreq, drive);
        lreq->second_callback = count_write_cache_as_on;
        lreq->user_data = drive;
    }
    return send_to_device(preq);
}

handler_result bmic_pal_pass_thru(logical_request *lreq)
{
    constexpr unsigned ROOT_BYTE = 11;
    constexpr u8 RETRIES = 3;

    if (lreq->host.transport != HOST_TRANSPORT_CISS) {
        UART_Print(0, "%s: only supported with CISS\n", __func__);
        return finish_command(lreq, STATUS_INVALID);
    }
    const CommandList_struct &list = *lreq->host.parent->command;
    const u8 root = lreq->cdb[ROOT_BYTE];
    if (root >= PALMGR.PALRootCount || list.CdbLength > SCSI_MAX_CDB_BYTES || !bit_bucket_suffices(lreq))
        return finish_command(lreq, STATUS_INVALID);

    const u8 form = lreq->cdb[0];
    const bool writes =
        form == CISS_BMIC_WRITE || (form != CISS_BMIC_READ && ciss_direction_of(list.TypeAttrDir) == CISS_XFER_WRITE);
    const u32 device = PALRoot[root].DevIndex;

    lreq->request_type |= RT_PHYSICAL_DEVICE;
    preq_struct *preq = get_physical_from_logical(lreq);
    prepare(preq, lreq, device, pal_device(device).ActivePath);
    memcpy(preq->cdb, lreq->cdb, sizeof(preq->cdb));
    preq->cdb_length = list.CdbLength;
    preq->retry_count = RETRIES;
    set_timeout(preq, list.Timeout);
    preq->q_type = queue_type_of(lreq, device);
    preq->physical_transfer.flags = writes ? XFER_WRITE : XFER_READ;
    describe_data(preq);
    queue_elevator_request(preq, false);
    return HANDLER_IN_FLIGHT;
}

handler_result direct_scsi_access(logical_request *lreq)
{
    const unsigned drive = lreq->unit & DIRECT_DRIVE_MASK;
    if (drive >= MAX_DRIVES || !drive_params[drive].drive_present ||
        (configured(drive) && !(IoPathVars.diags_options & DIAGS_DIRECT_ACCESS)))
        return finish_command(lreq, STATUS_INVALID);
    if (is_kept_for_erase(drive) && lreq->command != BMIC_READ)
        return finish_command(lreq, STATUS_INVALID);

    preq_struct *preq = alloc_physical_request();
    prepare(preq, lreq, drive, pal_device(drive).ActivePath);
    build_cdb(lreq->command, preq, lreq->block, lreq->block_count, {});
    preq->block = lreq->block;
    preq->timeout_value = lreq->block_count < LONG_TRANSFER_BLOCKS ? SHORT_TRANSFER_TIMEOUT_S : LONG_TRANSFER_TIMEOUT_S;

    const u32 bytes = lreq->block_count * BLOCK_BYTES;
    if (lreq->sg_count == 1 && lreq->sg[0].address != BIT_BUCKET_ADDRESS)
        add_element(preq->physical_transfer, lreq->sg[0].address, bytes);
    else
        map_host_buffer(preq, bytes);
    return send_to_device(preq);
}

handler_result bmic_reset_device(logical_request *lreq)
{
    struct {
        u8 reserved_0;
        le16 device;
        u8 reserved_3;
    } parameters;
    bmic_fetch_parse_data(lreq, &parameters, sizeof(parameters));

    const unsigned device = parameters.device;
    if (device >= MAX_DRIVES || !device_is_present(device) || !(pal_device(device).Flags & DEV_FLAG_TARGET))
        return finish_command(lreq, STATUS_INVALID);

    IoPathVars.host_io_seen = 1;
    if (PAL_API_ResetDevice(device, PAL_ACTIVE_PATH) != PAL_SUCCESS)
        lreq->status = STATUS_FAILED;
    return HANDLER_FINISHED;
}

}  // namespace tarvo
