// The AHCI port driver's records of an adapter, its ports and their commands.
// Once the adapter runs, everything in a port changes only under the adapter's lock.
#pragma once
#include <span>

#include "firmware/base/list.h"
#include "firmware/ports/pal_ahci/ahci_hardware.h"
#include "firmware/records/drives/pal_root.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {

struct AhciPalInfo;

// A command and its table. It gets a place in the HBA's command list, which is also its NCQ tag, only while it is
// issued, so a port holds 32 commands however few the HBA or the disk can take at once.
struct AhciCmdSlot {
    AhciCmdSlot *next;  // among the port's free or waiting slots
    preq_struct *pOriginalCmd;
    ahci_command_table *pAhciCmd;
    u64 AhciCmdPhysicalAddress;
    u16 header_flags;
    u16 prd_count;
    bool queued;          // an NCQ command
    bool fetching_sense;  // a packet command has failed, and the table now holds its REQUEST SENSE
};

// What has been learnt about the device in a port. It is forgotten when the device leaves.
struct ahci_device {
    bool atapi;
    bool descriptor_sense;
    bool read_log_dma;
    u8 queue_depth;  // 0: no NCQ, or the device hasn't been asked yet

    bool identified;
    bool has_new_microcode;    // and may run it already, with its settings as at power-on
    bool identity_in_doubt;    // it has been reset since it last gave its serial number, or runs new microcode
    bool write_cache;          // as it was last seen or set
    bool write_cache_is_back;  // that has switched it on again
    u32 last_microcode_time;   // in ticks; 0: it got none
    u8 serial_number[sizeof(identify_data::serial_number)];
};

// A command of the driver's own, in `log_slot`. As long as there is one the requests wait.
enum ahci_own_command : u8 {
    NO_OWN_COMMAND,
    NCQ_LOG_WANTED,   // a queued command has failed, and the port reads the NCQ error log as soon as it runs again
    READING_NCQ_LOG,  // that read has been issued
    CHECKING_DEVICE,  // after a reset: the question who the device is, or the order to switch its write cache off
};

struct ahci_timer {
    OS_Timer *timer;  // null while the adapter is disabled
    bool armed;
};

struct AhciPortInfo {
    AhciPalInfo *adapter;  // null for a port that isn't implemented
    ahci_port_registers *registers;
    char name[3];
    u16 phy;  // the firmware's number for the port

    ahci_command_list *command_list;
    ahci_received_fis *pReceiveFIS;
    AhciCmdSlot slots[AHCI_COMMAND_SLOTS];
    AhciCmdSlot log_slot;  // for `own_command`

    // A slot is free, waiting or issued. A request without a slot is finished.
    list_queue<&AhciCmdSlot::next> free_slots;
    list_queue<&AhciCmdSlot::next> waiting;
    AhciCmdSlot *issued[AHCI_COMMAND_SLOTS];  // by tag; what was there last stays, for the NCQ error log
    u32 PendingCompletion;                    // the tags that are issued
    bool issued_are_queued;                   // the two kinds are never at the device together
    preq_struct *first_finished;              // handed back when the lock is released
    preq_struct *last_finished;

    // The port's engine, which is in one of four states:
    //
    //     running  waits_for
    //     yes      null              commands are issued as they come
    //     no       null              stopped; the next request starts it
    //     no       CommandListTimer  the device wasn't ready; when the timer expires it is, or it gets a COMRESET
    //     no       ComResetTimer     that COMRESET hasn't helped at once; the requests fail if it still hasn't then
    bool running;  // PxCMD.ST
    ahci_timer *waits_for;
    u8 expiries_to_wait;
    bool force_com_reset;      // the next start begins with one
    bool reset_since_running;  // by us, or by new microcode
    u32 first_reset_time;      // of those resets, in ticks
    ahci_own_command own_command;
    u32 suspect_tags;  // those that were issued at the NCQ error

    // The device:
    //
    //     bDevicePresent  link_settling  link_dead
    //     no              no             no         none, or the console has `hidden` it
    //     no              no             yes        one that went away before it was recognised, as a SAS disk does
    //     no              yes            no         one that is reset before the PAL knows it
    //     yes             no             no         known to the PAL
    //     yes             yes            no         the same during a reset: a link that is down is no removal now
    bool bDevicePresent;
    bool link_settling;
    bool link_dead;
    bool hidden;  // whatever the link says, the port counts as empty
    bool scanned;
    u32 link_changes;  // PxIS bits that have been acknowledged but not acted on
    bool announcing;   // someone is telling the PAL about this port, with the lock released
    pal_handle local_handle;
    pal_handle raid_stack_handle;  // what the firmware calls the device
    u32 last_handle_stamp;
    ahci_device device;
};

struct AhciPalInfo {
    pal_root *PalRootPtr;
    ahci_registers *pAHCIBar;
    bool secondary;  // its ports are named B0 to B7 instead of A0 to A7
    u32 capabilities;
    u32 slot_count;
    u32 ulPortsImplemented;
    u32 port_count;
    std::span<const u16> drive_to_port;
    std::span<const u16> port_to_drive;

    OS_SpinLock lock;  // taken after the global lock, and never held across a call into the PAL
    ahci_timer CommandListTimer;
    ahci_timer ComResetTimer;
    AhciPortInfo ports[MAX_PORTS_PER_HBA_QV];

    void *dma_area;  // the command lists and received FISes
    void *command_pool;
    u32 outstanding;
    u32 outstanding_high_water;
};

// Null when the adapter failed to start or has been shut down.
inline AhciPalInfo *adapter_of(pal_root *root)
{
    return static_cast<AhciPalInfo *>(root->ProtocolRootPtr.get());
}

template <typename Action>
void for_each_port(AhciPalInfo &adapter, Action action)
{
    for (AhciPortInfo &port : adapter.ports)
        if (port.adapter)
            action(port);
}

}  // namespace tarvo
