// Lending the whole of backed memory to a diagnostic, which overwrites it.
#pragma once
#include "firmware/base/shared.h"

namespace tarvo {

enum memory_loan_state : u8 {
    MEMORY_NOT_LENT,
    MEMORY_CHANGING_HANDS,  // the cache is off, but the memory is still or again its own
    MEMORY_LENT,            // nothing but the borrower writes it
};

// Changes under the global lock. The management commands read it without.
extern shared<memory_loan_state> cache_memory_loan;

// Background task. Turns the cache off and waits until its data is on the drives. False, with the cache as it was,
// when the memory holds anything that can't be put there, or when `give_up` says so.
[[nodiscard]] bool borrow_cache_memory(bool (*give_up)());

// At the start, before the cache has looked at the memory: the last run has left it to a borrower.
void continue_cache_memory_loan();

// Backup power is off. The cache takes nothing in the memory for data, and comes on again.
void return_cache_memory();

}  // namespace tarvo
