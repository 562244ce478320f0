// Stopping and starting a port, and bringing it back after an error.
#include "firmware/ports/pal_ahci/ahci_recovery.h"

#include <bit>
#include <cstring>
#include <utility>

#include "firmware/base/bit_set.h"
#include "firmware/base/checksum.h"
#include "firmware/ports/pal/task_management.h"
#include "firmware/ports/pal_ahci/ahci_link.h"
#include "firmware/ports/pal_ahci/ahci_queue.h"
#include "firmware/ports/pal_ahci/sat.h"
#include "firmware/ports/pal_ahci/sat_outcome.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

constexpr u32 RECOVERY_WAIT_US = 500'000;
constexpr u32 PATIENCE_SECONDS = 20;  // as long as a request may take
constexpr u32 MICROCODE_START_SECONDS = 10;
constexpr u32 ENGINE_STOP_POLL_US = 50;
constexpr u32 ENGINE_STOP_LIMIT_US = 500'000;
constexpr u32 COMRESET_HOLD_US = 1000;  // the shortest that an HBA is sure to notice
constexpr u32 LINK_POLL_US = 999;
constexpr unsigned LINK_POLLS = 2;

// Clears an enable bit of PxCMD and waits for the engine to follow. The standard gives it 500 ms, and then has the port
// reset. Until it has stopped it may still reach the buffers of its commands, so none of them can go back: if that
// doesn't help either, there is no going on.
void stop_engine(AhciPortInfo &port, u32 enable, u32 running)
{
    constexpr u32 MOST_POLLS = PATIENCE_SECONDS * 1'000'000 / ENGINE_STOP_POLL_US;
    port.registers->CMD.clear(enable);
    u32 polls = 0;
    while (port.registers->CMD.read() & running) {
        if (++polls == MOST_POLLS) {
            spin_released gap(port.adapter->lock);
            UART_Print(0, "%s:  Port %s does not stop.\n", PAL_DRIVER_NAME, port.name);
            LOCKUP(LU_SMGR_RESET_TARGET_ERROR, 0, nullptr);
        }
        PAL_API_StallExecution(ENGINE_STOP_POLL_US);
        if (polls == ENGINE_STOP_LIMIT_US / ENGINE_STOP_POLL_US && running == PxCMD_CR)
            AhciComReset(port);
    }
    if (polls && running == PxCMD_CR)
        PAL_API_DebugPrint("%s:  CR went to 0 after %d cycles\n", PAL_DRIVER_NAME, polls);
}

// A disk may need seconds to come back from a COMRESET, or to start its new microcode, and another COMRESET would only
// make it start over.
bool is_busy_from_reset(AhciPortInfo &port)
{
    ahci_port_registers &registers = *port.registers;
    if (!port.reset_since_running || OS_time_get() - port.first_reset_time >= PATIENCE_SECONDS * TICKS_PER_SECOND)
        return false;
    return link_is_established(registers.SSTS.read()) ? registers.TFD.read() & ATA_BSY
                                                      : AhciMayRestartItself(port.device);
}

bool port_is_ready(AhciPortInfo &port)
{
    if (port.link_changes & PxIS_PCS)  // what waits was meant for the device before that COMINIT
        return false;

    // A link that comes up only after this look still has its COMINIT to be acknowledged, which would stop the port.
    AhciSettleLink(port);
    if (port.link_settling)
        return false;

    ahci_port_registers &registers = *port.registers;
    return link_is_established(registers.SSTS.read()) && !(registers.TFD.read() & (ATA_BSY | ATA_DRQ)) &&
           !(registers.CMD.read() & PxCMD_CR);
}

void run_port(AhciPortInfo &port)
{
    // Changes of the link are left for the interrupt, which would otherwise miss a disk that is pulled just now.
    port.registers->SERR.write(~(PxSERR_DIAG_X | PxSERR_DIAG_N));
    port.registers->IS.write(~PxIS_LINK_CHANGES);
    port.registers->CMD.set(PxCMD_ST);
    port.running = true;
    port.reset_since_running = false;
    port.waits_for = nullptr;
    SubmitPendingRequests(port);
}

void arm(ahci_timer &timer)
{
    if (timer.timer && !timer.armed) {
        timer.armed = true;
        PAL_API_RequestTimerCall(timer.timer, RECOVERY_WAIT_US);
    }
}

// The ports share the timer. One that joins a wait already under way sits that out, so that it gets its full time.
void wait_for(AhciPortInfo &port, ahci_timer &timer)
{
    port.waits_for = &timer;
    port.expiries_to_wait = timer.armed ? 2 : 1;
    arm(timer);
}

