// What the virtual root answers to the operations and services that it does not pass on.
#pragma once
#include "firmware/records/drives/pal_root.h"

namespace tarvo {

void add_unsupported_vm_call_ins(pal_call_ins &calls);
void add_unsupported_vm_services(pal_virtual_call_outs &services);

}  // namespace tarvo
