// The vocabulary of SCSI: operation codes, status bytes, sense data and device types.
#pragma once
#include "firmware/base/wire.h"

namespace tarvo {

constexpr unsigned SCSI_MAX_CDB_BYTES = 16;

enum scsi_opcode : u8 {
    SCSI_TEST_UNIT_READY = 0x00,
    SCSI_REZERO_UNIT = 0x01,
    SCSI_REQUEST_SENSE = 0x03,
    SCSI_FORMAT_UNIT = 0x04,
    SCSI_REASSIGN_BLOCKS = 0x07,
    SCSI_READ_6 = 0x08,
    SCSI_WRITE_6 = 0x0A,
    SCSI_SEEK_6 = 0x0B,
    SCSI_READ_REVERSE = 0x0F,
    SCSI_WRITE_FILEMARKS = 0x10,
    SCSI_INQUIRY = 0x12,
    SCSI_VERIFY_6 = 0x13,
    SCSI_MODE_SELECT_6 = 0x15,
    SCSI_RESERVE = 0x16,
    SCSI_RELEASE = 0x17,
    SCSI_MODE_SENSE_6 = 0x1A,
    SCSI_START_STOP_UNIT = 0x1B,
    SCSI_RECEIVE_DIAGNOSTIC_RESULTS = 0x1C,
    SCSI_SEND_DIAGNOSTIC = 0x1D,
    SCSI_PREVENT_REMOVAL = 0x1E,
    SCSI_READ_CAPACITY_10 = 0x25,
    SCSI_BMIC_DATA_IN = 0x26,
    SCSI_BMIC_DATA_OUT = 0x27,
    SCSI_READ_10 = 0x28,
    SCSI_WRITE_10 = 0x2A,
    SCSI_SEEK_10 = 0x2B,
    SCSI_WRITE_VERIFY_10 = 0x2E,
    SCSI_VERIFY_10 = 0x2F,
    SCSI_PREFETCH_10 = 0x34,
    SCSI_SYNCHRONIZE_CACHE_10 = 0x35,
    SCSI_READ_DEFECTS_10 = 0x37,
    SCSI_WRITE_BUFFER = 0x3B,
    SCSI_READ_BUFFER = 0x3C,
    SCSI_READ_LONG_10 = 0x3E,
    SCSI_WRITE_LONG_10 = 0x3F,
    SCSI_WRITE_SAME_10 = 0x41,
    SCSI_UNMAP = 0x42,
    SCSI_SANITIZE = 0x48,
    SCSI_LOG_SELECT = 0x4C,
    SCSI_LOG_SENSE = 0x4D,
    SCSI_XD_WRITE_10 = 0x50,
    SCSI_XP_WRITE_10 = 0x51,
    SCSI_XD_WRITE_READ_10 = 0x53,
    SCSI_MODE_SELECT_10 = 0x55,
    SCSI_RESERVE_10 = 0x56,
    SCSI_RELEASE_10 = 0x57,
    SCSI_MODE_SENSE_10 = 0x5A,
    SCSI_PERSISTENT_RESERVE_IN = 0x5E,
    SCSI_PERSISTENT_RESERVE_OUT = 0x5F,
    SCSI_VARIABLE_LENGTH = 0x7F,
    SCSI_ATA_PASS_THROUGH_16 = 0x85,
    SCSI_ACCESS_CONTROL_IN = 0x86,
    SCSI_ACCESS_CONTROL_OUT = 0x87,
    SCSI_READ_16 = 0x88,
    SCSI_WRITE_16 = 0x8A,
    SCSI_OR_WRITE_16 = 0x8B,
    SCSI_WRITE_ATTRIBUTE = 0x8D,
    SCSI_WRITE_VERIFY_16 = 0x8E,
    SCSI_VERIFY_16 = 0x8F,
    SCSI_SYNCHRONIZE_CACHE_16 = 0x91,
    SCSI_WRITE_SAME_16 = 0x93,
    SCSI_SERVICE_ACTION_IN = 0x9E,
    SCSI_SERVICE_ACTION_OUT = 0x9F,
    SCSI_REPORT_LUNS = 0xA0,
    SCSI_ATA_PASS_THROUGH_12 = 0xA1,
    SCSI_SECURITY_PROTOCOL_IN = 0xA2,
    SCSI_MAINTENANCE_IN = 0xA3,
    SCSI_MAINTENANCE_OUT = 0xA4,
    SCSI_READ_12 = 0xA8,
    SCSI_WRITE_12 = 0xAA,
    SCSI_WRITE_VERIFY_12 = 0xAE,
    SCSI_VERIFY_12 = 0xAF,
    SCSI_SECURITY_PROTOCOL_OUT = 0xB5,
    SCSI_READ_DEFECTS_12 = 0xB7,

