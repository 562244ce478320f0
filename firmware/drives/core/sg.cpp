// The host's data, as a logical request's list describes it: a drive's share of it, and copies to and from it.
#include "firmware/drives/core/sg.h"

#include <algorithm>
#include <cstring>

#include "driver/entry_points.h"
#include "firmware/board/hal_varkel/backed_memory.h"
#include "firmware/board/hal_varkel/hal.h"
#include "firmware/board/hal_varkel/xor.h"
#include "firmware/board/halapi/dma.h"
#include "firmware/records/io_path.h"
#include "firmware/records/performance_statistics.h"
#include "firmware/records/requests/host_command.h"
#include "firmware/records/requests/physical_pool.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/records/requests/request_dump.h"
#include "firmware/records/sampling_state.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/memory.h"
#include "firmware/runtime/resource/xrram.h"
#include "firmware/runtime/tasks/task_control.h"
#include "platform/memory.h"

namespace tarvo {

u8 *bit_bucket;
shared<u32> bit_bucket_writes_detected;

namespace {

bool bit_bucket_writes_reported;

// A position in the host's data.
class host_cursor {
public:
    host_cursor() = default;
    host_cursor(const logical_request *lreq, u64 offset) : list_(lreq->sg), count_(lreq->sg_count) { advance(offset); }

    void advance(u64 bytes)
    {
        offset_ += bytes;
        while (!at_end() && offset_ >= list_[index_].length)
            offset_ -= list_[index_++].length;
    }

