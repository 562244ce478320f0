#include "firmware/drives/encl/ses/ses_alarms.h"

#include <algorithm>
#include <cstring>

#include "firmware/base/arithmetic.h"
#include "firmware/drives/encl/drive_leds.h"
#include "firmware/drives/encl/ses/ses_pages.h"
#include "firmware/drives/encl/ses/shelf_bays.h"
#include "firmware/records/drives/drive.h"
#include "firmware/records/events/event_notifier.h"

namespace tarvo {
namespace {

using elements = std::span<const ses_element>;

// A shelf of BOX_TYPE_35_BAYS has four power supplies, and needs only two.
constexpr long SPARE_SUPPLIES_OF_LARGE_SHELF = 2;

// One look at a status page. An event may give up the global lock, and then the pages may go: so the events wait until
// the look is over. The host's queue could not take more than there is room for here.
class status_look {
public:
    explicit status_look(u32 box_index) : index(box_index), box(sas_enclosure[index]), alarms(*box.alarm_data) {}

    // `element` counts from 1, and is 0 for the overall one.
    void report(event_id event, size_t element, u32 fan_group = 0)
    {
        if (count_ < count_of(events_))
            events_[count_++] = {event, static_cast<u8>(element - 1), static_cast<u8>(fan_group)};
    }

    void log_events() const
    {
        for (const auto &it : std::span(events_, count_))
            _log_event(it.event, 0, it.element, index, it.fan_group);
    }