    // The controller's own, in the vendor range.
    SCSI_CISS_DATA_IN = 0xC0,
    SCSI_CISS_DATA_OUT = 0xC1,
    SCSI_CISS_REPORT_LOGICAL_LUNS = 0xC2,
    SCSI_CISS_REPORT_PHYSICAL_LUNS = 0xC3,
    SCSI_PARAID_SCSI_PASSTHRU = 0xC5,
    SCSI_PARAID_SATA_PASSTHRU = 0xC6,
    SCSI_PARAID_PASSTHRU_16 = 0xD0,
    SCSI_DROP_DEAD = 0xDD,
    SCSI_QV_ADAPTER_COMMAND = 0xE1,
    SCSI_QV_SEP_PASS_THRU_10 = 0xE2,
};

// Byte 1 of the commands that have one.
constexpr u8 SCSI_SERVICE_ACTION_MASK = 0x1F;
enum scsi_service_action : u8 {
    SCSI_SA_REPORT_DEVICE_IDENTIFIER = 0x05,  // MAINTENANCE IN
    SCSI_SA_SET_DEVICE_IDENTIFIER = 0x06,     // MAINTENANCE OUT
    SCSI_SA_READ_CAPACITY_16 = 0x10,          // SERVICE ACTION IN
    SCSI_SA_READ_LONG_16 = 0x11,              // SERVICE ACTION IN
    SCSI_SA_WRITE_LONG_16 = 0x11,             // SERVICE ACTION OUT
};

// Byte 1 of a VERIFY, but for the short form, which has its address there.
constexpr u8 VERIFY_BYTE_CHECK_MASK = 0x06;
enum verify_byte_check : u8 {
    VERIFY_READ_ONLY = 0x00,
    VERIFY_COMPARE_ALL = 0x02,
    VERIFY_COMPARE_WITH_ONE_BLOCK = 0x06,
};

enum scsi_status_byte : u8 {
    SCSI_STATUS_GOOD = 0x00,
    SCSI_STATUS_CHECK_CONDITION = 0x02,
    SCSI_STATUS_CONDITION_MET = 0x04,
    SCSI_STATUS_BUSY = 0x08,
    SCSI_STATUS_RESERVATION_CONFLICT = 0x18,
    SCSI_STATUS_COMMAND_TERMINATED = 0x22,
    SCSI_STATUS_TASK_SET_FULL = 0x28,
    SCSI_STATUS_ACA_ACTIVE = 0x30,
    SCSI_STATUS_TASK_ABORTED = 0x40,
};

enum scsi_sense_key : u8 {
    SENSE_NO_SENSE = 0x0,
    SENSE_RECOVERED_ERROR = 0x1,
    SENSE_NOT_READY = 0x2,
    SENSE_MEDIUM_ERROR = 0x3,
    SENSE_HARDWARE_ERROR = 0x4,
    SENSE_ILLEGAL_REQUEST = 0x5,
    SENSE_UNIT_ATTENTION = 0x6,
    SENSE_DATA_PROTECT = 0x7,
    SENSE_BLANK_CHECK = 0x8,
    SENSE_VENDOR_SPECIFIC = 0x9,
    SENSE_COPY_ABORTED = 0xA,
    SENSE_ABORTED_COMMAND = 0xB,
    SENSE_VOLUME_OVERFLOW = 0xD,
    SENSE_MISCOMPARE = 0xE,
};
constexpr u8 SENSE_KEY_MASK = 0x0F;

// Additional sense codes.
enum scsi_asc : u8 {
    ASC_NONE = 0x00,
    ASC_NO_INDEX_SIGNAL = 0x01,
    ASC_NO_SEEK_COMPLETE = 0x02,
    ASC_WRITE_FAULT = 0x03,
    ASC_NOT_READY = 0x04,
    ASC_NO_RESPONSE_TO_SELECTION = 0x05,
    ASC_COMMUNICATION_FAILURE = 0x08,
    ASC_TRACK_FOLLOWING_ERROR = 0x09,
    ASC_WARNING = 0x0B,
    ASC_WRITE_ERROR = 0x0C,
    ASC_ID_CRC_ERROR = 0x10,
    ASC_UNRECOVERED_READ_ERROR = 0x11,
    ASC_ID_ADDRESS_MARK_NOT_FOUND = 0x12,
    ASC_DATA_ADDRESS_MARK_NOT_FOUND = 0x13,
    ASC_RECORD_NOT_FOUND = 0x14,
    ASC_POSITIONING_ERROR = 0x15,
    ASC_DATA_SYNC_MARK_ERROR = 0x16,
    ASC_RECOVERED_WITHOUT_CORRECTION = 0x17,
    ASC_RECOVERED_WITH_CORRECTION = 0x18,
    ASC_DEFECT_LIST_ERROR = 0x19,
    ASC_PARAMETER_LIST_LENGTH = 0x1A,
    ASC_DEFECT_LIST_NOT_FOUND = 0x1C,
    ASC_MISCOMPARE_DURING_VERIFY = 0x1D,
    ASC_INVALID_OPCODE = 0x20,
    ASC_LBA_OUT_OF_RANGE = 0x21,
    ASC_INVALID_FIELD_IN_CDB = 0x24,
    ASC_LUN_NOT_SUPPORTED = 0x25,
    ASC_INVALID_FIELD_IN_PARAMETERS = 0x26,
    ASC_WRITE_PROTECTED = 0x27,
    ASC_MEDIUM_MAY_HAVE_CHANGED = 0x28,
    ASC_POWER_ON_OR_RESET = 0x29,
    ASC_PARAMETERS_CHANGED = 0x2A,
    ASC_COMMAND_SEQUENCE_ERROR = 0x2C,
    ASC_COMMANDS_CLEARED = 0x2F,
    ASC_MEDIUM_FORMAT_CORRUPTED = 0x31,
    ASC_NO_DEFECT_SPARE = 0x32,
    ASC_SAVING_NOT_SUPPORTED = 0x39,
    ASC_MEDIUM_NOT_PRESENT = 0x3A,
    ASC_LOGICAL_UNIT_FAILURE = 0x3E,
    ASC_CONDITIONS_CHANGED = 0x3F,
    ASC_DIAGNOSTIC_FAILURE = 0x40,
    ASC_INTERNAL_TARGET_FAILURE = 0x44,
    ASC_PARITY_ERROR = 0x47,
    ASC_DATA_PHASE_ERROR = 0x4B,
    ASC_OVERLAPPED_COMMANDS = 0x4E,
    ASC_OPERATOR_REQUEST = 0x5A,
    ASC_FAILURE_PREDICTED = 0x5D,
    ASC_LOW_POWER_CONDITION = 0x5E,
    ASC_CONFIGURATION_FAILURE = 0x67,
    ASC_LUN_NOT_CONFIGURED = 0x68,
};

// Qualifiers, each under the code that it belongs to.
enum scsi_ascq : u8 {
    ASCQ_NONE = 0x00,
    ASCQ_ATA_INFORMATION_AVAILABLE = 0x1D,  // ASC_NONE

