// What programs call to reach a driver: SCSI devices, attributes, character devices and proc files. Not for the module.
//
// All of it is for threads, any number at once, also while the module comes and goes. Failures are negative error
// numbers.
#pragma once
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/scsi.h"

namespace tarvo {

// A program's address space. A driver can reach what has been mapped here, and nothing else.
class user_space {
public:
    // Both return the memory's address in this space. It is below 4 GiB, and what lies around it is not mapped.
    u64 map(void *memory, size_t bytes);
    u64 map_read_only(const void *memory, size_t bytes);

    // Null unless the whole range is mapped, and writable if that is asked for.
    void *translate(u64 address, size_t bytes, bool for_writing) const;

private:
    struct region {
        u64 address;
        size_t bytes;
        u8 *memory;
        bool writable;
    };
    std::vector<region> regions_;
};

enum class caller_width { bits64, bits32 };

// ---- Character devices

std::vector<std::string> character_devices();

// Opens the device, makes the call and closes it. -ENODEV when there is none of that name.
int chardev_ioctl(std::string_view name, u32 code, const user_space &space, u64 argument,
                  caller_width width = caller_width::bits64);

// ---- Proc files. A path is "driver/DIRECTORY/FILE"; -ENOENT when there is no such file.

constexpr size_t PROC_BUFFER_BYTES = 3072;

// 0, with as much of the file as the driver fits into one buffer.
int proc_read(std::string_view path, std::string &text, size_t buffer_bytes = PROC_BUFFER_BYTES);

// The number of bytes taken.
int proc_write(std::string_view path, std::string_view text);

// ---- SCSI. A reference keeps the record alive; calls on a host or device that has gone fail.

using scsi_host_ref = std::shared_ptr<Scsi_Host>;
using scsi_device_ref = std::shared_ptr<scsi_device>;

std::vector<scsi_host_ref> scsi_hosts();
std::vector<scsi_device_ref> scsi_devices();

// On any host; null when there is none.
scsi_device_ref scsi_find_device(unsigned channel, unsigned id, unsigned lun);

// Never sleeps and allocates nothing; commands beyond the queue's depth wait their turn. The sender holds a reference
// to the device until `complete` has been called, which may be before this returns and is never after a kernel_crash().
void scsi_submit(scsi_cmnd *command);

// Submits the command and waits for it. Uses `complete` and `owner`.
void scsi_execute(scsi_cmnd *command);

unsigned scsi_queue_depth(const scsi_device &device);

int scsi_ioctl(scsi_device &device, u32 code, const user_space &space, u64 argument,
               caller_width width = caller_width::bits64);

// Has the driver scan the host again, and waits for it.
int scsi_rescan(Scsi_Host &host);

// Runs the driver's poll handler once. 1 when that has found work, else 0.
int scsi_poll(Scsi_Host &host);

// 0 with the text. -ENOENT for a name that the driver doesn't have.
int scsi_host_attribute(Scsi_Host &host, std::string_view name, std::string &text);
int scsi_device_attribute(scsi_device &device, std::string_view name, std::string &text);
int scsi_proc_info(Scsi_Host &host, std::string &text, size_t buffer_bytes = PROC_BUFFER_BYTES);

}  // namespace tarvo
