// The global lock and the spinlocks. Misuse is reported and survived.
#include "firmware/entry_points.h"
#include "firmware/runtime/rtos_lin/rtos.h"
#include "platform/log.h"

namespace tarvo {

shared<u8> OS_started = 1;
spinlock_t selmo_lock;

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
}

void OS_int_global_enable()
{
    if (OS_interrupt_status_get()) {
        printk("%s: C - spin_lock is not set!\n", "OS_interrupt_control");
        DBGBREAKPOINT();
        return;
    }

    // Console commands still run after a lock-up, and must not set the stopped firmware going again.
    if (OS_started)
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

void OS_InitializeSpinLock(OS_SpinLock *lock)
{
    spin_lock_init(&lock->lock);
}

void OS_AcquireSpinLock(OS_SpinLock *lock)
{
    if (spin_is_held_by_caller(&lock->lock))
        printk("%s: spin_lock is already set!\n", __func__);
    else
        spin_lock(&lock->lock);
}

void OS_ReleaseSpinLock(OS_SpinLock *lock)
{
    if (spin_is_held_by_caller(&lock->lock))
        spin_unlock(&lock->lock);
    else
        printk("%s: C - spin_lock is not set!\n", __func__);
}

}  // namespace tarvo
