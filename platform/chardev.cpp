// Character devices.
#include "platform/chardev.h"

#include <cerrno>
#include <map>
#include <mutex>

#include "platform/entry_gate.h"
#include "platform/kernel.h"
#include "platform/log.h"
#include "platform/system_calls.h"

namespace tarvo {
namespace {

constexpr unsigned FIRST_DYNAMIC_MAJOR = 254;

struct character_device {
    std::string name;
    unsigned major;
    const file_operations *operations;
    entry_gate gate;
};

leaf_lock devices_lock;
std::map<unsigned, std::shared_ptr<character_device>> devices;

std::shared_ptr<character_device> find_device(std::string_view name)
{
    std::lock_guard guard(devices_lock);
    for (const auto &[major, device] : devices) {
        if (device->name == name)
            return device;
    }
    return nullptr;
}

void audit_devices(std::vector<std::string> &leftovers)
{
    for (const std::string &name : character_devices())
        leftovers.push_back("the character device " + name);
}

void forget_devices()
{
    std::lock_guard guard(devices_lock);
    devices.clear();
}

const kernel_service chardev_service(audit_devices, forget_devices);

}  // namespace

int register_chrdev(const char *name, const file_operations *operations)
{
    if (injected_failure("register_chrdev"))
        return -EBUSY;

    std::lock_guard guard(devices_lock);
    unsigned major = FIRST_DYNAMIC_MAJOR;
    while (devices.contains(major))
        major--;
    if (major == 0)
        return -EBUSY;
    devices[major] = std::make_shared<character_device>(name, major, operations);
    return major;
}

void unregister_chrdev(unsigned major)
{
    might_sleep("a device's callers");
    std::unique_lock guard(devices_lock);
    const auto entry = devices.extract(major);
    guard.unlock();

    if (!entry)
        return kernel_fault("the character device %u is unregistered, but is not registered", major);
    entry.mapped()->gate.close();
    entry.mapped()->gate.wait_until_empty();
}

std::vector<std::string> character_devices()
{
    std::lock_guard guard(devices_lock);
    std::vector<std::string> names;
    for (const auto &[major, device] : devices)
        names.push_back(device->name);
    return names;
}

int chardev_ioctl(std::string_view name, u32 code, const user_space &space, u64 argument, caller_width width)
{
    const auto device = find_device(name);
    if (!device)
        return -ENODEV;
    const entry_gate::pass inside(device->gate);
    if (!inside)
        return -ENODEV;

    if (const int error = device->operations->open(device->major))
        return error;
    const auto routine = width == caller_width::bits32 ? device->operations->compat_ioctl : device->operations->ioctl;
    return routine(device->major, code, {&space, argument});
}

}  // namespace tarvo
