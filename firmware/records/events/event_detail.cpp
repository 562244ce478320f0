// The texts and detail fields of all events but those about hardware.
#include "firmware/records/events/event_detail.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <span>

#include "firmware/board/hooks.h"
#include "firmware/drives/hooks.h"
#include "firmware/records/drives/boxes.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/events/event_writer.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

// Values past 255 saturate instead of wrapping, so drive 300 is reported as 255 and can't be
// mistaken for drive 44.
u8 narrow(u64 value)
{
    return static_cast<u8>(std::min<u64>(value, UINT8_MAX));
}

// The low byte of a bay word is the bay and the byte above it is the box index, which box_index_in
// takes: 0x0203 is bay 3 in box index 2. When the bay is unknown, the drive number plus one stands
// in for it, so drive 4 is given bay 5.
u8 bay_in(u32 bay_word, u64 drive)
{
    return static_cast<u8>(bay_word == EVENT_BAY_UNKNOWN ? drive + 1 : bay_word);
}

u8 box_index_in(u32 bay_word)
{
    // The cast drops what lies above bit 15, so 0x00050203 still gives box index 2.
    return static_cast<u8>(bay_word >> 8);
}

event_text serial_number_of(u64 drive)
{
    // Value-initialised so that a drive out of range yields an empty string and the bytes after
    // the copied characters are zero.
    event_text serial{};
    if (drive < MAX_DRIVES) {
        const auto &stored = drive_params[drive].serial_number;
        // Leading spaces are skipped, so the text starts at the first other character. A serial
        // number of nothing but spaces gives an empty text, and trailing spaces are kept.
        std::copy(std::find_if(std::begin(stored), std::end(stored), [](char c) { return c != ' '; }), std::end(stored),
                  serial.text);
    }
    return serial;
}

event_text serial_number_of_box(u64 box_index)
{
    // A box has no serial number of its own here: it takes that of the drive entry which
    // sas_enclosure names for it. serial_number_of checks that entry's number in turn, so a box
    // whose entry is out of range also gives an empty text.
    return box_index < MAX_BOXES ? serial_number_of(sas_enclosure[box_index].drive) : event_text{};
}

event_port port_of_box(u64 box_index)
{
    // An index past the table is turned into a null name, so the caller gets the port that
    // port_named makes of null and needs no test of its own.
    return port_named(box_index <= MAX_BOXES ? sas_enclosure[box_index].connector_name : nullptr);
}

u8 number_of_box(u64 box_index)
{
    // Box number 0 stands for no known box, the same value that box_of_device gives for a device
    // out of range.
    return box_index <= MAX_BOXES ? sas_enclosure[box_index].box_on_port.get() : 0;
}

// The port and box are those of the drive's box.
event_drive_place place_by_box(u64 drive)
{
    // The number comes straight from an event's parameters and must not index drive_params
    // unchecked. For a bad one the bay and box members keep their defaults.
    if (drive >= MAX_DRIVES)
        return {.port = port_named(nullptr)};

    // The index may be past MAX_BOXES for a drive in no box. It is passed on as it is, because
    // number_of_box and port_of_box test it themselves.
    const u8 index = drive_params[drive].box_index;
    return {drive_params[drive].phys_bay_in_box, index, number_of_box(index), port_of_box(index)};
}

// The drive's box and port are those that its active path leads through. A drive that is in no box has neither.
event_drive_place place_by_path(u64 drive)
{
    // The bay and the box index come from the drive's own parameters whichever path is active.
    // What differs from place_by_box is the source of the box number and the port.
    const event_drive_place place = place_by_box(drive);
    // The drive is tested again because place_by_box answers a bad drive with a default box index,
    // which could pass the second test and let the path lookups go ahead.
    if (drive >= MAX_DRIVES || place.box_index > MAX_BOXES)
        return {place.bay, place.box_index};
    return {place.bay, place.box_index, box_of_device(drive, PAL_ACTIVE_PATH), port_of_device(drive, PAL_ACTIVE_PATH)};
}

void say_place(const event_writer &event, event_port port, u8 box, u8 bay)
{
    // printable returns a temporary that lives until the end of this statement, long enough for
    // say to format it. The text opens with a space because it is appended to what the event has
    // already said.
    event.say(" Port=%s Box=%u Bay=%u", printable(port).text, box, bay);
}

// ---- The notifier.

