// All that the console lists, on every kind of machine, with arguments that make no sense, and after a lock-up.
#include "firmware/protocol/bmic/opcodes.h"
#include "firmware/protocol/devices/scsi.h"
#include "host/cache.h"
#include "tests/support/console_calls.h"
#include "tests/support/guarded_volume.h"
#include "tests/support/stored_record.h"

namespace tarvo::test {
namespace {

using machine::board;

constexpr machine::cache_module_options SMALL_MODULE = {.bytes = 8 * MiB};

// Each as the words that run it, gathered from the console's own listings.
std::vector<std::string> registered_commands(rig &r)
{
    // The names stand between the first line of the help and its hints. They are separated by
    // commas and white space, so without the commas a stream splits them.
    const std::string help = r.console("help");
    const size_t first = help.find('\n');
    std::string names = help.substr(first, help.find("Hints:") - first);
    std::erase(names, ',');
    std::istringstream words(names);

    std::vector<std::string> commands;
    for (std::string word; words >> word;) {
        // This runs the bare word. A group answers with its listing, but anything else is a
        // command by itself and has now been run once, before any test asks for it.
        const std::string listing = r.console(word);
        if (!listing.starts_with("Available Commands:")) {
            commands.push_back(word);
            continue;
        }
        std::istringstream lines(listing);
        // A listing line such as " show all : text" has its " : " at 9, so the 8 characters from 1
        // on give "show all". The lock-up command is left out, because a controller that it has
        // stopped would spoil all that is tried after it.
        for (std::string line; std::getline(lines, line);)
            if (line.starts_with(" " + word + " ") && !line.starts_with(" test lockup "))
                commands.push_back(line.substr(1, line.find(" : ") - 1));
    }
    return commands;
}

// "all" stands for a whole set, which has a test of its own and takes long.
bool prints_everything(const std::string &command)
{
    return command == "show all" || command == "show most" || command == "show sob_replay";
}

// What the command itself answers isn't judged, since a refusal is as good as a result. The
// controller has survived if the console still works out a sum afterwards, and the failure message
// names the line that was typed.
testing::AssertionResult survives(rig &r, const std::string &line)
{
    r.clear_log();
    r.console(line);
    return answers(r, "calc 6 * 7", "= 42(") << " after " << line;
}

TEST(EveryCommand, RunsOnEveryBoardWithAndWithoutVolumesAndCacheModule)
{
    for (const board kind : {board::split_6_4, board::eight_port, board::lone_ahci6}) {
        // Bit 0 stands for the volume and bit 1 for the cache module, so 2 is a machine with a
        // module but no volume, and 3 has both.
        for (const unsigned fitted : {0, 1, 2, 3}) {
            const bool with_volume = fitted & 1, with_module = fitted & 2;
            SCOPED_TRACE(testing::Message() << "board " << int(kind) << ", fitted " << fitted);
            rig r({.disks = 2,
                   .data_blocks = 2048,
                   .server = {.kind = kind, .cache_module = with_module ? std::optional(SMALL_MODULE) : std::nullopt}});
            if (with_volume)
                host::create_volume({.level = host::raid_level::raid1, .drives = {0, 1}});

            // The loop gives up at the first failure, because a dead console would fail every
            // command after it.
            for (const std::string &command : registered_commands(r))
                ASSERT_TRUE(prints_everything(command) || survives(r, command));
            EXPECT_TRUE(answers(r, "bmic all", "'bmic SENSE_DIAGS_OPTIONS'"));
            EXPECT_TRUE(answers(r, "ciss all unit=0", "'ciss CISS_REPORT_PHYS_LUNS'"));

            // A section that has lost its command would say so.
            const std::string all = r.console("show all -sob_replay");
            // The closing line proves that the run got to its end, which the absence of complaints
            // alone would not.
            EXPECT_TRUE(all.ends_with("### 'show all' done ###\n"));
            EXPECT_EQ(all.find("Available Commands"), all.npos);
            EXPECT_EQ(all.find("Unknown CLI command"), all.npos);
        }
    }
}

// The same two disks' worth of checks would pass on an idle controller, so the listings are asked
// for while requests are under way. Afterwards the settings, the cache's state and the data must
// be as before.
TEST(EveryCommand, ShowingEverythingUnderLoadChangesNothing)
{
    for (const bool cached : {false, true}) {
        guarded_volume r(RAID5, {.server = {.cache_module = cached ? std::optional(SMALL_MODULE) : std::nullopt}});
        if (cached)
            host::set_cache();
        // Three management replies are joined into one run of bytes, so that a single comparison
        // covers the configuration, the controller's parameters and the state of the unit.
        const auto settings = [] {
            bytes all;
            for (const u8 opcode : {BMIC_SENSE_CONFIG, BMIC_SENSE_CTLR_PARAMS, BMIC_SENSE_UNIT_STATUS})
                std::ranges::copy(host::bmic_read(opcode, 512).data, std::back_inserter(all));
            return all;
        };
        const bytes before = settings();

        // A disk that takes 2 ms for each answer keeps requests outstanding while the console
        // walks through its tables.
        r.disk(1).answer_late(2 * NS_PER_MS);
        r.start_load();
        for (const char *line : {"show all", "!show all", "bmic all", "bmic all count=8", "ciss all unit=0"}) {
            r.hurry_load(300);
            const std::string answer = r.console(line);
            for (const char *complaint : {"*** Lost", "*** Lock", "*** Bad", "***XRRAM"})
                EXPECT_EQ(answer.find(complaint), answer.npos) << line << ": " << complaint;
        }
        // The load has to end before the checks, which compare a state that must no longer move.
        r.stop_load();

        EXPECT_EQ(settings(), before);
        EXPECT_EQ(host::is_on(host::sense_cache()), cached);
        EXPECT_TRUE(r.reads_back());
        // With a cache, written data may not have reached the disks yet. It has to be flushed
        // before their redundancy can be judged.
        host::flush_cache();
        EXPECT_TRUE(r.is_redundant());
    }
}

// None of these names drive 0 or 1, or unit 0, unless it is taken for a number that it isn't.
constexpr const char *SENSELESS[] = {"",
                                     " 2",
                                     " 31 31",
                                     " 200",
                                     " 64 200 70000",
                                     " 0xffffffffffffffff",
                                     " 0x100000000 0x100000000 0x100000000",
                                     " xyz",
                                     " pattern=1 pdrive=xyz",
                                     " x \"y",
                                     " unit=0x100 block=0xffffffffffffffff count=0xffffffff"};

// Some of the arguments turn harmful only when they are cut short: 0x100000000 becomes 0 in 32
// bits, and unit=0x100 becomes unit 0 in 8. Others are no numbers at all, leave a quote open, or
// give more words than a command may expect.
TEST(EveryCommand, SenselessArgumentsHarmNeitherControllerNorVolume)
{
    for (const std::string context : {"", "!"}) {
        guarded_volume r(RAID1);
        // This makes the argument 2 name a drive that is really there, so a command gets past a
        // check for its presence.
        r.plug(2, r.new_disk());
        const std::vector<std::string> commands = registered_commands(r);
        // Guards against a change in the listings' format, with which the list would come out
        // short and the loop below would pass without trying much.
        ASSERT_GT(commands.size(), 150u);

        for (const std::string &command : commands) {
            // Only the plain form of "test sleep" is left out. With "!" in front it is run like
            // the others.
            if (prints_everything(command) || context + command == "test sleep")
                continue;
            for (const char *arguments : SENSELESS)
                ASSERT_TRUE(survives(r, context + command + arguments));
        }
        EXPECT_EQ(r.info().state, VOL_OK);
        EXPECT_TRUE(r.reads_back());
    }
}

// With sensible parameters these commands write and reset. What is tried here is that no handler trusts the console.
TEST(EveryCommand, NoManagementOrScsiCommandHangsOnSenselessParameters)
{
    for (const std::string set : {"bmic", "ciss"}) {
        guarded_volume r(RAID1);
        // The opcodes are taken from the set's own listing, so a newly listed command is tried
        // without a change here. The size check keeps an unreadable listing from passing as an
        // empty loop.
        const auto opcodes = rows_of<1>(r.console(set), " (0x%lx)");
        ASSERT_GT(opcodes.size(), 30u);
        for (const auto &[opcode] : opcodes) {
            if (set == "bmic" ? opcode == BMIC_RESET_CONTROLLER : opcode == SCSI_DROP_DEAD)
                continue;
            // The first three name unit 63, which this rig doesn't have. The last names the real
            // volume, but at the highest 64-bit block: adding the count of 1 gives 0, so a range
            // check that adds the two without care would let it through.
            for (const char *parameters : {" unit=63", " unit=63 count=0", " unit=63 pdrive=255 count=0xffffffff",
                                           " unit=0 block=0xffffffffffffffff count=1"})
                ASSERT_TRUE(survives(r, set + " " + std::to_string(opcode) + parameters));
        }
    }
}

TEST(EveryCommand, AnswersOrRefusesAfterALockUpInTheMiddleOfWrites)
{
    guarded_volume r(RAID5, {.server = {.cache_module = SMALL_MODULE}});
    host::set_cache();
    // Gathered while the controller still works, because gathering also runs commands.
    const std::vector<std::string> commands = registered_commands(r);
    r.console("log all");
    // Disks that take 20 ms for each answer make it likely that writes are under way when the
    // lock-up comes.
    r.disk(0).answer_late(20 * NS_PER_MS);
    r.expect_lockup();

    EXPECT_TRUE(r.run_until_power_cut([&] {
        // The writes go on until one fails, which the lock-up brings about, so the loop needs no
        // flag to end it.
        const thread traffic("traffic", [&] {
            while (r.write(7, 200))
                msleep(5);
        });
        r.console("test lockup int");
        // Commands may be typed only once the locked-up controller says that it is waiting for
        // input.
        EXPECT_TRUE(r.wait_for_log("Waiting for CLI input...", 5));

        std::atomic<unsigned> disk_commands{0};
        for (unsigned bay = 0; bay < RAID5.drives; bay++)
            r.disk(bay).on_command([&](const machine::ata_command &) { return disk_commands++, machine::fault{}; });
        // Commands that were already on their way get two seconds to reach the disks. Only then is
        // the count set to 0, so whatever is counted from here on was sent by the locked-up
        // controller.
        msleep(2000);
        disk_commands = 0;

        // The commands that print everything are run only without arguments. Here no argument is
        // held back for fear of harm, as " 0" and " remove 1" show, because nothing may reach the
        // disks any more.
        for (const std::string &command : commands)
            for (const char *arguments : {"", " 0", " 0 1", " 0 1 1", " all", " remove 1", " 64 200 70000", " x \"y"})
                EXPECT_TRUE((prints_everything(command) && *arguments) || survives(r, command + arguments));
        EXPECT_EQ(disk_commands, 0u);
        // The handlers hold a reference to disk_commands, which ends with this scope, so they have
        // to go first.
        for (unsigned bay = 0; bay < RAID5.drives; bay++)
            r.disk(bay).on_command(nullptr);
        // Ends the run that run_until_power_cut waits for. The boot below then has to find the
        // volume's data intact, even what was in the cache.
        r.cut_power();
    }));
    r.boot();
    EXPECT_TRUE(r.reads_back());
}

}  // namespace
}  // namespace tarvo::test
