// The events that the controller reports, and the record in which the host receives one.
#pragma once
#include "firmware/base/wire.h"

namespace tarvo {

enum event_class_code : u16 {
    EVENT_CLASS_NOTIFIER = 0,
    EVENT_CLASS_HOT_PLUG = 1,
    EVENT_CLASS_HARDWARE = 2,
    EVENT_CLASS_ENVIRONMENT = 3,
    EVENT_CLASS_DRIVE = 4,
    EVENT_CLASS_VOLUME = 5,
    EVENT_CLASS_REDUNDANT_CONTROLLER = 6,
    EVENT_CLASS_CONSOLE = 11,
    EVENT_CLASS_LOCKUP = 12,
    EVENT_CLASS_FIRMWARE_LOCK = 13,
    EVENT_CLASS_SECURITY = 14,
    EVENT_CLASS_BROADCAST = 15,
};

// Added to a class, it keeps the event out of the log on the drives.
constexpr u16 EVENT_NOT_KEPT = 0x8000;

struct event_id {
    u16 event_class;
    u16 subclass;
    u16 detail;

    constexpr bool operator==(const event_id &) const = default;
    constexpr event_id with_detail(u16 other) const { return {event_class, subclass, other}; }
    constexpr event_id not_kept() const { return {static_cast<u16>(event_class | EVENT_NOT_KEPT), subclass, detail}; }
};

// A "bay word" is a box index above a bay number, or this.
constexpr u32 EVENT_BAY_UNKNOWN = 0xFF00;

constexpr u32 event_bay_word(u8 box_index, u8 bay)
{
    return u32{box_index} << 8 | bay;
}

// The comments give the parameters.
constexpr event_id EVENT_NONE{0, 0, 0};
constexpr event_id EVENT_NOTIFIER_DISABLED{0, 0, 1};
constexpr event_id EVENT_NOTIFIER_TIMED_OUT{0, 0, 2};
constexpr event_id EVENT_CONTROLLER_RESET{0, 0, 3};
constexpr event_id EVENT_QUEUE_OVERFLOW{0, 1, 0};

constexpr event_id EVENT_DRIVE_REMOVED{1, 0, 0};  // drive, configured, spare, bay word
constexpr event_id EVENT_DRIVE_INSERTED{1, 0, 1};
constexpr event_id EVENT_POWER_SUPPLY_REMOVED{1, 1, 0};  // -, -, box index
constexpr event_id EVENT_POWER_SUPPLY_INSERTED{1, 1, 1};
constexpr event_id EVENT_FAN_REMOVED{1, 2, 0};  // -, -, box index, fan
constexpr event_id EVENT_FAN_INSERTED{1, 2, 1};
constexpr event_id EVENT_UPS_REMOVED{1, 3, 0};         // -, -, box index
constexpr event_id EVENT_CONTROLLER_REMOVED{1, 4, 0};  // controller
constexpr event_id EVENT_DEVICE_REMOVED{1, 5, 0};      // as for a drive
constexpr event_id EVENT_DEVICE_INSERTED{1, 5, 1};
constexpr event_id EVENT_ENCLOSURE_REMOVED{1, 6, 0};  // device, -, -, path, identifier
constexpr event_id EVENT_ENCLOSURE_ADDED{1, 6, 1};
constexpr event_id EVENT_IO_MODULE_REMOVED{1, 6, 2};
constexpr event_id EVENT_IO_MODULE_ADDED{1, 6, 3};
constexpr event_id EVENT_ENCLOSURE_REPAIRED{1, 6, 4};
constexpr event_id EVENT_IO_MODULE_REPAIRED{1, 6, 5};
constexpr event_id EVENT_ARRAY_CONTROLLER_REMOVED{1, 6, 8};
constexpr event_id EVENT_ARRAY_CONTROLLER_ADDED{1, 6, 9};
constexpr event_id EVENT_DRIVE_PATH_REMOVED{1, 7, 0};  // drive, configured, spare, bay word, path

constexpr event_id EVENT_CABLE{2, 0, 0};  // the cable's index; with this detail it isn't authentic
constexpr event_id EVENT_CABLE_MANAGEMENT_FAILED{2, 0, 1};
constexpr event_id EVENT_CABLE_CONFIGURATION_FAILED{2, 0, 3};
constexpr event_id EVENT_ECC_LIMIT{2, 1, 0};
constexpr event_id EVENT_FAN_FAILED{2, 2, 0};  // -, -, box index, fan
constexpr event_id EVENT_FAN_DEGRADED{2, 2, 1};
constexpr event_id EVENT_FAN_OK{2, 2, 2};
constexpr event_id EVENT_CACHE_DISABLED{2, 4, 0};       // disable code, status
constexpr event_id EVENT_CACHE_ENABLED{2, 4, 1};        // -, status
constexpr event_id EVENT_BUS_DOWNSHIFTED{2, 5, 0};      // port, -, box index
constexpr event_id EVENT_EXPANDER_PHY_ERRORS{2, 6, 0};  // box index, expander, phy
constexpr event_id EVENT_SWITCH_PHY_ERRORS{2, 6, 8};
constexpr event_id EVENT_EXPANDER_LINK_DOWN{2, 6, 10};
constexpr event_id EVENT_EXPANDER_LINK_UP{2, 6, 11};
constexpr event_id EVENT_EXPANDER_PHY_DISABLED{2, 6, 12};  // box index, expander, phy, box number, port
constexpr event_id EVENT_DEVICE_PHY_ERRORS{2, 6, 13};      // device, path, phy
constexpr event_id EVENT_UNSUPPORTED_CABLING{2, 7, 0};     // box index, port
constexpr event_id EVENT_PCIE_ERRORS{2, 8, 0};             // count, status
constexpr event_id EVENT_MANAGEMENT_MODULE_OK{2, 9, 0};    // device
constexpr event_id EVENT_MANAGEMENT_MODULE_FAILED{2, 9, 1};
constexpr event_id EVENT_MANAGEMENT_LOST{2, 9, 2};
constexpr event_id EVENT_ENCRYPTION_SELF_TEST_FAILED{2, 10, 0};

constexpr event_id EVENT_BOX_TEMPERATURE{3, 0, 0};  // -, -, box index
constexpr event_id EVENT_BOX_TEMPERATURE_WARNING{3, 0, 1};
constexpr event_id EVENT_BOX_TEMPERATURE_NORMAL{3, 0, 2};
constexpr event_id EVENT_POWER_SUPPLY_FAULT{3, 1, 0};
constexpr event_id EVENT_POWER_SUPPLY_OK{3, 1, 2};
constexpr event_id EVENT_DOOR_OPEN{3, 2, 0};
constexpr event_id EVENT_CONTROLLER_TEMPERATURE{3, 4, 0};  // controller, sensor, index, temperature, limit
constexpr event_id EVENT_CONTROLLER_TEMPERATURE_WARNING{3, 4, 1};
constexpr event_id EVENT_CONTROLLER_TEMPERATURE_NORMAL{3, 4, 2};
constexpr event_id EVENT_POWER_MODE{3, 5, 0};  // mode, next mode, warning, D-state, P-rate

constexpr event_id EVENT_DRIVE_FAILED{4, 0, 0};  // drive, reason, configured, spare, bay word
constexpr event_id EVENT_DRIVE_FAILURE_PREDICTED{4, 0, 1};
constexpr event_id EVENT_DRIVE_OFFLINE{4, 0, 2};
constexpr event_id EVENT_DRIVE_ONLINE{4, 0, 3};
constexpr event_id EVENT_DRIVE_WORN_OUT{4, 0, 4};
constexpr event_id EVENT_DRIVE_ERROR_LOGGED{4, 1, 0};      // drive, -, -, bay word
constexpr event_id EVENT_DRIVE_FIRMWARE_TOO_OLD{4, 1, 1};  // pointers to the model and to the least revision
constexpr event_id EVENT_DRIVE_WEAR_THRESHOLD{4, 1, 3};    // drive, value, percent rather than days, bay word
constexpr event_id EVENT_DRIVE_NOT_AUTHENTIC{4, 2, 0};     // as for a failure

constexpr event_id EVENT_VOLUME_STATE_CHANGED{5, 0, 0};  // unit, old state, new state, spare status
constexpr event_id EVENT_MEDIA_EXCHANGED{5, 0, 1};       // unit
constexpr event_id EVENT_REBUILD_READ_ERROR{5, 0, 2};    // unit, failed drive, other drive
constexpr event_id EVENT_REBUILD_WRITE_ERROR{5, 0, 3};
constexpr event_id EVENT_FATAL_DRIVE_ERROR{5, 1, 0};    // unit, drive, block high, block low, opcode << 24 | count
constexpr event_id EVENT_REBUILD_UNREADABLE{5, 1, 1};   // unit, block high, block low, count
constexpr event_id EVENT_SURFACE_INITIALISED{5, 2, 0};  // unit, block high, block low, count, drive
constexpr event_id EVENT_SURFACE_UNREADABLE{5, 2, 1};
constexpr event_id EVENT_SURFACE_PASS_DONE{5, 2, 2};
constexpr event_id EVENT_SURFACE_INCONSISTENT{5, 2, 3};
constexpr event_id EVENT_SURFACE_DATA_FIXED{5, 2, 4};
constexpr event_id EVENT_SURFACE_PARITY_FIXED{5, 2, 5};
constexpr event_id EVENT_SURFACE_INIT_FORCED{5, 2, 6};
constexpr event_id EVENT_SURFACE_PASS_COUNT{5, 2, 7};         // unit, passes
constexpr event_id EVENT_CACHE_VOLUME_NOT_RESTORED{5, 5, 0};  // unit, its cache's unit

constexpr event_id EVENT_REDUNDANT_CONTROLLER_STATUS{6, 0, 0};
constexpr event_id EVENT_CONSOLE_LINE{11, 0, 0};     // pointer to the text, its length
constexpr event_id EVENT_PREVIOUS_LOCKUP{12, 0, 0};  // code, detail
constexpr event_id EVENT_FIRMWARE_LOCKED{13, 0, 1};
constexpr event_id EVENT_FIRMWARE_UNLOCKED{13, 0, 2};
constexpr event_id EVENT_SAS_BROADCAST{15, 0, 0};  // the detail is the kind of broadcast

struct event_notify_record {
    le32 time_s;  // since the start
    le16 event_class;
    le16 subclass;
    le16 detail;
    u8 fields[64];  // laid out by the kind of event: see event_fields.h
    char text[80];
    le32 sequence;
    le32 rtc_ymd;
    le32 rtc_hms;
    u8 reserved[346];

    constexpr event_id id() const { return {event_class, subclass, detail}; }
};
static_assert(sizeof(event_notify_record) == 512);
static_assert(offsetof(event_notify_record, text) == 74 && offsetof(event_notify_record, sequence) == 154);

// The parameter of NOTIFY_ON_EVENT. Its upper half is a time-out in seconds, 0 for none.
constexpr u32 NOTIFY_ANSWER_AT_ONCE = 0x0001;
constexpr u32 NOTIFY_READ_LOG = 0x0002;
constexpr u32 NOTIFY_READ_LOG_FROM_OLDEST = 0x0004;
constexpr u32 NOTIFY_DISCARD_QUEUED = 0x0008;
constexpr u32 NOTIFY_CONSOLE_LINES = 0x8000;
constexpr unsigned NOTIFY_TIMEOUT_SHIFT = 16;

// The reply to ASYNC_EVENT_NOTIFY as a read.
struct event_timeout_reply {
    le32 running;
    le32 remaining_s;
};

}  // namespace tarvo
