// What an internal command asks of the device, and a maker for each command that asks more than its opcode.
#pragma once
#include "firmware/base/flag_set.h"
#include "firmware/protocol/devices/scsi.h"

namespace tarvo {

// Operations that are no SCSI commands.
enum : u8 {
    INTERNAL_OP_SMP = 0x40,              // with the physical request's request_type set to SMP
    INTERNAL_OP_VENDOR_TLR = 0xC2,       // switches the transport layer retries of one of our own tapes
    INTERNAL_OP_ADAPTER_REQUEST = 0xE1,  // the caller has set the transfer
    INTERNAL_OP_PREPARED_BMIC = 0xE2,    // the caller has built the CDB in the physical request
};

// How internal_command treats a command. None of these is copied into the CDB as it is.
using internal_options = flag_set<struct internal_options_tag, u8>;

// START STOP UNIT
constexpr internal_options INTERNAL_START{0x01};
constexpr internal_options INTERNAL_IMMED{0x02};
// WRITE: each of the `copies` is stored behind internal_cmd::buffer2.
constexpr internal_options INTERNAL_PREFIXED{0x08};
// SMP: the request frame is at the start of the buffer and the response comes SMP_RESPONSE_OFFSET bytes behind.
constexpr internal_options INTERNAL_SMP_FRAME_IN_BUFFER{0x10};
// READ: the data is XORed into the physical request's parity_buffer_address.
constexpr internal_options INTERNAL_XOR_READ{0x20};
// READ, WRITE, TEST UNIT READY, START STOP UNIT, SEND DIAGNOSTIC, SMP: what the caller has put into the logical request
// stays.
constexpr internal_options INTERNAL_KEEP_REQUEST_TYPE{0x40};
constexpr internal_options INTERNAL_KEEP_UNIT{0x80};

// A bare opcode converts to one.
struct internal_op {
    u8 opcode;
    u8 page;      // INQUIRY, MODE SENSE, LOG SENSE and SELECT, RECEIVE DIAGNOSTIC RESULTS; with its page control
    u8 modifier;  // byte 1 of the CDB: a service action, a buffer mode, or the command's own bits
    u8 copies;    // WRITE stores the buffer this many times in a row; 0 counts as 1, but takes no prefix
    internal_options options;

    constexpr internal_op(u8 code = 0, u8 page_code = 0, u8 byte_1 = 0, u8 times = 0, internal_options how = {})
        : opcode(code), page(page_code), modifier(byte_1), copies(times), options(how)
    {}

    constexpr internal_op with(internal_options more) const { return {opcode, page, modifier, copies, options | more}; }
};

namespace op {

// clang-format off
//                                                                    opcode                           page  modifier
constexpr internal_op vpd_page(u8 page)                     { return {SCSI_INQUIRY,                    page}; }
constexpr internal_op mode_sense(u8 page)                   { return {SCSI_MODE_SENSE_6,               page}; }
constexpr internal_op log_sense(u8 page)                    { return {SCSI_LOG_SENSE,                  page}; }
constexpr internal_op log_select(u8 page)                   { return {SCSI_LOG_SELECT,                 page}; }
constexpr internal_op diagnostic_page(u8 page)              { return {SCSI_RECEIVE_DIAGNOSTIC_RESULTS, page}; }
constexpr internal_op mode_select(bool save)                { return {SCSI_MODE_SELECT_6,              0,    save}; }
constexpr internal_op send_diagnostic(u8 bits)              { return {SCSI_SEND_DIAGNOSTIC,            0,    bits}; }
constexpr internal_op read_buffer(u8 mode)                  { return {SCSI_READ_BUFFER,                0,    mode}; }
constexpr internal_op write_buffer(u8 mode)                 { return {SCSI_WRITE_BUFFER,               0,    mode}; }
constexpr internal_op service_action_in(u8 action)          { return {SCSI_SERVICE_ACTION_IN,          0,    action}; }
constexpr internal_op service_action_out(u8 action)         { return {SCSI_SERVICE_ACTION_OUT,         0,    action}; }
constexpr internal_op maintenance_out(u8 action)            { return {SCSI_MAINTENANCE_OUT,            0,    action}; }
constexpr internal_op sanitize(u8 action)                   { return {SCSI_SANITIZE,                   0,    action}; }
constexpr internal_op write_long_10(u8 bits)                { return {SCSI_WRITE_LONG_10,              0,    bits}; }
constexpr internal_op reassign_blocks(u8 bits)              { return {SCSI_REASSIGN_BLOCKS,            0,    bits}; }
constexpr internal_op vendor_tlr(bool on)                   { return {INTERNAL_OP_VENDOR_TLR,          0,    on}; }
// clang-format on

// The bare opcode asks with the partial medium indicator set, and any modifier clears that.
constexpr internal_op capacity_of_whole_medium()
{
    return {SCSI_READ_CAPACITY_10, 0, 1};
}

constexpr internal_op repeated_write(u8 opcode, u8 copies)
{
    return {opcode, 0, 0, copies};
}

constexpr internal_op start_unit(bool immediate)
{
    return internal_op(SCSI_START_STOP_UNIT).with(immediate ? INTERNAL_START | INTERNAL_IMMED : INTERNAL_START);
}

// The drive answers at once.
constexpr internal_op stop_unit()
{
    return internal_op(SCSI_START_STOP_UNIT).with(INTERNAL_IMMED);
}

constexpr internal_op smp(bool frame_in_buffer)
{
    return internal_op(INTERNAL_OP_SMP).with(frame_in_buffer ? INTERNAL_SMP_FRAME_IN_BUFFER : internal_options{});
}

}  // namespace op
}  // namespace tarvo
