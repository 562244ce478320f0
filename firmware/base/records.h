// The names of the records that many modules share, for headers that only pass pointers to them.
#pragma once
#include "platform/types.h"

namespace tarvo {

struct CommandList_struct;
struct PALDeviceInfo;
struct config_buffer;
struct drive_parms;
struct internal_cmd;
struct listbuff;
struct logical_data;
struct logical_request;
struct pal_evt;
struct pal_root;
struct preq_struct;
struct raid_resource_inf;
struct ris;
struct ris_save;

}  // namespace tarvo
