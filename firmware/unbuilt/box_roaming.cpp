// Box roaming is not built: every box is taken to be where it was.
#include "firmware/bkgnd/discovery/box_roaming.h"

namespace tarvo {

void HandleMissingBox(drive_ris_entry *drives) {}

void GetDriveMoveMapFromBoxMvmnt(drive_ris_entry *drives)
{
    for (u8 drive = 0; drive < MAX_DRIVES; drive++)
        drives[drive].box_move_source = drive;
}

}  // namespace tarvo
