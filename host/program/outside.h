// Disks that the program knows of and that are in no bay: pulled, replaced, or left over in the folder. They may have
// what a volume lacks.
#pragma once
#include "host/program/installation.h"
#include "host/repair.h"

namespace tarvo::host {

struct outside_disk {
    std::string image;
    past_service service;
};

// Empty if not all of them can be read.
bytes read_blocks_of(const machine::disk_image &image, u64 block, u64 count);

// Those that have been in service for the volume.
std::vector<outside_disk> disks_outside(const installation &machine, const volume_info &volume);

// Those that may have data which isn't served: of a volume that is down, all that had some, and else those that have
// gone on without what is served now.
std::vector<outside_disk> disks_with_unserved_data(const installation &machine, const volume_info &volume);

// "D001,D002 (old.img)". An image is named if 'plug' would take another one for the bay.
std::string names_of(const std::vector<unsigned> &drives, const std::vector<outside_disk> &outside,
                     const installation &machine);

}  // namespace tarvo::host
