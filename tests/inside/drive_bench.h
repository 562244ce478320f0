// Sends commands to single drives through their elevators, as the firmware's own layers do, and records how each ends.
#pragma once
#include <list>

#include "firmware/records/requests/physical_request.h"
#include "firmware/runtime/resource/buffers.h"
#include "tests/support/rig.h"

namespace tarvo::test {

// The port layer's verdict in one number, for tables and for legible failures.
constexpr u32 ending(u8 iop_error, u8 key = 0, u8 asc = 0, u8 ascq = 0)
{
    return iop_error << 24 | key << 16 | asc << 8 | ascq;
}
constexpr u32 ENDED_WELL = ending(IOP_GOOD);

struct drive_command {
    unsigned drive;
    u64 block = 0;
    sector_buffer memory;
    u32 length = 0;
    std::atomic<unsigned> *clock = nullptr;

    // Filled at the completion.
    std::atomic<unsigned> completions{0};
    unsigned finished_at = 0;  // its place among all completions, from 1
    request_status driver_status = STATUS_GOOD;
    u8 scsi_status = 0;
    u32 residual = 0;
    u32 ended = 0;
    u64 sense_block = 0;
    bytes sense;

    bytes data() const { return {memory.data(), memory.data() + length}; }
};

class drive_bench {
public:
    ~drive_bench();

    // How often the firmware may send each following command again. Without retries the first verdict shows.
    u8 retries = 0;

    // These three return at once. `prepare` may change the request before it is sent.
    using preparation = std::function<void(preq_struct &)>;
    drive_command &send(unsigned drive, const bytes &cdb, u32 in_bytes = 0, const bytes &out = {},
                        const preparation &prepare = {});
    drive_command &read(unsigned drive, u64 block, u32 count = 1);
    drive_command &write(unsigned drive, u64 block, const bytes &data);

    // Fails the test unless every command ends exactly once.
    void wait();
    const drive_command &wait(const drive_command &command);

    // For one command at a time.
    const drive_command &run(unsigned drive, const bytes &cdb, u32 in_bytes = 0, const bytes &out = {},
                             const preparation &prepare = {})
    {
        return wait(send(drive, cdb, in_bytes, out, prepare));
    }

    unsigned completed() const { return clock_; }

private:
    std::list<drive_command> commands_;
    std::atomic<unsigned> clock_{0};
};

// READ, WRITE or VERIFY, of 10 or 16 bytes as the opcode says.
bytes block_cdb(u8 opcode, u64 block, u32 count);

}  // namespace tarvo::test
