// SENSE_LOCAL_NVRAM, SENSE_FACTORY_NVRAM, SENSE_CACHE_NVRAM, SET_FACTORY_NVRAM and I2C_NVRAM_PASSTHRU.
#include "firmware/commands/bmic/nvram_commands.h"

#include <algorithm>
#include <optional>

#include "firmware/board/hal_varkel/i2c.h"
#include "firmware/board/hw/board/board.h"
#include "firmware/board/hw/managed_cable/managed_cable.h"
#include "firmware/commands/bmic/handler.h"
#include "firmware/drives/encl/i2c_backplane/backplane_bus.h"
#include "firmware/protocol/bmic/nvram_buffers.h"
#include "firmware/protocol/devices/scsi.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

constexpr request_status STATUS_NO_ANSWER = STATUS_FAILED | STATUS_ONE_RETRY;

// By nvram_id.
constexpr u32 BOARD_HANDLES[] = {I2C_DEV_LOCAL_NVRAM, I2C_DEV_HOST_NVRAM, I2C_DEV_CACHE_NVRAM, I2C_DEV_BOOTSTRAP};

struct nvram {
    enum { on_board, on_backplane, in_cable } place;
    u32 handle;  // of a cable: its signal group
    u32 size;
};

std::optional<nvram> nvram_of_group(u32 group)
{
    constexpr u32 ONE_OFFSET_BYTE_REACHES = 256;
    if (board_is_sig_group_internal(group)) {
        const u8 handle = board_get_internal_signal_group_count() != 0 ? get_i2c_handle_bp_nvram_by_group(group)
                                                                       : NO_BACKPLANE_HANDLE;
        if (handle != NO_BACKPLANE_HANDLE)
            return nvram{nvram::on_backplane, handle, ONE_OFFSET_BYTE_REACHES};
    } else if (board_get_external_signal_group_count() != 0 &&
               group < u32{board_get_total_connector_count()} - board_get_internal_connector_count()) {
        return nvram{nvram::in_cable, group, ONE_OFFSET_BYTE_REACHES};
    }
    return std::nullopt;
}

// Returns the bytes moved.
u32 transfer(const nvram &device, bool write, u32 offset, u32 length, u8 *buffer)
{
    switch (device.place) {
    case nvram::on_backplane:
        return write ? i2c_backplane_write_device(device.handle, offset, length, buffer)
                     : i2c_backplane_read_device(device.handle, offset, length, buffer);
    case nvram::in_cable:
        return write ? HAL_API_I2C_Direct_Write(&managed_cable_devices[device.handle], offset, length, buffer)
                     : HAL_API_I2C_Direct_Read(&managed_cable_devices[device.handle], offset, length, buffer);
    default:
        return write ? board_write_i2c_device(device.handle, buffer, offset, length)
                     : board_read_i2c_device(device.handle, buffer, offset, length);
    }
}

nvram board_nvram(u8 id)
{
    return {nvram::on_board, BOARD_HANDLES[id], board_get_i2c_device_size(BOARD_HANDLES[id])};
}

// The host gets no bytes unless all of them have been read.
handler_result serve(logical_request *lreq, const nvram &device, bool write, u32 offset, u32 length)
{
    const owned_buffer buffer = heap_buffer(length);
    if (write)
        bmic_fetch_parse_data(lreq, buffer, length);
    if (transfer(device, write, offset, length, buffer) != length)
        return finish_command(lreq, STATUS_NO_ANSWER);
    return write ? HANDLER_FINISHED : finish_with_buffer(lreq, buffer, length);
}

}  // namespace

handler_result bmic_SenseNVRAM(logical_request *lreq)
{
    const nvram device = board_nvram(lreq->command == BMIC_SENSE_LOCAL_NVRAM     ? NVRAM_ID_LOCAL
                                     : lreq->command == BMIC_SENSE_FACTORY_NVRAM ? NVRAM_ID_HOST
                                                                                 : NVRAM_ID_CACHE);
    return device.size != 0 ? serve(lreq, device, false, 0, device.size) : finish_command(lreq, STATUS_NO_ANSWER);
}

handler_result bmic_SetNVRAM(logical_request *lreq)
{
    return serve(lreq, board_nvram(NVRAM_ID_HOST), true, 0, FACTORY_NVRAM_BYTES);
}

handler_result bmic_i2c_nvram_passthru(logical_request *lreq)
{
    const u8 id = static_cast<u8>(lreq->block >> 24);
    const bool write = lreq->block & NVRAM_PASSTHRU_WRITES;
    const u32 offset = static_cast<u16>(lreq->block);
    const u32 length = static_cast<u32>(std::min<u64>(static_cast<u16>(lreq->block_count), command_data_bytes(lreq)));
    UART_Print(0, "i2c_nvram_passthru: block = 0x%016lx block_count = %u\n", lreq->block, lreq->block_count);
    UART_Print(0, "dev_id  = %u\niswrite = %u\noffset  = %u\nlength  = %u\n", id, write, offset, length);
    if (length == 0 || id >= NVRAM_ID_COUNT)
        return finish_command(lreq, STATUS_INVALID);

    const std::optional<nvram> device =
        id < NVRAM_ID_FIRST_GROUP ? board_nvram(id) : nvram_of_group(id - NVRAM_ID_FIRST_GROUP);
    if (!device) {
        bmic_set_cmd_error(lreq, SENSE_ILLEGAL_REQUEST, ASC_INVALID_FIELD_IN_PARAMETERS, ASCQ_NONE);
        return HANDLER_FINISHED;
    }
    if (offset + length > device->size)
        return finish_command(lreq, STATUS_INVALID);

    const handler_result result = serve(lreq, *device, write, offset, length);
    if (status_failed(lreq->status))
        UART_Print(0, "Unable to %s dev_id %u\n", write ? "write to" : "read from", id);
    return result;
}

}  // namespace tarvo
