/*
 * Reads or writes a byte range of an I2C device for a host command. The CDB's function names the
 * device, its target the offset and its parameter the length, with the first segment's length in
 * place of a zero. The range is checked against the device's size before a buffer is taken or a
 * transfer starts. Both directions share one retry helper, and a write must also be read back
 * unchanged.
 */
#include "firmware/commands/diags/interfaces/i2c_api.h"

#include <cstring>

#include "firmware/board/hw/board/board.h"
#include "firmware/commands/diags/request.h"
#include "firmware/commands/scsi_targets/replies.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

constexpr unsigned ATTEMPTS = 5;

struct device_range {
    u32 handle;
    u32 offset;
    u32 bytes;
};

template <typename Transfer>
bool succeeds(const char *verb, Transfer transfer, const device_range &range, u8 *buffer)
{
    // A short transfer counts as a failure, and each attempt starts again at the first byte of the
    // range.
    for (unsigned attempt = 0; attempt < ATTEMPTS; attempt++)
        if (transfer(range.handle, buffer, range.offset, range.bytes) == range.bytes)
            return true;
    sob_alert("I2C %s Failed: I2C device %u\n", verb, range.handle);
    return false;
}

handler_result read_range(logical_request *lreq, const device_range &range)
{
    const owned_buffer data = SHRAM_buffer(range.bytes, MEM_NO_WAIT);
    if (!data.data())
        return finish_command(lreq, STATUS_FAILED);
    if (!succeeds("read", board_read_i2c_device, range, data))
        (void)scsi_check_condition(lreq, SENSE_MISCOMPARE, ASC_DIAGNOSTIC_FAILURE);  // what has come is sent too
    return finish_with_buffer(lreq, data, range.bytes);
}

handler_result write_range(logical_request *lreq, const device_range &range)
{
    const owned_buffer data = SHRAM_buffer(range.bytes, MEM_NO_WAIT);
    // Both buffers are taken before the device is written, so a shortage of memory leaves it
    // untouched.
    const owned_buffer read_back = SHRAM_buffer(range.bytes, MEM_NO_WAIT);
    if (data.data() && read_back.data()) {
        bmic_fetch_parse_data(lreq, data, range.bytes);
        // A mismatch fails the command without another write, and nothing is rolled back.
        if (succeeds("write", board_write_i2c_device, range, data) &&
            succeeds("read", board_read_i2c_device, range, read_back) && memcmp(data, read_back, range.bytes) == 0)
            return HANDLER_FINISHED;
        UART_Print(0, "I2C Write Verify FAILED\n");
    }
    UART_Print(0, "I2CWrite to I2C device %u failed\n", range.handle);
    return finish_command(lreq, STATUS_FAILED);
}

}  // namespace

handler_result DiagReadWriteI2C(logical_request *lreq)
{
    const diag_cdb &cdb = diag_cdb_of(lreq);
    const device_range range = {cdb.function, cdb.target,
                                cdb.parameter != 0 ? cdb.parameter.get() : first_segment_bytes(lreq)};
    // The sum is made in 64 bits. In 32 bits, offset 0xFFFFFFFF with 2 bytes would wrap to 1 and
    // pass.
    if (range.bytes == 0 || u64{range.offset} + range.bytes > board_get_i2c_device_size(range.handle))
        return finish_command(lreq, STATUS_INVALID);

    if (cdb.opcode == CISS_BMIC_READ)
        return read_range(lreq, range);
    return cdb.opcode == CISS_BMIC_WRITE ? write_range(lreq, range) : finish_command(lreq, STATUS_INVALID);
}

}  // namespace tarvo
