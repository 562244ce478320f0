// Starting, stopping and showing the console's logs.
#include "firmware/commands/cli/requests/log_commands.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "firmware/board/nvram/local_nvram.h"
#include "firmware/commands/cli/commands.h"
#include "firmware/commands/cli/memory_commands.h"
#include "firmware/protocol/devices/scsi.h"
#include "firmware/records/io_path.h"
#include "firmware/records/performance_statistics.h"
#include "firmware/records/requests/request_log.h"
#include "firmware/runtime/console/arguments.h"
#include "firmware/runtime/console/malloc_log.h"

namespace tarvo {
namespace {

// The DMA engine is the processor itself and notes nothing, so this one stays empty.
struct dma_log_entry {
    u8 unused[128];
};
constinit log_ring<dma_log_entry> dma_log(IoPathVars.dma_logging);

char lrequest_log_global_name[20];

// How the messages speak of a log.
struct log_words {
    const char *command;
    const char *arguments;
    const char *title;
    const char *contents;
    const char *entries;
};

constexpr log_words LREQ = {"lreq", "<request_count> [wrap[:max_lat[_lockup]=#]] [&global_var]", "logical request log",
                            "logical request log contents", "host requests"};
constexpr log_words PREQ = {"preq", "<request_count> [wrap[:max_lat[_lockup]=#]]", "physical request log",
                            "physical request log contents", "physical disk requests"};
constexpr log_words DMA = {"dma", "<request_count> [wrap]", "dma log", "dma request log contents", "DMA requests"};
constexpr log_words MALLOC = {"malloc", "<count>", "malloc log", "malloc log"};

// ---- Starting

bool may_start_logs()
{
    if (!cli_check_invalid_mode())
        return true;
    UART_Print(0, "can't start logging from ISR context\n");
    return false;
}

// Frees the old log, and gives the size of the new one unless there is to be none.
template <typename Entry>
std::optional<u32> make_way(log_ring<Entry> &log, const log_words &words, int argc, char **argv)
{
    if (!may_start_logs())
        return std::nullopt;
    if (argc == 0) {
        UART_Print(0, "   Usage:  log %s %s\n", words.command, words.arguments);
        return std::nullopt;
    }
    const std::optional<u32> entries = cli_value<u32>(argv[0], "Log size");
    if (entries && log.exists()) {
        UART_Print(0, "   Deallocating old %s.\n", words.title);
        log.free();
    }
    if (entries != 0)
        return entries;
    UART_Print(0, "   Zero log size specified.\n");
    return std::nullopt;
}

template <typename Entry>
cli_result allocate(log_ring<Entry> &log, const log_words &words, u32 entries, bool wrap)
{
    if (!log.start(entries, wrap))
        return cli_refuse("  MEMORY ALLOCATION FAILED\n");
    UART_Print(0, "   Use 'show %s' to view %s.\n", words.command, words.contents);
    UART_Print(0, "   Log will remain allocated until erased via 'log %s 0'\n", words.command);
    return cli_result::done;
}

bool asks_for_wrap(int argc, char **argv)
{
    return argc > 1 && cli_after(argv[1], "wrap");
}

// False when the limit is no number.
bool take_limit(latency_limit &limit, const char *wrap_word)
{
    const char *with_lockup = cli_after(wrap_word, "wrap:max_lat_lockup=");
    const char *number = with_lockup ? with_lockup : cli_after(wrap_word, "wrap:max_lat=");
    const std::optional<u32> ticks = number ? cli_value<u32>(number, "Latency") : 0;
    limit.ticks = ticks.value_or(0);
    limit.locks_up = with_lockup != nullptr;
    return ticks.has_value();
}

template <typename Entry>
cli_result start_request_log(log_ring<Entry> &log, const log_words &words, u32 entries, bool wrap,
                             const latency_limit &limit)
{
    UART_Print(0, "   Logging next %u %s (%lu bytes LPRAM needed).\n", entries, words.entries, entries * sizeof(Entry));
    if (!IoPathVars.pms_running) {
        pms_clear();
        IoPathVars.pms_running = 1;
        UART_Print(0, "   Automatically enabling PMS.\n");
    }

    if (!wrap) {
        UART_Print(0, "   Logging will STOP when log is full (wrap disabled).\n");
    } else if (limit.ticks == 0) {
        UART_Print(0, "   Log will WRAP (circular log) until manually stopped.\n");
    } else {
        UART_Print(0, "   Log will WRAP until a request completes with latency > %u.%05u seconds.\n",
                   limit.ticks / LP_TIMER_PER_SECOND, limit.ticks % LP_TIMER_PER_SECOND);
        if (limit.locks_up)
            UART_Print(0, "   *** Firmware will lock up when max latency reached!\n");
    }
    return allocate(log, words, entries, wrap);
}

// False when the word names no memory.
bool take_sampled_word(const char *word)
{
    const std::optional<u64> typed = word ? cli_value<u64>(word, "Address") : 0;
    const u64 address = typed.value_or(0) & ~u64{sizeof(u32) - 1};
    u32 value;
    if (!typed || (word && !cli_read_memory(&value, address, sizeof(value))))
        return false;

    lrequest_log_global_ptr = address;
    snprintf(lrequest_log_global_name, sizeof(lrequest_log_global_name), "%s", word ? word : "");
    return true;
}

cli_result cli_log_lreq(int argc, char **argv)
{
    const std::optional<u32> entries = make_way(lrequest_log, LREQ, argc, argv);
    if (!entries || !take_limit(lrequest_log_max_latency, argc > 1 ? argv[1] : "") ||
        !take_sampled_word(argc > 2 ? argv[2] : nullptr))
        return cli_result::refused;
    return start_request_log(lrequest_log, LREQ, *entries, asks_for_wrap(argc, argv), lrequest_log_max_latency);
}

cli_result cli_log_preq(int argc, char **argv)
{
    const std::optional<u32> entries = make_way(prequest_log, PREQ, argc, argv);
    const bool wrap = asks_for_wrap(argc, argv);
    // Without "wrap" this log, unlike the other, keeps the limit of its last start.
    if (!entries || (wrap && !take_limit(prequest_log_max_latency, argv[1])))
        return cli_result::refused;
    return start_request_log(prequest_log, PREQ, *entries, wrap, prequest_log_max_latency);
}

cli_result cli_log_dma(int argc, char **argv)
{
    const std::optional<u32> entries = make_way(dma_log, DMA, argc, argv);
    return entries ? start_request_log(dma_log, DMA, *entries, asks_for_wrap(argc, argv), {}) : cli_result::refused;
}

cli_result cli_log_malloc(int argc, char **argv)
{
    const std::optional<u32> entries = make_way(malloc_log, MALLOC, argc, argv);
    if (!entries)
        return cli_result::refused;
    UART_Print(0, "   Logging %u malloc/free functions in circular list (%lu bytes LPRAM needed).\n", *entries,
               *entries * sizeof(malloc_log_entry));
    return allocate(malloc_log, MALLOC, *entries, true);
}

cli_result cli_log_all(int, char **)
{
    if (!may_start_logs())
        return cli_result::refused;
    for (const log_words &log : {LREQ, PREQ, MALLOC, DMA}) {
        char line[32];
        snprintf(line, sizeof(line), "log %s 1024 wrap", log.command);
        UART_Print(0, "\n### '%s' ###\n", line);
        cli_run_command(line);
    }
    return cli_result::done;
}

// ---- Stopping

// False when there is no such log.
template <typename Entry>
bool stop_and_tell(log_ring<Entry> &log, const char *name)
{
    if (log.exists())
        UART_Print(0, "   %s logging %sstopped.\n", name, log.stop() ? "" : "ALREADY ");
    else
        UART_Print(0, "   %s log wasn't enabled.\n", name);
    return log.exists();
}

void stop_all_logs()
{
    stop_and_tell(lrequest_log, "Lreq");
    stop_and_tell(prequest_log, "Preq");
    stop_and_tell(malloc_log, "Malloc");
    stop_and_tell(dma_log, "DMA");
}

// ---- Showing

template <typename Entry>
bool hold_still(log_ring<Entry> &log, const char *kind)
{
    if (!log.exists())
        UART_Print(0, "   %s request logging is not enabled.\n", kind);
    else if (log.wraps() && log.stop())
        UART_Print(0, "   Stopped logging (since WRAP enabled).\n");
    return log.exists();
}

// The block that the entries which are shown must cover, if one was named.
std::optional<u64> wanted_block(int argc, char **argv)
{
    const char *number = argc > 0 ? cli_after(argv[0], "block=") : nullptr;
    const std::optional<u64> block = number ? cli_value<u64>(number, "Block") : std::nullopt;
    if (block)
        UART_Print(0, " Limiting log entries to those containing LBA 0x%lX\n", *block);
    else
        UART_Print(0, " Displaying entire log (no 'block=' parameter specified)\n");
    return block;
}

template <typename Entry>
bool covers(const Entry &entry, std::optional<u64> block)
{
    return !block || *block - entry.block < entry.count;
}

void print_notes(const char *kind, const char *queue_depth)
{
    UART_Print(0, " Notes on interpreting %s request log:\n", kind);
    UART_Print(0, "   Completion time stamp & latency measured in %u Hz.\n", LP_TIMER_PER_SECOND);
    UART_Print(0, "   CompletionTime = SubmitTime + Latency.\n");
    UART_Print(0, "   Log entries are sorted by completion time, not submit time.\n");
    UART_Print(0, "   QDep = %s (queue depth) when req completed.\n\n", queue_depth);
}

// Of the requests that have completed since the first.
struct throughput {
    bool started;
    u32 start_time, span;
    u64 requests, blocks;

