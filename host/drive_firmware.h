// The management tool's side of giving a disk new firmware: it makes a package, and leaves it on the disk.
#pragma once
#include <optional>

#include "firmware/protocol/firmware_package.h"
#include "host/transport.h"

namespace tarvo::host {

struct package_contents {
    package_descriptor descriptor;
    std::vector<package_command> commands;
    bytes image;  // whole blocks
    package_state state = PACKAGE_STAGED;
};

// For the disk that is at this index now: WRITE BUFFER in pieces. `revision` is what INQUIRY is to show afterwards.
package_contents download_in_pieces(unsigned drive, const bytes &image, const std::string &revision);

// Throws when it is too large for a disk's package area.
bytes lay_out(const package_contents &contents);

// Makes the CRCs of a package fit what it holds now.
void seal_package(bytes &package);

// In segments.
reply write_package(unsigned drive, const bytes &package);

// A package_state, or an operation on all packages.
reply set_package_state(unsigned drive, u32 request);

// Nothing when the disk has no package.
std::optional<package_status_reply> sense_package(unsigned drive);

// While this lasts, a command for a disk itself would stop it, as any other use of the disks does.
bool disks_are_being_flashed();

}  // namespace tarvo::host
