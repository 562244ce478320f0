// The memory behind the general heap. Small blocks take a chunk of one area, which keeps the many allocations of the
// I/O path away from the kernel; large ones come from the kernel. All are listed, so that the unload can free them.
#include "firmware/runtime/rtos_lin/byte_pool.h"

#include <bit>
#include <cstring>

#include "firmware/base/list.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/rtos_lin/rtos.h"
#include "firmware/runtime/rtos_lin/teardown.h"
#include "platform/log.h"
#include "platform/memory.h"

namespace tarvo {

byte_pool_record System_Memory;
byte_pool_record Shared_Memory;

namespace {

constexpr size_t CHUNK_BYTES = 32 * KiB;
constexpr int CHUNKS = 1200;
constexpr int NO_CHUNK = -1;
constexpr int BITS_PER_WORD = 64;
constexpr u8 GENERAL_HEAP_TYPE = 0;

struct alignas(16) block_header {
    s32 chunk;
    u32 size;
    block_header *next;
    block_header *previous;
};

constinit spinlock_t dmo_lock = {.rank = RANK_INNER};
bool byte_pool_tried;
u8 *byte_pool;
u64 byte_pool_bits[div_round_up(CHUNKS, BITS_PER_WORD)];
double_list<&block_header::next, &block_header::previous> dmo_blocks;
int dmo_count;

block_header *header_of(const void *block)
{
    return static_cast<block_header *>(const_cast<void *>(block)) - 1;
}

void create_byte_pool()
{
    byte_pool_tried = true;
    byte_pool = static_cast<u8 *>(__vmalloc(CHUNKS * CHUNK_BYTES));
    if (!byte_pool)
        printk("tarvo: OS_byte_alloc: Could not allocate static pool for OOM conditions\n");
}

int take_chunk()
{
    spinlock_guard guard(dmo_lock);
    for (unsigned word = 0; word < count_of(byte_pool_bits); word++) {
        const int bit = std::countr_one(byte_pool_bits[word]);
        const int chunk = word * BITS_PER_WORD + bit;
        if (bit < BITS_PER_WORD && chunk < CHUNKS) {
            byte_pool_bits[word] |= u64{1} << bit;
            return chunk;
        }
    }
    return NO_CHUNK;
}

block_header *take_block(size_t bytes)
{
    if (!byte_pool || bytes > CHUNK_BYTES) {
        auto *header = static_cast<block_header *>(__vmalloc(bytes));
        if (header)
            header->chunk = NO_CHUNK;
        return header;
    }

    const int chunk = take_chunk();
    if (chunk == NO_CHUNK)
        return nullptr;
    u8 *start = byte_pool + chunk * CHUNK_BYTES;
    poison_memory(start, CHUNK_BYTES);
    unpoison_memory(start, bytes);

    auto *header = reinterpret_cast<block_header *>(start);
    header->chunk = chunk;
    return header;
}

block_header *allocate_listed(u32 size)
{
    // The first call comes at the start, when nothing else runs.
    if (!byte_pool_tried)
        create_byte_pool();

    block_header *header = take_block(sizeof(block_header) + size);
    if (!header)
        return nullptr;
    header->size = size;

    spinlock_guard guard(dmo_lock);
    dmo_blocks.push_back(header);
    dmo_count++;
    return header;
}

}  // namespace

void OS_byte_pool_create(const char *name)
{
    if (strncmp(name, "MEM_LPRAM", strlen("MEM_LPRAM")) != 0) {
        printk("selmo: OS_byte_pool_create: invalid pool name %s\n", name);
        return;
    }
    printk("selmo: OS_byte_pool_create for %s\n", name);
    System_Memory = {GENERAL_HEAP_TYPE, name};
}

os_status OS_byte_allocate(void **block, u32 size)
{
    block_header *header = allocate_listed(size);
    *block = header ? header + 1 : nullptr;
    if (header)
        return OS_SUCCESS;

    UART_Print(1, "tarvo: OS_byte_alloc: %d alloc failed for memory type 0x%hhx\n", size, GENERAL_HEAP_TYPE);
    printk("tarvo: OS_byte_alloc: %d alloc failed for memory type 0x%hhx\n", size, GENERAL_HEAP_TYPE);
    return OS_ERROR;
}

void OS_byte_free(void *block)
{
    block_header *header = header_of(block);
    const int chunk = header->chunk;
    {
        spinlock_guard guard(dmo_lock);
        dmo_blocks.remove(header);
        dmo_count--;
        if (chunk != NO_CHUNK) {
            byte_pool_bits[chunk / BITS_PER_WORD] &= ~(u64{1} << chunk % BITS_PER_WORD);
            poison_memory(header, sizeof(block_header) + header->size);
        }
    }
    if (chunk == NO_CHUNK)
        vfree(header);
}

u32 OS_byte_size(const void *block)
{
    return header_of(block)->size;
}

void free_dm()
{
    printk("selmo: free_dm: outstanding DM count=%d\n", dmo_count);
    while (!dmo_blocks.empty())
        OS_byte_free(dmo_blocks.back() + 1);
}

void free_byte_pool()
{
    vfree(byte_pool);
    byte_pool = nullptr;
    byte_pool_tried = false;
}

}  // namespace tarvo
