// Which ports have a device: the scan, hot plug, and the handles by which the PAL knows the devices.
#include "firmware/ports/pal_ahci/ahci_link.h"

#include <iterator>
#include <utility>

#include "firmware/ports/pal/links/link_rates.h"
#include "firmware/ports/pal/pal_events.h"
#include "firmware/ports/pal/task_management.h"
#include "firmware/ports/pal_ahci/ahci_queue.h"
#include "firmware/ports/pal_ahci/ahci_recovery.h"
#include "firmware/ports/pal_vm/pal_vm.h"
#include "firmware/records/drives/device_lookup.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/tasks/wait.h"

namespace tarvo {
namespace {

// A handle is a stamp above the phy's number. The first scan's stamp is 0; every later arrival has a new one, so
// that nothing meant for a device can reach its successor.
constexpr unsigned HANDLE_STAMP_SHIFT = 16;
constexpr pal_handle HANDLE_PHY_MASK = (1u << HANDLE_STAMP_SHIFT) - 1;

constexpr u32 LINK_TRAINING_LIMIT_US = 100'000;
constexpr u32 LINK_TRAINING_POLL_US = 100;

enum class arrival { by_scan, by_hot_plug };

pal_handle make_handle(AhciPortInfo &port, arrival kind)
{
    if (kind == arrival::by_hot_plug || port.scanned) {
        const u32 now = OS_LP_Timer();
        port.last_handle_stamp = static_cast<s32>(now - port.last_handle_stamp) > 0 ? now : port.last_handle_stamp + 1;
    }
    return pal_handle{port.last_handle_stamp} << HANDLE_STAMP_SHIFT | port.phy;
}

// The rate goes into the device table, so the adapter lock makes way for the global one.
void report_link_rate(const AhciPortInfo &port, u32 ssts)
{
    constexpr u8 rate_of_generation[] = {LINK_RATE_UNKNOWN, LINK_RATE_1_5G, LINK_RATE_3G, LINK_RATE_6G};
    const u32 generation = ssts >> PxSSTS_SPD_SHIFT & PxSSTS_SPD_MASK;

    pal_phy_status status = {};
    status.phy = static_cast<u8>(port.phy);
    status.link_rate = rate_of_generation[generation < std::size(rate_of_generation) ? generation : 0];

    spin_released gap(port.adapter->lock);
    interrupts_off lock;
    PAL_API_UpdateAdapterPhyStatus(port.adapter->PalRootPtr->RootIndex, &status);
}

void announce_arrival(pal_root *root, u16 phy, pal_handle handle, arrival kind)
{
    pal_dev_base_info description = {};
    description.DeviceType = PAL_DEV_SATA;
    description.NumHops = 1;
    description.NumPhys = 1;
    description.PALRootPtr = root;
    description.DevPhyMap.set(0);
    description.ParentPhyMap.set(phy);
    description.Handle = handle;

    if (kind == arrival::by_scan) {
        const u32 PalIndex = root->vcallout.add_device(&description);
        DEBUG_ASSERT(PalIndex < PAL_MAX_DEVICES);
    } else {
        pal_evt event = {};
        event.Type = PAL_EVT_ARRIVAL;
        event.RootIndex = root->RootIndex;
        event.Handle = handle;
        event.DevBaseInfo = &description;
        root->vcallout.set_event(&event);
    }
}

void PalAddDevice(AhciPortInfo &port, arrival kind)
{
    const u32 ssts = port.hidden ? 0 : port.registers->SSTS.read();
    if (!port.bDevicePresent && !link_is_established(ssts)) {
        if (ssts & PxSSTS_DEVICE_SEEN)
            UART_Print(0, "\nPort %s Unrecognized Device.  Is it SAS?\n", port.name);
        return;
    }

    pal_root *root = port.adapter->PalRootPtr;
    const pal_handle handle = make_handle(port, kind);
    port.bDevicePresent = true;
    port.local_handle = handle;

    // The firmware may reset the device as soon as it knows it, so the answer's address must be there before.
    port.raid_stack_handle = handle_in_firmware(*root, handle);
    {
        spin_released gap(port.adapter->lock);
        announce_arrival(root, port.phy, handle, kind);
    }

    UART_Print(0, "%sAdded Port %s, VX PHY=%d. Local Hdl=%x, cpu=0x%x\n", kind == arrival::by_hot_plug ? "Hot-" : "",
               port.name, port.phy, static_cast<u32>(handle), 0);
    report_link_rate(port, ssts);
}

void AhciHotAddDevice(AhciPortInfo &port)
{
    AhciStopPort(port);
    AhciResetPortData(port);
    port.device = {};
    port.reset_since_running = false;
    StartCommandListProcessing(port);

    UART_Print(0, "Hot adding device in port %s\n", port.name);
    if (port.scanned)
        PalAddDevice(port, arrival::by_hot_plug);
    else
        UART_Print(0, "Ignoring HotAdd for Port %s pre-ScanDevice call\n", port.name);
}

void AhciHotRemoveDevice(AhciPortInfo &port)
{
    UART_Print(0, "Device hot removed in port %s\n", port.name);
    if (std::exchange(port.link_dead, false)) {
        UART_Print(0, "Drive was dead\n");
        DBGBREAKPOINT();
    }
    port.bDevicePresent = false;
    port.link_settling = false;
    port.device = {};
    AhciStopPort(port);
    AhciFailAllRequests(port, IOP_ABORTED);

    pal_root *root = port.adapter->PalRootPtr;
    pal_evt event = {};
    event.Type = PAL_EVT_REMOVAL;
    event.RootIndex = root->RootIndex;
    event.Handle = port.raid_stack_handle;
    preq_struct *finished = AhciTakeFinished(port);

    // The firmware hears of the removal before it gets the requests back, or it would send them again.
    spin_released gap(port.adapter->lock);
    PAL_API_SetDeviceState(root->RootIndex, event.Handle, DEV_REMOVED.bits);
    root->vcallout.set_event(&event);
    AhciQueueCompletion(root, finished);
}

// Gives a link that is being trained the time to come up or to go away. Returns PxSSTS.
u32 await_link_training(AhciPortInfo &port)
{
    const u32 first = port.registers->SSTS.read();
    if (link_is_established(first) && port.link_dead) {
        PAL_API_DebugPrint("%s:  Port %s is no longer dead.\n", PAL_DRIVER_NAME, port.name);
        port.link_dead = false;
    }
    if (first == 0 || link_is_established(first) || port.link_dead)
        return first;

    u32 ssts = first;
    u32 waited_us = 0;
    for (; ssts != 0 && !link_is_established(ssts) && waited_us < LINK_TRAINING_LIMIT_US;
         waited_us += LINK_TRAINING_POLL_US) {
        PAL_API_StallExecution(LINK_TRAINING_POLL_US);
        ssts = port.registers->SSTS.read();
    }

    if (link_is_established(ssts))
        UART_Print(0, "Port %s Device is good\n", port.name);
    PAL_API_DebugPrint("%s:  Port %s SSTS went from 0x%x to 0x%x after %d 1us cycles.\n", PAL_DRIVER_NAME, port.name,
                       first, ssts, waited_us);
    if (ssts == 0 && !port.bDevicePresent) {
        UART_Print(0, "\nPort %s Unrecognized Device or temporary glitch.  Is it SAS?\n", port.name);
        port.link_dead = true;
    }
    return ssts;
}

void follow_link_changes(AhciPortInfo &port, u32 changes)
{
    const u32 ssts = port.hidden ? 0 : await_link_training(port);
    if (port.bDevicePresent) {
        PAL_API_DebugPrint("%s:  Link change for port %s, VX PHY=%d. SSTS=0x%x\n", PAL_DRIVER_NAME, port.name, port.phy,
                           ssts);

        // A COMINIT that nobody asked for comes from a device that has just been powered. Whether or not it is the
        // same one, it has lost its commands and its cache.
        const bool gone = !(ssts & PxSSTS_DEVICE_SEEN) && !port.link_settling;
        if (gone || changes & PxIS_PCS)
            AhciHotRemoveDevice(port);
        report_link_rate(port, ssts);
    }

    if (!port.bDevicePresent && link_is_established(ssts)) {
        if (!(changes & PxIS_PCS))
            UART_Print(0, "Delayed hot add for %s\n", port.name);
        AhciHotAddDevice(port);
    }
}

// False while the port is being announced by someone else.
bool try_scan_port(AhciPortInfo &port)
{
    ahci_critical_section section(port);
    if (port.announcing)
        return false;

    // A scan begins with an empty table, so only a device that has been hot-added since then is known already.
    const u8 root_index = port.adapter->PalRootPtr->RootIndex;
    if (!port.bDevicePresent || PAL_API_DevHandleToIndex(port.raid_stack_handle, root_index) == PAL_NO_DEVICE) {
        port.announcing = true;
        PalAddDevice(port, arrival::by_scan);
        port.announcing = false;
    }
    port.scanned = true;
    AhciFollowLink(port);
    return true;
}

}  // namespace

AhciPortInfo *AhciPortOfHandle(AhciPalInfo *adapter, pal_handle handle)
{
    const pal_handle phy = handle & HANDLE_PHY_MASK;
    if (!adapter || phy >= adapter->drive_to_port.size())
        return nullptr;
    AhciPortInfo &port = adapter->ports[adapter->drive_to_port[phy]];
    return port.adapter ? &port : nullptr;
}

void AhciReportUnknownHandle(pal_handle handle)
{
    UART_Print(0, "FAILED to find match for Handle 0x%llx!\n", static_cast<unsigned long long>(handle));
}

void AhciNoteLinkChanges(AhciPortInfo &port, u32 interrupt_status)
{
    assert_spin_held(port.adapter->lock);
    const u32 changes = interrupt_status & PxIS_LINK_CHANGES;
    if (!changes)
        return;

    // The HBA holds its commands back after a COMINIT only until that is acknowledged, and the device may be another.
    if (changes & PxIS_PCS && port.running)
        AhciStopPort(port);
    port.registers->SERR.write((changes & PxIS_PCS ? PxSERR_DIAG_X : 0u) | (changes & PxIS_PRCS ? PxSERR_DIAG_N : 0u));

    if (AhciMayRestartItself(port.device))
        AhciExpectReset(port);
    if (port.link_settling) {
        AhciSettleLink(port);
        // Without a link, nothing but their time-outs would end the commands.
        if (port.link_settling && port.running)
            AhciStopPort(port);
        if (port.bDevicePresent)
            return;
    }
    port.link_changes |= changes;
}

void AhciFollowLink(AhciPortInfo &port)
{
    assert_spin_held(port.adapter->lock);
    // One context at a time does the announcing, so that the PAL hears of the changes in their order.
    if (port.announcing)
        return;
    port.announcing = true;
    while (const u32 changes = port.link_changes) {
        port.link_changes = 0;
        follow_link_changes(port, changes);
    }
    port.announcing = false;
}

void ahci_cli_fake_hot_remove(AhciPortInfo &port)
{
    ahci_critical_section section(port);
    port.hidden = true;
    port.link_changes |= PxIS_PCS;
    AhciFollowLink(port);
}

void ahci_cli_fake_hot_add(AhciPortInfo &port)
{
    ahci_critical_section section(port);
    if (!std::exchange(port.hidden, false) || port.bDevicePresent)
        return;

    // Unlike one that was really away, the device may still be at work on the commands that it had.
    AhciComReset(port);
    port.link_changes |= PxIS_PRCS;
    AhciFollowLink(port);
}

pal_status PAL_AHCI_ScanDevice(pal_root *root)
{
    AhciPalInfo *adapter = adapter_of(root);
    if (!adapter) {
        UART_Print(0, "Scan Device FAILED!\n");
        return PAL_FAILURE;
    }

    UART_Print(0, "Enter %s: %d-port\n", __func__, adapter->port_count);
    for_each_port(*adapter, [](AhciPortInfo &port) {
        // Ends when whoever is announcing the port has done so.
        wait_without_limit([&] { return try_scan_port(port); });
    });
    UART_Print(0, "\n");
    return PAL_SUCCESS;
}

pal_status PAL_AHCI_RemoveDevHandle(pal_root *root, pal_handle handle)
{
    const auto printable = static_cast<unsigned long long>(handle);
    if (AhciPortInfo *port = AhciPortOfHandle(adapter_of(root), handle)) {
        spin_guard guard(port->adapter->lock);
        if (port->local_handle == handle) {
            DEBUG_ASSERT(!port->bDevicePresent);
            port->local_handle = port->raid_stack_handle = PAL_NO_HANDLE;
            UART_Print(0, "Succesfully removed Handle 0x%llx from Port %s\n", printable, port->name);
            return PAL_SUCCESS;
        }
    }
    AhciReportUnknownHandle(handle);
    UART_Print(0, "Unable to remove Handle 0x%llx\n", printable);
    return PAL_FAILURE;
}

}  // namespace tarvo
