// The SCSI mid-layer, as a host driver sees it. Programs reach it through system_calls.h.
#pragma once
#include "platform/pci.h"
#include "platform/user_memory.h"

namespace tarvo {

struct Scsi_Host;

struct scsi_device {
    Scsi_Host *host;
    unsigned channel;
    unsigned id;
    unsigned lun;
    u8 type;  // the peripheral device type from its INQUIRY data
};

// The host byte of a command's result.
enum scsi_host_byte : u8 {
    DID_OK = 0x00,
    DID_NO_CONNECT = 0x01,
    DID_BUS_BUSY = 0x02,
    DID_TIME_OUT = 0x03,
    DID_ABORT = 0x05,
    DID_ERROR = 0x07,
    DID_RESET = 0x08,
    DID_SOFT_ERROR = 0x0B,
};

constexpr u32 scsi_result(u8 host_byte, u8 status = 0)
{
    return u32{host_byte} << 16 | status;
}

constexpr unsigned SCSI_COMMAND_BYTES = 16;
constexpr unsigned SCSI_SENSE_BUFFER_BYTES = 96;

// The sender owns the record and its list, and keeps both until the command is complete.
// In the order in which they are used, since every cache line of it moves to the driver's processor and back.
struct alignas(64) scsi_cmnd {
    // What to do.
    scsi_device *device = nullptr;
    u8 cmnd[SCSI_COMMAND_BYTES] = {};
    u8 cmd_len = 0;
    dma_data_direction sc_data_direction = DMA_NONE;
    const scatterlist *sg = nullptr;  // of machine memory, and no longer than the host's sg_tablesize
    u32 sg_count = 0;
    u32 timeout_seconds = 30;
    u8 retries = 5;  // after a reset, a soft error, or a busy device

    // Called once, in any context and with spinlocks held: it must neither sleep nor submit a command.
    void (*complete)(scsi_cmnd *command) = nullptr;
    void *owner = nullptr;

    // How it ended.
    u32 result = 0;
    u32 resid = 0;
    u8 sense_length = 0;

    // No reset brought the command back, and the hardware may still reach its data. The record is the sender's again;
    // the data buffers must stay untouched until the module has gone.
    bool abandoned = false;

    // The mid-layer's.
    scsi_cmnd *next = nullptr;
    scsi_cmnd *previous = nullptr;
    u32 seconds_waited = 0;
    u8 attempts = 0;
    bool in_recovery = false;
    bool returned = false;

    u8 sense_buffer[SCSI_SENSE_BUFFER_BYTES];

    u8 host_byte() const { return static_cast<u8>(result >> 16); }
    u8 status() const { return static_cast<u8>(result); }
};

// Any context, under any lock. It never calls back into the driver.
using scsi_done_routine = void (*)(scsi_cmnd *command);

constexpr int SCSI_MLQUEUE_HOST_BUSY = 0x1055;
constexpr int SCSI_EH_SUCCESS = 0x2002;
constexpr int SCSI_EH_FAILED = 0x2003;

// Tables of these end with a null name. A routine returns the length of its text, or a negative error number.
struct host_attribute {
    const char *name;
    int (*show)(Scsi_Host *host, char *buffer, size_t size);
};

struct device_attribute {
    const char *name;
    int (*show)(scsi_device *device, char *buffer, size_t size);
};

struct scsi_host_template {
    const char *name;
    int (*ioctl)(scsi_device *device, u32 code, user_ptr argument);
    int (*compat_ioctl)(scsi_device *device, u32 code, user_ptr argument);

    // Must not sleep. 0: `done` will be called, or has been. SCSI_MLQUEUE_HOST_BUSY: the command comes again later.
    int (*queuecommand)(scsi_cmnd *command, scsi_done_routine done);

    // The ladder for a command that is overdue, climbed on the error handler's thread until the command is back.
    int (*eh_abort_handler)(scsi_cmnd *command);
    int (*eh_device_reset_handler)(scsi_cmnd *command);
    int (*eh_bus_reset_handler)(scsi_cmnd *command);

    // The ladder has failed. True: the driver has let go of the command and won't call `done`. False: it is too late
    // for that, because `done` is on its way.
    bool (*eh_abandon)(scsi_cmnd *command);

    int (*slave_alloc)(scsi_device *device);
    void (*scan_start)(Scsi_Host *host);
    bool (*scan_finished)(Scsi_Host *host, u64 elapsed_ticks);

    // By the contract of proc_operations::read.
    int (*proc_info)(Scsi_Host *host, char *buffer, char **start, long offset, int length, bool writing);

    const host_attribute *shost_attrs;
    const device_attribute *sdev_attrs;
};

// The driver sets the limits before it adds the host.
struct Scsi_Host {
    const scsi_host_template *hostt;
    void *hostdata;
    unsigned host_no;

    int this_id;
    unsigned max_channel;
    unsigned max_id;
    unsigned max_lun;
    unsigned max_cmd_len;
    unsigned unique_id;
    unsigned irq;
    unsigned can_queue;
    unsigned cmd_per_lun;
    unsigned sg_tablesize;
    unsigned max_sectors;
};

// Null without memory. scsi_host_put frees a host that was never added or has been removed.
Scsi_Host *scsi_host_alloc(const scsi_host_template *hostt, void *hostdata);
void scsi_host_put(Scsi_Host *host);

int scsi_add_host(Scsi_Host *host, pci_dev *parent);

// Fails the commands that still wait, and sleeps until the driver has completed the others and nobody is inside it.
void scsi_remove_host(Scsi_Host *host);

// Starts the driver's scan and waits until it has finished.
void scsi_scan_host(Scsi_Host *host);

// Sleeps: the device has to answer an INQUIRY. 0, or a negative error number.
int scsi_add_device(Scsi_Host *host, unsigned channel, unsigned id, unsigned lun);

// Commands that are with the driver go on; later ones end with DID_NO_CONNECT.
void scsi_remove_device(scsi_device *device);

// Null, or a reference that the driver must put.
scsi_device *scsi_device_lookup(Scsi_Host *host, unsigned channel, unsigned id, unsigned lun);
void scsi_device_put(scsi_device *device);

void scsi_adjust_queue_depth(scsi_device *device, unsigned depth);

// What the kernel calls, in interrupt context, when it polls the adapter instead of taking its interrupts.
void vmklnx_scsi_register_poll_handler(Scsi_Host *host, unsigned irq, irq_handler_t handler, void *cookie);

// Every host has one queue.
inline u8 vmklnx_scsi_get_cmd_ioqueue_handle(const scsi_cmnd *command)
{
    return 0;
}

const char *vmklnx_get_vmhba_name(const Scsi_Host *host);

// The names of peripheral device types 0 to 14, padded to one width.
extern const char *const scsi_device_types[15];

}  // namespace tarvo
