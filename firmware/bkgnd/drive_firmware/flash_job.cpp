// Each drive gets only what its own package holds: its own commands, and its own image.
#include "firmware/bkgnd/drive_firmware/flash_job.h"

#include <algorithm>
#include <cstring>

#include "firmware/base/crc32.h"
#include "firmware/ports/pal/task_management.h"
#include "firmware/protocol/devices/ata.h"
#include "firmware/protocol/devices/scsi_pages.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/requests/scsi_opcodes.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

constexpr u32 SHORTEST_TIMEOUT_S = 80;
constexpr u32 AFTER_RESET_TICKS = 3 * TICKS_PER_SECOND;
constexpr u32 IMAGE_READ_BLOCKS = 256;

constexpr u8 BUFFER_MODE_MASK = 0x1F;
constexpr u8 BUFFER_MODE_DEFERRED = 0x0E;
constexpr u8 BUFFER_MODE_ACTIVATE = 0x0F;

// The disk may be a member, so a package gets no standard command that writes blocks. A vendor's own can't be judged.
bool belongs_to_a_download(const u8 *cdb)
{
    constexpr u8 FIRST_VENDOR_OPCODE = 0xC0;
    constexpr u8 SCSI_COMMANDS[] = {SCSI_WRITE_BUFFER,
                                    SCSI_READ_BUFFER,
                                    SCSI_TEST_UNIT_READY,
                                    SCSI_REQUEST_SENSE,
                                    SCSI_INQUIRY,
                                    SCSI_START_STOP_UNIT,
                                    SCSI_MODE_SENSE_6,
                                    SCSI_MODE_SENSE_10,
                                    SCSI_MODE_SELECT_6,
                                    SCSI_MODE_SELECT_10,
                                    SCSI_LOG_SENSE,
                                    SCSI_READ_CAPACITY_10,
                                    SCSI_SEND_DIAGNOSTIC,
                                    SCSI_RECEIVE_DIAGNOSTIC_RESULTS,
                                    SCSI_SYNCHRONIZE_CACHE_10};
    if (is_ata_pass_through(cdb))
        return is_microcode_download(passed_ata_command(cdb)) || passed_ata_command(cdb) == ATA_IDENTIFY_DEVICE;
    return cdb[0] >= FIRST_VENDOR_OPCODE || std::ranges::count(SCSI_COMMANDS, cdb[0]) != 0;
}

bool can_be_carried_out(const package_command &command, u32 image_bytes)
{
    if (command.kind == PACKAGE_CONTROLLER_STEP)
        return command.step() == PACKAGE_STEP_WAIT || command.step() == PACKAGE_STEP_RESET;
    return command.kind == PACKAGE_DRIVE_COMMAND && command.cdb_length != 0 &&
           command.cdb_length <= sizeof(command.cdb) && belongs_to_a_download(command.cdb) &&
           u64{command.data_offset} + command.data_length <= image_bytes &&
           command.data_length <= get_xrram_max_alloc_size_in_sectors() * BLOCK_BYTES;
}

xfer_flags direction_of(const package_command &command)
{
    if (command.data_length == 0)
        return {};
    const bool reads = is_ata_pass_through(command.cdb)
                           ? command.cdb[2] & ATA_PASS_THROUGH_FROM_DEVICE
                           : scsi_opcode_to_data_direction(command.cdb[0]) == SCSI_DIRECTION_IN;
    return reads ? XFER_READ : XFER_WRITE;
}

bool accepts(const package_command &command, const sense_info &sense)
{
    const bool key = sense.asc != NO_SENSE_CODE && sense.key == (command.sense_key & SENSE_KEY_MASK);
    switch (command.acceptance) {
    case ACCEPT_ANYTHING:
        return true;
    case ACCEPT_KEY:
        return key;
    case ACCEPT_KEY_AND_ASC:
        return key && sense.asc == command.asc;
    case ACCEPT_WHOLE_SENSE:
        return key && sense.asc == command.asc && sense.ascq == command.ascq;
    default:
        return false;
    }
}

void print_command(const package_command &command)
{
    for (u8 byte : std::span(reinterpret_cast<const u8 *>(&command), sizeof(command)))
        UART_Print(0, "%02X", byte);
    UART_Print(0, "\n");
}

}  // namespace

flash_job::flash_job(unsigned drive)
    : contents(drive), commands_(drive, lreq_), hot_plugs_(drive_params[drive].hot_plugs), wake_time_(OS_time_get())
{}

flash_job::readiness flash_job::prepare()
{
    if (!contents.read(package::revision::must_match) || contents.state() != PACKAGE_SCHEDULED)
        return readiness::not_to_be_flashed;

    const std::span<const package_command> list = contents.commands();
    for (current_ = 0; current_ < list.size(); current_++) {
        if (!contents.has(PACKAGE_LIST_ONLY) &&
            !can_be_carried_out(list[current_], contents.front().header.image.length)) {
            fail(SENSE_ILLEGAL_REQUEST, ASC_INVALID_OPCODE);
            return readiness::faulty;
        }
    }
    const readiness result = load_image();
    current_ = 0;
    return result;
}

