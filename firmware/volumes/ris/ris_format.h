// The stored form of the configuration record: its byte order, versions and checksum, and what makes a copy valid.
#pragma once
#include "firmware/records/volumes/ris.h"

namespace tarvo {

// A record is stored in the lowest version that can express it, so that older controllers can read it if possible.
enum ris_version : u16 {
    RIS_VERSION_OLDEST = 9,
    RIS_VERSION_LAST_FIXED_LENGTH = 24,
    RIS_VERSION_LAST_WITHOUT_PROGRESS = 26,
    RIS_VERSION_BASE = 28,
    RIS_VERSION_LARGE_VOLUME = 48,
    RIS_VERSION_LARGE_STRIP = 70,    // or more than 32 units
    RIS_VERSION_PARITY_GROUPS = 90,  // or an erase
    RIS_VERSION_LARGE_REBUILD = 110,
    RIS_VERSION_NWAY_MIRROR = 130,
};

// Sets the image's unit counts, `version` and `valid_length` to what it holds. `at_least` covers what isn't in the
// image.
void set_ris_version_and_length(ris *image, u16 at_least);

// Turns an image, never the live one, into the stored form, checksum included.
void ris_to_stored_form(ris *image);

enum ris_verdict { RIS_VALID, RIS_DAMAGED, RIS_UNSUPPORTED };

// Checks a stored copy read from a drive. A valid one is left in the in-memory form, and none of its values can send
// the firmware beyond a table; any other is left in no useful form.
ris_verdict ris_valid(ris *image, unsigned drive);

}  // namespace tarvo
