// The proc file, which sums up the controller and takes lines for the debug console, and the SCSI host's proc text.
#include "driver/proc_file.h"

#include <algorithm>
#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstring>

#include "firmware/entry_points.h"
#include "firmware/protocol/devices/scsi.h"
#include "platform/log.h"
#include "platform/proc.h"

namespace tarvo {
namespace {

constexpr char PROC_FILE_NAME[] = "tarvo0";
constexpr u32 PROC_FILE_MODE = 0644;
constexpr char TRUNCATION_NOTICE[] = "Output truncated to avoid buffer overflow.\n";
constexpr int PROC_INFO_LINE_BYTES = 80;

proc_dir_entry *proc_tarvo;
proc_dir_entry *proc_file;

// A text that grows in the reader's buffer, and is cut where that ends.
struct proc_text {
    char *buffer;
    int size;
    int length = 0;

    int room() const { return size - length; }

    PRINTF_LIKE(2, 3) void print(const char *format, ...)
    {
        if (room() <= 0)
            return;
        va_list arguments;
        va_start(arguments, format);
        length += std::min(vsnprintf(buffer + length, room(), format, arguments), room() - 1);
        va_end(arguments);
    }

    // What a read routine returns.
    int from(long offset, char **start) const
    {
        *start = buffer + std::min<long>(offset, length);
        return static_cast<int>(buffer + length - *start);
    }
};

bool is_listed(const tarvo_scsi_dev &device)
{
    return device.devtype == SCSI_TYPE_DISK;
}

// Controller lock held, as for the next one.
void print_summary(proc_text &text, ctlr_info *h)
{
    text.print("%s: QV Vessra %s Controller\n", h->devname, PRODUCT_NAME);
    text.print("Board ID: 0x%08x\n", h->board_id);
    text.print("Firmware Version: %.4s\n", h->firmware_revision);
    text.print("IRQ: %d\n", h->vectors[0].irq);
    text.print("VMkernel device name: %s\n", vmklnx_get_vmhba_name(h->scsi_host));
    text.print("Driver Version: %s\n", DRIVER_TITLE);
    text.print("Driver Build: 0\n");
    text.print("Logical drives: %td\n", std::ranges::count_if(h->tarvo_scsi, is_listed));
    text.print("Current # commands on controller: %d\n", h->commands_outstanding);
    text.print("Max # commands on controller since init: %d\n", h->max_outstanding);
}

void print_devices(proc_text &text, ctlr_info *h)
{
    for (const tarvo_scsi_dev &device : h->tarvo_scsi) {
        if (!is_listed(device))
            continue;
        const int line_start = text.length;
        text.print("tarvo%d/C%d:B%d:T%d:L%d\t%s:C0:T%d:L%d\t%s\t%.16s\tRAID %s\n", h->ctlr, h->scsi_host->host_no,
                   device.bus, device.target, device.lun, vmklnx_get_vmhba_name(h->scsi_host), device.target,
                   device.lun, device.type_name(), device.model, device.raid_level_name());
        if (text.room() < int{sizeof(TRUNCATION_NOTICE)}) {
            text.length = line_start;
            return text.print("%s", TRUNCATION_NOTICE);
        }
    }
}

// The proc file takes only the controller lock, so it can still be read after a lock-up.
int tarvo_proc_get_info(char *buffer, char **start, long offset, int length, bool *eof, void *data)
{
    auto *h = static_cast<ctlr_info *>(data);
    proc_text text{buffer, length};

    spinlock_guard guard(h->lock);
    print_summary(text, h);
    print_devices(text, h);
    *eof = true;
    return text.from(offset, start);
}

// The phrase may be cut short, and anything may follow the whole of it.
bool begins_phrase(const char *line, size_t count, const char *phrase)
{
    return strncmp(line, phrase, std::min(count, strlen(phrase))) == 0;
}

int tarvo_proc_write(user_ptr text, size_t count, void *data)
{
    char line[CLI_MAX_LINE + 1] = {};
    if (count == 0)
        return 0;
    if (count > CLI_MAX_LINE || copy_from_user(line, text, count) != 0)
        return -EFAULT;

    if (begins_phrase(line, count, "enable serial output buffer")) {
        printk("<6>tarvo: Turning on ctlr logging\n");
        raidstack_sob_logging = 1;
        return static_cast<int>(count);
    }
    if (begins_phrase(line, count, "disable serial output buffer")) {
        printk("<6>tarvo: Turning off ctlr logging\n");
        raidstack_sob_logging = 0;
        return static_cast<int>(count);
    }

    const firmware_access access;
    if (!access)
        return -ENODEV;
    return host_cli_pass_through(line, count) ? int(count) : -EFAULT;
}

constexpr proc_operations proc_file_operations = {tarvo_proc_get_info, tarvo_proc_write};

}  // namespace

void tarvo_proc_init(ctlr_info *h)
{
    proc_tarvo = vmklnx_proc_mkdir(DRIVER_NAME);
    if (!proc_tarvo)
        return printk("%s: Failed to mkdir for proc info: %s\n", __func__, DRIVER_NAME);

    proc_file = vmklnx_create_proc_entry(PROC_FILE_NAME, PROC_FILE_MODE, proc_tarvo, &proc_file_operations, h);
    if (!proc_file)
        printk("%s: Failed to create_proc_read_entry for proc info: %s\n", __func__, PROC_FILE_NAME);
}

void tarvo_cleanup_procfs()
{
    if (proc_file)
        vmklnx_remove_proc_entry(PROC_FILE_NAME, proc_tarvo);
    if (proc_tarvo)
        vmklnx_remove_proc_entry(DRIVER_NAME, nullptr);
    proc_file = proc_tarvo = nullptr;
}

int tarvo_proc_info(Scsi_Host *host, char *buffer, char **start, long offset, int length, bool writing)
{
    if (writing)
        return 0;

    ctlr_info *h = controller_of(host);
    proc_text text{buffer, length};
    text.print("%s (v 5.5.0.46 - 1OEM)\n", DRIVER_TITLE);
    text.print("tarvo%d: SCSI host: %d nr_cmds: %d\n", h->ctlr, host->host_no, POOL_COMMANDS);

    spinlock_guard guard(h->lock);
    for (const tarvo_scsi_dev &device : h->tarvo_scsi) {
        if (is_listed(device) && text.room() > PROC_INFO_LINE_BYTES)
            text.print("c%db%dt%dl%d %02d 0x%016lx\n", host->host_no, device.bus, device.target, device.lun,
                       device.devtype, load_be64(&device.scsi3addr));
    }
    return text.from(offset, start);
}

}  // namespace tarvo
