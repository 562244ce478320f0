// The life of an AHCI adapter: its memory, its registers, its interrupt.
#include "firmware/ports/pal_ahci/ahci_adapter.h"

#include <bit>
#include <cstring>
#include <new>

#include "driver/entry_points.h"
#include "firmware/board/hw/board/board_families.h"
#include "firmware/ports/pal_ahci/ahci_link.h"
#include "firmware/ports/pal_ahci/ahci_queue.h"
#include "firmware/ports/pal_ahci/ahci_recovery.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/memory.h"

namespace tarvo {
namespace {

// On the split board the four-port function lies in the middle of the six-port function's drives.
constexpr u16 vx_drive_to_ahci_phy_map_10_drive_vpal[] = {0, 1, 2, 3, 0, 1, 2, 3, 4, 5};
// Indexed by port: port 4 of the six-port function is drive 8, and entry 8 of the ten-drive map
// leads back to port 4.
constexpr u16 ahci_phy_to_drive_map_6_port_vpal[] = {0, 1, 2, 3, 8, 9};
// Port 0 of the four-port function is drive 4. The ten-drive map therefore holds the ports 0 to 3
// twice, and only together with the function does an entry name one port.
constexpr u16 ahci_phy_to_drive_map_4_port_vpal[] = {4, 5, 6, 7};

// On every other board a port's number is its drive's.
constexpr u16 vx_drive_to_ahci_phy_map_8_drive_vpal[] = {0, 1, 2, 3, 4, 5, 6, 7};
constexpr u16 ahci_phy_to_drive_map_8_port_vpal[] = {0, 1, 2, 3, 4, 5, 6, 7};
constexpr u16 vx_drive_to_ahci_phy_map_6_drive_legacy[] = {0, 1, 2, 3, 4, 5};
constexpr u16 ahci_phy_to_drive_map_6_port_legacy[] = {0, 1, 2, 3, 4, 5};

constexpr u32 EIGHT_PORT_BAR = 2;

u32 g_AdapterCnt;
u32 initialization_count;

// Picks a matching pair of maps. The size of port_to_drive also limits which ports
// find_implemented_ports lets through, so a wrong choice here hides ports. An unknown board is
// reported and gets the plain six-port maps.
void VPAL_AHCI_SetupDriveAndPhyRelationship(AhciPalInfo &adapter)
{
    const pal_root &root = *adapter.PalRootPtr;
    const u32 board = root.vBoardID;
    // The split maps apply only to a virtual root; the same board under another kind of root falls
    // through to the last branch.
    const bool split = root.bVirtualRootFlag && board_arch_is_drune_6_4_split();

    if (this_board_is_drune_8_port_ahci(board)) {
        adapter.drive_to_port = vx_drive_to_ahci_phy_map_8_drive_vpal;
        adapter.port_to_drive = ahci_phy_to_drive_map_8_port_vpal;
    } else if (split && this_board_is_drune_6_port_ahci(board)) {
        adapter.drive_to_port = vx_drive_to_ahci_phy_map_10_drive_vpal;
        adapter.port_to_drive = ahci_phy_to_drive_map_6_port_vpal;
    } else if (split && this_board_is_drune_4_port_ahci(board)) {
        adapter.drive_to_port = vx_drive_to_ahci_phy_map_10_drive_vpal;
        adapter.port_to_drive = ahci_phy_to_drive_map_4_port_vpal;
    } else {
        if (!this_board_is_6_port_ahci(board))
            UART_Print(0, "Ahci Error! Unknown drive map! Protocol= %d. Board=0x08%x\n", PALRoot[0].Protocol, board);
        adapter.drive_to_port = vx_drive_to_ahci_phy_map_6_drive_legacy;
        adapter.port_to_drive = ahci_phy_to_drive_map_6_port_legacy;
    }
}

// A virtual root's registers are already mapped by its host adapter. Any other root looks up its
// memory BAR, whose number depends on the board.
void *VPAL_AHCI_GetVirtualAddress(const pal_root &root)
{
    if (root.bVirtualRootFlag)
        return get_virtual_address(static_cast<ctlr_info *>(root.pPsaContext));
    return PAL_API_GetMemBARVirtAddr(root.RootIndex,
                                     this_board_is_drune_8_port_ahci(root.vBoardID) ? EIGHT_PORT_BAR : 0);
}

void AhciEnableInterrupts(AhciPalInfo &adapter)
{
    // The whole register is written, so AE has to be given each time; without it the HBA would
    // leave AHCI mode.
    adapter.pAHCIBar->GHC.write(GHC_AE | GHC_IE);
}

void AhciDisableInterrupts(AhciPalInfo &adapter)
{
    // Leaving out IE turns the adapter's interrupts off, while AE keeps the registers usable.
    adapter.pAHCIBar->GHC.write(GHC_AE);
}

// The ports that the HBA has and that the board has a drive number for.
u32 find_implemented_ports(AhciPalInfo &adapter)
{
    const u32 board = adapter.PalRootPtr->vBoardID;
    // The field holds the number of ports less one: a value of 5 means six ports.
    u32 max_ports = (adapter.capabilities & CAP_NP_MASK) + 1;
    if (max_ports > MAX_PORTS_PER_HBA_QV) {
        UART_Print(0, "Limiting Ahci HBA to %d ports from %d ports\n", MAX_PORTS_PER_HBA_QV, max_ports);
        max_ports = MAX_PORTS_PER_HBA_QV;
    }

    u32 ports = adapter.pAHCIBar->PI.read();
    // Firmware that ran earlier should have filled in PI. If it is 0, the mask is made from the
    // board: a four-port board gets 0xF, any other 0x3F, and the HBA is given the same value.
    if (ports == 0) {
        constexpr u32 FEW = std::size(ahci_phy_to_drive_map_4_port_vpal);
        constexpr u32 USUAL = std::size(ahci_phy_to_drive_map_6_port_vpal);
        max_ports = this_board_is_drune_4_port_ahci(board) && max_ports >= FEW ? FEW : USUAL;
        ports = (1u << max_ports) - 1;
        UART_Print(0, "PI register is not set. Overriding based on board ID. Board=0x%x. PI=0x%x. Max=%d\n", board,
                   ports, max_ports);
        adapter.pAHCIBar->PI.write(ports);
    }

    UART_Print(0, "Ahci Init %c: Board=0x%x Ports= %d(%x)\n", adapter.secondary ? 'B' : 'A', board, max_ports, ports);
    // Drops ports that have no entry in the map, as port.phy would be read from beyond its end. A
    // PI of 0xFF with a six-port map leaves 0x3F.
    return ports & ((1u << adapter.port_to_drive.size()) - 1);
}

bool AhciInitHbaRegisters(AhciPalInfo &adapter)
{
    pal_root &root = *adapter.PalRootPtr;
    adapter.secondary = !this_board_is_drune_primary_ahci(root.vBoardID);
    adapter.pAHCIBar = static_cast<ahci_registers *>(VPAL_AHCI_GetVirtualAddress(root));
    if (!adapter.pAHCIBar) {
        UART_Print(0, "\nAHCI Memory BAR is NULL!\n\n");
        return false;
    }
    root.MemBaseAddr = adapter.pAHCIBar;

    // No other register may be touched before AE is set. Interrupts stay off until the ports are ready for them.
    ahci_registers &hba = *adapter.pAHCIBar;
    hba.GHC.write(GHC_AE);
    adapter.capabilities = hba.CAP.read();
    // Also stored less one: a field of 31 means 32 slots.
    adapter.slot_count = (adapter.capabilities >> CAP_NCS_SHIFT & CAP_NCS_MASK) + 1;

    VPAL_AHCI_SetupDriveAndPhyRelationship(adapter);
    adapter.ulPortsImplemented = find_implemented_ports(adapter);
    adapter.port_count = std::popcount(adapter.ulPortsImplemented);
    if (const u32 pending = hba.IS.read())
        UART_Print(0, "Non-zero interrupt status at init! IS=%x\n", pending);

    // Ports are indexed by their hardware number, so a gap in the mask leaves an unused entry and
    // the others don't move up.
    for (unsigned number = 0; number < MAX_PORTS_PER_HBA_QV; number++) {
        if (!(adapter.ulPortsImplemented & 1u << number))
            continue;
        AhciPortInfo &port = adapter.ports[number];
        port.adapter = &adapter;
        port.registers = &hba.port[number];
        port.name[0] = adapter.secondary ? 'B' : 'A';
        port.name[1] = static_cast<char>('0' + number);
        port.phy = adapter.port_to_drive[number];
        // No device is known behind the port yet.
        port.local_handle = port.raid_stack_handle = PAL_NO_HANDLE;
    }
    return true;
}

// Allocates cleared memory that a device can reach, and returns its first address that is aligned for a T.
template <typename T>
T *allocate_dma(const pal_root &root, u32 bytes, void *&allocation)
{
    // `bytes` must include room for the alignment, as the result may start up to alignof(T) - 1
    // bytes into the block. `allocation` keeps the block's own address, which is the one to free.
    allocation = root.CallOut.alloc_memory(MEM_SHRAM, bytes);
    if (!allocation)
        return nullptr;
    memset(allocation, 0, bytes);
    // Rounds up to the next multiple. With an alignment of 0x400, 0x1010 becomes 0x140F and, with
    // the low bits cleared, 0x1400; an address that is aligned already stays the same.
    return reinterpret_cast<T *>(bytes_at((address_of(allocation) + alignof(T) - 1) & ~(alignof(T) - 1)));
}

void give_table(AhciCmdSlot &slot, ahci_command_table *table)
{
    slot.pAhciCmd = table;
    slot.AhciCmdPhysicalAddress = PAL_API_GetPhysicalAddress(table);
}

// Makes two blocks for all ports together and deals them out. On failure it leaves whatever it got
// in the adapter, where free_adapter finds it.
bool allocate_port_memory(AhciPalInfo &adapter)
{
    const pal_root &root = *adapter.PalRootPtr;
    // One command list and one received-FIS area for each port, and one alignment's worth of slack
    // for allocate_dma.
    const u32 dma_bytes = adapter.port_count * u32{sizeof(ahci_command_list) + sizeof(ahci_received_fis)} +
                          u32{alignof(ahci_command_list)};
    auto *list = allocate_dma<ahci_command_list>(root, dma_bytes, adapter.dma_area);
    if (!list) {
        UART_Print(0, "Pal Init: Unable to allocate AHCI dma mem.");
        return false;
    }

    // One table for each slot and one more for the port's log slot. The count is the fixed size of
    // the slot array, not the slot_count that the HBA reports.
    const u32 pool_bytes = adapter.port_count * (AHCI_COMMAND_SLOTS + 1) * u32{sizeof(ahci_command_table)} +
                           u32{alignof(ahci_command_table)};
    auto *table = allocate_dma<ahci_command_table>(root, pool_bytes, adapter.command_pool);
    if (!table) {
        UART_Print(0, "Pal Init: Unable to allocate AHCI command list.");
        return false;
    }

    // The FIS areas follow the last list. The lists come first because AHCI asks for a 1 KB
    // alignment for them and only 256 bytes for the FIS areas.
    auto *fis = reinterpret_cast<ahci_received_fis *>(list + adapter.port_count);
    for_each_port(adapter, [&](AhciPortInfo &port) {
        port.command_list = list++;
        port.pReceiveFIS = fis++;
        for (AhciCmdSlot &slot : port.slots) {
            give_table(slot, table++);
            port.free_slots.push_front(&slot);
        }
        // This slot never enters free_slots, so the error log can be read even when all the others
        // are taken.
        give_table(port.log_slot, table++);
    });
    UART_Print(0, "Pool sizes: Command=%d, Dma=%d, Dpc=%d\n", pool_bytes, dma_bytes, 0);
    return true;
}

// Also fits an adapter that was only partly set up, since blocks that were never allocated are
// null. The adapter goes last, as it holds the pointers to the other two. Its timers must be gone
// already.
void free_adapter(pal_root &root, AhciPalInfo *adapter)
{
    for (void *memory : {adapter->command_pool, adapter->dma_area})
        if (memory)
            root.CallOut.free_memory(MEM_SHRAM, memory);
    root.CallOut.free_memory(MEM_LPRAM, adapter);
}

bool create_timer(AhciPalInfo &adapter, ahci_timer &timer, const char *name, pal_timer_routine routine)
{
    OS_Timer *created;
    if (PAL_API_TimerCreate(&created, name, routine, &adapter) != PAL_SUCCESS)
        return false;
    // The timer is made without the lock, which is held only to store the finished pointer
    // together with its cleared flag.
    spin_guard guard(adapter.lock);
    timer = {created, false};
    return true;
}

// Can be called for timers that were never made or are gone already; their pointers are null and
// they are skipped.
void destroy_timers(AhciPalInfo &adapter)
{
    for (ahci_timer *timer : {&adapter.CommandListTimer, &adapter.ComResetTimer}) {
        OS_Timer *doomed;
        {
            // The pointer is taken out under the lock, so nobody can request the timer through the
            // adapter afterwards. The deactivation itself waits for the routine and has to happen
            // without the lock.
            spin_guard guard(adapter.lock);
            doomed = timer->timer;
            timer->timer = nullptr;
        }
        if (doomed)
            // Stopping a timer never fails.
            (void)PAL_API_TimerDeactivate(doomed);
    }
}

// Both timers or none: if the second can't be made, the first is destroyed again.
bool create_timers(AhciPalInfo &adapter)
{
    if (create_timer(adapter, adapter.ComResetTimer, "ComReset", ComResetTimerRoutine) &&
        create_timer(adapter, adapter.CommandListTimer, "CommandListTimer", CommandListTimerRoutine))
        return true;
    destroy_timers(adapter);
    return false;
}

void write_address(ahci_register &low, ahci_register &high, const void *memory)
{
    const u64 address = PAL_API_GetPhysicalAddress(memory);
    // The cast keeps the lower half. For 0x123456000 the low register gets 0x23456000 and the high
    // one 1.
    low.write(static_cast<u32>(address));
    high.write(static_cast<u32>(address >> 32));
}

// A link that sleeps looks like a disk that has been pulled.
void forbid_link_power_states(AhciPortInfo &port)
{
    // Only hot-pluggable and external ports matter here, for on others nobody pulls a disk while
    // it runs.
    const u32 command = port.registers->CMD.read();
    if (!(command & (PxCMD_HPCP | PxCMD_ESP)))
        return;
    // ALPE has a meaning only where the HBA supports aggressive link power management. SCTL below
    // forbids the power states in any case.
    if (port.adapter->capabilities & CAP_SALP && command & PxCMD_ALPE)
        port.registers->CMD.clear(PxCMD_ALPE);
    port.registers->SCTL.set(PxSCTL_NO_POWER_STATES);
}

// Brings a port from any state to a running one, both at the first start and when a disabled
// adapter is enabled again.
void start_port(AhciPortInfo &port)
{
    ahci_critical_section section(port);
    ahci_port_registers &registers = *port.registers;

    // Whoever had the port before may have left queued commands in the device.
    const bool device_holds_commands = registers.SACT.read() || port.own_command;
    AhciIdlePort(port);

    write_address(registers.CLB, registers.CLBU, port.command_list);
    write_address(registers.FB, registers.FBU, port.pReceiveFIS);
    forbid_link_power_states(port);
    // FIS reception may start only now that FB holds a valid address; the HBA would otherwise
    // write to the old one.
    registers.CMD.set(PxCMD_FRE | PxCMD_SUD);

    // A device that the PAL already knows must not be swapped unnoticed while the adapter is disabled.
    if (port.scanned)
        AhciNoteLinkChanges(port, registers.IS.read());
    // SERR is cleared before IS, since some bits of IS only mirror SERR and would stay set.
    // Interrupts are enabled last, so that nothing stale raises one.
    registers.SERR.write(ALL_BITS);
    registers.IS.write(ALL_BITS);
    registers.IE.write(PxIE_ENABLED);

    if (registers.SSTS.read() & PxSSTS_DEVICE_SEEN) {
        const u32 task_file = registers.TFD.read();
        // A device that is busy, shows an error or still holds commands from before can't take new
        // ones, so the link is reset first.
        if (task_file & (ATA_BSY | ATA_DRQ | ATA_ERR) || device_holds_commands) {
            UART_Print(0, "Resetting port %s, TFD=0x%04x\n", port.name, task_file);
            AhciComReset(port);
        }
        StartCommandListProcessing(port);
    }
    // Done for every port, also one without a device, so that a disk that went away while the
    // adapter was off is noticed.
    AhciFollowLink(port);
}

void AhciStartHba(AhciPalInfo &adapter)
{
    adapter.pAHCIBar->IS.write(ALL_BITS);
    for_each_port(adapter, start_port);
    // The adapter's interrupt is opened only after each port is set up. The handler would
    // otherwise work on ports without valid memory addresses.
    AhciEnableInterrupts(adapter);
}

void AhciPalPortCompleteCommand(AhciPortInfo &port)
{
    ahci_critical_section section(port);

    // In this order no completion is missed, and a command that has ended with an error never counts as good.
    port.registers->IS.write(PxIS_COMPLETIONS);
    // A command that ends after this reading sets its interrupt bit again, which was cleared just
    // before, and is picked up by the next interrupt.
    const u32 finished = AhciFinishedTags(port);
    // Read after the tags: an error that came with one of them is then visible here and is handled
    // before any command is completed.
    const u32 status = port.registers->IS.read();

    AhciNoteLinkChanges(port, status);
    const bool recovering = status & PxIS_ERRORS && AhciHandleError(port, status);
    // While recovery is under way nothing is completed or submitted here. Otherwise the port's own
    // command decides: the end of a log read or a device check has its own routine, and only
    // without one are the finished tags handed back as requests.
    if (port.running && !recovering) {
        if (port.own_command == READING_NCQ_LOG)
            NCQ_ErrCompleteReadLog(port);
        else if (port.own_command == CHECKING_DEVICE)
            AhciCompleteResetCheck(port);
        else
            AhciCompleteCommands(port, finished);
        SubmitPendingRequests(port);
    } else if (port.bDevicePresent && port.reset_since_running) {
        StartCommandListProcessing(port);  // nobody waits yet for a device that has reset itself
    }
    AhciFollowLink(port);
}

}  // namespace

// Builds the adapter in steps that depend on each other, and starts the HBA only after all have
// succeeded. The caller sees a failure only by ProtocolRootPtr not having been set.
void AhciInitializePal(pal_root *root)
{
    initialization_count++;
    if (g_AdapterCnt == 0) {
        UART_Print(0, "Ahci Compile: ");
        UART_Print(0, "Col Comp \n");
        PAL_API_DebugPrint("\n%s:   Enter %s: init_cnt=%d. adapter_cnt=%d\n", PAL_DRIVER_NAME, __func__,
                           initialization_count, g_AdapterCnt + 1);
    }

    void *memory = root->CallOut.alloc_memory(MEM_LPRAM, sizeof(AhciPalInfo));
    // The allocated memory is raw, so the adapter is constructed in place. The braces clear its
    // pointers, on which free_adapter and destroy_timers rely after a failure.
    AhciPalInfo *adapter = memory ? new (memory) AhciPalInfo{} : nullptr;
    if (adapter) {
        adapter->PalRootPtr = root;
        OS_InitializeSpinLock(&adapter->lock, RANK_INNER);
    }
    // The order matters: the registers tell the number of ports, which sets the size of the
    // memory. The timers come last and clean up after themselves, so after any failure only memory
    // is left to free.
    if (!adapter || !AhciInitHbaRegisters(*adapter) || !allocate_port_memory(*adapter) || !create_timers(*adapter)) {
        UART_Print(0, "AhciInitPal FAILED! Status = 0x%x.\n\n", PAL_FAILURE);
        UART_Print(0, "AhciInitPal FAILED!!\n");
        DBGBREAKPOINT();
        if (adapter)
            free_adapter(*root, adapter);
        return;
    }

    g_AdapterCnt++;
    // Set before the HBA starts, because the interrupt handler finds the adapter through the root.
    root->ProtocolRootPtr = adapter;
    AhciStartHba(*adapter);
    if (adapter->capabilities & CAP_EMS)
        PAL_API_DebugPrint("%s:  System supports Enclosure Management\n", PAL_DRIVER_NAME);
    UART_Print(0, "AhciInitPal PASSED\n\n");
}

// Keeps the memory and the state of the ports, so that AhciEnableAdapter can go on with them.
// Without an adapter it does nothing.
void AhciDisableAdapter(pal_root *root)
{
    if (AhciPalInfo *adapter = adapter_of(root)) {
        destroy_timers(*adapter);
        AhciDisableInterrupts(*adapter);
    }
}

void AhciEnableAdapter(pal_root *root)
{
    AhciPalInfo *adapter = adapter_of(root);
    if (!adapter)
        return;
    DEBUG_ASSERT(!adapter->CommandListTimer.timer);
    // A null timer is the mark of a disabled adapter. Enabling one that runs already does nothing,
    // instead of making a second pair of timers and restarting its ports. If the timers can't be
    // made, the adapter stays disabled.
    if (!adapter->CommandListTimer.timer && create_timers(*adapter))
        AhciStartHba(*adapter);
}

void AhciShutdownAdapter(pal_root *root)
{
    AhciPalInfo *adapter = adapter_of(root);
    if (!adapter)
        return;
    PAL_API_DebugPrint("%s:  AhciShutdownAdapter PalRoot=%llx\n", PAL_DRIVER_NAME,
                       static_cast<unsigned long long>(address_of(root)));

    // Timers, interrupts and the HBA itself all have to let go of the memory before it is freed.
    AhciDisableAdapter(root);
    auto *host_adapter = static_cast<ctlr_info *>(root->pPsaContext);
    tarvo_save_isr(host_adapter, nullptr);
    set_virtual_pal_root(host_adapter, nullptr);
    // Idling each port stops the HBA from reading command lists and writing received FISes, which
    // it could otherwise still do after the memory has been freed.
    for_each_port(*adapter, [](AhciPortInfo &port) {
        spin_guard guard(port.adapter->lock);
        port.registers->IE.write(0);
        AhciIdlePort(port);
    });

    // Cleared before the memory goes, so that later calls for this root find no adapter and
    // return.
    root->ProtocolRootPtr = nullptr;
    free_adapter(*root, adapter);
    UART_Print(0, "AhciRemoveAdapter, cnt=%d\n", --g_AdapterCnt);
    if (g_AdapterCnt == 0)
        UART_Print(0, "AhciCleanupGlobals\n");
}

// False means that the interrupt wasn't this adapter's or that there is no adapter, so that
// another device on the same line can claim it.
bool PAL_AHCI_HwInterrupt(pal_root *root, u32 /* vector */)
{
    AhciPalInfo *adapter = adapter_of(root);
    const u32 pending = adapter ? adapter->pAHCIBar->IS.read() : 0;
    if (!pending)
        return false;

    // Visits the set bits from the lowest up, clearing one each time: with 0x28 pending, port 3
    // comes first and then port 5. Bits of ports that aren't implemented are skipped here but
    // acknowledged below.
    for (u32 ports = pending & adapter->ulPortsImplemented; ports; ports &= ports - 1)
        AhciPalPortCompleteCommand(adapter->ports[std::countr_zero(ports)]);

    // The HBA raises the bit of a port again at once if something has happened there meanwhile.
    adapter->pAHCIBar->IS.write(pending);
    return true;
}

}  // namespace tarvo
