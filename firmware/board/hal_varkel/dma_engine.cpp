// The DMA and XOR engine. There is no such hardware: the processor does the work before each call returns.
#include "firmware/board/hal_varkel/dma_engine.h"

#include <algorithm>
#include <cstring>

#include "driver/entry_points.h"
#include "firmware/base/lfsr.h"
#include "firmware/board/hal_varkel/backed_memory.h"
#include "firmware/board/hal_varkel/xor.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/memory.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {

namespace {

// Reads that finish at the same moment XOR into one parity buffer, so an XOR locks its destination. One lock for all
// memory would leave all XOR to one processor at a time: each zone of addresses has one of several.
constexpr u64 XOR_ZONE_BYTES = 64 * KiB;
constexpr unsigned XOR_LOCKS = 31;
struct zone_lock {
    OS_SpinLock lock = {{.rank = RANK_INNER}};
};
constinit zone_lock DMA_Lock[XOR_LOCKS];

constexpr u32 XOR_WORD_BYTES = 8;

struct pattern_unit {
    u64 low;
    u64 high;

    bool operator==(const pattern_unit &) const = default;
};

void xor_locked(u64 source, u64 destination, u32 bytes)
{
    for (u64 left = bytes - bytes % XOR_WORD_BYTES; left != 0;) {
        const u64 length = std::min(left, XOR_ZONE_BYTES - destination % XOR_ZONE_BYTES);
        {
            spin_guard guard(DMA_Lock[destination / XOR_ZONE_BYTES % XOR_LOCKS].lock);
            xor_into(bytes_at(destination), bytes_at(source), length);
        }
        source += length;
        destination += length;
        left -= length;
    }
}

void HalDmaSoftMove(u64 source, u64 destination, u32 bytes, bool with_xor)
{
    HAL_API_RAM_CheckRead(source, bytes);
    if (source == 0 || destination == 0) {
        UART_Print(0, "HalDmaSoftMove: Address of 0!!!  src_addr is 0x%lx, dest_addr is 0x%lx\n", source, destination);
        LOCKUP(LU_DMA_NULL_ADDRESS, 0, nullptr);
    } else if (with_xor) {
        xor_locked(source, destination, bytes);
    } else {
        memcpy(bytes_at(destination), bytes_at(source), bytes);
    }
}

// Tells whether this was the last operation that the record waited for. Global lock held, so that whoever arms a
// callback sees the count either before this or after the callback.
bool count_out(dma_status *record)
{
    assert_interrupts_off();
    return record->sequence_count != 0 && --record->sequence_count == 0;
}

// ---- Patterns. A generator gives the next 16 bytes each time it is called.

struct constant_pattern {
    pattern_unit unit;

    pattern_unit operator()() const { return unit; }
};

// Each of the unit's four 32-bit words has a shift register of its own.
struct lfsr_pattern {
    pattern_unit state;
    u64 inversion;

    pattern_unit operator()()
    {
        const pattern_unit unit = {state.low ^ inversion, state.high ^ inversion};
        state = {lfsr_step(state.low), lfsr_step(state.high)};
        return unit;
    }
};

constexpr u64 PLAIN = 0;
constexpr u64 INVERTED = ~u64{0};

bool pattern_call_is_valid(u32 flags, u32 bytes)
{
    DEBUG_ASSERT((flags & HAL_DMAXOR_XFER_TO_PCI_WC) == 0);
    if (bytes % sizeof(pattern_unit) == 0)
        return true;
    LOCKUP(HAL_BAD_DMA_CDB, 0, nullptr);
    return false;
}

// A fill runs no callback: it comes before the moves of its record, whose caller arms one afterwards.
hal_status finish_fill(dma_status *record)
{
    interrupts_off lock;
    count_out(record);
    return HAL_OK;
}

template <typename Generator>
hal_status HalSwPatternFill(u32 flags, Generator next, u64 destination, u32 bytes, dma_status *record)
{
    if (!pattern_call_is_valid(flags, bytes))
        return HAL_FAILED;

    for (u32 at = 0; at < bytes; at += sizeof(pattern_unit)) {
        const pattern_unit unit = next();
        memcpy(bytes_at(destination + at), &unit, sizeof unit);
    }
    return finish_fill(record);
}

template <typename Generator>
hal_status HalSwPatternCheck(u32 flags, Generator next, u64 address, u32 bytes, dma_status *record)
{
    if (!pattern_call_is_valid(flags, bytes))
        return HAL_FAILED;

    for (u32 at = 0; at < bytes; at += sizeof(pattern_unit)) {
        pattern_unit found;
        memcpy(&found, bytes_at(address + at), sizeof found);
        if (found != next()) {
            record->offset_to_first_mismatch = at;
            record->status |= DMA_PATTERN_MISMATCH;
            break;
        }
    }
    finish_dma_operation(record);
    return HAL_OK;
}

// ---- Lists

// One side of a move between lists. The host's elements are found by their number, not by their address.
struct list_cursor {
    const sg_element *list;
    bool is_host;
    u64 host_tag;
    u32 index = 0;
    u32 offset = 0;

