// Bursts of generated commands, by every door that the controller has, beside a volume whose every byte is known.
#include "firmware/protocol/bmic/flush_cache_buffer.h"
#include "firmware/protocol/bmic/opcodes.h"
#include "host/block_queue.h"
#include "host/cache.h"
#include "host/console.h"
#include "host/dma_buffer.h"
#include "tests/support/command_generator.h"
#include "tests/support/driver_calls.h"
#include "tests/support/management_calls.h"
#include "tests/support/window_calls.h"

#include <cstring>
#include <list>
#include <set>

namespace tarvo::test {
namespace {

using machine::board;

constexpr unsigned MEMBERS = 3;

// The volume that nothing may harm. A command that writes to it may end before its work, and the parser may refuse it
// after all; so a block may hold what it held before, or what any write since then has brought.
class known_volume {
public:
    known_volume(host::raid_level level, u64 seed)
    {
        unit_ = host::create_volume({.level = level, .drives = {0, 1, 2}, .strip_blocks = 16, .alter = never_scan});
        volume_ = *host::find_volume(unit_);
        contents_ = random_blocks(volume_.blocks, seed);
        EXPECT_TRUE(ok(host::write_blocks(unit_, 0, contents_)));
    }

    unsigned unit() const { return unit_; }

    void expect_write(const host_command &command)
    {
        if (const auto range = blocks_written(command, unit_))
            writes_.push_back({range->first, command.data});
    }

    testing::AssertionResult is_unharmed()
    {
        const std::optional<host::volume_info> now = host::find_volume(unit_);
        if (!now || now->state != VOL_OK || now->level != volume_.level || now->blocks != volume_.blocks ||
            now->strip_blocks != volume_.strip_blocks || now->offset != volume_.offset ||
            now->members != volume_.members)
            return testing::AssertionFailure()
                   << "the volume is " << (now ? now->state_name() : "gone") << " or changed";

        bytes data(contents_.size());
        if (const host::outcome read = host::read_blocks(unit_, 0, data); !read)
            return ok(read);
        for (u64 block = 0; block < volume_.blocks; block++)
            if (!may_hold(block, &data[block * 512]))
                return testing::AssertionFailure() << "block " << block << " holds what nobody wrote there";
        contents_ = std::move(data);
        writes_.clear();
        return testing::AssertionSuccess();
    }

    // With everything flushed: any one disk can go.
    testing::AssertionResult is_redundant(rig &r) const
    {
        std::array<bytes, MEMBERS> copies;
        for (unsigned bay = 0; bay < MEMBERS; bay++)
            copies[bay] = r.disk(bay).peek(volume_.offset, volume_.blocks_per_drive);
        if (volume_.level == host::raid_level::raid5)
            std::ranges::transform(copies[0], copies[1], copies[0].begin(), std::bit_xor());
        else if (auto same = same_blocks(copies[0], copies[1]); !same)
            return same << " (the first two copies)";
        return same_blocks(copies[0], copies[2]) << " (the last member)";
    }

private:
    struct sent_data {
        u64 first;
        bytes data;
    };

    bool may_hold(u64 block, const u8 *data) const
    {
        return memcmp(data, &contents_[block * 512], 512) == 0 ||
               std::ranges::any_of(writes_, [=](const sent_data &it) {
                   const u64 at = (block - it.first) * 512;
                   return block >= it.first && at + 512 <= it.data.size() && memcmp(data, &it.data[at], 512) == 0;
               });
    }

