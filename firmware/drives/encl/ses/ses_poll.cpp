#include "firmware/drives/encl/ses/ses_poll.h"

#include "firmware/base/bit_set.h"
#include "firmware/drives/encl/ses/ses_alarms.h"
#include "firmware/drives/encl/ses/ses_pages.h"
#include "firmware/drives/encl/ses/ses_setup.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/events/event_notifier.h"
#include "firmware/volumes/hooks.h"

namespace tarvo {
namespace {

constexpr u8 FAILED_POLLS_LIMIT = 3;

// A bit for each box.
shared<u32> polls_wanted;

struct poll_target {
    u32 sep = PAL_NO_DEVICE;
    u32 page_bytes = 0;

    bool operator==(const poll_target &) const = default;
};

poll_target target_of(u32 index)
{
    interrupts_off lock;
    const ses_config_pages *pages = active_pages(index);
    const u32 sep = sas_enclosure[index].drive;
    if (!pages || !drive_params[sep].non_disk_device_present || (pal_device(sep).DevState & DEV_REMOVED))
        return {};
    return {sep, pages->ses_status_page.size};
}

enum class poll_result { done, failed, new_generation };

// A page that has grown is read only as far as there is room, and one that has shrunk is refused.
poll_result poll(u32 index)
{
    const poll_target target = target_of(index);
    if (target.sep == PAL_NO_DEVICE)
        return poll_result::done;
    const fetched_page status = ses_received_diags_page(SES_PAGE_STATUS, target.sep, target.page_bytes);

    interrupts_off lock;
    if (target_of(index) != target)
        return poll_result::done;
    const ses_page configuration = active_pages(index)->ses_config_page;
    if (status.size < sizeof(ses_page_head))
        return poll_result::failed;
    if (head_of(status.page()).generation != head_of(configuration).generation)
        return poll_result::new_generation;
    if (status.size < ses_types(configuration).page_bytes())
        return poll_result::failed;

    sas_enclosure[index].active_module()->fatal_cmd_errors = 0;
    ses_compare_status_page(index, status.page());
    return poll_result::done;
}

bool has_failed_too_often(u32 index, u32 sep)
{
    interrupts_off lock;
    return sep != PAL_NO_DEVICE && target_of(index).sep == sep &&
           ++sas_enclosure[index].active_module()->fatal_cmd_errors >= FAILED_POLLS_LIMIT;
}

bool read_status(u32 index)
{
    const poll_result result = poll(index);
    return result == poll_result::done ||
           (result == poll_result::new_generation && ses_reload_pages(index) && poll(index) == poll_result::done);
}

}  // namespace

void ses_read_status_page(u32 index)
{
    // What it doesn't tell now, the next minute's check asks for again.
    (void)read_status(index);
}

void ses_check_status_page()
{
    for (u32 index = 0; index < MAX_BOXES; index++) {
        const u32 sep = target_of(index).sep;
        if (read_status(index) || !has_failed_too_often(index, sep))
            continue;
        fail_drive(sep, nullptr, FAIL_HARDWARE_ERROR);
        _log_event(EVENT_MANAGEMENT_MODULE_FAILED, sep);
    }
}

void ses_check_wanted_status_pages()
{
    for (const u32 index : bits_in(polls_wanted.exchange(0)))
        ses_read_status_page(index);
}

void ses_poll_soon(u32 index)
{
    polls_wanted |= 1u << index;
}

}  // namespace tarvo
