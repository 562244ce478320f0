#include "host/status_text.h"

#include <algorithm>
#include <cstdio>
#include <initializer_list>
#include <utility>

#include "firmware/protocol/ciss.h"
#include "firmware/protocol/devices/scsi.h"
#include "platform/scsi.h"

namespace tarvo::host {
namespace {

using word_list = std::initializer_list<std::pair<u32, const char *>>;

const word_list STATUSES = {{0x00, ""},
                            {0x02, "check condition"},
                            {0x08, "busy"},
                            {0x18, "reservation conflict"},
                            {0x28, "task set full"},
                            {0x40, "task aborted"}};

const word_list SENSE_KEYS = {{0x0, "no sense"},       {0x1, "recovered error"}, {0x2, "not ready"},
                              {0x3, "medium error"},   {0x4, "hardware error"},  {0x5, "illegal request"},
                              {0x6, "unit attention"}, {0x7, "data protect"},    {0xB, "aborted command"},
                              {0xE, "miscompare"}};

const word_list SENSE_CODES = {{0x00, "no additional sense information"},
                               {0x04, "logical unit not ready"},
                               {0x0C, "write error"},
                               {0x11, "unrecovered read error"},
                               {0x14, "recorded entity not found"},
                               {0x18, "data recovered with correction"},
                               {0x1A, "parameter list length error"},
                               {0x1D, "the data differs"},
                               {0x20, "invalid command operation code"},
                               {0x21, "logical block address out of range"},
                               {0x24, "invalid field in CDB"},
                               {0x25, "logical unit not supported"},
                               {0x26, "invalid field in parameter list"},
                               {0x27, "write protected"},
                               {0x28, "medium may have changed"},
                               {0x29, "power on or reset occurred"},
                               {0x2A, "parameters changed"},
                               {0x30, "the volume may not be read"},
                               {0x39, "saving parameters not supported"},
                               {0x3A, "medium not present"},
                               {0x3E, "logical unit failure"},
                               {0x3F, "operating conditions have changed"},
                               {0x44, "internal target failure"},
                               {0x5D, "failure prediction threshold exceeded"},
                               {0x67, "a disk of the volume is not the one that belongs there"},
                               {0x68, "logical unit not configured"}};

const word_list HOST_BYTES = {{DID_OK, ""},
                              {DID_NO_CONNECT, "the device is gone, or the controller took the command for invalid"},
                              {DID_BUS_BUSY, "the bus stayed busy"},
                              {DID_TIME_OUT, "the command timed out"},
                              {DID_ABORT, "the command was aborted"},
                              {DID_ERROR, "the controller failed the command"},
                              {DID_RESET, "a reset ended the command"},
                              {DID_SOFT_ERROR, "the controller kept asking for a retry"}};

// The target's own status tells more than CMD_TARGET_STATUS, and a short answer is a good one.
const word_list CISS_STATUSES = {{CMD_SUCCESS, ""},
                                 {CMD_TARGET_STATUS, ""},
                                 {CMD_DATA_UNDERRUN, ""},
                                 {CMD_DATA_OVERRUN, "data overrun"},
                                 {CMD_INVALID, "invalid command"},
                                 {CMD_PROTOCOL_ERR, "protocol error"},
                                 {CMD_HARDWARE_ERR, "hardware error"},
                                 {CMD_CONNECTION_LOST, "connection lost"},
                                 {CMD_ABORTED, "aborted"},
                                 {CMD_ABORT_FAILED, "the abort failed"},
                                 {CMD_UNSOLICITED_ABORT, "aborted by the controller"},
                                 {CMD_TIMEOUT, "timed out"},
                                 {CMD_UNABORTABLE, "can't be aborted"},
                                 {CMD_TMF_STATUS, "task management response"}};

std::string word_for(u32 value, word_list words, const char *what)
{
    for (const auto &[known, word] : words) {
        if (known == value)
            return word;
    }
    char text[48];
    snprintf(text, sizeof(text), "%s %02Xh", what, value);
    return text;
}

// The controller gives "unrecovered read error" for any failure that has no sense data of its own. Null when it is
// true.
const char *failure_of(u8 opcode)
{
    switch (opcode) {
    case SCSI_READ_6:
    case SCSI_READ_10:
    case SCSI_READ_12:
    case SCSI_READ_16:
    case SCSI_VERIFY_6:
    case SCSI_VERIFY_10:
    case SCSI_VERIFY_12:
    case SCSI_VERIFY_16:
    case SCSI_ATA_PASS_THROUGH_12:
    case SCSI_ATA_PASS_THROUGH_16:
        return nullptr;
    case SCSI_WRITE_6:
    case SCSI_WRITE_10:
    case SCSI_WRITE_12:
    case SCSI_WRITE_16:
        return "the data could not be written: other blocks that can't be read may have to be written first";
    default:
        return "the command could not be carried out";
    }
}

}  // namespace

std::string describe_scsi_status(u8 opcode, u8 status, u32 sense_code)
{
    if (status == 0 || sense_code == 0)
        return word_for(status, STATUSES, "status");

    const u8 key = sense_code >> 16, code = sense_code >> 8, qualifier = sense_code;
    char numbers[16];
    snprintf(numbers, sizeof(numbers), " (%X/%02X/%02X)", key, code, qualifier);
    if (const char *instead =
            key == SENSE_MEDIUM_ERROR && code == ASC_UNRECOVERED_READ_ERROR ? failure_of(opcode) : nullptr)
        return instead + std::string(numbers);

    const auto known = std::ranges::find(SENSE_CODES, code, &word_list::value_type::first);
    return word_for(key, SENSE_KEYS, "sense key") +
           (known != SENSE_CODES.end() ? ", " + std::string(known->second) : "") + numbers;
}

std::string describe_host_byte(u8 host_byte)
{
    return word_for(host_byte, HOST_BYTES, "host status");
}

std::string describe_ciss_status(u16 command_status)
{
    return word_for(command_status, CISS_STATUSES, "command status");
}

}  // namespace tarvo::host
