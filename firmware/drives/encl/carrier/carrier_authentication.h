// Telling a genuine carrier from a copy. The answer decides about its LEDs and its tray record, never about its disk.
// Task context; an exchange takes half a second or more, without the global lock.
#pragma once
#include <span>

#include "firmware/protocol/devices/carrier.h"
#include "firmware/records/drives/drive_parms.h"

namespace tarvo {

// A challenge, and what a genuine carrier answers to it.
struct authentication_values {
    u8 key_index;
    carrier_text challenge;
    carrier_text response;
};
static_assert(sizeof(authentication_values) == 33);

// At the start. The challenge and the response have 16 bytes each.
void set_authen_data(u8 key_index, const u8 *challenge, const u8 *response);
void set_default_authen_data();

struct carrier_verdict {
    u32 drive;
    u32 handle;
    carrier_state state;  // CARRIER_NOT_ANSWERING when the exchange broke off, and there is no answer to judge
};

// An old carrier needs four seconds for its answer, so all are challenged before the one wait.
void authenticate_vexal_carriers(std::span<carrier_verdict> carriers);

// For the host's diagnostics: fills in what the drive's carrier answers, or for a drive that isn't there what a shelf's
// does. Without a sure answer the response equals the challenge.
void generate_authentication_response(u32 drive, authentication_values *values);

}  // namespace tarvo
