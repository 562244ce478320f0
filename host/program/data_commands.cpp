// The commands that move data: scsi, ciss, read and write.
#include <cstring>
#include <fcntl.h>
#include <optional>
#include <poll.h>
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
constexpr u64 PIECE_BLOCKS = 8 * MiB / BLOCK_BYTES;

class file {
public:
    // It doesn't wait for somebody at the other end of a pipe.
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

    // An image that any tarvo has open is locked, and is left alone. What a terminal shows or /dev/null swallows can't
    // be spoilt.
    void empty_unless_locked()
    {
        if (S_ISCHR(status_.st_mode))
            return;
        for (const int stream : {STDOUT_FILENO, STDERR_FILENO})
            if (struct stat used;
                fstat(stream, &used) == 0 && used.st_dev == status_.st_dev && used.st_ino == status_.st_ino)
                throw user_error(path_ + ": the program's own output goes there, and would spoil the data");
        if (!S_ISREG(status_.st_mode))
            return;
        if (flock(descriptor_, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK)
            throw user_error(path_ + ": in use by another tarvo");
        if (ftruncate(descriptor_, 0) != 0)
            require(failure());
    }

    outcome read_at(u64 offset, std::span<u8> room) const
    {
        while (!room.empty()) {
            step_aside();
            const ssize_t done = pread(descriptor_, room.data(), room.size(), offset);
            if (done <= 0)
                return done == 0 ? outcome{path_ + ": has become shorter"} : failure();
            room = room.subspan(done);
            offset += done;
        }
        return {};
    }

    // A pipe takes as much as its reader leaves room for.
    void append(std::span<const u8> data)
    {
        constexpr int POLL_MS = 100;
        while (!data.empty()) {
            step_aside();
            const ssize_t done = ::write(descriptor_, data.data(), data.size());
            if (done < 0 && errno != EAGAIN)
                require(failure());
            data = data.subspan(std::max<ssize_t>(done, 0));
            pollfd room{descriptor_, POLLOUT, 0};
            if (done < 0 && poll(&room, 1, POLL_MS) == 0 && stop_requested())
                throw user_error(INTERRUPTED);
        }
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

// The ranges of a volume's blocks that can't be read.
class unreadable_blocks {
public:
    void add(u64 block)
    {
        if (ranges_.empty() || ranges_.back().second != block)
            ranges_.emplace_back(block, block);
        ranges_.back().second = block + 1;
        count_++;
    }

    u64 count() const { return count_; }

    std::string text() const
    {
        std::string list;
        for (const auto &[first, end] : ranges_)
            list += (list.empty() ? "" : ", ") + std::to_string(first) +
                    (end - first > 1 ? " to " + std::to_string(end - 1) : "");
        return (count_ == 1 ? "block " : "blocks ") + list;
    }

private:
    std::vector<std::pair<u64, u64>> ranges_;
    u64 count_ = 0;
};

// Divides what fails, down to the blocks that are at fault. Those stay as they are in `data`. The controller's log has
// a place for each read that fails, and not many, so there are few steps.
outcome read_past_bad_blocks(unsigned unit, u64 first, std::span<u8> data, unreadable_blocks &bad)
{
    const u64 count = data.size() / BLOCK_BYTES;
    if (stop_requested())
        return {INTERRUPTED};
    if (count > 1) {
        if (read_blocks(unit, first, data))
            return {};
        constexpr u64 PARTS = 128;
        const u64 part = div_round_up(count, PARTS);
        outcome result;
        for (u64 at = 0; at < count && result; at += part)
            result = read_past_bad_blocks(
                unit, first + at, data.subspan(at * BLOCK_BYTES, std::min(part, count - at) * BLOCK_BYTES), bad);
        return result;
    }

    command read_one{bytes(SCSI_MAX_CDB_BYTES), BLOCK_BYTES};
    read_one.cdb[0] = SCSI_READ_16;
    store_be64(&read_one.cdb[2], first);
    store_be32(&read_one.cdb[10], count);
    const reply answer = scsi(unit, read_one);
    std::ranges::copy(answer.data, data.begin());
    if (answer || answer.sense_code() >> 16 != SENSE_MEDIUM_ERROR)
        return explained(unit, answer);
    bad.add(first);
    return {};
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
        throw user_error(path + " belongs to the machine itself: name another file");
    check_range(unit, block, count);

    // The file is touched only once there is something for it.
    std::optional<file> target;
    progress_line progress;
    unreadable_blocks bad;
    for (u64 done = 0; done < count;) {
        bytes piece(std::min(count - done, PIECE_BLOCKS) * BLOCK_BYTES);
        outcome result = read_past_bad_blocks(unit, block + done, piece, bad);
        if (result && bad.count() == done + piece.size() / BLOCK_BYTES)
            throw user_error(bad.text() + " can't be read");
        if (result && !target)
            target.emplace(path, O_WRONLY | O_CREAT).empty_unless_locked();
        if (result) {
            target->append(piece);
            done += piece.size() / BLOCK_BYTES;
            result = show_share(progress, done * BLOCK_BYTES, count);
        }
        if (!result && done < count)
            throw user_error(result.error +
                             (target ? "; " + path + " has the first " + std::to_string(done) + " blocks" : ""));
    }
    if (bad.count())
        throw user_error(bad.text() + " can't be read, and " + path + " has zeros there");
}

void write_command(call &it)
{
    const unsigned unit = looked_for(it.arguments.take_volume());
    const u64 block = it.arguments.take_number("BLOCK");
    const file source(it.arguments.take("FILE"), O_RDONLY);
    it.arguments.expect_end();
    const u64 count = div_round_up(source.size(), BLOCK_BYTES);
    check_range(unit, block, count);

    // Where the file ends inside a block, the rest of that block stays as it is, or is zeros if it can't be read.
    bytes last_block(BLOCK_BYTES);
    unreadable_blocks bad;
    if (source.size() % BLOCK_BYTES)
        require(read_past_bad_blocks(unit, block + count - 1, last_block, bad));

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