void describe_notifier(const event_writer &event)
{
    static constexpr const char *texts[] = {"No events to report.", "Event Notifier Disabled.",
                                            "Event timeout reached; no events to report."};
    // The subclass alone is compared, so that its details share this branch and pick their own
    // text. The overflow event is matched by its whole id.
    if (event.id.subclass == EVENT_NONE.subclass)
        event.say("%s", event.by_detail(texts));
    else if (event.id == EVENT_QUEUE_OVERFLOW)
        event.say("Event queue overflow.");
}

// ---- Hot plug.

void describe_plugged_device(const event_writer &event, const char *what)
{
    // For a lost path, p4 gives the bay directly and p5 is the path that went away. For the other
    // events p4 is a bay word that may say the bay is unknown.
    const bool lost_path = event.id.subclass == EVENT_DRIVE_PATH_REMOVED.subclass;
    auto &fields = event.fields<hot_plug_fields>();
    // The device number is stored twice, at 16 bits and saturated to a byte, so 300 is kept as 300
    // and as 255. The box number comes from the active path in both cases, while the port of a
    // lost path is looked up by the path that went away.
    fields = {static_cast<u16>(event.p1),
              static_cast<u8>(event.p2),
              static_cast<u8>(event.p3),
              narrow(event.p1),
              lost_path ? static_cast<u8>(event.p4) : bay_in(event.p4, event.p1),
              box_index_in(event.p4),
              box_of_device(event.p1, PAL_ACTIVE_PATH),
              port_of_device(event.p1, lost_path ? event.p5 : PAL_ACTIVE_PATH),
              lost_path ? static_cast<u8>(event.p5) : u8{0}};
    event.say("%s,", what);
    say_place(event, fields.port, fields.box, fields.bay);
}

void describe_plugged_part(const event_writer &event, const char *what)
{
    // Given no text, describe_box_part fills the fields and says nothing. This method then words
    // the event itself, without the box's serial number that the shared wording ends with.
    describe_box_part(event, nullptr);
    const auto &fields = event.fields<box_part_fields>();
    event.say("%s Port=%s Box=%u", what, printable(fields.port).text, fields.box);
}

// Both indexes must be in range before the call, since they are used here without a test;
// describe_enclosure checks them.
void fill_enclosure_link(enclosure_fields &fields, unsigned device, unsigned path)
{
    const pal_dev_path_info &link = pal_device(device).Path[path];
    fields.parent = link.ParentDevIndex.get();
    memcpy(fields.wwn, link.WWN, sizeof fields.wwn);

    const u16 *phys = pal_device(device).PhytoIndex;
    // The first phy whose entry is the parent device counts as the upstream one. Without a match,
    // find returns the end, upstream equals PAL_MAX_EXPANDER_PHYS, and the connector name is left
    // as it was.
    const size_t upstream = std::find(phys, phys + PAL_MAX_EXPANDER_PHYS, fields.parent) - phys;
    // The phy names belong to the expander information, so a device that has none must not be
    // asked for them.
    if (upstream < PAL_MAX_EXPANDER_PHYS && PALMGR.ExpInfo[device])
        memcpy(fields.upstream_connector, pal_expander(device).PhyConnName[upstream], sizeof fields.upstream_connector);
}

void describe_enclosure(const event_writer &event)
{
    // A text's position is the detail of its event. The entries for details 6 and 7 hold their
    // places, so that 8 and 9 reach the texts about array controllers.
    static constexpr const char *texts[] = {"Enclosure removed",
                                            "Enclosure added",
                                            "Enclosure IO module removed",
                                            "Enclosure IO module added",
                                            "Enclosure repaired",
                                            "Enclosure IO module repaired",
                                            "",
                                            "",
                                            "External array controller removed",
                                            "External array controller added"};
    auto &fields = event.fields<enclosure_fields>();
    fields.identifier = event.p5;

    event_text serial{};
    if (event.p1 < MAX_DRIVES && event.p4 < PAL_MAX_PATHS) {
        fill_enclosure_link(fields, static_cast<unsigned>(event.p1), event.p4);
        fields.device = static_cast<u16>(event.p1);
        fields.first = static_cast<u8>(event.p2);
        fields.second = static_cast<u8>(event.p3);
        fields.box_index = drive_params[event.p1].box_index;

        // Each I/O module of a box has a cable of its own.
        const bool in_box = fields.box_index <= MAX_BOXES;
        // These ids concern a single I/O module, so the path in p4 decides which cable is meant.
        // The other ids describe the box as a whole.
        const bool one_module = event.id == EVENT_IO_MODULE_REMOVED || event.id == EVENT_IO_MODULE_ADDED ||
                                event.id == EVENT_IO_MODULE_REPAIRED;
        // A module event in a box takes box number and port from its path. An event about the
        // whole box takes both from the box's entry. A device in no box gets box number 0 but
        // still has the port of its path.
        fields.box = in_box && one_module ? box_of_device(event.p1, event.p4) : number_of_box(fields.box_index);
        fields.port = in_box && !one_module ? port_of_box(fields.box_index) : port_of_device(event.p1, event.p4);
        if (!event.from_log)
            serial = in_box ? serial_number_of_box(fields.box_index) : serial_number_of(event.p1);
    }
    event.say("%s, Port=%s, storage system %u - %s", event.by_detail(texts), printable(fields.port).text, fields.box,
              serial.text);
}

