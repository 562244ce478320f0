// The CISS command interface: what a host puts into a command, and what it gets back.
#pragma once
#include "firmware/base/wire.h"
#include "firmware/protocol/sg_element.h"

namespace tarvo {

// ---- Addresses

enum ciss_address_mode : u8 {
    CISS_ADDRESS_PERIPHERAL = 0,  // the controller, or a physical device that the host may use itself
    CISS_ADDRESS_VOLUME = 1,
    CISS_ADDRESS_MASKED = 3,  // a physical device that belongs to the controller
};

constexpr unsigned CISS_LUN_BYTES = 8;
constexpr unsigned CISS_LUN_MODE_SHIFT = 6;  // bytes 3 and 7 hold a mode above six bits of address
constexpr u8 CISS_LUN_ADDRESS_MASK = 0x3F;
constexpr unsigned CISS_LUN_TARGET_BYTE = 6;  // of a physical device; its bus follows
constexpr u8 CISS_LUN_VOLUME_BYTE = CISS_ADDRESS_VOLUME << CISS_LUN_MODE_SHIFT;

// All zero is the controller. A volume has its unit in byte 0 and 0x40 in byte 3. A physical device has its target in
// byte 6 and its bus, from 1, in byte 7.
struct ciss_lun {
    u8 bytes[CISS_LUN_BYTES];

    constexpr u8 &operator[](size_t index) { return bytes[index]; }
    constexpr const u8 &operator[](size_t index) const { return bytes[index]; }
    constexpr bool operator==(const ciss_lun &) const = default;

