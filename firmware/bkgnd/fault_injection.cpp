// The heartbeat fires the armed faults on their schedule. A function that a drive refuses is reported and skipped: only
// the two flags that ask for it stop the controller.
#include "firmware/bkgnd/fault_injection.h"

#include <algorithm>
#include <optional>

#include "firmware/bkgnd/hooks.h"
#include "firmware/commands/hooks.h"
#include "firmware/drives/core/reset_recovery.h"
#include "firmware/drives/core/timeouts.h"
#include "firmware/drives/drive/drive_commands.h"
#include "firmware/ports/pal/task_management.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/drives/pal_root.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/random.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/tasks/task_control.h"
#include "firmware/volumes/raid/common/reverse_lookup.h"
#include "firmware/volumes/raid/recovery/drive_range.h"
#include "firmware/volumes/raid/recovery/mark_bad.h"

namespace tarvo {

shared<u8> fault_injection_enabled;
shared<u8> call_inject_fault_task;

namespace {

constexpr u32 SHORTEST_INTERVAL_S = 5;
constexpr u32 HANG_POLL_US = 10000;
constexpr u32 INJECTED_CORRUPT_BYTES = 255;
constexpr u32 NEARBY_BLOCKS = 1024;

u32 fault_injection_delay;  // heartbeats until the next firing; under the global lock
u64 last_rand_lba;
u8 query_task_response;

void report(pal_status result, const char *function, unsigned drive)
{
    if (result != PAL_SUCCESS)
        UART_Print(0, "FAILED: PAL_API %s D%03u (inject_fault)\n", function, drive);
}

template <typename Action>
void for_selected_disks(const inject_faults_buffer &faults, Action action)
{
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++)
        if (faults.selects(drive) && drive_params[drive].drive_present)
            action(drive);
}

// Tells whether it did.
bool reset_all_ports(const inject_faults_buffer &faults)
{
    constexpr u8 ROOT = 0;
    if (!(faults.scsi_chip_bitmap & 1u << ROOT) || PALRoot[ROOT].AdapterState != ADAPTER_RUNNING ||
        bus_reset_delay_counter[ROOT] != 0)
        return false;
    if (PAL_API_ResetAllPorts(ROOT) != PAL_SUCCESS)
        UART_Print(0, "FAILED: PAL_API ResetAllPorts (inject_fault)\n");
    return true;
}

void reset_devices(const inject_faults_buffer &faults, pal_status (*reset)(u32, u8), const char *name)
{
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++) {
        const drive_parms &params = drive_params[drive];
        const bool enclosure = params.non_disk_device_present && pal_device(drive).DeviceType == PAL_DEV_SES;
        if (faults.selects(drive) && (params.drive_present || enclosure))
            report(reset(drive, PAL_ACTIVE_PATH), name, drive);
    }
}

void reset_logical_unit(unsigned drive)
{
    if (PAL_API_ResetLU(drive, PAL_ACTIVE_PATH, 0) != PAL_SUCCESS)
        UART_Print(0, "FAILED: PAL_API ResetLU D%03u U%02u (inject_fault - SAS)\n", drive, 0);
}

preq_struct *first_selected_request(const inject_faults_buffer &faults)
{
    spin_guard guard(preq_timeout_Lock);
    for (preq_struct *preq : IoPathVars.outstanding_physicals)
        if (faults.selects(preq->actual_drive) && drive_params[preq->actual_drive].drive_present)
            return preq;
    return nullptr;
}

void inject_fault_tmf_task_single(const inject_faults_buffer &faults, injected_fault function)
{
    preq_struct *preq = first_selected_request(faults);
    if (!preq)
        return;
    const unsigned drive = preq->actual_drive;
    if (function == INJECT_ABORT_TASK)
        report(PAL_API_AbortTask(drive, PAL_ACTIVE_PATH, preq->scsi_lun, &preq->PALPhyReq), "AbortTask", drive);
    else
        report(PAL_API_QueryTask(drive, PAL_ACTIVE_PATH, preq->scsi_lun, &preq->PALPhyReq, &query_task_response),
               "QueryTask", drive);
}

void inject_fault_tmf_task_set(const inject_faults_buffer &faults, injected_fault function)
{
    for_selected_disks(faults, [&](unsigned drive) {
        if (pal_device(drive).DevState.get())
            return;
        if (function == INJECT_ABORT_TASK_SET)
            report(PAL_API_AbortTaskSet(drive, PAL_ACTIVE_PATH, 0), "AbortTaskSet", drive);
        else if (function == INJECT_CLEAR_TASK_SET)
            report(PAL_API_ClearTaskSet(drive, PAL_ACTIVE_PATH, 0), "ClearTaskSet", drive);
        else
            report(PAL_API_QueryTaskSet(drive, PAL_ACTIVE_PATH, 0, &query_task_response), "QueryTaskSet", drive);
    });
}

