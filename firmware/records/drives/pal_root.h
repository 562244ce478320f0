// The root record: everything that a port driver and the firmware know of each other.
#pragma once
#include "firmware/base/flag_set.h"
#include "firmware/base/shared.h"
#include "firmware/base/wire.h"
#include "firmware/records/drives/pal_types.h"

namespace tarvo {

struct OS_Timer;
struct pal_mgr;

enum adapter_state : u8 { ADAPTER_RUNNING = 0, ADAPTER_FAILED = 1, ADAPTER_RESETTING = 2 };

// pal_root::Flags
using root_flags = flag_set<struct root_flags_tag, u32>;
constexpr root_flags ROOT_MISSED_DEVICES{0x1};  // the port driver suspects that its scan was incomplete
constexpr root_flags ROOT_RESTART_WITHOUT_TESTS{0x2};
constexpr root_flags ROOT_RESTARTED{0x4};  // the phys' error counts have to be taken anew
constexpr root_flags ROOT_DISCOVERY_DISABLED{0x8};

enum pal_protocol : u32 { PAL_PROTOCOL_SAS = 1, PAL_PROTOCOL_AHCI = 2, PAL_PROTOCOL_VIRTUAL = 3 };

struct PAL_CONFIG {
    u32 version;
    u32 ssp_initiator;
};

// The CSMI record of one phy's link errors.
struct pal_link_errors {
    u8 phy;
    u8 reset_counts;
    u8 reserved[2];
    le32 invalid_dwords;
    le32 running_disparity_errors;
    le32 loss_of_dword_sync;
    le32 phy_reset_problems;
};
static_assert(sizeof(pal_link_errors) == 20);

// A request to turn controller phys on or off.
struct pal_phy_setting {
    u32 phy_map;
    u16 control;
    u8 max_link_rate;
    u8 second_link_rate;
    u8 signal_setting;
    u8 reserved[15];
};
static_assert(sizeof(pal_phy_setting) == 24);

using pal_init_routine = void (*)(pal_root *root);
using pal_timer_routine = void (*)(void *context);

// True when the interrupt was this root's.
using pal_interrupt_routine = bool (*)(pal_root *root, u32 vector);

// The firmware's services to a port driver.
struct pal_call_outs {
    void *(*alloc_memory)(u8 pool, u32 bytes);
    void (*free_memory)(u8 pool, void *block);
    void *(*mem_convert)(void *address);
    pal_status (*send_adapter_request)(preq_struct *physical);
    void (*pre_lockup_save_info)(u32 code, u32 detail);
    void (*lock_up)();
};

// The operations of a port driver. It leaves null what it doesn't have. PAL_SUCCESS means accepted.
struct pal_call_ins {
    pal_status (*PLConfig)(PAL_CONFIG *config);

    // Any context, with or without the global lock. The request is completed exactly once, through PAL_HISR, and
    // possibly before this returns.
    pal_status (*SendRequest)(pal_root *root, pal_phy_req *request);
    pal_interrupt_routine HwInterrupt;

    // Reports every attached device through add_device. Called without the global lock.
    pal_status (*ScanDevice)(pal_root *root);

    pal_status (*AbortTask)(u8 root_index, pal_handle handle, u16 tag, pal_phy_req *request);

    // These run without the global lock and report their end through PAL_API_CompleteDeviceTaskMgmt.
    pal_status (*AbortTaskSet)(u8 root_index, pal_handle handle, u16 lun);
    pal_status (*ResetLU)(u8 root_index, pal_handle handle, u16 lun);
    pal_status (*ResetTarget)(u8 root_index, pal_handle handle);

    pal_status (*ResetAllPorts)(u8 bus);
    pal_status (*SoftResetChip)(u8 root_index);
    pal_status (*ScanPort)(pal_root *root, u8 root_index, const void *event_data);

    // The firmware is done with a device that has left.
    pal_status (*RemoveDevHandle)(pal_root *root, pal_handle handle);

    pal_status (*ScanUpdateSGPIO)(pal_root *root, pal_handle sgpio_device);
    u32 (*AllocRequest)();
    u8 (*DumpAdapterInfo)(u8 root_index);
    void (*OneSecTimer)(u8 root_index);
    void (*PLEventHandler)(u8 root_index);

    // These wait for running timers: task context, no lock held.
    void (*ShutdownAdapter)(u8 root_index);
    void (*DisableAdapter)(u8 root_index);
    void (*EnableAdapter)(u8 root_index);

    void (*CSMIGetPhyInfo)();
    void (*CSMIGetLinkErrors)(pal_phy_req *request, pal_link_errors *errors);
    pal_status (*PALSetAdapterPhy)(u8 root_index, pal_phy_setting *setting);