    // ASC_NOT_READY
    ASCQ_BECOMING_READY = 0x01,
    ASCQ_START_REQUIRED = 0x02,
    ASCQ_MANUAL_INTERVENTION = 0x03,
    ASCQ_FORMAT_IN_PROGRESS = 0x04,
    ASCQ_SELF_TEST_IN_PROGRESS = 0x09,
    ASCQ_SPIN_UP_REQUIRED = 0x11,
    ASCQ_SANITIZE_IN_PROGRESS = 0x1B,

    // ASC_POWER_ON_OR_RESET
    ASCQ_DEVICE_RESET_FUNCTION = 0x03,
    ASCQ_DEVICE_INTERNAL_RESET = 0x04,

    ASCQ_LOGICAL_UNIT_FAILURE = 0x01,  // ASC_LOGICAL_UNIT_FAILURE
    ASCQ_INQUIRY_DATA_CHANGED = 0x03,  // ASC_CONDITIONS_CHANGED
    ASCQ_ATTACHMENT_FAILED = 0x06,     // ASC_CONFIGURATION_FAILURE
};

// Byte 0 of sense data.
enum scsi_sense_response : u8 {
    SENSE_FIXED_CURRENT = 0x70,
    SENSE_FIXED_DEFERRED = 0x71,
    SENSE_DESCRIPTOR_CURRENT = 0x72,
    SENSE_DESCRIPTOR_DEFERRED = 0x73,
};
constexpr u8 SENSE_RESPONSE_MASK = 0x7F;
constexpr u8 SENSE_INFORMATION_VALID = 0x80;

struct fixed_sense {
    u8 response_code;
    u8 segment;
    u8 key;  // in the bits of SENSE_KEY_MASK
    be32 information;
    u8 additional_length;
    be32 command_specific;
    u8 asc;
    u8 ascq;
    u8 fru;
    u8 key_specific[3];
};
static_assert(sizeof(fixed_sense) == 18 && offsetof(fixed_sense, asc) == 12);
constexpr u8 FIXED_SENSE_ADDITIONAL_LENGTH = 10;

// The descriptors follow it.
struct descriptor_sense {
    u8 response_code;
    u8 key;
    u8 asc;
    u8 ascq;
    u8 reserved[3];
    u8 additional_length;
};
static_assert(sizeof(descriptor_sense) == 8);

// Descriptor sense that holds one descriptor, which names a block.
struct block_descriptor_sense {
    descriptor_sense header;
    u8 descriptor_type;
    u8 descriptor_length;
    u8 valid;
    u8 reserved;
    be64 information;
};
static_assert(sizeof(block_descriptor_sense) == 20);

// The answers to READ CAPACITY (10) and (16).
struct capacity_10 {
    be32 last_block;  // all ones tells the caller to use the longer command
    be32 block_bytes;
};

struct capacity_16 {
    be64 last_block;
    be32 block_bytes;
    u8 protection;
    u8 physical_exponent;  // in the low four bits
    be16 lowest_aligned_block;
    u8 reserved[16];
};
static_assert(sizeof(capacity_16) == 32);

// Byte 0 of inquiry data: a qualifier over a device type.
enum scsi_device_type : u8 {
    SCSI_TYPE_DISK = 0x00,
    SCSI_TYPE_TAPE = 0x01,
    SCSI_TYPE_PROCESSOR = 0x03,
    SCSI_TYPE_WRITE_ONCE = 0x04,
    SCSI_TYPE_OPTICAL = 0x05,
    SCSI_TYPE_OPTICAL_MEMORY = 0x07,
    SCSI_TYPE_CHANGER = 0x08,
    SCSI_TYPE_RAID_CONTROLLER = 0x0C,
    SCSI_TYPE_ENCLOSURE = 0x0D,
    SCSI_TYPE_UNKNOWN = 0x1F,
};
constexpr u8 SCSI_TYPE_MASK = 0x1F;
constexpr u8 SCSI_QUALIFIER_NOT_CONNECTED = 0x20;
constexpr u8 SCSI_QUALIFIER_NOT_SUPPORTED = 0x60;

constexpr u8 INQUIRY_EVPD = 0x01;  // byte 1 of the CDB

enum scsi_vpd_page : u8 {
    VPD_SUPPORTED_PAGES = 0x00,
    VPD_SERIAL_NUMBER = 0x80,
    VPD_DEVICE_IDENTIFICATION = 0x83,
    VPD_EXTENDED_INQUIRY = 0x86,
    VPD_ATA_INFORMATION = 0x89,
    VPD_BLOCK_LIMITS = 0xB0,
    VPD_BLOCK_CHARACTERISTICS = 0xB1,
    VPD_PROVISIONING = 0xB2,

