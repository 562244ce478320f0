// Commands reach the right disk, many at once, and none waits for ever.
#include <mutex>

#include "firmware/ports/pal/pal_api.h"
#include "firmware/ports/pal/task_management.h"
#include "firmware/protocol/devices/scsi.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/drives/pdd.h"
#include "machine/microcode.h"
#include "tests/inside/drive_bench.h"

namespace tarvo::test {
namespace {

using machine::ata_command;
using machine::board;
using machine::fault;

// The commands of a disk, in the order in which it carries them out.
class command_log {
public:
    explicit command_log(machine::disk &disk) : disk_(disk)
    {
        disk.on_command([this](const ata_command &command) {
            std::lock_guard guard(lock_);
            commands_.push_back(command);
            return fault{};
        });
    }
    ~command_log() { disk_.on_command({}); }

    std::vector<ata_command> commands()
    {
        std::lock_guard guard(lock_);
        return commands_;
    }

private:
    machine::disk &disk_;
    leaf_lock lock_;
    std::vector<ata_command> commands_;
};

TEST(DriveQueues, EachDriveReachesTheDiskInItsOwnBayOnEveryBoard)
{
    const machine::server_options servers[] = {
        {.kind = board::split_6_4},
        {.kind = board::split_6_4, .msi = false, .adapters = {.ports_left_blank = true}},
        {.kind = board::eight_port, .msix = true},
        {.kind = board::lone_ahci6},
    };
    for (const machine::server_options &server : servers) {
        in_own_process([&] {
            SCOPED_TRACE(&server - servers);
            const unsigned bays = machine::bays_of(server.kind);
            rig r({.disks = bays, .server = server});
            drive_bench bench;

            for (unsigned drive = 0; drive < bays; drive++) {
                r.disk(drive).poke(7, random_blocks(2, 100 + drive));
                EXPECT_EQ(bench.wait(bench.read(drive, 7, 2)).data(), random_blocks(2, 100 + drive)) << drive;
                bench.write(drive, 40, random_blocks(3, drive));
            }
            bench.wait();
            for (unsigned drive = 0; drive < bays; drive++)
                EXPECT_TRUE(same_blocks(r.disk(drive).peek(40, 3), random_blocks(3, drive))) << drive;
        });
    }
}

TEST(DriveQueues, ThirtyTwoCommandsAreAtTheDiskAtOnceAndFinishInAnyOrder)
{
    in_own_process([] {
        rig r({.disks = 1});
        drive_bench bench;
        r.disk(0).poke(0, random_blocks(100, 1));

        // More than the port holds: the rest must wait their turn rather than fail or spin.
        drive_params[0].qdepth_limit = 40;

        // The later a command is sent, the sooner it is done. That can only be if the disk has them all.
        std::atomic<u32> tags = 0;
        r.disk(0).on_command([&](const ata_command &command) {
            tags |= command.is_queued() ? 1u << command.tag() : 0;
            return fault{.delay_ns = command.lba < 32 ? (40 - command.lba) * 20 * NS_PER_MS : 0};
        });
        std::vector<drive_command *> commands;
        for (u64 block = 0; block < 100; block++)
            commands.push_back(block % 2 ? &bench.read(0, block)
                                         : &bench.write(0, block, random_blocks(1, 50 + block)));
        bench.wait();
        r.disk(0).on_command({});

        EXPECT_EQ(tags, 0xFFFFFFFF);
        for (u64 block = 1; block < 32; block++)
            EXPECT_LT(commands[block]->finished_at, commands[block - 1]->finished_at) << block;
        for (const drive_command *command : commands) {
            EXPECT_EQ(command->ended, ENDED_WELL) << command->block;
            EXPECT_TRUE(same_blocks(command->data(), r.disk(0).peek(command->block))) << command->block;
        }
    });
}

TEST(DriveQueues, AFlushWaitsForTheQueuedCommandsBeforeItAndForNoneAfterIt)
{
    for (const u64 seed : seeds(3)) {
        in_own_process([&] {
            rig r({.disks = 1, .seed = seed, .server = {.adapters = {.tolerates_mixed_list = false}}});
            drive_bench bench;
            r.disk(0).answer_late(20 * NS_PER_MS);
            command_log log(r.disk(0));

            // In the first round the flush is at the disk already when the reads come.
            constexpr u64 ROUNDS = 6, AFTER = 14;
            const auto writes_before = [](u64 round) { return 3 * round; };
            for (u64 round = 0; round < ROUNDS; round++) {
                for (u64 i = 0; i < writes_before(round); i++)
                    bench.write(0, 1000 + i, random_blocks(1, i));
                const drive_command &flush = bench.send(0, block_cdb(SCSI_SYNCHRONIZE_CACHE_10, 0, 0));
                for (u64 i = 0; i < AFTER; i++)
                    bench.read(0, 2000 + i);
                bench.wait();
                EXPECT_EQ(flush.ended, ENDED_WELL);
            }

            // The firmware reads blocks of its own now and then.
            const auto is_ours = [](const ata_command &it) { return it.lba >= 1000 && it.lba < 2000 + AFTER; };
            std::string order, expected;
            for (const ata_command &command : log.commands())
                if (command.opcode == machine::ata::FLUSH_CACHE_EXT)
                    order += 'F';
                else if (command.is_queued() && is_ours(command))
                    order += command.is_write() ? 'w' : 'r';
            for (u64 round = 0; round < ROUNDS; round++)
                expected += std::string(writes_before(round), 'w') + 'F' + std::string(AFTER, 'r');
            EXPECT_EQ(order, expected);
        });
    }
}

// One that was on its way before the download got there. The disk is asked who it is before the read, too.
TEST(DriveQueues, AReadThatSlipsInBehindADownloadLeavesThatAlone)
{
    in_own_process([] {
        rig r({.disks = 1});
        drive_bench bench;
        r.disk(0).poke(7, random_blocks(1, 1));
        r.disk(0).answer_late(100 * NS_PER_MS);
        command_log log(r.disk(0));
        const bytes image = machine::make_microcode("TV02", 2);
        const auto send_piece = [&](u8 piece) -> const drive_command & {
            const auto begin = image.begin() + piece * BLOCK_BYTES;
            return bench.send(0, {SCSI_WRITE_BUFFER, 7, 0, 0, u8(2 * piece), 0, 0, 2, 0, 0}, 0,
                              {begin, begin + BLOCK_BYTES});
        };
        bench.wait(send_piece(0));
        const drive_command &last = send_piece(1);
        --pdd[0].downloads_outstanding;
        const drive_command &read = bench.read(0, 7);
        ++pdd[0].downloads_outstanding;
        bench.wait();
        EXPECT_EQ(last.ended, ENDED_WELL);
        EXPECT_EQ(read.data(), random_blocks(1, 1));

        using namespace machine::ata;
        bytes opcodes;
        for (const ata_command &command : log.commands())
            opcodes.push_back(command.opcode);
        EXPECT_EQ(opcodes,
                  (bytes{DOWNLOAD_MICROCODE, DOWNLOAD_MICROCODE, IDENTIFY_DEVICE, SET_FEATURES, READ_FPDMA_QUEUED}));
    });
}

TEST(DriveQueues, RequestsAtEitherEndOfABusyDriveAreNotStarved)
{
    in_own_process([] {
        rig r({.disks = 1});
        drive_bench bench;
        r.disk(0).answer_late(2 * NS_PER_MS);

        // A stream that always has 100 requests just ahead of the heads, which sorting alone would serve for ever.
        constexpr unsigned BACKLOG = 100, STREAM = 1200, LATECOMERS_AT = 200;
        const drive_command *far_end = nullptr, *behind = nullptr;
        for (unsigned sent = 0; sent < STREAM; sent++) {
            while (sent > bench.completed() + BACKLOG)
                sleep_ns(100 * NS_PER_US);
            bench.read(0, 1000 + sent);
            if (sent == LATECOMERS_AT) {
                far_end = &bench.read(0, 16000);
                behind = &bench.read(0, 3);
            }
        }
        bench.wait();

        // Both may wait for the requests that were there first, and for two sweeps of later arrivals.
        constexpr unsigned LATEST = LATECOMERS_AT + 2 * 52 + 32;
        EXPECT_LT(far_end->finished_at, LATEST);
        EXPECT_LT(behind->finished_at, LATEST);
    });
}

TEST(DriveQueues, AfterABusResetTheAdapterRestsAndTestsItsDrivesAndThenServesEverything)
{
    for (const board kind : {board::split_6_4, board::lone_ahci6}) {
        in_own_process([&] {
            rig r({.disks = 6, .server = {.kind = kind}});
            drive_bench bench;
            bench.retries = 2;

            std::vector<drive_command *> writes;
            for (unsigned drive = 0; drive < 6; drive++) {
                r.disk(drive).answer_late(200 * NS_PER_MS);
                for (u64 block = 0; block < 40; block++)
                    writes.push_back(&bench.write(drive, block, random_blocks(1, 100 * drive + block)));
            }
            command_log log(r.disk(4));
            const u64 start_ns = clock_ns();
            EXPECT_EQ(PAL_API_ResetAllPorts(0), PAL_SUCCESS);
            EXPECT_EQ(PAL_API_ResetAllPorts(1), PAL_INVALID);
            bench.wait();

            EXPECT_GT(clock_ns() - start_ns, 4 * NS_PER_SECOND);
            EXPECT_EQ(log.commands().at(0).opcode, machine::ata::IDENTIFY_DEVICE);
            EXPECT_EQ(log.commands().at(1).opcode, machine::ata::CHECK_POWER_MODE);
            EXPECT_EQ(PALRoot[0].AdapterState, ADAPTER_RUNNING);
            for (const drive_command *write : writes) {
                EXPECT_EQ(write->ended, ENDED_WELL);
                EXPECT_TRUE(same_blocks(r.disk(write->drive).peek(write->block), write->data()));
            }
        });
    }
}

TEST(DriveQueues, CommandsThatWereAtADiskWhenTheAdapterWasDisabledEndAfterItIsEnabled)
{
    in_own_process([] {
        rig r({.disks = 1});
        drive_bench bench;
        r.disk(0).answer_late(NS_PER_SECOND);
        const drive_command &write = bench.write(0, 1, random_blocks(1, 1));

        PAL_API_DisableAdapter(0);
        PAL_API_EnableAdapter(0);
        EXPECT_EQ(bench.wait(write).ended, ENDED_WELL);
        EXPECT_TRUE(same_blocks(r.disk(0).peek(1), write.data()));
    });
}

}  // namespace
}  // namespace tarvo::test
