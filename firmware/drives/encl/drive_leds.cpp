#include "firmware/drives/encl/drive_leds.h"

#include "firmware/drives/drive/sanitize.h"
#include "firmware/records/drives/boxes.h"
#include "firmware/records/drives/drive.h"
#include "firmware/runtime/resource/memory.h"

namespace tarvo {

blink_record *blink_data;
u32 blink_start_time;
shared<u8> led_update_needed;

namespace {

// The background task clears `led_update_needed` before it looks at the drives, so that is set last.
template <typename Predicate>
void mark_drives(Predicate wanted)
{
    for (u32 drive = 0; drive < MAX_DRIVES; drive++)
        if (wanted(drive))
            drive_params[drive].led.update_needed = 1;
    led_update_needed = 1;
}

}  // namespace

void encl_init()
{
    blink_data = mem_alloc_zeroed<blink_record>(MEM_LPRAM, MEM_WAIT);
}

void update_drive_leds(u32 which)
{
    mark_drives([which](u32 drive) {
        const drive_parms &params = drive_params[drive];
        if (which != ALL_DRIVE_LEDS)
            return drive == which && !params.non_disk_device_present;
        return params.drive_present || is_drive_sanitizing(drive) || (params.drive_installed && disk_has_link(drive));
    });
}

void update_drive_leds_in_background()
{
    mark_drives([](u32 drive) { return drive_params[drive].drive_present != 0; });
}

void rewrite_box_leds(u32 index)
{
    box_record *box = present_box(index);
    if (!box)
        return;
    interrupts_off lock;
    box->leds_lost = false;
    box->control_page_update_needed = box->protocol == BOX_SES;
    mark_drives([&](u32 drive) {
        return box->is_backplane() ? backplane_of_drive(drive) == box : drive_params[drive].box_index == index;
    });
}

void rewrite_lost_leds(u32 box)
{
    if (sas_enclosure[box].leds_lost)
        rewrite_box_leds(box);
    led_update_needed = 1;
}

void update_locate_leds()
{
    mark_drives([](u32 drive) { return drive_params[drive].drive_installed != 0; });
}

}  // namespace tarvo
