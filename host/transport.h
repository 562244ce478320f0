// How the program talks to the controller: through the SCSI mid-layer, the character device and the proc file.
// Every routine waits, so it is for threads; any number of them may call at once.
#pragma once
#include <algorithm>
#include <array>
#include <functional>
#include <span>
#include <string>
#include <vector>

#include "platform/types.h"

namespace tarvo::host {

using bytes = std::vector<u8>;
using lun_address = std::array<u8, 8>;

constexpr lun_address CONTROLLER_LUN{};
lun_address volume_lun(unsigned unit);
lun_address drive_lun(unsigned drive);

// How something ended: well, or why not, in words for the user.
struct [[nodiscard]] outcome {
    std::string error;

    explicit operator bool() const { return error.empty(); }
};

struct command {
    bytes cdb;
    size_t in_bytes = 0;  // to read, or
    bytes out;            // to write
};

// A short answer with good status is a good one.
struct reply : outcome {
    int call_error = 0;      // the negative error number with which the kernel or the driver refused
    u8 host_byte = 0;        // from the mid-layer only
    u16 command_status = 0;  // from the character device only: the CISS command status
    u8 status = 0;           // the SCSI status
    bytes sense;
    u32 residual = 0;
    bytes data;  // what was read, without the residual

    // Key, code and qualifier as 0xKKCCQQ; 0 without sense data.
    u32 sense_code() const;

    // The data as a layout; what the reply lacks is zero.
    template <typename Layout>
    Layout as() const
    {
        Layout layout{};
        std::copy_n(data.begin(), std::min(data.size(), sizeof(layout)), reinterpret_cast<u8 *>(&layout));
        return layout;
    }
};

// A pass-through command to any address, on the character device.
reply ciss(const lun_address &lun, const command &what);

// A management command to the controller. `unit` goes into CDB byte 1, `drive` into bytes 2 and 9.
struct bmic_address {
    u8 unit = 0;
    u16 drive = 0;
    u32 parameter = 0;  // in bytes 2 to 5, for a command that takes no `drive`
};
reply bmic_read(u8 opcode, size_t length, bmic_address address = {});
reply bmic_write(u8 opcode, std::span<const u8> data, bmic_address address = {});

// Has the driver look at the controller's devices again; the SCSI host shows the result when this returns.
outcome rescan();

// A command to a volume, through the mid-layer.
reply scsi(unsigned unit, const command &what);
bool is_scsi_device(unsigned unit);

// Whole blocks, in commands as large and as many at once as the host allows.
outcome read_blocks(unsigned unit, u64 block, std::span<u8> data);
outcome write_blocks(unsigned unit, u64 block, std::span<const u8> data);
outcome flush_volume(unsigned unit);

// The same for data that isn't in memory: with a source it writes, without one it reads. The sink sees each piece
// that was read, when its command has ended, in any order. Offsets count bytes from the first block.
using block_source = std::function<outcome(u64 offset, std::span<u8> room)>;
using block_sink = std::function<outcome(u64 offset, std::span<const u8> data)>;
outcome transfer_blocks(unsigned unit, u64 first, u64 count, const block_source &source, const block_sink &sink);

constexpr char CONSOLE_BUSY[] = "the console has not taken the previous line";
outcome read_proc_file(std::string &text);
outcome write_proc_file(const std::string &line);

}  // namespace tarvo::host
