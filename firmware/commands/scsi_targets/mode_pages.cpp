// The mode pages of a volume.
#include "firmware/commands/scsi_targets/mode_pages.h"

#include "firmware/cache/cache_memory.h"
#include "firmware/cache/status/cache_status.h"
#include "firmware/commands/scsi_targets/replies.h"
#include "firmware/drives/core/sg.h"
#include "firmware/drives/drive/drive_cache.h"
#include "firmware/records/cache_state.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/records/volumes/ris.h"

#include <algorithm>
#include <cstring>

namespace tarvo {
namespace {

// Byte 1 of the CDB.
constexpr u8 DISABLE_BLOCK_DESCRIPTORS = 0x08;
constexpr u8 LONG_LBA_ACCEPTED = 0x10;

constexpr u8 WRITE_PROTECTED = 0x80;

struct mode_header_6 {
    u8 data_length;  // of what follows it
    u8 medium_type;
    u8 device_flags;
    u8 descriptor_length;
};

struct mode_header_10 {
    be16 data_length;
    u8 medium_type;
    u8 device_flags;
    u8 long_lba;
    u8 reserved;
    be16 descriptor_length;
};

// A count of 0 stands for all blocks.
struct short_block_descriptor {
    be32 block_count;
    be32 block_length = BLOCK_BYTES;
};

struct long_block_descriptor {
    be64 block_count;
    u8 reserved[4];
    be32 block_length = BLOCK_BYTES;
};

constexpr size_t PAGE_HEADER_BYTES = 2;
constexpr size_t LONGEST_REPLY_BYTES = 128;

struct mode_reply {
    u8 bytes[LONGEST_REPLY_BYTES];
    u32 length;

    template <typename Part>
    void append(const Part &part)
    {
        memcpy(bytes + length, &part, sizeof(part));
        length += sizeof(part);
    }

