#include "firmware/drives/encl/ses/ses_control.h"

#include <algorithm>
#include <cstring>

#include "firmware/base/arithmetic.h"
#include "firmware/base/bit_set.h"
#include "firmware/drives/drive/expander.h"
#include "firmware/drives/drive/identify/device_info.h"
#include "firmware/drives/encl/led_state.h"
#include "firmware/drives/encl/ses/enclosure_error.h"
#include "firmware/drives/encl/ses/ses_pages.h"
#include "firmware/drives/encl/ses/shelf_bays.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/io_path.h"

namespace tarvo {
namespace {

// A control page on its way to the processor that was active when it was written.
struct control_page {
    owned_buffer buffer;
    u32 sep = PAL_NO_DEVICE;

    explicit operator bool() const { return sep != PAL_NO_DEVICE; }
    [[nodiscard]] bool send() const { return *this && !status_failed(ses_send_control_page(sep, buffer)); }
};

u32 control_page_bytes(u32 index)
{
    interrupts_off lock;
    const ses_config_pages *pages = active_pages(index);
    return pages ? pages->ses_control_page.size : 0;
}

// `fill` gets the elements of the type, under the global lock. Nothing comes of it when the shelf has none of them, is
// on its way out, or is the host's to run.
template <typename Filler>
control_page write_control_page(u32 index, ses_element_type wanted, Filler fill)
{
    const box_record &box = sas_enclosure[index];
    const u32 bytes = control_page_bytes(index);
    if (bytes == 0 || (IoPathVars.all_connectors_hba && box.sep_mode == SEP_MODE_HOST_VISIBLE))
        return {};
    control_page control = {SHRAM_buffer(bytes)};

    interrupts_off lock;
    if (control_page_bytes(index) != bytes || (pal_device(box.drive).DevState & DEV_REMOVED))
        return control;
    const ses_page configuration = active_pages(index)->ses_config_page;
    const std::optional<ses_type> type = ses_types(configuration).find(wanted);
    if (!type || type->count == 0)
        return control;

    const ses_page page = {control.buffer, bytes};
    head_of(page) = {{SES_PAGE_STATUS, 0, static_cast<u16>(bytes - sizeof(page_header))},
                     head_of(configuration).generation};
    fill(elements_of(page, *type));
    control.sep = box.drive;
    return control;
}

// Calls `visit` with each drive index of the shelf that passes, and its slot.
template <typename Filter, typename Visitor>
void for_each_slot(u32 index, size_t slots, Filter passes, Visitor visit)
{
    for (u32 drive = PALMGR.MaxDirectAttachDevices; drive < MAX_DRIVES; drive++) {
        const drive_parms &params = drive_params[drive];
        if (params.box_index != index || !passes(params))
            continue;
        const u32 slot = params.ses_array_elem_index;
        if (slot < 1 || slot > slots)
            ENCLOSURE_ERROR(index, ENCL_INVALID_ELEMENT | ENCL_ONCE, "D%03u SES array element number %u (> %u)", drive,
                            slot, sas_enclosure[index].bay_count.get());
        else if (slot_is_ours(index, slot))
            visit(drive, slot);
    }
}

// ---- LEDs

ses_bits requests_for(u32 drive)
{
    const led_control_flags state = drive_params[drive].led.DriveControlLed;
    const bool idle = state.has_all(LED_CONTROL_NOT_A_MEMBER);
    const bool ok = drive_is_exposed_to_host(drive) ? drive_led_get_ok(drive) : !idle && state.has(LED_CONTROL_MEMBER);

    return bit_if(ok, SLOT_RQST_OK) | bit_if(idle, SLOT_RQST_ACTIVE) |
           bit_if(drive_led_get_rebuild(drive), SLOT_RQST_REBUILD) |
           bit_if(drive_led_get_fault(drive), SLOT_RQST_FAULT) | bit_if(drive_led_get_prdfail(drive), SLOT_PRDFAIL) |
           bit_if(drive_led_get_identify(drive), SLOT_RQST_IDENT) |
           bit_if(drive_led_get_do_not_remove(drive), SLOT_DO_NOT_REMOVE);
}

control_page write_slots(u32 index)
{
    return write_control_page(index, SES_ARRAY_SLOT, [index](std::span<ses_element> slots) {
        for (u32 slot = 1; slot < slots.size(); slot++)
            if (slot_is_ours(index, slot))
                slots[slot].set(SES_SELECT |
                                bit_if(sas_enclosure[index].i2c_detected_map & slot_bit(slot), SLOT_RQST_FAULT));

        for_each_slot(
            index, slots.size() - 1, [](const drive_parms &it) { return it.drive_installed != 0; },
            [&](u32 drive, u32 slot) { slots[slot].set(SES_SELECT | requests_for(drive)); });
    });
}

// Whether the page differs from the last one that was sent. Takes it for sent: if that fails, the box is written whole
// anyway.
bool is_news(u32 index, const control_page &control)
{
    interrupts_off lock;
    box_record &box = sas_enclosure[index];
    if (!control || control_page_bytes(index) != control.buffer.size() || box.drive != control.sep)
        return false;

    const ses_page sent = active_pages(index)->ses_control_page;
    const bool differs = memcmp(sent.bytes, control.buffer, sent.size) != 0;
    memcpy(sent.bytes, control.buffer, sent.size);
    return std::exchange(box.control_page_update_needed, 0) || differs;
}

// The zones may have changed, and a slot that is another controller's by now is not to be touched.
void refresh_zones(u32 index)
{
    u32 expanders = 0;
    {
        interrupts_off lock;
        if (!active_pages(index))
            return;
        for (const u32 expander : sas_enclosure[index].active_module()->module_exp_dev_index)
            expanders |= bit_if(expander != 0, 1u << expander);
    }
    for (const u32 expander : bits_in(expanders))
        GetExpanderDiscoverParams(expander);
}

void commit_leds(u32 index)
{
    box_record &box = sas_enclosure[index];
    control_page control = write_slots(index);
    if (!is_news(index, control))
        return;
    if (PALMGR.Flags & PALMGR_ZONING) {
        refresh_zones(index);
        control = write_slots(index);
    }

    const bool sent = control.send();
    interrupts_off lock;
    // A module that has taken over meanwhile has asked for the page itself.
    if (!sent && !box.control_page_update_needed)
        box.leds_lost = true;
}

// ---- Displays

// With zoning the display is shared with other controllers, to which the shelf has other numbers.
template <typename Filler>
bool send_to_display(u32 index, ses_element_type display, Filler fill)
{
    return !(PALMGR.Flags & PALMGR_ZONING) && write_control_page(index, display, fill).send();
}

bool ses_send_display_element(u32 index, const char *digits)
{
    return send_to_display(index, SES_DISPLAY, [=](std::span<ses_element> places) {
        for (size_t place = 1; place < std::min<size_t>(places.size(), 3); place++) {
            places[place].set(SES_SELECT);
            places[place].byte[2] = static_cast<u8>(digits[place - 1]);
        }
    });
}

bool ses_send_seven_seg_dsply_data(u32 index, const char *two_characters, bool is_connector)
{
    constexpr u8 CHARACTER_BITS = 0x7F;
    return send_to_display(index, SES_SEVEN_SEGMENT_DISPLAY, [=](std::span<ses_element> displays) {
        displays[1].set(SES_SELECT | SEGMENTS_ON | bit_if(is_connector, SEGMENTS_SHOW_CONNECTOR));
        displays[1].byte[2] = two_characters[0] & CHARACTER_BITS;
        displays[1].byte[3] = two_characters[1] & CHARACTER_BITS;
    });
}

ses_element temperature_of(const drive_parms &drive)
{
    const bool known = drive.current_temp != TEMPERATURE_UNKNOWN;
    ses_element element = {};
    if (known)
        element = {{0, drive.current_temp, drive.threshold_temp, drive.max_temp}};
    element.set(element.bits() | SES_SELECT | bit_if(!known, DRIVE_TEMPERATURE_UNKNOWN));
    return element;
}

}  // namespace

void ses_led_commit_all()
{
    for (u32 index = 0; index < MAX_BOXES; index++)
        if (sas_enclosure[index].protocol == BOX_SES && !sas_enclosure[index].leds_lost)
            commit_leds(index);
}

void ses_send_drive_temp_data()
{
    for (u32 index = 0; index < MAX_BOXES; index++) {
        const control_page control = write_control_page(index, SES_DRIVE_TEMPERATURE, [=](std::span<ses_element> bays) {
            for_each_slot(
                index, bays.size() - 1, [](const drive_parms &it) { return it.drive_present != 0; },
                [&](u32 drive, u32 slot) { bays[slot] = temperature_of(drive_params[drive]); });
        });
        // The next minute brings new ones.
        (void)control.send();
    }
}

void ses_show_box_number(u32 index)
{
    const box_record &box = sas_enclosure[index];
    const char digits[2] = {static_cast<char>('0' + box.box_on_port / 10 % 10),
                            static_cast<char>('0' + box.box_on_port % 10)};
    char connector[2];
    {
        interrupts_off lock;
        if (!active_pages(index))
            return ENCLOSURE_ERROR(index, ENCL_NO_ACTIVE_MODULE, "for its display");
        std::copy_n(box.connector_name, sizeof connector, connector);
    }

    if (!ses_send_display_element(index, digits) && ses_send_seven_seg_dsply_data(index, connector, true))
        ses_send_seven_seg_dsply_data(index, digits, false);
}

}  // namespace tarvo
