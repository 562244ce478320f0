// The event queue and the kept log at their limits, and events with parameters that make no sense.
#include <cstring>
#include <random>

#include "firmware/records/drives/boxes.h"
#include "firmware/records/events/event_detail.h"
#include "firmware/records/events/event_notifier.h"
#include "tests/support/drive_queries.h"
#include "tests/support/management_calls.h"

namespace tarvo::test {
namespace {

// Takes the next record from the queue or, with a log option, from the kept log. The argument
// replaces the default option instead of adding to it. With the default, an empty queue answers
// with EVENT_NONE, so a test can ask for one event too many without getting stuck.
event_notify_record fetch(u32 options = NOTIFY_ANSWER_AT_ONCE)
{
    return notify_on_event(options).as<event_notify_record>();
}

// The events logged here store their first parameter in the first two bytes of the fields, low
// byte first, so this number tells which of many equal events was fetched.
unsigned subject_of(const event_notify_record &record)
{
    return load_le16(record.fields);
}

// Builds the record by hand and lets fill_detail add text and fields, so any event can be checked
// without passing through the queue. Members that are not named here start at zero. With from_log
// set, the text is made as for a record read back from the log.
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
        // Empties the queue of whatever the start and the new volume have logged. Otherwise the
        // first fetch below would not return number 0.
        fetch(NOTIFY_ANSWER_AT_ONCE | NOTIFY_DISCARD_QUEUED);
        // 310 events exceed both limits. The queue ends up with numbers 0 to 298 and the overflow
        // notice, the log with the last 127.
        for (unsigned number = 0; number < 310; number++)
            _log_event(EVENT_MEDIA_EXCHANGED, number);

        // The queue has room for another event only when two have been taken.
        EXPECT_EQ(subject_of(fetch()), 0u);
        // One event has been taken, which is not enough, so 1000 is dropped. After the second
        // fetch 1001 is accepted, and it comes out directly behind the overflow notice.
        _log_event(EVENT_MEDIA_EXCHANGED.not_kept(), 1000);
        EXPECT_EQ(subject_of(fetch()), 1u);
        _log_event(EVENT_MEDIA_EXCHANGED.not_kept(), 1001);
        // Number 298 is the last that went in before the notice. The older events survive in the
        // queue, while the log gives up its oldest ones.
        for (unsigned number = 2; number < 299; number++)
            ASSERT_EQ(subject_of(fetch()), number);
        EXPECT_STREQ(fetch().text, "Event queue overflow.");
        EXPECT_EQ(subject_of(fetch()), 1001u);

        // Port 7 is logged twice in a row but comes out once. The event for port 8 differs and is
        // queued as usual.
        for (unsigned port : {7, 7, 8})
            _log_event(EVENT_BUS_DOWNSHIFTED, port);
        EXPECT_EQ(subject_of(fetch()), 7u);
        EXPECT_EQ(subject_of(fetch()), 8u);
        EXPECT_EQ(fetch().id(), EVENT_NONE);

        // Reading the log moves on by one record with each call, here from 310 - 127 = 183 up to
        // 309. Neither the two events marked not_kept nor the bus events turn up in it. After the
        // end it answers EVENT_NONE until a read from the oldest starts again at 183.
        for (unsigned number = 310 - 127; number < 310; number++)
            ASSERT_EQ(subject_of(fetch(NOTIFY_READ_LOG)), number);
        EXPECT_EQ(fetch(NOTIFY_READ_LOG).id(), EVENT_NONE);
        EXPECT_EQ(subject_of(fetch(NOTIFY_READ_LOG_FROM_OLDEST)), 310u - 127);
    });
}

// One row of the table: the event's class, subclass and detail, what is passed with it, and the
// exact text and leading field bytes that must come out.
struct example {
    event_id event;
    event_parameters parameters;
    std::string text;
    bytes fields;  // the rest are zero
};

