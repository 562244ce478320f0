// The kernel's SCSI mid-layer, over a driver that does what the test says.
#include <gtest/gtest.h>

#include "platform/system_calls.h"
#include "tests/support/rig.h"

namespace tarvo::test {
namespace {

class ScsiMidLayer : public testing::Test {
protected:
    void SetUp() override
    {
        self = this;
        host = scsi_host_alloc(&driver, nullptr);
        host->can_queue = host->cmd_per_lun = 4;
        host->max_cmd_len = 16;
        host->sg_tablesize = host->max_sectors = 1;
        ASSERT_EQ(scsi_add_host(host, nullptr), 0);
        ASSERT_EQ(scsi_add_device(host, 0, 0, 0), 0);
        device = scsi_find_device(0, 0, 0);
        on_command = [](scsi_cmnd *command) { return self->held.push_back(command), 0; };
    }

    void TearDown() override
    {
        scsi_remove_host(host);
        scsi_host_put(host);
    }

    scsi_cmnd &submit()
    {
        scsi_cmnd &command = commands.emplace_back();
        command.device = device.get();
        command.complete = [](scsi_cmnd *ended) { self->completed.push_back(ended); };
        scsi_submit(&command);
        return command;
    }

    void answer(u32 result = 0)
    {
        scsi_cmnd *command = held.front();
        held.pop_front();
        command->result = result;
        done(command);
    }

    static int rung(const char *name)
    {
        self->rungs += name;
        if (self->rungs == self->rungs_that_help)
            self->answer(scsi_result(DID_ABORT));
        return SCSI_EH_SUCCESS;
    }

    static inline ScsiMidLayer *self;
    rig machine{{.disks = 0, .mode = scheduler_mode::simulated, .load = false}};
    Scsi_Host *host;
    scsi_device_ref device;
    scsi_done_routine done;
    std::function<int(scsi_cmnd *)> on_command = [](scsi_cmnd *command) { return self->done(command), 0; };
    std::deque<scsi_cmnd> commands;
    std::deque<scsi_cmnd *> held;
    std::vector<scsi_cmnd *> completed;
    std::string rungs, rungs_that_help;

    static const scsi_host_template driver;
};

const scsi_host_template ScsiMidLayer::driver = {
    .queuecommand = [](scsi_cmnd *command,
                       scsi_done_routine routine) { return self->done = routine, self->on_command(command); },
    .eh_abort_handler = [](scsi_cmnd *) { return rung("abort "); },
    .eh_device_reset_handler = [](scsi_cmnd *) { return rung("device "); },
    .eh_bus_reset_handler = [](scsi_cmnd *) { return rung("bus "); },
    .eh_abandon = [](scsi_cmnd *command) { return std::erase(self->held, command) != 0; },
    .slave_alloc = [](scsi_device *) { return 0; },
};

TEST_F(ScsiMidLayer, CommandsBeyondTheDepthWaitAndKeepTheirOrder)
{
    scsi_adjust_queue_depth(device.get(), 2);
    for (int i = 0; i < 5; i++)
        submit();
    for (size_t i = 0; i < 5; i++) {
        msleep(1);
        ASSERT_EQ(held.size(), std::min<size_t>(2, 5 - i));
        EXPECT_EQ(held.front(), &commands[i]);
        answer();
    }
    EXPECT_EQ(completed.size(), 5u);
}

TEST_F(ScsiMidLayer, ABusyHostIsAskedUntilItTakesTheCommandAndSoftErrorsOnlySoOften)
{
    int calls = 0;
    on_command = [&](scsi_cmnd *command) {
        if (++calls <= 20)
            return SCSI_MLQUEUE_HOST_BUSY;
        command->result = scsi_result(DID_SOFT_ERROR);
        done(command);
        return 0;
    };
    const scsi_cmnd &command = submit();
    msleep(1000);
    EXPECT_EQ(calls, 20 + 1 + command.retries);
    EXPECT_EQ(completed.size(), 1u);
    EXPECT_EQ(command.host_byte(), DID_SOFT_ERROR);
}

TEST_F(ScsiMidLayer, TheLadderIsClimbedUntilTheCommandIsBackWhateverTheHandlersClaim)
{
    for (const char *helping : {"abort ", "abort device ", "abort device bus "}) {
        rungs.clear();
        completed.clear();
        rungs_that_help = helping;
        const scsi_cmnd &command = submit();
        msleep(29900);
        EXPECT_EQ(rungs, "");
        msleep(1200);
        EXPECT_EQ(rungs, helping);
        EXPECT_EQ(completed.size(), 1u);
        EXPECT_EQ(command.host_byte(), DID_ABORT);
        EXPECT_FALSE(command.abandoned);
    }
}

TEST_F(ScsiMidLayer, WhenNothingHelpsAllOverdueCommandsAreAbandonedAfterOneClimb)
{
    for (int i = 0; i < 3; i++)
        submit();
    msleep(32000);
    EXPECT_EQ(rungs, "abort device bus ");
    ASSERT_EQ(completed.size(), 3u);
    for (const scsi_cmnd *command : completed)
        EXPECT_TRUE(command->abandoned && command->host_byte() == DID_TIME_OUT);
}

TEST_F(ScsiMidLayer, ARemovedDeviceFinishesWhatTheDriverHasAndFailsTheRest)
{
    scsi_adjust_queue_depth(device.get(), 1);
    const scsi_cmnd &with_driver = submit(), &waiting = submit();
    scsi_remove_device(device.get());
    EXPECT_EQ(submit().host_byte(), DID_NO_CONNECT);
    answer();
    msleep(1);
    EXPECT_EQ(completed.size(), 3u);
    EXPECT_EQ(with_driver.result, 0u);
    EXPECT_EQ(waiting.host_byte(), DID_NO_CONNECT);
    EXPECT_EQ(scsi_find_device(0, 0, 0), nullptr);
}

}  // namespace
}  // namespace tarvo::test
