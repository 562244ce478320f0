// The health log is not built: what is given to it is dropped.
#include "firmware/records/events/health_log.h"

namespace tarvo {

void init_bb_event_data() {}

void log_zhl_event(u16 code, u8 severity, const char *format, ...) {}

void log_bb_host_event(u16 event_class, u16 subclass, u16 detail, u64 p1, u64 p2, u32 p3, u32 p4, u32 p5) {}

void bb_sob_put_data(u32 length, const char *text) {}

}  // namespace tarvo
