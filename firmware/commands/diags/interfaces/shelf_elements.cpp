// The elements of one type in a shelf. The pages of a box record may be replaced whenever the global lock is free, so
// what goes to the shelf is a copy, and what comes from it is looked at beside the configuration as it is then.
#include "firmware/commands/diags/interfaces/shelf_elements.h"

#include <algorithm>

#include "firmware/commands/diags/interfaces/device_search.h"
#include "firmware/drives/encl/ses/ses_pages.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

constexpr u32 MAX_OCCURRENCES = 2;

// Global lock held. Null for a device that is absent, since a command to it might never end.
const ses_config_pages *pages_of(u32 sep)
{
    const bool is_there = GetEnclosureData(sep) && pal_device(sep).DevPresStatus;
    return is_there ? active_pages(drive_params[sep].box_index) : nullptr;
}

// Calls `visit` with each element of the type and its number, and returns how many there are. A page that is too short
// for the configuration has none.
template <typename Visitor>
u8 for_each_element(const ses_config_pages *pages, ses_page page, u8 wanted, Visitor visit)
{
    if (!pages || page.size < ses_types(pages->ses_config_page).page_bytes())
        return 0;
    u8 count = 0;
    for (const ses_type type : ses_types(pages->ses_config_page))
        if (type.type == wanted && type.occurrence < MAX_OCCURRENCES)
            for (ses_element &element : elements_of(page, type).subspan(1))
                if (count < MAX_ELEMENTS_OF_TYPE)
                    visit(element, count++);
    return count;
}

// The record's page is changed too, so that the next change of a drive's LEDs finds it different and sends its own.
owned_buffer merge_into_control_page(u32 sep, u8 type, element_values values, ses_bits mask)
{
    interrupts_off lock;
    const ses_config_pages *pages = pages_of(sep);
    const ses_page control = pages ? pages->ses_control_page : ses_page{};
    const auto merge = [&](ses_element &element, u8 number) {
        element.set((element.bits() & ~mask) | (ses_bits{values[number]} & mask));
    };
    if (for_each_element(pages, control, type, merge) == 0)
        return {};

    head_of(control) = {{SES_PAGE_STATUS, 0, static_cast<u16>(control.size - sizeof(page_header))},
                        head_of(pages->ses_config_page).generation};
    owned_buffer copy = SHRAM_buffer(control.size, MEM_NO_WAIT);  // a wait would give the lock up
    std::copy_n(control.bytes, copy.size(), copy.data());
    return copy;
}

}  // namespace

u8 GetTotalNumberOfElements(u32 sep, u8 type)
{
    interrupts_off lock;
    const ses_config_pages *pages = pages_of(sep);
    return pages ? for_each_element(pages, pages->ses_control_page, type, [](ses_element &, u8) {}) : 0;
}

u8 diag_ses_get_status_page(u32 sep, u8 type, element_values status)
{
    std::ranges::fill(status, 0);
    const u8 count = GetTotalNumberOfElements(sep, type);
    if (count == 0)
        return 0;

    const fetched_page fetched = ses_whole_page(SES_PAGE_STATUS, sep);
    interrupts_off lock;
    const auto take = [&](const ses_element &element, u8 number) { status[number] = element.bits().bits; };
    if (for_each_element(pages_of(sep), fetched.page(), type, take) == 0)
        UART_Print(0, "STATUS NOT OK\n");
    return count;
}

request_status SetSelectedEnclosureControl(u32 sep, u8 type, element_values values, ses_bits mask)
{
    const owned_buffer page = merge_into_control_page(sep, type, values, mask);
    return page.data() ? ses_send_control_page(sep, page) : STATUS_FAILED;
}

}  // namespace tarvo
