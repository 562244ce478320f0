// All that the floors below may tell the drives or ask of them.
#pragma once
#include "firmware/base/records.h"
#include "firmware/records/drives/pal_types.h"

namespace tarvo {

struct dma_status;
struct pal_phy_req;

// ---- Requests that end. Any context, with or without the global lock. Afterwards the request may be gone.

// The port drivers give back every request that was sent to a drive. Takes it off the books, retries it or passes it on
// to its completion, and refills the drive. No lock but the global one may be held.
pal_status PAL_HISR(pal_root *root, pal_phy_req *request);

// The DMA engine and the event log end the host commands that waited for them. Runs the callbacks, answers the host and
// frees the request; or retries it, or wakes the task that waits for it.
void logical_request_complete(logical_request *lreq);

// The DMA engine has moved the data of a request that the cache serves: answers the host. The request is freed by this
// or by `cache_logical_complete`, whichever comes last.
void cache_logical_complete_isr(logical_request *lreq);

// The request pool, in a context that must not free: has the Complete task free a heap block of at least 8 bytes.
void queue_free_lpram(void *block);

// ---- The host's data, for the event log's replies.

// Flags of the copies. Without SGCOPY_TO_HOST the host's data is the source.
constexpr u8 SGCOPY_FROM_HOST = 0x00;
constexpr u8 SGCOPY_TO_HOST = 0x01;
constexpr u8 SGCOPY_DIRECT = 0x02;  // by the processor instead of the DMA engine
constexpr u8 SGCOPY_ASYNC = 0x04;   // the moves are counted in the caller's record
constexpr u8 SGCOPY_XOR = 0x20;

// Copies between a buffer and the host's data from `offset` on, and stops silently where the host's data ends.
// With RT_HOST_ADDRESSES it is always a plain copy: no XOR, and nothing is counted in `record`. Otherwise it drops the
// global lock around the moves. Returns the status bits of synchronous moves.
u16 MEM_SGHostCopy(logical_request *lreq, const void *buffer, u32 bytes, u32 offset, u8 flags,
                   dma_status *record = nullptr);

// ---- The port layer's resets and pauses, during which the drives' queues stand still.

// Before the port driver resets the adapter.
void handle_adapter_reset(u32 adapter);

// When the delay after a reset has run out: sends the tests, and restarts the drives that need none.
void start_reset_recovery(u32 adapter);

// Set the queues of idle drives going again after the cause of a refusal has gone.
void restart_device(u32 drive);
void restart_adapter(u32 adapter);

// ---- What the port layer learns about devices.

// A device has left its index: forgets who it was. With `full` it also forgets where it sat and all that was counted
// for it.
void sanitize_drive_params_entry(unsigned drive, bool full);

// PAL_EVENT task. A drive has gained a path, so its enclosure must count it in. `change` is an enclosure_change.
void ses_update_enclosure_drive_presentmap(u32 drive, u32 change);

// PAL_EVENT task. An expander's link has gone down: logs a fault of the connector that the phy belongs to.
void check_expander_phy_status(u32 expander, u8 phy);

// Task context. A port driver has a request of its own sent to its adapter, and waits. PAL_SUCCESS or PAL_FAILURE.
pal_status PAL_CO_SendAdapterRequest(preq_struct *preq);

// ---- Boxes and bays.

// The board has restarted its I2C buses, or the devices have been scanned: builds the boxes, and gives each drive its
// box and bay.
void initialize_sas_enclosures();

// The board has restarted its I2C engine, or anybody has changed a drive's state: asks the background task to bring the
// LEDs up to date. Any context, with or without the global lock.
constexpr u32 ALL_DRIVE_LEDS = 0xFFFF;
void update_drive_leds(u32 drive);

// The reset has put out every LED on that bus.
void backplane_bus_was_reset(u8 bus);

// The event log names the connector of the device that an event is about: eight characters that need not be
// terminated, or null. A path above 3 means the active one.
const char *get_connector_name_for_device(unsigned device, unsigned path);

}  // namespace tarvo
