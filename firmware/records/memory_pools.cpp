// The firmware's pools taken together.
#include "firmware/records/memory_pools.h"

#include "firmware/records/io_path.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/records/requests/physical_pool.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/shram.h"
#include "firmware/runtime/resource/xrram.h"

namespace tarvo {

namespace {

void print_pool(const char *name, u8 pool)
{
    mem_info record;
    get_mem_info(&record, pool);

    const u32 used = record.size - record.available;
    const u32 percent = record.size ? static_cast<u32>(u64{used} * 100 / record.size) : 0;
    UART_Print(0, "%s  %10u %10u %10u  %3u%%, ", name, record.size, used, record.available, percent);
    if (pool == MEM_XRRAM)
        UART_Print(0, "largest=%u (sectors)\n", record.largest);
    else
        UART_Print(0, "frags=%u\n", record.largest);
}

}  // namespace

os_status MEM_Init()
{
    UART_Print(0, "Initializing memory (FirstAvailMem=0x%08x)...\n", 0);
    OS_byte_pool_create("MEM_LPRAM");
    if (const os_status error = SHRAM_Init())
        return error;

    if (!init_physical_request_pool()) {
        LOCKUP(LU_MEM_PHYSICAL_POOL_UNAVAILABLE, 0, nullptr);
        return OS_ERROR;
    }
    if (!init_logical_request_pool()) {
        LOCKUP(LU_MEM_LOGICAL_POOL_UNAVAILABLE, 0, nullptr);
        return OS_ERROR;
    }
    return OS_SUCCESS;
}

void get_mem_info(mem_info *record, u8 pool)
{
    switch (pool) {
    case MEM_SHRAM:
        *record = {SHRAM_BYTES, SHRAM_Avail()};
        break;
    case MEM_XRRAM:
        *record = {get_xrram_size_in_sectors(), XRRAM_Avail(), XRRAM_Largest()};
        break;
    case MEM_LREQS:
        *record = {MAX_LOGICAL_REQUESTS, IoPathVars.free_logicals};
        break;
    case MEM_PREQS:
        *record = {MAX_PHYSICAL_REQUESTS, physical_requests_available()};
        break;
    default:
        *record = {};
    }
}

void MEM_Info()
{
    UART_Print(0, "***** Memory Pool Information *****\n");
    UART_Print(0, "Pool         Size       Used      Avail Used%%\n");
    UART_Print(0, "----- ----------- ---------- ---------- -----\n");
    print_pool("LPRAM", MEM_LPRAM);
    print_pool("SHRAM", MEM_SHRAM);
    print_pool("XRRAM", MEM_XRRAM);
    print_pool("LREQS", MEM_LREQS);
    print_pool("PREQS", MEM_PREQS);
    UART_Print(0, "deferred_free_lpram_head = 0x%lx\n",
               reinterpret_cast<uintptr_t>(IoPathVars.deferred_free_lpram.front()));
    UART_Print(0, "\n");
}

}  // namespace tarvo
