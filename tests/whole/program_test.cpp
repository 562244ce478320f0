// The program as a user meets it: started from a shell, in a folder of its own.
#include <fcntl.h>
#include <fstream>
#include <regex>
#include <sstream>
#include <sys/wait.h>

#include "firmware/entry_points.h"
#include "host/module_path.h"
#include "machine/microcode.h"
#include "tests/support/rig.h"
#include "tests/support/scratch_folder.h"

namespace tarvo::test {
namespace {

namespace fs = std::filesystem;

struct shell_result {
    int status;
    std::string out;
    std::string err;
};

std::string text_of(const std::string &path)
{
    std::ostringstream text;
    text << std::ifstream(path).rdbuf();
    return text.str();
}

std::string beside_us(const char *name)
{
    return fs::path(host::module_path()).replace_filename(name);
}

testing::AssertionResult matches(const std::string &text, const std::string &pattern)
{
    if (std::regex_search(text, std::regex(pattern)))
        return testing::AssertionSuccess();
    return testing::AssertionFailure() << "no /" << pattern << "/ in:\n" << text;
}

// Any number of whole lines, as few as will do.
const std::string LINES = "(.*\n)*?";

// Commands, each with the pattern of its answer.
using dialogue = std::vector<std::pair<std::string, std::string>>;

class Program : public testing::Test {
protected:
    Program() { fs::create_symlink(beside_us("tarvo"), folder / "run"); }

    shell_result shell(const std::string &script, const std::string &input = "")
    {
        std::ofstream(folder / ".script") << script << "\n";
        std::ofstream(folder / ".in") << input;
        const int status = system(("cd " + folder.path() + " && timeout 600 bash .script <.in >.out 2>.err").c_str());
        return {WEXITSTATUS(status), text_of(folder / ".out"), text_of(folder / ".err")};
    }

    shell_result expect_dialogue(const std::string &call, const dialogue &commands)
    {
        std::string input, pattern;
        for (const auto &[command, answer] : commands) {
            input += command + "\n";
            pattern += answer + "\n";
        }
        const shell_result result = shell(call, input);
        EXPECT_TRUE(matches(result.out, "^" + pattern + "$"));
        return result;
    }

