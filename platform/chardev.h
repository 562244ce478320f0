// Character devices, as a driver sees them. Failures are negative error numbers.
#pragma once
#include "platform/user_memory.h"

namespace tarvo {

// From a 32-bit ioctl routine: it has no translation for this code.
constexpr int ENOIOCTLCMD = 515;

struct file_operations {
    int (*open)(unsigned major);
    int (*ioctl)(unsigned major, u32 code, user_ptr argument);
    int (*compat_ioctl)(unsigned major, u32 code, user_ptr argument);  // for 32-bit callers
};

// Returns the device's major number.
int register_chrdev(const char *name, const file_operations *operations);

// Waits until the last caller has left the driver.
void unregister_chrdev(unsigned major);

}  // namespace tarvo
