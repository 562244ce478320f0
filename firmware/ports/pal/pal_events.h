// Changes of the topology: reported from any context, handled by the PAL_EVENT task.
#pragma once
#include "firmware/base/shared.h"
#include "firmware/records/drives/pal_types.h"

namespace tarvo {

enum : u8 {
    PAL_EVT_ARRIVAL = 1,
    PAL_EVT_REMOVAL = 2,
    PAL_EVT_PORT_CHANGE = 3,
    PAL_EVT_PATH_REMOVED = 4,  // made from the removal of one of several paths
    PAL_EVT_PATH_REMOVAL = 5,
    PAL_EVT_RESET_FAILED = 6,
    PAL_EVT_BAE = 7,  // a broadcast of an asynchronous event
    PAL_EVT_FREEZE = 8,
    PAL_EVT_UNFREEZE = 9,
    PAL_EVT_PHY = 10,
    PAL_EVT_EXPANDER_BROADCAST = 11,
    PAL_EVT_PATH_ADDED = 12,  // made from the arrival of a known device
    PAL_EVT_FIRST_LOGGED = 13,
    PAL_EVT_LAST_LOGGED = 21,
};

enum : u16 { PHY_EVENT_LINK_DOWN = 10, PHY_EVENT_LINK_UP = 11 };
constexpr u8 BROADCAST_ENTERS_RF_MODE = 0x80;

// pal_evt::Flags, which the ring keeps.
enum : u8 {
    PAL_EVT_VOID = 0x1,
    PAL_EVT_COUNTED = 0x2,  // a removal that is part of PALHotRemovedEventCount
};

struct pal_evt {
    u8 Type;
    u8 RootIndex;
    pal_handle Handle;
    union {
        u8 bytes[16];
        struct {
            u8 number;
            u16 code;  // PHY_EVENT_*
        } phy;
        struct {
            u8 reserved;
            u8 mode;  // BROADCAST_ENTERS_RF_MODE, or 0 when it leaves
        } broadcast;
        struct {
            u32 box_and_bay;  // box * 256 + bay
            u32 device;
            u32 number;
        } path;
    } EventSpecific;
    u8 Flags;
    u32 RefTime;
    pal_dev_base_info *DevBaseInfo;  // of an arrival; dead once the event has been posted
};

// disable_hot_plug_events. While it isn't 0 the task drops every event.
enum : u8 { HOT_PLUG_SUSPENDED = 0x01, HOT_PLUG_EVENT_DROPPED = 0x80 };
constexpr u8 HOT_PLUG_EVENTS_MISSED = HOT_PLUG_SUSPENDED | HOT_PLUG_EVENT_DROPPED;
extern shared<u8> disable_hot_plug_events;

// A scan message has looked for the devices that came and went, and no event has been dropped since.
extern shared<u8> sep_scan_flag;

constexpr u32 PAL_EVENT_RING_SLOTS = 1024;
extern pal_evt *PALEvtBuff;
extern shared<u32> PALEvtQWrPtr;  // moved under the global lock; whoever waits for an empty ring polls both without it
extern shared<u32> PALEvtQRdPtr;
extern shared<u32> PAL_Task_started;
extern shared<u32> PALHotRemovedEventCount;  // removals in the ring

// Does at once what cannot wait and queues a copy of the event for the rest. Any context; never sleeps.
void PAL_MGR_SetEvent(pal_evt *event);

// Heartbeat task. Fails the drives whose removal has to wait until the PAL_EVENT task has done something else.
void fail_drives_that_have_left();

// Has the task bring a device up that is known already, as if it had just been plugged in.
void PAL_MGR_AnnounceDevice(u32 index);

// The task has yet to bring the device up, or is just doing so: nothing is known of it but its place.
bool is_arriving(u32 index);

// An event of the type that names a device by its active path, and is zero otherwise.
pal_evt pal_event_for_device(u8 type, u32 index);

void PAL_Event_Task();

// For whatever handles an event: it belongs to the PAL_EVENT task.
constexpr unsigned HOT_PLUG_BUFFER_SECTORS = 8;
extern u8 *hot_plug_buffer;

}  // namespace tarvo