void describe_hot_plug(const event_writer &event)
{
    // Detail 0 is the removal and other details count as the insertion. The lost path event has
    // one wording and ignores this.
    const bool removed = event.id.detail == 0;
    switch (event.id.subclass) {
    case EVENT_DRIVE_REMOVED.subclass:
        describe_plugged_device(event, removed ? "Hot-plug drive removed" : "Hot-plug drive inserted");
        if (!event.from_log)
            event.say(" SN=%20s", serial_number_of(event.p1).text);
        break;
    case EVENT_POWER_SUPPLY_REMOVED.subclass:
        describe_plugged_part(event, removed ? "Power supply removed." : "Power supply inserted.");
        break;
    case EVENT_FAN_REMOVED.subclass:
        describe_box_part(event, removed ? "Fan removed" : "Fan inserted");
        // Set after describe_box_part, which assigns the whole structure and would wipe out a fan
        // number stored earlier.
        event.fields<box_part_fields>().fan = static_cast<u8>(event.p4);
        break;
    case EVENT_UPS_REMOVED.subclass:
        describe_plugged_part(event, removed ? "UPS removed from power supply." : "UPS connected to power supply.");
        break;
    case EVENT_CONTROLLER_REMOVED.subclass:
        event.fields<le16>() = static_cast<u16>(event.p1);
        // Controllers are counted from 1, so p1 = 1 is printed as A and p1 = 2 as B.
        event.say("Redundant controller %c %s", static_cast<char>('A' + event.p1 - 1),
                  removed ? "removed" : "inserted");
        break;
    case EVENT_DEVICE_REMOVED.subclass:
        describe_plugged_device(event,
                                removed ? "Hot-plug Non-disk device removed" : "Hot-plug Non-disk device inserted");
        break;
    case EVENT_ENCLOSURE_REMOVED.subclass:
        describe_enclosure(event);
        break;
    case EVENT_DRIVE_PATH_REMOVED.subclass:
        describe_plugged_device(event, "Disk Drive redundant path removed");
        break;
    }
}

// ---- The environment.

void describe_sensor(const event_writer &event, const char *what)
{
    // The fields keep narrowed values while the text prints the parameters at full width: a limit
    // of 300 would be printed as 300 but stored as 44.
    event.fields<sensor_fields>() = {static_cast<u16>(event.p1), static_cast<u16>(event.p2), static_cast<u8>(event.p3),
                                     static_cast<u8>(event.p4), static_cast<u8>(event.p5)};
    event.say("%s, Controller=%lu Sensor=%lu:%u Temp=%u Limit=%u", what, event.p1, event.p2, event.p3, event.p4,
              event.p5);
}

void describe_power(const event_writer &event)
{
    // The empty first slot keeps details 1 and 2 at their own index. Detail 0 thus finds no sensor
    // text.
    static constexpr const char *texts[] = {nullptr, "Controller is throttling power",
                                            "Controller returned to normal power levels"};
    // Tested before the table because this event's parameters are modes and rates, which would
    // make no sense in the sensor fields.
    if (event.id == EVENT_POWER_MODE) {
        event.fields<power_mode_fields>() = {static_cast<u32>(event.p1), static_cast<u32>(event.p2), event.p3, event.p4,
                                             static_cast<u8>(event.p5)};
        event.say("Current Power Mode:%lu Next Mode:%lu Warning:%u D-State:%u P-Rate:%u", event.p1, event.p2, event.p3,
                  event.p4, event.p5);
    } else if (const char *what = event.by_detail(texts, nullptr)) {
        // A detail without a text gets here with null and is skipped, which leaves both the fields
        // and the text untouched.
        describe_sensor(event, what);
    }
}

