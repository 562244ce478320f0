// The framing of the health stream's records.
#include "firmware/commands/bmic/management_processor/stream_section.h"

#include <algorithm>
#include <cstring>

#include "firmware/board/nvram/local_nvram.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {
namespace {

// What a further descriptor must leave free.
constexpr u32 DESCRIPTOR_MARGIN = 16;

void append(stream_section &section, const void *data, size_t bytes)
{
    memcpy(section.start + section.length(), data, bytes);
    store_le32(section.start, section.length() + static_cast<u32>(bytes));
    section.bytes_available -= static_cast<u32>(bytes);
}

stream_record_head head_of(stream_record_type type, stream_group group, size_t record_bytes)
{
    return {.version = 1,
            .group_mark = stream_group_mark(group),
            .length = static_cast<u16>(record_bytes - STREAM_UNCOUNTED_BYTES),
            .type = type};
}

bool send_data(stream_section &section, stream_group group, u8 code, const void *payload, size_t bytes)
{
    if (!bb_com_check_if_room(section, sizeof(stream_data_head) + bytes))
        return false;

    const bool is_lockup = group == stream_group::firmware && code == RECORD_LAST_LOCKUP;
    const bool is_inventory = is_lockup || (group == stream_group::firmware && code <= RECORD_CABLE);
    const stream_data_head head = {.head = head_of(STREAM_DATA, group, sizeof(head) + bytes),
                                   .subtype = is_lockup ? STREAM_SUBTYPE_LOCKUP : STREAM_SUBTYPE_PLAIN,
                                   .payload_bytes = static_cast<u32>(bytes),
                                   .kind = is_inventory ? STREAM_INVENTORY : STREAM_ONGOING,
                                   .code = code,
                                   .pci_slot = section.pci_slot};
    append(section, &head, sizeof(head));
    append(section, payload, bytes);
    return true;
}

}  // namespace

stream_section bb_com_setup_buffer(u8 *start, u32 space)
{
    constexpr u32 length_bytes = sizeof(le32);
    store_le32(start, length_bytes);

    interrupts_off lock;
    return {.start = start,
            .bytes_available = std::min(std::max(space, length_bytes) - length_bytes, STREAM_SECTION_ROOM),
            .pci_slot = local_nvram_contents.pci.slot};
}

bool bb_com_send_descriptor(stream_section &section, const stream_descriptor &descriptor)
{
    const size_t beside = section.empty() ? sizeof(stream_descriptor_group) : DESCRIPTOR_MARGIN;
    if (!bb_com_check_if_room(section, beside + sizeof(descriptor)))
        return false;

    if (section.empty()) {
        const stream_descriptor_group opening = {.head = head_of(STREAM_DESCRIPTORS, descriptor.group, sizeof(opening)),
                                                 .level = descriptor.kind == DESCRIBES_CODE ? DESCRIPTORS_OF_CODES
                                                                                            : DESCRIPTORS_OF_FIELDS};
        append(section, &opening, sizeof(opening));
    }
    append(section, &descriptor, sizeof(descriptor));

    auto &group = *reinterpret_cast<stream_descriptor_group *>(section.start + sizeof(le32));
    group.head.length += sizeof(descriptor);
    group.descriptor_bytes += sizeof(descriptor);
    return true;
}

bool bb_com_set_sample_rate(stream_section &section, polled_record_code code)
{
    if (!bb_com_check_if_room(section, sizeof(stream_sample_rate)))
        return false;

    const stream_sample_rate record = {.head =
                                           head_of(STREAM_SAMPLE_RATE, stream_group::data_collection, sizeof(record)),
                                       .subtype = STREAM_SUBTYPE_PLAIN,
                                       .group = code_of(stream_group::data_collection),
                                       .code = code};
    append(section, &record, sizeof(record));
    return true;
}

bool bb_com_send_xlog(stream_section &section, firmware_record_code code, const void *payload, size_t bytes)
{
    return send_data(section, stream_group::firmware, code, payload, bytes);
}

bool bb_com_send_xlog(stream_section &section, polled_record_code code, const void *payload, size_t bytes)
{
    return send_data(section, stream_group::data_collection, code, payload, bytes);
}

}  // namespace tarvo
