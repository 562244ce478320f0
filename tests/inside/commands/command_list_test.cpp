// Command lists that no well-behaved driver would build, and what the road between driver and firmware does under load.
#include <cstring>
#include <random>

#include "driver/host_command.h"
#include "firmware/commands/parse/ciss_parse.h"
#include "firmware/commands/parse/ciss_transport.h"
#include "firmware/commands/parse/parse_task.h"
#include "firmware/entry_points.h"
#include "firmware/protocol/devices/scsi.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/records/requests/logical_request.h"
#include "host/block_queue.h"
#include "host/dma_buffer.h"
#include "platform/log.h"
#include "tests/support/driver_calls.h"

namespace tarvo::test {
namespace {

std::mt19937_64 dice;

u64 below(u64 bound)
{
    return dice() % bound;
}

// Nothing that a command takes may stay taken.
struct pools {
    u32 logicals = IoPathVars.free_logicals;

    bool are_as_before() const
    {
        spin_guard guard(IoPathVars.inbound_lock);
        return IoPathVars.listbuff_pool_index == MAX_COMMAND_LISTS && IoPathVars.cmds == 0 && logical_io_count() == 0 &&
               IoPathVars.free_logicals >= logicals;
    }
};

// ---- The geometry of lists, at the parser

// A READ whose elements of one block each are spread at random over the command list and chained lists.
struct chained_read {
    explicit chained_read(u32 count)
    {
        const u32 links = count > 255 || below(2) ? 1 + below(3) : 0;
        sg_element *next = list->SgList;
        sg_element *free_room = reinterpret_cast<sg_element *>(memory.data() + 8 * KiB);
        u32 total = 0;
        for (u32 piece = 0; piece <= links; piece++) {
            const u32 left = count - expected.size();
            const bool last = piece == links;
            const u32 here = last ? left : below(std::min(left, below(2) ? 254u : 64u));
            if (piece == 0)
                list->SgInList = here + !last;
            else
                chains.back()->length = (here + !last) * sizeof(sg_element);
            total += here + !last;

            for (u32 i = 0; i < here; i++)
                expected.push_back((*next++ = {MACHINE_MEMORY_START + below(1 * MiB), 512, 0}).address);
            if (!last) {
                *next = {address_of(free_room), 0, CISS_SG_CHAIN};
                chains.push_back(next);
                next = std::exchange(free_room, free_room + CISS_MAX_SG_TOTAL + 1);
            }
        }
        list->sg_total = total;
        list->LunAddrBytes = ciss_volume_lun(0);
        list->TypeAttrDir = ciss_type_attr_dir(CISS_TYPE_COMMAND, CISS_ATTR_SIMPLE, CISS_XFER_READ);
        std::ranges::copy(cdb_10(SCSI_READ_10, 0, count), list->Cdb);
    }

    logical_request *parse() { return parse_ciss_request(&record); }

