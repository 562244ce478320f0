// The pages of a box record may be replaced whenever the global lock is free, so what goes to the shelf or comes from
// it is a copy. No page is believed about its own length.
#include "firmware/commands/diags/interfaces/shelf_elements.h"

#include <algorithm>

#include "firmware/commands/diags/interfaces/device_command.h"
#include "firmware/commands/diags/interfaces/device_search.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

constexpr u8 STATUS_PAGE = 2;
constexpr u8 PAGE_FORMAT = 0x10;
constexpr u32 PAGE_HEADER_BYTES = 8;
constexpr u32 ENTRY_BYTES = 4;  // of a type descriptor header, and of an element
constexpr unsigned MAX_OCCURRENCES = 2;

// Where the elements lie in the status and in the control page.
struct element_places {
    u8 count = 0;
    u32 offset[MAX_ELEMENTS_OF_TYPE];
};

// Global lock held. Null for a device that is absent, since a command to it might never end.
ses_config_pages *pages_of(u32 sep)
{
    box_record *shelf = GetEnclosureData(sep);
    enclosure_io_module *module = shelf && pal_device(sep).DevPresStatus ? shelf->active_module() : nullptr;
    return module ? &module->ses_pages : nullptr;
}

element_places find_elements(const ses_config_pages *pages, u8 type)
{
    element_places places;
    if (!pages || pages->ses_config_page.size < PAGE_HEADER_BYTES)
        return places;
    const auto [config, size] = pages->ses_config_page;

    // The headers follow the descriptors of the enclosure and of its secondary ones.
    u32 at = PAGE_HEADER_BYTES;
    u32 headers = 0;
    for (unsigned enclosure = 0; enclosure <= config[1] && at + ENTRY_BYTES <= size; enclosure++) {
        headers += config[at + 2];
        at += ENTRY_BYTES + config[at + 3];
    }

    u32 overall_element = PAGE_HEADER_BYTES;
    for (unsigned found = 0; headers != 0 && at + ENTRY_BYTES <= size; headers--, at += ENTRY_BYTES) {
        const u32 elements = config[at + 1];
        if (config[at] == type && found++ < MAX_OCCURRENCES)
            for (u32 i = 1; i <= elements && places.count < MAX_ELEMENTS_OF_TYPE; i++)
                places.offset[places.count++] = overall_element + i * ENTRY_BYTES;
        overall_element += (elements + 1) * ENTRY_BYTES;
    }
    return places;
}

u32 length_of(const ses_page &page)
{
    return page.bytes && page.size >= PAGE_HEADER_BYTES ? std::min<u32>(page.size, load_be16(page.bytes + 2) + 4) : 0;
}

// Global lock held. An allocation that doesn't wait keeps it.
owned_buffer copy_of(const ses_page &page)
{
    const u32 bytes = length_of(page);
    owned_buffer copy = bytes != 0 ? SHRAM_buffer(bytes, MEM_NO_WAIT) : owned_buffer();
    std::copy_n(page.bytes, copy.size(), copy.data());
    return copy;
}

owned_buffer merge_into_control_page(u32 sep, u8 type, element_values values, u32 mask)
{
    interrupts_off lock;
    const ses_config_pages *pages = pages_of(sep);
    if (!pages)
        return {};

    const ses_page &control = pages->ses_control_page;
    const element_places places = find_elements(pages, type);
    for (unsigned i = 0; i < places.count && places.offset[i] + ENTRY_BYTES <= length_of(control); i++) {
        u8 *element = control.bytes + places.offset[i];
        store_be32(element, (load_be32(element) & ~mask) | (values[i] & mask));
    }
    return copy_of(control);
}

}  // namespace

u8 GetTotalNumberOfElements(u32 sep, u8 type)
{
    interrupts_off lock;
    return find_elements(pages_of(sep), type).count;
}

u8 diag_ses_get_status_page(u32 sep, u8 type, element_values status)
{
    element_places places;
    u32 bytes = 0;
    {
        interrupts_off lock;
        const ses_config_pages *pages = pages_of(sep);
        places = find_elements(pages, type);
        bytes = pages ? pages->ses_status_page.size : 0;
    }
    std::ranges::fill(status, 0);
    if (places.count == 0)
        return 0;

    const owned_buffer page = bytes != 0 ? SHRAM_buffer(bytes, MEM_NO_WAIT) : owned_buffer();
    if (!page.data())
        UART_Print(0, "pstatus_page error\n");
    else if (status_failed(internal_command2(op::diagnostic_page(STATUS_PAGE), sep, 0, page, bytes)))
        UART_Print(0, "STATUS NOT OK\n");
    else
        for (unsigned i = 0; i < places.count && places.offset[i] + ENTRY_BYTES <= bytes; i++)
            status[i] = load_be32(page + places.offset[i]);
    return places.count;
}

request_status SetSelectedEnclosureControl(u32 sep, u8 type, element_values values, u32 mask)
{
    const owned_buffer page = merge_into_control_page(sep, type, values, mask);
    if (!page.data())
        return STATUS_FAILED;
    return internal_command2(op::send_diagnostic(PAGE_FORMAT), sep, 0, page, static_cast<u32>(page.size()));
}

}  // namespace tarvo
