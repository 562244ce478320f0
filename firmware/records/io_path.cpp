// The one record of the I/O path's state.
#include "firmware/records/io_path.h"

namespace tarvo {

constinit io_path_vars IoPathVars = {.background_unit = NO_BACKGROUND_UNIT};

}  // namespace tarvo
