// From a shelf's status page to its alarms and their events. All of it needs the global lock held, which the first two
// give up for the events once they are done with the box.
#pragma once
#include "firmware/records/drives/boxes.h"

namespace tarvo {

// For a shelf that has just come: reports what is wrong already.
void ses_initial_check_status_page(u32 box);

// Reports what has changed since the active module's status page, which then becomes this one. They have the same
// generation.
void ses_compare_status_page(u32 box, ses_page now);

// For pages that take the place of others: what has been reported stays reported, and what hasn't will be.
void carry_over_status(const ses_config_pages &from, const ses_config_pages &to);

}  // namespace tarvo