    host::dma_buffer memory{48 * KiB};
    CommandList_struct *list = static_cast<CommandList_struct *>(memset(memory.data(), 0, memory.size()));
    listbuff record{.command = list, .host_address = address_of(list)};
    std::vector<u64> expected;
    std::vector<sg_element *> chains;
};

u32 some_element_count()
{
    return below(2) ? 60 + below(10) : 1 + below(CISS_MAX_SG_TOTAL - 3);
}

TEST(CommandLists, ChainedAndLongListsComeOutFlatAndWhole)
{
    in_own_process([] {
        rig r({.disks = 0});
        const pools before;
        for (int i = 0; i < 1500; i++) {
            chained_read read(some_element_count());
            logical_request *lreq = read.parse();
            ASSERT_TRUE(lreq) << r.log();

            std::vector<u64> found;
            for (u32 n = 0; n < lreq->sg_count; n++)
                found.push_back(u64{lreq->sg[n].address});
            ASSERT_EQ(found, read.expected);
            free_logical_request(lreq);
        }
        EXPECT_TRUE(before.are_as_before());
    });
}

TEST(CommandLists, ABrokenListIsRefusedByTheNameOfItsFault)
{
    const struct {
        const char *text;
        u8 offset;
        void (*spoil)(chained_read &);
    } faults[] = {
        {"Invalid SG total", 2, [](chained_read &c) { c.list->sg_total = CISS_MAX_SG_TOTAL + 1; }},
        {"Invalid SG total", 2, [](chained_read &c) { c.list->sg_total = c.list->SgInList - 1; }},
        {"Invalid SG total", 2, [](chained_read &c) { c.list->SgInList = 0; }},
        {"Missing SG chain ptr", 52, [](chained_read &c) { c.chains.back()->flags = 0; }},
        {"Missing SG chain ptr", 52, [](chained_read &c) { c.chains.back()->length = 15; }},
        {"SG chain exceeds sg_total", 52, [](chained_read &c) { c.chains.back()->length += 16; }},
        {"SG chain exceeds sg_total", 52, [](chained_read &c) { c.chains.front()->length = ~0u; }},
        {"Chained SGL fetch error", 52, [](chained_read &c) { c.chains.back()->address = 0; }},
        {"Chained SGL fetch error", 52, [](chained_read &c) { c.chains.back()->address = PCI_WINDOWS_START - 8; }},
        {"Invalid SG address", 52,
         [](chained_read &c) {
             reinterpret_cast<sg_element *>(c.chains.back()->address)->address = address_of(&dice);
         }},
        {"SGL size inconsistent", 52,
         [](chained_read &c) { reinterpret_cast<sg_element *>(c.chains.back()->address)->length = 511; }},
    };
    in_own_process([&] {
        rig r({.disks = 0});
        const pools before;
        for (const auto &fault : faults) {
            for (int tried = 0; tried < 60;) {
                chained_read read(some_element_count());
                if (read.chains.empty())
                    continue;
                tried++;
                fault.spoil(read);
                r.clear_log();
                ASSERT_FALSE(read.parse()) << fault.text;
                ASSERT_TRUE(r.logged(fault.text)) << r.log();
                ASSERT_EQ(read.record.error_info.MoreErrorInfo.invalid.offset, fault.offset);
            }
        }
        EXPECT_TRUE(before.are_as_before());
    });
}

// ---- Anything at all, from end to end

u8 some_byte()
{
    constexpr u8 edges[] = {0, 0, 0, 0, 0, 0, 1, 1, 2, 3, 4, 8, 31, 32, 63, 64, 0x80, 0x81, 0xFF};
    return below(4) ? edges[below(count_of(edges))] : dice();
}

// Whether the command may rightly never come back, because it ends the firmware or waits for an event.
bool may_not_return(const CommandList_struct &list)
{
    const u8 *cdb = list.Cdb;
    if (ciss_type_of(list.TypeAttrDir) == CISS_TYPE_MESSAGE)
        return cdb[0] == CISS_MSG_RESET && cdb[1] == CISS_RESET_CONTROLLER;
    if (cdb[0] == SCSI_START_STOP_UNIT)
        return list.LunAddrBytes.mode() != CISS_ADDRESS_VOLUME && !list.LunAddrBytes.names_physical_device();
    const bool extended = cdb[0] == CISS_BMIC_EXT_READ || cdb[0] == CISS_BMIC_EXT_WRITE;
    const u8 bmic = extended ? cdb[1] : cdb[0] == CISS_BMIC_READ || cdb[0] == CISS_BMIC_WRITE ? cdb[6] : 0;
    return cdb[0] == SCSI_DROP_DEAD || bmic == BMIC_RESET_CONTROLLER || bmic == BMIC_FLUSH_CACHE ||
           bmic == BMIC_NOTIFY_ON_EVENT;
}

void invent_request(CommandList_struct &list)
{
    const host::lun_address luns[] = {
        {}, {}, host::volume_lun(0), host::volume_lun(some_byte()), host::drive_lun(below(5))};
    std::ranges::copy(luns[below(count_of(luns))], list.LunAddrBytes.bytes);
    if (below(10) == 0)
        list.LunAddrBytes[below(CISS_LUN_BYTES)] = some_byte();

    const u8 type = below(12) ? u8{CISS_TYPE_COMMAND} : below(4) ? u8{CISS_TYPE_MESSAGE} : below(8);
    list.TypeAttrDir = ciss_type_attr_dir(type, below(8), below(4));
    list.CdbLength = below(CISS_CDB_BYTES + 1);
    std::ranges::generate(list.Cdb, some_byte);
    if (type == CISS_TYPE_MESSAGE)
        return;

    constexpr u8 common[] = {SCSI_READ_6,
                             SCSI_READ_10,
                             SCSI_WRITE_10,
                             SCSI_WRITE_16,
                             SCSI_INQUIRY,
                             CISS_BMIC_READ,
                             CISS_BMIC_READ,
                             CISS_BMIC_WRITE,
                             CISS_BMIC_WRITE,
                             CISS_BMIC_EXT_READ,
                             CISS_REPORT_PHYSICAL_LUNS,
                             SCSI_MODE_SENSE_10};
    list.Cdb[0] = below(2) ? common[below(count_of(common))] : dice();
    if (list.Cdb[0] == CISS_BMIC_READ || list.Cdb[0] == CISS_BMIC_WRITE)
        list.Cdb[6] = dice();
    if (list.Cdb[0] == CISS_BMIC_EXT_READ)
        list.Cdb[1] = dice();
}

// Stands between the driver and the firmware. An element never grows: no controller could tell that from the truth.
void spoil_and_submit(CommandList_struct *list)
{
    sg_element &element = list->SgList[below(list->SgInList + 1)];
    switch (below(40)) {
    case 0:
        list->sg_total = some_byte() << below(4);
        break;
    case 1:
        list->sg_total = list->SgInList = below(CISS_MAX_SG_IN_LIST + 1);
        break;
    case 2:
        element.flags = dice();
        break;
    case 3:
        element.length = below(element.length + 1);
        break;
    case 4:
        element.address = below(2) ? below(MACHINE_MEMORY_START) : dice() | MACHINE_MEMORY_END << 1;
        break;
    case 5:
        list->ErrorInfoLength = some_byte();
        break;
    }
    CISS_NewCommand(list);
}

void send_invented_command()
{
    waited_command command(disk_h_ptr);
    do
        invent_request(command->list);
    while (may_not_return(command->list));

    // Each buffer is a block of its own, so the sanitizer sees any access beside one.
    u32 total_bytes = 0;
    for (u64 count = below(4) ? below(3) : below(MAX_DATA_ELEMENTS + 1); count > 0; count--) {
        const u32 bytes = below(2) ? 512 << below(4) : 1 + below(600);
        std::generate_n(static_cast<u8 *>(command.add_buffer(bytes)), std::min(bytes, 64u), some_byte);
        total_bytes += bytes;
    }

    // Chance alone would hardly ever get a transfer as far as the drives.
    u8 *cdb = command->list.Cdb;
    if ((cdb[0] == SCSI_READ_10 || cdb[0] == SCSI_WRITE_10) && below(4))
        std::ranges::copy(cdb_10(cdb[0], below(16000), total_bytes / 512), cdb);

    printk("sending %016lx%016lx to %016lx\n", load_be64(cdb), load_be64(cdb + 8),
           load_be64(&command->list.LunAddrBytes));
    ASSERT_EQ(command.execute(DMA_BIDIRECTIONAL, clock_ns() + 600 * NS_PER_SECOND), 0);

    const ErrorInfo &answer = command->err_info;
    if (command->list.ErrorInfoLength < CISS_RETURNED_ERROR_BYTES)
        return;
    EXPECT_EQ(answer.CommandStatus != CMD_SUCCESS, (command->list.Tag & CISS_TAG_ERROR) != 0);
    EXPECT_LE(answer.CommandStatus, CMD_TMF_STATUS);
    if (answer.CommandStatus == CMD_TARGET_STATUS) {
        EXPECT_NE(answer.ScsiStatus, SCSI_STATUS_GOOD);
    }
}

TEST(CommandLists, ThousandsOfInventedCommandsEachComeBackOnceAndTouchNothingElse)
{
    for (const u64 seed : seeds(4)) {
        in_own_process([&] {
            dice.seed(seed);
            rig r({.disks = 4, .seed = seed, .mode = scheduler_mode::simulated});
            visible_volume({.level = host::raid_level::raid5, .drives = {0, 1, 2}, .strip_blocks = 16});
            const pools before;

            raidstack.new_command = spoil_and_submit;
            for (int i = 0; i < 2500 && !testing::Test::HasFailure(); i++)
                send_invented_command();
            raidstack.new_command = CISS_NewCommand;
            EXPECT_TRUE(eventually([&] { return before.are_as_before(); }));
        });
    }
}

// ---- Load

TEST(CommandLists, ABurstWakesTheParseTaskOnceAndAllocatesNothing)
{
    in_own_process([] {
        rig r({.disks = 1, .mode = scheduler_mode::simulated});
        const scsi_device_ref device = scsi_find_device(0, 0, visible_volume({.drives = {0}}));
        std::vector<scsi_cmnd> commands(POOL_COMMANDS, {device.get(), {SCSI_TEST_UNIT_READY}, 6});
        static unsigned completed;
        unsigned allocations = 0;
        msleep(1);
        set_failure_hook([&](std::string_view call) { return allocations += call.ends_with("malloc"), false; });

        // The task gets stuck in its first command, on the pool's lock, and so leaves every later wake-up to be
        // counted.
        {
            spin_guard guard(IoPathVars.logical_pool_lock);
            for (scsi_cmnd &command : commands) {
                command.complete = [](scsi_cmnd *) { completed++; };
                scsi_submit(&command);
                udelay(10);
            }
        }
        unsigned surplus_wake_ups = 0;
        thread counter("counter", [&] {
            while (OS_event_flags_get(EVENT_PARSE, 1) == OS_SUCCESS)
                surplus_wake_ups++;
        });
        counter.join();
        EXPECT_EQ(surplus_wake_ups, 0u);
        EXPECT_EQ(completed, POOL_COMMANDS);
        EXPECT_EQ(allocations, 0u);
        set_failure_hook(nullptr);
    });
}

TEST(CommandLists, IntakeWaitsWhileLogicalRequestsAreShort)
{
    in_own_process([] {
        rig r({.disks = 1});
        const unsigned unit = visible_volume({.drives = {0}});
        std::vector<logical_request *> hoard;
        while (IoPathVars.free_logicals > 7)
            hoard.push_back(alloc_logical_request_no_wait());

        const host::dma_buffer buffer(512);
        host::block_queue queue(unit);
        r.disk(0).answer_late(100 * NS_PER_MS);
        for (unsigned i = 0; i < 10; i++)
            queue.submit(queue.reading, i * 100, buffer.span(), i);
        msleep(50);
        EXPECT_LE(IoPathVars.cmds, 2u);
        for (unsigned i = 0; i < 10; i++)
            EXPECT_TRUE(ok(queue.wait()));
        EXPECT_GT(alloc_logical_stall_count_2, 0u);
        std::ranges::for_each(hoard, free_logical_request);
    });
}

}  // namespace
}  // namespace tarvo::test
