// What the AHCI port driver answers to the operations that it has no means for. Most of them are for SAS.
#pragma once
#include "firmware/records/drives/pal_root.h"

namespace tarvo {

void add_unsupported_ahci_call_ins(pal_call_ins &calls);

}  // namespace tarvo
