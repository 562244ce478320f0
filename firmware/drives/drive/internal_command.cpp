// Turns a command's description into a CDB and a transfer, sends it, and finds out how long the reply is.
#include "firmware/drives/drive/internal_command.h"

#include "firmware/drives/core/elevator.h"
#include "firmware/drives/core/request_retry.h"
#include "firmware/drives/core/reset_recovery.h"
#include "firmware/drives/drive/drive_commands.h"
#include "firmware/drives/drive/spin.h"
#include "firmware/drives/hooks.h"
#include "firmware/protocol/devices/sanitize.h"
#include "firmware/protocol/devices/scsi_pages.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/drives/pal_root.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/records/requests/retry_counts.h"
#include "firmware/records/requests/scsi_opcodes.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/rtos_lin/rtos.h"
#include "firmware/runtime/tasks/task_control.h"

#include <algorithm>
#include <cstring>

namespace tarvo {
namespace {

constexpr unsigned MAX_REISSUES = 3;

constexpr u8 LOG_INFORMATIONAL_EXCEPTIONS = LOG_VALUES_CUMULATIVE | LOG_PAGE_INFORMATIONAL_EXCEPTIONS;
constexpr u8 ALL_SUBPAGES = 0xFF;

// Bits and values of single CDB bytes.
constexpr u8 MODE_SELECT_PAGE_FORMAT = 0x10;
constexpr u8 DIAGNOSTIC_PAGE_CODE_VALID = 0x01;
constexpr u8 READ_CAPACITY_PARTIAL_MEDIUM = 0x01;
constexpr u8 DEFECTS_BOTH_LISTS_BY_SECTOR = 0x1D;
constexpr u8 WRITE_LONG_UNCORRECTABLE = 0xC0;
constexpr u8 LOG_SELECT_SAVE = 0x01;
constexpr u8 ATA_PROTOCOL_PIO_IN = 0x08;
constexpr u8 ATA_SECTORS_FROM_DEVICE = 0x0E;

constexpr u8 SMP_READ_GPIO = 0x02;
constexpr u8 SMP_WRITE_GPIO = 0x82;

constexpr unsigned XOR_MULTIPLIER_SHIFT = 8;

// ---- The length of a reply

// Where a reply tells its own length. A width of 0 means that it doesn't.
struct length_header {
    u8 offset;
    u8 width;
    u8 uncounted;   // bytes behind the field that its value leaves out
    u8 first_pass;  // what is fetched to read it
};

constexpr length_header NO_HEADER = {};
constexpr length_header PAGE_HEADER = {2, 2, 0, 4};

bool is_type(const internal_cmd &command, u8 device_type)
{
    return pal_device(command.drive).DeviceType == device_type;
}

bool asks_for_subpage(const internal_cmd &command)
{
    return (command.op.page & MODE_PAGE_CODE_MASK) == MODE_PAGE_PROTOCOL_PORT && command.subpage != 0 &&
           command.subpage != ALL_SUBPAGES;
}

length_header header_of(const internal_cmd &command)
{
    switch (command.op.opcode) {
    case SCSI_INQUIRY: {
        // Five bytes would do for the standard data, but some devices can't move an odd number.
        if (command.op.page == 0)
            return {4, 1, 0, 6};
        unsigned offset, width;
        get_vpd_header_size(command.op.page, &offset, &width);
        return {static_cast<u8>(offset), static_cast<u8>(width), 0, 4};
    }
    case SCSI_MODE_SENSE_6:
        return asks_for_subpage(command) ? length_header{14, 2, 0, 16} : length_header{13, 1, 0, 14};
    case SCSI_RECEIVE_DIAGNOSTIC_RESULTS:
        return is_type(command, PAL_DEV_SES) ? NO_HEADER : PAGE_HEADER;
    case SCSI_READ_DEFECTS_10:
    case SCSI_LOG_SENSE:
        return PAGE_HEADER;
    case SCSI_REPORT_LUNS:
        return {0, 4, 4, 16};
    default:
        return NO_HEADER;
    }
}

// What the reply in the buffer says that it needs, up to the room that the caller has.
u32 announced_length(const internal_cmd &command, const length_header &header)
{
    const u8 *field = static_cast<const u8 *>(command.buffer) + header.offset;
    u64 value = 0;
    for (unsigned i = 0; i < header.width; i++)
        value = value << 8 | field[i];
    return static_cast<u32>(std::min<u64>(header.offset + header.width + header.uncounted + value, command.length));
}

// The page of informational exceptions is read again and again, so its length is asked for only once.
bool length_is_remembered(const internal_cmd &command)
{
    return command.op.opcode == SCSI_LOG_SENSE && command.op.page == LOG_INFORMATIONAL_EXCEPTIONS;
}

// ---- The transfer

void add_element(transfer_description &transfer, const void *buffer, u32 bytes)
{
    transfer.sg[transfer.sg_count++] = {address_of(buffer), bytes, 0};
}

void set_no_transfer(transfer_description &transfer)
{
    transfer.sg_count = 0;
    transfer.flags = {};
}

void describe_smp_transfer(const internal_cmd &command, u32 length)
{
    preq_struct *preq = command.physical;
    transfer_description &transfer = preq->physical_transfer;

    preq->cdb[0] = INTERNAL_OP_SMP;
    if (preq->cdb[1] == SMP_READ_GPIO)
        preq->cdb_length = 8;
    else if (preq->cdb[1] == SMP_WRITE_GPIO)
        preq->cdb_length = 16;

    transfer.flags = XFER_READ;
    transfer.sg_count = 0;
    if (command.op.options.has(INTERNAL_SMP_FRAME_IN_BUFFER)) {
        add_element(transfer, command.buffer, preq->cdb_length);
        add_element(transfer, static_cast<u8 *>(command.buffer) + SMP_RESPONSE_OFFSET, length);
    } else {
        add_element(transfer, command.buffer, length);
    }
}

void describe_scsi_transfer(const internal_cmd &command, u32 length)
{
    preq_struct *preq = command.physical;
    transfer_description &transfer = preq->physical_transfer;

    const bool holds_bmic = preq->cdb[0] == SCSI_BMIC_DATA_IN || preq->cdb[0] == SCSI_BMIC_DATA_OUT;
    if (command.op.opcode != INTERNAL_OP_PREPARED_BMIC || !holds_bmic)
        preq->cdb[0] = command.op.opcode;
    if (const u8 cdb_length = scsi_opcode_to_CDB_length(command.op.opcode))
        preq->cdb_length = cdb_length;

    transfer.flags = scsi_opcode_to_smgr_flags(command.op.opcode);
    transfer.sg_count = 0;
    if (length != 0)
        add_element(transfer, command.buffer, length);
}

// Lays the copies of a repeated write behind each other, and returns their blocks.
u32 repeat_write(const internal_cmd &command, u32 length)
{
    const unsigned copies = command.op.copies;
    if (copies == 0)
        return length / BLOCK_BYTES;

    const bool prefixed = command.op.options.has(INTERNAL_PREFIXED);
    transfer_description &transfer = command.physical->physical_transfer;
    transfer.sg_count = 0;
    for (unsigned copy = 0; copy < copies; copy++) {
        if (prefixed)
            add_element(transfer, command.buffer2, command.length2);
        add_element(transfer, command.buffer, length);
    }
    return copies * (((prefixed ? command.length2 : 0) + length) / BLOCK_BYTES);
}

// The completion path folds the data into the element behind the drive's own.
void add_xor_target(const internal_cmd &command, u32 length)
{
    preq_struct *preq = command.physical;
    const u32 multiplier = u32{command.xor_multiplier} << XOR_MULTIPLIER_SHIFT;
    preq->physical_transfer.sg[1] = {preq->parity_buffer_address, length, multiplier};
    preq->physical_transfer.flags = XFER_READ_TO_BUFFER;
    preq->xor_multiply_count = 1;
}

// ---- The CDB. Each of these fills in its own commands, and tells whether this is one of them.

bool fill_block_command(const internal_cmd &command, u32 length)
{
    preq_struct *preq = command.physical;
    u32 blocks = length / BLOCK_BYTES;

    switch (command.op.opcode) {
    case SCSI_READ_10:
    case SCSI_READ_16:
        if (command.op.options.has(INTERNAL_XOR_READ))
            add_xor_target(command, length);
        break;
    case SCSI_WRITE_10:
    case SCSI_WRITE_16:
        blocks = repeat_write(command, length);
        break;
    case SCSI_SYNCHRONIZE_CACHE_10:
    case SCSI_SYNCHRONIZE_CACHE_16:
        preq->cdb[1] = command.op.modifier;
        [[fallthrough]];
    case SCSI_VERIFY_10:
    case SCSI_VERIFY_16:
        set_no_transfer(preq->physical_transfer);
        break;
    default:
        return false;
    }

    preq->block = command.block;
    if (preq->cdb_length == SCSI_MAX_CDB_BYTES) {
        store_be64(&preq->cdb[2], command.block);
        store_be32(&preq->cdb[10], blocks);
    } else {
        store_be32(&preq->cdb[2], static_cast<u32>(command.block));
        store_be16(&preq->cdb[7], static_cast<u16>(blocks));
    }
    return true;
}

// A SATA drive takes no raw sector. It can only be told to make the block unreadable.
u16 write_long_bytes(const internal_cmd &command, u32 length)
{
    if (!is_type(command, PAL_DEV_SATA))
        return static_cast<u16>(length);

    command.physical->cdb[1] |= WRITE_LONG_UNCORRECTABLE;
    set_no_transfer(command.physical->physical_transfer);
    return 0;
}

// The commands that look at the medium below its blocks.
bool fill_medium_command(const internal_cmd &command, u32 length)
{
    u8 *cdb = command.physical->cdb;
    const u8 service_action = command.op.modifier & SCSI_SERVICE_ACTION_MASK;

    switch (command.op.opcode) {
    case SCSI_READ_CAPACITY_10:
        cdb[8] = command.op.modifier == 0 ? READ_CAPACITY_PARTIAL_MEDIUM : 0;
        return true;
    case SCSI_READ_DEFECTS_10:
        cdb[2] = DEFECTS_BOTH_LISTS_BY_SECTOR;
        store_be16(&cdb[7], static_cast<u16>(length));
        return true;
    case SCSI_READ_LONG_10:
        store_be32(&cdb[2], static_cast<u32>(command.block));
        store_be16(&cdb[7], static_cast<u16>(length));
        return true;
    case SCSI_WRITE_LONG_10:
        cdb[1] = length == 0 ? command.op.modifier : 0;
        store_be32(&cdb[2], static_cast<u32>(command.block));
        store_be16(&cdb[7], write_long_bytes(command, length));
        return true;
    case SCSI_SERVICE_ACTION_IN:
        cdb[1] = command.op.modifier;
        if (service_action == SCSI_SA_READ_CAPACITY_16) {
            store_be32(&cdb[10], length);
        } else if (service_action == SCSI_SA_READ_LONG_16) {
            store_be64(&cdb[2], command.block);
            store_be16(&cdb[12], static_cast<u16>(length));
        }
        return true;
    case SCSI_SERVICE_ACTION_OUT:
        cdb[1] = command.op.modifier;
        store_be64(&cdb[2], command.block);
        store_be16(&cdb[12], service_action == SCSI_SA_WRITE_LONG_16 ? write_long_bytes(command, length)
                                                                     : static_cast<u16>(length));
        return true;
    case SCSI_SANITIZE:
        cdb[1] = command.op.modifier;
        if (service_action == SANITIZE_OVERWRITE) {
            command.physical->physical_transfer.flags = XFER_WRITE;
            store_be16(&cdb[7], static_cast<u16>(length));
        } else {
            set_no_transfer(command.physical->physical_transfer);
        }
        return true;
    case SCSI_REASSIGN_BLOCKS:
        cdb[1] = command.op.modifier;
        return true;
    default:
        return false;
    }
}

// Makes a sensed page fit to be sent back, and returns the length of the parameter list.
u8 prepare_mode_select(mode_parameters *parameters, u32 length)
{
    memset(parameters, 0, offsetof(mode_parameters, block_length));
    parameters->block_descriptor_length = MODE_BLOCK_DESCRIPTOR_BYTES;
    parameters->page[0] &= ~MODE_PAGE_SAVEABLE;
    return static_cast<u8>(std::min<u32>(length, offsetof(mode_parameters, page) + 2 + parameters->page[1]));
}

// The commands that move pages of parameters.
bool fill_page_command(const internal_cmd &command, u32 length)
{
    u8 *cdb = command.physical->cdb;

    switch (command.op.opcode) {
    case SCSI_INQUIRY:
        cdb[1] = command.op.page != 0 ? INQUIRY_EVPD : 0;
        cdb[2] = command.op.page;
        store_be16(&cdb[3], static_cast<u16>(length));
        return true;
    case SCSI_MODE_SELECT_6:
        cdb[1] = command.op.modifier | MODE_SELECT_PAGE_FORMAT;
        cdb[4] = prepare_mode_select(static_cast<mode_parameters *>(command.buffer), length);
        return true;
    case SCSI_MODE_SENSE_6:
        cdb[2] = command.op.page;
        cdb[3] = asks_for_subpage(command) ? command.subpage : 0;
        cdb[4] = static_cast<u8>(length);
        return true;
    case SCSI_RECEIVE_DIAGNOSTIC_RESULTS:
        cdb[1] = DIAGNOSTIC_PAGE_CODE_VALID;
        cdb[2] = command.op.page;
        store_be16(&cdb[3], static_cast<u16>(length));
        return true;
    case SCSI_SEND_DIAGNOSTIC:
        cdb[1] = command.op.modifier;
        store_be16(&cdb[3], static_cast<u16>(length));
        return true;
    case SCSI_LOG_SELECT:
        cdb[1] = LOG_SELECT_SAVE;
        [[fallthrough]];
    case SCSI_LOG_SENSE:
        cdb[2] = command.op.page;
        store_be16(&cdb[7], static_cast<u16>(length));
        return true;
    case SCSI_WRITE_BUFFER:
    case SCSI_READ_BUFFER:
        cdb[1] = command.op.modifier;
        if (is_type(command, PAL_DEV_SES))
            store_be32(&cdb[2], static_cast<u32>(command.block));
        store_be16(&cdb[7], static_cast<u16>(length));
        return true;
    case SCSI_MAINTENANCE_OUT:
        cdb[1] = command.op.modifier;
        [[fallthrough]];
    case SCSI_REPORT_LUNS:
        store_be32(&cdb[6], length);
        return true;
    default:
        return false;
    }
}

bool fill_other_command(const internal_cmd &command, u32 length)
{
    preq_struct *preq = command.physical;
    transfer_description &transfer = preq->physical_transfer;
    u8 *cdb = preq->cdb;

    switch (command.op.opcode) {
    case SCSI_TEST_UNIT_READY:
    case SCSI_REZERO_UNIT:
    case SCSI_MAINTENANCE_IN:
        return true;
    case SCSI_REQUEST_SENSE:
        transfer.sg[0].length = cdb[4] = static_cast<u8>(std::min<u32>(length, sizeof(fixed_sense)));
        return true;
    case SCSI_START_STOP_UNIT:
        cdb[1] = command.op.options.has(INTERNAL_IMMED);
        cdb[4] = command.op.options.has(INTERNAL_START);
        return true;
    case SCSI_BMIC_DATA_IN:
    case SCSI_BMIC_DATA_OUT:
        cdb[1] = command.op.modifier;
        cdb[6] = command.bmic_command;
        store_be16(&cdb[7], static_cast<u16>(length));
        return true;
    case SCSI_ATA_PASS_THROUGH_12:
    case SCSI_ATA_PASS_THROUGH_16:
        transfer.flags = length == 0 ? xfer_flags{} : (cdb[2] & ATA_PASS_THROUGH_FROM_DEVICE) ? XFER_READ : XFER_WRITE;
        return true;
    case INTERNAL_OP_VENDOR_TLR:
        set_no_transfer(transfer);
        preq->cdb_length = 6;
        cdb[1] = command.op.modifier;
        return true;
    case INTERNAL_OP_ADAPTER_REQUEST:
        preq->cdb_length = SCSI_MAX_CDB_BYTES;
        return true;
    case INTERNAL_OP_PREPARED_BMIC:
        preq->cdb_length = 10;
        transfer.flags = cdb[0] == SCSI_BMIC_DATA_OUT ? XFER_WRITE : XFER_READ;
        return true;
    default:
        return false;
    }
}

// ---- Sending

bool is_smp(const internal_cmd &command)
{
    return command.op.opcode == INTERNAL_OP_SMP && command.physical->request_type == PREQ_TYPE_SMP;
}

// Makes the physical request ready for one pass. False for an operation that can't be built.
bool build_pass(const internal_cmd &command, u32 length)
{
    preq_struct *preq = command.physical;
    transfer_description &transfer = preq->physical_transfer;

    if (is_smp(command)) {
        describe_smp_transfer(command, length);
    } else {
        if (preq->request_type != PREQ_TYPE_ADAPTER)
            describe_scsi_transfer(command, length);
        if (!fill_block_command(command, length) && !fill_medium_command(command, length) &&
            !fill_page_command(command, length) && !fill_other_command(command, length))
            return false;
    }

    transfer.bytes_to_transfer = 0;
    for (unsigned i = 0; i < transfer.sg_count; i++)
        transfer.bytes_to_transfer += transfer.element(i).length;

    preq->retry_count = is_type(command, PAL_DEV_SES) ? ENCLOSURE_RETRIES : DRIVE_REQUEST_RETRIES;
    preq->reset_count = 0;
    preq->iop_error = IOP_GOOD;
    preq->iop_scsi_status = SCSI_STATUS_GOOD;
    return true;
}

// Whether the operation heeds INTERNAL_KEEP_UNIT and INTERNAL_KEEP_REQUEST_TYPE.
bool can_keep_logical_fields(const internal_cmd &command)
{
    switch (command.op.opcode) {
    case SCSI_TEST_UNIT_READY:
    case SCSI_START_STOP_UNIT:
    case SCSI_SEND_DIAGNOSTIC:
    case SCSI_READ_10:
    case SCSI_READ_16:
    case SCSI_WRITE_10:
    case SCSI_WRITE_16:
        return true;
    default:
        return is_smp(command);
    }
}

void prepare_logical(const internal_cmd &command)
{
    logical_request *lreq = command.logical;
    const internal_options keep = can_keep_logical_fields(command) ? command.op.options : internal_options{};

    // Commands that were sent on the same request just before may be reading these as they complete.
    if (!(keep & INTERNAL_KEEP_UNIT) && (lreq->unit != CONTROLLER_UNIT || lreq->volume)) {
        lreq->unit = CONTROLLER_UNIT;
        lreq->volume = nullptr;
    }

    if (lreq == bus_reset_recovery_logical) {
        lreq->request_type = RT_RESET_RECOVERY;
        lreq->wake_id = TASK_ERROR;
        return;
    }
    if (!(keep & INTERNAL_KEEP_REQUEST_TYPE))
        lreq->request_type = lreq_type{};
    const int task = current_task_id();
    lreq->wake_id = static_cast<u16>(task == TASK_NONE ? WAKE_NOBODY : task);
}

void prepare_physical(const internal_cmd &command)
{
    preq_struct *preq = command.physical;
    preq->logical = command.logical;
    preq->actual_drive = command.drive;
    preq->originator_code = ORIG_INTERNAL_COMMAND;
    preq->operation_type = DISK_OPERATION;
    preq->next_request = nullptr;
    preq->sequence = nullptr;
    preq->stripe_operation = 0;
    preq->xor_multiply_count = 0;
    preq->physical_transfer.buffer_index = nullptr;
    preq->physical_transfer.sg_offset = 0;
    preq->physical_transfer.host_sg_flags = 0;
}

bool caller_has_built_cdb(const internal_cmd &command)
{
    return command.physical->request_type != PREQ_TYPE_SCSI || command.op.opcode == INTERNAL_OP_PREPARED_BMIC ||
           command.op.opcode == SCSI_MAINTENANCE_IN;
}

// The Error task starts drives by its own rules, and what is no task can't wait for one.
bool must_spin_up_first(const internal_cmd &command)
{
    const u16 waiter = command.logical->wake_id;
    return drive_params[command.drive].drive_spin_state != DRIVE_SPINNING && waiter != TASK_ERROR &&
           waiter != WAKE_NOBODY && command.op.opcode != SCSI_START_STOP_UNIT &&
           command.op.opcode != SCSI_TEST_UNIT_READY;
}

void send(preq_struct *preq)
{
    if (preq->logical != bus_reset_recovery_logical) {
        queue_elevator_request(preq, false);
        return;
    }

    // The drive's queue is held until this very command has been answered.
    if (queue_drive_request(preq) != QDR_ACCEPTED) {
        --bus_reset_recovery_logical->physical_count;
        reset_recovery_request_complete(preq);
    }
}

// The task file of a command with a 16-byte CDB.
void fill_task_file(preq_struct *preq, u8 ata_command, u8 feature, u8 count, u8 low, u8 mid, u8 high)
{
    u8 *cdb = preq->cdb;
    memset(&cdb[3], 0, SCSI_MAX_CDB_BYTES - 3);
    cdb[4] = feature;
    cdb[6] = count;
    cdb[8] = low;
    cdb[10] = mid;
    cdb[12] = high;
    cdb[14] = ata_command;
}

constexpr u8 ATA_READ_LOG_EXT = 0x2F;
constexpr u8 ATA_SMART = 0xB0;
constexpr u8 SMART_READ_DATA = 0xD0;
constexpr u8 SMART_READ_THRESHOLDS = 0xD1;
constexpr u8 SMART_READ_LOG = 0xD5;
constexpr u8 SMART_KEY_MID = 0x4F;
constexpr u8 SMART_KEY_HIGH = 0xC2;

}  // namespace

request_status internal_command(internal_cmd *command)
{
    preq_struct *preq = command->physical;

    prepare_logical(*command);
    if (!caller_has_built_cdb(*command)) {
        memset(preq->cdb, 0, sizeof(preq->cdb));
        if (must_spin_up_first(*command))
            // A drive that didn't start fails the command itself.
            (void)RequestDriveSpinUpOrDown(command->drive, true, nullptr, nullptr);
    }
    prepare_physical(*command);

    length_header header = header_of(*command);
    u32 length = command->length;
    auto &remembered = drive_params[command->drive].remembered_len_inf_excpt;
    if (length_is_remembered(*command) && remembered >= header.first_pass) {
        length = std::min<u32>(length, remembered);
        header = NO_HEADER;
    } else if (header.width != 0) {
        length = std::min<u32>(length, header.first_pass);
    }

    request_status status = STATUS_GOOD;
    for (unsigned pass = 0;; pass++) {
        if (!build_pass(*command, length)) {
            LOCKUP(LU_BAD_SCSI_OPCODE, command->op.opcode, nullptr);
            return STATUS_FAILED;
        }
        const bool may_be_longer = header.width != 0 && length < command->length;
        send(preq);
        if (!command->wait && !(may_be_longer && pass == 0))
            return status;

        {
            interrupts_on unlocked;
            suspend_until_complete();
        }
        status |= preq->driver_status;
        if (!may_be_longer || status_failed(status))
            return status;

        const u32 needed = announced_length(*command, header);
        if (length_is_remembered(*command) && pass == 0)
            remembered = static_cast<u16>(needed);
        if (needed <= length)
            return status;
        if (pass == MAX_REISSUES) {
            sob_alert("D%03u internal_command op=0x%02X inconsistent header len (bc=%u,sg=%u)\n", command->drive,
                      command->op.opcode, needed, length);
            command->length = length;
            return status;
        }

        ++command->logical->physical_count;
        memset(command->buffer, 0, command->length);
        length = needed;
    }
}

request_status internal_command_wait(internal_cmd command)
{
    assert_may_wait_for_drives();
    command.wait = 1;
    command.logical->physical_count = 1;
    return internal_command(&command);
}

void queue_foreign_command(const internal_cmd &command, std::span<const u8> cdb, xfer_flags direction)
{
    preq_struct *preq = command.physical;
    command.logical->unit = CONTROLLER_UNIT;
    prepare_physical(command);
    std::fill(std::ranges::copy(cdb, preq->cdb).out, std::end(preq->cdb), 0);
    preq->cdb_length = static_cast<u8>(cdb.size());
    preq->retry_count = preq->reset_count = 0;
    preq->iop_error = IOP_GOOD;
    preq->iop_scsi_status = SCSI_STATUS_GOOD;

    transfer_description &transfer = preq->physical_transfer;
    transfer.flags = direction;
    transfer.sg_count = 0;
    transfer.bytes_to_transfer = command.length;
    if (command.length != 0)
        add_element(transfer, command.buffer, command.length);
    send(preq);
}

request_status GetInquiryData(unsigned drive, logical_request *lreq, u8 page, void *output, void *transfer_buffer,
                              u32 length)
{
    assert_may_wait_for_drives();
    sector_buffer own;
    if (!transfer_buffer) {
        own = XRRAM_buffer(std::max(2u, div_round_up(length, BLOCK_BYTES)));
        transfer_buffer = own;
    }

    drive_commands commands(drive, lreq, transfer_buffer);
    const request_status status = commands.fetch(op::vpd_page(page), length, retry::unless_refused);
    if (output)
        memmove(output, transfer_buffer, length);
    return status;
}

request_status test_unit_ready(unsigned drive, logical_request *lreq)
{
    assert_may_wait_for_drives();
    return drive_commands(drive, lreq ? lreq : get_thread_logical()).send(SCSI_TEST_UNIT_READY);
}

request_status internal_ata_passthru_pio_in(internal_cmd *command, logical_request *lreq, preq_struct *preq,
                                            void *buffer, unsigned drive, unsigned cdb_size)
{
    assert_may_wait_for_drives();
    if (cdb_size == 16)
        command->op.opcode = SCSI_ATA_PASS_THROUGH_16;
    else if (cdb_size == 12)
        command->op.opcode = SCSI_ATA_PASS_THROUGH_12;
    else
        UART_Print(0, "%s cdb_size=%u\n", __func__, cdb_size);

    command->drive = static_cast<u16>(drive);
    command->buffer = buffer;
    command->length = BLOCK_BYTES;
    command->logical = lreq;
    command->physical = preq;
    preq->cdb[1] = ATA_PROTOCOL_PIO_IN;
    preq->cdb[2] = ATA_SECTORS_FROM_DEVICE;

    preq->request_type = PREQ_TYPE_ATA_PASSTHRU;
    const request_status status = internal_command_wait(*command);
    preq->request_type = PREQ_TYPE_SCSI;
    return status;
}

void fill_ata_read_log(preq_struct *preq, u8 log, u8 page)
{
    fill_task_file(preq, ATA_READ_LOG_EXT, 0, 1, log, page, 0);
}

void fill_ata_read_workload_log(preq_struct *preq)
{
    fill_ata_read_log(preq, ATA_LOG_WORKLOAD, 0);
}

void fill_ata_smart_read_attribute(preq_struct *preq)
{
    fill_task_file(preq, ATA_SMART, SMART_READ_THRESHOLDS, 0, 0, SMART_KEY_MID, SMART_KEY_HIGH);
}

void fill_ata_smart_read_data(preq_struct *preq)
{
    fill_task_file(preq, ATA_SMART, SMART_READ_DATA, 0, 0, SMART_KEY_MID, SMART_KEY_HIGH);
}

void fill_ata_smart_read_log_sct_command(preq_struct *preq)
{
    const u8 task_file[SCSI_MAX_CDB_BYTES - 3] = {SMART_READ_LOG, 1, ATA_LOG_SCT_STATUS, SMART_KEY_MID,
                                                  SMART_KEY_HIGH, 0, ATA_SMART};
    memcpy(&preq->cdb[3], task_file, sizeof(task_file));
}

void get_vpd_header_size(u8 page, unsigned *offset, unsigned *width)
{
    *offset = page == VPD_SERIAL_NUMBER ? 3 : 2;
    *width = page == VPD_SERIAL_NUMBER ? 1 : 2;
}

pal_status PAL_CO_SendAdapterRequest(preq_struct *preq)
{
    assert_task_context();
    const request_status status = internal_command_wait({.op = INTERNAL_OP_ADAPTER_REQUEST,
                                                         .drive = PALRoot[preq->bus_id].DevIndex,
                                                         .length = preq->physical_transfer.bytes_to_transfer,
                                                         .logical = preq->logical,
                                                         .physical = preq});
    return status_succeeded(status) ? PAL_SUCCESS : PAL_FAILURE;
}

}  // namespace tarvo
