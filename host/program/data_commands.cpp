// The commands that move data: scsi, ciss, read and write.
#include <cstring>
#include <fcntl.h>
#include <map>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include "firmware/base/limits.h"
#include "firmware/base/wire.h"
#include "firmware/protocol/devices/scsi.h"
#include "host/program/commands.h"
#include "host/program/terminal.h"

namespace tarvo::host {
namespace {

constexpr size_t BYTES_PER_LINE = 16;
constexpr size_t LARGEST_COMMAND_BYTES = 16 * MiB;

class file {
public:
    // It doesn't wait for the other end of a pipe, which it couldn't use anyway.
    file(const std::string &path, int flags)
        : path_(path), descriptor_(open(path.c_str(), flags | O_CLOEXEC | O_NONBLOCK, 0666))
    {
        if (descriptor_ < 0 || fstat(descriptor_, &status_) != 0)
            require(failure());
    }
    ~file() { close(descriptor_); }
    file(const file &) = delete;

    u64 size() const
    {
        if (!S_ISREG(status_.st_mode))
            throw user_error(path_ + ": not a regular file");
        return status_.st_size;
    }

    // An image that any tarvo has open is locked, and is left alone.
    void empty_unless_locked()
    {
        if (!S_ISREG(status_.st_mode))
            return;
        if (flock(descriptor_, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK)
            throw user_error(path_ + ": in use by another tarvo");
        require(cut_at(0));
    }

    outcome cut_at(u64 bytes)
    {
        return !S_ISREG(status_.st_mode) || ftruncate(descriptor_, bytes) == 0 ? outcome{} : failure();
    }

    outcome read_at(u64 offset, std::span<u8> room) const
    {
        while (!room.empty()) {
            const ssize_t done = pread(descriptor_, room.data(), room.size(), offset);
            if (done <= 0)
                return done == 0 ? outcome{path_ + ": has become shorter"} : failure();
            room = room.subspan(done);
            offset += done;
        }
        return {};
    }

    outcome write_at(u64 offset, std::span<const u8> data)
    {
        while (!data.empty()) {
            const ssize_t done = pwrite(descriptor_, data.data(), data.size(), offset);
            if (done < 0)
                return failure();
            data = data.subspan(done);
            offset += done;
        }
        return {};
    }

private:
    outcome failure() const { return {path_ + ": " + strerror(errno)}; }

    std::string path_;
    int descriptor_;
    struct stat status_ {};
};

std::string hex_bytes(std::span<const u8> data)
{
    std::string text;
    for (const u8 byte : data) {
        char digits[4];
        snprintf(digits, sizeof(digits), "%02x", byte);
        text += (text.empty() ? "" : " ") + std::string(digits);
    }
    return text;
}

command take_command(words &arguments)
{
    command what;
    while (!arguments.empty() && arguments.peek() != "in" && arguments.peek() != "out") {
        const std::string word = arguments.take("CDB");
        if (word.size() > 2)
            throw user_error("the CDB must be hex bytes with blanks between, not '" + word + "'");
        std::ranges::copy(parse_hex(word, "the CDB"), std::back_inserter(what.cdb));
    }
    if (what.cdb.empty())
        throw user_error("CDB is missing");
    if (arguments.empty())
        return what;

    const bool reads = arguments.take("in or out") == "in";
    const std::optional<file> source =
        reads ? std::nullopt : std::make_optional<file>(arguments.take("FILE"), O_RDONLY);
    const u64 length = reads ? arguments.take_number("BYTES") : source->size();
    arguments.expect_end();
    if (length > LARGEST_COMMAND_BYTES)
        throw user_error("too much data for one command");

    if (reads) {
        what.in_bytes = length;
    } else {
        what.out.resize(length);
        require(source->read_at(0, what.out));
    }
    return what;
}

void report(call &it, const reply &answer)
{
    if (answer.call_error)
        require(answer);

    it.answer = "status " + hex_bytes({&answer.status, 1}) + "\n";
    if (!answer.sense.empty())
        it.answer += "sense " + hex_bytes(answer.sense) + "\n";
    it.answer += "residual " + std::to_string(answer.residual) + "\n";
    for (size_t at = 0; at < answer.data.size(); at += BYTES_PER_LINE)
        it.answer += hex_bytes({&answer.data[at], std::min(BYTES_PER_LINE, answer.data.size() - at)}) + "\n";
    require(answer);
}

// A volume may have been made by a command that was typed as a CDB, of which the driver knows nothing.
unsigned looked_for(unsigned unit)
{
    if (!is_scsi_device(unit))
        std::ignore = rescan();
    return unit;
}

// A transfer that can't be done whole is not begun.
void check_range(unsigned unit, u64 block, u64 count)
{
    constexpr u8 CAPACITY_BYTES = 32;
    command ask{
        {SCSI_SERVICE_ACTION_IN, SCSI_SA_READ_CAPACITY_16, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, CAPACITY_BYTES, 0, 0},
        CAPACITY_BYTES};
    const reply capacity = scsi(unit, ask);
    if (!capacity)
        throw user_error(volume_name(unit) + ": " + capacity.error);

    const u64 blocks = capacity.as<be64>() + 1;
    if (block > blocks || count > blocks - block)
        throw user_error("out of range: " + volume_name(unit) + " has " + std::to_string(blocks) + " blocks");
}

// A volume that is down fails everything alike, and its state says more than the sense data.
outcome explained(unsigned unit, const outcome &result)
{
    if (result || stop_requested())
        return result;
    const std::optional<volume_info> volume = find_volume(unit);
    if (!volume || !is_down(*volume))
        return result;
    return {volume_name(unit) + " is " + volume->state_name() + " (see 'detail " + volume_name(unit) + "')"};
}

outcome show_share(progress_line &progress, u64 done_bytes, u64 blocks)
{
    return progress.show(std::to_string(done_bytes / BLOCK_BYTES * 100 / blocks) + " %");
}

}  // namespace

void scsi_command(call &it)
{
    const std::string device = it.arguments.take("DEVICE");
    if (device == "controller")
        return report(it, ciss(CONTROLLER_LUN, take_command(it.arguments)));
    if (device.starts_with('U') || device.starts_with('u'))
        return report(it, scsi(looked_for(parse_volume(device)), take_command(it.arguments)));
    if (device.starts_with('D') || device.starts_with('d'))
        return report(it, ciss(drive_lun(parse_drive(device)), take_command(it.arguments)));
    throw user_error("'" + device + "' is not a device such as controller, U00 or D003");
}

void ciss_command(call &it)
{
    const bytes address = parse_hex(it.arguments.take("LUN"), "LUN");
    lun_address lun;
    if (address.size() != lun.size())
        throw user_error("LUN must be 16 hex digits");
    std::ranges::copy(address, lun.begin());
    report(it, ciss(lun, take_command(it.arguments)));
}

void read_command(call &it)
{
    const unsigned unit = looked_for(it.arguments.take_volume());
    const u64 block = it.arguments.take_number("BLOCK");
    const u64 count = it.arguments.take_number("COUNT");
    const std::string path = it.arguments.take("FILE");
    it.arguments.expect_end();
    if (it.machine.holds_file(path))
        throw user_error(path + " is an image of this machine, and would be destroyed");
    check_range(unit, block, count);

    file target(path, O_WRONLY | O_CREAT);
    target.empty_unless_locked();
    progress_line progress;
    u64 done_bytes = 0;
    std::map<u64, u64> stored_pieces;  // where each begins, and ends
    const outcome result = transfer_blocks(unit, block, count, nullptr, [&](u64 offset, std::span<const u8> data) {
        if (const outcome stored = target.write_at(offset, data); !stored)
            return stored;
        stored_pieces[offset] = offset + data.size();
        return show_share(progress, done_bytes += data.size(), count);
    });
    if (result)
        return;

    // The pieces come in any order, and a hole between them would read as zeros that the volume doesn't hold.
    u64 whole_bytes = 0;
    while (stored_pieces.contains(whole_bytes))
        whole_bytes = stored_pieces[whole_bytes];
    require(target.cut_at(whole_bytes));
    throw user_error(explained(unit, result).error + "; " + path + " has the first " +
                     std::to_string(whole_bytes / BLOCK_BYTES) + " blocks");
}

void write_command(call &it)
{
    const unsigned unit = looked_for(it.arguments.take_volume());
    const u64 block = it.arguments.take_number("BLOCK");
    const file source(it.arguments.take("FILE"), O_RDONLY);
    it.arguments.expect_end();
    const u64 count = div_round_up(source.size(), BLOCK_BYTES);
    check_range(unit, block, count);

    // Where the file ends inside a block, the rest of that block stays as it is.
    bytes last_block(BLOCK_BYTES);
    if (source.size() % BLOCK_BYTES)
        require(explained(unit, read_blocks(unit, block + count - 1, last_block)));

    progress_line progress;
    const auto fill = [&](u64 offset, std::span<u8> room) {
        std::ranges::copy(last_block, room.last(BLOCK_BYTES).begin());
        const outcome loaded = source.read_at(offset, room.first(std::min<u64>(room.size(), source.size() - offset)));
        return loaded ? show_share(progress, offset, count) : loaded;
    };
    require(explained(unit, transfer_blocks(unit, block, count, fill, nullptr)));
    require(explained(unit, flush_volume(unit)));
}

}  // namespace tarvo::host
