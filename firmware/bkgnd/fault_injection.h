// Faults that a management tool asks for, to exercise the error paths.
#pragma once
#include "firmware/base/shared.h"
#include "firmware/records/drives/injected_faults.h"

namespace tarvo {

extern shared<u8> fault_injection_enabled;
extern shared<u8> call_inject_fault_task;

// Replaces whatever was armed before.
void arm_fault_injection(const inject_faults_buffer &faults);

// From the heartbeat, while injection is enabled.
void fault_injection_tick();

// From the background task, when call_inject_fault_task is set.
void inject_fault_from_bkgnd_task();

enum class [[nodiscard]] marking_result{marked, drive_refused, no_memory, stripe_is_moving, stripe_is_locked};

// Task context. Makes a block unreadable while no request of the host is at it; pauses the background task for that.
marking_result mark_bad_with_stripe_locking(unsigned drive, u64 block, u32 corrupt_bytes, u32 first_byte);

}  // namespace tarvo
