// The life of the disk adapter: the one function that starts the firmware and carries the SCSI host.
#include "driver/disk_adapter.h"

#include <cstring>

#include "driver/attributes.h"
#include "driver/cache_function.h"
#include "driver/error_handling.h"
#include "driver/host_command.h"
#include "driver/internal_commands.h"
#include "driver/ioctl.h"
#include "driver/pci_setup.h"
#include "driver/proc_file.h"
#include "driver/scan.h"
#include "driver/scsi_path.h"
#include "firmware/entry_points.h"
#include "platform/log.h"

namespace tarvo {
namespace {

constexpr unsigned MAX_CHANNEL = 3;
constexpr unsigned MAX_SECTORS_CONTROLLER = 2016;
constexpr unsigned MAX_SECTORS_AHCI = 256;

constexpr size_t CONTROLLER_INQUIRY_BYTES = 64;
constexpr size_t INQUIRY_REVISION_OFFSET = 32;

constexpr u32 TASK_EXIT_TICKS = 5 * HZ;

constexpr scsi_host_template tarvo_driver_template = {
    .name = DRIVER_NAME,
    .ioctl = tarvo_ioctl,
    .compat_ioctl = tarvo_compat_ioctl,
    .queuecommand = tarvo_scsi_queue_command,
    .eh_abort_handler = tarvo_eh_abort_handler,
    .eh_device_reset_handler = tarvo_eh_device_reset_handler,
    .eh_bus_reset_handler = tarvo_eh_bus_reset_handler,
    .eh_abandon = tarvo_abandon_command,
    .slave_alloc = tarvo_slave_alloc,
    .scan_start = tarvo_scan_start,
    .scan_finished = tarvo_scan_finished,
    .proc_info = tarvo_proc_info,
    .shost_attrs = tarvo_host_attributes,
    .sdev_attrs = tarvo_device_attributes,
};

// The firmware's globals are good for one start in each load.
enum class firmware_state { not_started, running, stopped, left_running };
shared<firmware_state> firmware;  // callers of any kind ask whether it can answer

// ---- Start

void tarvo_init_raidstack(ctlr_info *h)
{
    disk_h_ptr = h;
    firmware = firmware_state::running;

    // The Parse task may need interrupts before the call below has returned.
    raid_application_loaded = 1;
    raidstack.application_define();

    get_ciss_config_table(&h->cfgtable, sizeof(h->cfgtable));
    printk("%s: h->cfgtable->Max_SG_Elements = %d\n", __func__, h->cfgtable.Max_SG_Elements.get());
    wait_for_vx_start();
}

bool is_t48ax_adapter(const ctlr_info *h)
{
    printk("%s: checking 0x%x against 0x%x\n", __func__, h->board_id, BOARD_CONTROLLER);
    return h->board_id == BOARD_CONTROLLER;
}

void set_host_limits(Scsi_Host *host, const ctlr_info *h)
{
    host->this_id = -1;
    host->max_channel = MAX_CHANNEL;
    host->max_id = host->max_lun = MAX_SCSI_DEVICES;
    host->max_cmd_len = CISS_CDB_BYTES;
    host->unique_id = host->irq = h->vectors[0].irq;
    host->can_queue = host->cmd_per_lun = POOL_COMMANDS;
    host->sg_tablesize = MAX_DATA_ELEMENTS;
    host->max_sectors = is_t48ax_adapter(h) ? MAX_SECTORS_CONTROLLER : MAX_SECTORS_AHCI;
}

bool register_scsi_host(ctlr_info *h)
{
    h->scsi_host = scsi_host_alloc(&tarvo_driver_template, h);
    if (!h->scsi_host)
        return false;
    set_host_limits(h->scsi_host, h);
    h->scsi_host_added = scsi_add_host(h->scsi_host, h->pdev) == 0;

    // The character device comes last: programs may call at once, and a rescan needs the SCSI host.
    return h->scsi_host_added && register_character_device(h);
}

void read_firmware_revision(ctlr_info *h)
{
    char inquiry[CONTROLLER_INQUIRY_BYTES];
    if (send_inquiry(h, CISS_CONTROLLER_LUN, STANDARD_INQUIRY, inquiry, sizeof(inquiry)) != command_answer::good)
        return;

    const char *revision = inquiry + INQUIRY_REVISION_OFFSET;
    printk("tarvo - raidstack version:%.*s\n", FIRMWARE_REVISION_CHARS, revision);
    spinlock_guard guard(h->lock);
    memcpy(h->firmware_revision, revision, sizeof(h->firmware_revision));
}

bool tarvo_init_scsi_driver(ctlr_info *h)
{
    printk("%s: max_commands: %d \n maxsgentries %d \n", __func__, MAX_COMMANDS, MAX_DATA_ELEMENTS);
    if (!alloc_command_pool(h)) {
        printk("Unable to get memory for command lists.\n");
        printk("tarvo: Unable to get memory, exiting\n");
        return false;
    }
    if (!register_scsi_host(h)) {
        printk("qvahcisr: Unable to register scsi host\n");
        return false;
    }

    register_poll_handler(h);
    scsi_scan_host(h->scsi_host);
    tarvo_proc_init(h);
    printk("tarvo - driver version:%s\n", DRIVER_VERSION);
    read_firmware_revision(h);
    return true;
}

// ---- Stop

void tarvo_flush_cache(ctlr_info *h)
{
    printk("tarvo: flushing cache...\n");
    if (send_final_flush(h))
        printk("tarvo: Controller cache flushed\n");
    else
        printk("%s: Controller flush failed\n", __func__);

    // If the tasks run on, the flush never got through, for want of memory. The cache can be drained without it.
    if (firmware_can_answer() && !threads_should_stop)
        raidstack.background_ios();
}

bool stop_tasks()
{
    // After a lock-up the global lock is held for good, and most tasks wait for it.
    if (!OS_started)
        return false;
    if (!threads_should_stop)
        stop_all_threads();
    return wait_for_tasks_to_leave(TASK_EXIT_TICKS);
}

void release_firmware()
{
    raid_application_loaded = 0;
    for (const ctlr_info *function : tarvo_hba) {
        if (function)
            synchronize_interrupts(function);
    }
    synchronize_cache_interrupt();
    tarvo_shutdown_adapter();
    free_os_resources();
}

}  // namespace

bool start_disk_adapter(ctlr_info *h)
{
    if (firmware != firmware_state::not_started) {
        printk("tarvo: raidstack did not load\n");
        return false;
    }
    tarvo_init_raidstack(h);
    return tarvo_init_scsi_driver(h);
}

void tarvo_shutdown_raidstack_and_cleanup(ctlr_info *h)
{
    if (firmware != firmware_state::running)
        return;

    // The firmware sets the flag itself when a reset or a power action has ended its intake of commands.
    const bool takes_commands = raid_shutting_down.exchange(1) == 0;
    wait_for_firmware_accesses();
    if (takes_commands)
        tarvo_flush_cache(h);

    if (stop_tasks()) {
        release_firmware();
        firmware = firmware_state::stopped;
    } else {
        printk("<4>tarvo: the firmware's tasks have not stopped, leaving their memory allocated\n");
        firmware = firmware_state::left_running;
    }

    fail_outstanding_commands(h, firmware_left_running());
    unregister_character_device();
    printk("%s: Shutting down 0x%x\n", __func__, h->board_id);
}

void unregister_scsi_driver(ctlr_info *h)
{
    tarvo_cleanup_procfs();
    if (h->scsi_host_added)
        scsi_remove_host(h->scsi_host);
    if (h->scsi_host)
        scsi_host_put(h->scsi_host);
    if (!firmware_left_running())
        free_command_pool(h);
}

bool firmware_left_running()
{
    return firmware == firmware_state::left_running;
}

bool firmware_can_answer()
{
    return OS_started && g_num_threads_running > 0 && !firmware_left_running();
}

}  // namespace tarvo