    u32 rest_of_element() const { return list[index].length - offset; }

    u8 *pointer() const
    {
        void *element =
            is_host ? OS_GetCissBufferVirtAddr(host_tag, CISS_BUFFER_DATA, index) : bytes_at(list[index].address);
        return static_cast<u8 *>(element) + offset;
    }

    void advance(u32 bytes)
    {
        offset += bytes;
        if (rest_of_element() == 0) {
            index++;
            offset = 0;
        }
    }
};

// ---- The self-test

constexpr u32 TEST_BYTES = MiB;
constexpr u32 TEST_DWORDS = TEST_BYTES / sizeof(u32);
constexpr size_t TEST_ALIGNMENT = 32;

void memfill_dword(u32 *buffer, u32 value, size_t bytes)
{
    std::fill_n(buffer, bytes / sizeof value, value);
}

hal_status verify_xor(u32 *source, u32 *destination)
{
    constexpr u32 SOURCE_PATTERN = 0x12345678;
    constexpr u32 DESTINATION_PATTERN = 0xABCDEF01;
    constexpr u32 EXPECTED = SOURCE_PATTERN ^ DESTINATION_PATTERN;

    memfill_dword(source, SOURCE_PATTERN, TEST_BYTES);
    memfill_dword(destination, DESTINATION_PATTERN, TEST_BYTES);
    xor_locked(address_of(source), address_of(destination), TEST_BYTES);

    UART_Print(0, "XOR Verify: ");
    for (u32 i = 0; i < TEST_DWORDS; i++) {
        if (destination[i] != EXPECTED) {
            UART_Print(0, "FAILED! got=0x%x, exp=0x%x, cnt=%d\n", destination[i], EXPECTED, i);
            return HAL_FAILED;
        }
    }
    UART_Print(0, "PASSED!\n");
    return HAL_OK;
}

hal_status xor_test()
{
    auto *source = static_cast<u32 *>(mem_alloc_aligned(MEM_LPRAM, MEM_NO_WAIT, TEST_BYTES, TEST_ALIGNMENT));
    auto *destination = static_cast<u32 *>(mem_alloc_aligned(MEM_LPRAM, MEM_NO_WAIT, TEST_BYTES, TEST_ALIGNMENT));
    const hal_status result = source && destination ? verify_xor(source, destination) : HAL_FAILED;
    mem_free_aligned(MEM_LPRAM, source);
    mem_free_aligned(MEM_LPRAM, destination);
    return result;
}

}  // namespace

void finish_dma_operation(dma_status *record)
{
    interrupts_off lock;
    if (count_out(record) && record->callback)
        record->callback(record);
}

hal_status HAL_API_DMA_Init()
{
    for (zone_lock &zone : DMA_Lock)
        OS_InitializeSpinLock(&zone.lock, RANK_INNER);
    return HAL_OK;
}

void HAL_API_DMA_SimpleMove(u32 flags, u64 source, u64 destination, u32 bytes, dma_status *record)
{
    DEBUG_ASSERT((flags & HAL_DMA_XFER_LOCAL_ADDR_PHYS) == 0);
    HalDmaSoftMove(source, destination, bytes, flags & DMA_XOR);
    if (!(flags & DMA_LEAVE_RECORD))
        finish_dma_operation(record);
}

