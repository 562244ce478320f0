#include "host/transport.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "driver/ciss_ioctl.h"
#include "firmware/base/limits.h"
#include "firmware/protocol/devices/scsi.h"
#include "host/block_queue.h"
#include "host/dma_buffer.h"
#include "host/status_text.h"

namespace tarvo::host {
namespace {

constexpr char PROC_FILE[] = "driver/tarvo/tarvo0";
constexpr char NO_CONTROLLER[] = "no controller answers: the module is not loaded, has found none, or it has stopped";
constexpr char NO_VOLUME[] = "no such volume";
constexpr size_t BMIC_CDB_BYTES = 10;

// The driver takes a few pass-through commands at once and sends further callers away.
constexpr unsigned TURN_POLL_MS = 1;

// No more than this is on its way for one read_blocks or write_blocks.
constexpr size_t BYTES_IN_FLIGHT = 32 * MiB;

std::string describe_errno(int negative)
{
    return negative == -ENODEV || negative == -ENOENT ? NO_CONTROLLER : strerror(-negative);
}

int controller_ioctl(u32 code, const user_space &space, u64 argument)
{
    const std::vector<std::string> devices = character_devices();
    if (devices.empty())
        return -ENODEV;

    int result;
    while ((result = chardev_ioctl(devices.front(), code, space, argument)) == -EAGAIN)
        msleep(TURN_POLL_MS);
    return result;
}

reply refusal(int call_error, std::string why)
{
    return {{std::move(why)}, call_error};
}

// The reason why the command can't be sent at all, if there is one.
const char *malformed(const command &what, size_t largest_transfer)
{
    if (what.cdb.empty() || what.cdb.size() > CISS_CDB_BYTES)
        return "a CDB has 1 to 16 bytes";
    if (what.in_bytes && !what.out.empty())
        return "a command either reads or writes";
    return what.in_bytes + what.out.size() > largest_transfer ? "too much data for one command" : nullptr;
}

reply reply_of(const passthru_command &sent)
{
    const passthru_error_info &info = sent.error_info;
    reply answer;
    answer.command_status = info.CommandStatus;
    if (answer.command_status == CMD_SUCCESS)
        return answer;

    answer.status = info.ScsiStatus;
    answer.residual = info.ResidualCnt;
    answer.sense.assign(info.SenseData, info.SenseData + std::min<size_t>(info.SenseLength, sizeof(info.SenseData)));
    answer.error = describe_ciss_status(answer.command_status);
    if (answer.error.empty())
        answer.error = describe_scsi_status(sent.Cdb[0], answer.status, answer.sense_code());
    else if (answer.sense_code())
        answer.error += ": " + describe_scsi_status(sent.Cdb[0], SCSI_STATUS_CHECK_CONDITION, answer.sense_code());
    return answer;
}

// After a failure nothing says which bytes arrived.
void keep_data(reply &answer, std::span<const u8> received)
{
    if (answer || answer.command_status == CMD_DATA_OVERRUN)
        answer.data.assign(received.begin(), received.end() - std::min<size_t>(answer.residual, received.size()));
}

command bmic_command(u8 direction, u8 opcode, size_t length, bmic_address address)
{
    command what{bytes(BMIC_CDB_BYTES)};
    what.cdb[0] = direction;
    what.cdb[1] = address.unit;
    store_be32(&what.cdb[2], address.parameter);
    what.cdb[2] |= address.drive;
    what.cdb[6] = opcode;
    store_be16(&what.cdb[7], length);
    what.cdb[9] = address.drive >> 8;
    return what;
}

}  // namespace

lun_address volume_lun(unsigned unit)
{
    return {u8(unit), 0, 0, CISS_LUN_VOLUME_BYTE};
}

lun_address drive_lun(unsigned drive)
{
    return {0, 0, 0, CISS_ADDRESS_MASKED << CISS_LUN_MODE_SHIFT, 0, 0, u8(drive), u8(drive / 256 + 1)};
}

u32 reply::sense_code() const
{
    const bool descriptors = !sense.empty() && (sense[0] & SENSE_RESPONSE_MASK) >= 0x72;
    const auto at = [this](size_t index) -> u32 { return index < sense.size() ? sense[index] : 0; };
    return descriptors ? (at(1) & SENSE_KEY_MASK) << 16 | at(2) << 8 | at(3)
                       : (at(2) & SENSE_KEY_MASK) << 16 | at(12) << 8 | at(13);
}

reply reply_of(const scsi_cmnd &command)
{
    reply answer;
    answer.host_byte = command.host_byte();
    answer.status = command.status();
    answer.residual = command.resid;
    answer.sense.assign(command.sense_buffer, command.sense_buffer + command.sense_length);
    answer.error = describe_scsi_status(command.cmnd[0], answer.status, answer.sense_code());
    if (answer.error.empty())
        answer.error = describe_host_byte(answer.host_byte);
    return answer;
}

// ---- The character device.

reply ciss(const lun_address &lun, const command &what)
{
    if (const char *why = malformed(what, BIG_PASSTHRU_MAX_CHUNKS * BIG_PASSTHRU_MAX_CHUNK_BYTES))
        return refusal(-EINVAL, why);

    bytes buffer = what.in_bytes ? bytes(what.in_bytes) : what.out;
    const u8 direction = what.in_bytes ? CISS_XFER_READ : buffer.empty() ? CISS_XFER_NONE : CISS_XFER_WRITE;

    user_space space;
    big_passthru_request request{};
    std::ranges::copy(lun, request.command.lun.bytes);
    std::ranges::copy(what.cdb, request.command.Cdb);
    request.command.CdbLength = what.cdb.size();
    request.command.TypeAttrDir = ciss_type_attr_dir(CISS_TYPE_COMMAND, CISS_ATTR_SIMPLE, direction);
    request.chunk_bytes = BIG_PASSTHRU_MAX_CHUNK_BYTES;
    request.buffer_bytes = buffer.size();
    request.buffer = buffer.empty() ? 0 : space.map(buffer.data(), buffer.size());

    if (const int result = controller_ioctl(CISS_BIG_PASSTHRU, space, space.map(&request, sizeof(request))); result < 0)
        return refusal(result, describe_errno(result));
    reply answer = reply_of(request.command);
    if (what.in_bytes)
        keep_data(answer, buffer);
    return answer;
}

reply bmic_read(u8 opcode, size_t length, bmic_address address)
{
    command what = bmic_command(CISS_BMIC_READ, opcode, length, address);
    what.in_bytes = length;
    return ciss(CONTROLLER_LUN, what);
}

reply bmic_write(u8 opcode, std::span<const u8> data, bmic_address address)
{
    command what = bmic_command(CISS_BMIC_WRITE, opcode, data.size(), address);
    what.out.assign(data.begin(), data.end());
    return ciss(CONTROLLER_LUN, what);
}

outcome rescan()
{
    const int result = controller_ioctl(CISS_REVALIDATE_VOLUMES, user_space{}, 0);
    return {result < 0 ? describe_errno(result) : ""};
}

// ---- The mid-layer.

bool is_scsi_device(unsigned unit)
{
    return bool(block_queue(unit));
}

reply scsi(unsigned unit, const command &what)
{
    const scsi_device_ref device = scsi_find_device(0, 0, unit);
    if (!device || device->type != SCSI_TYPE_DISK)
        return refusal(-ENODEV, scsi_hosts().empty() ? NO_CONTROLLER : NO_VOLUME);
    if (const char *why = malformed(what, device->host->max_sectors * BLOCK_BYTES))
        return refusal(-EINVAL, why);

    dma_buffer buffer(what.in_bytes + what.out.size());
    std::ranges::fill(buffer.span(), 0);
    std::ranges::copy(what.out, buffer.data());
    const scatterlist piece{buffer.data(), u32(buffer.size())};

    scsi_cmnd sent{
        .device = device.get(), .cmd_len = u8(what.cdb.size()), .sg = &piece, .sg_count = buffer.size() != 0};
    std::ranges::copy(what.cdb, sent.cmnd);
    sent.sc_data_direction = what.in_bytes ? DMA_FROM_DEVICE : what.out.empty() ? DMA_NONE : DMA_TO_DEVICE;
    scsi_execute(&sent);

    reply answer = reply_of(sent);
    if (sent.abandoned)
        buffer.abandon();
    else if (what.in_bytes)
        keep_data(answer, buffer.span());
    return answer;
}

outcome transfer_blocks(unsigned unit, u64 first, u64 count, const block_source &source, const block_sink &sink)
{
    block_queue queue(unit);
    if (!queue)
        return {scsi_hosts().empty() ? NO_CONTROLLER : NO_VOLUME};

    struct piece {
        dma_buffer buffer;
        u64 done_before;
        std::span<u8> data;
    };
    const u64 piece_blocks = std::min<u64>(queue.largest_command_blocks(), std::max<u64>(count, 1));
    const size_t most_pieces = std::min<size_t>(queue.depth(), BYTES_IN_FLIGHT / (piece_blocks * BLOCK_BYTES));
    std::vector<piece> pieces;
    std::vector<size_t> idle;
    outcome result;

    for (u64 next = 0; (next < count && result) || queue.outstanding();) {
        if (next < count && result && queue.outstanding() < most_pieces) {
            if (idle.empty()) {
                idle.push_back(pieces.size());
                pieces.push_back({dma_buffer(piece_blocks * BLOCK_BYTES)});
            }
            piece &it = pieces[idle.back()];
            it.done_before = next;
            it.data = it.buffer.span().first(std::min(piece_blocks, count - next) * BLOCK_BYTES);
            if (source && !(result = source(next * BLOCK_BYTES, it.data)))
                continue;
            queue.submit(source ? block_queue::writing : block_queue::reading, first + next, it.data, idle.back());
            idle.pop_back();
            next += piece_blocks;
            continue;
        }

        const block_queue::finished ended = queue.wait();
        const piece &it = pieces[ended.tag];
        idle.push_back(ended.tag);
        if (result && !ended)
            result = {ended.error + ", in " + std::to_string(it.data.size() / BLOCK_BYTES) + " blocks at " +
                      std::to_string(first + it.done_before)};
        if (ended && sink) {
            const outcome taken = sink(it.done_before * BLOCK_BYTES, it.data);
            result = result ? taken : result;
        }
    }

    for (piece &it : pieces) {
        if (queue.has_abandoned_commands())
            it.buffer.abandon();
    }
    return result;
}

outcome read_blocks(unsigned unit, u64 block, std::span<u8> data)
{
    return transfer_blocks(unit, block, data.size() / BLOCK_BYTES, nullptr,
                           [data](u64 offset, std::span<const u8> got) {
                               std::ranges::copy(got, &data[offset]);
                               return outcome{};
                           });
}

outcome write_blocks(unsigned unit, u64 block, std::span<const u8> data)
{
    const auto fill = [data](u64 offset, std::span<u8> room) {
        std::ranges::copy(data.subspan(offset, room.size()), room.begin());
        return outcome{};
    };
    return transfer_blocks(unit, block, data.size() / BLOCK_BYTES, fill, nullptr);
}

outcome flush_volume(unsigned unit)
{
    command flush{bytes(10)};
    flush.cdb[0] = SCSI_SYNCHRONIZE_CACHE_10;
    return {scsi(unit, flush).error};
}

// ---- The proc file.

outcome read_proc_file(std::string &text)
{
    const int result = proc_read(PROC_FILE, text);
    return {result < 0 ? describe_errno(result) : ""};
}

outcome write_proc_file(const std::string &line)
{
    const int result = proc_write(PROC_FILE, line);
    return {result == -EFAULT ? CONSOLE_BUSY : result < 0 ? describe_errno(result) : ""};
}

}  // namespace tarvo::host