    unsigned unit_;
    host::volume_info volume_;
    bytes contents_;
    std::vector<sent_data> writes_;
};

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

void send_by_mid_layer(const host_command &command, unsigned unit)
{
    const scsi_device_ref device = scsi_find_device(0, 0, unit);
    if (!device)
        return;
    host::dma_buffer buffer(command.data.size() + 1);
    std::ranges::copy(command.data, buffer.data());
    const scatterlist piece{buffer.data(), static_cast<u32>(command.data.size())};
    scsi_cmnd sent{
        .device = device.get(), .cmd_len = command.request.CdbLength, .sg = &piece, .sg_count = !command.data.empty()};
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

void send_by_window(rig &r, const host_command &command)
{
    machine::management_processor &sender = r.server().management();
    CommandList_struct list = sender.command(command.request.lun, {command.request.Cdb, CISS_CDB_BYTES}, CISS_XFER_NONE,
                                             static_cast<u32>(command.data.size()));
    list.CdbLength = command.request.CdbLength;
    list.TypeAttrDir = command.request.TypeAttrDir;
    list.Timeout = command.request.Timeout;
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

class siege {
public:
    siege(rig &r, known_volume &kept, command_generator &source) : rig_(r), kept_(kept), source_(source) {}

    // All at once, but for a pause here and there. Fails the test, and cuts the power, when one of them never ends.
    void send(const std::vector<host_command> &commands)
    {
        bool window_is_free = true;
        if (source_.pick(2)) {
            const std::string line = source_.next_line();
            start(line + "\n", [line] {
                std::string answer;
                (void)host::run_console_line(line, answer);  // it may be busy
            });
        }
        for (const host_command &command : commands) {
            kept_.expect_write(command);
            const ciss_lun &lun = command.request.lun;
            const bool is_message = ciss_type_of(command.request.TypeAttrDir) == CISS_TYPE_MESSAGE;
            if (lun.mode() == CISS_ADDRESS_VOLUME && !is_message && source_.pick(2))
                start(described(command), [=] { send_by_mid_layer(command, lun[0]); });
            else if (window_is_free && source_.pick(4) == 0 && !(window_is_free = false))
                start(described(command), [=, this] { send_by_window(rig_, command); });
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
        EXPECT_TRUE(kept_.is_unharmed()) << "after:\n" << sent;
    }

private:
    struct sender {
        std::string what;
        thread work;
    };

    void start(std::string what, std::function<void()> work)
    {
        senders_.push_back({std::move(what), thread("sender", std::move(work))});
    }

    // Whoever waits for an event, or runs tests until somebody else needs the controller, gets his answer. Each has
    // data, because the controller may have been told to look closely at command lists.
    static void release()
    {
        for (const u8 opcode :
             {BMIC_BKGND_ENABLE, BMIC_BKGND_DISABLE, BMIC_BKGND_ENABLE, BMIC_ASYNC_EVENT_NOTIFY, BMIC_FLUSH_CACHE})
            (void)host::bmic_write(opcode, bytes(sizeof(flush_cache_buffer)));
    }

    rig &rig_;
    known_volume &kept_;
    command_generator &source_;
    std::list<sender> senders_;
};

// Every board, with and without the cache module, and a second volume for what the commands may change.
void besiege(u64 seed, const std::function<void(command_generator &, siege &)> &attack)
{
    SCOPED_TRACE(command_to_repeat(seed));
    const board kind = std::array{board::split_6_4, board::eight_port, board::lone_ahci6}[seed % 3];
    const bool with_module = seed % 2;
    machine::server_options server = polled_server(kind);
    if (with_module)
        server.cache_module = {{.bytes = 8 * MiB}};
    rig r({.disks = 6, .data_blocks = 512, .seed = seed, .server = server});

    EXPECT_FALSE(r.run_until_power_cut([&] {
        known_volume kept(seed / 2 % 2 ? host::raid_level::raid5 : host::raid_level::raid1_triple, seed);
        const unsigned other = host::create_volume({.level = host::raid_level::raid1, .drives = {3, 4}, .blocks = 400});
        if (with_module)
            host::set_cache();
        command_generator source(seed, {kept.unit(), MEMBERS}, other);
        siege all(r, kept, source);
        attack(source, all);

        host::flush_cache();
        EXPECT_TRUE(kept.is_redundant(r));
        r.reload();
        EXPECT_TRUE(kept.is_unharmed()) << "after the restart";
    }));
}

TEST(GeneratedCommands, HarmNoVolumeThatTheyAreNotMeantFor)
{
    constexpr unsigned BURSTS = 40, LONGEST_BURST = 14;
    for (const u64 seed : seeds(6)) {
        besiege(seed, [](command_generator &source, siege &all) {
            for (unsigned i = 0; i < BURSTS && !HasFailure(); i++) {
                std::vector<host_command> burst(1 + source.pick(LONGEST_BURST));
                std::ranges::generate(burst, [&] { return source.next(); });
                all.send(burst);
            }
        });
        if (HasFailure())
            return;
    }
}

TEST(GeneratedCommands, MayComeInEveryDirectionAndWithEveryLength)
{
    for (const u64 seed : seeds(1)) {
        besiege(seed, [](command_generator &source, siege &all) {
            for (const host_command &good : source.good_ones()) {
                const size_t length = good.data.size();
                std::vector<host_command> burst;
                for (const u8 direction : {CISS_XFER_NONE, CISS_XFER_WRITE, CISS_XFER_READ, CISS_XFER_BOTH}) {
                    for (const size_t given : std::set<size_t>{0, 1, length - (length != 0), length, length + 1}) {
                        host_command it = good;
                        it.request.TypeAttrDir =
                            ciss_type_attr_dir(ciss_type_of(good.request.TypeAttrDir), CISS_ATTR_SIMPLE, direction);
                        it.data.resize(given);
                        if (source.may_be_sent(it))
                            burst.push_back(it);
                    }
                }
                all.send(burst);
                if (HasFailure())
                    return;
            }
        });
    }
}

}  // namespace
}  // namespace tarvo::test
