// The PAL manager's records: the table of devices, their paths, and what is known of expanders.
// They change under the global lock; the shared fields are the ones that are also read without it.
#pragma once
#include "firmware/base/flag_set.h"
#include "firmware/base/limits.h"
#include "firmware/base/shared.h"
#include "firmware/records/drives/pal_types.h"

namespace tarvo {

enum pal_device_type : u8 {
    PAL_DEV_PSCSI = 0,
    PAL_DEV_SATA = 1,
    PAL_DEV_SAS = 2,
    PAL_DEV_EXP = 5,
    PAL_DEV_SES = 6,
    PAL_DEV_CNTRL = 7,  // another controller, seen as a device
    PAL_DEV_SGPIO = 8,
    PAL_DEV_THIS_CONTROLLER = 0xFE,
    PAL_DEV_FORGOTTEN = 0xFF,
};

// DevState. Any bit stops I/O to the device: whoever sets one must see it cleared and the device restarted.
using device_state_flags = flag_set<struct device_state_flags_tag, u8>;
constexpr device_state_flags DEV_RESET_WANTED{0x01};
constexpr device_state_flags DEV_RESETTING{0x02};
constexpr device_state_flags DEV_ABORTING_TASK_SET{0x04};
constexpr device_state_flags DEV_REMOVED{0x08};
constexpr device_state_flags DEV_FROZEN{0x10};
constexpr device_state_flags DEV_COMMANDS_LEFT{
    0x40};  // commands were still outstanding when the task set had been cleared
constexpr device_state_flags DEV_FAILED{0x80};

// ExtdDevState
using extended_state_flags = flag_set<struct extended_state_flags_tag, u32>;
constexpr extended_state_flags DEV_QUERYING_TASK{0x100};
constexpr extended_state_flags DEV_QUERYING_TASK_SET{0x400};
constexpr extended_state_flags DEV_QUERYING_ASYNC_EVENT{0x1000};
constexpr extended_state_flags DEV_NEXUS_RESET_FAILED{0x4000};
constexpr extended_state_flags FREEZE_LINK_DOWN{0x8000};
constexpr extended_state_flags FREEZE_BY_EVENT{0x10000};
constexpr extended_state_flags FREEZE_AFTER_ERROR{0x20000};  // also after a reset
constexpr extended_state_flags FREEZE_RF_MODE{0x40000};      // an expander on the way is reconfiguring itself
constexpr extended_state_flags DEV_ABORT_TASK_SET_WANTED{0x100000};
constexpr extended_state_flags DEV_NEXUS_RESET_WANTED{0x200000};

// While one of these is set, a release leaves the device frozen.
constexpr extended_state_flags FREEZE_HOLDING_REASONS = FREEZE_LINK_DOWN | FREEZE_BY_EVENT | FREEZE_AFTER_ERROR;

// PALDeviceInfo::Flags
using device_flags = flag_set<struct device_flags_tag, u32>;
constexpr device_flags DEV_FLAG_EXPANDER{1u << 0};
constexpr device_flags DEV_FLAG_DIRECT_ATTACHED{1u << 1};
constexpr device_flags DEV_FLAG_BEHIND_ONBOARD_EXPANDER{1u << 2};
constexpr device_flags DEV_FLAG_TARGET{1u << 3};  // an end device or an enclosure processor
constexpr device_flags DEV_FLAG_AT_PERSISTENT_INDEX{1u << 4};
constexpr device_flags DEV_FLAG_48_BIT_LBA{1u << 5};
constexpr device_flags DEV_FLAG_ONBOARD_EXPANDER{1u << 6};
constexpr device_flags DEV_FLAG_OWN_BOX_ID{1u << 7};  // the expander reports a usable enclosure identifier
constexpr device_flags DEV_FLAG_CLEARED_ON_REMOVAL{1u << 8};
constexpr device_flags DEV_FLAG_NEWER_INSTANCE{1u << 9};  // the device has come back and waits at TempIndex
constexpr device_flags DEV_FLAG_NCQ{1u << 10};
constexpr device_flags DEV_FLAG_SEP_LOG{1u << 11};  // the enclosure processor keeps a log text
constexpr device_flags DEV_FLAG_SEP_ONE_LOG{1u << 12};
constexpr device_flags DEV_FLAG_IN_RF_MODE{1u << 13};  // the expander is reconfiguring itself
constexpr device_flags DEV_FLAG_SWITCH_EXPANDER{1u << 30};
constexpr device_flags DEV_FLAG_UNSUPPORTED_UPSTREAM{1u << 31};

// pal_dev_path_info::Flags
using path_flags = flag_set<struct path_flags_tag, u8>;
constexpr path_flags PATH_VIA_ONBOARD_EXPANDER{0x1};

// PhyRouteAttr
enum : u8 { ROUTE_DIRECT = 0, ROUTE_SUBTRACTIVE = 1, ROUTE_TABLE = 2, ROUTE_VACANT = 0xFE, ROUTE_DISABLED = 0xFF };

constexpr unsigned SATA_SIGNATURE_BYTES = 20;

// How a port driver describes a device, or a further path to one.
struct pal_dev_base_info {
    pal_device_type DeviceType;
    u8 ConnElemIndex;
    u16 NumHops;
    u16 NumPhys;
    u8 WWN[PAL_WWN_BYTES];
    device_flags Flags;
    pal_root *PALRootPtr;
    pal_phy_map DevPhyMap;
    pal_phy_map ParentPhyMap;
    u8 SATA_Signature[SATA_SIGNATURE_BYTES];
    pal_handle ParentHandle;
    u16 ParentDevIndex;
    u8 ParentPath;
    u8 ParentPhyRouteAttr;
    u8 PhyRouteAttr[PAL_MAX_EXPANDER_PHYS];
    u8 NegLinkRate[PAL_MAX_EXPANDER_PHYS];
    u64 BoxID;
    pal_handle Handle;
    u8 Bus;
    u8 TargetID;
    u8 PortIndex;
    u32 PAL_Shim_resv1;
    u32 PAL_Shim_resv2;
};

struct pal_dev_path_info {
    shared<pal_root *> PALRootPtr;
    shared<pal_handle> Handle;
    shared<u16> NumHops;  // 1: attached to the controller
    shared<u8> RootIndex;
    shared<u8> connector_number;
    u8 WWN[PAL_WWN_BYTES];

