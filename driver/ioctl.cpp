// The ioctls of management tools, on the controller's character device and on its SCSI devices.
#include "driver/ioctl.h"

#include <cerrno>

#include "driver/ciss_ioctl.h"
#include "driver/pass_through.h"
#include "driver/scan.h"
#include "platform/chardev.h"
#include "platform/log.h"

namespace tarvo {
namespace {

// The major number, while the device is registered. It serves disk_h_ptr.
unsigned cch_dev_major;

template <typename Answer>
int put(user_ptr argument, const Answer &answer)
{
    if (!argument)
        return -EINVAL;
    return copy_to_user(argument, &answer, sizeof(answer)) == 0 ? 0 : -EFAULT;
}

template <typename Setting>
int get(user_ptr argument, Setting *setting)
{
    if (!argument)
        return -EINVAL;
    return copy_from_user(setting, argument, sizeof(*setting)) == 0 ? 0 : -EFAULT;
}

// There are no interrupts between the firmware and the driver, so there is nothing to coalesce.
int set_coalescing(user_ptr argument)
{
    ciss_coalescing setting;
    if (const int error = get(argument, &setting))
        return error;
    return setting.delay == 0 && setting.count == 0 ? -EINVAL : 0;
}

int set_node_name(user_ptr argument)
{
    ciss_node_name ignored;
    return get(argument, &ignored);
}

le32 firmware_version(ctlr_info *h)
{
    spinlock_guard guard(h->lock);
    return load_le32(h->firmware_revision);
}

int rescan(ctlr_info *h)
{
    if (raid_shutting_down)
        return -ENODEV;
    tarvo_update_disk_devices(h);
    return 0;
}

// The calls that are the same for callers of either width. -ENOIOCTLCMD for all others.
int common_ioctl(ctlr_info *h, u32 code, user_ptr argument)
{
    switch (code) {
    case CISS_REVALIDATE_VOLUMES:
    case CISS_DISK_REMOVED:
    case CISS_DISK_ADDED:
        return rescan(h);
    case CISS_SET_INT_INFO:
        return set_coalescing(argument);
    case CISS_SET_NODE_NAME:
        return set_node_name(argument);
    case CISS_GET_PCI_INFO:
        return put(argument, ciss_pci_info{h->pdev->bus_number, h->pdev->devfn, 0, h->board_id});
    case CISS_GET_INT_INFO:
        return put(argument, ciss_coalescing{});
    case CISS_GET_NODE_NAME:
        return put(argument, ciss_node_name{});
    case CISS_GET_HEARTBEAT:
    case CISS_GET_BUS_TYPES:
        return put(argument, le32{0});
    case CISS_GET_FIRMWARE_VERSION:
        return put(argument, firmware_version(h));
    case CISS_GET_DRIVER_VERSION:
        return put(argument, le32{DRIVER_MAJOR_VERSION});
    case CISS_GET_LUN_INFO:
        return argument ? put(argument, ciss_lun_info{h->scsi_host->host_no, 1, 0}) : -EFAULT;
    case CISS_REGISTER_DISK:
    case CISS_RESCAN_DISK:
        return -ENOTTY;
    default:
        return -ENOIOCTLCMD;
    }
}

int ioctl_64(ctlr_info *h, u32 code, user_ptr argument)
{
    if (code == CISS_PASSTHRU)
        return pass_through<passthru_request>(h, argument);
    if (code == CISS_BIG_PASSTHRU)
        return pass_through<big_passthru_request>(h, argument);
    const int result = common_ioctl(h, code, argument);
    return result == -ENOIOCTLCMD ? -ENOTTY : result;
}

int ioctl_32(ctlr_info *h, u32 code, user_ptr argument)
{
    if (code == CISS_PASSTHRU32)
        return pass_through<passthru_request32>(h, argument);
    if (code == CISS_BIG_PASSTHRU32)
        return pass_through<big_passthru_request32>(h, argument);
    return common_ioctl(h, code, argument);
}

int tarvo_char_open(unsigned major)
{
    return 0;
}

int tarvo_char_ioctl(unsigned major, u32 code, user_ptr argument)
{
    return ioctl_64(disk_h_ptr, code, argument);
}

int tarvo_char_compat_ioctl(unsigned major, u32 code, user_ptr argument)
{
    return ioctl_32(disk_h_ptr, code, argument);
}

constexpr file_operations character_operations = {tarvo_char_open, tarvo_char_ioctl, tarvo_char_compat_ioctl};

}  // namespace

int tarvo_ioctl(scsi_device *device, u32 code, user_ptr argument)
{
    return ioctl_64(controller_of(device->host), code, argument);
}

int tarvo_compat_ioctl(scsi_device *device, u32 code, user_ptr argument)
{
    return ioctl_32(controller_of(device->host), code, argument);
}

bool register_character_device(ctlr_info *h)
{
    const int major = register_chrdev(h->devname, &character_operations);
    if (major < 0) {
        printk("<4>tarvo%d: failed to register char device %s\n", h->ctlr, h->devname);
        return false;
    }
    printk("Created character device %s, major %d\n", h->devname, major);
    cch_dev_major = major;
    return true;
}

void unregister_character_device()
{
    if (cch_dev_major != 0)
        unregister_chrdev(cch_dev_major);
    cch_dev_major = 0;
}

}  // namespace tarvo
