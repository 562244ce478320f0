// What the firmware asks of SAS expanders. All of it runs in task context.
#pragma once
#include "firmware/base/records.h"
#include "firmware/drives/drive/drive_commands.h"
#include "firmware/protocol/devices/smp.h"
#include "firmware/records/requests/request_status.h"

namespace tarvo {

// Reads identity, connectors and error counts of an expander; of all of them for an index that names no device.
void PAL_CO_GetExpanderParams(unsigned device);

// Reads only the connectors again, and which phys are another zone's.
void GetExpanderDiscoverParams(unsigned expander);

// Resets the link of a device behind an expander and returns the driver_status. The buffer is three sectors, or null.
[[nodiscard]] request_status SendSmpPhyControlLinkReset(unsigned device, logical_request *lreq, void *buffer);

// Asks the drive's expander whether it still holds the spin-up back. What is null is taken for the call.
[[nodiscard]] request_status ChkExpndrNotifyEnableSpinupFailure(unsigned drive, preq_struct *preq,
                                                                logical_request *lreq, void *buffer, u8 *held);

// Whether the drive's expander is one that holds spin-ups back, and either holds this one or doesn't answer.
bool spin_up_is_stuck(unsigned drive, preq_struct *preq, logical_request *lreq, void *buffer);

template <typename Response>
struct smp_reply {
    request_status status;
    Response response;  // zeros where nothing came

    bool delivered() const { return status_succeeded(status); }
    bool accepted() const { return delivered() && response.header.result == SMP_ACCEPTED; }
};

// Task context. Sends the request to the expander that `commands` is for, and returns the driver_status. With
// `long_form` the request states both lengths.
[[nodiscard]] request_status smp_exchange(const drive_commands &commands, smp_request request, bool long_form,
                                          void *response, u32 response_bytes);

template <typename Response>
smp_reply<Response> smp_ask(const drive_commands &commands, const smp_request &request, bool long_form = false)
{
    smp_reply<Response> reply;
    reply.status = smp_exchange(commands, request, long_form, &reply.response, sizeof(Response));
    return reply;
}

}  // namespace tarvo
