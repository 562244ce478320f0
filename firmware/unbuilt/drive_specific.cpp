// The per-drive record is not built. Nothing measures a drive's bandwidth, so there is none to restore.
#include "firmware/drives/drive/drive_specific.h"

namespace tarvo {

void drive_specific_init() {}

}  // namespace tarvo