    pal_status (*ITNexusReset)(u8 root_index, pal_handle handle);
    pal_status (*ClearTaskSet)(u8 root_index, pal_handle handle, u16 lun);
    pal_status (*QueryTask)(u8 root_index, pal_handle handle, u16 tag, pal_phy_req *request, u8 *response);
    pal_status (*QueryTaskSet)(u8 root_index, pal_handle handle, u16 lun, u8 *response);
    pal_status (*QueryAsyncEvent)(u8 root_index, pal_handle handle, u16 lun, u8 *response, u8 *sense);
    void (*InquiryDataNotify)(u8 root_index, pal_handle handle, const void *inquiry, u32 length);
    void (*GetPLLog)(pal_root *root, void **buffer, u32 *length);
};

// The PAL's services to a port driver. A root that is bound directly gets only the first three.
struct pal_virtual_call_outs {
    // An arrival has the Handle of its description rewritten to the one by which the firmware knows the device.
    u32 (*add_device)(pal_dev_base_info *device);
    pal_status (*pal_hisr)(pal_root *root, pal_phy_req *request);
    void (*set_event)(pal_evt *event);

    u32 (*dev_handle_to_index)(pal_handle handle, u8 root_index);
    void (*update_expander_phy_status)(u8 root_index, pal_handle handle, const pal_phy_status *status);
    void (*complete_device_task_mgmt)(u8 root_index, pal_handle handle, u32 code);
    void (*set_device_state)(u8 root_index, pal_handle handle, u8 code);
    void (*print)(int quiet, const char *format, ...);
    void (*get_global_lock)();
    void (*release_global_lock)();
    bool (*is_global_lock_held)();
    void (*debug_print)(const char *format, ...);
    void (*stall)(u32 microseconds);
    void (*update_adapter_phy_status)(u8 root_index, const pal_phy_status *status);
    pal_status (*timer_create)(OS_Timer **timer, const char *name, pal_timer_routine routine, void *context);
    void (*request_timer_call)(OS_Timer *timer, u32 delay_us);
    void *(*get_virtual_request_buffer)(preq_struct *physical);
    void (*free_virtual_request_buffer)(void *buffer, bool mapped);
    s32 (*sys_time_get)();
    s32 (*get_current_task_id)();
    pal_status (*resume_task)(u32 task_id);
    pal_status (*suspend_current_task)(u32 task_id);
    pal_status (*timer_deactivate)(OS_Timer *timer);
    void (*get_ocsd_control_info)(void *info);
};

// The operations of a child of the virtual root that take the child itself in place of a root index.
struct pal_virtual_call_ins {
    void (*ShutdownAdapter)(pal_root *root);
    void (*DisableAdapter)(pal_root *root);
    void (*EnableAdapter)(pal_root *root);
    pal_status (*ResetTarget)(pal_root *root, pal_handle handle);
    pal_interrupt_routine HwInterrupt;
};

struct pal_root {
    u8 RootIndex;
    shared<adapter_state> AdapterState;
    u8 ChipRev;
    u8 NumMsixVectors;
    void *MemBaseAddr;
    u8 WWN[PAL_WWN_BYTES];
    shared<void *> ProtocolRootPtr;  // the port driver's own record
    char PLRev[16];
    char PLOptionRomRev[16];
    shared<u32> PhyEnable;
    pal_mgr *PALMGR;
    u8 MinSupportedLinkRate;
    u8 MaxSupportedLinkRate;
    u16 DevIndex;
    u8 ExtConnection;
    shared<u8> DiscoveryMissedDevices;
    shared_flags<root_flags> Flags;
    pal_protocol Protocol;
    void *PALDataBuffer;

    pal_call_outs CallOut;
    pal_init_routine init_routine;
    pal_call_ins CallIn;

    // The link-error check's base counts, by controller phy.
    u32 InvalidDwordCount[PAL_MAX_CTLR_PHYS];
    u32 InvalidDwordTime[PAL_MAX_CTLR_PHYS];
    u32 RunningDisparityErrorCount[PAL_MAX_CTLR_PHYS];
    u32 LastErrorCheckTime[PAL_MAX_CTLR_PHYS];
    u32 ErrorLimit[PAL_MAX_CTLR_PHYS];
    shared<u32> PhyStsChgdMap;  // phys whose link came up since their counts were taken
    shared<u32> PhySettingPendingMap;
    shared<u32> ErrorEventGeneratedMap;

    u32 vBoardID;
    pal_root *pParentRoot;
    void *pPsaContext;  // the host driver's record of the adapter
    shared<pal_root *> pNext;
    pal_virtual_call_outs vcallout;
    pal_virtual_call_ins vCallIn;
    u8 bVirtualRootFlag;  // a child of the virtual root
    u8 ChildNumber;       // counted from 1; 0 in any other root
};

constexpr unsigned PAL_MAX_ROOTS = 2;
extern pal_root PALRoot[PAL_MAX_ROOTS];

// Seconds for which each adapter, by root index, still takes no I/O. The heartbeat counts down that of adapter 0,
// the only one that is ever reset.
extern shared<u8> bus_reset_delay_counter[PAL_MAX_ROOTS];

}  // namespace tarvo
