// DIAGS_PASS_THRU: its sub-codes, the tests that it queues with their results, and the replies of its interfaces.
#pragma once
#include "firmware/base/wire.h"

namespace tarvo {

enum diag_sub_code : u16 {
    DIAG_DEVICE_API = 0x80,
    DIAG_CARRIER_API = 0x81,
    DIAG_CABLE_API = 0x82,
    DIAG_BACKPLANE_API = 0x83,
    DIAG_SUPPORTED_TESTS = 0xD0,
    DIAG_QUEUE_TESTS = 0xD1,
    DIAG_RESULTS = 0xD3,
    DIAG_I2C_ACCESS = 0xD4,
    DIAG_VERSION = 0xD7,
    DIAG_PCIE_INFO = 0xD8,
    DIAG_NOTHING = 0xD9,
    DIAG_ECC_COUNT = 0xEA,
    DIAG_MESSAGE_COUNTS = 0xEB,
};

struct diag_cdb {
    u8 opcode;  // CISS_BMIC_READ or CISS_BMIC_WRITE
    u8 unit;
    le16 target;  // a device, a box, a register or an offset
    le16 parameter;
    u8 command;
    be16 sub_code;
    u8 function;  // of DIAG_QUEUE_TESTS the number of tests, of DIAG_I2C_ACCESS the device
    le16 extra;
};
static_assert(sizeof(diag_cdb) == 12 && offsetof(diag_cdb, function) == 9);

// As `target`: all of them, or the place before the first and behind the last.
constexpr u16 DIAG_ALL = 0xFFFF;
constexpr u16 DIAG_NO_DEVICE = 0xFFFF;

// ---- The tests.

enum diag_test_id : u8 {
    TEST_MEMORY = 1,
    TEST_CACHE = 2,
    TEST_DATA_RETENTION = 3,
    TEST_CONTROLLER_LEDS = 5,
    TEST_SAS = 8,
    TEST_SAS_PATTERN = 12,
    TEST_ENCLOSURE_LEDS = 15,
};

// Any number of these may be asked for at once. Of the other tests' subtests only one may.
enum memory_subtest : u16 {
    MEMORY_MOVING_INVERSION = 0x001,
    MEMORY_TURBO_INVERSION = 0x002,
    MEMORY_FIXED_PATTERNS = 0x004,
    MEMORY_ECC_COUNT = 0x100,
};

enum cache_subtest : u16 {
    CACHE_LFSR = 0x020,
    CACHE_PATTERN_FILL = 0x040,
    CACHE_WALKING_ONES = 0x080,
    CACHE_WALKING_ZEROS = 0x100,
    CACHE_DATA_INVERSION = 0x200,
};

enum retention_subtest : u16 { RETENTION_FILL = 1, RETENTION_VERIFY = 2 };
enum controller_led_subtest : u16 { CONTROLLER_LEDS_BLINK = 1 };
enum sas_subtest : u16 { SAS_SHORT_RUN = 2, SAS_LONG_RUN = 4 };

enum link_pattern : u16 {
    PATTERN_JTPAT = 0x01,
    PATTERN_RANDOM = 0x02,
    PATTERN_JTPAT_THEN_RANDOM = 0x04,
    PATTERN_D10_2 = 0x08,
    PATTERN_JTPAT_THEN_D10_2 = 0x10,
};

enum enclosure_led_subtest : u16 {
    SLOT_LEDS_SHOW = 0x01,
    SLOT_LEDS_STOP = 0x10,
    SLOT_LEDS_SHOW_TOO = 0x20,
    SLOT_LEDS_STOP_TOO = 0x40,
};

struct diag_test_cmd {
    diag_test_id test;
    u8 reserved;
    le16 subtest;
    le32 iterations;
};
static_assert(sizeof(diag_test_cmd) == 8);

enum diag_error : u8 {
    DIAG_PASSED = 0,
    DIAG_MISMATCH = 1,
    DIAG_MOVE_FAILED = 3,
    DIAG_ZERO_FILL_FAILED = 4,
    DIAG_CORRECTED_ECC = 7,
    DIAG_CACHE_ECC = 9,
    DIAG_BACKUP_FAILED = 11,
    DIAG_RESTORE_FAILED = 12,
    DIAG_BACKUP_HARDWARE_ERROR = 13,
    DIAG_RESTORE_NOT_CLEARED = 14,
    DIAG_CACHE_IN_USE = 15,  // its memory holds something that can't be put elsewhere
    DIAG_FILL_FAILED = 52,
    DIAG_CHECK_FAILED = 53,
    DIAG_LFSR_FILL_FAILED = 55,
    DIAG_NO_MEMORY = 61,
    DIAG_NO_DRIVES = 132,
    DIAG_WRITE_FAILED = 133,
    DIAG_READ_FAILED = 134,
    DIAG_DATA_DIFFERS = 135,
    DIAG_NO_CACHE_MEMORY = 153,
    DIAG_UNFINISHED = 254,  // never sent: a test that has given way leaves no result
    DIAG_INVALID_TEST = 255,
};

struct diag_result {
    diag_test_id test;
    diag_error error;
    le16 subtest;
    le32 data_1;  // the failing address, the count of corrected errors, or the state that the slots' LEDs show
    le32 data_2;  // what should have been there, or the count of uncorrectable errors
    u8 reserved[24];
};
static_assert(sizeof(diag_result) == 36);

constexpr unsigned MAX_DIAG_RESULTS = 16;

// ---- What is answered at once.

struct diag_supported_tests {
    le16 subtests[32];  // by test id
};

struct diag_version_reply {
    u8 diagnostics;
    u8 minor;
    u8 major;
    u8 reserved;
};

struct diag_pcie_registers {
    le32 device_capabilities;
    le16 device_control;
    le16 device_status;
    le32 link_capabilities;
    le16 link_control;
    le16 link_status;
};

struct diag_pcie_reply {
    u8 capability_id;
    u8 reserved;
    le16 capabilities;
    diag_pcie_registers own;
    diag_pcie_registers upstream;
};
static_assert(sizeof(diag_pcie_reply) == 36);

enum diag_ecc_function : u8 { ECC_COUNT_READ = 0, ECC_COUNT_RESET = 1 };

// ---- DIAG_DEVICE_API

enum diag_device_function : u8 {
    DEVICE_FIND_NEXT = 0x00,
    DEVICE_INQUIRY = 0x01,
    DEVICE_WWN = 0x02,
    DEVICE_BUFFER = 0x10,
    DEVICE_COUNT_ELEMENTS = 0x11,
    DEVICE_ELEMENT_STATUS = 0x12,
    DEVICE_SET_ELEMENTS = 0x13,
    DEVICE_BOX_DRIVE_MAP = 0x14,
    DEVICE_BOX_EXPANDERS = 0x15,
    DEVICE_PHYS_WITH_DRIVES = 0x16,
    DEVICE_PHYS_IN_RANGE = 0x17,
    DEVICE_PHYS_AT_RATE = 0x18,
    DEVICE_IO_MODULES = 0x20,
    DEVICE_API_REVISION = 0xFF,
};

// The low byte of a filter is a device type.
enum device_filter : u16 {
    FILTER_ANY_TYPE = 0x00FF,
    FILTER_NON_DISK = 0x0200,
    FILTER_PRESENT = 0x0400,  // with FILTER_SHELF: it has an active I/O module
    FILTER_DISK = 0x0800,
    FILTER_SHELF = 0x1000,
    FILTER_ONBOARD = 0x2000,  // an onboard expander, or what hangs on one
    FILTER_NOT_ONBOARD = 0x4000,
};

struct diag_io_modules_reply {
    u8 count;
    u8 present_map;
    char connector[2][2];
};

// ---- DIAG_CARRIER_API

enum diag_carrier_function : u8 {
    CARRIER_API_REGISTERS = 0x00,
    CARRIER_API_TRAY = 0x01,
    CARRIER_API_GENERATE_AUTHENTICATION = 0x02,
    CARRIER_API_RESET = 0x03,
    CARRIER_API_LEDS = 0x04,
    CARRIER_API_VERIFY_AUTHENTICATION = 0x05,
    CARRIER_API_CLEAR_ACTIVITY = 0x06,
    CARRIER_API_TRAY_OF_BAY = 0x07,
    CARRIER_API_ERROR = 0xEF,
    CARRIER_API_REVISION = 0xFF,
};

enum diag_carrier_error : u8 {
    VC_DIAG_OK = 0,
    VC_DIAG_NOT_PRESENT = 1,
    VC_DIAG_I2C_ERROR = 2,
    VC_DIAG_NO_MEMORY = 3,
    VC_DIAG_BAD_PARAMETER = 4,
    VC_DIAG_VERIFY_FAILED = 5,
    VC_DIAG_SEP_ERROR = 6,
};

struct diag_carrier_challenge {
    u8 challenge[16];
    u8 key_index;
};

constexpr u32 VC_DIAG_BAD_TABLE = 0xFFFF;

struct diag_verification_reply {
    be32 count;
    be32 failures[255];  // VC_DIAG_BAD_TABLE, or an enclosure processor's index
};
static_assert(sizeof(diag_verification_reply) == 1024);

// ---- DIAG_CABLE_API

enum diag_cable_function : u8 {
    CABLE_API_REGISTERS = 0x00,
    CABLE_API_TOGGLE = 0x01,
    CABLE_API_RESET = 0x02,
    CABLE_API_ERROR = 0xFE,
    CABLE_API_REVISION = 0xFF,
};

enum diag_cable_error : u8 { CABLE_DIAG_OK = 0, CABLE_DIAG_BAD_PARAMETER = 1, CABLE_DIAG_UNREADABLE = 2 };

struct diag_cable_registers {
    u8 external;
    u8 present;
    u8 interrupt;
    u8 power;  // always 0: these registers can't be read as a map
    u8 interrupt_pin;
    u8 reserved[11];
};
static_assert(sizeof(diag_cable_registers) == 16);

// ---- DIAG_BACKPLANE_API

enum diag_backplane_function : u8 {
    BACKPLANE_API_REGISTERS = 0x00,
    BACKPLANE_API_RESET = 0x01,
    BACKPLANE_API_LEDS = 0x02,
    BACKPLANE_API_CLEAR_ACTIVITY = 0x03,
    BACKPLANE_API_COUNT = 0x04,
    BACKPLANE_API_ACTIVITY = 0x05,
    BACKPLANE_API_ERROR = 0xEF,
    BACKPLANE_API_REVISION = 0xFF,
};

enum diag_backplane_error : u8 {
    TULLY_DIAG_OK = 0,
    TULLY_DIAG_NOT_TULLY = 1,
    TULLY_DIAG_ACCESS_FAILED = 2,
    TULLY_DIAG_BAD_PARAMETER = 3,
};

}  // namespace tarvo
