// Making boxes of the expanders and their enclosure processors. For a task that may wait for drives, without the
// global lock, but for the last.
#pragma once
#include "firmware/records/drives/boxes.h"

namespace tarvo {

// After a scan, and after the backplanes have taken their boxes.
void init_ses_enclosures();

// Reads the processor's pages and makes it an I/O module of the box: the active one, if there is none. False when it
// can't be used.
[[nodiscard]] bool ses_initialize(u32 box, u32 sep);

// Reads the active module's pages again, after the shelf has changed its configuration.
[[nodiscard]] bool ses_reload_pages(u32 box);

// For an expander that has no processor which can be used.
void initialize_encl_without_mgmt(u32 expander);

// Any context, global lock held. Takes the box's parts and slots from the active module's pages, and has its LEDs sent.
void ses_adopt_active_module(u32 box);

// The oldest shelves count differently, and have other ways to say that a disk has no link.
bool sep_is_of_vx_family(u32 sep);

}  // namespace tarvo
