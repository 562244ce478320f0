// "show cache_table".
#include <optional>
#include <string_view>

#include "firmware/cache/lines/dirty_queue.h"
#include "firmware/cache/status/cache_check.h"
#include "firmware/commands/cli/cache/cache_console.h"
#include "firmware/commands/cli/cache/line_bits.h"
#include "firmware/runtime/console/numbers.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

struct line_selection {
    std::optional<u64> tag;
    std::optional<u8> unit;
    bool all;

    bool counts(u32 line) const { return !unit || line_entry(line).unit == *unit; }

    bool lists(u32 line) const
    {
        if (tag)
            return line_entry(line).tag == *tag;
        return unit ? counts(line) : all || usage_of(line) || line_entry(line).V_bits != 0;
    }
};

line_selection select_lines(const char *argument)
{
    constexpr std::string_view BY_BLOCK = "lba=", BY_UNIT = "unit=";
    const std::string_view word = argument;

    if (word.starts_with(BY_BLOCK)) {
        const u64 block = aton(argument + BY_BLOCK.size());
        UART_Print(0, "BLOCK 0x%lX SPECIFIED (tag 0x%lX)\n", block, block / LINE_BLOCKS);
        return {.tag = block / LINE_BLOCKS};
    }
    if (word.starts_with(BY_UNIT)) {
        const u8 unit = static_cast<u8>(aton(argument + BY_UNIT.size()));
        UART_Print(0, "UNIT SPECIFIED; 'USAGE' AND 'TABLE' DATA BELOW IS FOR VOLUME U%02u ONLY\n", unit);
        return {.unit = unit};
    }
    UART_Print(0, "%s\n", word == "all" ? "ALL SPECIFIED" : "[all | LBA=# | UNIT=#] not specified");
    return {.all = word == "all"};
}

struct counts_by_kind {
    bit_counts all, read_lines, write_lines;

    void add(u32 line, u8 bits)
    {
        all.add(bits);
        if (is_real_line(line))
            (is_write_line(line) ? write_lines : read_lines).add(bits);
    }

    void show(const char *byte, const char *const (&names)[LINE_BITS], int name_width) const
    {
        for (unsigned bit = 0; bit < LINE_BITS; bit++) {
            if (all.of_bit[bit] != 0)
                UART_Print(0, " %s bit count[%*s]%*s= %-6u (rl=%-6u, wl=%-6u)\n", byte, name_width, names[bit],
                           10 - name_width, "", all.of_bit[bit], read_lines.of_bit[bit], write_lines.of_bit[bit]);
        }
    }
};

void show_counts(const line_selection &selection)
{
    counts_by_kind usage{}, flags{};
    u32 with_dirty_blocks = 0;
    for (u32 line = 0; line < cache.total_cache_lines; line++) {
        if (!selection.counts(line))
            continue;
        usage.add(line, usage_of(line).bits);
        flags.add(line, line_entry(line).flags.bits);
        with_dirty_blocks += line_entry(line).D_bits != 0;
    }

    const auto lines_with = [&](line_usage bit) { return usage.all.of_bit[std::countr_zero(bit.bits)]; };
    UART_Print(0, " total_cache_lines          = %u\n", cache.total_cache_lines);
    UART_Print(0, " usage!=0 lines             = %u\n", usage.all.with_any);
    UART_Print(0, " dirty lines, tbl/usage/DQ  = %u vs %u vs %u\n", with_dirty_blocks, lines_with(Dirty_),
               DirtyQLength());
    UART_Print(0, " stuck lines, global/usage  = %u vs %u\n", cache.lines_perm_locked.get(), lines_with(Stuck_));
    usage.show("usage", usage_bit_names, 6);
    flags.show("flags", flag_bit_names, 8);
}

void show_layout()
{
    UART_Print(0, " available(cln)_read_lines  = %-6u (of %u)\n", cache.available_read_lines,
               cache.num_read_cache_lines);
    UART_Print(0, " available(cln)_write_lines = %-6u (of %u)\n", cache.available_write_lines,
               cache.num_write_cache_lines);
    UART_Print(0, " read_cache_line indices    = 0x%X - 0x%X, MRU=0x%X, LRU=0x%X\n", cache.first_read_line,
               cache.last_read_line, cache.read_mru, cache.read_lru);
    UART_Print(0, " write_cache_line indices   = 0x%X - 0x%X\n", cache.first_write_line, cache.last_write_line_index);
    UART_Print(0, " virtual_cache_line indices = 0x%X - 0x%X, MRU=0x%X, LRU=0x%X\n", cache.first_virtual_line,
               cache.last_virtual_line, cache.virtual_mru, cache.virtual_lru);
    const u64 table = address_of(cache.cache_table);
    UART_Print(0, " cache_table mem alloc'd    = 0x%016lx - 0x%016lx\n", table,
               table + cache.total_cache_lines * sizeof(cache_line_entry) - 1);
}

void show_line(u32 line)
{
    const cache_line_entry &entry = line_entry(line);
    UART_Print(0, "%04X U%02u %16lX %08X %08X %08X %08X %04X %02X %02X %02X %2u %2u %04X %8X\n", line, entry.unit,
               entry.tag * LINE_BLOCKS, entry.V_bits, entry.D_bits, entry.ND_bits, entry.I_bits,
               entry.dma_rd_count + entry.dma_wr_count, entry.waiters[WAIT_FOR_FLUSH], usage_of(line).bits,
               entry.flags.bits, entry.limit_count, DirtyQCheckLinePresent(line), entry.set, entry.set_next);
}

}  // namespace

cli_result cli_show_cache_table(int argc, char **argv)
{
    const line_selection selection = argc > 0 ? select_lines(argv[0]) : line_selection{};

    interrupts_off lock;
    show_counts(selection);
    show_layout();
    UART_Print(0, "Idx  Vol Start_LBA (hex)  V_bits   D_bits   ND_bits  I_bits   DRWL FW CU FL LC DQ Set NextInSet\n");
    UART_Print(0, "---- --- ---------------- -------- -------- -------- -------- ---- -- -- -- -- -- ---- --------\n");
    for (u32 line = 0; line < cache.total_cache_lines; line++) {
        if (!selection.lists(line))
            continue;
        if (cli_check_break_requested())
            return cli_result::done;
        show_line(line);
    }
    cli_check_cache(true);
    return cli_result::done;
}

}  // namespace tarvo
