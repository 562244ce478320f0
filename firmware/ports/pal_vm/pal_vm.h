// The virtual root: it shows the firmware one PAL chip where the host has several AHCI functions.
#pragma once
#include "firmware/records/drives/pal_root.h"

namespace tarvo {

// The init routine of root 0 on a virtual board. It has the host driver add its adapters.
void PALInit_VM(pal_root *vm_root);

}  // namespace tarvo