void describe_environment(const event_writer &event)
{
    static constexpr const char *box_texts[] = {"Temperature limit reached", "Temperature warning",
                                                "Temperature now within normal range"};
    static constexpr const char *controller_texts[] = {"Controller temperature limit reached",
                                                       "Controller temperature warning",
                                                       "Controller temperature now within normal range"};

    switch (event.id.subclass) {
    case EVENT_BOX_TEMPERATURE.subclass:
        // An unknown detail still has its fields filled; the fallback replaces just the wording.
        return describe_box_part(event, event.by_detail(box_texts, "Invalid Detail"));
    case EVENT_POWER_SUPPLY_FAULT.subclass:
        return describe_box_part(event, event.id == EVENT_POWER_SUPPLY_FAULT ? "Power supply fault"
                                                                             : "Power supply now operational");
    case EVENT_CONTROLLER_TEMPERATURE.subclass:
        return describe_sensor(event, event.by_detail(controller_texts, "Invalid Detail"));
    case EVENT_POWER_MODE.subclass:
        return describe_power(event);
    // Door events have the same fields as the other box events, so they go through
    // describe_box_part too.
    default:
        return describe_box_part(event, event.id == EVENT_DOOR_OPEN ? "Door open" : "Door is now OK (closed)");
    }
}

// ---- Drives.

void describe_drive_state(const event_writer &event, const char *what)
{
    auto &fields = event.fields<drive_state_fields>();
    // With an unknown bay, the drive number plus one becomes the bay and the box index is 0,
    // because the marker carries no box index to read. Box and port normally follow the active
    // path.
    fields = {static_cast<u16>(event.p1),
              static_cast<u8>(event.p2),
              static_cast<u8>(event.p3),
              static_cast<u8>(event.p4),
              narrow(event.p1),
              bay_in(event.p5, event.p1),
              event.p5 == EVENT_BAY_UNKNOWN ? u8{0} : box_index_in(event.p5),
              port_of_device(event.p1, PAL_ACTIVE_PATH),
              box_of_device(event.p1, PAL_ACTIVE_PATH)};
    // No path leads to a disk that is seated without a link.
    if (event.id == EVENT_DRIVE_FAILED && event.p2 == FAIL_NO_LINK)
        fields.box = number_of_box(box_index_in(event.p5));
    event.say("%s,", what);
    say_place(event, fields.port, fields.box, fields.bay);
}

void describe_error_log(const event_writer &event)
{
    auto &fields = event.fields<drive_state_fields>();
    // The bay word is p4 here, not p5 as in describe_drive_state. Members that aren't named are
    // set to their defaults by the assignment.
    fields = {.drive = static_cast<u16>(event.p1),
              .bay = static_cast<u8>(event.p4),
              .box_index = box_index_in(event.p4),
              .port = port_of_device(event.p1, PAL_ACTIVE_PATH),
              .box = box_of_device(event.p1, PAL_ACTIVE_PATH)};
    event.say("Drive error log updated,");
    say_place(event, fields.port, fields.box, fields.bay);
}

void describe_old_firmware(const event_writer &event)
{
    // p1 and p2 are addresses of characters, not numbers. The model may be shorter than its field,
    // so strnlen stops at its zero byte. The revision is copied at the field's full size and needs
    // that many readable bytes.
    const char *model = reinterpret_cast<const char *>(event.p1);
    auto &fields = event.fields<drive_firmware_fields>();
    memcpy(fields.model, model, strnlen(model, sizeof fields.model));
    memcpy(fields.least_revision, reinterpret_cast<const char *>(event.p2), sizeof fields.least_revision);
    // The precisions bound the reads, because a model or revision that fills its field has no zero
    // byte behind it.
    event.say("Drive firmware update req., model %.16s (min. ver=%.4s)", fields.model, fields.least_revision);
}

void describe_wear(const event_writer &event)
{
    auto &fields = event.fields<drive_wear_fields>();
    fields = {static_cast<u16>(event.p1),
              bay_in(event.p4, event.p1),
              box_index_in(event.p4),
              port_of_device(event.p1, PAL_ACTIVE_PATH),
              box_of_device(event.p1, PAL_ACTIVE_PATH),
              static_cast<u8>(event.p2),
              static_cast<u8>(event.p3)};
    // p3 chooses the unit of the threshold in p2: 5 with p3 = 1 reads as 5 percent, and with p3 =
    // 0 as 5 days.
    event.say("SSD Wear Status: %lu %s threshold passed,", event.p2, event.p3 != 0 ? "percent" : "days");
    say_place(event, fields.port, fields.box, fields.bay);
}