void serve_due_ports(AhciPalInfo &adapter, ahci_timer &timer, void (*serve)(AhciPortInfo &))
{
    {
        spin_guard guard(adapter.lock);
        timer.armed = false;
        for_each_port(adapter, [&](AhciPortInfo &port) {
            if (port.waits_for == &timer && port.expiries_to_wait && --port.expiries_to_wait)
                arm(timer);
        });
    }
    for_each_port(adapter, [&](AhciPortInfo &port) {
        ahci_critical_section section(port);
        if (port.waits_for == &timer && port.expiries_to_wait == 0) {
            serve(port);
            AhciFollowLink(port);
        }
    });
}

void start_or_com_reset(AhciPortInfo &port)
{
    if (is_busy_from_reset(port))
        return wait_for(port, port.adapter->CommandListTimer);
    if (!port.force_com_reset && port_is_ready(port))
        return run_port(port);

    AhciComReset(port);
    if (port_is_ready(port)) {
        PAL_API_DebugPrint("%s   COM Reset has immediately cleared the problem.\n", PAL_DRIVER_NAME);
        AhciFailAllRequests(port, IOP_BUS_RESET);
        return run_port(port);
    }
    UART_Print(0, "%s   First COM Reset did not immediately clear problem.  Waiting 500msec...\n", PAL_DRIVER_NAME);
    wait_for(port, port.adapter->ComResetTimer);
}

void start_or_give_up(AhciPortInfo &port)
{
    if (is_busy_from_reset(port))
        return wait_for(port, port.adapter->ComResetTimer);
    if (port_is_ready(port)) {
        AhciFailAllRequests(port, IOP_BUS_RESET);
        return run_port(port);
    }

    ahci_port_registers &registers = *port.registers;
    UART_Print(0, "%s   !! Port COM Reset did not clear problem.  Failing all requests with selection timeout\n",
               PAL_DRIVER_NAME);
    UART_Print(0, "%s       TFD: %x,  SSTS: %x,  CMD: %x\n", PAL_DRIVER_NAME, registers.TFD.read(),
               registers.SSTS.read(), registers.CMD.read());
    AhciFailAllRequests(port, IOP_SELECTION_TIMEOUT);

    // A disk that was pulled during the reset has left no other trace than a link that stays down.
    if (port.link_settling) {
        port.link_settling = false;
        port.link_changes |= PxIS_PRCS;
    }
}

void recover_from_failed_log_read(AhciPortInfo &port)
{
    UART_Print(0, "%s:  Read Log EXT failed during NCQ error recover.\n", PAL_DRIVER_NAME);
    DBGBREAKPOINT();
    AhciStopPort(port);

    // Until its log has been read or it has been reset, the device aborts every command.
    AhciComReset(port);
    AhciFailAllRequests(port, IOP_SELECTION_TIMEOUT);
}

// No request may go to a disk that won't say who it is, or that keeps its write cache on. The next request has the disk
// asked again.
void recover_from_failed_reset_check(AhciPortInfo &port)
{
    AhciStopPort(port);
    AhciFailAllRequests(port, IOP_SELECTION_TIMEOUT);
}

void fail_suspect(AhciPortInfo &port, unsigned tag, const ata_outcome &outcome)
{
    AhciCmdSlot &failed = *port.issued[tag];
    AhciSatHandleError(port.device, outcome, failed.pOriginalCmd);
    AhciFinishWaiting(port, failed);
}

void recover_from_ncq_error(AhciPortInfo &port)
{
    port.suspect_tags = port.PendingCompletion;
    AhciStopPort(port);
    port.own_command = NCQ_LOG_WANTED;
}

void recover_from_command_error(AhciPortInfo &port)
{
    AhciCmdSlot &slot = *port.issued[std::countr_zero(port.PendingCompletion)];
    const u32 task_file = port.registers->TFD.read();
    AhciStopPort(port);

    if (port.device.atapi && !slot.fetching_sense)
        return SubmitATAPISense(slot);

    ata_outcome outcome = port.pReceiveFIS->register_fis;
    outcome.status = static_cast<u8>(task_file);
    outcome.error = static_cast<u8>(task_file >> PxTFD_ERROR_SHIFT);

    // A packet device answers IDENTIFY DEVICE by aborting it with its signature. For any other command these bytes
    // are part of a block's address.
    if (slot.pAhciCmd->CFIS.command == ATA_IDENTIFY_DEVICE && outcome.address.cylinder() == ATAPI_SIGNATURE)
        port.device.atapi = true;

    AhciSatHandleError(port.device, outcome, slot.pOriginalCmd);
    AhciFinishWaiting(port, slot);
}