    // The header comes last, because it tells the length.
    template <typename Header>
    void finish(Header header)
    {
        header.data_length = static_cast<u8>(length - sizeof(header.data_length));
        memcpy(bytes, &header, sizeof(header));
    }
};

// Reassignment on both reads and writes, and one retry of each.
constexpr u8 mode_page_1[] = {MODE_PAGE_ERROR_RECOVERY, 10, 0xC0, 1, 0, 0, 0, 0, 1, 0, 0, 0};

// Commands may be reordered freely.
constexpr u8 mode_page_a[] = {MODE_PAGE_CONTROL, 10, 0, 0x10, 0, 0, 0, 0, 0, 0, 0, 0};

// The phy control subpage of a SAS port that has no phys.
constexpr u8 SUBPAGE_FORMAT = 0x40;
constexpr u8 mode_page_19h_1[] = {SUBPAGE_FORMAT | MODE_PAGE_PROTOCOL_PORT, 1, 0, 4, 0, 6, 0, 0};

constexpr u8 mode_page_1ch[12] = {MODE_PAGE_INFORMATIONAL_EXCEPTIONS, 10};

constexpr u8 SOFT_AND_HARD_SECTORED = 0xC0;

struct format_device_page {
    u8 code = MODE_PAGE_FORMAT_DEVICE;
    u8 length = sizeof(format_device_page) - PAGE_HEADER_BYTES;
    u8 zones[8];
    be16 sectors_per_track;
    be16 bytes_per_sector = BLOCK_BYTES;
    u8 skews[6];
    u8 flags = SOFT_AND_HARD_SECTORED;
    u8 reserved[3];
};

constexpr u16 REPORTED_RPM = 15000;

struct disk_geometry_page {
    u8 code = MODE_PAGE_DISK_GEOMETRY;
    u8 length = sizeof(disk_geometry_page) - PAGE_HEADER_BYTES;
    be24 cylinders;
    u8 heads;
    be24 precompensation_cylinder;
    be24 reduced_current_cylinder;
    u8 stepping[8];
    be16 rotation_rate = REPORTED_RPM;
    u8 reserved[2];
};

constexpr u8 READ_CACHE_DISABLED = 0x01;
constexpr u8 WRITE_CACHE_ENABLED = 0x04;

// A write is acknowledged only once it is safe, so the host is told of a write cache that it should flush only when
// it has allowed write-back without backup power, or a drive of the volume has its own cache on.
struct caching_page {
    u8 code = MODE_PAGE_CACHING;
    u8 length = sizeof(caching_page) - PAGE_HEADER_BYTES;
    u8 flags;
    u8 retention_priority;
    be16 disable_prefetch_length = 0xFFFF;
    be16 minimum_prefetch;
    be16 maximum_prefetch = 159;
    be16 prefetch_ceiling = 636;
    u8 reserved[8];
};
static_assert(sizeof(format_device_page) == 24 && sizeof(disk_geometry_page) == 24 && sizeof(caching_page) == 20);

void build_mode_page1(mode_reply &reply, unsigned unit)
{
    reply.append(mode_page_1);
}

void build_mode_page3(mode_reply &reply, unsigned unit)
{
    reply.append(
        format_device_page{.sectors_per_track = get_logical_data(unit)->drive_parameter_table.sectors_per_track});
}

void build_mode_page4(mode_reply &reply, unsigned unit)
{
    const auto &geometry = get_logical_data(unit)->drive_parameter_table;
    const u32 cylinders = geometry.cylinders_shuffled;
    reply.append(disk_geometry_page{.cylinders = cylinders,
                                    .heads = geometry.heads,
                                    .precompensation_cylinder = cylinders,
                                    .reduced_current_cylinder = cylinders});
}

void build_mode_page8(mode_reply &reply, unsigned unit)
{
    caching_page page{.flags = cache.enabled ? u8{0} : READ_CACHE_DISABLED};
    if ((cache_board_present() && allow_caching_despite_fbwc_state()) || unit_has_drive_caches_on(unit))
        page.flags |= WRITE_CACHE_ENABLED;
    reply.append(page);
}

void build_mode_pageA(mode_reply &reply, unsigned unit)
{
    reply.append(mode_page_a);
}

void build_mode_page19h(mode_reply &reply, unsigned unit)
{
    reply.append(mode_page_19h_1);
}

void build_mode_page1Ch(mode_reply &reply, unsigned unit)
{
    reply.append(mode_page_1ch);
}

struct mode_page {
    u8 code;
    void (*build)(mode_reply &reply, unsigned unit);
    bool is_subpage;  // and so not among "all pages"
};

constexpr mode_page mode_pages[] = {
    {MODE_PAGE_ERROR_RECOVERY, build_mode_page1},
    {MODE_PAGE_FORMAT_DEVICE, build_mode_page3},
    {MODE_PAGE_DISK_GEOMETRY, build_mode_page4},
    {MODE_PAGE_CACHING, build_mode_page8},
    {MODE_PAGE_CONTROL, build_mode_pageA},
    {MODE_PAGE_PROTOCOL_PORT, build_mode_page19h, true},
    {MODE_PAGE_INFORMATIONAL_EXCEPTIONS, build_mode_page1Ch},
};

// False when the code names no page.
bool append_pages(mode_reply &reply, unsigned unit, u8 code, bool changeable_values)
{
    const u32 start = reply.length;
    for (const mode_page &page : mode_pages) {
        if (code != page.code && (code != MODE_PAGE_ALL || page.is_subpage))
            continue;
        const u32 values = reply.length + PAGE_HEADER_BYTES;
        page.build(reply, unit);
        if (changeable_values)
            memset(reply.bytes + values, 0, reply.length - values);
    }
    return code == MODE_PAGE_NONE || reply.length != start;
}

// Returns the descriptor's length.
u8 append_block_descriptor(mode_reply &reply, bool long_lba)
{
    if (long_lba) {
        reply.append(long_block_descriptor{});
        return sizeof(long_block_descriptor);
    }
    reply.append(short_block_descriptor{});
    return sizeof(short_block_descriptor);
}

// Unlike the other commands, this one measures its underrun by the host's buffer.
handler_result return_mode_data(logical_request *lreq, const mode_reply &reply, u32 allocation_length)
{
    return scsi_return_data(lreq, reply.bytes, std::min(reply.length, allocation_length), sg_total_bytes(lreq));
}

}  // namespace

handler_result scsi_ModeSense(logical_request *lreq)
{
    const u8 *cdb = lreq->cdb;
    const logical_data *volume = volume_or_refuse(lreq);
    if (!volume)
        return HANDLER_FINISHED;
    const u8 values = cdb[2] & MODE_VALUES_MASK;
    if (values == MODE_VALUES_SAVED)
        return scsi_check_condition(lreq, SENSE_ILLEGAL_REQUEST, ASC_SAVING_NOT_SUPPORTED);

    const bool long_form = cdb[0] == SCSI_MODE_SENSE_10;
    const bool long_lba = long_form && cdb[1] & LONG_LBA_ACCEPTED;
    mode_reply reply = {.length = long_form ? u32{sizeof(mode_header_10)} : u32{sizeof(mode_header_6)}};
    const u8 descriptor_length = cdb[1] & DISABLE_BLOCK_DESCRIPTORS ? 0 : append_block_descriptor(reply, long_lba);
    if (!append_pages(reply, lreq->unit, cdb[2] & MODE_PAGE_CODE_MASK, values == MODE_VALUES_CHANGEABLE))
        return scsi_check_condition(lreq, SENSE_ILLEGAL_REQUEST, ASC_INVALID_FIELD_IN_CDB);

    const u8 device_flags = volume->surface.control & SURFACE_WRITES_REFUSED ? WRITE_PROTECTED : 0;
    if (long_form)
        reply.finish(
            mode_header_10{.device_flags = device_flags, .long_lba = long_lba, .descriptor_length = descriptor_length});
    else
        reply.finish(mode_header_6{.device_flags = device_flags, .descriptor_length = descriptor_length});
    return return_mode_data(lreq, reply, long_form ? load_be16(cdb + 7) : cdb[4]);
}

}  // namespace tarvo