    void count(u32 time, u32 more_blocks)
    {
        if (!std::exchange(started, true)) {
            start_time = time;
            return;
        }
        span = time - start_time;
        requests++;
        blocks += more_blocks;
    }

    void print(const char *what) const
    {
        constexpr u64 MiB_PER_S_OF_A_BLOCK_A_TICK = u64{BLOCK_BYTES} * LP_TIMER_PER_SECOND / MiB;
        if (span != 0)
            UART_Print(0, "Avg %5lu MiB/sec and %5lu IO/sec for %s\n", blocks * MiB_PER_S_OF_A_BLOCK_A_TICK / span,
                       requests * LP_TIMER_PER_SECOND / span, what);
    }
};

void print_entry(u32 number, const lreq_log_entry &entry)
{
    constexpr u8 HIGHEST_UNIT_SHOWN = 99;
    char sample[12] = "";
    if (lrequest_log_global_ptr != 0)
        snprintf(sample, sizeof(sample), " 0x%08X", entry.sampled_word);
    UART_Print(0, "%4u %10u %7u U%02u 0x%02X 0x%010lX 0x%04X 0x%04X %4u 0x%02X 0x%02X 0x%08X%s\n", number,
               entry.submit_time, entry.completion_time - entry.submit_time, std::min(entry.unit, HIGHEST_UNIT_SHOWN),
               entry.command, entry.block, entry.count, entry.host_count, entry.queue_depth, entry.status.bits,
               entry.cache_waits, entry.type.bits, sample);
}

void print_entry(u32 number, const preq_log_entry &entry)
{
    UART_Print(0, "%4u %10u %7u D%03u 0x%02X 0x%09lX 0x%04X %4u %4u 0x%02X 0x%08X\n", number, entry.submit_time,
               entry.completion_time - entry.submit_time, entry.drive, entry.opcode, entry.block, entry.count,
               entry.outstanding + 1, entry.waiting, entry.status.bits, entry.type.bits);
}

// `count` sees every entry, shown or not.
template <typename Entry, typename Count>
void print_entries(log_ring<Entry> &log, std::optional<u64> block, Count count)
{
    u32 number = 0;
    log.for_each([&](const Entry &entry) {
        if (covers(entry, block))
            print_entry(number, entry);
        number++;
        count(entry);
        return !cli_check_break_requested();
    });
}

}  // namespace

void cli_log_init()
{
    static constexpr cli_command commands[] = {
        {"lreq", cli_log_lreq, "log logical requests"},
        {"preq", cli_log_preq, "log physical requests"},
        {"malloc", cli_log_malloc, "log malloc"},
        {"dma", cli_log_dma, "log dma"},
        {"all", cli_log_all, "log all"},
        {"stop", without_arguments<stop_all_logs>, "Stop all logging"},
    };
    cli_register("log", nullptr, commands);
}

cli_result cli_show_lreq_log(int argc, char **argv)
{
    if (!hold_still(lrequest_log, "Logical"))
        return cli_result::done;

    const std::optional<u64> block = wanted_block(argc, argv);
    print_notes("logical", "active host command count");
    UART_Print(0, "Ref# SubmitTime Latency Vol Cmd  LBA          Count  HCount QDep Stat CPDb ReqType    %s\n",
               lrequest_log_global_name);
    UART_Print(0, "---- ---------- ------- --- ---- ------------ ------ ------ ---- ---- ---- ----------%s\n",
               lrequest_log_global_ptr != 0 ? " ----------" : "");

    throughput host = {}, flushes = {};
    print_entries(lrequest_log, block, [&](const lreq_log_entry &entry) {
        if (entry.type.has(RT_HOST) && (entry.command == BMIC_READ || entry.command == BMIC_WRITE))
            host.count(entry.completion_time, entry.host_count);
        else if (completes_as_flush(entry.type))
            flushes.count(entry.completion_time, entry.count);
    });
    host.print("HOST requests");
    flushes.print("cache FLUSH reqs");
    UART_Print(0, "\n");
    return cli_result::done;
}

cli_result cli_show_preq_log(int argc, char **argv)
{
    if (!hold_still(prequest_log, "Physical"))
        return cli_result::done;

    const std::optional<u64> block = wanted_block(argc, argv);
    print_notes("physical", "# of outstanding q-tags");
    UART_Print(0, "Ref# SubmitTime Latency Drv  Cmd  LBA         Count  QDep ElQD Stat ReqType    DEK Tweak_LBA\n");
    UART_Print(0, "---- ---------- ------- ---- ---- ----------- ------ ---- ---- ---- ---------- --- ------------\n");

    throughput transfers = {};
    print_entries(prequest_log, block, [&](const preq_log_entry &entry) {
        const u8 opcode = entry.opcode;
        if (opcode == SCSI_READ_10 || opcode == SCSI_WRITE_10 || opcode == SCSI_READ_16 || opcode == SCSI_WRITE_16)
            transfers.count(entry.completion_time, entry.count);
    });
    transfers.print("above requests.\n");
    return cli_result::done;
}

cli_result cli_show_dma_log(int argc, char **argv)
{
    if (!hold_still(dma_log, "DMA"))
        return cli_result::done;

    if (argc > 0 && cli_after(argv[0], "request="))
        UART_Print(0, " Limiting log entries to those containing request type 0x%lx\n",
                   cli_named_number(argc, argv, "request=", 0));
    else
        UART_Print(0, " Displaying entire log (no 'request=' parameter specified)\n");
    UART_Print(0, " DMA request log:\n");
    UART_Print(0,
               "Ref# SubmitTime LRequest StatusPt Callback CallSub  Physical DFlg U Cmd Op SeqCnt  XferFlags   Size    "
               "    Src/SGC-Ofs-SGL0      Dest1/SGC-Ofs-SGL0     Dest2/CDB_ptr      Strip    DEK Tweak_LBA\n");
    UART_Print(0,
               "---- ---------- -------- -------- -------- -------- -------- ---- -- -- -- ------ ---------- ----------"
               " ---------------------- ---------------------- ------------------ ---------- --- ------------\n\n");
    return cli_result::done;
}

cli_result cli_show_malloc_log(int, char **)
{
    if (!stop_and_tell(malloc_log, "Malloc"))
        return cli_result::refused;

    UART_Print(0, "Time       Alloc? Pool BufAddr    Size     TID Caller\n");
    malloc_log.for_each([](const malloc_log_entry &entry) {
        UART_Print(0, "0x%08X %s  %1u    0x%08lx %8X %2X  0x%08lX\n", entry.time, entry.allocation ? "Alloc" : "Free ",
                   entry.pool, address_of(entry.block), entry.bytes, entry.task, address_of(entry.caller));
        return !cli_check_break_requested();
    });
    return cli_result::done;
}

cli_result cli_set_io_log_params(int argc, char **argv)
{
    le32 words[3];
    if (argc < int{count_of(words)})
        return cli_refuse("   Usage:set io_log_params <flags> <# lreq entries> <# preq entries>\n");
    if (cli_check_invalid_mode())
        return cli_result::refused;
    for (unsigned i = 0; i < count_of(words); i++) {
        const std::optional<u32> word = cli_value<u32>(argv[i], "Parameter");
        if (!word)
            return cli_result::refused;
        words[i] = *word;
    }

    if (local_nvram_write(words, offsetof(local_nvram_image, io_logging_flags), sizeof(words)) != NVRAM_OK)
        return cli_refuse("   The local NVRAM has not taken the parameters\n");
    UART_Print(0, "   New logging parameters set to take effect on next controller reset\n");
    return cli_result::done;
}

}  // namespace tarvo