void recover_from_device_error(AhciPortInfo &port)
{
    if (port.own_command == READING_NCQ_LOG)
        return recover_from_failed_log_read(port);
    if (port.own_command == CHECKING_DEVICE)
        return recover_from_failed_reset_check(port);

    // The HBA has halted, so this is final: queued commands that got through before the error are good.
    if (port.issued_are_queued)
        AhciCompleteCommands(port, AhciFinishedTags(port));

    if (!port.PendingCompletion)
        AhciStopPort(port);
    else if (port.issued_are_queued)
        recover_from_ncq_error(port);
    else
        recover_from_command_error(port);
}

// If it comes back, even during our reset, then with an empty cache.
bool has_left_by_itself(const AhciPortInfo &port)
{
    return port.bDevicePresent && !port.link_settling && !(port.registers->SSTS.read() & PxSSTS_DEVICE_SEEN);
}

void AhciResetPort(AhciPortInfo &port)
{
    const bool device_holds_commands = port.PendingCompletion || port.own_command || port.force_com_reset;
    const bool linked = link_is_established(port.registers->SSTS.read());
    AhciStopPort(port);
    if (device_holds_commands)
        AhciComReset(port);
    AhciFailAllRequests(port, linked ? IOP_DEVICE_RESET : IOP_SELECTION_TIMEOUT);
    StartCommandListProcessing(port);
}

}  // namespace

void AhciStopPort(AhciPortInfo &port)
{
    assert_spin_held(port.adapter->lock);
    port.running = false;
    stop_engine(port, PxCMD_ST, PxCMD_CR);
    AhciRequeueIssued(port);
    port.own_command = NO_OWN_COMMAND;  // another follows if it is still needed
}

void AhciIdlePort(AhciPortInfo &port)
{
    assert_spin_held(port.adapter->lock);
    AhciStopPort(port);
    stop_engine(port, PxCMD_FRE, PxCMD_FR);
    port.waits_for = nullptr;
}

void StartCommandListProcessing(AhciPortInfo &port)
{
    assert_spin_held(port.adapter->lock);
    if (port.running)
        return SubmitPendingRequests(port);
    if (port.waits_for)
        return;

    if (!port.force_com_reset && port_is_ready(port))
        run_port(port);
    else
        wait_for(port, port.adapter->CommandListTimer);
}

void AhciComReset(AhciPortInfo &port)
{
    assert_spin_held(port.adapter->lock);
    // From here on the changes of the link count as our own doing, so an exchange of the disk would go unnoticed.
    AhciNoteLinkChanges(port, port.registers->IS.read());
    if (has_left_by_itself(port))
        port.link_changes |= PxIS_PCS;
    AhciExpectReset(port);
    port.force_com_reset = false;

    ahci_port_registers &registers = *port.registers;
    const u32 control = registers.SCTL.read() & ~DET_MASK;
    registers.SCTL.write(control | PxSCTL_COMRESET);
    PAL_API_StallExecution(COMRESET_HOLD_US);
    registers.SCTL.write(control);

    for (unsigned polls = 0; polls < LINK_POLLS && !link_is_established(registers.SSTS.read()); polls++)
        PAL_API_StallExecution(LINK_POLL_US);
    AhciSettleLink(port);
}

void AhciExpectReset(AhciPortInfo &port)
{
    port.link_settling = true;
    port.device.identity_in_doubt = port.device.identified;
    if (!std::exchange(port.reset_since_running, true))
        port.first_reset_time = OS_time_get();
}

bool AhciMayRestartItself(const ahci_device &device)
{
    return !device.write_cache && device.last_microcode_time &&
           OS_time_get() - device.last_microcode_time < MICROCODE_START_SECONDS * TICKS_PER_SECOND;
}

void AhciSettleLink(AhciPortInfo &port)
{
    assert_spin_held(port.adapter->lock);
    if (!port.link_settling || !link_is_established(port.registers->SSTS.read()))
        return;
    port.registers->SERR.write(ALL_BITS);

    // Clearing SERR also wipes out the trace of a link that was lost again meanwhile.
    port.link_settling = !link_is_established(port.registers->SSTS.read());
}

