// What the console says about a failed drive request, and errors that are injected on purpose. Any context.
#pragma once
#include "firmware/base/records.h"
#include "firmware/base/shared.h"

namespace tarvo {

// Sense dumps always go into the console ring, and with this into the kernel log as well.
extern shared<u8> verbose_drive_failure;

// Keeps quiet about the failures that are to be expected in normal operation.
void print_drive_error(const preq_struct *preq);
void print_sense_data(const preq_struct *preq);

// Enters a request that did not end well into the media error list, the drive's log and its statistics, and reports it.
void PAL_API_LogErrors(preq_struct *preq);

// When the drive is marked for it, fails the request with the prepared error, once.
void PAL_API_SetupInjectedError(preq_struct *preq);

}  // namespace tarvo
