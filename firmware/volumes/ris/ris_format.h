// The stored form of the configuration record: its byte order, versions and checksum, and what makes a copy valid.
#pragma once
#include "firmware/records/volumes/ris.h"

namespace tarvo {

// The rest of a copy holds nothing, and is neither read nor written: where physical blocks are large, the end of the
// first copy shares one with the start of the second, and a loss of power may cost a drive the one that it is writing.
constexpr u32 RIS_STORED_BYTES = offsetof(ris, unused);
static_assert(RIS_STORED_BYTES % BLOCK_BYTES == 0);

// Sets the image's unit counts, `version` and `valid_length` to what it holds. `at_least` covers what isn't in the
// image.
void set_ris_version_and_length(ris *image, u16 at_least);

// Turns an image, never the live one, into the stored form, checksum included.
void ris_to_stored_form(ris *image);

// By its checksum, whatever it holds.
bool is_whole(const ris *stored);

enum ris_verdict { RIS_VALID, RIS_DAMAGED, RIS_UNSUPPORTED };

// Checks a stored copy read from a drive. A valid one is left in the in-memory form, and none of its values can send
// the firmware beyond a table; any other is left in no useful form.
ris_verdict ris_valid(ris *image, unsigned drive);

}  // namespace tarvo