// `faults` is a copy, because the port layer gives the global lock up and the host may then arm others.
void fire(const inject_faults_buffer faults)
{
    if (faults.fault_flags & INJECT_LOCKUP) {
        LOCKUP(LU_FAULT_INJECTION, 0, nullptr);
        return;
    }
    // Only a reset of the machine ends this.
    while (faults.fault_flags & INJECT_HANG)
        OS_StallExecution(HANG_POLL_US);

    if (faults.asks_for(INJECT_PORT_RESET) && reset_all_ports(faults))
        return;
    if (faults.asks_for(INJECT_DEVICE_RESET)) {
        display_link_rates();
        reset_devices(faults, PAL_API_ResetDevice, "ResetDev");
    }
    if (faults.asks_for(INJECT_NEXUS_RESET))
        reset_devices(faults, PAL_API_DeviceITNexusReset, "DeviceITNexusReset");
    if (faults.asks_for(INJECT_UNIT_RESET))
        for_selected_disks(faults, reset_logical_unit);
    for (injected_fault function : {INJECT_ABORT_TASK, INJECT_QUERY_TASK})
        if (faults.asks_for(function))
            inject_fault_tmf_task_single(faults, function);
    for (injected_fault function : {INJECT_ABORT_TASK_SET, INJECT_CLEAR_TASK_SET, INJECT_QUERY_TASK_SET})
        if (faults.asks_for(function))
            inject_fault_tmf_task_set(faults, function);

    if (faults.asks_for(INJECT_COMMAND_ERROR))
        for (size_t word = 0; word < std::size(fault_injection_drives); word++)
            fault_injection_drives[word] = faults.drive_bitmap[word].get();
    if (faults.asks_for(INJECT_BAD_BLOCKS))
        call_inject_fault_task = 1;
}

// In turn any block, and one near it: bad blocks close together on two drives are the hard case for recovery.
u64 next_random_block()
{
    if (last_rand_lba == 0)
        return last_rand_lba = rand64();
    u32 offset;
    do
        offset = rand32() % (2 * NEARBY_BLOCKS);
    while (offset == NEARBY_BLOCKS);
    return std::exchange(last_rand_lba, 0) + offset - NEARBY_BLOCKS;
}

inject_faults_buffer armed_faults()
{
    interrupts_off lock;
    return fault_injection_buffer;
}

marking_result mark_while_paused(unsigned drive, u64 block, u32 corrupt_bytes, u32 first_byte, u8 *buffer)
{
    u8 unit;
    logical_data *volume = map_physical_block_to_logical_unit(drive, block, &unit);
    if (volume == layout_being_moved())
        return marking_result::stripe_is_moving;

    std::optional<locked_drive_range> range;
    if (volume && !range.emplace(unit, volume, drive, block_range{block, 1}).held())
        return marking_result::stripe_is_locked;
    const pooled_logical lreq;
    return status_failed(mark_bad_permanently(drive, block, corrupt_bytes, first_byte, lreq, buffer))
               ? marking_result::drive_refused
               : marking_result::marked;
}

}  // namespace

void arm_fault_injection(const inject_faults_buffer &faults)
{
    interrupts_off lock;
    fault_injection_buffer = faults;
    fault_injection_buffer.time_between_errors = std::max<u32>(faults.time_between_errors, SHORTEST_INTERVAL_S);
    fault_injection_delay = faults.time_to_first_error;
    fault_injection_enabled = fault_injection_delay != 0;
    IoPathVars.injected_error_types = injected_errors{static_cast<u8>(faults.error_types)};

    // What the last firing has left to be done is called off.
    call_inject_fault_task = 0;
    for (shared<u16> &marks : fault_injection_drives)
        marks = 0;
}

void fault_injection_tick()
{
    assert_interrupts_off();
    if (--fault_injection_delay != 0)
        return;
    fault_injection_delay = fault_injection_buffer.time_between_errors;
    fire(fault_injection_buffer);
}

void inject_fault_from_bkgnd_task()
{
    assert_in_task(TASK_BKGND);
    call_inject_fault_task = 0;
    const inject_faults_buffer faults = armed_faults();
    if (!faults.asks_for(INJECT_BAD_BLOCKS))
        return;
    for_selected_disks(faults, [](unsigned drive) {
        // A block that can't be marked now is one fault fewer.
        if (const u64 blocks = drive_params[drive].blocks)
            (void)mark_bad_with_stripe_locking(drive, next_random_block() % blocks, INJECTED_CORRUPT_BYTES, 0);
    });
}

marking_result mark_bad_with_stripe_locking(unsigned drive, u64 block, u32 corrupt_bytes, u32 first_byte)
{
    const sector_buffer buffer = XRRAM_buffer(MARK_BAD_BUFFER_BLOCKS, MEM_NO_WAIT);
    if (!buffer)
        return marking_result::no_memory;

    const bool in_background = current_task_id() == TASK_BKGND;
    if (!in_background)
        background_suspend();
    const marking_result result = mark_while_paused(drive, block, corrupt_bytes, first_byte, buffer);
    if (!in_background)
        background_resume();
    return result;
}

}  // namespace tarvo