    scratch_folder folder;
};

// One line typed at the shell, with what is typed into it and what it shows.
struct readme_step {
    std::string command;
    std::string input;
    std::string pattern;
};

// In the output that the README shows, "..." stands for whatever differs from run to run, and alone for any lines.
std::vector<readme_step> steps_of(const std::string &readme)
{
    std::vector<readme_step> steps;
    std::istringstream lines(readme);
    bool inside = false;
    for (std::string line; std::getline(lines, line);) {
        if (line.starts_with("```"))
            inside = line == "```console";
        else if (inside && line.starts_with("$ "))
            steps.push_back({line.substr(2)});
        else if (inside && line.starts_with("tarvo> "))
            steps.back().input += line == "tarvo> ^D" ? "" : line.substr(7) + "\n";
        else if (inside)
            steps.back().pattern +=
                line == "..." ? LINES : std::regex_replace(line, std::regex(R"(\.\.\.)"), ".*") + "\n";
    }
    return steps;
}

TEST_F(Program, TheReadmeWorksAsItStands)
{
    const std::vector<readme_step> steps = steps_of(text_of(beside_us("README.md")));
    ASSERT_GE(steps.size(), 3u);

    // One shell types them all, since a step may go on with what another has left there.
    const auto file = [&](size_t step, const char *which) { return folder / (std::to_string(step) + which); };
    std::string script;
    for (size_t i = 0; i < steps.size(); i++) {
        std::ofstream(file(i, ".in")) << steps[i].input;
        script += "{ " + steps[i].command + "\n} <" + file(i, ".in") + " >" + file(i, ".out") + "\n";
    }
    const shell_result result = shell(script);

    for (size_t i = 0; i < steps.size(); i++)
        ASSERT_TRUE(matches(text_of(file(i, ".out")), "^" + steps[i].pattern + "$")) << steps[i].command << "\n"
                                                                                     << result.err;
}

// A striped, a mirrored and a parity volume with a spare, each with the numbers from 1 to 3000.
TEST_F(Program, DisksFromBeforeTheCacheModuleLoadWithTheirData)
{
    const shell_result result = shell("tar --xattrs -xzf '" + beside_us("old-disks.tar.gz") + R"(' && seq 3000 >numbers
        ./run --dir old-disks devices 'read U00 100 28 a' 'read U01 200 28 b' 'read U02 33 28 c' | grep U0
        for each in a b c; do cmp -n 13893 numbers $each || exit 2; done)");
    EXPECT_EQ(result.status, 0) << result.err;
    EXPECT_TRUE(matches(result.out, "^U00 .* 800 .* 0 +OK +D000,D001\nU01 .* 400 .* 1 +OK +D000,D001\n"
                                    "U02 .* 900 .* 5 +OK +D000,D001,D002 spare=D003\n$"));
}

// The disks have the numbers from 1 on, and the module those from 3001. A half of the mirror was away when it got them.
TEST_F(Program, PostedWritesFromBeforeRecordsToldOfWritesReachTheirDisks)
{
    const shell_result result =
        shell("tar --xattrs -xzf '" + beside_us("old-module.tar.gz") + R"(' && seq 3001 6000 >numbers
        ./run --dir old-module 'wait U00 OK' 'pull 0' 'read U00 0 28 a' 'read U01 0 28 b' >log
        for each in a b; do cmp -n 14336 numbers $each || exit 2; done)");
    EXPECT_EQ(result.status, 0) << result.err;
}

TEST_F(Program, ABadCallIsRefusedWithItsReasonAndHarmsNoImage)
{
    ASSERT_EQ(shell("truncate -s 64M a.img && truncate -s 32M small.img && ln a.img same.img").status, 0);
    const std::pair<const char *, const char *> calls[] = {
        {"./run --disk missing.img help", "missing.img: No such file"},
        {"./run --disk small.img help", "small.img is too small"},
        {"./run --disk a.img --disk same.img help", "named twice"},
        {"flock a.img ./run --disk a.img help", "in use by another tarvo"},
        {"mkdir -p odd/local.nvram && ./run --dir odd --disk a.img help", "local.nvram: Is a directory"},
        {"mkdir taken && flock taken ./run --dir taken --disk a.img help", "taken: in use by another tarvo"},
        {"ulimit -f 1; ./run --dir full --disk a.img help", "nvram: (File too large|No space left)"},
        {"ulimit -f 65536; ./run --dir small --cache-module --disk a.img help", "cache-module.memory: File too large"},
        {"mkdir short && truncate -s 9M short/1.img && ./run --dir short help", "too small.* D001 .* empty bay"},
        {"./run --board 12 help", "unknown board"},
        {"./run --size 1M help", "too small"},
        {"./run --size lots help", "not a size"},
        {"./run --dir", "needs a value"},
        {"./run --board ahci6 $(printf -- '--disk %s ' 1 2 3 4 5 6 7)", "at most 6 disks"},
    };
    for (const auto &[call, reason] : calls) {
        const shell_result result = shell(call);
        EXPECT_EQ(result.status, 1) << call;
        EXPECT_TRUE(matches(result.err, std::string("error: .*") + reason));
    }
    EXPECT_FALSE(fs::exists(folder / "small/cache-module.state")) << "the next start would look for the module";

    EXPECT_EQ(shell("./run --size 40M help && ./run --size 34M help").status, 0);
    EXPECT_EQ(fs::file_size(folder / "disks/0.img"), 40 * MiB);
}

// Both disks of the mirror are replaced, and the program is killed as soon as it has answered. While the module is
// unloaded, no disk takes time to settle.
TEST_F(Program, TheNextStartFindsEveryDiskInTheBayWhereTheLastOneLeftIt)
{
    const shell_result result = shell(R"(
        head -c 1M /dev/urandom >old && head -c 1M /dev/urandom >new && mkdir apart && truncate -s 40M apart/{a,b}.img
        ./run --size 40M 'create 1 0 1' 'write U00 0 old' || exit 2
        cd apart
        coproc { exec ../run --dir ../disks; }
        for command in 'pull 0' unload 'plug 0 a.img' load 'wait U00 OK' 'pull 1' unload 'plug 1 b.img' load \
                       'wait U00 OK' 'write U00 0 ../new' unload 'pull 3' 'pull 2' 'plug 2 ../disks/3.img'; do
            echo "$command" >&${COPROC[1]}
            until [ "$line" = ok ]; do read -r line <&${COPROC[0]} && [[ $line != error* ]] || exit 3; done
            line=
        done
        kill -KILL $COPROC_PID
        wait $COPROC_PID
        cd ..
        ./run 'read U00 0 2048 back' 'detail 2' 'detail 3'; cmp new back || exit 4
        ./run --disk disks/0.img --disk disks/1.img 'read U00 0 2048 back' && cmp old back || exit 5
        rm disks/0-a.img && ./run devices unload 'plug 0 apart/a.img' 'plug 3 disks/2.img' || exit 6
        ./run 'detail 0' 'detail 3')");
    EXPECT_EQ(result.status, 0) << result.err;
    EXPECT_TRUE(matches(result.out, "image +disks/3.img\n" + LINES + "error: there is no disk in D003\n" + LINES +
                                        "U00 .* DEGRADED .*failed=D000\n" + LINES + "image +disks/0-a.img\n" + LINES +
                                        "image +disks/2.img\n"));
    EXPECT_TRUE(matches(result.err, "a.img is missing: D000 is an empty bay"));
}

// Also one that was plugged in from elsewhere, whatever becomes of that file and of the place where the machine was.
TEST_F(Program, AMachineHasItsDisksWhereverItIsMovedOrCopied)
{
    const shell_result result = shell(R"(
        head -c 1M /dev/urandom >old && head -c 1M /dev/urandom >new && truncate -s 40M 'a b.img'
        ./run --size 40M unload 'pull 1' 'plug 1 "a b.img"' load 'create 0 0 1' 'write U00 0 old' >/dev/null || exit 2
        cp -r disks copy && ./run 'write U00 0 new' && mv disks moved && rm a* && truncate -s 40M 'a b.img'
        ./run --size 40M unload 'pull 1' 'plug 1 "a b.img"' load 'create 0 0 1' 'write U00 0 old' >/dev/null || exit 3
        ./run --dir copy 'read U00 0 2048 back' && cmp old back || exit 4
        cd moved && ../run --dir . 'read U00 0 2048 ../back' && cmp ../new ../back)");
    EXPECT_EQ(result.status, 0) << result.err;
}

TEST_F(Program, ABackupThatIsPutBackOverTheFolderHasItsOwnDisksInTheBays)
{
    const shell_result result = shell(R"(
        head -c 1M /dev/urandom >old && truncate -s 40M new.img
        ./run --size 40M 'create 1 0 1' 'write U00 0 old' && cp -r disks backup || exit 2
        ./run unload 'pull 1' 'plug 1 new.img' load 'wait U00 OK' 'write U00 0 .in' || exit 3
        mv backup/* disks && ./run 'wait U00 OK 0' 'read U00 0 2048 back' && cmp old back)");
    EXPECT_EQ(result.status, 0) << result.out << result.err;
}

// It stood in `bays` with the way from the folder to it.
TEST_F(Program, ADiskThatAnEarlierVersionLeftElsewhereIsInTheFolderAfterAStart)
{
    const shell_result result = shell(R"(
        ./run --size 40M 'create 0 0 1' && mv disks/1.img new.img && mv disks moved || exit 2
        echo "1 holds \"$PWD/disks/../new.img\"" >moved/bays && ./run --dir moved 'wait U00 OK 0' || exit 3
        rm new.img && ./run --dir moved 'wait U00 OK 0')");
    EXPECT_EQ(result.status, 0) << result.out << result.err;
}

// A note on it tells whose it is. Where none can be kept, no machine takes it.
TEST_F(Program, ADiskOnAnotherFileSystemStaysWithItsMachine)
{
    const shell_result result = shell(R"(
        for place in /var/tmp /dev/shm; do [ $(stat -c %d $place) = $(stat -c %d .) ] || break; done
        new=$(mktemp -p $place) && trap 'rm $new' EXIT && truncate -s 40M $new || exit 2
        ./run --size 40M unload "plug 4 $new" >said ||
            { grep 'copy it into disks first' said && ! ./run 'detail 4'; exit; }
        ./run 'create 1 0 4' && mv disks moved && ./run --dir moved 'wait U00 OK 0' && cp -r moved copy || exit 3
        ./run --dir copy 'wait U00 DEGRADED 0' 2>said && ./run --dir moved 'wait U00 OK 0' || exit 4
        grep 'belongs to .*/moved, another machine: D004 is an empty bay' said || exit 5
        rm -r moved && mv copy moved && ./run --dir moved 'wait U00 OK')");
    EXPECT_EQ(result.status, 0) << result.out << result.err;
}

// Whoever lends a disk without a `pull` has it in both machines.
TEST_F(Program, ALentDiskStaysWithTheOtherMachineWhereverThatIs)
{
    const shell_result result = shell(R"(
        head -c 1M /dev/urandom >data && truncate -s 40M new.img && ./run --size 40M unload 'plug 4 new.img' || exit 2
        ./run --dir other --size 40M unload 'plug 4 new.img' load 'create 0 0 4' 'write U00 0 data' || exit 3
        mv other renamed; ./run 'detail 4' 2>said; grep 'belongs to .*/other, another machine: D004' said || exit 4
        mkdir moved; mv renamed/* moved; rmdir renamed; mv moved/0.img new.img; ./run 'detail 4' && exit 5
        ./run --dir moved 'wait U00 FAILED 0' && mv new.img moved/0.img || exit 6
        ./run --dir moved 'read U00 0 2048 back' unload 'pull 4' && cmp data back || exit 7
        ./run 'detail 4' 2>said; grep 'belongs to .*/moved, another machine: D004' said)");
    EXPECT_EQ(result.status, 0) << result.out << result.err;
}

TEST_F(Program, AnImageIsTheMachinesByWhicheverNameAndInWhicheverBay)
{
    const shell_result result = shell(R"(
        truncate -s 40M new.img && ./run --size 40M 'create 0 0' unload 'plug 4 new.img' 'pull 4' || exit 2
        ./run 'read U00 0 1 new.img'; ./run unload 'plug 5 new.img' || exit 3
        ./run 'detail 5' unload 'pull 5' 'plug 4' 2>said && ! grep 'was pulled' said)");
    EXPECT_EQ(result.status, 0) << result.out;
    EXPECT_TRUE(matches(result.out, "\nerror: new.img belongs to the machine.*\n" + LINES + "image +disks/4-new.img"));
}

// What a program leaves that is killed while it makes them.
constexpr char KILL_DURING_FIRST_IMAGES[] = "mkdir disks && truncate -s 40M disks/unfinished && touch disks/1.img";

TEST_F(Program, TheFirstImagesAreMadeToTheEnd)
{
    const shell_result result = shell(std::string(KILL_DURING_FIRST_IMAGES) + R"(
        ./run --size 40M 'create 5 0 1 2 3' && rm disks/3.img && ./run 'wait U00 DEGRADED')");
    EXPECT_EQ(result.status, 0) << result.err;
}

TEST_F(Program, AMachineIsPutWhereTheFirstImagesWereNotMade)
{
    for (const std::string mishap : {KILL_DURING_FIRST_IMAGES, "(ulimit -f 65536; ! ./run --size 100M)"}) {
        const shell_result result = shell("rm -rf disks new.img; " + mishap + R"( || exit 2
            truncate -s 40M new.img
            ./run --dir backup --size 40M unload 'plug 4 new.img' load 'create 1 0 4' && rm backup/3.img || exit 3
            mv backup/* disks && ./run 'wait U00 OK 0' && [ ! -e disks/3.img ])");
        EXPECT_EQ(result.status, 0) << mishap << result.out << result.err;
    }
}

TEST_F(Program, ADiskThatWasCutShortIsNotPluggedInAgain)
{
    const shell_result result = shell(R"(
        (echo 'create 1 0 1'; echo 'pull 1'
         until grep -qzP 'ok\nok' log; do sleep 0.1; done
         truncate -s 0 disks/1.img; truncate -s 40M mended.img
         printf '%s\n' 'plug 1' devices 'plug 1 mended.img' 'wait U00 OK') | ./run --size 40M >log; cat log)");
    EXPECT_TRUE(matches(result.out, "error: disks/1.img was cut short while it was in use: plug in a mended copy\n" +
                                        LINES + "U00 .*DEGRADED .*\n" + LINES + "ok\nok\nok\n$"));
}

TEST_F(Program, ClosedStandardStreamsHarmNoImageAndEndTheInput)
{
    const shell_result result = shell(R"(seq 9 >numbers && ./run --size 40M 'create 0 0' 'write U00 0 numbers' || exit 9
        ./run help <&- >&- 2>&- && exit 8
        ./run 'read U00 0 1 found' && cmp -n 18 numbers found || exit 7
        timeout 60 ./run <&-)");
    EXPECT_EQ(result.status, 0) << result.out << result.err;
}

TEST_F(Program, AFailedCommandSaysWhyAndLaterOnesStillRun)
{
    const dialogue commands = {
        {"cache on", "error: the cache is off until there is a volume"},
        {"create 0 0 blocks=2048", "U00\nok"},
        {"console show ris_priority", " +rebuild_priority=64\n +expand_priority=64\nok"},
        {"frobnicate", "error: unknown command .*"},
        {"create 10 1 2", "error: LEVEL .* 1 \\(1\\+0 on four disks .*"},
        {"create 5 1 2", "error: .*RAID 5 needs at least three disks"},
        {"create 1 1 9", "error: .*no disk in service in D009"},
        {"create 1 1 2 strip=3", "error: .*power of two, in RAID 5 up to 512"},
        {"create 1 1 2 blocks=999999", "error: .*not that much room on these disks in one piece"},
        {"create 1 1 2 spare=0", "error: .*D000 can't be a member of one volume and a spare of another"},
        {"spare U00 3", "error: .*RAID 0 has no use for a spare"},
        {"accept U00", "error: U00 is OK, not FAILED"},
        {"console frobnicate", ".*\nerror: the console has no such command.*"},
        {"console ris frobnicate", "(.*\n)+?error: the console has no such command.*"},
        {"scsi controller 27 5 0 0 0 0 e0 0 0 0", "status 02\n.*\n.*\nerror: the command could not be carried out.*"},
        {"read U00 0 1 disks/1.img", "error: .* belongs to the machine.*"},
        {"read U00 0 1 disks/local.nvram", "error: .* belongs to the machine.*"},
        {"read U00 0 1 disks/5.img", "error: .* belongs to the machine.*"},
        {"read U00 0 1 .out", "error: .*own output goes there.*"},
        {"read U00 2048 1 data", "error: out of range.*"},
        {"read U01 0 1 data", "error: U01: no such volume"},
        {"write U00 0 missing", "error: missing: No such file.*"},
        {"scsi U00 zz", "error: the CDB .*"},
        {"scsi U00 25 0 0 0 0 0 0 0 0 0 in 8", "status 00\nresidual 0\n00 00 07 ff 00 00 02 00\nok"},
        {"scsi U00 28 0 0 1 0 0 0 0 1 0 in 512",
         "status 02\nsense 70 00 05 .*\nresidual \\d+\nerror: illegal request, logical block.*"},
        {"scsi D001 12 1 0 0 60 0 in 96", "status 00\nresidual 88\n00 00 00 04 00 80 83 89\nok"},
        {"ciss 0000000000000000 c2 0 0 0 0 0 0 0 0 10 0 0 in 16",
         "status 00\nresidual 0\n00 00 00 08 .* 00 00 00 40 00 00 00 00\nok"},
        {"wait U00 degraded 0", "error: after 0 s U00 is OK"},
        {"pull 7", "error: there is no disk in D007"},
        {"plug 5 disks/0.img", "error: .*named twice.*"},
        {"damage 0 5", "ok"},
        {"read U00 0 8 data", "error: block 5 can't be read, and data has zeros there"},
        {"unload", "ok"},
        {"devices", "error: .*not loaded.*"},
        {"load", "ok"},
        {"delete U00", "ok"},
        {"delete U00", "error: there is no volume U00"},
    };
    const shell_result result = expect_dialogue("./run --size 40M", commands);
    EXPECT_EQ(result.status, 1);
    EXPECT_EQ(fs::file_size(folder / "disks/1.img"), 40 * MiB);
}

// The script reads each answer before it goes on, so it would hang on output that isn't flushed.
TEST_F(Program, ASignalUnloadsTheModuleInOrderAndAKillLosesNothingThatWasWritten)
{
    const shell_result result = shell(R"(
        head -c 300000 /dev/urandom >data
        for signal in TERM KILL; do
            coproc { exec ./run --dir $signal --size 40M; }
            for command in 'create 1 0 1' 'write U00 3 data'; do
                echo "$command" >&${COPROC[1]}
                until [ "$line" = ok ]; do read -r line <&${COPROC[0]} || exit 2; done
                line=
            done
            kill -$signal $COPROC_PID
            wait $COPROC_PID && exit 4
            ./run --dir $signal 'read U00 3 586 back' && cmp -n 300000 data back || exit 3
        done
        grep -c 'free_os_resources: exiting' {TERM,KILL}/kernel.log)");
    EXPECT_EQ(result.out, "ok\nok\nTERM/kernel.log:2\nKILL/kernel.log:1\n") << result.err;
}

// The settings have the cache hold its dirty lines, so the kill finds the data nowhere else. Whoever still looks at the
// killed program's memory keeps the lock of that file.
TEST_F(Program, AKillLosesNothingThatOnlyTheCacheModuleHad)
{
    const shell_result result = shell(R"(
        head -c 307200 /dev/urandom >data
        { head -c 24 /dev/zero; printf '\x20\0\0\0\0\x04\0\0'; } >settings
        coproc { exec ./run --cache-module --size 40M; }
        for command in 'create 1 0 1' 'scsi controller 27 0 0 0 0 0 c0 0 20 0 out settings' 'write U00 0 data'; do
            echo "$command" >&${COPROC[1]}
            until [ "$line" = ok ]; do read -r line <&${COPROC[0]} && [[ $line != error* ]] || exit 2; done
            line=
        done
        kill -KILL $COPROC_PID
        wait $COPROC_PID
        cmp -s -n 512 data disks/0.img && exit 3
        flock disks/cache-module.memory ./run 'read U00 0 600 back' && cmp data back && cmp -n 307200 data disks/0.img && cmp -n 307200 data disks/1.img)");
    EXPECT_EQ(result.status, 0) << result.out;
}

// Only a drain flushes lines once the scsi command has set 0x400 in `more_cache_cfg_flags`, so the kill finds them
// dirty.
constexpr char KILL_WITH_DIRTY_LINES[] = R"(
    head -c 300000 /dev/urandom >old && head -c 300000 /dev/urandom >new
    { head -c 24 /dev/zero; printf '\x20\0\0\0\0\x04\0\0'; } >lazy
    coproc { exec ./run --size 40M --cache-module; }
    for command in 'create 5 0 1 2' 'write U00 3 old' 'scsi controller 27 0 0 0 0 0 c0 0 20 0 out lazy' \
                   'write U00 3 new' devices; do
        echo "$command" >&${COPROC[1]}
        until [ "$line" = ok ]; do
            read -r line <&${COPROC[0]} && [[ $line != error* ]] || exit 2
            echo "$line" | grep cache
        done
        line=
    done
    kill -KILL $COPROC_PID
    wait $COPROC_PID
)";

// Between the kill and the last `devices`, a machine without a cache module starts on the disks and saves the
// configuration.
TEST_F(Program, DevicesShowsWhatIsDirtyBeforeAndAfterAKill)
{
    const shell_result result = shell(std::string(KILL_WITH_DIRTY_LINES) + R"(
        mkdir elsewhere && mv disks/*.img elsewhere && ./run --dir elsewhere proc >/dev/null || exit 2
        mv elsewhere/*.img disks && ./run --board ahci6 proc 2>&1 | grep -q 'would lose' || exit 3
        ./run devices 'read U00 3 586 back' | grep cache && cmp -n 300000 new back)");
    EXPECT_EQ(result.status, 0);
    EXPECT_EQ(result.out, "The cache of 288 MiB is on with write-back; 304 KiB are dirty.\n"
                          "The cache of 288 MiB is on with write-back; 0 KiB are dirty.\n");
}

// The state file begins with the boot of the host that has it in use.
TEST_F(Program, AModuleFileThatIsCutShortOrWasLeftByACrashedHostIsAFailedBackup)
{
    for (const char *mishap : {"truncate -s 200M disks/cache-module.memory",
                               "printf x | dd of=disks/cache-module.state conv=notrunc status=none"}) {
        const shell_result result = shell("rm -rf disks" + std::string(KILL_WITH_DIRTY_LINES) + mishap + R"(
            ./run 'read U00 3 586 back' devices unload load 'expand U00 strip=64' | grep cache
            ./run devices 'cache on' devices | grep cache && cmp -n 300000 old back)");
        const std::string loss = "Writes that were only in the cache are lost.*\n";
        const std::string trouble = ".*a backup has failed .code 27., until 'cache on'.*\n" + loss;
        EXPECT_EQ(result.status, 0);
        EXPECT_TRUE(matches(result.out, "^.* 304 KiB are dirty.\n" + trouble + loss + "error: .* until 'cache on'\n" +
                                            trouble + "The cache .* is on with write-back.*\n$"));
        EXPECT_TRUE(matches(result.err, "\n" + loss));
    }
}

TEST_F(Program, AFirstVolumeOnOtherDisksDoesNotCostWhatTheModuleHolds)
{
    const shell_result result = shell(std::string(KILL_WITH_DIRTY_LINES) + R"(
        truncate -s 40M other.img
        ./run --disk other.img 'create 0 0' 'cache on' | grep cache
        cp -r disks replaced && ./run --dir replaced --disk other.img 'cache on force' >/dev/null &&
            ./run --dir replaced --disk other.img devices | grep cache
        ./run 'read U00 3 586 back' >/dev/null && cmp -n 300000 new back)");
    EXPECT_EQ(result.status, 0);
    EXPECT_TRUE(matches(result.out, "\nerror: the cache is off: it holds writes to disks that aren't here.*force.*\n"
                                    "The cache .* is on with write-back"));
}

// The first run ends right after the command, and the second is killed as soon as the controller is up. The images have
// all their room by then, where that can be told.
TEST_F(Program, AVolumeIsExpandedAcrossTheEndOfTheProgramAndAKill)
{
    const shell_result result = shell(R"(
        head -c 24M /dev/urandom >data
        ./run --cache-module --size 56M 'create 1 0 1' 'write U00 0 data' 'expand U00 5 +2 +3 strip=4' || exit 2
        [[ $(stat -fc %T .) != ext* ]] || [ $(stat -c %b disks/3.img) -ge 114688 ] || exit 3
        coproc { exec ./run; }
        echo devices >&${COPROC[1]}
        until [[ $line = U00* ]]; do read -r line <&${COPROC[0]} || exit 2; done
        kill -KILL $COPROC_PID
        wait $COPROC_PID
        echo "$line"
        ./run 'wait U00 OK' devices 'pull 0' 'read U00 0 49152 back' && cmp data back)");
    EXPECT_EQ(result.status, 0) << result.out;
    EXPECT_TRUE(matches(result.out, "U00 +volume +147456 .* 5 +OK +D000,D001,D002,D003\n"));
}

// One volume is half moved, and the other is next.
TEST_F(Program, MovesThatLackTheirCacheModuleAreNotWaitedFor)
{
    const shell_result result = shell(R"(
        head -c 200M /dev/urandom >data
        ./run --cache-module --size 280M 'create 1 0 1' 'create 0 2' 'write U00 0 data' \
              'expand U00 0 strip=4 force' 'expand U01 +3' 'wait U00 EXPANDING' >/dev/null &&
            rm disks/cache-module.* || exit 2
        cp -a disks other
        ./run 'detail U00' 'detail U01' 'delete U00' 'detail U01' 'wait U01 OK'
        ./run --dir other --cache-module 'detail U00' 'detail U01' 'wait U01 OK'
        ./run --dir other 'delete U00' 'wait U01 OK')");
    EXPECT_EQ(result.status, 0) << result.err;
    EXPECT_TRUE(matches(result.out, "^state +FAILED\n" + LINES + "to do +It was being moved, .*\nok\n" +
                                        "state +NEEDS_EXPAND\n" + LINES + "to do +.* until U00 is right .*\nok\nok\n" +
                                        "state +NEEDS_EXPAND\n" + LINES + "to do +Its move waits for .*\nok\n" +
                                        "error: U01 is NEEDS_EXPAND until there is a cache module; .*\n" +
                                        "state +FAILED\n" + LINES + "to do +It was being moved, .*\nok\n" +
                                        "state +NOT_AVAILABLE\n" + LINES + "to do +.* until U00 is right .*\nok\n" +
                                        "error: U01 is NOT_AVAILABLE; .*\nok\nok\n$"));
}

// The writes are posted, and kept from the disks until they are needed there.
TEST_F(Program, WhatHoldsUpAMoveIsNamedAndCostsNobodyTheCache)
{
    ASSERT_EQ(shell("head -c 4096 /dev/urandom >data").status, 0);
    expect_dialogue("./run --size 40M --cache-module",
                    {
                        {"create 0 0", "U00\nok"},
                        {"create 0 1", "U01\nok"},
                        {"console set more_cache_cfg_flags 0x400", ".*\nok"},
                        {"write U00 0 data", "ok"},
                        {"pull 0", "ok"},
                        {"expand U01 +2", "ok"},
                        {"wait U01 OK", "error: U01 is NEEDS_EXPAND until the cache module .*"},
                        {"detail U01", LINES + "to do +Its move waits .* a FAILED volume: .*\nok"},
                        {"devices", LINES + "The cache .* is on with write-back; 16 KiB are dirty.\n" + LINES + "ok"},
                        {"plug 0", "ok"},
                        {"accept U00", "ok"},
                        {"wait U01 OK", "ok"},
                        {"read U00 0 8 back", "ok"},
                        {"erase 3", ".*\nok"},
                        {"expand U01 strip=64", "ok"},
                        {"devices", LINES + "U01 +volume +32768 .*\n" + LINES + "ok"},
                        {"detail U01", LINES + "state +NEEDS_EXPAND until D003 is erased\n" + LINES + "ok"},
                        {"erase 3 clear", "ok"},
                        {"wait U01 OK", "ok"},
                        {"erase 3", ".*\nok"},
                        {"expand U01 +3", "error: D003 is being erased.*"},
                        {"expand U01 +3 force", "ok"},
                        {"wait U01 OK", "ok"},
                    });
    EXPECT_EQ(shell("cmp data back").status, 0);
}

// Nothing of the first move is in the module yet when the host goes down.
TEST_F(Program, AMoveThatWaitsForTheCacheAfterACrashSaysSo)
{
    ASSERT_EQ(shell("./run --size 40M --cache-module 'create 1 0 1 blocks=2048' 'erase 3' 'expand U00 strip=64' &&"
                    "printf x | dd of=disks/cache-module.state conv=notrunc status=none")
                  .status,
              0);
    expect_dialogue("./run", {
                                 {"wait U00 OK", "error: U00 is NEEDS_EXPAND until 'cache on'; .*"},
                                 {"detail U00", LINES + "to do .* until 'cache on'.\nok"},
                                 {"erase 3 clear", "ok"},
                                 {"cache on", "ok"},
                                 {"wait U00 OK", "ok"},
                                 {"devices", LINES + "U00 +volume +2048 .*\n" + LINES + "ok"},
                                 {"expand U00 strip=64", "error: U00 has strips of that size already"},
                                 {"expand U00 0", "error: at level 0 U00 is lost with any .*'force'.*"},
                             });
}

// No file system has that much. Of the first volume's disks only a part is used.
TEST_F(Program, AVolumeIsNotMovedWithoutRoomForItsImages)
{
    const shell_result result = shell(R"(
        ./run --size 8T --cache-module 'create 1 0 1 blocks=2048' 'expand U00 strip=64' 2>&1 | grep room && exit 2
        ./run 'erase 3' 'erase 3 clear' 2>&1 | grep -q 'more than there is room' || exit 3
        ./run 'delete U00' 'create 1 0 1' 'expand U00 +2 +3'; ./run 'expand U00 +2 +3 force')");
    EXPECT_EQ(result.status, 0);
    EXPECT_TRUE(matches(result.out, "\nerror: .* by [\\d.]+TiB more than there is room for, .*'force'.*\nok\n$"));
    EXPECT_TRUE(matches(result.err, "^The disks' images can grow by [\\d.]+TiB more than"));
}

// The limit lies before the place of the first copy in the module's third file.
TEST_F(Program, AMoveThatACrashWouldCostSaysSoOnce)
{
    const shell_result result = shell(R"(
        head -c 20M /dev/urandom >data
        ./run --size 60M --cache-module 'create 1 0 1' 'write U00 0 data' || exit 2
        coproc { exec ./run; }
        say() {
            echo "$1" >&${COPROC[1]}
            until read -r line <&${COPROC[0]} || exit 3; [[ $line = ok || $line = error* ]]; do :; done
            echo "$line"
        }
        say proc
        prlimit --pid $COPROC_PID --fsize=$((100 << 20)):
        say 'expand U00 +2 +3'; say 'wait U00 OK'; say 'read U00 0 40960 back'
        cmp data back)");
    EXPECT_EQ(result.status, 0) << result.out;
    EXPECT_EQ(result.out, "U00\nok\nok\nok\nok\nok\nok\n");
    const std::string warning = "A crash of the host would now cost the volume that is being moved: File too large\n";
    EXPECT_TRUE(matches(result.err, warning));
    EXPECT_FALSE(matches(result.err, warning + LINES + warning));
}

TEST_F(Program, AHalfMovedVolumeAsksForItsMissingDisksAndGoesOnWithThem)
{
    const shell_result result = shell(R"(
        head -c 56M /dev/urandom >data
        ./run --cache-module --size 60M 'create 5 0 1 2' 'write U00 0 data' 'expand U00 +3' || exit 2
        mkdir out && mv disks/[01].img out && ./run 'detail U00' && mv out/* disks || exit 3
        ./run 'wait U00 OK' 'read U00 0 114688 back' && cmp data back)");
    EXPECT_EQ(result.status, 0) << result.err;
    EXPECT_TRUE(matches(result.out, "\nto do +'unload', put D000,D001 back, and 'load'\\."));
}

TEST_F(Program, WithoutTheCacheModuleAVolumeOnlyGrowsInPlace)
{
    ASSERT_EQ(shell("head -c 4096 /dev/urandom >data").status, 0);
    expect_dialogue("./run --size 40M", {
                                            {"create 1 0 1 blocks=2048", "U00\nok"},
                                            {"create 0 0 blocks=2048", "U01\nok"},
                                            {"write U01 0 data", "ok"},
                                            {"expand U00 0", "error: without a cache module .*"},
                                            {"expand U00 0 force", "error: without a cache module .*"},
                                            {"expand U01 +2", "error: without a cache module .*"},
                                            {"expand U01 strip=16", "error: without a cache module .*"},
                                            {"expand U01 +0", "error: D000 is a member of U01 already"},
                                            {"expand U01 blocks=1024", "error: a volume can't shrink"},
                                            {"expand U00 blocks=4096", "error: .*U01 leaves no room for that"},
                                            {"expand U01", "ok"},
                                            {"expand U01", "error: U01 has all the room behind it already"},
                                            {"devices", LINES + "U01 +volume +14336 .*\n" + LINES + "ok"},
                                            {"delete U00", "ok"},
                                            {"create 1 0 1", "U00\nok"},
                                            {"devices", LINES + "U00 +volume +2048 .*\n" + LINES + "ok"},
                                            {"create 1 0 1", "error: .*no room left on these disks"},
                                            {"read U01 0 8 back", "ok"},
                                        });
    EXPECT_EQ(shell("cmp data back").status, 0);
    EXPECT_TRUE(matches(shell("./run --board ahci6 'expand U01 +2'").out, "^error: this board has no write-back"));
}

TEST_F(Program, ASignalEndsACommandThatWaitsForAnEvent)
{
    const shell_result result = shell(R"(
        wait_for_event='scsi controller c0 d0 0 0 0 0 0 8 0 0 2 0 0 0 0 0 in 512'
        coproc { exec ./run --size 40M proc "$wait_for_event"; }
        exec 3<&${COPROC[0]}
        until [ "$line" = ok ]; do read -r line <&3 || exit 2; done
        sleep 1
        kill -TERM $COPROC_PID
        timeout 60 cat <&3 || kill -KILL $COPROC_PID)");
    EXPECT_EQ(result.out, "error: interrupted\n");
    EXPECT_TRUE(matches(text_of(folder / "disks/kernel.log"), "Controller cache flushed"));
}

// As nohup has it.
TEST_F(Program, ASignalThatWasIgnoredBeforeTheStartDoesNotEndTheProgram)
{
    const shell_result result = shell(R"(
        trap '' HUP
        coproc { exec ./run --size 40M; }
        exec 3<&${COPROC[0]}
        echo help >&${COPROC[1]}
        until [ "$line" = ok ]; do read -r line <&3 || exit 2; done
        kill -HUP $COPROC_PID
        echo 'create 0 0' >&${COPROC[1]}
        exec {COPROC[1]}>&-
        cat <&3)");
    EXPECT_EQ(result.out, "U00\nok\n") << result.err;
}

// The keys go through a terminal, which makes signals of them, and drops what has been typed ahead. So each waits for
// what shows that the last has been taken.
TEST_F(Program, AtThePromptAnInterruptEndsTheLineOrTheCommandAndNotTheProgram)
{
    const shell_result result = shell(R"(
        ./run --size 40M 'create 0 0' || exit 2
        coproc { exec script -qec 'exec ./run' /dev/null; }
        program=$COPROC_PID
        await() {
            local seen=
            until [[ $seen = *"$1" ]]; do IFS= read -r -N 1 key <&${COPROC[0]} || exit 3; seen+=$key; done
        }
        await 'tarvo> '; printf 'half a line\x03' >&${COPROC[1]}
        await 'tarvo> '; echo 'wait U00 FAILED' >&${COPROC[1]}
        await 'U00 is OK'; printf '\x03' >&${COPROC[1]}
        await 'error: interrupted'; await 'tarvo> '; echo 'wait U00 OK' >&${COPROC[1]}
        await $'\nok'; await 'tarvo> '; printf '\x04' >&${COPROC[1]}
        cat <&${COPROC[0]} >/dev/null
        wait $program)");
    EXPECT_EQ(result.status, 1) << result.out;
    EXPECT_TRUE(matches(text_of(folder / "disks/kernel.log"), "free_os_resources: exiting"));
}

TEST_F(Program, PlugEndsWhenTheVolumeHasTakenTheDiskBack)
{
    const shell_result result =
        shell("./run --size 40M 'create 1 0 1' 'pull 1' devices 'plug 1' devices | grep U00.*vol");
    EXPECT_TRUE(matches(result.out, "^.* DEGRADED .*failed=D001\n.* (OK|NEEDS_REBUILD|REBUILDING) .*\n$"));
}

TEST_F(Program, ArgumentsStopAtTheFirstFailure)
{
    const shell_result result = shell(R"(
        head -c 512 /dev/urandom >old && head -c 512 /dev/urandom >new
        ./run --size 40M 'create 0 0' 'write U00 0 old' 'create 1 0 1' 'write U00 0 new' && exit 2
        ./run 'read U00 0 1 back' && cmp old back)");
    EXPECT_EQ(result.status, 0) << result.out;
}

TEST_F(Program, ACommandWithoutItsWordsIsToldOfQuotesWhereOthersFollow)
{
    const shell_result result =
        shell("./run --size 40M create 1 0 1; ./run locate 2; ./run devices pull | tail -1; ./run", "pull\ndevices\n");
    EXPECT_TRUE(matches(result.out, "^error: LEVEL is missing after 'create': quote .*\n"
                                    "error: DRIVE is missing after 'locate': quote .*\n"
                                    "error: DRIVE is missing after 'pull'\n"
                                    "error: DRIVE is missing after 'pull'\n"));
}

TEST_F(Program, NothingIsDoneAfterExit)
{
    const shell_result result = shell("./run --size 40M 'create 0 0' exit frobnicate && ./run",
                                      "delete \"U00\n exit 1\nhelp \n quit \nfrobnicate\n");
    EXPECT_TRUE(
        matches(result.out, "^U00\nok\nerror: a quote .*\nerror: unknown command 'exit'.*\n" + LINES + "ok\n$"));
}

TEST_F(Program, OnlyWhatIsAlarmingIsShownOfTheLog)
{
    const shell_result result = shell(R"(
        mkdir disks && truncate -s 17M disks/kernel.log
        ./run --size 40M 'scsi controller dd 0 0 0 0 0')");
    EXPECT_TRUE(
        matches(result.err, "^There was no disk in disks: 4 blank ones of 40.0MiB were made.\n.*LOCKUP: code="));
    EXPECT_FALSE(matches(result.err, "driver version"));
    EXPECT_TRUE(matches(text_of(folder / "disks/kernel.log"), "driver version"));
    EXPECT_EQ(fs::file_size(folder / "disks/kernel.log.old"), 17 * MiB);
}

// The disks come back in the order that tempts to accept the old data.
TEST_F(Program, AFailedVolumeComesBackWithoutTheDiskThatLeftFirst)
{
    ASSERT_EQ(shell("head -c 1M /dev/urandom >old && head -c 1M /dev/urandom >new").status, 0);
    expect_dialogue("./run --size 40M", {
                                            {"create 5 0 1 2", "U00\nok"},
                                            {"write U00 0 old", "ok"},
                                            {"pull 1", "ok"},
                                            {"detail U00", "state +DEGRADED\n" + LINES + "member +D001 missing\n" +
                                                               LINES + "to do +Plug .* D001.*\nok"},
                                            {"write U00 0 new", "ok"},
                                            {"wait U00 OK", "error: U00 is DEGRADED because D001 is missing.*"},
                                            {"pull 2", "ok"},
                                            {"wait U00 OK", "error: U00 is FAILED.*"},
                                            {"detail U00", LINES + "to do +Put D002 back .*'accept U00'.*\nok"},
                                            {"write U00 0 old", "error: U00 is FAILED.*"},
                                            {"accept U00", "error: too few disks.*"},
                                            {"plug 1", "ok"},
                                            {"detail U00", LINES + "to do +Put D002 back .*'accept U00'.*\nok"},
                                            {"plug 2", "ok"},
                                            {"spare U00 3", "error: U00 is FAILED.*"},
                                            {"unload", "ok"},
                                            {"load", "ok"},
                                            {"accept U00", "ok"},
                                            {"pull 1", "ok"},
                                            {"spare U00 3", "ok"},
                                            {"wait U00 OK 60", "ok"},
                                            {"detail U00", LINES + "spare +D003 OK, in place of D001\n" + LINES + "ok"},
                                            {"spare U00 none", "error: D003 stands in for a member.*"},
                                            {"pull 0", "ok"},
                                            {"wait U00 OK", "error: U00 is DEGRADED because D000 is missing.*"},
                                            {"detail U00", LINES + "to do +Plug .* 'spare U00 3 DRIVE': .*\nok"},
                                            {"read U00 0 2048 back", "ok"},
                                        });
    EXPECT_EQ(shell("cmp new back").status, 0);
}

// By mistake the good disk of a degraded mirror, and of a parity volume, is replaced. All data is on the one that left.
TEST_F(Program, ABlankDiskIsNotTakenForTheLastGoodOne)
{
    ASSERT_EQ(shell("truncate -s 40M blank.img && head -c 1M /dev/urandom >a && head -c 1M /dev/urandom >b").status, 0);
    expect_dialogue("./run --size 40M", {
                                            {"create 1 0 1 blocks=4096", "U00\nok"},
                                            {"create 5 0 1 2", "U01\nok"},
                                            {"write U00 0 a", "ok"},
                                            {"write U01 0 b", "ok"},
                                            {"pull 0", "ok"},
                                            {"pull 1", "ok"},
                                            {"plug 1 blank.img", "ok"},
                                            {"accept U00", "error: too few disks.*"},
                                            {"detail U00", LINES + "to do +Put D000,D001 .disks/1.img. back .*\nok"},
                                            {"accept U01", "error: too few disks.*"},
                                            {"detail U01", LINES + "to do +Put D000,D001 .disks/1.img. back .*\nok"},
                                            {"pull 1", "ok"},
                                            {"plug 1 disks/1.img", "ok"},
                                            {"accept U00", "ok"},
                                            {"accept U01", "ok"},
                                            {"read U00 0 2048 a-back", "ok"},
                                            {"read U01 0 2048 b-back", "ok"},
                                        });
    EXPECT_EQ(shell("cmp a a-back && cmp b b-back").status, 0);
}

// Of a mirror, old data is better than none, but nobody gets it unasked.
TEST_F(Program, TheOlderHalfOfAMirrorIsServedWhenTheOtherIsGoneForGood)
{
    ASSERT_EQ(shell("echo old >old && echo new >new").status, 0);
    expect_dialogue("./run --size 40M",
                    {
                        {"create 1 0 1", "U00\nok"},
                        {"write U00 0 old", "ok"},
                        {"pull 1", "ok"},
                        {"write U00 0 new", "ok"},
                        {"pull 0", "ok"},
                        {"detail U00", LINES + "to do +Put D000 back .* on D001: .* lost: 'delete U00'.\nok"},
                        {"accept U00 force", "error: the controller refused.*"},
                        {"plug 1", "ok"},
                        {"detail U00", LINES + "to do +Put D000 back .*'accept U00 force' .* data from D001: .*\nok"},
                        {"accept U00", "error: too few disks.*"},
                        {"accept U00 force", "ok"},
                        {"read U00 0 1 back", "ok"},
                        {"plug 0", "error: this disk may have data of U00 .* lack: add 'force'.*"},
                        {"detail U00", LINES + "to do +disks/0.img may have data .*\nto do +Plug .* D000.*\nok"},
                        {"unload", "ok"},
                        {"pull 1", "ok"},
                        {"plug 0", "ok"},
                        {"load", "ok"},
                        {"read U00 0 1 newer", "ok"},
                    });
    EXPECT_EQ(shell("cmp -n 4 old back && cmp -n 4 new newer").status, 0);
}

// The disk that was replaced has been in no bay since the last start.
// Data in every part of a large volume has the rebuild last long enough.
TEST_F(Program, AReplacedDiskIsNamedWhenTheOtherDiesDuringTheRebuild)
{
    const shell_result result = shell(R"(
        head -c 1M /dev/urandom >data && truncate -s 1G new.img
        mapfile -t writes < <(printf 'write U00 %s data\n' {0..2000000..100000})
        ./run 'create 1 0 1' "${writes[@]}" 'pull 0' >/dev/null
        ./run 'plug 0 new.img' 'pull 1' 'detail U00' 'pull 0' 'plug 0 disks/0.img' 'accept U00 force' \
            'read U00 0 2048 back' && cmp data back)");
    EXPECT_EQ(result.status, 0) << result.out;
    EXPECT_TRUE(matches(result.out, "\nto do +Put D001 back .* data may be on D000 .disks/0.img.: .*"));
}

TEST_F(Program, ADiskThatWasReplacedHasTheBlocksThatTheOtherCannotRead)
{
    const shell_result result = shell(R"(
        head -c 1M /dev/urandom >data && truncate -s 40M new.img
        ./run --size 40M 'create 1 0 1' 'write U00 0 data' 'damage 0 100' 'pull 1' 'plug 1 new.img' 'wait U00 OK' \
            'detail U00' && ./run 'pull 1' 'plug 1' 'wait U00 OK' && ! ./run 'pull 1' 'plug 1 disks/1.img' &&
            ./run --dir NEW --disk disks/1.img 'read U00 0 2048 back' && cmp data back)");
    EXPECT_EQ(result.status, 0) << result.out;
    EXPECT_TRUE(matches(result.out, "\nto do +There are unreadable blocks: .* '--dir NEW --disk disks/1.img' .*\nok"));
}

TEST_F(Program, ABoardThatLacksTheBayOfAMemberIsNamedAsTheReason)
{
    const shell_result result = shell(R"(
        truncate -s 40M new.img && ./run --size 40M 'plug 8 new.img' 'create 0 0 8' && ./run --board 8 'detail U00')");
    EXPECT_TRUE(matches(result.out, "\nto do +This board has no D008: .* --board .*\nok\n$"));
}

// What the first to leave had is on the spare, and on the disk that leaves next.
TEST_F(Program, ADiskWhoseDataASpareHasTakenOverIsRebuiltWithoutAQuestion)
{
    expect_dialogue("./run --size 40M", {
                                            {"create 1 0 1 spare=2", "U00\nok"},
                                            {"pull 0", "ok"},
                                            {"wait U00 OK", "ok"},
                                            {"pull 1", "ok"},
                                            {"detail U00", LINES + "to do +Plug .* into D001: the rebuild .*\nok"},
                                            {"plug 0", "ok"},
                                        });
    // In the copy every disk has another serial number.
    EXPECT_EQ(shell("cp -r disks copy && ./run --dir copy 'plug 1'").status, 0);
}

TEST_F(Program, ADiskThatIsMissingRefusedOrForeignIsCalledSo)
{
    ASSERT_EQ(shell(R"(
        ./run --dir other --size 40M 'create 5 0 1 2' && ./run --size 40M 'create 1 0 1' || exit
        mv other/2.img disks/2.img && rm disks/3.img && truncate -s 36M small.img disks/10.img)")
                  .status,
              0);
    const shell_result result = expect_dialogue(
        "./run",
        {
            {"create 0 2", "error: D002 holds a configuration .*"},
            {"erase 2", "error: D002 holds a configuration .*"},
            {"read U00 0 1 disks/10.img", "error: .* belongs to the machine.*"},
            {"pull 1", "ok"},
            {"plug 1 small.img", "error: the controller refuses the disk: it is too small.*"},
            {"wait U00 OK", "error: .*because D001 is refused: it is too small.*"},
            {"devices", LINES + "D001 .* refused .*too small.*\nD002 .* foreign .*\nThe cache .*\nok"},
            {"detail 1", "state +refused\nimage +disks/1-small.img\n" + LINES + "why +it is too small.*\nto do .*\nok"},
            {"detail 2", LINES + "to do .*'--dir NEW --disk disks/2.img' .*\nok"},
            {"create 0 2 force", "U01\nok"},
            {"pull 1", "ok"},
            {"pull 2", "ok"},
            {"plug 1 disks/2.img", "ok"},
            {"wait U00 OK", "error: .*because D001 is foreign; see 'detail U00'"},
        });
    EXPECT_TRUE(matches(result.err, "disks/3.img is missing: D003 is an empty bay"));
    EXPECT_TRUE(matches(result.err, "disks/10.img is left out: this board has no D010"));
    EXPECT_FALSE(fs::exists(folder / "disks/3.img"));
}

TEST_F(Program, NobodyIsToldToOverwriteAnArrayThatStandsInTheBaysOfAnother)
{
    const shell_result result = shell(R"(
        head -c 1M /dev/urandom >data
        ./run --dir other --size 40M 'create 1 0 1' 'write U00 0 data' && ./run --size 40M 'create 1 0 1' 'create 0 2' &&
            mkdir own && mv disks/[01].img own && mv other/[01].img disks || exit
        ./run 'detail U00' && mv disks/0.img disks/4.img && mv disks/1.img disks/5.img && mv own/* disks || exit
        ./run 'wait U00 OK' 'read U02 0 2048 back' && cmp data back)");
    EXPECT_EQ(result.status, 0);
    EXPECT_TRUE(matches(
        result.out,
        "\nto do +If the disk in D000,D001 belongs to another volume, .* move it .*\nto do +.*put D000,D001 back"));
}

TEST_F(Program, NothingIsChangedBesideHalvesOfAMirrorThatWereUsedApart)
{
    const shell_result result = shell(R"(
        seq 9 >data && ./run --size 40M 'create 1 0 1' && mv disks/1.img one || exit 2
        ./run 'write U00 0 data' && mv disks/0.img zero && mv one disks/1.img || exit 2
        ./run 'write U00 0 data' && mv zero disks/0.img || exit 2
        ./run 'detail U00' 'create 0 2'; ./run 'wait U00 OK'; ./run 'delete U00'; ./run 'erase 2' 'wait 2 ERASED 1'
        ./run 'pull 1' 'detail U00' unload load 'detail U00' 'plug 1')");
    EXPECT_TRUE(
        matches(result.out, "\nto do +.*halves of a mirror.*\nto do .*\nok\nerror: U00 is WRONG_REPLACE.*\n"
                            "error: U00 is WRONG_REPLACE; see .*\n"
                            "error: the controller refused: .* gone on without the others; see 'detail U00'\n"
                            "'wait D002 ERASED'.*\nok\nerror: .*D002 is ERASING .*because U00 is WRONG_REPLACE\n" +
                                LINES + "to do +'unload' and 'load'.*\nok\nok\nok\nstate +DEGRADED\n" + LINES +
                                "error: .*data of U00 that those which serve it now lack: add 'force'.*\n"));
}

TEST_F(Program, HalfOfAMirrorThatWasUsedApartIsAlsoNamedInAFreeBay)
{
    const shell_result result = shell(R"(
        seq 9 >zero && seq 10 20 >one && ./run --size 40M 'create 1 0 1' && mv disks/1.img away || exit 2
        ./run 'write U00 0 zero' && mv disks/0.img zero.img && mv away disks/1.img || exit 2
        ./run 'write U00 0 one' && mv zero.img disks/4.img || exit 2
        ./run 'detail U00' 'detail 4' 'pull 4' unload load 'read U00 0 1 back' && cmp -n 30 one back)");
    EXPECT_EQ(result.status, 0) << result.out;
    EXPECT_TRUE(matches(result.out, "\nto do +It was used apart on D004 and on D001: .*\nto do .*\nok\n" + LINES +
                                        "to do .* see 'detail U00'.\nok\n"));
}

TEST_F(Program, AVolumeWhoseDisksWereOnlyAbsentIsWholeAgainWhenTheAdviceIsFollowed)
{
    ASSERT_EQ(shell("head -c 1M /dev/urandom >data && ./run --size 40M 'create 5 0 1 2' 'write U00 0 data' && "
                    "mkdir out && mv disks/[12].img out")
                  .status,
              0);
    expect_dialogue("./run", {
                                 {"detail U00", LINES + "to do +'unload', put D001,D002 back, and 'load'\\. .*\nok"},
                                 {"plug 1 out/1.img", "ok"},
                                 {"detail U00", LINES + "to do +First put back all .*\nto do .*'accept U00'.*\nok"},
                                 {"unload", "ok"},
                                 {"plug 2 out/2.img", "ok"},
                                 {"load", "ok"},
                                 {"wait U00 OK", "ok"},
                                 {"read U00 0 2048 back", "ok"},
                             });
    EXPECT_EQ(shell("cmp data back").status, 0);
}

TEST_F(Program, AVolumeWhoseDisksWereAllPulledOrFailedIsWholeAgainWhenTheAdviceIsFollowed)
{
    ASSERT_EQ(shell("head -c 1M /dev/urandom >data && printf '\\0' >zero && printf '\\2' >two").status, 0);
    const std::string fail = "ciss 0000000000000000 27 0 0 0 0 0 f1 0 1 0 out ";
    expect_dialogue("./run --size 40M", {
                                            {"create 5 0 1 2 3", "U00\nok"},
                                            {"write U00 0 data", "ok"},
                                            {"pull 0", "ok"},
                                            {"pull 1", "ok"},
                                            {"pull 2", "ok"},
                                            {"pull 3", "ok"},
                                            {"plug 0", "ok"},
                                            {"unload", "ok"},
                                            {"plug 1", "ok"},
                                            {"plug 2", "ok"},
                                            {"plug 3", "ok"},
                                            {"load", "ok"},
                                            {"accept U00", "ok"},
                                            {"wait U00 OK", "ok"},
                                            {fail + "two", LINES + "ok"},
                                            {"write U00 0 data", "ok"},
                                            {fail + "zero", LINES + "ok"},
                                            {"detail 2", LINES + "to do .* 'detail U00'.\nok"},
                                            {"unload", "ok"},
                                            {"load", "ok"},
                                            {"detail 2", LINES + "to do .* 'detail U00'.\nok"},
                                            {"detail U00", LINES + "differences .*\nto do .*'accept U00'.*\nok"},
                                            {"accept U00", "ok"},
                                            {"wait U00 OK", "ok"},
                                            {"read U00 0 2048 back", "ok"},
                                        });
    EXPECT_EQ(shell("cmp data back").status, 0);
}

// The first start finds only the disk that has the oldest data. Of the others, one never comes.
TEST_F(Program, NothingIsCalledLostBeforeAStartHasSeenAllDisks)
{
    const shell_result result = shell(R"(
        head -c 4K /dev/urandom >data
        ./run --size 40M 'create 1 0 1 2 3' 'pull 0' 'write U00 0 data' && mkdir out && mv disks/[123].img out || exit 2
        rm disks/bays
        ./run 'plug 1 out/1.img' 'plug 2 out/2.img' 'detail U00' unload load 'read U00 0 8 back' && cmp data back)");
    EXPECT_EQ(result.status, 0) << result.out;
    EXPECT_TRUE(matches(result.out, "\nto do .* 'unload' and 'load': only a start .*\nok\nok\nok\nok\n$"));
}

TEST_F(Program, DetailTellsWhichDisksOfA10VolumeMayBothBePulled)
{
    expect_dialogue(
        "./run --size 40M",
        {
            {"create 1 0 1 2 3", "U00\nok"},
            {"detail U00",
             LINES + "member +D000 OK, mirrored by D002\nmember +D001 OK, mirrored by D003\n" + LINES + "ok"},
            {"pull 0", "ok"},
            {"pull 3", "ok"},
            {"wait U00 DEGRADED 0", "ok"},
            {"pull 2", "ok"},
            {"wait U00 FAILED 0", "ok"},
        });
}

TEST_F(Program, AForeignDiskIsOverwrittenOnlyWithForce)
{
    ASSERT_EQ(shell("./run --dir other --size 40M 'create 1 0 1'; head -c 40M /dev/urandom >backup.img").status, 0);
    expect_dialogue("./run --size 40M", {
                                            {"create 1 0 1 blocks=2048", "U00\nok"},
                                            {"pull 1", "ok"},
                                            {"plug 1 backup.img", "error: the disk isn't blank, .*"},
                                            {"plug 1 other/1.img", "error: the disk isn't blank, .*"},
                                            {"plug 1", "ok"},
                                            {"pull 1", "ok"},
                                            {"plug 1 other/1.img force", "ok"},
                                            {"wait U00 OK", "ok"},
                                            {"pull 1", "ok"},
                                            {"delete U00", "ok"},
                                            {"create 0 0", "U00\nok"},
                                            {"unload", "ok"},
                                            {"pull 0", "ok"},
                                            {"plug 1", "ok"},
                                            {"load", "ok"},
                                            {"plug 0", "error: the disk isn't blank, .*"},
                                        });
}

TEST_F(Program, ADeletedVolumeThatComesBackAndBlocksTheOthersCanBeDeletedOnceMore)
{
    const shell_result result = shell(R"(
        ./run --size 40M 'create 0 0' 'create 0 1' 'create 0 2' && head -c 4K /dev/urandom >data || exit
        mkdir out && mv disks/2.img out && ./run 'write U01 0 data' && mv disks/1.img out || exit
        ./run 'delete U00' && mv out/1.img disks && ./run 'detail U01' 'detail U00' && mv disks/0.img out || exit
        ./run 'delete U00' && mv out/* disks && ./run 'wait U01 OK' 'wait U02 OK' 'read U01 0 8 back' && cmp data back)");
    EXPECT_EQ(result.status, 0);
    EXPECT_TRUE(matches(result.out, "state +NOT_AVAILABLE\n" + LINES + "to do .*pull D000, and delete it once more"));
}

// The limit on the size of files lies below the images' metadata.
TEST_F(Program, AnImageThatCannotBeWrittenIsNamedWithTheReason)
{
    const shell_result result = shell(R"(
        coproc { exec ./run --size 40M; }
        exec 3<&${COPROC[0]}
        echo proc >&${COPROC[1]}
        until [ "$line" = ok ]; do read -r line <&3 || exit 2; done
        prlimit --pid $COPROC_PID --fsize=1048576
        echo 'create 0 0' >&${COPROC[1]}
        exec {COPROC[1]}>&-
        cat <&3)");
    EXPECT_TRUE(matches(result.out, "disks/0.img can't be written: File too large\n"));
    EXPECT_TRUE(matches(result.out, "\nerror: the configuration could not be saved on D000"));
}

// The limit stands for a full file system.
TEST_F(Program, AVolumeWhoseImagesFoundNoRoomIsWholeAgainWhenThereIsSome)
{
    const shell_result result = shell(R"(
        head -c 1M /dev/urandom >data
        coproc { exec ./run --size 40M; }
        say() {
            echo "$1" >&${COPROC[1]}
            until read -r line <&${COPROC[0]} || exit 2; echo "$line"; [[ $line = ok || $line = error* ]]; do :; done
        }
        say 'create 1 0 1'; say 'write U00 0 data'
        prlimit --pid $COPROC_PID --fsize=1048576:
        say 'write U00 4096 data'; say 'detail U00'; say 'detail 0'
        prlimit --pid $COPROC_PID --fsize=unlimited:
        say unload; say load; say 'wait U00 OK'; say 'read U00 0 2048 back'
        cmp data back)");
    EXPECT_EQ(result.status, 0) << result.out;
    EXPECT_TRUE(matches(result.out, "\nto do +Make room for the image of D00[01], then 'unload' and 'load'. .*\nok\n" +
                                        LINES + "to do .* see 'detail U00'.\nok\nok\nok\nok\nok\n$"));
}

TEST_F(Program, AReadGetsPastBadBlocksAndNamesThem)
{
    const shell_result result = shell(R"(
        head -c 40M /dev/urandom >data
        ./run --size 80M 'create 0 0' 'write U00 0 data' 'damage 0 5' 'damage 0 70000 3' || exit 2
        printf 'read U00 0 81920 back\nevents\n' | ./run | grep -o '^error.*\|U00 block.*'
        ./run 'read U00 0 81920 /dev/fd/7' 7>&1 >/dev/null | cmp - back || exit 4
        dd if=/dev/zero of=data seek=5 count=1 conv=notrunc && dd if=/dev/zero of=data seek=70000 count=3 conv=notrunc
        cmp data back || exit 5
        ./run 'read U00 5 1 back'; cmp data back || exit 6
        head -c 700 data >short && { cat short; head -c 324 /dev/zero; } >padded
        ./run 'write U00 69999 short' 'read U00 69999 2 back' && cmp padded back)");
    EXPECT_EQ(result.status, 0) << result.err;
    EXPECT_EQ(result.out, "U00\nok\nok\nok\nok\n"
                          "error: blocks 5, 70000 to 70002 can't be read, and back has zeros there\n"
                          "U00 block 5, D000)\nU00 block 70000, D000)\n"
                          "U00 block 70001, D000)\nU00 block 70002, D000)\n"
                          "error: block 5 can't be read\nok\nok\n");
}

TEST_F(Program, AVolumeThatWasMadeByATypedCommandCanBeUsedAtOnce)
{
    const shell_result result = shell(R"(
        sense='scsi controller 26 0 0 0 0 0 50 2 0 0 in 512'
        hex=$(./run --size 40M 'create 0 0' "$sense" 'delete U00' | grep '^.. .. ')
        for byte in $hex; do printf "\\x$byte"; done >configuration
        ./run 'scsi controller 27 0 0 0 0 0 51 2 0 0 out configuration' 'read U00 0 1 block')");
    EXPECT_EQ(result.out, "status 00\nresidual 0\nok\nok\n");
}

TEST_F(Program, ShowsAFailingDiskAndWalksThroughAnEraseAndAFlash)
{
    const bytes image = machine::make_microcode("TV07", 200);
    std::ofstream(folder / "image").write(reinterpret_cast<const char *>(image.data()), image.size());
    const std::string any = "(.*\n)*?";
    expect_dialogue("./run --size 34M",
                    {{"create 1 0 1 blocks=1000", "U00\nok"},
                     {"create 0 1 blocks=1000", "U01\nok"},
                     {"create 0 1", "U02\nok"},
                     {"damage 1 failing", "ok"},
                     {"detail 1", any + "to do +Copy the data of U01,U02 off .*\nok"},
                     {"detail U00", any + "member +D001 OK, .* expects to fail: see 'detail D001'\n" + any + "ok"},
                     {"damage 2 failing", "ok"},
                     {"detail 2", any + "to do +It should not be used: 'pull D002', .*\nok"},
                     {"erase 0", "error: D000 belongs to U00"},
                     {"wait 2 ERASED", "error: D002 is not being erased"},
                     {"erase 2", ".*wait D002 ERASED.*\nok"},
                     {"devices", any + "D001 .* failing\nD002 .* ERASING .* erased=.*\n" + any + "ok"},
                     {"create 0 2", "error: D002 is being erased.*"},
                     {"wait 2 ERASED", "ok"},
                     {"flash 3 disks/0.img", "error: .*no firmware image.*"},
                     {"flash 3 image", "scheduled.*\nok"},
                     {"detail 3", any + "new firmware +TV07 scheduled.*\nok"}});

    // The flashing waits for four seconds without any use of the disks, and looking on is none.
    const shell_result later = shell(R"(
        cmp -n 34M disks/2.img /dev/zero || exit 2
        >log
        (printf 'devices\nwait 3 FLASHED\n'
         for i in {1..120}; do echo detail 1; sleep 1; grep -q 'temperature *31' log && break; done
         printf 'detail 3\nevents\nerase 2 clear\ndetail 2\n') | ./run >>log
        cat log
        ./run 'detail 3')");
    EXPECT_EQ(later.status, 0);
    for (const char *line :
         {"D002 .* ERASED", "temperature +31 C.*\nhours +42\nprediction +it expects to fail\nerrors +none",
          "new firmware +TV07 flashed, in place of TV01",
          "\n20\\d\\d-\\d\\d-\\d\\d [\\d:]{8} UTC  Drive failure imminent.* .D001.\n", "state +free\nimage .*2.img"})
        EXPECT_TRUE(matches(later.out, line));
    EXPECT_TRUE(matches(later.out.substr(later.out.rfind("state ")), "firmware TV07"));
}

TEST_F(Program, AfterALockUpTheConsoleAnswersAndTheMachineCanBeReset)
{
    const shell_result result = shell("./run --size 40M", "scsi controller dd 0 0 0 0 0 0 0 0 0 0 0\ndevices\n"
                                                          "console uart counters\nunload\nload\ncreate 0 0\n");

    // The driver may learn of the lock-up a moment before the log tells the program, and then it is the one to refuse.
    const std::string refusal = "error: .*(locked up|has stopped).*\n";
    EXPECT_TRUE(matches(result.out, "^" + refusal + refusal + "Since reset: .*\nok\nok\nok\nU00\nok\n$"));
}

}  // namespace
}  // namespace tarvo::test
