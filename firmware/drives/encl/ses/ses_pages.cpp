#include "firmware/drives/encl/ses/ses_pages.h"

#include <algorithm>

#include "firmware/drives/drive/drive_commands.h"
#include "firmware/records/requests/logical_pool.h"

namespace tarvo {

fetched_page ses_received_diags_page(u8 page, u32 device, u32 length)
{
    interrupts_on unlocked;
    length = std::clamp<u32>(length, sizeof(page_header), UINT16_MAX);
    fetched_page fetched = {.buffer = SHRAM_buffer(length)};

    const drive_commands commands(device, get_thread_logical(), fetched.buffer);
    fetched.status = commands.fetch(op::diagnostic_page(page), length);
    const u32 missing = commands.iop_error() == IOP_DATA_UNDERRUN ? commands.physical->iop_residual : 0;
    const auto &header = fetched.buffer.as<page_header>();

    if (!status_failed(fetched.status) && (missing > length - sizeof header || header.first != page))
        fetched.status = STATUS_FAILED;
    if (!status_failed(fetched.status))
        fetched.size = std::min<u32>(length - missing, header.length + u32{sizeof header});
    return fetched;
}

request_status ses_page_length(u8 page, u32 device, u32 *length)
{
    const fetched_page fetched = ses_received_diags_page(page, device, sizeof(page_header));
    *length = fetched.buffer.as<page_header>().length;
    return fetched.status;
}

fetched_page ses_whole_page(u8 page, u32 device)
{
    u32 length;
    if (const request_status status = ses_page_length(page, device, &length); status_failed(status))
        return {.status = status};
    return ses_received_diags_page(page, device, length + u32{sizeof(page_header)});
}

request_status ses_send_control_page(u32 device, const owned_buffer &page)
{
    interrupts_on unlocked;
    return drive_commands(device, get_thread_logical(), page)
        .send(op::send_diagnostic(DIAGNOSTIC_PAGE_FORMAT), static_cast<u32>(page.size()));
}

ses_types::ses_types(ses_page configuration)
{
    if (configuration.size < sizeof(ses_page_head))
        return;

    size_t at = sizeof(ses_page_head);
    size_t count = 0;
    for (u32 subenclosure = 0; subenclosure <= head_of(configuration).header.second; subenclosure++) {
        if (at + sizeof(ses_enclosure_descriptor) > configuration.size)
            return;
        const auto &descriptor = *reinterpret_cast<const ses_enclosure_descriptor *>(configuration.bytes + at);
        count += descriptor.type_count;
        at += sizeof descriptor + descriptor.length;
    }
    if (at + count * sizeof(ses_type_header) <= configuration.size)
        headers_ = {reinterpret_cast<const ses_type_header *>(configuration.bytes + at), count};
}

ses_type ses_types::operator*() const
{
    const ses_type_header &header = headers_[next_];
    return {header.type, header.count, elements_, static_cast<u32>(elements_ - next_),
            static_cast<u32>(std::ranges::count(headers_.first(next_), header.type, &ses_type_header::type))};
}

void ses_types::operator++()
{
    elements_ += 1u + headers_[next_++].count;
}

std::optional<ses_type> ses_types::find(ses_element_type wanted, u32 occurrence) const
{
    for (const ses_type type : *this)
        if (type.type == wanted && type.occurrence == occurrence)
            return type;
    return std::nullopt;
}

u32 ses_types::page_bytes() const
{
    size_t bytes = sizeof(ses_page_head);
    for (const ses_type_header &header : headers_)
        bytes += (1u + header.count) * sizeof(ses_element);
    return static_cast<u32>(bytes);
}

std::span<ses_element> elements_of(ses_page page, const ses_type &type)
{
    DEBUG_ASSERT(sizeof(ses_page_head) + (type.overall + 1 + type.count) * sizeof(ses_element) <= page.size);
    return {reinterpret_cast<ses_element *>(page.bytes + sizeof(ses_page_head)) + type.overall, 1u + type.count};
}

ses_config_pages *active_pages(u32 index)
{
    assert_interrupts_off();
    box_record *box = present_box(index);
    return box && box->protocol == BOX_SES && box->active_module() ? &box->active_module()->ses_pages : nullptr;
}

}  // namespace tarvo