void describe_drive(const event_writer &event)
{
    static constexpr const char *texts[] = {"Physical drive failure", "Drive failure imminent",
                                            "Drive is offline/disabled", "Drive is re-enabled",
                                            "SSD Drive is reporting wear-out conditions"};
    // The first two branches match a whole subclass, whose details share the drive state fields.
    // The later ones match one exact id. An event that matches none keeps an empty text and zero
    // fields.
    if (event.id.subclass == EVENT_DRIVE_FAILED.subclass) {
        describe_drive_state(event, event.by_detail(texts));
        // The reason in p2 is printed for failed, imminent and offline drives. A re-enabled or
        // worn drive gets none, though p2 is still in its fields.
        if (event.id.detail <= EVENT_DRIVE_OFFLINE.detail)
            event.say(" reason=0x%02X", static_cast<u8>(event.p2));
    } else if (event.id.subclass == EVENT_DRIVE_NOT_AUTHENTIC.subclass) {
        describe_drive_state(event, "Drive could not be authenticated");
    } else if (event.id == EVENT_DRIVE_ERROR_LOGGED) {
        describe_error_log(event);
    } else if (event.id == EVENT_DRIVE_FIRMWARE_TOO_OLD && !event.from_log) {
        // The kept log cuts p1 and p2 to 32 bits, and the characters they pointed at may be gone
        // by then. The addresses may therefore be followed only while the event is being logged.
        describe_old_firmware(event);
    } else if (event.id == EVENT_DRIVE_WEAR_THRESHOLD) {
        describe_wear(event);
    }
}

// ---- Volumes. Their fields all begin with the unit.

void describe_rebuild_abort(const event_writer &event, const char *access)
{
    // The members are set one by one, so that the unit which describe_volume has put at the start
    // of the fields survives. Assigning the whole structure would need the unit again.
    auto &fields = event.fields<rebuild_abort_fields>();
    // Every pair gets the same two drives, p2 first and then p3.
    for (auto &pair : fields.drives) {
        pair[0] = narrow(event.p2);
        pair[1] = narrow(event.p3);
    }
    // Both places go into the fields, but the text names the place of the drive in p2 alone.
    fields.failed = place_by_box(event.p2);
    fields.other = place_by_box(event.p3);
    event.say("Rebuild abort - %s err, LDrv=%lu", access, event.p1);
    say_place(event, fields.failed.port, fields.failed.box, fields.failed.bay);
}

void describe_fatal_error(const event_writer &event)
{
    const event_drive_place place = place_by_path(event.p2);
    // The whole structure is replaced, so p1 supplies the unit again. p4 is stored by itself and
    // as the lower half of a 64-bit value under p3: p3 = 1 and p4 = 0x20 give 0x100000020. p5 is
    // split, so 0x03001234 gives 0x1234 and 0x03. A drive out of range is stored as 255.
    event.fields<fatal_error_fields>() = {static_cast<u16>(event.p1),
                                          event.p4,
                                          static_cast<u16>(event.p5),
                                          static_cast<u8>(event.p5 >> 24),
                                          0,
                                          event.p2 < MAX_DRIVES ? narrow(event.p2) : u8{UINT8_MAX},
                                          u64{event.p3} << 32 | event.p4,
                                          place.box_index,
                                          place.box,
                                          place.port,
                                          place.bay};
    event.say("Fatal drive error,");
    say_place(event, place.port, place.box, place.bay);
}

// The first block is split over two parameters: p2 = 1 and p3 = 0x10 make block 0x100000010.
// Nothing but block and count is written, so the unit stays in place, and the returned reference
// lets a caller add the rest.
block_range_fields &fill_range(const event_writer &event)
{
    auto &fields = event.fields<block_range_fields>();
    fields.block = event.p2 << 32 | event.p3;
    fields.block_count = event.p4;
    return fields;
}

void say_range(const event_writer &event, const char *what)
{
    // The last block is included in the range: 0x80 blocks from 0x100000010 end at 0x10000008F.
    // The start is printed as two halves, and %08X pads the lower one with zeros so that the
    // digits join into one number.
    const u64 last = fill_range(event).block + event.p4 - 1;
    event.say("%s, LDrv=%lu LBA=0x%lX%08X-0x%09lX", what, event.p1, event.p2, event.p3, last);
}