void HAL_API_DMA_MulticastMove(u32 flags, u64 source, u64 first, u64 second, u32 bytes, dma_status *record)
{
    // The source of a copy may be a line that the host is writing into. Read twice, it could give a strip other bytes
    // than its parity. Only the firmware's own buffers are XORed into two destinations.
    const bool copied = !(flags & DMA_XOR_FIRST);
    HalDmaSoftMove(source, first, bytes, !copied);
    HalDmaSoftMove(copied ? first : source, second, bytes, flags & DMA_XOR);
    finish_dma_operation(record);
}

void HAL_API_DMA_SendCDB(const dma_cdb *cdb)
{
    DEBUG_ASSERT(cdb->operation == DMA_CDB_OP_MEM_MOVE);
    DEBUG_ASSERT((cdb->xfer_flags & (HAL_DMAXOR_XFER_FROM_PCI_WC | HAL_DMAXOR_XFER_TO_PCI_WC)) == 0);

    const bool from_host = cdb->xfer_flags & DMA_CDB_FROM_HOST;
    list_cursor source = {cdb->source, from_host, cdb->status->host_tag};
    list_cursor destination = {cdb->destination, !from_host, cdb->status->host_tag};
    for (u32 left = cdb->byte_count; left != 0;) {
        const u32 length = std::min({left, source.rest_of_element(), destination.rest_of_element()});
        HAL_API_RAM_CheckRead(address_of(source.pointer()), length);
        memcpy(destination.pointer(), source.pointer(), length);
        source.advance(length);
        destination.advance(length);
        left -= length;
    }
    finish_dma_operation(cdb->status);
}

hal_status HAL_API_DMA_PatternFill(u32 flags, u64 high, u64 low, u64 destination, u32 bytes, dma_status *record)
{
    if (high != 0 || low != 0)
        return HalSwPatternFill(flags, constant_pattern{{low, high}}, destination, bytes, record);

    memset(bytes_at(destination), 0, bytes);
    return finish_fill(record);
}

hal_status HAL_API_DMA_PatternCheck(u32 flags, u64 high, u64 low, u64 address, u32 bytes, dma_status *record)
{
    HAL_API_RAM_CheckRead(address, bytes);

    // Every compare of rebuild and scan ends here. A range that repeats its first unit is as good as that unit.
    constexpr u32 UNIT = sizeof(pattern_unit);
    if (bytes > UNIT && bytes % UNIT == 0 && memcmp(bytes_at(address), bytes_at(address + UNIT), bytes - UNIT) == 0)
        bytes = UNIT;
    return HalSwPatternCheck(flags, constant_pattern{{low, high}}, address, bytes, record);
}

hal_status HAL_API_DMA_LFSRFill(u32 flags, u64 high, u64 low, u64 destination, u32 bytes, dma_status *record)
{
    return HalSwPatternFill(flags, lfsr_pattern{{low, high}, PLAIN}, destination, bytes, record);
}

hal_status HAL_API_DMA_LFSRFillInv(u32 flags, u64 high, u64 low, u64 destination, u32 bytes, dma_status *record)
{
    return HalSwPatternFill(flags, lfsr_pattern{{low, high}, INVERTED}, destination, bytes, record);
}

hal_status HAL_API_DMA_LFSRCheck(u32 flags, u64 high, u64 low, u64 address, u32 bytes, dma_status *record)
{
    HAL_API_RAM_CheckRead(address, bytes);
    return HalSwPatternCheck(flags, lfsr_pattern{{low, high}, PLAIN}, address, bytes, record);
}

hal_status HAL_API_DMA_LFSRCheckInv(u32 flags, u64 high, u64 low, u64 address, u32 bytes, dma_status *record)
{
    HAL_API_RAM_CheckRead(address, bytes);
    return HalSwPatternCheck(flags, lfsr_pattern{{low, high}, INVERTED}, address, bytes, record);
}

hal_status HAL_XOR_Init()
{
    return xor_test();
}

hal_status HAL_XOR_ReInit()
{
    UART_Print(0, "Not really applicable for this compile...\n");
    hal_status status = xor_test();
    if (status != HAL_OK)
        status = xor_test();
    UART_Print(0, "Done with HAL_XOR_ReInit. Status=%d\n\n", status);
    return status;
}

}  // namespace tarvo
