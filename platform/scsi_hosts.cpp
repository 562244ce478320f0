// SCSI hosts and their devices: registration, scanning, and the calls by which programs look at them.
#include <algorithm>
#include <cerrno>
#include <mutex>
#include <utility>

#include "platform/internal.h"
#include "platform/log.h"
#include "platform/memory.h"
#include "platform/scsi_internal.h"

namespace tarvo {

const char *const scsi_device_types[15] = {
    "Direct-Access    ", "Sequential-Access", "Printer          ", "Processor        ", "Write-Once       ",
    "CD/DVD           ", "Scanner          ", "Optical-Memory   ", "Medium-Changer   ", "Communications   ",
    "Graphic-Arts     ", "Graphic-Arts     ", "Storage-Array    ", "Enclosure        ", "Simplified-Direct",
};

namespace {

constexpr u8 INQUIRY_OPCODE = 0x12;
constexpr u8 INQUIRY_BYTES = 36;
constexpr u8 DEVICE_TYPE_MASK = 0x1F;
constexpr unsigned SCAN_POLL_MS = 10;
constexpr size_t ATTRIBUTE_BYTES = 256;

leaf_lock hosts_lock;
std::vector<std::shared_ptr<host_record>> allocated_hosts;
std::vector<std::shared_ptr<host_record>> added_hosts;

bool erase_host(std::vector<std::shared_ptr<host_record>> &hosts, const Scsi_Host *host)
{
    std::lock_guard guard(hosts_lock);
    return std::erase_if(hosts, [host](const auto &it) { return it.get() == host; }) != 0;
}

bool is_at(const scsi_device &device, unsigned channel, unsigned id, unsigned lun)
{
    return device.channel == channel && device.id == id && device.lun == lun;
}

// Needs the host's devices_lock held.
device_record *find_present(host_record &host, unsigned channel, unsigned id, unsigned lun)
{
    for (device_record &device : host.devices) {
        if (!device.removed && is_at(device, channel, id, lun))
            return &device;
    }
    return nullptr;
}

device_record *new_device(host_record &host, unsigned channel, unsigned id, unsigned lun)
{
    std::lock_guard guard(host.devices_lock);
    if (find_present(host, channel, id, lun))
        return nullptr;
    device_record &device = host.devices.emplace_back();
    static_cast<scsi_device &>(device) = {&host, channel, id, lun};
    device.depth = host.cmd_per_lun;
    return &device;
}

bool learn_device_type(scsi_device &device)
{
    auto *data = static_cast<u8 *>(alloc_host_memory(INQUIRY_BYTES));
    if (!data)
        return false;
    const scatterlist list{data, INQUIRY_BYTES};
    scsi_cmnd inquiry{.device = &device,
                      .cmnd = {INQUIRY_OPCODE, 0, 0, 0, INQUIRY_BYTES},
                      .cmd_len = 6,
                      .sc_data_direction = DMA_FROM_DEVICE,
                      .sg = &list,
                      .sg_count = 1};
    scsi_execute(&inquiry);
    if (inquiry.result == 0)
        device.type = data[0] & DEVICE_TYPE_MASK;
    if (!inquiry.abandoned)
        free_host_memory(data);
    return inquiry.result == 0;
}

// Runs `call` on the host's driver, which stays for that long.
template <typename Call>
int with_driver(Scsi_Host *host, Call call)
{
    const entry_gate::pass inside(record_of(host).gate);
    return inside ? call(*host->hostt) : -ENODEV;
}

template <typename Attribute, typename Object>
int read_attribute(const Attribute *table, Object &object, std::string_view name, std::string &text)
{
    while (table->name && name != table->name)
        table++;
    if (!table->name)
        return -ENOENT;

    char buffer[ATTRIBUTE_BYTES];
    const int length = table->show(&object, buffer, sizeof(buffer));
    if (length < 0)
        return length;
    text.assign(buffer, length);
    return 0;
}

void audit_hosts(std::vector<std::string> &leftovers)
{
    std::lock_guard guard(hosts_lock);
    for (const auto &host : allocated_hosts)
        leftovers.push_back("the SCSI host " + host->name);
}

void forget_hosts()
{
    std::unique_lock guard(hosts_lock);
    const auto hosts = std::exchange(allocated_hosts, {});
    added_hosts.clear();
    guard.unlock();

    // A program may hold on to the record beyond the scheduler's life, and then can't join the threads any more.
    for (const auto &host : hosts) {
        host->gate.close();
        host->queue_runner.join();
        host->error_handler.join();
    }
}

const kernel_service scsi_service(audit_hosts, forget_hosts);

}  // namespace

// ---- For drivers

Scsi_Host *scsi_host_alloc(const scsi_host_template *hostt, void *hostdata)
{
    if (injected_failure("scsi_host_alloc"))
        return nullptr;

    auto host = std::make_shared<host_record>();
    host->hostt = hostt;
    host->hostdata = hostdata;

    std::lock_guard guard(hosts_lock);
    host->host_no = allocated_hosts.empty() ? 0 : allocated_hosts.back()->host_no + 1;
    host->name = "vmhba" + std::to_string(host->host_no);
    allocated_hosts.push_back(host);
    return host.get();
}

void scsi_host_put(Scsi_Host *host)
{
    const host_record &record = record_of(host);
    if (record.queue_runner.context() && !record.stopping)
        return kernel_fault("the SCSI host %s is freed before it is removed", record.name.c_str());
    if (record.driver_references != 0)
        kernel_fault("the SCSI host %s is freed while the driver holds one of its devices", record.name.c_str());
    erase_host(allocated_hosts, host);
}

int scsi_add_host(Scsi_Host *host, pci_dev *parent)
{
    if (injected_failure("scsi_add_host"))
        return -ENOMEM;

    start_command_threads(record_of(host));
    std::lock_guard guard(hosts_lock);
    added_hosts.push_back(*std::ranges::find(allocated_hosts, host, [](const auto &it) { return it.get(); }));
    return 0;
}

void scsi_remove_host(Scsi_Host *host)
{
    might_sleep("a SCSI host's commands");
    if (!erase_host(added_hosts, host))
        return kernel_fault("a SCSI host is removed, but has not been added");
    record_of(host).gate.close();
    stop_command_threads(record_of(host));
}

void scsi_scan_host(Scsi_Host *host)
{
    const u64 start = jiffies();
    host->hostt->scan_start(host);
    while (!host->hostt->scan_finished(host, jiffies() - start))
        msleep(SCAN_POLL_MS);
}

int scsi_add_device(Scsi_Host *host, unsigned channel, unsigned id, unsigned lun)
{
    might_sleep("a SCSI device");
    if (injected_failure("scsi_add_device"))
        return -ENOMEM;
    device_record *device = new_device(record_of(host), channel, id, lun);
    if (!device)
        return -EEXIST;

    if (host->hostt->slave_alloc(device) != 0 || !learn_device_type(*device)) {
        device->removed = true;
        return -ENODEV;
    }
    device->listed = true;
    return 0;
}

void scsi_remove_device(scsi_device *device)
{
    record_of(device).removed = true;
}

scsi_device *scsi_device_lookup(Scsi_Host *host, unsigned channel, unsigned id, unsigned lun)
{
    host_record &record = record_of(host);
    std::lock_guard guard(record.devices_lock);
    device_record *device = find_present(record, channel, id, lun);
    if (device)
        record.driver_references++;
    return device;
}

void scsi_device_put(scsi_device *device)
{
    record_of(device->host).driver_references--;
}

void scsi_adjust_queue_depth(scsi_device *device, unsigned depth)
{
    record_of(device).depth = std::max(depth, 1u);
}

void vmklnx_scsi_register_poll_handler(Scsi_Host *host, unsigned irq, irq_handler_t handler, void *cookie)
{
    host_record &record = record_of(host);
    std::lock_guard guard(record.devices_lock);
    record.poll_irq = irq;
    record.poll_handler = handler;
    record.poll_cookie = cookie;
}

const char *vmklnx_get_vmhba_name(const Scsi_Host *host)
{
    return static_cast<const host_record *>(host)->name.c_str();
}

// ---- For programs

std::vector<scsi_host_ref> scsi_hosts()
{
    std::lock_guard guard(hosts_lock);
    return {added_hosts.begin(), added_hosts.end()};
}

std::vector<scsi_device_ref> scsi_devices()
{
    std::vector<scsi_device_ref> found;
    for (const scsi_host_ref &host : scsi_hosts()) {
        std::lock_guard guard(record_of(host.get()).devices_lock);
        for (device_record &device : record_of(host.get()).devices) {
            if (device.listed && !device.removed)
                found.emplace_back(host, &device);
        }
    }
    return found;
}

scsi_device_ref scsi_find_device(unsigned channel, unsigned id, unsigned lun)
{
    for (const scsi_device_ref &device : scsi_devices()) {
        if (is_at(*device, channel, id, lun))
            return device;
    }
    return nullptr;
}

unsigned scsi_queue_depth(const scsi_device &device)
{
    return static_cast<const device_record &>(device).depth;
}

int scsi_ioctl(scsi_device &device, u32 code, const user_space &space, u64 argument, caller_width width)
{
    return with_driver(device.host, [&](const scsi_host_template &driver) {
        return (width == caller_width::bits32 ? driver.compat_ioctl : driver.ioctl)(&device, code, {&space, argument});
    });
}

int scsi_rescan(Scsi_Host &host)
{
    return with_driver(&host, [&](const scsi_host_template &) { return scsi_scan_host(&host), 0; });
}

int scsi_poll(Scsi_Host &host)
{
    return with_driver(&host, [&](const scsi_host_template &) {
        host_record &record = record_of(&host);
        std::unique_lock guard(record.devices_lock);
        const irq_handler_t handler = record.poll_handler;
        guard.unlock();

        interrupt_scope scope;
        return handler ? handler(record.poll_irq, record.poll_cookie) : -EOPNOTSUPP;
    });
}

int scsi_host_attribute(Scsi_Host &host, std::string_view name, std::string &text)
{
    return with_driver(
        &host, [&](const scsi_host_template &driver) { return read_attribute(driver.shost_attrs, host, name, text); });
}

int scsi_device_attribute(scsi_device &device, std::string_view name, std::string &text)
{
    return with_driver(device.host, [&](const scsi_host_template &driver) {
        return read_attribute(driver.sdev_attrs, device, name, text);
    });
}

int scsi_proc_info(Scsi_Host &host, std::string &text, size_t buffer_bytes)
{
    return with_driver(&host, [&](const scsi_host_template &driver) {
        std::vector<char> buffer(buffer_bytes);
        char *start = buffer.data();
        const int length = driver.proc_info(&host, buffer.data(), &start, 0, int(buffer_bytes), false);
        if (length < 0)
            return length;
        text.assign(start, length);
        return 0;
    });
}

}  // namespace tarvo
