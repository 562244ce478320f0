// What travelling disks go through before a start meets them again.
#pragma once
#include "tests/support/filled_volume.h"
#include "tests/support/management_calls.h"
#include "tests/support/travelling_disks.h"

namespace tarvo::test {

void pull_and_wait(travelling_disks &disks, unsigned bay);

// Into its own bay. The volumes look at it a moment later.
void plug_and_wait(travelling_disks &disks, unsigned bay);

// As soon as the controller offers it.
void accept_media(u8 unit);

// The power fails in the load, when the record is about to reach this disk.
void cut_the_load_at(travelling_disks &disks, char name, std::string_view bays);

// The power fails at a write of the record, on whichever disk, after `written` others. False when the load has ended
// without it.
bool cut_after_saves(travelling_disks &disks, std::string_view bays, int written);

// Other firmware keeps no history when it saves the record.
void save_with_other_firmware(machine::disk &disk);

// As if more sets of drives had served the volume by now than a record keeps.
void forget_ages(machine::disk &disk, unsigned unit);

}  // namespace tarvo::test
