// Events as a management tool gets them: queued, waited for, and read from the log on the drives.
#include "tests/support/management_calls.h"

namespace tarvo::test {
namespace {

using enum host::raid_level;

std::string next_text(u32 options)
{
    const host::reply answer = notify_on_event(options);
    return answer ? answer.as<event_notify_record>().text : answer.error;
}

std::vector<std::string> all_texts(u32 options)
{
    std::vector<std::string> texts;
    for (std::string text; (text = next_text(options)) != "No events to report." && texts.size() < 1000;
         options &= ~NOTIFY_READ_LOG_FROM_OLDEST)
        texts.push_back(text);
    return texts;
}

TEST(Events, AreQueuedInOrderAndKeptAcrossARestart)
{
    rig r({.disks = 2, .data_blocks = 1024});
    host::create_volume({.level = raid1, .drives = {0, 1}});
    host::fail_drive(1);

    const auto queued = all_texts(NOTIFY_ANSWER_AT_ONCE);
    ASSERT_EQ(queued.size(), 3u);
    EXPECT_EQ(queued[0], "State change, logical drive 0, new state=OK");
    EXPECT_TRUE(queued[1].starts_with("Physical drive failure, Port=") && queued[1].ends_with(" Bay=2 reason=0x04"))
        << queued[1];
    EXPECT_EQ(queued[2], "State change, logical drive 0, new state=DEGRADED");

    r.reload();
    auto kept = all_texts(NOTIFY_READ_LOG | NOTIFY_READ_LOG_FROM_OLDEST);
    kept.resize(3);
    EXPECT_EQ(kept, queued);
}

TEST(Events, BringConsoleLinesToAToolThatAsksWhenNothingElseIsQueued)
{
    rig r({.disks = 1, .data_blocks = 1024});
    host::create_volume({.drives = {0}});

    const auto texts = all_texts(NOTIFY_ANSWER_AT_ONCE | NOTIFY_CONSOLE_LINES);
    ASSERT_GT(texts.size(), 1u);
    EXPECT_EQ(texts[0], "State change, logical drive 0, new state=OK");
    EXPECT_TRUE(std::ranges::any_of(texts, [](auto &text) { return text.starts_with("set_cfg: U00 created"); }));
    EXPECT_EQ(all_texts(NOTIFY_READ_LOG | NOTIFY_READ_LOG_FROM_OLDEST), std::vector{texts[0]}) << "they aren't kept";
}

TEST(Events, AWaitingRequestHoldsUpNothingAndIsAnsweredByTheNextEvent)
{
    for (u64 seed : seeds(2)) {
        rig r({.disks = 2, .data_blocks = 1024, .seed = seed});
        std::string text;
        const auto wait = [&](u32 options) {
            thread waiter("tool", [&text, options] { text = next_text(options); });
            msleep(500);
            return waiter;
        };

        thread waiter = wait(NOTIFY_DISCARD_QUEUED);
        EXPECT_FALSE(notify_on_event(0)) << "a second request";
        host::create_volume({.level = raid1, .drives = {0, 1}});
        waiter.join();
        EXPECT_EQ(text, "State change, logical drive 0, new state=OK");

        waiter = wait(0);
        r.pull(1);
        waiter.join();
        EXPECT_TRUE(text.starts_with("Hot-plug drive removed")) << text;
        ASSERT_TRUE(reaches_state(0, VOL_DEGRADED));

        waiter = wait(NOTIFY_DISCARD_QUEUED);
        EXPECT_TRUE(ok(host::bmic_write(BMIC_ASYNC_EVENT_NOTIFY, bytes(8))));
        waiter.join();
        EXPECT_EQ(text, "Event Notifier Disabled.");
        EXPECT_FALSE(host::bmic_write(BMIC_ASYNC_EVENT_NOTIFY, bytes(8))) << "nothing to cancel";

        waiter = wait(3 << NOTIFY_TIMEOUT_SHIFT);
        EXPECT_EQ(host::bmic_read(BMIC_ASYNC_EVENT_NOTIFY, 8).as<event_timeout_reply>().running, 1u);
        waiter.join();
        EXPECT_EQ(text, "Event timeout reached; no events to report.");

        // The count of outstanding requests is right again, or this would wait for ever.
        host::delete_volume(0);
    }
}

}  // namespace
}  // namespace tarvo::test
