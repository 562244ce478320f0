// The global lock and the spinlocks. The firmware survives their misuse, but it is a kernel fault and fails a test.
#include "firmware/entry_points.h"
#include "firmware/runtime/rtos_lin/rtos.h"
#include "platform/log.h"

namespace tarvo {

shared<u8> OS_started = 1;
constinit spinlock_t selmo_lock = {.rank = RANK_GLOBAL};
u64 global_lock_releases;

void debug_breakpoint(const char *file, int line, const char *function)
{
    printk("DBGBREAKPOINT at file %s, line %d, function %s\n", file, line, function);
    vmk_LogBacktraceMessage("Backtrace:");
}

void debug_assert_failed(const char *condition, const char *file, const char *function, int line)
{
    printk("DEBUG ASSERT: %s file=%s function=%s line=%d\n", condition, file, function, line);
    vmk_LogBacktraceMessage("Backtrace:");
}

void OS_int_global_disable()
{
    if (OS_interrupt_status_get())
        return spin_lock(&selmo_lock);
    printk("%s: A - spin_lock is already set!\n", "OS_interrupt_control");
    DBGBREAKPOINT();

    // After a lock-up OS_int_global_enable keeps the lock, so a caller that does all right gets here too.
    if (OS_started)
        kernel_fault("the global lock is taken twice");
}

void OS_int_global_enable()
{
    if (OS_interrupt_status_get()) {
        printk("%s: C - spin_lock is not set!\n", "OS_interrupt_control");
        DBGBREAKPOINT();
        return spin_unlock(&selmo_lock);  // releases nothing, and reports the fault
    }

    // Console commands still run after a lock-up, and must not set the stopped firmware going again.
    if (!OS_started)
        return;
    global_lock_releases++;
    spin_unlock(&selmo_lock);
}

void OS_interrupt_control(int operation)
{
    if (operation == OS_INTERRUPTS_DISABLE)
        OS_int_global_disable();
    else if (operation == OS_INTERRUPTS_ENABLE)
        OS_int_global_enable();
    else
        printk("selmo: OS_interrupt_control: Unknown flag\n");
}

void OS_InitializeSpinLock(OS_SpinLock *lock, lock_rank rank)
{
    spin_lock_init(&lock->lock, rank);
}

void OS_AcquireSpinLock(OS_SpinLock *lock)
{
    if (!lock->lock.rank)
        kernel_fault("a spinlock is taken that has no rank");
    if (!spin_is_held_by_caller(&lock->lock))
        return spin_lock(&lock->lock);
    printk("%s: spin_lock is already set!\n", __func__);
    kernel_fault("a spinlock of rank %u is taken twice", lock->lock.rank);
}

void OS_ReleaseSpinLock(OS_SpinLock *lock)
{
    if (!spin_is_held_by_caller(&lock->lock))
        printk("%s: C - spin_lock is not set!\n", __func__);
    spin_unlock(&lock->lock);  // if it isn't held, this only reports the fault
}

bool in_task_context()
{
    return !in_interrupt() && highest_rank_held() <= RANK_GLOBAL;
}

}  // namespace tarvo
