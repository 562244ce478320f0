// The small services that the firmware offers to port drivers. Any context, unless said otherwise.
#pragma once
#include "firmware/records/drives/pal_root.h"
#include "firmware/records/drives/pal_types.h"

namespace tarvo {

// Port drivers begin their messages with it.
constexpr const char *PAL_DRIVER_NAME = "tarvo";

u32 PAL_API_ReadRegisterDword(const u32 *address);
void PAL_API_WriteRegisterDword(u32 *address, u32 value);
void *PAL_API_GetMemBARVirtAddr(u32 chip, u32 bar);

// 0 for memory that no device can reach.
u64 PAL_API_GetPhysicalAddress(const void *address);

// Waits without sleeping.
void PAL_API_StallExecution(u32 microseconds);

// Goes to the kernel log only.
PRINTF_LIKE(1, 2) void PAL_API_DebugPrint(const char *format, ...);

// A timer runs its routine once for each request. Deactivating waits for the routine, so no lock may be held, and
// frees the timer.
pal_status PAL_API_TimerCreate(OS_Timer **timer, const char *name, pal_timer_routine routine, void *context);
void PAL_API_RequestTimerCall(OS_Timer *timer, u32 delay_us);
pal_status PAL_API_TimerDeactivate(OS_Timer *timer);

// The tables of a root. The second lacks the services that take a handle, which depend on the kind of root.
pal_call_outs firmware_call_outs();
pal_virtual_call_outs pal_services();

}  // namespace tarvo