void describe_surface_scan(const event_writer &event)
{
    // Filled for each detail before the switch. The cases that call say_range fill the same range
    // a second time, with the same values.
    block_range_fields &fields = fill_range(event);
    fields.drive = static_cast<u16>(event.p5);
    if (event.p5 < MAX_DRIVES && drive_params[event.p5].drive_present)
        fields.place = place_by_path(event.p5);
    // The volume may have no current layout, in which case the mode stays zero.
    if (const logical_data *layout = get_current_logical_data(narrow(event.p1)))
        fields.fault_tolerance_mode = layout->fault_tolerance_mode;

    // The fields are complete at this point but for the pass count. A detail without a case here
    // keeps its fields and gets no text.
    switch (event.id.detail) {
    case EVENT_SURFACE_INITIALISED.detail:
        return event.say("Parity/consistency initialization complete, logical drive %lu", event.p1);
    case EVENT_SURFACE_UNREADABLE.detail:
        return say_range(event, "Surface Scan URE");
    case EVENT_SURFACE_PASS_DONE.detail:
        return event.say("Surface Scan completed successful pass, logical drive %lu", event.p1);
    case EVENT_SURFACE_INCONSISTENT.detail:
        return say_range(event, "Inconsistent stripe");
    case EVENT_SURFACE_DATA_FIXED.detail:
        event.say("Fixed inconsistent data drive,");
        return say_place(event, fields.place.port, fields.place.box, fields.place.bay);
    case EVENT_SURFACE_PARITY_FIXED.detail:
        return say_range(event, "Fixed inconsistent parity");
    case EVENT_SURFACE_INIT_FORCED.detail:
        return event.say("Parity/consistency initialization FORCED complete, logical drive %lu", event.p1);
    case EVENT_SURFACE_PASS_COUNT.detail:
        // p2 is a count of passes in this event, not the upper half of a block number. It must be
        // stored after fill_range, which has written its own value over the same bytes.
        store_le32(&fields.block, static_cast<u32>(event.p2));
        return event.say("Surface Analysis Pass Information, LDrv=%lu Number of passes=%lu", event.p1, event.p2);
    }
}

void describe_volume(const event_writer &event)
{
    // The unit is stored before the branches, so an event that sets further members one by one, or
    // none, still has it. A branch that assigns a whole structure has to pass the unit in again.
    const u16 unit = event.fields<le16>() = static_cast<u16>(event.p1);
    if (event.id == EVENT_VOLUME_STATE_CHANGED) {
        // The state in p3 is the one that the text calls the new state; the one in p2 goes into
        // the fields alone.
        const auto state = static_cast<volume_state_code>(event.p3);
        event.fields<volume_state_fields>() = {unit,
                                               static_cast<volume_state_code>(event.p2),
                                               state,
                                               {static_cast<u8>(event.p4)},
                                               static_cast<u8>(event.p5)};
        event.say("State change, logical drive %u, new state=%s", unit, volume_state_ascii(state));
    } else if (event.id == EVENT_MEDIA_EXCHANGED) {
        event.say("Media exchanged detected, logical drive %u", unit);
    } else if (event.id == EVENT_REBUILD_READ_ERROR || event.id == EVENT_REBUILD_WRITE_ERROR) {
        describe_rebuild_abort(event, event.id == EVENT_REBUILD_READ_ERROR ? "read" : "write");
    } else if (event.id == EVENT_FATAL_DRIVE_ERROR) {
        describe_fatal_error(event);
    } else if (event.id == EVENT_REBUILD_UNREADABLE) {
        say_range(event, "Rebuild URE");
    } else if (event.id.subclass == EVENT_SURFACE_INITIALISED.subclass) {
        describe_surface_scan(event);
    } else if (event.id.subclass == EVENT_CACHE_VOLUME_NOT_RESTORED.subclass) {
        // The structure for box parts is borrowed for its second 16-bit member, which leaves the
        // unit stored above untouched.
        event.fields<box_part_fields>().second = static_cast<u16>(event.p2);
        event.say("Fennicache metadata restore failure primary volume %u cache volume %lu", unit, event.p2);
    }
}

// ---- The controller itself.

void describe_controller(const event_writer &event)
{
    if (event.id == EVENT_REDUNDANT_CONTROLLER_STATUS) {
        event.fields<two_word_fields>() = {static_cast<u32>(event.p1), static_cast<u32>(event.p2)};
        event.say("Redundant controller status change");
    } else if (event.id.event_class == EVENT_CLASS_CONSOLE && !event.from_log) {
        // p1 is the address of the characters and p2 their number, so the line needs no zero byte
        // at its end. log_next_console_line passes a buffer on its own stack, hence the text must
        // be copied out during the call and can't be fetched for an event from the log.
        event.say("%.*s", static_cast<int>(event.p2), reinterpret_cast<const char *>(event.p1));
    } else if (event.id == EVENT_PREVIOUS_LOCKUP) {
        event.fields<lockup_fields>() = {static_cast<u8>(event.p1), static_cast<u32>(event.p2)};
        event.say("Previous Firmware Lockup Detected, Lockup Code=%lu Detail=0x%08lX", event.p1, event.p2);
    } else if (event.id == EVENT_FIRMWARE_LOCKED) {
        event.say("Firmware has been locked and may not be flashed to another version");
    } else if (event.id == EVENT_FIRMWARE_UNLOCKED) {
        event.say("Firmware has been unlocked and may now be flashed");
    }
}