    // The link-error check's base counts and limits, by phy of the device.
    u32 ErrorPrintedMap[PAL_MAX_DEVICE_PHYS_PER_PATH];
    u32 InvalidDwordCount[PAL_MAX_DEVICE_PHYS_PER_PATH];
    u32 DisparityErrorCount[PAL_MAX_DEVICE_PHYS_PER_PATH];
    u32 LossOfDwordSync[PAL_MAX_DEVICE_PHYS_PER_PATH];
    u32 PhyResetProblem[PAL_MAX_DEVICE_PHYS_PER_PATH];
    shared<u32> LastErrorCheckTime[PAL_MAX_DEVICE_PHYS_PER_PATH];  // 0: take new base counts
    u32 ErrorLimit[PAL_MAX_DEVICE_PHYS_PER_PATH];
    u32 LODS_ErrorLimit[PAL_MAX_DEVICE_PHYS_PER_PATH];
    u32 PRP_ErrorLimit[PAL_MAX_DEVICE_PHYS_PER_PATH];

    pal_phy_map DevPhyMap;
    pal_phy_map ParentPhyMap;
    shared<u32> CtlrPhyMap;
    pal_handle ParentHandle;
    pal_evt *EvtPtr;             // the path's arrival, while that waits in the event ring
    shared<u16> ParentDevIndex;  // or PAL_ATTACHED_*
    u8 ParentPath;
    u8 ParentPhyRouteAttr;
    path_flags Flags;
    u8 Bus;
    u8 TargetID;
    u8 PortIndex;
    u32 PAL_Shim_resv1;
    u32 PAL_Shim_resv2;
    u8 ConnID;
};

struct PALDeviceInfo {
    shared<u32> DevPresStatus;  // 1 present, 0 free
    shared<pal_device_type> DeviceType;
    shared_flags<device_state_flags> DevState;
    shared<u16> NumPhys;
    shared<u8> PathsPresent;
    shared<u8> PathPresentMap;
    shared<u8> PathFailureMap;  // paths that were there and went away
    shared<u8> ActivePath;
    shared_flags<device_flags> Flags;
    pal_dev_path_info Path[PAL_MAX_PATHS];
    u8 SATA_Signature[SATA_SIGNATURE_BYTES];
    u8 ConnElemIndex;
    u16 QDepth;
    shared<u8> NegLinkRate[PAL_MAX_EXPANDER_PHYS];
    u16 PhytoIndex[PAL_MAX_EXPANDER_PHYS];  // what each phy is attached to now: an index or PAL_ATTACHED_*
    u16 PersistentIndex;                    // where the device belongs, while PersistPosBusy
    u8 PersistPosBusy;
    shared<u8> External;
    u32 LF_LastErrTime;
    u32 LF_LastCmdTmOTime;
    u8 LF_ErrCtr;
    u8 LF_ErrPersistCtr;
    u8 ResetRetryCnt;
    u16 TempIndex;
    u32 Time;
    u32 DevResetTime;  // one_sec_tick at the start of the running reset or abort of the task set
    shared_flags<extended_state_flags> ExtdDevState;
    u8 path_under_reset;
    u32 ioFreezeCountdown;  // seconds
    u32 UpdateCntr;
};

struct pal_connector_info {
    u8 type;
    u8 element_index;
    u8 physical_link;  // the bay, for the connector of an end device
    u8 spare;
};

// PALExpInfo::ChipFlags
using expander_chip_flags = flag_set<struct expander_chip_flags_tag, u8>;
constexpr expander_chip_flags CHIP_REPORTS_HELD_SPIN_UP{0x02};

struct PALExpInfo {
    u8 PhyRouteAttr[PAL_MAX_EXPANDER_PHYS];  // ROUTE_*

