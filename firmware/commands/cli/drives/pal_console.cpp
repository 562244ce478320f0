// Dumps the manager's, the root's and the devices' records, and makes up an expander's broadcast.
#include "firmware/commands/cli/drives/pal_console.h"

#include "firmware/commands/cli/drives/device_report.h"
#include "firmware/ports/pal/pal_events.h"
#include "firmware/protocol/sg_element.h"
#include "firmware/records/drives/device_lookup.h"
#include "firmware/records/drives/pal_root.h"
#include "firmware/runtime/console/arguments.h"
#include "firmware/runtime/console/cli.h"
#include "firmware/runtime/console/dump.h"
#include "firmware/runtime/console/numbers.h"
#include "firmware/runtime/resource/console_output.h"

#include <cstring>

namespace tarvo {
namespace {

const field_description pal_onboard_exp_cfg_fields[] = {
    FIELD(pal_onboard_exp_cfg, DevIndex),
    FIELD(pal_onboard_exp_cfg, ExtPhyMap),
    FIELD(pal_onboard_exp_cfg, IntPhyMap),
    {},
};

// The bytes mean something only to a port driver.
const field_description phy_controller_settings_fields[] = {
    {"setting", sizeof(pal_mgr::phyControlSettings[0]), 1, 0},
    {},
};

const field_description pal_mgr_fields[] = {
    FIELD(pal_mgr, PALRootPtr),
    FIELD(pal_mgr, data),
    FIELD(pal_mgr, CtlrExtPhyMap),
    FIELD(pal_mgr, CtlrPhyActiveMap),
    FIELD(pal_mgr, disable_hot_plug_flag),
    FIELD(pal_mgr, SpecVersion),
    FIELD_ARRAY(pal_mgr, PhyMaxAllowedLinkRate),
    FIELD_ARRAY(pal_mgr, PhyNegLinkRate),
    FIELD(pal_mgr, SplEventFilter),
    FIELD(pal_mgr, HostSWType),
    FIELD(pal_mgr, PALRootCount),
    FIELD(pal_mgr, MaxDirectAttachDevices),
    FIELD(pal_mgr, MaxDrivesOnCtlr),
    FIELD(pal_mgr, MaxDriveIndex),
    FIELD(pal_mgr, NumDevDropped),
    FIELD(pal_mgr, DevCount),
    FIELD(pal_mgr, MgmtDevEndIndex),
    FIELD(pal_mgr, ExpInfoStartIndex),
    FIELD(pal_mgr, OE_RsvdIntIndexMap),
    FIELD(pal_mgr, AddnlFlags),
    FIELD(pal_mgr, IoFreezeOutstanding),
    FIELD(pal_mgr, PersistentEntries),
    FIELD(pal_mgr, POSTCompletedDevIndices),
    FIELD(pal_mgr, InitCount),
    FIELD(pal_mgr, NumExpStructs),
    FIELD(pal_mgr, OECfg, pal_onboard_exp_cfg_fields),
    FIELD_ARRAY(pal_mgr, phyControlSettings, phy_controller_settings_fields),
    FIELD(pal_mgr, Flags),
    FIELD(pal_mgr, MiscControl),
    FIELD(pal_mgr, NextBoxIndex),
    FIELD(pal_mgr, DevPathSelMethod),
    FIELD(pal_mgr, MgmtDevRatioNum),
    FIELD(pal_mgr, MgmtDevRatioDen),
    {},
};

const field_description pal_root_fields[] = {
    FIELD(pal_root, RootIndex),
    FIELD(pal_root, AdapterState),
    FIELD(pal_root, ChipRev),
    FIELD(pal_root, NumMsixVectors),
    FIELD(pal_root, MemBaseAddr),
    FIELD(pal_root, WWN),
    FIELD(pal_root, ProtocolRootPtr),
    FIELD(pal_root, PLRev),
    FIELD(pal_root, PLOptionRomRev),
    FIELD(pal_root, PhyEnable),
    FIELD(pal_root, PALMGR),
    FIELD(pal_root, MinSupportedLinkRate),
    FIELD(pal_root, MaxSupportedLinkRate),
    FIELD(pal_root, DevIndex),
    FIELD(pal_root, ExtConnection),
    FIELD(pal_root, DiscoveryMissedDevices),
    FIELD(pal_root, Flags),
    FIELD(pal_root, Protocol),
    FIELD(pal_root, PALDataBuffer),
    FIELD_ARRAY(pal_root, InvalidDwordCount),
    FIELD_ARRAY(pal_root, InvalidDwordTime),
    FIELD_ARRAY(pal_root, RunningDisparityErrorCount),
    FIELD_ARRAY(pal_root, LastErrorCheckTime),
    FIELD_ARRAY(pal_root, ErrorLimit),
    FIELD(pal_root, PhyStsChgdMap),
    FIELD(pal_root, PhySettingPendingMap),
    FIELD(pal_root, ErrorEventGeneratedMap),
    FIELD(pal_root, vBoardID),
    FIELD(pal_root, pParentRoot),
    FIELD(pal_root, pPsaContext),
    FIELD(pal_root, pNext),
    FIELD(pal_root, bVirtualRootFlag),
    {},
};

const field_description pal_dev_path_info_fields[] = {
    FIELD(pal_dev_path_info, PALRootPtr),
    FIELD(pal_dev_path_info, Handle),
    FIELD(pal_dev_path_info, NumHops),
    FIELD(pal_dev_path_info, RootIndex),
    FIELD(pal_dev_path_info, connector_number),
    FIELD(pal_dev_path_info, WWN),
    FIELD_ARRAY(pal_dev_path_info, ErrorPrintedMap),
    FIELD_ARRAY(pal_dev_path_info, InvalidDwordCount),
    FIELD_ARRAY(pal_dev_path_info, DisparityErrorCount),
    FIELD_ARRAY(pal_dev_path_info, LossOfDwordSync),
    FIELD_ARRAY(pal_dev_path_info, PhyResetProblem),
    FIELD_ARRAY(pal_dev_path_info, LastErrorCheckTime),
    FIELD_ARRAY(pal_dev_path_info, ErrorLimit),
    FIELD_ARRAY(pal_dev_path_info, LODS_ErrorLimit),
    FIELD_ARRAY(pal_dev_path_info, PRP_ErrorLimit),
    FIELD(pal_dev_path_info, DevPhyMap),
    FIELD(pal_dev_path_info, ParentPhyMap),
    FIELD(pal_dev_path_info, CtlrPhyMap),
    FIELD(pal_dev_path_info, ParentHandle),
    FIELD(pal_dev_path_info, EvtPtr),
    FIELD(pal_dev_path_info, ParentDevIndex),
    FIELD(pal_dev_path_info, ParentPath),
    FIELD(pal_dev_path_info, ParentPhyRouteAttr),
    FIELD(pal_dev_path_info, Flags),
    FIELD(pal_dev_path_info, Bus),
    FIELD(pal_dev_path_info, TargetID),
    FIELD(pal_dev_path_info, PortIndex),
    FIELD(pal_dev_path_info, ConnID),
    {},
};

const field_description pal_device_info_fields[] = {
    FIELD(PALDeviceInfo, DevPresStatus),
    FIELD(PALDeviceInfo, DeviceType),
    FIELD(PALDeviceInfo, DevState),
    FIELD(PALDeviceInfo, NumPhys),
    FIELD(PALDeviceInfo, PathsPresent),
    FIELD(PALDeviceInfo, PathPresentMap),
    FIELD(PALDeviceInfo, PathFailureMap),
    FIELD(PALDeviceInfo, ActivePath),
    FIELD(PALDeviceInfo, Flags),
    FIELD_ARRAY(PALDeviceInfo, Path, pal_dev_path_info_fields),
    FIELD(PALDeviceInfo, SATA_Signature),
    FIELD(PALDeviceInfo, ConnElemIndex),
    FIELD(PALDeviceInfo, QDepth),
    FIELD_ARRAY(PALDeviceInfo, NegLinkRate),
    FIELD_ARRAY(PALDeviceInfo, PhytoIndex),
    FIELD(PALDeviceInfo, PersistentIndex),
    FIELD(PALDeviceInfo, PersistPosBusy),
    FIELD(PALDeviceInfo, External),
    FIELD(PALDeviceInfo, LF_LastErrTime),
    FIELD(PALDeviceInfo, LF_LastCmdTmOTime),
    FIELD(PALDeviceInfo, LF_ErrCtr),
    FIELD(PALDeviceInfo, LF_ErrPersistCtr),
    FIELD(PALDeviceInfo, ResetRetryCnt),
    FIELD(PALDeviceInfo, TempIndex),
    FIELD(PALDeviceInfo, Time),
    FIELD(PALDeviceInfo, DevResetTime),
    FIELD(PALDeviceInfo, ExtdDevState),
    FIELD(PALDeviceInfo, path_under_reset),
    FIELD(PALDeviceInfo, ioFreezeCountdown),
    FIELD(PALDeviceInfo, UpdateCntr),
    {},
};

void show_device(unsigned index)
{
    UART_Print(0, "  D%03u\n", index);
    dump_data_struct(&pal_device(index), sizeof(PALDeviceInfo), pal_device_info_fields, 1);
}

void show_present_devices()
{
    if (!PALMGR.data) {
        UART_Print(0, "PALMGR.PALDeviceInfo is NULL\n");
        return;
    }
    for (unsigned index = 0; index < PAL_MAX_DEVICES; index++)
        if (pal_device(index).DevPresStatus)
            show_device(index);
}

}  // namespace

void pal_cli_init()
{
    cli_register("show", nullptr, "palmgr", cli_show_palmgr, "Show PALMGR");
    cli_register("show", nullptr, "pal_device_info", cli_show_pal_device_info, "Show PAL device info");
    cli_register("show", nullptr, "attached_device_info", cli_show_attached_device_info, "Show attached device info");
    cli_register("show", nullptr, "dev_path_detail", cli_show_dev_path_detail, "Show device path details");
    cli_register("test", nullptr, "broadcast_expander", cli_test_broadcast_expander,
                 "Cause PALMGR to think an expander has gone into or come out of RF mode.");
}

cli_result cli_show_palmgr(int, char **)
{
    dump_data_struct(&PALMGR, sizeof(PALMGR), pal_mgr_fields);
    if (const pal_root *root = PALMGR.PALRootPtr) {
        UART_Print(0, "  R%03u (address:%u)\n", 0, static_cast<u32>(address_of(root)));
        dump_data_struct(root, sizeof(*root), pal_root_fields, 1);
    } else {
        UART_Print(0, "PAL root is NULL\n");
    }

    for (const PALExpInfo *expander : PALMGR.ExpInfo)
        if (!expander)
            UART_Print(0, "PAL expander info is NULL\n");
    show_present_devices();
    return cli_result::done;
}

cli_result cli_show_pal_device_info(int argc, char **argv)
{
    if (argc < 1)
        return cli_refuse("  Usage: show pal_device_info <device>\n");
    if (strcmp(argv[0], "all") == 0) {
        show_present_devices();
        return cli_result::done;
    }

    const u64 index = aton(argv[0]);
    if (index > PAL_NO_DEVICE)
        return cli_refuse("D%03lu is not valid.\n", index);
    if (PALMGR.data)
        show_device(static_cast<unsigned>(index));
    else
        UART_Print(0, "Device info is NULL\n");
    return cli_result::done;
}

cli_result cli_show_attached_device_info(int argc, char **argv)
{
    const u64 device = cli_named_number(argc, argv, "device=", PAL_ATTACHED_NOTHING);
    if (device != PAL_ATTACHED_CONTROLLER && (device < PALMGR.MgmtDevEndIndex || device > PAL_TOP_MGMT_INDEX))
        return cli_refuse("Usage: show attached_device_info device=<dev index, ctlr=0xFFFE> phy=<phy num>\n");

    interrupts_off lock;
    const pal_handle handle = PAL_API_GetAttachedDevHandle(
        static_cast<u32>(device), static_cast<u32>(cli_named_number(argc, argv, "phy=", 0)), 0);
    u32 index;
    const u8 path = PAL_API_DevHandleToPath(handle, 0, &index);
    if (handle == PAL_NO_HANDLE) {
        UART_Print(0, "  attached device not found\n");
    } else if (handle == PAL_CONTROLLER_HANDLE) {
        UART_Print(0, "  device is attached to the controller\n");
    } else if (path == PAL_NO_PATH) {
        UART_Print(0, "  invalid handle found (0x%lX)\n", handle);
    } else {
        UART_Print(0, "   attached device is ");
        print_device_number(index);
        UART_Print(0, "handle=0x%lX, path=%u\n", handle, path);
        return cli_result::done;
    }
    return cli_result::refused;
}

cli_result cli_test_broadcast_expander(int argc, char **argv)
{
    if (OS_interrupt_status_get())
        return cli_refuse("This command not allowed in thread context\n");

    const u64 expander = cli_named_number(argc, argv, "exp=", PAL_NO_DEVICE);
    if (expander >= PAL_MAX_DEVICES)
        return cli_refuse("Usage: test broadcast_expander exp=<expander idx> start=<0/1>\n");
    if (!is_expander(pal_device(static_cast<u32>(expander)))) {
        sob_error("invalid expander index - check 'show devices' output for valid indices.\n");
        return cli_result::refused;
    }

    pal_evt event = pal_event_for_device(PAL_EVT_EXPANDER_BROADCAST, static_cast<u32>(expander));
    event.EventSpecific.broadcast.mode = cli_named_number(argc, argv, "start=", 0) == 1 ? BROADCAST_ENTERS_RF_MODE : 0;
    PAL_MGR_SetEvent(&event);
    return cli_result::done;
}

}  // namespace tarvo
