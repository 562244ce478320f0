// The console's displays of requests and their pools.
#pragma once
#include "firmware/base/records.h"

namespace tarvo {

void print_logical_request(const logical_request *lreq);
void print_physical(const char *title, const preq_struct *preq);
void print_physical_at(const char *title, u64 address, const preq_struct &preq);  // a copy of the one at `address`
void print_raw(const char *title, const u8 *bytes, unsigned count);

// 0 when the list's lengths add up to the request's blocks, else -1 after printing the request.
[[nodiscard]] bool check_sg_data(const logical_request *lreq);

// check_sg_data for every request of the pool that moves blocks, or only for the free ones.
void check_logicals(bool only_free);

void show_logical_request_pool();
void show_physical_request_pool();

}  // namespace tarvo
