// Deferred work that the background task runs between its other steps, the newest first.
#include "firmware/bkgnd/processes.h"

#include "firmware/base/list.h"
#include "firmware/board/hal_varkel/hal.h"
#include "firmware/board/hw/board/controller_mode.h"
#include "firmware/board/hw/services/sensor_monitoring.h"
#include "firmware/board/hw/services/services.h"
#include "firmware/board/nvram/local_nvram.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/memory.h"
#include "firmware/runtime/tasks/task_control.h"

namespace tarvo {
namespace {

struct bkgnd_process {
    bkgnd_process_function function;
    void *context;
    u32 start_time;
    u32 run_count;
    s32 remaining;
    bkgnd_process *next;
};

// Under the global lock. A process is off the list while it runs.
list_queue<&bkgnd_process::next> process_list;

void push(bkgnd_process *process)
{
    interrupts_off lock;
    process_list.push_front(process);
}

bkgnd_process *pop()
{
    interrupts_off lock;
    return process_list.pop_front();
}

// Where the management processor expects the sensor table.
struct sensor_table_place {
    u16 pci_bus;
    u16 pci_device;
    u32 address_low;
    u32 address_high;
};

}  // namespace

bool bkgnd_process_schedule(bkgnd_process_function function, void *context)
{
    auto *process = mem_alloc_zeroed<bkgnd_process>(MEM_LPRAM, MEM_NO_WAIT);
    if (!process) {
        sob_error("Unable to create background process\n");
        return false;
    }
    *process = {.function = function, .context = context, .start_time = HAL_API_Timer_ReadLPTimer()};
    push(process);
    return true;
}

bool bknd_process_cancel(bkgnd_process_function function, void *context)
{
    interrupts_off lock;
    for (bkgnd_process *process : process_list) {
        if (process->function == function && process->context == context) {
            process_list.remove(process);
            __mem_free(MEM_LPRAM, process);
            return true;
        }
    }
    return false;
}

void bknd_process_run()
{
    assert_in_task(TASK_BKGND);
    while (bkgnd_process *process = pop()) {
        const int remaining = process->function(process->context);
        if (remaining > 0) {
            process->remaining = remaining;
            push(process);
            return;
        }
        __mem_free(MEM_LPRAM, process);
    }
}

void cli_bkgnd_process()
{
    interrupts_off lock;
    for (const bkgnd_process *process : process_list)
        UART_Print(0, "Fn: %p Private: %p Start: %u Run Count: %u Remaining: %d%%\n",
                   reinterpret_cast<void *>(process->function), process->context, process->start_time,
                   process->run_count, process->remaining);
}

void start_host_services()
{
    const local_nvram_image &nvram = local_nvram_contents;
    if ((nvram.ocsd_addr_l != 0 || nvram.ocsd_addr_h != 0) && !is_ssp_initiator_mode()) {
        const sensor_table_place place = {nvram.pci.bus, nvram.pci.device, nvram.ocsd_addr_l, nvram.ocsd_addr_h};
        service_start(SERVICE_OCSD, &place, sizeof(place), 0);
    }
    sensor_monitoring_start_host_services();
}

}  // namespace tarvo
