// Builds the box records from the devices that were found. Task context.
#pragma once
#include "firmware/drives/hooks.h"
#include "firmware/records/drives/boxes.h"

namespace tarvo {

// Frees what the boxes own and empties them, before a device scan.
void clear_sas_enclosures();

// For a drive that has been found in its bay: reports a carrier that is not authentic, or writes into one that is.
void note_carrier(unsigned drive);

}  // namespace tarvo
