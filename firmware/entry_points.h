// All that the host driver may call or read in the firmware.
#pragma once
#include "firmware/base/records.h"
#include "firmware/base/shared.h"

namespace tarvo {

// ---- The start

enum interrupt_request : u32 {
    INTERRUPTS_DISABLE = 0,
    INTERRUPTS_ENABLE = 1,
    INTERRUPT_SERVICE_VECTOR = 2,
    INTERRUPT_NOTHING = 3,
    INTERRUPT_SERVICE_LEGACY = 4,
};

struct raidstack_entries {
    void (*new_command)(CommandList_struct *command);
    void (*interrupt_control)(u32 request, u32 vector);
    void (*background_ios)();
    void (*application_define)();
};

// Defined and filled by the module's entry.
extern raidstack_entries raidstack;

// On the host's probing thread. Ends by creating the tasks.
void raid_application_define();

// Host thread. They wait up to a minute: for startup_complete, and for parse_ready_to_accept_cmd.
void wait_for_vx_init();  // nothing calls it
void wait_for_vx_start();

// Makes a child of the virtual root (null without memory), and starts the port driver on it.
pal_root *VmDriver_AddDevice(pal_root *vm_root);
void VmDriver_InitDevice(pal_root *child, void *host_adapter, u32 board_id);

// ---- Commands

// The host's entry. Any context; never sleeps.
void CISS_NewCommand(CommandList_struct *command);

// Copies at most `length` bytes of the configuration table.
void get_ciss_config_table(void *destination, size_t length);

constexpr unsigned CLI_MAX_LINE = 255;

// A text for the debug console. Any context, also after a lock-up. The text needs a line end to run. False when it
// is too long or the last text hasn't been read yet.
[[nodiscard]] bool host_cli_pass_through(const char *text, size_t length);

// ---- Interrupts

// Interrupt context. True when the interrupt was the companion function's.
[[nodiscard]] bool HAL_LISR_LEGACY(int irq, u32 data);
[[nodiscard]] bool HAL_LISR_MSIX(int irq, u32 vector);

// Interrupt context. A disk adapter has run into an error at this offset of the cache module's memory.
void HAL_LISR_MemoryError(u32 severity, u32 offset);

// The interrupt of a root. True when there was work.
[[nodiscard]] bool PAL_LISR(u8 root_index, u32 vector);

// ---- The stop

// Host thread or Parse task. Flushes the cache, pauses the background task and disables the adapter.
void stop_background_ios();

void tarvo_shutdown_adapter();

// Stops the master timer, and gives back the mutexes, the heap and the resource record's mappings. The tasks have left.
void free_os_resources();

// ---- The runtime
// The whole firmware uses these too, and must not see the entries above for that. So rtos.h and task_control.h declare
// and explain them as well, and the files that define them include both declarations.

extern shared<u8> OS_started;
extern shared<u32> raidstack_sob_logging;
void OS_int_global_disable();
void OS_int_global_enable();

extern shared<s32> g_num_threads_running;
extern shared<u32> threads_should_stop;
void stop_all_threads();
bool wait_for_tasks_to_leave(u32 ticks);

}  // namespace tarvo
