// Why a drive was taken out of service. The codes are stored on the drives and reported to the management tools.
#pragma once
#include "platform/types.h"

namespace tarvo {

enum failure_reason : u8 {
    FAIL_NONE = 0,
    FAIL_TOO_SMALL_AT_LOAD = 1,
    FAIL_RIS_ERASE = 2,
    FAIL_RIS_WRITE = 3,
    FAIL_HOST_REQUEST = 4,
    FAIL_REMAP = 5,
    FAIL_REMAP_AT_START = 6,
    FAIL_TIMEOUT = 7,
    FAIL_AUTOSENSE = 8,
    FAIL_FATAL_MEDIUM_ERROR = 9,
    FAIL_POSITIONING_ERROR = 10,
    FAIL_NOT_READY = 11,
    FAIL_STILL_NOT_READY = 12,
    FAIL_HARDWARE_ERROR = 13,
    FAIL_ABORTED_COMMAND = 14,
    FAIL_WRITE_PROTECTED = 15,
    FAIL_SPIN_UP_IN_RECOVERY = 16,
    FAIL_REBUILD_WRITE = 17,
    FAIL_TOO_SMALL_AT_HOT_PLUG = 18,
    FAIL_RESET_RECOVERY = 19,
    FAIL_HOT_REMOVED = 20,
    FAIL_REQUEST_SENSE_AT_START = 21,
    FAIL_SPIN_UP_AT_START = 22,
    FAIL_INQUIRY = 23,
    FAIL_READ_CAPACITY = 25,
    FAIL_BLOCK_FORMAT = 26,
    FAIL_REQUEST_SENSE_AT_HOT_PLUG = 27,
    FAIL_SPIN_UP_AT_HOT_PLUG = 28,
    FAIL_WRITE_AFTER_REMAP = 29,
    FAIL_REQUEST_REFUSED = 30,
    FAIL_UNHANDLED_SENSE = 31,
    FAIL_NOT_READY_FOR_SAVE = 32,
    FAIL_NOT_A_DISK = 33,
    FAIL_VPD_PAGE = 34,
    FAIL_MODE_SENSE = 35,
    FAIL_WRONG_TYPE_AT_HOT_PLUG = 37,
    FAIL_WRONG_TYPE_AT_LOAD = 38,
    FAIL_ADAPTER = 39,
    FAIL_WRITE_RETRY = 43,
    FAIL_PREDICTED = 55,
    FAIL_REPORTED_BY_PORT = 56,
    FAIL_WITHOUT_SELF_TEST = 57,
    FAIL_MEDIA_RETEST_WRITE = 58,
    FAIL_BACKGROUND_TEST = 59,
    FAIL_NO_LINK = 67,  // it is seated in its bay, but its link has never come up
    FAIL_UNSPECIFIED = 127,

    // A drive that is offline, not failed, carries one of these three.
    OFFLINE_FOR_ERASE = 128,
    OFFLINE_TOO_SMALL = 129,
    OFFLINE_WRONG_TYPE = 130,

    FAIL_AFTER_ERASE = 131,
};

}  // namespace tarvo
