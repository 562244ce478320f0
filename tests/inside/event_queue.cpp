// The event queue and the kept log at their limits, and events with parameters that make no sense.
#include <random>

#include "firmware/bmic/notify_on_event/event_detail.h"
#include "firmware/bmic/notify_on_event/event_notifier.h"
#include "firmware/bmic/opcodes.h"
#include "firmware/core/scsi.h"
#include "tests/support/filled_volume.h"

namespace tarvo::test {
namespace {

event_notify_record fetch(u32 options = NOTIFY_ANSWER_AT_ONCE)
{
    host::command command{.cdb = {SCSI_BMIC_DATA_IN, 0, 0, 0, 0, 0, BMIC_NOTIFY_ON_EVENT, 2, 0, 0},
                          .in_bytes = sizeof(event_notify_record)};
    store_be32(&command.cdb[2], options);
    return host::ciss(host::CONTROLLER_LUN, command).as<event_notify_record>();
}

unsigned subject_of(const event_notify_record &record)
{
    return load_le16(record.fields);
}

event_notify_record described(event_id event, const event_parameters &parameters, bool from_log = false)
{
    event_notify_record record{.event_class = event.event_class, .subclass = event.subclass, .detail = event.detail};
    fill_detail(&record, parameters, from_log);
    return record;
}

TEST(EventQueue, SaysWhenItHasOverflowedWhileTheLogKeepsTheNewest)
{
    in_own_process([] {
        rig r({.disks = 1, .data_blocks = 1024});
        host::create_volume({.drives = {0}});
        fetch(NOTIFY_ANSWER_AT_ONCE | NOTIFY_DISCARD_QUEUED);
        for (unsigned number = 0; number < 310; number++)
            _log_event(EVENT_MEDIA_EXCHANGED, number);

        // There is room again only when two have been taken.
        EXPECT_EQ(subject_of(fetch()), 0u);
        _log_event(EVENT_MEDIA_EXCHANGED.not_kept(), 1000);
        EXPECT_EQ(subject_of(fetch()), 1u);
        _log_event(EVENT_MEDIA_EXCHANGED.not_kept(), 1001);
        for (unsigned number = 2; number < 299; number++)
            ASSERT_EQ(subject_of(fetch()), number);
        EXPECT_STREQ(fetch().text, "Event queue overflow.");
        EXPECT_EQ(subject_of(fetch()), 1001u);

        for (unsigned port : {7, 7, 8})
            _log_event(EVENT_BUS_DOWNSHIFTED, port);
        EXPECT_EQ(subject_of(fetch()), 7u);
        EXPECT_EQ(subject_of(fetch()), 8u);
        EXPECT_EQ(fetch().id(), EVENT_NONE);

        for (unsigned number = 310 - 127; number < 310; number++)
            ASSERT_EQ(subject_of(fetch(NOTIFY_READ_LOG)), number);
        EXPECT_EQ(fetch(NOTIFY_READ_LOG).id(), EVENT_NONE);
        EXPECT_EQ(subject_of(fetch(NOTIFY_READ_LOG_FROM_OLDEST)), 310u - 127);
    });
}

TEST(EventTexts, TellWhatHappenedAndSurviveAnyParameters)
{
    in_own_process([] {
        rig r({.disks = 6, .data_blocks = 1024});
        const std::string inserted = described(EVENT_DRIVE_INSERTED, {5, 0, 0, EVENT_BAY_UNKNOWN}).text;
        EXPECT_NE(inserted.find("Bay=6 SN="), std::string::npos) << inserted;
        EXPECT_NE(inserted.find(r.disk(5).serial_number()), std::string::npos) << inserted;
        EXPECT_TRUE(inserted.starts_with(
            std::string(described(EVENT_DRIVE_INSERTED, {5, 0, 0, EVENT_BAY_UNKNOWN}, true).text) + " SN="));
        EXPECT_STREQ(described(EVENT_REBUILD_UNREADABLE, {3, 1, 0x10, 8}).text,
                     "Rebuild URE, LDrv=3 LBA=0x100000010-0x100000017");

        const event_notify_record fatal = described(EVENT_FATAL_DRIVE_ERROR, {3, 2, 0x11, 0x22334455, 0x28000008});
        EXPECT_EQ(bytes(fatal.fields, fatal.fields + 19),
                  (bytes{3, 0, 0x55, 0x44, 0x33, 0x22, 8, 0, 0x28, 0, 2, 0x55, 0x44, 0x33, 0x22, 0x11, 0, 0, 0}));

        const std::string line(200, 'x');
        EXPECT_EQ(described(EVENT_CONSOLE_LINE, {reinterpret_cast<uintptr_t>(line.data()), line.size()}).text,
                  line.substr(0, 79));

        // A forged log can hold any of these.
        std::mt19937 random(1);
        const auto any = [&] { return static_cast<u32>(random() % 4 ? random() % 34 : random() >> random() % 32); };
        for (u16 event_class = 0; event_class < 16; event_class++)
            for (u16 subclass = 0; subclass < 12; subclass++)
                for (u16 detail = 0; detail < 15; detail++)
                    for (int round = 0; round < 20; round++)
                        ASSERT_EQ(described({event_class, subclass, detail}, {any(), any(), any(), any(), any()}, true)
                                      .text[79],
                                  0);
    });
}

}  // namespace
}  // namespace tarvo::test
