// The section of the health stream that one reply carries. A record goes into it whole or not at all, so whoever is
// told "no room" keeps its place and offers the same record to the next reply.
#pragma once
#include "firmware/protocol/management_processor/health_records.h"

namespace tarvo {

struct stream_section {
    u8 *start;  // its length word, which is kept up to date
    u32 bytes_available;
    u8 pci_slot;

    u32 length() const { return load_le32(start); }
    bool empty() const { return length() == sizeof(le32); }
};

// `space` is what the reader's buffer has left. The length word is written even if that is nothing.
stream_section bb_com_setup_buffer(u8 *start, u32 space);

// A section is never filled to its last byte.
inline bool bb_com_check_if_room(const stream_section &section, size_t bytes)
{
    return section.bytes_available > bytes;
}

// Each of these returns false when the section has no room left. Descriptors share a section only with others of their
// group and kind.
[[nodiscard]] bool bb_com_send_descriptor(stream_section &section, const stream_descriptor &descriptor);
[[nodiscard]] bool bb_com_set_sample_rate(stream_section &section, polled_record_code code);
[[nodiscard]] bool bb_com_send_xlog(stream_section &section, firmware_record_code code, const void *payload,
                                    size_t bytes);
[[nodiscard]] bool bb_com_send_xlog(stream_section &section, polled_record_code code, const void *payload,
                                    size_t bytes);

template <typename Code, typename Payload>
[[nodiscard]] bool send_record(stream_section &section, Code code, const Payload &payload)
{
    return bb_com_send_xlog(section, code, &payload, sizeof(payload));
}

// Goes through a list from `next` on, for as long as `send` finds room for what it has on each index. True at its end.
template <typename Send>
[[nodiscard]] bool send_each(u32 &next, u32 end, Send send)
{
    while (next < end && send(next))
        next++;
    return next >= end;
}

}  // namespace tarvo