    bool at_end() const { return index_ == count_; }
    u32 element() const { return index_; }
    u32 offset_in_element() const { return static_cast<u32>(offset_); }
    u32 rest_of_element() const { return list_[index_].length - offset_in_element(); }
    bool in_bit_bucket() const { return list_[index_].address == BIT_BUCKET_ADDRESS; }
    u64 address() const { return list_[index_].address + offset_; }

private:
    const sg_element *list_ = nullptr;
    u32 count_ = 0;
    u32 index_ = 0;
    u64 offset_ = 0;
};

// Calls emit(cursor, length) for each element of a drive's share. False when the host's data ends too early.
template <typename Emit>
bool cut_share(host_cursor host, u32 bytes, u32 first_strip_blocks, u32 strip_blocks, u32 skip_bytes, Emit emit)
{
    u32 rest_of_strip = skip_bytes ? first_strip_blocks * BLOCK_BYTES : bytes;
    while (bytes != 0) {
        if (host.at_end() || rest_of_strip == 0)
            return false;

        u32 length = std::min({host.rest_of_element(), rest_of_strip, bytes});
        if (host.in_bit_bucket())
            length = std::min(length, BIT_BUCKET_BYTES);
        emit(host, length);

        host.advance(length);
        bytes -= length;
        rest_of_strip -= length;
        if (rest_of_strip == 0) {
            host.advance(skip_bytes);
            rest_of_strip = strip_blocks * BLOCK_BYTES;
        }
    }
    return true;
}

// Calls move(cursor, position, length) for each stretch of a range that lies in one element and that the host cares
// about. The position counts from the start of the range.
template <typename Move>
void for_each_piece(const logical_request *lreq, u32 offset, u32 bytes, Move move)
{
    host_cursor host(lreq, offset);
    for (u32 position = 0; position < bytes && !host.at_end();) {
        const u32 length = std::min(host.rest_of_element(), bytes - position);
        if (!host.in_bit_bucket())
            move(host, position, length);
        host.advance(length);
        position += length;
    }
}

// Where the processor finds the cursor's byte of a host command's buffer. Null when that is no known memory.
u8 *map_host_buffer(const logical_request *lreq, const host_cursor &host)
{
    const listbuff *command = lreq->host.parent;
    void *element = command == ps.obel_cmd_parent
                        ? OS_phys_to_virt(lreq->sg[host.element()].address)
                        : OS_GetCissBufferVirtAddr(command->command->Tag, CISS_BUFFER_DATA, host.element());
    return element ? static_cast<u8 *>(element) + host.offset_in_element() : nullptr;
}

void copy_directed(u8 *host, u8 *local, u32 length, u8 flags)
{
    if (flags & SGCOPY_TO_HOST)
        memcpy(host, local, length);
    else
        memcpy(local, host, length);
}

// Runs move(extra flags, record) counted in the caller's record, or else in one of its own, whose status it returns.
template <typename Move>
u16 run_move(u8 flags, dma_status *record, Move move)
{
    if ((flags & SGCOPY_ASYNC) && record) {
        ++record->sequence_count;
        move(record->sequence_num, record);
        return 0;
    }

    const bool timed = IoPathVars.pms_running;
    const u32 start = timed ? HAL_API_Timer_ReadLPTimer() : 0;
    dma_status own = {.sequence_count = 1};
    move(0, &own);
    if (timed)
        pms_record.percent_waiting_for_dma += HAL_API_Timer_ReadLPTimer() - start;
    return own.status;
}

u16 copy_by_engine(const logical_request *lreq, u64 host, u64 local, u32 length, u8 flags, dma_status *record)
{
    const bool to_host = flags & SGCOPY_TO_HOST;
    u32 transfer_flags = flags & SGCOPY_XOR ? DMA_XOR : 0;
    if (list_names_cache_memory(lreq->request_type))
        transfer_flags |= to_host ? HAL_DMAXOR_XFER_TO_PCI_WC : HAL_DMAXOR_XFER_FROM_PCI_WC;

    return run_move(flags, record, [&](u32 channel, dma_status *counted_in) {
        DMA_SimpleMove(transfer_flags | channel, to_host ? local : host, to_host ? host : local, length, counted_in);
    });
}

}  // namespace

void sg_init()
{
    xrram_desc *kept_for_good;
    bit_bucket = XRRAM_Alloc(BIT_BUCKET_BYTES / BLOCK_BYTES, &kept_for_good);
    declare_sink(bit_bucket, BIT_BUCKET_BYTES);
}

void check_for_bit_bucket_writes()
{
    assert_in_task(TASK_BKGND);
    if (bit_bucket_writes_detected == 0 || bit_bucket_writes_reported)
        return;
    bit_bucket_writes_reported = true;
    UART_Print(0, "Host has submitted Bit-Bucket write requests!\n");
}

u32 sg_total_bytes(const logical_request *lreq)
{
    u32 bytes = 0;
    for (u32 i = 0; i < lreq->sg_count; i++)
        bytes += lreq->sg[i].length;
    return bytes;
}

u32 count_sg(const logical_request *lreq, u32 offset, u32 bytes, u32 first_strip_blocks, u32 strip_blocks,
             u32 skip_bytes)
{
    u32 count = 0;
    cut_share({lreq, offset}, bytes, first_strip_blocks, strip_blocks, skip_bytes,
              [&](const host_cursor &, u32) { count++; });
    return count;
}

void build_sg(preq_struct *preq, u32 first_strip_blocks, u32 strip_blocks, u32 skip_bytes)
{
    assert_task_context();
    transfer_description &transfer = preq->physical_transfer;
    u32 count = 0;

    const auto append = [&](const host_cursor &host, u32 length) {
        if (count == INLINE_SG_ELEMENTS) {
            if (transfer.sg_ptr || transfer.PAL_sg_ptr)
                LOCKUP(LU_SG_BAD_ELEMENT, 0, nullptr);
            alloc_physical_sg(preq, count_sg(preq->logical, transfer.sg_offset, transfer.bytes_to_transfer,
                                             first_strip_blocks, strip_blocks, skip_bytes));
        }
        if (host.in_bit_bucket() && count < INLINE_SG_ELEMENTS)
            transfer.host_sg_flags &= ~(u64{1} << count);
        else if (host.in_bit_bucket())
            transfer.host_sg_flags = ALL_HOST_ELEMENTS;
        transfer.element(count++) = {host.in_bit_bucket() ? address_of(bit_bucket) : host.address(), length, 0};
    };

    const bool whole = cut_share({preq->logical, transfer.sg_offset}, transfer.bytes_to_transfer, first_strip_blocks,
                                 strip_blocks, skip_bytes, append);
    transfer.sg_count = count;
    if (!whole) {
        print_physical("build_sg", preq);
        LOCKUP(LU_SG_BAD_ELEMENT, 0, nullptr);
    }
}

u16 MEM_SGHostCopy(logical_request *lreq, const void *buffer, u32 bytes, u32 offset, u8 flags, dma_status *record)
{
    u8 *local = static_cast<u8 *>(const_cast<void *>(buffer));
    u16 status = 0;

    for_each_piece(lreq, offset, bytes, [&](const host_cursor &host, u32 position, u32 length) {
        if (lreq->request_type & RT_HOST_ADDRESSES) {
            if (u8 *mapped = map_host_buffer(lreq, host))
                copy_directed(mapped, local + position, length, flags);
        } else if (flags & SGCOPY_DIRECT) {
            copy_directed(bytes_at(host.address()), local + position, length, flags);
        } else {
            status |= copy_by_engine(lreq, host.address(), address_of(local + position), length, flags, record);
        }
    });
    return status;
}

u16 MEM_SGHostMulticast(logical_request *lreq, void *first, void *second, u32 bytes, u32 offset, bool xor_second,
                        u8 flags, dma_status *record)
{
    u16 status = 0;
    for_each_piece(lreq, offset, bytes, [&](const host_cursor &host, u32 position, u32 length) {
        status |= run_move(flags, record, [&](u32 channel, dma_status *counted_in) {
            DMA_MulticastMove(channel | (xor_second ? DMA_XOR : 0), host.address(), address_of(first) + position,
                              address_of(second) + position, length, counted_in);
        });
    });
    return status;
}

void copy_host_strips(const logical_request *lreq, u32 offset, u32 strip_bytes, std::span<u8 *const> buffers,
                      u8 *parity)
{
    host_cursor hosts[MAX_DRIVES];
    for (u32 i = 0; i < buffers.size(); i++)
        hosts[i] = {lreq, offset + i * strip_bytes};

    // Each round goes on until one of the strips comes to the end of an element.
    for (u32 done = 0, length; done < strip_bytes; done += length) {
        strip_copy strips[MAX_DRIVES];
        length = strip_bytes - done;
        for (u32 i = 0; i < buffers.size(); i++) {
            const host_cursor &host = hosts[i];
            if (!host.at_end())
                length = std::min(length, host.rest_of_element());

            // Where the host gives no data a buffer keeps what it has, and that goes into the parity.
            const u8 *source = host.at_end() || host.in_bit_bucket() ? nullptr : map_host_buffer(lreq, host);
            strips[i] = {buffers[i] + done, source ? source : buffers[i] + done};
        }

        // The "host" of a flush is the cache.
        for (const strip_copy &strip : std::span(strips, buffers.size()))
            HAL_API_RAM_CheckRead(address_of(strip.source), length);
        copy_with_parity({strips, buffers.size()}, parity + done, length);
        for (u32 i = 0; i < buffers.size(); i++)
            hosts[i].advance(length);
    }
}

bool sg_copy_subset(logical_request *to, const logical_request *from, u32 offset, u32 bytes)
{
    assert_task_context();
    const u32 count = count_sg(from, offset, bytes, 0, 0, 0);
    const bool allocated = count > INLINE_SG_ELEMENTS;
    to->sg = allocated ? mem_alloc_zeroed<sg_element>(MEM_LPRAM, MEM_WAIT, count) : to->simple_array;
    if (allocated)
        to->flags |= LREQ_SG_ALLOCATED;

    to->sg_count = 0;
    cut_share({from, offset}, bytes, 0, 0, 0, [to](const host_cursor &host, u32 length) {
        to->sg[to->sg_count++] = {host.in_bit_bucket() ? BIT_BUCKET_ADDRESS : host.address(), length, 0};
    });
    return allocated;
}

bool any_sg_element_misaligned(const logical_request *lreq)
{
    for (u32 i = 0; i + 1 < lreq->sg_count; i++)
        if (lreq->sg[i].length % BLOCK_BYTES != 0)
            return true;
    return false;
}

}  // namespace tarvo