    // Of the controller's volumes.
    VPD_VOLUME_GEOMETRY = 0xC1,
    VPD_VOLUME_OFFLOAD = 0xC2,
    VPD_VOLUME_STATUS = 0xC3,
};

enum scsi_mode_page : u8 {
    MODE_PAGE_NONE = 0x00,
    MODE_PAGE_ERROR_RECOVERY = 0x01,
    MODE_PAGE_DISCONNECT = 0x02,
    MODE_PAGE_FORMAT_DEVICE = 0x03,
    MODE_PAGE_DISK_GEOMETRY = 0x04,
    MODE_PAGE_VERIFY_RECOVERY = 0x07,
    MODE_PAGE_CACHING = 0x08,
    MODE_PAGE_CONTROL = 0x0A,
    MODE_PAGE_PROTOCOL_PORT = 0x19,
    MODE_PAGE_POWER_CONDITION = 0x1A,
    MODE_PAGE_INFORMATIONAL_EXCEPTIONS = 0x1C,
    MODE_PAGE_ALL = 0x3F,
};
constexpr u8 MODE_PAGE_CODE_MASK = 0x3F;

// Byte 2 of MODE SENSE, over the page code.
constexpr u8 MODE_VALUES_CURRENT = 0x00;
constexpr u8 MODE_VALUES_CHANGEABLE = 0x40;
constexpr u8 MODE_VALUES_DEFAULT = 0x80;
constexpr u8 MODE_VALUES_SAVED = 0xC0;
constexpr u8 MODE_VALUES_MASK = 0xC0;

}  // namespace tarvo
