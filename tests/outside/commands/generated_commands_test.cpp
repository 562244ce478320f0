// Generated commands come to controllers at rest and at work, and harm no
// volume that they aren't meant for.
#include "firmware/protocol/bmic/erase_buffer.h"
#include "host/cache.h"
#include "host/expansion.h"
#include "tests/support/cache_traffic.h"
#include "tests/support/diagnostic_calls.h"
#include "tests/support/moving_volume.h"
#include "tests/support/siege.h"
#include "tests/support/window_calls.h"

#include <set>

namespace tarvo::test {
namespace {

using machine::board;

rig_options machine_for(u64 seed, board kind, u32 module_bytes, u64 data_blocks = 512)
{
    machine::server_options server = polled_server(kind);
    if (module_bytes != 0)
        server.cache_module = {{.bytes = module_bytes}};
    return {.disks = 6, .data_blocks = data_blocks, .seed = seed, .server = server};
}

known_volume::disk_reader reader_of(rig &r)
{
    return [&r](unsigned drive, u64 first, u64 count) { return r.disk(drive).peek(first, count); };
}

// For what the commands may change.
unsigned make_other_volume()
{
    return host::create_volume({.level = host::raid_level::raid1, .drives = {3, 4}, .blocks = 400});
}

host::raid_level level_for(u64 seed)
{
    return seed / 2 % 2 ? host::raid_level::raid5 : host::raid_level::raid1_triple;
}

// Every board, with and without a cache module.
void besiege(u64 seed, const std::function<void(command_generator &, siege &)> &attack)
{
    SCOPED_TRACE(command_to_repeat(seed));
    const bool with_module = seed % 2;
    const board kind = std::array{board::split_6_4, board::eight_port, board::lone_ahci6}[seed % 3];
    rig r(machine_for(seed, kind, with_module ? u32{8 * MiB} : 0));

    EXPECT_FALSE(r.run_until_power_cut([&] {
        known_volume kept(level_for(seed), seed);
        const unsigned other = make_other_volume();
        if (with_module)
            host::set_cache();
        command_generator source(seed, kept.protection(), other);
        siege all(r, &kept, source);
        attack(source, all);

        host::flush_cache();
        EXPECT_TRUE(kept.is_redundant(reader_of(r)));
        r.reload();
        EXPECT_TRUE(kept.is_unharmed()) << "after the restart";
    }));
}

TEST(GeneratedCommands, HarmNoVolumeThatTheyAreNotMeantFor)
{
    for (const u64 seed : seeds(6)) {
        besiege(seed, [](command_generator &, siege &all) { all.send_bursts(40); });
        if (HasFailure())
            return;
    }
}

TEST(GeneratedCommands, MayComeInEveryDirectionAndWithEveryLength)
{
    constexpr unsigned SHARES = 3;  // each seed of a round has another, on another board
    for (const u64 seed : seeds(SHARES)) {
        besiege(seed, [seed](command_generator &source, siege &all) {
            for (unsigned number = (seed + (seed - 1) / SHARES) % SHARES; number < source.good_ones().size();
                 number += SHARES) {
                const host_command &good = source.good_ones()[number];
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

// ---- While the controller is at work

// Each begins anew before every burst, unless the commands before have left it no way to.
struct circumstance {
    const char *name;
    u32 module_bytes;
    u64 blocks;
    bool keeps_redundancy;
    void (*begin)(rig &r, const host::volume_info &kept, command_generator &source);
};

void move_volume(rig &, const host::volume_info &kept, command_generator &source)
{
    const bool to_parity = kept.level != host::raid_level::raid5 || source.pick(2);
    const host::volume_change change{.level = to_parity ? host::raid_level::raid5 : host::raid_level::raid1_triple,
                                     .strip_blocks = 8u << source.pick(3),
                                     .blocks = kept.blocks};
    if (kept.state == VOL_OK)
        host::change_volume(kept.unit, change);
}

void replug(rig &r, unsigned bay, u32 pause_ms)
{
    r.pull(bay);
    msleep(pause_ms);
    r.plug(bay, r.disk(bay));
}

void replace_member(rig &r, const host::volume_info &kept, command_generator &source)
{
    if (kept.state == VOL_OK)
        replug(r, kept.members[source.pick(kept.members.size())], static_cast<u32>(source.pick(3000)));
}

// The disk that was out comes back, and for a while another is out: a member, one of the other volume's or the free
// one.
void pull_disk(rig &r, const host::volume_info &kept, command_generator &source)
{
    for (unsigned bay = 0; bay < 6; bay++)
        if (!r.server().device(bay))
            r.plug(bay, r.disk(bay));
    const auto bay = static_cast<unsigned>(source.pick(6));
    if (kept.state == VOL_OK || bay >= known_volume::MEMBERS)
        r.pull(bay);
}

void have_disk_stumble(rig &r, const host::volume_info &, command_generator &source)
{
    using machine::fault;
    const auto left = std::make_shared<std::atomic<int>>(source.pick(60));
    r.disk(1).on_command([left](const machine::ata_command &command) {
        constexpr fault::kind_type KINDS[] = {fault::abort,     fault::unreadable, fault::link_error,
                                              fault::no_reason, fault::garbled,    fault::lost};
        return (*left)-- == 0 ? fault{.kind = KINDS[command.lba % std::size(KINDS)]} : fault{};
    });
}

void damage_member(rig &r, const host::volume_info &, command_generator &source)
{
    r.disk(2).damage(source.pick(300), 1 + source.pick(20));
}

void hold_dirty_lines(rig &, const host::volume_info &, command_generator &)
{
    host::set_cache(HOLDING_DIRTY_LINES);
}

void erase_free_disk(rig &, const host::volume_info &, command_generator &)
{
    erase_buffer order;
    order.drives[5] = erase_word{}.with(static_cast<erase_state>(erase_action::start)).bits;
    std::ignore = host::bmic_write(BMIC_ERASE, bytes_of(order));
}

constexpr circumstance CIRCUMSTANCES[] = {
    {"moving", LENDING_MODULE_BYTES, 5000, true, move_volume},
    {"rebuilding", 0, 400, false, replace_member},
    {"disks that come and go", 0, 400, false, pull_disk},
    {"holding dirty lines", 8 * MiB, 400, true, hold_dirty_lines},
    {"a disk that stumbles", 8 * MiB, 400, false, have_disk_stumble},
    {"erasing", 0, 400, true, erase_free_disk},
    {"unreadable blocks", 0, 400, false, damage_member},
};

// A round of seeds has one of them each. In later rounds most have another beside it, unless the two together could
// cost the volume two members.
std::vector<const circumstance *> circumstances_for(u64 seed)
{
    constexpr size_t COUNT = std::size(CIRCUMSTANCES);
    const circumstance &first = CIRCUMSTANCES[seed % COUNT];
    const size_t second = (seed - 1) / COUNT % (COUNT + 1);
    if (second == 0 || (!first.keeps_redundancy && !CIRCUMSTANCES[second - 1].keeps_redundancy))
        return {&first};
    return {&first, &CIRCUMSTANCES[second - 1]};
}

// A command may have failed a disk, kept the cache's memory for its test, or put rebuilds off until they are asked for.
testing::AssertionResult comes_to_rest(rig &r, unsigned unit)
{
    const std::vector<unsigned> failed = host::find_volume(unit).value().failed_drives;
    for (const unsigned bay : failed)
        replug(r, bay, 5000);
    std::ignore = run_batch({{TEST_DATA_RETENTION, RETENTION_VERIFY}});
    const auto is_ok = [=] {
        std::ignore = host::bmic_write(BMIC_START_REBUILD, {});
        return host::sense_unit_status(unit).unit_status == VOL_OK;
    };
    if (eventually(is_ok, 600))
        return testing::AssertionSuccess();
    return testing::AssertionFailure() << "the volume stays " << host::find_volume(unit)->state_name() << '\n'
                                       << r.console("show bkgnd");
}

TEST(GeneratedCommands, HarmNoVolumeWhileTheControllerIsAtWork)
{
    for (const u64 seed : seeds(std::size(CIRCUMSTANCES))) {
        const std::vector<const circumstance *> works = circumstances_for(seed);
        std::string names;
        u32 module_bytes = 0;
        u64 blocks = 0;
        for (const circumstance *work : works) {
            names += std::string(" ") + work->name;
            module_bytes = std::max(module_bytes, work->module_bytes);
            blocks = std::max(blocks, work->blocks);
        }
        SCOPED_TRACE(command_to_repeat(seed) + names);
        rig r(machine_for(seed, seed % 2 ? board::split_6_4 : board::eight_port, module_bytes, blocks + 400));
        std::optional<known_volume> kept;
        EXPECT_TRUE(r.run_until_power_cut([&] {
            kept.emplace(level_for(seed), seed, blocks);
            kept->allow_changes();
            for (unsigned disk = 0; disk < 6; disk++)
                r.disk(disk).answer_late(seed % 8 * NS_PER_MS);
            command_generator source(seed, kept->protection(), make_other_volume());
            siege all(r, &*kept, source);
            const auto begin = [&] {
                for (const circumstance *work : works) {
                    try {
                        work->begin(r, *host::find_volume(kept->info().unit), source);
                    } catch (const host::management_error &) {
                    }
                }
            };
            all.send_bursts(12, begin);

            // A cut in the middle may cost a volume data that lacks a member, but no other.
            if (std::ranges::all_of(works, &circumstance::keeps_redundancy) && source.pick(2)) {
                const thread cutter("cutter", [&, delay = source.pick(2000)] { msleep(u32(delay)), r.cut_power(); });
                all.send_bursts(10, begin);
            }
            r.disk(1).on_command(nullptr);
            kept->rewrite(seed + 1);
            EXPECT_TRUE(ok(host::flush_volume(kept->info().unit)));
            r.cut_power();
        }));
        if (HasFailure())
            return;

        r.restart();
        EXPECT_TRUE(kept->is_unharmed()) << "after the power cut";
        EXPECT_TRUE(comes_to_rest(r, kept->info().unit));
        host::flush_cache();
        EXPECT_TRUE(kept->is_unharmed());
        EXPECT_TRUE(kept->is_redundant(reader_of(r)));
    }
}

}  // namespace
}  // namespace tarvo::test