flash_job::readiness flash_job::load_image()
{
    const package_region &image = contents.front().header.image;
    image_ = heap_buffer(std::max<u32>(image.length, 1), MEM_NO_WAIT);
    if (!image_)
        return readiness::no_memory;

    const sector_buffer piece = XRRAM_buffer(IMAGE_READ_BLOCKS);
    for (u32 done = 0; done < image.length;) {
        const u32 block = (image.offset + done) / BLOCK_BYTES, skip = (image.offset + done) % BLOCK_BYTES;
        const u32 bytes = std::min(image.length - done, IMAGE_READ_BLOCKS * BLOCK_BYTES - skip);
        if (status_failed(ddff_read(piece, contents.drive, block, round_up(skip + bytes, BLOCK_BYTES)))) {
            fail(SENSE_MEDIUM_ERROR, ASC_UNRECOVERED_READ_ERROR);
            return readiness::faulty;
        }
        memcpy(image_ + done, piece + skip, bytes);
        done += bytes;
    }

    if (crc32(image_, image.length) == image.crc)
        return readiness::ready;
    fail(SENSE_ILLEGAL_REQUEST, ASC_DATA_ADDRESS_MARK_NOT_FOUND);
    return readiness::faulty;
}

flash_job::progress flash_job::service()
{
    // A completion lowers the count from 2, so it is never the last one and wakes nobody.
    const drive_parms &params = drive_params[contents.drive];
    if (sent_ && commands_.logical->physical_count > 1)
        return progress::waiting;
    if (!failure_ && (!params.drive_present || params.hot_plugs != hot_plugs_))
        fail(SENSE_NO_SENSE, ASC_NONE, ASCQ_NONE, IOP_NO_CONNECTION);
    if (failure_)
        return progress::ended;
    if (static_cast<s32>(OS_time_get() - wake_time_) < 0)
        return progress::waiting;
    if (current_ == contents.commands().size())
        return progress::ended;

    const package_command &command = contents.commands()[current_];
    if (std::exchange(sent_, false))
        judge(command);
    else
        send(command);
    return progress::moved;
}

void flash_job::send(const package_command &command)
{
    if (contents.has(PACKAGE_LIST_ONLY)) {
        print_command(command);
        next_command();
    } else if (command.kind == PACKAGE_DRIVE_COMMAND) {
        send_to_drive(command);
    } else if (command.step() == PACKAGE_STEP_WAIT) {
        sleep_for(command.wait_ms() / MS_PER_TICK);
        next_command();
    } else if (reset_drive()) {
        next_command();
    }
}

// The data is a copy: no drive can reach the heap, and a command that reads would change the image.
void flash_job::send_to_drive(const package_command &command)
{
    data_ = {};
    if (command.data_length != 0) {
        data_ = XRRAM_buffer(div_round_up(command.data_length.get(), BLOCK_BYTES));
        memcpy(data_, image_ + command.data_offset.get(), command.data_length);
    }

    commands_.logical->request_type = RT_RAW_ERRORS;
    commands_.logical->physical_count = 2;
    commands_.physical->timeout_value = std::max<u32>(command.timeout_s, SHORTEST_TIMEOUT_S);
    internal_cmd description = commands_.describe(command.cdb[0], command.data_length);
    description.buffer = data_;
    attempts_++;
    sent_ = true;
    queue_foreign_command(description, {command.cdb, command.cdb_length}, direction_of(command));
}

void flash_job::judge(const package_command &command)
{
    const sense_info sense = commands_.sense();
    const bool taken = !status_failed(commands_.physical->driver_status);
    if (!taken && attempts_ < command.attempts && !ddff_state.has(DDFF_STOP))
        return sleep_for(command.retry_wait_ms / MS_PER_TICK);
    note_outcome(command, taken);
    if (taken || accepts(command, sense))
        return next_command();

    // Some drives start their new firmware without answering. Whether this one has, its revision will show.
    if (command.cdb[0] == SCSI_WRITE_BUFFER && commands_.iop_error() == IOP_COMMAND_TIMEOUT) {
        UART_Print(0, "DDFF: D%03u: Write buffer timeout; resetting\n", contents.drive);
        if (reset_drive())
            next_command();
    } else if (sense.asc == NO_SENSE_CODE) {
        fail(SENSE_NO_SENSE, ASC_NONE, ASCQ_NONE, commands_.iop_error());
    } else {
        fail(sense.key, sense.asc, sense.ascq, commands_.iop_error());
    }
}

bool flash_job::reset_drive()
{
    if (PAL_API_ResetDevice(contents.drive, PAL_ACTIVE_PATH) != PAL_SUCCESS) {
        UART_Print(0, "DDFF: PAL_API ResetDev failure on D%03u!!\n", contents.drive);
        fail(SENSE_NO_SENSE, ASC_NONE, ASCQ_NONE, IOP_DEVICE_RESET);
        return false;
    }
    sleep_for(AFTER_RESET_TICKS);
    return true;
}

void flash_job::next_command()
{
    current_++;
    attempts_ = 0;
}

void flash_job::sleep_for(u32 ticks)
{
    wake_time_ = OS_time_get() + ticks;
}

void flash_job::note_outcome(const package_command &command, bool taken)
{
    if (command.cdb[0] != SCSI_WRITE_BUFFER)
        return;
    const u8 mode = command.cdb[1] & BUFFER_MODE_MASK;
    deferred_ = mode == BUFFER_MODE_DEFERRED || (deferred_ && mode != BUFFER_MODE_ACTIVATE);
    piece_refused_ |= mode == BUFFER_MODE_DEFERRED && !taken;
}

void flash_job::fail(u8 sense_key, u8 asc, u8 ascq, iop_code error)
{
    failure_ = {.command_offset = current_ * u32{sizeof(package_command)},
                .drive = static_cast<u8>(contents.drive),
                .box_index = drive_params[contents.drive].box_index,
                .unit = MAX_UNITS,
                .iop_error = error,
                .sense_key = sense_key,
                .asc = asc,
                .ascq = ascq};
}

}  // namespace tarvo