    const u32 index;
    box_record &box;
    sas_local_alarm_data &alarms;

private:
    struct {
        event_id event;
        u8 element;
        u8 fan_group;
    } events_[100];
    size_t count_ = 0;
};

// ---- Fans

bool fan_is_lost(ses_element fan)
{
    return fan.status() == SES_CRITICAL || fan.status() == SES_NOT_INSTALLED;
}

bool fan_is_bad(ses_element fan)
{
    return fan_is_lost(fan) || fan.status() == SES_NONCRITICAL;
}

void report_fan(status_look &look, event_id event, size_t element, const ses_type &group)
{
    look.report(event, element, group.occurrence + 1);
    if (event != EVENT_FAN_INSERTED && event != EVENT_FAN_OK)
        look.alarms.count(COUNT_FAN_ALARMS);
}

void report_bad_fans(status_look &look, const ses_type &group, elements fans)
{
    if (fan_is_bad(fans[0]))
        report_fan(look, fan_is_lost(fans[0]) ? EVENT_FAN_FAILED : EVENT_FAN_DEGRADED, 0, group);
    for (size_t fan = 1; fan < fans.size(); fan++)
        if (fan_is_bad(fans[fan]))
            report_fan(look, EVENT_FAN_DEGRADED, fan, group);
}

void compare_fans(status_look &look, const ses_type &group, elements before, elements now)
{
    for (size_t fan = 0; fan < now.size(); fan++) {
        const ses_status was = before[fan].status(), is = now[fan].status();
        const bool works = is == SES_OK || is == SES_CRITICAL || is == SES_NONCRITICAL;
        if (is == was)
            continue;
        if (was == SES_NOT_INSTALLED && works)
            report_fan(look, EVENT_FAN_INSERTED, fan, group);

        if (is == SES_NOT_INSTALLED)
            report_fan(look, EVENT_FAN_REMOVED, fan, group);
        else if (is == SES_CRITICAL || is == SES_NONCRITICAL)
            report_fan(look, is == SES_CRITICAL ? EVENT_FAN_FAILED : EVENT_FAN_DEGRADED, fan, group);
        else if (is == SES_OK && fan_is_bad(before[fan]))
            report_fan(look, EVENT_FAN_OK, fan, group);
    }
}

void set_fan_alarms(status_look &look, const ses_types &types, ses_page status)
{
    bool all_failed = true, any_bad = false;
    for (const ses_type group : types) {
        if (group.type != SES_COOLING)
            continue;
        const elements fans = elements_of(status, group);
        all_failed &= fan_is_lost(fans[0]) || (group.count != 0 && std::ranges::all_of(fans.subspan(1), fan_is_bad));
        any_bad |= std::ranges::any_of(fans, fan_is_bad);
    }
    look.alarms.alarm_status.set(ALARM_FANS, any_bad && all_failed);
    look.alarms.alarm_status.set(ALARM_SOME_FANS, any_bad && !all_failed);
}

// ---- Power supplies

void note_supply(status_look &look, event_id event, size_t supply)
{
    const bool bad = event == EVENT_POWER_SUPPLY_FAULT || event == EVENT_POWER_SUPPLY_REMOVED;
    const auto bit = static_cast<u32>(slot_bit(static_cast<u32>(supply)));
    u32 &outstanding = look.box.ps_outstanding_alarm_bits;

    look.report(event, supply);
    outstanding = bad ? outstanding | bit : outstanding & ~bit;
    look.alarms.alarm_status.set(ALARM_POWER, bad || outstanding != 0);
    if (bad)
        look.alarms.count(COUNT_POWER_ALARMS);
}

void compare_supplies(status_look &look, elements before, elements now)
{
    for (size_t supply = 1; supply < now.size(); supply++) {
        const ses_status was = before[supply].status(), is = now[supply].status();
        const bool alarmed = look.box.ps_outstanding_alarm_bits & slot_bit(static_cast<u32>(supply));
        if (is == was)
            continue;
        if (is == SES_CRITICAL)
            note_supply(look, EVENT_POWER_SUPPLY_FAULT, supply);
        else if (is == SES_NOT_INSTALLED)
            note_supply(look, EVENT_POWER_SUPPLY_REMOVED, supply);
        else if (is == SES_OK && was == SES_NOT_INSTALLED)
            note_supply(look, EVENT_POWER_SUPPLY_INSERTED, supply);
        else if (is == SES_OK && (was == SES_CRITICAL || alarmed))
            note_supply(look, EVENT_POWER_SUPPLY_OK, supply);
    }
}

// ALARM_POWER is among the valid bits while the supplies are redundant.
void note_redundancy(status_look &look, elements supplies)
{
    const long absent = std::ranges::count(supplies.subspan(1), SES_NOT_INSTALLED, &ses_element::status);
    look.alarms.valid_alarm_bits.set(ALARM_POWER,
                                     absent <= (look.box.type == BOX_TYPE_35_BAYS ? SPARE_SUPPLIES_OF_LARGE_SHELF : 0));
}

// ---- Temperatures

void raise_temperature_alarm(status_look &look, size_t sensor, bool critical)
{
    look.report(critical ? EVENT_BOX_TEMPERATURE : EVENT_BOX_TEMPERATURE_WARNING, sensor);
    look.alarms.temp_status |= critical ? TEMPERATURE_CRITICAL : TEMPERATURE_WARNING;
    look.alarms.alarm_status |= ALARM_TEMPERATURE;
    look.alarms.count(COUNT_TEMPERATURE_ALARMS);
    look.box.flags |= BOX_TEMPERATURE_ALARM;
}

// Without `before` every sensor was cool.
void compare_temperatures(status_look &look, elements before, elements now)
{
    constexpr ses_bits HOT = SENSOR_TOO_HOT | SENSOR_WARNS;
    ses_bits shown = {};
    size_t last_hot = 1;
    for (size_t sensor = 1; sensor < now.size(); sensor++) {
        const ses_bits was = before.empty() ? ses_bits{} : before[sensor].bits();
        if (const ses_bits risen = now[sensor].bits() & ~was & HOT)
            raise_temperature_alarm(look, sensor, risen.has(SENSOR_TOO_HOT));
        shown |= now[sensor].bits() & HOT;
        last_hot = was & HOT ? sensor : last_hot;
    }
    if (!(look.box.flags & BOX_TEMPERATURE_ALARM))
        return;

    look.alarms.temp_status &=
        bit_if(shown.has(SENSOR_TOO_HOT), TEMPERATURE_CRITICAL) | bit_if(shown.has(SENSOR_WARNS), TEMPERATURE_WARNING);
    if (!shown) {
        look.report(EVENT_BOX_TEMPERATURE_NORMAL, last_hot);
        look.alarms.alarm_status &= ~ALARM_TEMPERATURE;
        look.box.flags &= ~(BOX_TEMPERATURE_ALARM | BOX_DRIVE_OVERHEATED);
    }
}

// ---- Slots

// A disk that has lost its link shows fault for as long as it is in its slot, and only the shelf sees it go.
void note_empty_slot(status_look &look, u32 slot)
{
    box_record &box = look.box;
    box.drive_installed_map &= ~slot_bit(slot);
    if (box.i2c_detected_map & slot_bit(slot))
        led_update_needed = 1;
    box.i2c_detected_map &= ~slot_bit(slot);

    const u32 drive = drive_in_slot(look.index, slot);
    if (drive != MAX_DRIVES && !disk_has_link(drive) && drive_params[drive].drive_installed.exchange(0)) {
        box.drive_present_map &= ~slot_bit(slot);
        update_drive_leds(drive);
    }
}

void note_slots(status_look &look, elements slots)
{
    for (u32 slot = 1; slot < slots.size(); slot++) {
        const ses_status status = slots[slot].status();
        if (status == SES_NOT_INSTALLED || status == SES_NO_ACCESS)
            note_empty_slot(look, slot);
        else if (status != SES_UNSUPPORTED && slot_is_ours(look.index, slot))
            look.box.drive_installed_map |= slot_bit(slot);
    }
}

// What follows from the page as it is, whatever it was before.
void note_state(status_look &look, const ses_types &types, ses_page status)
{
    set_fan_alarms(look, types, status);
    look.alarms.valid_alarm_bits = bit_if(types.find(SES_COOLING).has_value(), ALARM_FANS) |
                                   bit_if(types.find(SES_TEMPERATURE_SENSOR).has_value(), ALARM_TEMPERATURE);
    if (const std::optional<ses_type> supplies = types.find(SES_POWER_SUPPLY))
        note_redundancy(look, elements_of(status, *supplies));
    if (const std::optional<ses_type> slots = types.find(SES_ARRAY_SLOT))
        note_slots(look, elements_of(status, *slots));
}

}  // namespace

void ses_initial_check_status_page(u32 index)
{
    const ses_config_pages &pages = *active_pages(index);
    const ses_types types(pages.ses_config_page);
    status_look look(index);

    // The record may still have the alarms of the shelf's last visit.
    look.alarms.alarm_status = {};
    look.alarms.temp_status = {};
    look.box.flags &= ~BOX_TEMPERATURE_ALARM;
    look.box.ps_outstanding_alarm_bits = 0;

    for (const ses_type type : types) {
        const elements parts = elements_of(pages.ses_status_page, type);
        if (type.type == SES_COOLING)
            report_bad_fans(look, type, parts);
        if (type.type == SES_TEMPERATURE_SENSOR && type.occurrence == 0)
            compare_temperatures(look, {}, parts);
        for (size_t supply = 1; type.type == SES_POWER_SUPPLY && supply < parts.size(); supply++)
            if (parts[supply].status() == SES_CRITICAL)
                note_supply(look, EVENT_POWER_SUPPLY_FAULT, supply);
    }
    note_state(look, types, pages.ses_status_page);
    look.log_events();
}

void ses_compare_status_page(u32 index, ses_page now)
{
    const ses_config_pages &pages = *active_pages(index);
    const ses_types types(pages.ses_config_page);
    status_look look(index);

    for (const ses_type type : types) {
        const elements before = elements_of(pages.ses_status_page, type);
        if (type.type == SES_COOLING)
            compare_fans(look, type, before, elements_of(now, type));
        if (type.type == SES_POWER_SUPPLY)
            compare_supplies(look, before, elements_of(now, type));
        if (type.type == SES_TEMPERATURE_SENSOR && type.occurrence == 0)
            compare_temperatures(look, before, elements_of(now, type));
    }
    note_state(look, types, now);
    memcpy(pages.ses_status_page.bytes, now.bytes, types.page_bytes());
    look.log_events();
}

void carry_over_status(const ses_config_pages &from, const ses_config_pages &to)
{
    assert_interrupts_off();
    const ses_types old_types(from.ses_config_page);
    for (const ses_type type : ses_types(to.ses_config_page)) {
        if (type.type == SES_ARRAY_SLOT)
            continue;
        const std::span<ses_element> parts = elements_of(to.ses_status_page, type);
        std::ranges::fill(parts, ses_element{{SES_OK}});
        if (const std::optional<ses_type> old = old_types.find(type.type, type.occurrence))
            std::copy_n(elements_of(from.ses_status_page, *old).begin(), 1 + std::min(type.count, old->count),
                        parts.begin());
    }
}

}  // namespace tarvo
