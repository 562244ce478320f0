// Stopping and starting a port, and bringing it back after an error.
//
// A device that has reported an error is restarted in place, and only the failed command ends. In every other case
// the device may still hold commands that the HBA has forgotten, so it gets a COMRESET before a tag is used again,
// and all requests go back to the firmware, which retries them. Unless said otherwise the caller holds the lock.
#pragma once
#include "firmware/ports/pal_ahci/ahci_records.h"
#include "firmware/records/drives/pal_types.h"

namespace tarvo {

// The place in the command list from which the NCQ error log or the identity is read, while nothing else is issued.
constexpr unsigned ERROR_RECOVERY_SLOT = 0;

// After this the HBA touches none of the port's commands, and those that were issued wait again.
void AhciStopPort(AhciPortInfo &port);

// Stops the receipt of FISes too, so that the port's memory can be moved or freed.
void AhciIdlePort(AhciPortInfo &port);

// Issues the waiting commands, starting the port if need be. A device that isn't ready is left to the timers.
void StartCommandListProcessing(AhciPortInfo &port);

void AhciComReset(AhciPortInfo &port);

// To be called before a reset. A lost link, and the COMINIT that follows, no longer count as a removal and an arrival.
void AhciExpectReset(AhciPortInfo &port);

// Some seconds after its last microcode a disk may still restart itself to run that. It costs no data unless there is
// some in the disk's cache.
bool AhciMayRestartItself(const ahci_device &device);

// Ends the port's link_settling if the link is up.
void AhciSettleLink(AhciPortInfo &port);

// Acts on the error bits of PxIS. True when it has stopped the port for them, and dealt with what was issued.
bool AhciHandleError(AhciPortInfo &port, u32 interrupt_status);

// Fails the command that the NCQ error log names, once the log has arrived.
void NCQ_ErrCompleteReadLog(AhciPortInfo &port);

// Once the disk has answered after a reset: lets the requests go on when it is the one that it was and has its write
// cache as it had it, or has another disk taken for a hot plug.
void AhciCompleteResetCheck(AhciPortInfo &port);

// The routines of the adapter's two timers. The first gives a port that didn't start a COMRESET; the second gives up
// on a port that this didn't help. Both wait for a disk that is still busy with a reset. They take the lock themselves.
void CommandListTimerRoutine(void *adapter);
void ComResetTimerRoutine(void *adapter);

// Hands back every request of the device and reports the reset done. Called without any lock. 1: no such device.
pal_status AhciResetTarget(pal_root *root, pal_handle handle);

}  // namespace tarvo