    // Unlike the entry's PhytoIndex this outlives the device, so whatever is plugged into the phy gets the index.
    u16 PhyToIndex[PAL_MAX_EXPANDER_PHYS];

    u32 InvalidDwordBase[PAL_MAX_EXPANDER_PHYS];
    u32 InvalidDwordTime[PAL_MAX_EXPANDER_PHYS];
    u32 DisparityBase[PAL_MAX_EXPANDER_PHYS];
    u32 DisparityTime[PAL_MAX_EXPANDER_PHYS];
    pal_phy_map ChangedPhyMap;  // linked or reset since the base counts were taken
    pal_phy_map ErrorEventPhyMap;
    pal_phy_map ErrorPrintedPhyMap;
    pal_connector_info PhyConnInfo[PAL_MAX_EXPANDER_PHYS];
    char PhyConnName[PAL_MAX_EXPANDER_PHYS][8];
    u64 BoxID;
    u8 MappedPhyCount;  // 0: PhyToIndex is not valid yet
    u8 BoxIndex;
    u8 ConnFormat;  // of a switch: its group, which some boards show in place of a box number
    expander_chip_flags ChipFlags;
    u8 EnclosureKind;
};

// pal_persistent_expander::Flags
using fei_flags = flag_set<struct fei_flags_tag, u8>;
constexpr fei_flags FEI_VALID{0x1};
constexpr fei_flags FEI_DIRECT_PHYS_ONLY{0x2};  // PhyToIndex lists the direct phys one after the other
constexpr fei_flags FEI_WWN_IS_BOX_ID{0x4};

// What is remembered of an expander that has left, so that its drives get their old indexes when it returns.
struct pal_persistent_expander {
    u8 WWN[PAL_WWN_BYTES];
    u16 PhyToIndex[PAL_MAX_EXPANDER_PHYS];
    u32 UpdateCntr;
    u8 BoxIndex;
    fei_flags Flags;
};

constexpr unsigned PAL_FEI_RECORDS = 64;
extern pal_persistent_expander PAL_FEI[PAL_FEI_RECORDS];
extern u32 PAL_FEI_UpdateCntr;

struct pal_onboard_exp_cfg {
    u16 DevIndex;
    u32 ExtPhyMap;
    u32 IntPhyMap;
};

// pal_mgr::Flags
using palmgr_flags = flag_set<struct palmgr_flags_tag, u8>;
constexpr palmgr_flags PALMGR_SCAN_DONE{0x01};  // from here on a device that arrives is a hot plug
constexpr palmgr_flags PALMGR_DEVICE_DROPPED{0x02};
constexpr palmgr_flags PALMGR_TOO_MANY_PATHS{0x04};
constexpr palmgr_flags PALMGR_MIXED_BOX_REPORTED{0x08};
constexpr palmgr_flags PALMGR_PORT_LOOP_REPORTED{0x10};
constexpr palmgr_flags PALMGR_ZONING{0x20};
constexpr palmgr_flags PALMGR_CABLING_CHANGED{0x40};  // an expander or enclosure processor arrived or left
constexpr palmgr_flags PALMGR_PATHS_CHANGED{0x80};

// pal_mgr::AddnlFlags
using palmgr_addnl_flags = flag_set<struct palmgr_addnl_flags_tag, u32>;
constexpr palmgr_addnl_flags PALMGR_RESET_TIMED{0x1};
constexpr palmgr_addnl_flags PALMGR_EXPANDER_SEEN{0x2};

// pal_mgr::SplEventFilter
using palmgr_event_filter = flag_set<struct palmgr_event_filter_tag, u32>;
constexpr palmgr_event_filter PALMGR_ADMIT_BAE{0x1};

// pal_mgr::HostSWType of a host that has no adapters to offer to the virtual root.
constexpr u8 HOST_SW_WITHOUT_PAL = 4;

struct pal_mgr {
    pal_root *PALRootPtr;  // the firmware drives one root
    PALDeviceInfo *data;   // MAX_DRIVES entries
    PALExpInfo *ExpInfo[MAX_DRIVES];
    u64 CtlrExtPhyMap;
    shared<u32> CtlrPhyActiveMap;
    u8 disable_hot_plug_flag;
    u16 SpecVersion;
    shared<u8> PhyMaxAllowedLinkRate[PAL_MAX_CTLR_PHYS];
    shared<u8> PhyNegLinkRate[PAL_MAX_CTLR_PHYS];
    palmgr_event_filter SplEventFilter;
    u8 HostSWType;
    u32 PALRootCount;
    u32 MaxDirectAttachDevices;
    u32 MaxDrivesOnCtlr;
    shared<u32> MaxDriveIndex;  // the console reads it without the lock
    u32 NumDevDropped;
    shared<u32> DevCount;         // the console reads it without the lock
    shared<u32> MgmtDevEndIndex;  // the lowest index of an expander or enclosure processor
    u32 ExpInfoStartIndex;        // the indexes below it share one ExpInfo
    u32 OE_RsvdIntIndexMap;
    shared_flags<palmgr_addnl_flags> AddnlFlags;
    shared<u32> IoFreezeOutstanding;  // the Heartbeat task reads it without the lock
    u16 PersistentEntries;            // the first index that belongs to no phy yet
    u16 POSTCompletedDevIndices;
    u16 InitCount;
    u16 NumExpStructs;
    pal_onboard_exp_cfg OECfg;
    u8 phyControlSettings[PAL_MAX_CTLR_PHYS][6];
    shared_flags<palmgr_flags> Flags;
    u8 MiscControl;
    u8 NextBoxIndex;
    u8 DevPathSelMethod;
    u8 MgmtDevRatioNum;
    u8 MgmtDevRatioDen;
};

extern pal_mgr PALMGR;

inline PALDeviceInfo &pal_device(u32 index)
{
    return PALMGR.data[index];
}

inline PALExpInfo &pal_expander(u32 index)
{
    return *PALMGR.ExpInfo[index];
}

inline pal_dev_path_info &active_path(PALDeviceInfo &device)
{
    return device.Path[device.ActivePath];
}

inline bool path_is_present(const PALDeviceInfo &device, unsigned path)
{
    return device.PathPresentMap >> path & 1;
}

inline bool is_expander(const PALDeviceInfo &device)
{
    return device.DeviceType == PAL_DEV_EXP;
}

inline bool is_sas_or_sata(const PALDeviceInfo &device)
{
    return device.DeviceType == PAL_DEV_SAS || device.DeviceType == PAL_DEV_SATA;
}

inline bool is_behind_expander(const pal_dev_path_info &path)
{
    return path.NumHops > 1 && path.ParentDevIndex < PAL_MAX_DEVICES;
}

// An expander or an enclosure processor.
inline bool is_management_device(const PALDeviceInfo &device)
{
    return device.DeviceType == PAL_DEV_EXP || device.DeviceType == PAL_DEV_SES;
}

inline bool has_parent_expander(const pal_dev_path_info &path)
{
    return path.NumHops > 1 && path.ParentDevIndex < PAL_MAX_DEVICES && is_expander(pal_device(path.ParentDevIndex));
}

}  // namespace tarvo
