// Moving a shelf's diagnostic pages, and finding one's way in them.
//
// Every length and count in a page comes from the shelf, so nothing here reads beyond what has arrived. A command has
// a buffer of its own: while it is out, the I/O module may be pulled and its pages freed.
#pragma once
#include <optional>
#include <span>

#include "firmware/protocol/devices/ses.h"
#include "firmware/records/drives/boxes.h"
#include "firmware/records/requests/request_status.h"
#include "firmware/runtime/resource/buffers.h"

namespace tarvo {

// ---- Commands, for a task that may wait for drives. They give up the global lock meanwhile.

struct fetched_page {
    request_status status = STATUS_FAILED;
    owned_buffer buffer;
    u32 size = 0;  // what has arrived and belongs to the page; 0 after a failure

    ses_page page() const { return {buffer, size}; }
};

// The length leaves out the page's header.
[[nodiscard]] request_status ses_page_length(u8 page, u32 device, u32 *length);

// `length` bytes of a page at most, or all of it.
[[nodiscard]] fetched_page ses_received_diags_page(u8 page, u32 device, u32 length);
[[nodiscard]] fetched_page ses_whole_page(u8 page, u32 device);

// The page lies in SHRAM.
[[nodiscard]] request_status ses_send_control_page(u32 device, const owned_buffer &page);

// ---- What is in them.

// A type of element, and where it lies in the status and the control page.
struct ses_type {
    ses_element_type type;
    u8 count;
    u32 overall;       // the number of its overall element among all elements
    u32 parts_before;  // the elements before it that are no overall ones
    u32 occurrence;    // how many types of the same kind come before it
};

// The types of a configuration page, in order: for (const ses_type type : ses_types(page)). None unless all are there.
class ses_types {
public:
    explicit ses_types(ses_page configuration);

    ses_types begin() const { return *this; }
    std::default_sentinel_t end() const { return {}; }
    bool operator==(std::default_sentinel_t) const { return next_ == headers_.size(); }
    ses_type operator*() const;
    void operator++();

    std::optional<ses_type> find(ses_element_type type, u32 occurrence = 0) const;
    u8 count(ses_element_type type) const { return find(type).value_or(ses_type{}).count; }

    // What the status page has to have at least.
    u32 page_bytes() const;

private:
    std::span<const ses_type_header> headers_;
    size_t next_ = 0;
    u32 elements_ = 0;
};

inline ses_page_head &head_of(ses_page page)
{
    return *reinterpret_cast<ses_page_head *>(page.bytes);
}

// For a page of at least page_bytes(). The overall element comes first, so a part's number counts from 1.
std::span<ses_element> elements_of(ses_page page, const ses_type &type);

// Global lock held. The pages of the shelf's active I/O module; null when the box is no managed shelf.
ses_config_pages *active_pages(u32 box);

}  // namespace tarvo