// Drive 2 hangs on `port` and is in no box. Box 1 is the third on port 4E.
std::vector<example> examples(const std::string &port)
{
    const u8 p = port[0], q = port[1];
    // The piece of text for drive 2 that many rows share. It stops before the bay number because
    // that depends on the event and its parameter.
    const std::string at = " Port=" + port + " Box=0 Bay=";
    const std::string box = ", Port=4E, storage system 3 - ";
    // Event parameters are integers, so a string travels as its address and has to outlive the
    // call. The literals used here do.
    const auto pointer = [](const char *text) { return reinterpret_cast<uintptr_t>(text); };
    // The fields for parameters {3, 1, 0x10, 8}: volume 3, then the block address with its low
    // word 0x10 before its high word 1, then the count. The text names the last block too:
    // 0x100000010 + 8 - 1 = 0x100000017.
    const bytes range = {3, 0, 0x10, 0, 0, 0, 1, 0, 0, 0, 8};
    const bytes part = {7, 0, 8, 0, 1, 0, '4', 'E', 3};
    const auto with = [](bytes head, const bytes &tail) {
        head.insert(head.end(), tail.begin(), tail.end());
        return head;
    };
    const bytes scan = with(range, {0, 0, 0, 2, 0, 3, 255});

    return {
        {{1, 1, 1}, {7, 8, 1}, "Power supply inserted. Port=4E Box=3", part},
        {{1, 2, 0}, {7, 8, 1, 9}, "Fan removed" + box, with(part, {9})},
        {{1, 3, 0}, {7, 8, 17}, "UPS removed from power supply. Port=?? Box=0", {7, 0, 8, 0, 17, 0, '?', '?'}},
        {{1, 4, 1}, {2}, "Redundant controller B inserted", {2}},
        {{1, 5, 0}, {2, 7, 8, 0x0109}, "Hot-plug Non-disk device removed," + at + "9", {2, 0, 7, 8, 2, 9, 1, 0, p, q}},
        {{1, 6, 9},
         {40, 0, 0, 0, 0x01020304},
         "External array controller added, Port=??, storage system 0 - ",
         with(bytes(20), {1, 2, 3, 4})},
        {{1, 7, 0},
         {2, 7, 8, 0xFF00, 0},
         "Disk Drive redundant path removed," + at + "0",
         {2, 0, 7, 8, 2, 0, 255, 0, p, q}},
        {{2, 2, 1}, {7, 8, 17, 9}, "Fan degraded, Port=??, storage system 0 - ", {7, 0, 8, 0, 17, 0, 0, 0, 0, 9}},
        {{2, 4, 0}, {0x1A, 0x2B}, "Cache disabled, disable_code=0x001A status=0x0000002B", {0x1A, 0, 0x2B}},
        {{2, 4, 1}, {0, 0x2B}, "Cache enabled, status=0x0000002B", {0, 0, 0x2B}},
        {{2, 5, 0}, {7, 8, 1}, "SCSI bus speed downshifted, SCSI port 8", part},
        {{2, 6, 0}, {17, 40, 5}, "Expander Phy Err Thresh Exceeded, Port=?? Box=0 Exp=0 Phy=5", {0, 0, 255, 0, 0, 5}},
        {{2, 6, 11}, {1, 40, 5}, "Expander Link Up, Port=?? Box=3 Exp=0 Phy=5 Port on module=0", {0, 0, 1, 3, 0, 5}},
        {{2, 6, 12},
         {1, 40, 5, 6, '2' << 8 | 'I'},
         "Expander Phy Disabled: Excessive Link Errors, Port=2I Box=6 Device=40 Phy=5",
         {'2', 'I', 1, 6, 0, 5, 0, 0, 6, 0, 0, 0, 'I', '2'}},
        {{2, 6, 13}, {2, 0, 0}, "Phy Err Thresh Exceeded, DeviceType=1" + at + "3", {1, p, q, 0, 3, 254}},
        {{2, 7, 0},
         {1, '2' << 8 | 'I', 5},
         "Unsupported Redundant Cabling detected, Port=2I Box=3",
         {1, 3, '2', 'I', 5}},
        {{2, 8, 0}, {7, 0x2B}, "PCI-E LL correctable errors, count=7, LLErrStatus=0x0000002B", {7, 0, 0, 0, 0x2B}},
        {{2, 9, 1},
         {2},
         "Enclosure IO management module failure Device=2 Port=" + port + " Box=0",
         {p, q, 0, 0, 0, 0, p, q}},
        {{3, 0, 7}, {0x107, 8, 1}, "Invalid Detail" + box, part},
        {{3, 3, 0}, {7, 8, 1}, "Door is now OK (closed)" + box, part},
        {{3, 4, 1},
         {1, 2, 3, 4, 5},
         "Controller temperature warning, Controller=1 Sensor=2:3 Temp=4 Limit=5",
         {1, 0, 2, 0, 3, 4, 5}},
        {{3, 5, 0},
         {1, 2, 3, 4, 5},
         "Current Power Mode:1 Next Mode:2 Warning:3 D-State:4 P-Rate:5",
         {1, 0, 0, 0, 2, 0, 0, 0, 3, 0, 0, 0, 4, 0, 0, 0, 5}},
        {{4, 0, 0},
         {2, 0x37, 7, 8, 0xFF00},
         "Physical drive failure," + at + "3 reason=0x37",
         {2, 0, 0x37, 7, 8, 2, 3, 0, p, q}},
        {{4, 0, 3}, {2, 0x37, 7, 8, 0x0109}, "Drive is re-enabled," + at + "9", {2, 0, 0x37, 7, 8, 2, 9, 1, p, q}},
        {{4, 1, 0}, {2, 0, 0, 0x0109}, "Drive error log updated," + at + "9", {2, 0, 0, 0, 0, 0, 9, 1, p, q}},
        {{4, 1, 1},
         {pointer("M"), pointer("1234")},
         "Drive firmware update req., model M (min. ver=1234)",
         with(with({'M'}, bytes(15)), {'1', '2', '3', '4'})},
        {{4, 1, 3},
         {2, 5, 1, 0xFF00},
         "SSD Wear Status: 5 percent threshold passed," + at + "3",
         {2, 0, 3, 255, p, q, 0, 5, 1}},
        {{5, 0, 0}, {3, 0, 5, 7, 8}, "State change, logical drive 3, new state=REBUILDING", {3, 0, 0, 5, 7, 8}},
        {{5, 0, 3},
         {3, 2, 300},
         "Rebuild abort - write err, LDrv=3 Port=?? Box=0 Bay=3",
         {3, 0, 2, 255, 2, 255, 0, 0, 0, 0, 3, 255, 0, '?', '?', 0, 0, 0, '?', '?'}},
        {{5, 1, 0},
         {3, 2, 0x11, 0x22334455, 0x28000008},
         "Fatal drive error, Port=?? Box=0 Bay=3",
         {3, 0, 0x55, 0x44, 0x33, 0x22, 8, 0, 0x28, 0, 2, 0x55, 0x44, 0x33, 0x22, 0x11, 0, 0, 0, 255, 0, 0, 0, 3}},
        {{5, 1, 1}, {3, 1, 0x10, 8}, "Rebuild URE, LDrv=3 LBA=0x100000010-0x100000017", range},
        {{5, 2, 3}, {3, 1, 0x10, 8, 2}, "Inconsistent stripe, LDrv=3 LBA=0x100000010-0x100000017", scan},
        {{5, 2, 4}, {3, 1, 0x10, 8, 2}, "Fixed inconsistent data drive, Port=?? Box=0 Bay=3", scan},
        {{5, 2, 7},
         {3, 9, 0, 0, 40},
         "Surface Analysis Pass Information, LDrv=3 Number of passes=9",
         {3, 0, 9, 0, 0, 0, 9, 0, 0, 0, 0, 0, 0, 0, 40}},
        {{5, 5, 0}, {3, 4}, "Fennicache metadata restore failure primary volume 3 cache volume 4", {3, 0, 4}},
        {{12, 0, 0}, {19, 0x2B}, "Previous Firmware Lockup Detected, Lockup Code=19 Detail=0x0000002B", {19, 0x2B}},
        {{14, 7, 3}, {}, "Remote key manager redundancy has been re-established", {}},
        {{15, 0, 8}, {}, "", {}},
    };
}

