// Families of additional sense codes that recovery and the error statistics treat alike.
#pragma once
#include "firmware/protocol/devices/scsi.h"

namespace tarvo {

// Codes that only recovery looks at.
constexpr u8 ASC_INCOMPATIBLE_MEDIUM = 0x30;
constexpr u8 ASC_SELF_TEST_FAILURE = 0x42;
constexpr u8 ASC_SELF_CONFIGURATION_FAILED = 0x4C;
constexpr u8 ASC_SERVO_FAULT = 0x62;
constexpr u8 ASC_VENDOR_MOTOR_FAULT = 0xC4;

// One block can't be read or written.
constexpr bool is_unrecovered_block(u8 asc)
{
    return asc == ASC_WRITE_FAULT || asc == ASC_WRITE_ERROR || asc == ASC_DATA_SYNC_MARK_ERROR ||
           (asc >= ASC_ID_CRC_ERROR && asc <= ASC_RECORD_NOT_FOUND);
}

// The head didn't get there.
constexpr bool is_positioning_error(u8 asc)
{
    return asc == ASC_NO_SEEK_COMPLETE || asc == ASC_COMMUNICATION_FAILURE || asc == ASC_TRACK_FOLLOWING_ERROR ||
           asc == ASC_POSITIONING_ERROR;
}

// As a medium error: no other block will fare better.
constexpr bool condemns_drive(u8 asc)
{
    return asc == ASC_DEFECT_LIST_ERROR || asc == ASC_DEFECT_LIST_NOT_FOUND || asc == ASC_WRITE_PROTECTED ||
           (asc >= ASC_INCOMPATIBLE_MEDIUM && asc <= ASC_NO_DEFECT_SPARE) ||
           (asc >= ASC_DIAGNOSTIC_FAILURE && asc <= ASC_SELF_TEST_FAILURE) || asc == ASC_OPERATOR_REQUEST;
}

// As an aborted command: the cable is suspect.
constexpr bool is_link_error(u8 asc)
{
    return asc == ASC_DATA_PHASE_ERROR || asc == ASC_PARITY_ERROR;
}

}  // namespace tarvo