// In this table and the security tables below, the position of a text is the detail of its event.
// A text put in the middle would shift the details after it to the wrong words.
constexpr const char *encryption_mode_texts[] = {
    "Encryption has been configured for local key management mode",
    "Encryption has been configured for remote key management mode",
    "Encryption has been disabled",
    "Plaintext logical drives can be created while encryption is enabled",
    "Plaintext logical drives cannot be created while encryption is enabled",
    "Local controller caching of drive keys has been enabled",
    "Local controller caching of drive keys has been disabled",
    "Encryption has been enabled",
};

constexpr const char *key_and_password_texts[] = {
    "The encryption master key has been set",
    "The encryption master key has been changed",
    "The crypto officer password has been set",
    "The crypto officer password recovery question and answer have been set",
    "The user password has been set",
    "The crypto officer password has been reset using the recovery parameters",
    "The controller password has been set",
    "The controller password has been cleared",
    "The controller password has been temporarily disabled",
    "The controller password has been re-enabled",
    "The encryption role permissions have been changed",
    "The encryption role permissions have been reset",
};

constexpr const char *rejected_access_texts[] = {
    "An attempt to change the crypto officer password was rejected",
    "The crypto officer password reset is disabled due to many failed attempts",
    "The crypto officer password reset has been enabled",
    "A failed attempt to enter the controller password has been detected",
    "The controller is locked due to many failed controller password attempts",
    "A failed attempt to login as the crypto officer has been detected",
    "Crypto officer login is temporarily disabled due to many failed login attempts",
    "Crypto officer login is re-enabled",
    "A failed attempt to login as the user has been detected",
    "User login is temporarily disabled due to many failed login attempts",
    "User login is re-enabled",
};

constexpr const char *zeroized_texts[] = {
    "Critical security parameters have been zeroized per request",
    "Critical security parameters have been zeroized because of a corrupted NVRAM",
};

constexpr const char *key_manager_link_texts[] = {
    "A communication failure with Obel has occurred",
    "A communication failure with the remote key manager has occurred",
    "Locally cached drive keys cleared per security settings",
};

constexpr const char *missing_key_texts[] = {
    "A master key needed by this controller was missing on the remote key manager",
    "An incorrect master key was present in the remote key manager",
    "Drive keys needed by this controller are missing on the remote key manager",
    "Incorrect drive keys were present in the remote key manager",
};

constexpr const char *encrypted_offline_texts[] = {
    "Encrypted logical drives are offline because encryption is not enabled",
    "Encrypted logical drives are offline because of an encryption mode mismatch",
    "Encrypted logical drives are offline because encryption is not supported",
    "Encrypted logical drives are offline because of a local master key mismatch",
};

constexpr const char *key_manager_redundancy_texts[] = {
    "Obel is set to operate with a redundant remote key manager configuration",
    "Obel is set to operate with a non-redundant remote key manager configuration",
    "Remote key manager configuration is no longer redundant",
    "Remote key manager redundancy has been re-established",
};

void describe_security(const event_writer &event)
{
    // A table's position here is the subclass. Spans keep the length of each table, so that the
    // detail is tested against its own table: subclass 2 with detail 7 says that crypto officer
    // login is re-enabled, while subclass 1 with detail 12 is past its twelve texts and says
    // nothing.
    static constexpr std::span<const char *const> by_subclass[] = {
        encryption_mode_texts,  key_and_password_texts, rejected_access_texts,   zeroized_texts,
        key_manager_link_texts, missing_key_texts,      encrypted_offline_texts, key_manager_redundancy_texts};
    // This event has the subclass right after the tables, which is 8 for the eight listed. Another
    // table would move it to 9, so the list can't grow without changing the id matched here.
    constexpr event_id KEY_IMPORTED{EVENT_CLASS_SECURITY, count_of(by_subclass), 0};

    if (event.id == KEY_IMPORTED)
        event.say("Logical drive U%02lu with a different local master key has been imported", event.p1);
    else if (event.id.subclass < count_of(by_subclass) && event.id.detail < by_subclass[event.id.subclass].size())
        event.say("%s", by_subclass[event.id.subclass][event.id.detail]);
}