    constexpr u8 mode() const { return bytes[3] >> CISS_LUN_MODE_SHIFT; }
    constexpr bool names_physical_device() const { return (bytes[7] & CISS_LUN_ADDRESS_MASK) != 0; }
};

constexpr ciss_lun CISS_CONTROLLER_LUN = {};

constexpr ciss_lun ciss_volume_lun(u8 unit)
{
    return {{unit, 0, 0, CISS_LUN_VOLUME_BYTE}};
}

// ---- The command list

enum ciss_request_type : u8 { CISS_TYPE_COMMAND = 0, CISS_TYPE_MESSAGE = 1 };
enum ciss_attribute : u8 { CISS_ATTR_SIMPLE = 4, CISS_ATTR_HEAD_OF_QUEUE, CISS_ATTR_ORDERED, CISS_ATTR_ACA };
enum ciss_direction : u8 { CISS_XFER_NONE = 0, CISS_XFER_WRITE = 1, CISS_XFER_READ = 2, CISS_XFER_BOTH = 3 };

// The byte TypeAttrDir and its three parts.
constexpr u8 ciss_type_attr_dir(u8 type, u8 attribute, u8 direction)
{
    return static_cast<u8>(type | attribute << 3 | direction << 6);
}

constexpr u8 ciss_type_of(u8 type_attr_dir)
{
    return type_attr_dir & 7;
}

constexpr u8 ciss_attribute_of(u8 type_attr_dir)
{
    return type_attr_dir >> 3 & 7;
}

constexpr u8 ciss_direction_of(u8 type_attr_dir)
{
    return type_attr_dir >> 6;
}

constexpr unsigned CISS_CDB_BYTES = 16;
constexpr unsigned CISS_MAX_SG_IN_LIST = 64;  // any more lie right behind these, or in chained lists
constexpr unsigned CISS_MAX_SG_TOTAL = 544;
constexpr u32 CISS_SG_CHAIN = 1u << 31;  // in a descriptor's Ext: it points to more descriptors
constexpr u64 CISS_TAG_ERROR = 1u << 1;  // set by the firmware when it has returned error information

// The controller's own commands, beside those of SCSI.
enum ciss_opcode : u8 {
    CISS_BMIC_READ = 0x26,  // unit in byte 1, parameter in 2-5, BMIC opcode in 6, length in 7-8
    CISS_BMIC_WRITE = 0x27,
    CISS_BMIC_EXT_READ = 0xC0,  // BMIC opcode in byte 1, parameter in 4-7, length in 8-11
    CISS_BMIC_EXT_WRITE = 0xC1,
    CISS_REPORT_LOGICAL_LUNS = 0xC2,
    CISS_REPORT_PHYSICAL_LUNS = 0xC3,
};

// Bytes 0 and 1 of a message's CDB.
enum ciss_message : u8 { CISS_MSG_TASK_MANAGEMENT = 0, CISS_MSG_RESET = 1, CISS_MSG_SCAN = 2, CISS_MSG_NO_OP = 3 };

enum ciss_reset_kind : u8 {
    CISS_RESET_CONTROLLER = 0,
    CISS_RESET_BUS = 1,
    CISS_RESET_TARGET = 3,
    CISS_RESET_LUN = 4,
    CISS_RESET_NEXUS = 5,
};

enum ciss_scan_kind : u8 { CISS_SCAN_ALL = 0, CISS_SCAN_BUS = 1, CISS_SCAN_TARGET = 3, CISS_SCAN_LUN = 4 };

enum ciss_task_function : u8 {
    CISS_TMF_ABORT_TASK_SET = 1,
    CISS_TMF_CLEAR_ACA = 2,
    CISS_TMF_CLEAR_TASK_SET = 3,
    CISS_TMF_QUERY_TASK = 4,
    CISS_TMF_QUERY_TASK_SET = 5,
    CISS_TMF_QUERY_ASYNC_EVENT = 6,
    CISS_TMF_ABORT_TASK = 0x0D,
};

struct CommandList_struct {
    u8 QueueByte;   // the host's reply queue
    u8 SgInList;    // descriptors in the list itself
    le16 sg_total;  // these and the chained ones
    le64 Tag;
    ciss_lun LunAddrBytes;
    u8 CdbLength;
    u8 TypeAttrDir;
    le16 Timeout;
    u8 Cdb[CISS_CDB_BYTES];
    le64 ErrorInfoAddress;
    le32 ErrorInfoLength;
    sg_element SgList[CISS_MAX_SG_IN_LIST];
};
static_assert(offsetof(CommandList_struct, LunAddrBytes) == 12 && offsetof(CommandList_struct, Cdb) == 24);
static_assert(offsetof(CommandList_struct, SgList) == 52 && sizeof(CommandList_struct) == 1076);

// ---- The answer

enum ciss_status : u16 {
    CMD_SUCCESS = 0,
    CMD_TARGET_STATUS = 1,  // see the SCSI status and the sense data
    CMD_DATA_UNDERRUN = 2,
    CMD_DATA_OVERRUN = 3,
    CMD_INVALID = 4,
    CMD_PROTOCOL_ERR = 5,
    CMD_HARDWARE_ERR = 6,
    CMD_CONNECTION_LOST = 7,
    CMD_ABORTED = 8,
    CMD_ABORT_FAILED = 9,
    CMD_UNSOLICITED_ABORT = 10,
    CMD_TIMEOUT = 11,
    CMD_UNABORTABLE = 12,
    CMD_TMF_STATUS = 13,  // a task-management function ended with a response
};

// With CMD_INVALID: the field of the command list that was refused.
struct ciss_invalid_field {
    u8 reserved[2];
    u8 width;
    u8 offset;
    le32 value;
};

// Extended error reporting (VXEER): what a drive request failed with.
struct ciss_drive_error {
    u8 detail[2];
    le16 command_status;
    u8 iop_error;
    u8 reserved[3];
};

union ciss_more_error_info {
    u8 bytes[8];
    ciss_invalid_field invalid;
    ciss_drive_error vxeer;
};

struct ErrorInfo {
    u8 ScsiStatus;
    u8 SenseLength;
    le16 CommandStatus;  // a ciss_status
    le32 ResidualCnt;
    ciss_more_error_info MoreErrorInfo;
    u8 SenseData[256];
};
static_assert(offsetof(ErrorInfo, SenseData) == 16 && sizeof(ErrorInfo) == 272);

// No more than this much of it ever reaches the host.
constexpr unsigned CISS_RETURNED_ERROR_BYTES = 40;

// ---- The configuration table

enum ciss_transport_bits : u32 {
    CISS_TRANSPORT_PERFORMANT = 1u << 2,
    CISS_TRANSPORT_VXEER = 1u << 5,
    CISS_TRANSPORT_TIMEOUT_SCALE = 1u << 26,
};

enum ciss_driver_support_bits : u32 {
    CISS_DRIVER_UNIT_ATTENTIONS = 1u << 0,
    CISS_DRIVER_LONG_TIMEOUTS = 1u << 4,
    CISS_DRIVER_UNMASK_ON_CHIP_SEP = 1u << 9,
};

enum ciss_task_management_bits : u32 {
    CISS_TMF_SUPPORTED = 1u << 0,
    CISS_TMF_CAN_RESET_NEXUS = 1u << 2,
    CISS_TMF_CAN_ABORT_TASK = 1u << 3,
    CISS_TMF_CAN_ABORT_TASK_SET = 1u << 4,
    CISS_TMF_CAN_CLEAR_ACA = 1u << 5,
    CISS_TMF_CAN_CLEAR_TASK_SET = 1u << 6,
    CISS_TMF_CAN_QUERY_TASK = 1u << 7,
    CISS_TMF_CAN_QUERY_TASK_SET = 1u << 8,
    CISS_TMF_CAN_QUERY_ASYNC_EVENT = 1u << 9,
    CISS_TMF_HAS_TAG_MASK = 1u << 16,
    CISS_TMF_CAN_RESET_LUN = 1u << 17,
};

constexpr unsigned CISS_SERVER_NAME_BYTES = 16;

// The capability words are there for the host's management tools: the firmware reads none of them back.
struct ciss_cfg_tbl {
    char Signature[4];  // "CISS"
    le32 interface_level;
    le32 transports_supported;
    le32 transport_active;
    le32 transport_request;
    u8 reserved_20[4];
    le32 coalesce_delay;
    le32 coalesce_count;
    le32 max_outstanding_commands;
    le32 bus_types;
    le32 transport_table_offset;
    u8 server_name[CISS_SERVER_NAME_BYTES];
    u8 reserved_60[4];
    le32 driver_support;
    le32 Max_SG_Elements;
    le32 capability_72;
    le32 capability_76;
    le32 capability_80;
    u8 reserved_84[8];
    le32 capability_92;
    u8 reserved_96[4];
    le32 task_management;
    le64 tag_mask;  // the bits of a tag that task management ignores
    le32 sampling_state;
    le32 sampling_control;
    le32 capability_120;
    char driver_version[32];
    le32 capability_156;
    u8 reserved_160[16];
    le32 error_info_bytes;
    u8 reserved_180[16];
};
static_assert(offsetof(ciss_cfg_tbl, driver_support) == 64 && offsetof(ciss_cfg_tbl, task_management) == 100);
static_assert(offsetof(ciss_cfg_tbl, sampling_state) == 112 && offsetof(ciss_cfg_tbl, error_info_bytes) == 176);
static_assert(sizeof(ciss_cfg_tbl) == 196);

}  // namespace tarvo
