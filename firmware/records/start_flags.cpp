// What the start has found out, and how far it has come.
#include "firmware/records/start_flags.h"

namespace tarvo {

shared<u16> sw_raid_feature_flags;
shared<u8> startup_complete;
shared<u8> parse_ready_to_accept_cmd;
orom_data *optrom_passed_info;

}  // namespace tarvo
