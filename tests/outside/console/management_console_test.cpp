// "bmic", "ciss" and "set", held against what the host gets and sees.
#include "firmware/protocol/bmic/opcodes.h"
#include "firmware/protocol/devices/scsi.h"
#include "host/cache.h"
#include "tests/support/console_calls.h"
#include "tests/support/guarded_volume.h"

namespace tarvo::test {
namespace {

// A dump ends with the last byte that isn't zero.
bytes trimmed(bytes data)
{
    // Data of nothing but zeros becomes empty, and so does empty data. Both sides of a comparison
    // have to go through here, since a dump doesn't tell how many zeros followed.
    while (!data.empty() && data.back() == 0)
        data.pop_back();
    return data;
}

// Some replies tell the time: what doesn't stand still for the host isn't compared.
bool same_answer(rig &r, const char *line, const std::function<host::reply()> &ask)
{
    // The host asks once before and once after the console. A byte that differs between the two is
    // taken from the second reply, so it can't cause a mismatch.
    const bytes before = ask().data;
    bytes typed = dumped_bytes(r.console(line));
    const bytes after = ask().data;
    // The dump may be shorter than the reply, so only the bytes that both have are looked at. A
    // first reply that is shorter than the second makes at() throw instead of being read past its
    // end.
    for (size_t i = 0; i < std::min(typed.size(), after.size()); i++)
        if (before.at(i) != after[i])
            typed[i] = after[i];
    // A dump without bytes is refused. Otherwise a command that printed none would match a reply
    // of nothing but zeros.
    return !typed.empty() && trimmed(typed) == trimmed(after);
}

// The raw bytes also cover those that no field names, and offsetof finds a field's place in them.
bytes parameter_bytes()
{
    return host::bmic_read(BMIC_SENSE_CTLR_PARAMS, sizeof(controller_parameter_buffer)).data;
}

// Unit 1 differs from unit 0 in its level, drives and strip size, so a command that ignored its
// unit= and answered for unit 0 would be noticed.
TEST(ConsoleCommands, GiveTheBytesThatTheHostGets)
{
    rig r({.disks = 3, .data_blocks = 2048});
    host::create_volume({.drives = {0}});
    host::create_volume({.level = host::raid_level::raid1, .drives = {1, 2}, .strip_blocks = 64});

    // The lambdas copy the opcode and address, because each request is made several times, long
    // after this call has returned.
    const auto management = [](u8 opcode, host::bmic_address address) {
        return [=] { return host::bmic_read(opcode, 0x4000, address); };
    };
    // 0x38 is both the room for the reply and the length in the inquiries' fifth byte, so host and
    // console ask for the same 56 bytes.
    const auto scsi = [](host::lun_address lun, bytes cdb) { return [=] { return host::ciss(lun, {cdb, 0x38}); }; };
    const std::pair<const char *, std::function<host::reply()>> same[] = {
        {"bmic_hex id_ctlr", management(BMIC_ID_CTLR, {})},
        {"bmic_hex 0x10 unit=1", management(BMIC_ID_UNIT, {1})},
        {"bmic_hex sense_config unit=1", management(BMIC_SENSE_CONFIG, {1})},
        {"bmic_hex sense_unit_status unit=1", management(BMIC_SENSE_UNIT_STATUS, {1})},
        {"bmic_hex id_phys_drive pdrive=2", management(BMIC_ID_PHYS_DRIVE, {.drive = 2})},
        {"ciss inquiry", scsi(host::CONTROLLER_LUN, {SCSI_INQUIRY, 0, 0, 0, 0x38, 0})},
        {"ciss inquiry unit=1 cdb[1]=1 cdb[2]=0x83", scsi(host::volume_lun(1), {SCSI_INQUIRY, 1, 0x83, 0, 0x38, 0})},
        {"ciss rd_capacity_10 unit=1", scsi(host::volume_lun(1), {0x25, 0, 0, 0, 0, 0, 0, 0, 0, 0})},
    };
    // The monitor's round may fall between the two.
    for (const auto &[line, ask] : same)
        EXPECT_TRUE(same_answer(r, line, ask) || same_answer(r, line, ask)) << line;

    // The same reply is now read as named fields: the strip size given at creation, and the
    // signature that the host is told.
    const std::string fields = r.console("bmic sense_config unit=1");
    EXPECT_EQ(field_in(fields, "strip_size"), 64u);
    EXPECT_EQ(field_in(fields, "cfg_sig"), host::sense_configuration(1).configuration_signature.get());
}

TEST(ConsoleCommands, AParameterChangesItsFieldAndNoOther)
{
    guarded_volume r(RAID1);
    controller_parameter_buffer wanted = host::sense_parameters();
    // Sets a second field to a value of its own. A command that sent its one parameter in an
    // otherwise empty buffer would wipe out the 77.
    wanted.expand_priority = 77;
    host::set_parameters(wanted);

    // One byte is changed in a copy of the whole buffer, so the comparison also catches a change
    // in a byte that nobody thought of.
    bytes expected = parameter_bytes();
    expected[offsetof(controller_parameter_buffer, rebuild_priority)] = 0x42;
    r.console("bmic set_ctlr_params rebuild_priority=0x42");
    EXPECT_EQ(parameter_bytes(), expected);

    // A line that is wrong anywhere changes nothing.
    for (const std::string wrong :
         {"no_such=1", "rebuild_priority=256", "rebuild_priority=xyz", "unit=64", "cdb[16]=1"})
        EXPECT_FALSE(answers(r, "bmic set_ctlr_params expand_priority=1 " + wrong, "Command=0x63")) << wrong;
    // Each line began with a valid expand_priority=1. Had it been applied before the error was
    // found, the 77 would now be 1.
    EXPECT_EQ(parameter_bytes(), expected);

    // The write begins with a read, command 0x20. As there is no unit 9 that read fails, and
    // command 0x30 must not follow with data that was never fetched.
    const std::string after_failed_sense = r.console("bmic write unit=9 count=1");
    EXPECT_NE(after_failed_sense.find("Command 0x20 FAILED!"), std::string::npos) << after_failed_sense;
    EXPECT_EQ(after_failed_sense.find("Command=0x30"), std::string::npos);
}

TEST(ConsoleCommands, FailTheDriveThatTheyName)
{
    guarded_volume r(RAID1);
    r.console("bmic fail_drive pdrive=1");
    // Bit 1 stands for drive 1, so drive 0 must not be marked as well.
    EXPECT_EQ(host::sense_unit_status(0).failed_map, 0b10u);
}

TEST(ConsoleCommands, ReadAndWriteWhatTheCacheHolds)
{
    rig r({.disks = 2, .data_blocks = 2048, .server = {.cache_module = {{.bytes = 8 * MiB}}}});
    host::create_volume({.level = host::raid_level::raid1, .drives = {0, 1}});
    host::set_cache();
    // With both disks a second late, the right data can't come from them in time, and has to come
    // from the cache.
    for (const unsigned disk : {0, 1})
        r.disk(disk).answer_late(NS_PER_SECOND);

    // The host's write is answered from the cache, long before the disks have it.
    bytes data = random_blocks(2, 1);
    ASSERT_TRUE(ok(host::write_blocks(0, 40, data)));
    EXPECT_EQ(dumped_bytes(r.console("bmic read block=40 count=2")), data);

    // The console's write has only zeros to send. The cache must not go on answering with the old data.
    ASSERT_TRUE(volume_holds(0, 40, data));
    // Block 41 is the second of the two written, so bytes 512 to 1023 become zero and block 40 has
    // to keep its data.
    EXPECT_TRUE(answers(r, "ciss write_10 unit=0 block=41 count=1", "status=0x00"));
    std::fill(data.begin() + 512, data.end(), 0);
    EXPECT_TRUE(volume_holds(0, 40, data));
    // The console must not get round the old data by leaving the cache switched off.
    EXPECT_TRUE(host::is_on(host::sense_cache()));
}

TEST(ConsoleSettings, TakeEffectAndSurviveAPowerCut)
{
    guarded_volume r(RAID1);
    // The flags set below are expected to flip this, so the test compares with the state found
    // here instead of assuming one.
    const bool caches_before = r.disk(0).write_cache_enabled();
    for (const char *line : {"set rebuild_priority 201", "set expand_priority 99", "set max_drive_queue_depth 2",
                             "set bios_flags 0 1", "set drive_cfg_flags 1", "set diags_options 0x10"})
        r.console(line);
    // 256 is the first value that doesn't fit into a byte. These lines follow the valid ones, so
    // the 201 and the flags checked after the restart also prove that a refused value left the
    // earlier one alone.
    for (const char *line : {"set rebuild_priority 256", "set rebuild_priority xyz", "set bios_flags xyz 0"})
        r.console(line);
    EXPECT_NE(r.disk(0).write_cache_enabled(), caches_before);
    EXPECT_TRUE(answers(r, "show cfg_flags", "diags_options=0x00000010"));

    // A slow disk lets requests pile up, so that the limit of 2 is really reached and not just
    // printed.
    r.disk(0).answer_late(NS_PER_SECOND);
    r.start_load();
    r.hurry_load(20);
    const auto depths =
        rows_of<2>(r.console("show queues"), "D000 %*u %*u %*u %*u %*u %*u %*u %lu %*u %*u %*u %*u %lu");
    // The delay is lifted before the load is stopped, or each request still waiting would take
    // another second.
    r.disk(0).answer_late(0);
    r.stop_load();
    ASSERT_EQ(depths.size(), 1u);
    // Both numbers picked from the row of D000 have to be 2, the depth set above.
    EXPECT_EQ(depths[0], (std::array<u64, 2>{2, 2}));

    r.restart();
    const controller_parameter_buffer parameters = host::sense_parameters();
    EXPECT_EQ(parameters.rebuild_priority, 201);
    EXPECT_EQ(parameters.expand_priority, 99);
    EXPECT_EQ(parameters.max_drive_queue_depth, 2);
    EXPECT_TRUE(answers(r, "show bios_flags 0", "bios_flags = 0x1\n"));
    // Unlike the others, this setting ends with the restart: the 0x10 seen above is back to 0.
    EXPECT_TRUE(answers(r, "show cfg_flags", "diags_options=0x00000000"));
}

TEST(ConsoleSettings, ReachVariablesButNotTheFirmwaresBooks)
{
    guarded_volume r(RAID1);
    r.console("set global scratch1 0x1234");
    EXPECT_EQ(field_in(r.console("show globals"), "scratch1"), 0x1234u);

    // What the console answers to these two isn't checked. What counts is that the volume can
    // still be read and that the driver can still be unloaded and loaded, although both values
    // contradict the real state of the requests.
    r.console("set global logical_io_submitted 5");
    r.console("set global sas_io_is_halted 1");
    EXPECT_TRUE(r.reads_back());
    r.reload();
}

}  // namespace
}  // namespace tarvo::test
