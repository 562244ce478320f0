// The console's commands that show memory at an address that was typed.
#include "firmware/commands/cli/memory_commands.h"

#include <algorithm>
#include <cstring>
#include <strings.h>

#include "firmware/bkgnd/background.h"
#include "firmware/bkgnd/heartbeat.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/records/requests/request_dump.h"
#include "firmware/runtime/console/arguments.h"
#include "firmware/runtime/console/cli.h"
#include "firmware/runtime/console/dump.h"
#include "firmware/runtime/console/numbers.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/mem_heap.h"
#include "firmware/runtime/resource/xrram.h"
#include "firmware/runtime/tasks/task_control.h"
#include "platform/memory.h"

namespace tarvo {

namespace {

constexpr size_t PIECE_BYTES = 64;
constexpr size_t MAX_SEARCH_CHARACTERS = 64;

// A list can close on any of its elements, and no key will come to stop the walk.
constexpr u32 MAX_LIST_ELEMENTS = 65536;

u64 cell_format_of(const char *command)
{
    return strstr(command, "_dw") ? DUMP_DWORDS : 0;
}

// A range may be as large as the memory, and the host's I/O can depend on the task that shows it.
bool has_to_make_way()
{
    const bool in_heartbeat = current_task_id() == TASK_HEARTBEAT;
    if (locked_up() || !(in_heartbeat ? heartbeat_task_is_awaited() : background_task_is_awaited()))
        return false;
    UART_Print(0, "   Stopped, because other work waits for the %s task\n", in_heartbeat ? "heartbeat" : "background");
    return true;
}

// The rows are labelled from `label` on. False when it had to stop.
bool dump_range(u64 address, u64 bytes, u64 label, u64 cell_format)
{
    for (u64 done = 0; done < bytes; done += PIECE_BYTES) {
        u8 piece[PIECE_BYTES];
        const size_t length = std::min(bytes - done, PIECE_BYTES);
        if (cli_check_break_requested() || (done != 0 && has_to_make_way()) ||
            !cli_read_memory(piece, address + done, length))
            return false;
        dump_hex(piece, length, dump_from_base(static_cast<u32>(label + done)) | cell_format);
    }
    return true;
}

void dump_rest_of_list(u64 first, u64 bytes, u64 link_offset, u64 cell_format)
{
    UART_Print(0, "  Transversing linked list using next_ptr at spec'd offset 0x%lX\n", link_offset);

    u64 current = first;
    for (u32 number = 2; number <= MAX_LIST_ELEMENTS; number++) {
        u64 next;
        if (!cli_read_memory(&next, current + link_offset, sizeof next))
            return;
        if (next == 0 || next == first || next % sizeof(u32) != 0)
            break;

        UART_Print(0, "   (#%u) NextPtr=0x%lx (+0x%X)\n", number, next, static_cast<u32>(next - current));
        if (!dump_range(next, bytes, next, cell_format))
            return;
        current = next;
    }
    UART_Print(0, "   END OF LIST (maybe)\n");
}

// The text after "grep=", without its quotes. Empty when the argument is anything else.
const char *search_word_of(char *argument)
{
    constexpr char PREFIX[] = "grep=";
    if (strncmp(argument, PREFIX, strlen(PREFIX)) != 0)
        return "";

    char *word = argument + strlen(PREFIX);
    if (word[0] == '"' && *++word != '\0')
        word[strlen(word) - 1] = '\0';
    return word;
}

void search(u64 address, u64 bytes, const char *word)
{
    const size_t length = strnlen(word, MAX_SEARCH_CHARACTERS);
    if (bytes < length) {
        UART_Print(0, "   Search length must be >= grep string length\n");
        return;
    }

    for (u64 at = 0; at < bytes - length && !cli_check_break_requested(); at++) {
        char found[MAX_SEARCH_CHARACTERS];
        if (has_to_make_way())
            return;
        if (!cli_read_memory(found, address + at, length))
            break;
        if (strncasecmp(found, word, length) == 0)
            dump_hex(found, length, dump_from_base(at));
    }
    UART_Print(0, "Search complete\n");
}

}  // namespace

bool cli_read_memory(void *to, u64 address, size_t bytes)
{
    if (probe_kernel_read(to, address, bytes))
        return true;
    UART_Print(0, "   Cannot read %zu bytes at 0x%lX\n", bytes, address);
    return false;
}

void cli_dump_memory(u64 address, u64 bytes)
{
    dump_range(address, bytes, 0, 0);
}

cli_result cli_mem_dump(int argc, char **argv)
{
    if (argc < 3)
        return cli_refuse(
            "   Usage:  %s <addr> <len> [next_ptr_offset]\n  (use next_ptr_offset to dump an entire linked list)\n",
            argv[0]);

    interrupts_on others_go_on;  // the Heartbeat task runs its lines under the global lock
    const u64 address = aton(argv[1]);
    const u64 bytes = aton(argv[2]);
    const u64 cell_format = cell_format_of(argv[0]);
    if (dump_range(address, bytes, address, cell_format) && argc > 3)
        dump_rest_of_list(address, bytes, aton(argv[3]), cell_format);
    return cli_result::done;
}

cli_result cli_host_mem_dump(int argc, char **argv)
{
    const char *word = argc == 4 ? search_word_of(argv[3]) : nullptr;
    if (argc < 3 || (word && word[0] == '\0'))
        return cli_refuse("   Usage:  %s <addr64> <len> [grep=word]\n", argv[0]);

    interrupts_on others_go_on;
    const u64 address = aton(argv[1]);
    const u64 bytes = aton(argv[2]);
    const u64 cell_format = cell_format_of(argv[0]);
    if (word)
        search(address, bytes, word);
    else
        dump_range(cell_format == DUMP_DWORDS ? address - address % sizeof(u32) : address, bytes, 0, cell_format);
    return cli_result::done;
}

cli_result cli_print_physical_req(int argc, char **argv)
{
    if (argc != 1)
        return cli_refuse(" Usage: show preq_struct <address of physical request>\n");

    preq_struct copy;
    const u64 address = aton(argv[0]);
    if (address == 0)
        UART_Print(0, "ptr is NULL\n");
    else if (cli_read_memory(&copy, address, sizeof copy))
        print_physical_at("CLI print physical", address, copy);
    return cli_result::done;
}

cli_result cli_show_xrram_pool(int argc, char **argv)
{
    const unsigned which = argc > 0 ? static_cast<unsigned>(aton(argv[0])) : HEAP_SHOW_FREE | HEAP_SHOW_BUSY;
    return show_xrram_pool(which) ? cli_result::done : cli_refuse("XRRAM pool not allocated\n");
}

}  // namespace tarvo