bool AhciHandleError(AhciPortInfo &port, u32 interrupt_status)
{
    assert_spin_held(port.adapter->lock);
    const u32 errors = interrupt_status & PxIS_ERRORS;
    port.registers->IS.write(errors);
    if (errors & PxIS_FATAL_ERRORS)
        PAL_API_DebugPrint("%s: Fatal Error Interrupt Occured Port %s.  Interrupt status: %x.\n", PAL_DRIVER_NAME,
                           port.name, interrupt_status);
    else
        UART_Print(0, "%s: Non-Fatal Error Interrupt Occured Port %s.  Interrupt status: %x.\n", PAL_DRIVER_NAME,
                   port.name, interrupt_status);

    const u32 stopping_errors = errors & (PxIS_FATAL_ERRORS | PxIS_OFS);
    if (!stopping_errors || !port.running)
        return false;

    if (stopping_errors == PxIS_TFES) {
        recover_from_device_error(port);
    } else {
        // Nothing tells which command has overflowed or lost data on the way, so none can be trusted.
        AhciStopPort(port);
        port.force_com_reset = true;
    }

    // If nobody waits, the next request starts the port. A disk that refuses the driver's own question would be asked
    // without end.
    if (!port.waiting.empty() || port.own_command)
        StartCommandListProcessing(port);
    return true;
}

void NCQ_ErrCompleteReadLog(AhciPortInfo &port)
{
    assert_spin_held(port.adapter->lock);
    if (port.registers->CI.read() & 1u << ERROR_RECOVERY_SLOT)
        return;
    port.own_command = NO_OWN_COMMAND;

    const u8 *bytes = port.log_slot.pAhciCmd->buffer;
    const auto &log = *reinterpret_cast<const ata_outcome *>(bytes);

    // One of the suspects has failed, but a log like this doesn't say which, or at what block. Each gets its retry.
    if (!(log.status & ATA_ERR) || calculate_byte_checksum(bytes, ATA_SECTOR_BYTES) != 0) {
        for (const unsigned tag : bits_in(port.suspect_tags))
            fail_suspect(port, tag, {.status = ATA_ERR, .error = ATA_ERROR_ABRT});
        return;
    }

    // A log that names none of the suspects fails nobody: they are all issued again.
    const unsigned tag = log.kind & NCQ_LOG_TAG_MASK;
    if (!(log.kind & NCQ_LOG_NOT_QUEUED) && (port.suspect_tags & 1u << tag))
        fail_suspect(port, tag, log);
}

void AhciCompleteResetCheck(AhciPortInfo &port)
{
    assert_spin_held(port.adapter->lock);
    if (port.registers->CI.read() & 1u << ERROR_RECOVERY_SLOT)
        return;
    port.own_command = NO_OWN_COMMAND;
    if (!port.device.identity_in_doubt) {
        port.device.write_cache_is_back = false;
        return;
    }

    // Not every disk keeps its settings. Whoever has switched the cache off takes what is written for safe.
    const auto &identify = *reinterpret_cast<const identify_data *>(port.log_slot.pAhciCmd->buffer);
    if (memcmp(identify.serial_number, port.device.serial_number, sizeof(identify.serial_number)) == 0) {
        port.device.identity_in_doubt = port.device.has_new_microcode = false;
        port.device.write_cache_is_back = identify.enabled_85 & ID_WRITE_CACHE && !port.device.write_cache;
        return;
    }

    // From here on it is as if the newcomer's COMINIT had been seen.
    UART_Print(0, "Port %s has another device after its reset\n", port.name);
    AhciStopPort(port);
    port.link_changes |= PxIS_PCS;
}

void CommandListTimerRoutine(void *context)
{
    auto &adapter = *static_cast<AhciPalInfo *>(context);
    serve_due_ports(adapter, adapter.CommandListTimer, start_or_com_reset);
}

void ComResetTimerRoutine(void *context)
{
    PAL_API_DebugPrint("%s   Enter function: ComResetTimer()\n", PAL_DRIVER_NAME);
    auto &adapter = *static_cast<AhciPalInfo *>(context);
    serve_due_ports(adapter, adapter.ComResetTimer, start_or_give_up);
}

pal_status AhciResetTarget(pal_root *root, pal_handle handle)
{
    pal_handle reported = PAL_NO_HANDLE;
    if (AhciPortInfo *port = AhciPortOfHandle(adapter_of(root), handle)) {
        ahci_critical_section section(*port);
        if (port->local_handle == handle) {
            reported = port->raid_stack_handle;
            if (port->bDevicePresent)
                AhciResetPort(*port);
            AhciFollowLink(*port);
        }
    }

    if (reported == PAL_NO_HANDLE) {
        AhciReportUnknownHandle(handle);
        UART_Print(0, "AhciResetTarget FAILED to find Handle 0x%llx\n", static_cast<unsigned long long>(handle));
        return PAL_FAILURE;
    }
    PAL_API_SetDeviceState(root->RootIndex, reported, TM_RESET_DONE);
    return PAL_SUCCESS;
}

}  // namespace tarvo