void describe_broadcast(const event_writer &event)
{
    static constexpr const char *kinds[] = {
        "Broadcast Change",   "Broadcast Reserved Change 0",  "Broadcast Reserved Change 1", "Broadcast SES",
        "Broadcast Expander", "Broadcast Asynchronous Event", "Broadcast Reserved 3",        "Broadcast Reserved 4"};
    if (event.id.subclass == EVENT_SAS_BROADCAST.subclass)
        event.say("%s", event.by_detail(kinds));
}

}  // namespace

void event_writer::say(const char *format, ...) const
{
    // Successive calls append: after "Fatal drive error," the next text starts at offset 18. This
    // relies on the text being zero-filled before the first call.
    const size_t used = strlen(record->text);
    va_list arguments;
    va_start(arguments, format);
    // The size passed is the room that is left, including the final zero, so a long text is cut
    // short and stays terminated.
    vsnprintf(record->text + used, sizeof record->text - used, format, arguments);
    va_end(arguments);
}

// Callers pass null when they have no connector to name, so the board's conversion has to accept
// it.
event_port port_named(const char *connector_name)
{
    event_port port;
    board_connector_name_to_qv_format(port.name, connector_name);
    return port;
}

event_port port_of_device(u64 device, u32 path)
{
    // The test is made on the 64-bit number, before the cast. Otherwise 0x100000001 would be cut
    // to 1 and name the port of another device.
    return port_named(device < MAX_DRIVES ? get_connector_name_for_device(static_cast<unsigned>(device), path)
                                          : nullptr);
}

u8 box_of_device(u64 device, u32 path)
{
    return device < MAX_DRIVES ? get_box_number_for_device(static_cast<u32>(device), path) : 0;
}

event_text printable(event_port port)
{
    return {{port.name[0] ? port.name[0] : '?', port.name[1] ? port.name[1] : '?'}};
}

void describe_box_part(const event_writer &event, const char *what)
{
    auto &fields = event.fields<box_part_fields>();
    // Environment events keep one byte of each parameter and other classes two: 0x1234 is stored
    // as 0x34 for the first and whole for the second.
    const u16 mask = event.id.event_class == EVENT_CLASS_ENVIRONMENT ? UINT8_MAX : UINT16_MAX;
    const auto field = [mask](u64 parameter) { return static_cast<u16>(parameter & mask); };
    // This assignment resets the whole structure, so port and box must be set after it. The range
    // test below uses the unmasked p3, which is the box index.
    fields = {field(event.p1), field(event.p2), field(event.p3)};

    // Only a hot plug spells out that the port is unknown.
    if (event.p3 <= MAX_BOXES || event.id.event_class == EVENT_CLASS_HOT_PLUG) {
        fields.port = port_of_box(event.p3);
        fields.box = number_of_box(event.p3);
    }
    // Null asks for the fields alone, for a caller that writes its own text from them.
    if (what)
        event.say("%s, Port=%s, storage system %u - %s", what, printable(fields.port).text, fields.box,
                  serial_number_of_box(event.p3).text);
}

void fill_detail(event_notify_record *record, const event_parameters &p, bool from_log)
{
    // The id is read from the record, so class, subclass and detail must be in it before the call.
    const event_writer event{p.p1, p.p2, p.p3, p.p4, p.p5, record, record->id(), from_log};
    switch (event.id.event_class) {
    case EVENT_CLASS_NOTIFIER:
        return describe_notifier(event);
    case EVENT_CLASS_HOT_PLUG:
        return describe_hot_plug(event);
    case EVENT_CLASS_HARDWARE:
        return fill_detail_hardware(event);
    case EVENT_CLASS_ENVIRONMENT:
        return describe_environment(event);
    case EVENT_CLASS_DRIVE:
        return describe_drive(event);
    case EVENT_CLASS_VOLUME:
        return describe_volume(event);
    case EVENT_CLASS_SECURITY:
        return describe_security(event);
    case EVENT_CLASS_BROADCAST:
        return describe_broadcast(event);
    default:
        // Classes without a case end up here, the console's among them. A class past the last
        // known one is reported on the console and then still passed on to describe_controller,
        // which ignores an id it doesn't match.
        if (event.id.event_class > EVENT_CLASS_BROADCAST)
            sob_error("invalid event C/S/D: %u/%u/%u\n", event.id.event_class, event.id.subclass, event.id.detail);
        return describe_controller(event);
    }
}

}  // namespace tarvo
