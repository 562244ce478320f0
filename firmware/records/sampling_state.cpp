// What the server's management processor has asked for.
#include "firmware/records/sampling_state.h"

namespace tarvo {

periodic_sampling_state ps;

}  // namespace tarvo
