// The small services that the firmware offers to port drivers.
#include "firmware/ports/pal/pal_services.h"

#include <cstdarg>
#include <cstdio>

#include "firmware/drives/hooks.h"
#include "firmware/ports/pal/links/link_rates.h"
#include "firmware/ports/pal/pal_callouts.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/memory.h"
#include "firmware/runtime/tasks/task_control.h"

namespace tarvo {
namespace {

// An id of MAX_TASKS or more trips the assertion in builds that check it and is refused in all
// others, so it never reaches wake_suspended_task.
pal_status PAL_CO_ResumeTask(u32 TaskId)
{
    DEBUG_ASSERT(TaskId < MAX_TASKS);
    if (TaskId >= MAX_TASKS)
        return PAL_FAILURE;
    wake_suspended_task(static_cast<int>(TaskId));
    return PAL_SUCCESS;
}

// A task can suspend only itself. Any other id is refused, and so is a call made while no task is
// current, even if the id passed equals TASK_NONE.
pal_status PAL_CO_SuspendCurrentTask(u32 task_id)
{
    if (current_task_id() == TASK_NONE || static_cast<int>(task_id) != current_task_id())
        return NOT_THE_CURRENT_TASK;
    suspend_until_complete();
    return PAL_SUCCESS;
}

s32 PAL_CO_GetCurrentTaskId()
{
    return current_task_id();
}

void PAL_API_GetGlobalLock()
{
    OS_int_global_disable();
}

void PAL_API_ReleaseGlobalLock()
{
    OS_int_global_enable();
}

// The global lock is nothing but interrupts being off. This therefore says true whenever they are
// off, whoever turned them off and for whatever reason.
bool PAL_API_IsGlobalLockHeld()
{
    return !OS_interrupt_status_get();
}

s32 PAL_API_SysTimeGet()
{
    return static_cast<s32>(OS_sys_time_get());
}

// Builds one address range from the request's scatter-gather list. The counterpart in the
// pal_services table is free_virtual_request_buffer.
void *PAL_API_GetVirtualRequestBuffer(preq_struct *preq)
{
    return OS_GetCissBufferVirtAddrBuffer(preq->physical_transfer.sg, preq->physical_transfer.sg_count);
}

}  // namespace

u32 PAL_API_ReadRegisterDword(const u32 *address)
{
    return OS_ReadRegisterUlong(address);
}

void PAL_API_WriteRegisterDword(u32 *address, u32 value)
{
    OS_WriteRegisterUlong(address, value);
}

void *PAL_API_GetMemBARVirtAddr(u32 chip, u32 bar)
{
    return PAL_CO_GetMemBARVirtAddr(chip, bar);
}

u64 PAL_API_GetPhysicalAddress(const void *address)
{
    return OS_GetPhysicalAddress(address);
}

void PAL_API_StallExecution(u32 microseconds)
{
    OS_StallExecution(microseconds);
}

void PAL_API_DebugPrint(const char *format, ...)
{
    // Holds 255 characters and the terminator; vsnprintf cuts off the rest of a longer message
    // without an error.
    char text[256];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(text, sizeof(text), format, arguments);
    va_end(arguments);
    // The finished text goes through "%s" because it may itself contain percent signs, which must
    // not be read as conversions a second time.
    OS_DebugPrint("%s", text);
}

// Allocates the timer without waiting, so it can fail at once when memory is short; *timer is then
// null. The memory belongs to the timer until PAL_API_TimerDeactivate frees it, after which the
// caller's pointer is dead.
pal_status PAL_API_TimerCreate(OS_Timer **timer, const char *name, pal_timer_routine routine, void *context)
{
    *timer = mem_alloc_zeroed<OS_Timer>(MEM_LPRAM, MEM_NO_WAIT);
    if (!*timer)
        return PAL_FAILURE;
    OS_timer_create(*timer, name, routine, context);
    return PAL_SUCCESS;
}

void PAL_API_RequestTimerCall(OS_Timer *timer, u32 delay_us)
{
    // The call-out has no result, and OS_RequestTimerCall logs a timer that it refuses.
    (void)OS_RequestTimerCall(timer, delay_us);
}

pal_status PAL_API_TimerDeactivate(OS_Timer *timer)
{
    // This must come before the free: the routine may still be running and using the timer until
    // the call returns.
    OS_timer_deactivate(timer);
    __mem_free(MEM_LPRAM, timer);
    return PAL_SUCCESS;
}

pal_call_outs firmware_call_outs()
{
    return {
        .alloc_memory = PAL_CO_AllocMemory,
        .free_memory = PAL_CO_FreeMemory,
        .mem_convert = PAL_CO_MemConvert,
        .send_adapter_request = PAL_CO_SendAdapterRequest,
        .pre_lockup_save_info = HAL_CO_PreLockUp_SaveInfo,
        .lock_up = HAL_CO_LockUp,
    };
}

// Each call returns a fresh table by value, so a root can fill in or replace entries in its own
// without changing another's.
pal_virtual_call_outs pal_services()
{
    return {
        .print = UART_Print,
        .get_global_lock = PAL_API_GetGlobalLock,
        .release_global_lock = PAL_API_ReleaseGlobalLock,
        .is_global_lock_held = PAL_API_IsGlobalLockHeld,
        .debug_print = PAL_API_DebugPrint,
        .stall = PAL_API_StallExecution,
        .update_adapter_phy_status = PAL_API_UpdateAdapterPhyStatus,
        .timer_create = PAL_API_TimerCreate,
        .request_timer_call = PAL_API_RequestTimerCall,
        .get_virtual_request_buffer = PAL_API_GetVirtualRequestBuffer,
        .free_virtual_request_buffer = OS_FreeCissBufferVirtAddrBuffer,
        .sys_time_get = PAL_API_SysTimeGet,
        .get_current_task_id = PAL_CO_GetCurrentTaskId,
        .resume_task = PAL_CO_ResumeTask,
        .suspend_current_task = PAL_CO_SuspendCurrentTask,
        .timer_deactivate = PAL_API_TimerDeactivate,
        .get_ocsd_control_info = PAL_CO_GetOCSDControlInfo,
    };
}

}  // namespace tarvo
