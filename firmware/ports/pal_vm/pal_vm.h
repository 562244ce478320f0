// The virtual root: it shows the firmware one PAL chip where the host has several AHCI functions.
#pragma once
#include "firmware/records/drives/pal_root.h"

namespace tarvo {

// The init routine of root 0 on a virtual board. It has the host driver add its adapters.
void PALInit_VM(pal_root *vm_root);

// The handle by which the firmware knows a device of this root. That of a root without a parent is its own.
pal_handle handle_in_firmware(const pal_root &root, pal_handle handle);

}  // namespace tarvo
