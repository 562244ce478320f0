// Errors of the controller's memory and of its PCI Express link.
#pragma once
#include "firmware/base/shared.h"

namespace tarvo {

extern shared<u32> uncorrectable_ecc_messages;
extern shared<u32> corrected_ecc_messages;

// Asks the Idle task to log an event.
extern shared<u8> log_ecc_error;

// Bit 0: an uncorrectable error before start-up was complete.
extern shared<u16> mem_ecc_test_status;

void HAL_CO_RAM_ECC_Error(u32 severity, u32 address, u8 detail);
void HAL_CO_Bridge_Error(bool fatal, u32 link_status, u32 transaction_status);  // nothing calls it
void print_ecc_error_info(u64 interrupt_status, u64 data, u32 bit);             // nothing calls it

}  // namespace tarvo
