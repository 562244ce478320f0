#include "tests/support/siege.h"

#include <cstring>

#include "firmware/protocol/bmic/flush_cache_buffer.h"
#include "host/block_queue.h"
#include "host/console.h"
#include "host/dma_buffer.h"
#include "tests/support/driver_calls.h"
#include "tests/support/management_calls.h"
#include "tests/support/window_calls.h"

namespace tarvo::test {

// ---- The volume

known_volume::known_volume(host::raid_level level, u64 seed, u64 blocks)
{
    const unsigned unit = host::create_volume(
        {.level = level, .drives = {0, 1, 2}, .strip_blocks = 16, .blocks = blocks, .alter = never_scan});
    volume_ = *host::find_volume(unit);
    rewrite(seed);
}

void known_volume::rewrite(u64 seed)
{
    contents_ = random_blocks(volume_.blocks, seed);
    EXPECT_TRUE(ok(host::write_blocks(volume_.unit, 0, contents_)));
}

void known_volume::expect_write(const host_command &command)
{
    if (const auto range = blocks_written(command, volume_.unit))
        writes_.push_back({range->first, command.data});
}

bool known_volume::is_as_made(const host::volume_info &now) const
{
    return now.state == VOL_OK && now.level == volume_.level && now.strip_blocks == volume_.strip_blocks &&
           now.offset == volume_.offset && now.members == volume_.members;
}

testing::AssertionResult known_volume::is_unharmed()
{
    const std::optional<host::volume_info> now = host::find_volume(volume_.unit);
    if (!now || now->blocks != volume_.blocks || (may_change_ ? is_down(*now) : !is_as_made(*now)))
        return testing::AssertionFailure() << "the volume is " << (now ? now->state_name() : "gone") << " or changed";

    bytes data(contents_.size());
    if (const host::outcome read = host::read_blocks(volume_.unit, 0, data); !read)
        return ok(read);
    for (u64 block = 0; block < volume_.blocks; block++)
        if (!may_hold(block, &data[block * 512]))
            return testing::AssertionFailure() << "block " << block << " holds what nobody wrote there";
    contents_ = std::move(data);
    writes_.clear();
    return testing::AssertionSuccess();
}

testing::AssertionResult known_volume::is_redundant(const disk_reader &peek)
{
    volume_ = *host::find_volume(volume_.unit);
    std::array<bytes, MEMBERS> copies;
    for (unsigned drive = 0; drive < MEMBERS; drive++)
        copies[drive] = peek(drive, volume_.offset, volume_.blocks_per_drive);
    if (volume_.level == host::raid_level::raid5)
        std::ranges::transform(copies[0], copies[1], copies[0].begin(), std::bit_xor());
    else if (auto same = same_blocks(copies[0], copies[1]); !same)
        return same << " (the first two copies)";
    return same_blocks(copies[0], copies[2]) << " (the last member)";
}

bool known_volume::may_hold(u64 block, const u8 *data) const
{
    return memcmp(data, &contents_[block * 512], 512) == 0 || std::ranges::any_of(writes_, [=](const sent_data &it) {
               const u64 at = (block - it.first) * 512;
               return block >= it.first && at + 512 <= it.data.size() && memcmp(data, &it.data[at], 512) == 0;
           });
}

namespace {

// ---- The doors

// The caller's memory is cut into pieces of any length for the controller.
void send_by_ioctl(const host_command &command, u32 piece_bytes)
{
    bytes buffer = command.data;
    user_space space;
    big_passthru_request request{.command = command.request,
                                 .chunk_bytes = std::max<u32>(piece_bytes, buffer.size() / BIG_PASSTHRU_MAX_CHUNKS + 1),
                                 .buffer_bytes = static_cast<u32>(buffer.size())};
    request.buffer = space.map(buffer.data(), buffer.size());
    const u64 argument = space.map(&request, sizeof(request));
    while (controller_ioctl(CISS_BIG_PASSTHRU, space, argument) == -EAGAIN)
        msleep(5);
}

std::vector<scatterlist> in_pieces(std::span<u8> data, size_t piece_bytes)
{
    constexpr size_t MOST_PIECES = 32;
    piece_bytes = std::max(piece_bytes, data.size() / MOST_PIECES + 1);
    std::vector<scatterlist> pieces;
    for (; !data.empty(); data = data.subspan(pieces.back().length))
        pieces.push_back({data.data(), static_cast<u32>(std::min(piece_bytes, data.size()))});
    return pieces;
}

void send_by_mid_layer(const host_command &command, unsigned unit, size_t piece_bytes)
{
    const scsi_device_ref device = scsi_find_device(0, 0, unit);
    if (!device)
        return;
    host::dma_buffer buffer(command.data.size() + 1);
    std::ranges::copy(command.data, buffer.data());
    const std::vector<scatterlist> pieces = in_pieces({buffer.data(), command.data.size()}, piece_bytes);
    scsi_cmnd sent{.device = device.get(),
                   .cmd_len = command.request.CdbLength,
                   .sg = pieces.data(),
                   .sg_count = static_cast<u32>(pieces.size())};
    std::ranges::copy(command.request.Cdb, sent.cmnd);
    const u8 direction = ciss_direction_of(command.request.TypeAttrDir);
    sent.sc_data_direction = direction == CISS_XFER_WRITE  ? DMA_TO_DEVICE
                             : direction == CISS_XFER_READ ? DMA_FROM_DEVICE
                             : direction == CISS_XFER_BOTH ? DMA_BIDIRECTIONAL
                                                           : DMA_NONE;
    scsi_execute(&sent);
    if (sent.abandoned)
        buffer.abandon();
}

// Wrong numbers around the command: how long its list is, and where its data and its reply belong.
void spoil_list(CommandList_struct &list, u64 seed)
{
    constexpr size_t ADDRESSES = offsetof(CommandList_struct, ErrorInfoAddress);
    constexpr size_t COUNTS = offsetof(CommandList_struct, SgInList), TAG = offsetof(CommandList_struct, Tag);
    const std::span all(reinterpret_cast<u8 *>(&list), offsetof(CommandList_struct, SgList) + sizeof(sg_element));
    spoiler odd(seed);
    odd.spoil_number(odd.chance(3) ? all.subspan(COUNTS, TAG - COUNTS) : all.subspan(ADDRESSES));
    if (odd.chance(3)) {  // a list that goes on behind the window, or in a chain
        list.sg_total = static_cast<u16>(odd.pick(CISS_MAX_SG_TOTAL + 2));
        list.SgInList = static_cast<u8>(odd.pick(std::min<u64>(list.sg_total + 1, 256)));
        list.SgList[0].flags = odd.chance(2) ? CISS_SG_CHAIN : 0;
    }
}

void send_by_window(rig &r, const host_command &command, u64 seed)
{
    machine::management_processor &sender = r.server().management();
    CommandList_struct list = sender.command(command.request.lun, {command.request.Cdb, CISS_CDB_BYTES}, CISS_XFER_NONE,
                                             static_cast<u32>(command.data.size()));
    list.CdbLength = command.request.CdbLength;
    list.TypeAttrDir = command.request.TypeAttrDir;
    list.Timeout = command.request.Timeout;
    if (seed % 4 == 0 && !(ciss_direction_of(list.TypeAttrDir) & CISS_XFER_WRITE))  // others might send other data
        spoil_list(list, seed);
    sender.hand_over(list, command.data);
    if (!sender.await(60))
        sender.take_back();
}

// ---- The bursts

std::string described(const host_command &it)
{
    std::string text = it.name + ":";
    char number[24];
    for (unsigned i = 0; i < CISS_CDB_BYTES; i++)
        text.append(number, snprintf(number, sizeof number, " %02x", it.request.Cdb[i]));
    snprintf(number, sizeof number, " to %02x", it.request.lun[0]);
    text += number;
    for (unsigned i = 1; i < CISS_LUN_BYTES; i++)
        text.append(number, snprintf(number, sizeof number, "%02x", it.request.lun[i]));
    snprintf(number, sizeof number, " tad %02x", it.request.TypeAttrDir);
    return text + number + " with " + std::to_string(it.data.size()) + " bytes\n";
}

// Ends the commands that wait for an event, and the self-tests that run until somebody else needs the controller. Each
// command here has data, because the controller may have been told to look closely at command lists.
void release()
{
    for (const u8 opcode :
         {BMIC_BKGND_ENABLE, BMIC_BKGND_DISABLE, BMIC_BKGND_ENABLE, BMIC_ASYNC_EVENT_NOTIFY, BMIC_FLUSH_CACHE})
        (void)host::bmic_write(opcode, bytes(sizeof(flush_cache_buffer)));
}

}  // namespace

void siege::send(const std::vector<host_command> &commands)
{
    bool window_is_free = true;
    const thread *typist = nullptr;
    for (const host_command &command : commands) {
        if (source_.pick(4) == 0 && (!typist || typist->finished())) {
            const std::string line = source_.next_line();
            typist = &start(line + "\n", [line] {
                std::string answer;
                // The console may be busy, and may have been told to print for ever.
                (void)host::run_console_line(line, answer, 5 * NS_PER_SECOND);
            });
        }
        if (kept_)
            kept_->expect_write(command);
        const ciss_lun &lun = command.request.lun;
        const bool is_message = ciss_type_of(command.request.TypeAttrDir) == CISS_TYPE_MESSAGE;
        if (lun.mode() == CISS_ADDRESS_VOLUME && !is_message && source_.pick(2))
            start(described(command),
                  [=, piece = 1 + source_.pick(20000)] { send_by_mid_layer(command, lun[0], piece); });
        else if (window_is_free && source_.pick(4) == 0 && !(window_is_free = false))
            start(described(command),
                  [=, this, seed = source_.pick(UINT32_MAX)] { send_by_window(rig_, command, seed); });
        else
            start(described(command), [=, piece = u32(1 + source_.pick(20000))] { send_by_ioctl(command, piece); });
        msleep(static_cast<u32>(source_.pick(source_.pick(3) ? 3 : 200)));
    }
    start("the end of all waiting", release);

    std::string sent, still_open;
    const bool all_ended =
        eventually([&] { return std::ranges::all_of(senders_, &thread::finished, &sender::work); }, 1800);
    for (const sender &it : senders_)
        (it.work.finished() ? sent : still_open) += it.what;
    if (!all_ended) {
        ADD_FAILURE() << "never ends:\n" << still_open << "beside:\n" << sent;
        rig_.cut_power();
        msleep(1000);
    }
    senders_.clear();
    EXPECT_TRUE(!kept_ || kept_->is_unharmed()) << "after:\n" << sent;
}

void siege::send_bursts(unsigned count, const std::function<void()> &before_each)
{
    constexpr unsigned LONGEST = 14;
    for (; count > 0 && !testing::Test::HasFailure(); count--) {
        before_each();
        std::vector<host_command> burst(1 + source_.pick(LONGEST));
        std::ranges::generate(burst, [&] { return source_.next(); });
        send(burst);
    }
}

const thread &siege::start(std::string what, std::function<void()> work)
{
    return senders_.emplace_back(std::move(what), thread("sender", std::move(work))).work;
}

}  // namespace tarvo::test
