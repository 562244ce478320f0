// The one record of the surface scans.
#include "firmware/records/volumes/surface_progress.h"

namespace tarvo {

surface_analysis_state sa;

}  // namespace tarvo
