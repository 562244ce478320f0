// "test alloc" and "test free". Only what the first has handed out can be given to the second.
#include "firmware/commands/cli/sets/test_memory.h"

#include <algorithm>
#include <cstring>

#include "firmware/records/io_path.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/records/requests/physical_pool.h"
#include "firmware/runtime/console/arguments.h"
#include "firmware/runtime/resource/mem_heap.h"
#include "firmware/runtime/resource/memory.h"
#include "firmware/runtime/resource/xrram.h"

namespace tarvo {
namespace {

// What "test memory" leaves of each pool, for the background task, and with it the console, needs some to go on. Of
// XRRAM it is the most that one caller may ask for.
constexpr unsigned REQUESTS_LEFT = 128;
constexpr u64 SHRAM_BYTES_LEFT = MiB;

struct resource {
    const char *name;
    bool counted;  // the quantity is a number of them, and not the size of one

    // Null when nothing fits.
    void *(*take)(u32 size);
    void (*give_back)(void *handle);
};

void *take_lpram(u32 bytes)
{
    return __mem_alloc(MEM_LPRAM, MEM_NO_WAIT, bytes);
}

void *take_shram(u32 bytes)
{
    const bool fits = bytes + SHRAM_BYTES_LEFT <= MEM_Avail(MEM_SHRAM);
    return fits ? __mem_alloc(MEM_SHRAM, MEM_NO_WAIT, bytes) : nullptr;
}

void *take_xrram(u32 sectors)
{
    xrram_desc *descriptor = nullptr;
    const u32 most = get_xrram_max_alloc_size_in_sectors();
    const bool fits = sectors <= most && sectors + most <= XRRAM_Largest();
    return fits && XRRAM_Alloc_No_Wait(sectors, &descriptor) ? descriptor : nullptr;
}

void *take_lreq(u32)
{
    return IoPathVars.free_logicals > REQUESTS_LEFT ? alloc_logical_request_no_wait() : nullptr;
}

void *take_preq(u32)
{
    return physical_requests_available() > REQUESTS_LEFT ? alloc_physical_request() : nullptr;
}

constexpr resource resources[] = {
    {"lpram", false, take_lpram, [](void *it) { __mem_free(MEM_LPRAM, it); }},
    {"shram", false, take_shram, [](void *it) { __mem_free(MEM_SHRAM, it); }},
    {"xrram", false, take_xrram, [](void *it) { XRRAM_Free(static_cast<xrram_desc *>(it)); }},
    {"lreq", true, take_lreq, [](void *it) { free_logical_request(static_cast<logical_request *>(it)); }},
    {"preq", true, take_preq, [](void *it) { free_physical_request(static_cast<preq_struct *>(it)); }},
};

struct loan {
    const resource *kind;  // null: the entry is free
    void *handle;

    bool operator==(const loan &) const = default;
};
loan loans[MAX_LOGICAL_REQUESTS + MAX_PHYSICAL_REQUESTS];

// Null after the usage.
const resource *named_resource(int argc, char **argv, const char *usage)
{
    for (const resource &kind : resources)
        if (argc >= 2 && strcmp(argv[0], kind.name) == 0)
            return &kind;

    UART_Print(0, "   Usage:  %s\n   where resource_type is one of:\n", usage);
    for (const resource &kind : resources)
        UART_Print(0, "    %s\n", kind.name);
    return nullptr;
}

bool lend(const resource &kind, u32 size)
{
    loan *entry = std::ranges::find(loans, loan{});
    void *handle = entry != std::end(loans) ? kind.take(size) : nullptr;
    if (handle)
        *entry = {&kind, handle};

    if (handle && kind.take == take_xrram)
        UART_Print(0, " returned ptr=%p & index=%p\n", static_cast<xrram_desc *>(handle)->start, handle);
    else
        UART_Print(0, " returned ptr=0x%lx\n", address_of(handle));
    return handle != nullptr;
}

}  // namespace

cli_result cli_test_alloc(int argc, char **argv)
{
    if (cli_check_invalid_mode())
        return cli_result::refused;
    const resource *kind = named_resource(argc, argv, "test alloc [resource_type] [quantity]");
    const std::optional<u64> quantity = kind ? cli_number(argv[1], 1, UINT32_MAX, "Quantity") : std::nullopt;
    if (!quantity)
        return cli_result::refused;

    for (u64 i = 0; i < (kind->counted ? *quantity : 1); i++)
        if (!lend(*kind, static_cast<u32>(*quantity)))
            return cli_result::refused;
    return cli_result::done;
}

cli_result cli_test_free(int argc, char **argv)
{
    if (cli_check_invalid_mode())
        return cli_result::refused;
    const resource *kind = named_resource(argc, argv, "test free [resource_type] [memory_addr]");
    const std::optional<u64> address = kind ? cli_value<u64>(argv[1], "Address") : std::nullopt;
    if (!address)
        return cli_result::refused;

    loan *entry = std::ranges::find(loans, loan{kind, bytes_at(*address)});
    if (entry == std::end(loans))
        return cli_refuse("   0x%lX has not come from 'test alloc %s'\n", *address, kind->name);
    kind->give_back(std::exchange(*entry, {}).handle);
    UART_Print(0, " OK\n");
    return cli_result::done;
}

}  // namespace tarvo
