// The write cache, as the rest of the firmware sees it.
#pragma once
#include "firmware/base/flag_set.h"
#include "firmware/base/records.h"
#include "firmware/base/shared.h"
#include "firmware/cache/cache_memory.h"
#include "firmware/cache/drain.h"
#include "firmware/cache/hooks.h"
#include "firmware/cache/lines/dirty_queue.h"
#include "firmware/cache/restart.h"
#include "firmware/cache/status/cache_status.h"
#include "firmware/cache/tables.h"
#include "firmware/records/cache_state.h"
