// Capacity expansion: moves a volume's data into a new layout while the host goes on using it.
#pragma once
#include "firmware/base/records.h"
#include "firmware/base/shared.h"
#include "firmware/bkgnd/hooks.h"
#include "firmware/records/volumes/expand_progress.h"

namespace tarvo {

// Why the head of the queue may not start; 0 when it may.
constexpr u8 EXPAND_NOTHING_QUEUED = 0x01;
constexpr u8 EXPAND_NO_BUFFER = 0x10;
extern shared<u8> expand_disable_code;

extern shared<u8> host_waiting_on_expanding_stripe;

void init_expand();
void restart_expand();

// Background task: one step.
void expand();

// Takes the unit out of the queue.
constexpr u8 EXPAND_ENDED_BY_HOST = 4;
constexpr u8 EXPAND_PROGRESS_LOST = 2;
void expand_abort(unsigned unit, u8 reason);

// The layout that holds the request's blocks.
logical_data *logical_request_to_logical_data(logical_request *lreq);

}  // namespace tarvo