TEST(EventTexts, HaveTheirParametersInTheTextAndTheFields)
{
    in_own_process([] {
        // Without backplanes the drives belong to no box, hence "Box=0" in their texts, and entry
        // 1 can be filled in by hand.
        rig r({.disks = 3, .data_blocks = 1024, .server = without_backplanes()});
        box_record &box = sas_enclosure[1];
        // The texts show this connector as "4E", without the leading P.
        strcpy(box.connector_name, "P4E");
        box.box_on_port = 3;
        box.drive = MAX_DRIVES;

        // The length of 2 is given because the connector is taken as two characters, whether or
        // not a zero follows them. The rows are not const, since the loop pads each one.
        for (example &expected : examples({drive_identity(2).phys_connector, 2})) {
            const event_notify_record record = described(expected.event, expected.parameters);
            // The rows list just the leading bytes. Padding them with zeros to the full size makes
            // the comparison also catch stray bytes behind them.
            expected.fields.resize(sizeof record.fields);
            EXPECT_EQ(record.text, expected.text);
            EXPECT_EQ(bytes(std::begin(record.fields), std::end(record.fields)), expected.fields) << expected.text;
        }
    });
}

TEST(EventTexts, NameOnlyLiveDrivesAndSurviveAnyParameters)
{
    in_own_process([] {
        rig r({.disks = 6, .data_blocks = 1024});
        const std::string inserted = described(EVENT_DRIVE_INSERTED, {5, 0, 0, EVENT_BAY_UNKNOWN}).text;
        EXPECT_NE(inserted.find("Bay=6 SN="), std::string::npos) << inserted;
        EXPECT_NE(inserted.find(r.disk(5).serial_number()), std::string::npos) << inserted;
        // The live text is the log's text followed by the serial number, so a record read back
        // from the log has to end before " SN=".
        EXPECT_TRUE(inserted.starts_with(
            std::string(described(EVENT_DRIVE_INSERTED, {5, 0, 0, EVENT_BAY_UNKNOWN}, true).text) + " SN="));

        // The line is passed as address and length. Of its 200 characters 79 remain, which leaves
        // the last of 80 bytes for the terminating zero.
        const std::string line(200, 'x');
        EXPECT_EQ(described(EVENT_CONSOLE_LINE, {reinterpret_cast<uintptr_t>(line.data()), line.size()}).text,
                  line.substr(0, 79));

        // A forged log can hold any of these.
        std::mt19937 random(1);
        // Three draws in four give 0 to 33, which hit valid indexes and those just past them. The
        // others shift a 32-bit number right by 0 to 31 bits, so that values of every magnitude
        // occur. The fixed seed makes a failure repeatable.
        const auto any = [&] { return static_cast<u32>(random() % 4 ? random() % 34 : random() >> random() % 32); };
        // 16 * 12 * 15 * 20 = 57600 records. Event 4/1/1, which takes string addresses in the
        // table above, gets random numbers here, so following them would most likely crash the
        // test.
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
