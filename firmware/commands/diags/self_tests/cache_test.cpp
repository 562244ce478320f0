// The test of the cache module's memory. It overwrites all of it, so it runs only on loan from the cache.
#include "firmware/commands/diags/self_tests/cache_test.h"

#include <algorithm>

#include "firmware/base/lfsr.h"
#include "firmware/board/hw/cache_module.h"
#include "firmware/cache/status/memory_loan.h"
#include "firmware/commands/diags/give_way.h"
#include "firmware/commands/diags/results.h"
#include "firmware/commands/diags/self_tests/cache_patterns.h"
#include "firmware/commands/diags/self_tests/memory_test.h"
#include "firmware/commands/hooks.h"
#include "firmware/records/cache_state.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

constexpr u32 SMALLEST_MEMORY_BYTES = 1024;
constexpr u32 ALL_MEMORY = UINT32_MAX;
constexpr u64 ONES = ~u64{0};

// Reports the first word of a unit that differs.
bool unit_differs(u64 address, pattern_unit_words expected, diag_result &result)
{
    // The unit is compared as four 32-bit words, the lower half of `low` first, so the reported
    // address is exact to 4 bytes.
    const auto *word = reinterpret_cast<const u32 *>(bytes_at(address));
    for (const u64 part : {expected.low, expected.low >> 32, expected.high, expected.high >> 32})
        if (CheckAndReportError(word++, static_cast<u32>(part), result))
            return true;
    return false;
}

// ---- Patterns that repeat

diag_error fill_and_check_piece(u64 address, u32 bytes, pattern_unit_words pattern, diag_error check_failed,
                                diag_result &result)
{
    // An error of the fill ends the piece here, since a check of memory that wasn't filled would
    // say nothing about it.
    const pattern_outcome fill = run_pattern(HAL_API_DMA_PatternFill, pattern, address, bytes);
    if (const diag_error error = diag_cache_check_for_errors(DIAG_FILL_FAILED, fill, result))
        return error;

    const pattern_outcome check = run_pattern(HAL_API_DMA_PatternCheck, pattern, address, bytes);
    const diag_error error = diag_cache_check_for_errors(check_failed, check, result);
    // The processor reads the unit again only for a mismatch that the engine has located. This
    // just adds detail to the result: the error stands even if the second reading finds no
    // difference.
    if (error == check_failed && check.status & DMA_PATTERN_MISMATCH)
        unit_differs(address + check.offset_to_first_mismatch, pattern, result);
    return error;
}

// Works through the memory piece by piece, each filled and checked before the next, until
// `most_bytes` or the end of the memory is reached.
diag_error fill_and_check(pattern_unit_words pattern, u32 most_bytes, diag_error check_failed, diag_result &result)
{
    constexpr u32 ALIGNMENT = 32;
    constexpr u32 ENGINE_LIMIT = 16 * MiB;

    // Rounds the start up to a multiple of 32: 0x1010 becomes 0x1020.
    u64 address = (wcxc_ram_start + ALIGNMENT - 1) / ALIGNMENT * ALIGNMENT;
    const u64 end = std::min(address + most_bytes, wcxc_ram_start + wcxc_ram_size);
    for (u32 bytes; address < end; address += bytes) {
        // Each piece stays below the limit, and a full one is a multiple of 32, which keeps the
        // next address aligned. With 40 MiB left, the pieces are 16 MiB less 32 bytes, the same
        // again, and 8 MiB plus 64 bytes.
        bytes = end - address < ENGINE_LIMIT ? static_cast<u32>(end - address) : ENGINE_LIMIT - ALIGNMENT;
        if (diag_rest_and_give_way())
            return DIAG_UNFINISHED;
        if (const diag_error error = fill_and_check_piece(address, bytes, pattern, check_failed, result))
            return error;
    }
    return DIAG_PASSED;
}

// The unit in which every other transfer on the memory's bus is `first`, and the rest are `second`. A bus of an odd
// width counts as one of 8 bits.
pattern_unit_words alternating(u64 first, u64 second)
{
    // At 64 bits a transfer fills half of the unit, so the two values are its halves. This case
    // also has to leave before the mask, whose shift by 64 would be undefined.
    const unsigned width = cache_module_data_width();
    if (width == 64)
        return {first, second};

    const unsigned bits = width == 32 || width == 16 ? width : 8;
    const u64 mask = (u64{1} << bits) - 1;
    u64 word = 0;
    // Each round places one pair of transfers. On a 16-bit bus `at` is 0 and 32, so 0xAAAA and
    // 0x5555 give the word 0x5555AAAA5555AAAA.
    for (unsigned at = 0; at < 64; at += 2 * bits)
        word |= (first & mask) << at | (second & mask) << (at + bits);
    return {word, word};
}

diag_error pattern_fill_pass(diag_result &result)
{
    return fill_and_check(alternating(0xAAAAAAAAAAAAAAAA, 0x5555555555555555), ALL_MEMORY, DIAG_FILL_FAILED, result);
}

// One data line at a time differs from all others, and from one transfer to the next all of those change.
diag_error walking_pass(u64 inversion, diag_result &result)
{
    // The limit holds for each data line, not for the whole pass: a 64-bit bus makes 64 runs of up
    // to 80 MiB.
    constexpr u32 MOST_BYTES = 80 * MiB;
    u64 walker = 1;
    for (unsigned step = 0; step < cache_module_data_width(); step++, walker <<= 1) {
        // On an 8-bit bus, step 3 alternates 0x08 with 0xFF when the inversion is 0, and 0xF7 with
        // 0x00 when it is ONES.
        const pattern_unit_words pattern = alternating(walker ^ inversion, ~inversion);
        if (const diag_error error = fill_and_check(pattern, MOST_BYTES, DIAG_CHECK_FAILED, result))
            return error;
    }
    return DIAG_PASSED;
}

diag_error data_inversion_pass(diag_result &result)
{
    // Each pattern is followed by its complement, so each bit has to hold both values. That makes
    // ten runs over the memory.
    constexpr u64 patterns[] = {0, 0x00FF00FF00FF00FF, 0x0F0F0F0F0F0F0F0F, 0x3333333333333333, 0x5555555555555555};
    for (const u64 pattern : patterns)
        for (const u64 word : {pattern, ~pattern})
            if (const diag_error error = fill_and_check({word, word}, ALL_MEMORY, DIAG_CHECK_FAILED, result))
                return error;
    return DIAG_PASSED;
}

// ---- The pseudo-random sequence

constexpr u32 CHUNK_BYTES = 8 * MiB;
constexpr u32 LAST_CHUNK_BYTES = CHUNK_BYTES - 2 * KiB;

// Repeats in software the sequence that the engine has checked, to report the first word that
// differs. It changes no verdict: if it finds nothing, the caller still returns DIAG_MISMATCH.
void LFSRCheck(u64 address, u32 bytes, u64 inversion, diag_result &result)
{
    UART_Print(0, "Analyzing Address 0x%08lx to 0x%08lx\n", address, address + bytes - sizeof(u32));
    pattern_unit_words state = LFSR_SEED;
    for (u32 at = 0; at < bytes; at += sizeof state) {
        // The inversion applies to the expected value and not to the state, so the sequence steps
        // on as it does without one. Both halves advance once for every 16 bytes.
        if (unit_differs(address + at, {state.low ^ inversion, state.high ^ inversion}, result))
            return;
        state = {lfsr_step(state.low), lfsr_step(state.high)};
    }
    UART_Print(0, "No failure detected\n");
}

// The order of the rows matters. Each row runs over all chunks before the next one starts, and
// each check stands right behind the fill whose data it expects.
constexpr struct lfsr_test_step {
    pattern_routine routine;
    pattern_unit_words pattern;
    diag_error failure;
    u64 inversion = 0;  // of what a check expects
} lfsr_test_steps[] = {
    {HAL_API_DMA_PatternFill, {}, DIAG_ZERO_FILL_FAILED},
    {HAL_API_DMA_LFSRFill, LFSR_SEED, DIAG_LFSR_FILL_FAILED},
    {HAL_API_DMA_LFSRCheck, LFSR_SEED, DIAG_MISMATCH},
    {HAL_API_DMA_LFSRFillInv, LFSR_SEED, DIAG_LFSR_FILL_FAILED},
    {HAL_API_DMA_LFSRCheckInv, LFSR_SEED, DIAG_MISMATCH, ONES},
};

diag_error run_over_chunks(const lfsr_test_step &step, diag_result &result)
{
    const u32 chunks = wcxc_ram_size / CHUNK_BYTES;
    for (u32 chunk = 0; chunk < chunks; chunk++) {
        if (diag_rest_and_give_way())
            return DIAG_UNFINISHED;
        const u64 address = wcxc_ram_start + u64{chunk} * CHUNK_BYTES;
        // For 24 MiB the chunks are 8 MiB, 8 MiB, and 8 MiB less 2 KiB.
        const u32 bytes = chunk + 1 == chunks ? LAST_CHUNK_BYTES : CHUNK_BYTES;
        const pattern_outcome outcome = run_pattern(step.routine, step.pattern, address, bytes);
        const diag_error error = diag_cache_check_for_errors(step.failure, outcome, result);
        // Only a check that ran and found other data is analysed. A refused one has read nothing,
        // and an ECC error comes with its own counts.
        if (error == DIAG_MISMATCH && !outcome.refused)
            LFSRCheck(address, bytes, step.inversion, result);
        if (error)
            return error;
    }
    return DIAG_PASSED;
}

diag_error lfsr_pass(diag_result &result)
{
    for (const lfsr_test_step &step : lfsr_test_steps)
        if (const diag_error error = run_over_chunks(step, result))
            return error;
    return DIAG_PASSED;
}

// ---- The subtests

constexpr struct subtest_row {
    cache_subtest subtest;
    // Null when the subtest prints no banner.
    const char *banner;
    const char *name;
    diag_error (*pass)(diag_result &result);
} subtest_rows[] = {
    {CACHE_LFSR, "Cache LFSR Test\n", "LFSR Test", lfsr_pass},
    {CACHE_PATTERN_FILL, "Cache Pattern Fill Test\n", "Pattern Fill", pattern_fill_pass},
    {CACHE_WALKING_ONES, "Cache Walking Ones Test\n", "Walking Test", [](auto &it) { return walking_pass(0, it); }},
    {CACHE_WALKING_ZEROS, "Cache Walking Zeros Test\n", "Walking Test",
     [](auto &it) { return walking_pass(ONES, it); }},
    {CACHE_DATA_INVERSION, nullptr, "Data Inversion Test", data_inversion_pass},
};

// Counts left from earlier end the test before it touches the memory, since they couldn't be told
// from errors that the test itself provokes.
diag_error run_passes(const subtest_row &row, u32 iterations, diag_result &result)
{
    diag_error error = diag_cache_check_for_previous_ecc_errors(result);
    // Zero iterations pass here, without borrowing the memory.
    if (error || iterations == 0)
        return error;
    // A refused loan has two causes. Asking again whether the test must give way tells an
    // interruption from a cache that can't lend its memory.
    if (!borrow_cache_memory(diag_must_give_way))
        return diag_must_give_way() ? DIAG_UNFINISHED : DIAG_CACHE_IN_USE;

    // The first error ends the loop rather than the function, so the memory is given back whatever
    // a pass returns.
    for (u32 pass = 0; pass < iterations && !error; pass++)
        error = diag_must_give_way() ? DIAG_UNFINISHED : row.pass(result);
    return_cache_memory();
    return error;
}

}  // namespace

void diag_execute_cache_test(u16 subtest, u32 iterations)
{
    // The minimum keeps the unsigned subtraction from wrapping: 512 bytes give 0. With 4096 bytes
    // it leaves 3072, which prints as a count of 0x300.
    const u32 counted_bytes = wcxc_ram_size - std::min(wcxc_ram_size, SMALLEST_MEMORY_BYTES);
    UART_Print(0, "Cache Start Address = 0x%08lx\n", wcxc_ram_start);
    UART_Print(0, "Cache size = %u\n", wcxc_ram_size);
    UART_Print(0, "DWORD count   = 0x%zX\n", counted_bytes / sizeof(u32));
    if (wcxc_ram_size < SMALLEST_MEMORY_BYTES) {
        UART_Print(0, "Cache Test Failed size = %u\n", wcxc_ram_size);
        return record_diag_result({TEST_CACHE, DIAG_NO_CACHE_MEMORY, subtest});
    }
    UART_Print(0, "Cache End Address   = 0x%08lx\n", wcxc_ram_start + counted_bytes);

    const subtest_row *row = std::ranges::find(subtest_rows, subtest, &subtest_row::subtest);
    if (row == std::end(subtest_rows)) {
        UART_Print(0, "Invalid Cache Test \n");
        return record_diag_result({TEST_CACHE, DIAG_INVALID_TEST, subtest});
    }
    if (row->banner)
        UART_Print(0, "%s", row->banner);

    diag_result result = {.test = TEST_CACHE, .subtest = subtest};
    // The passes write addresses or counts into the same result, and the code joins them only once
    // the memory is back.
    result.error = run_passes(*row, iterations, result);
    finish_diag_test(row->name, result);
}

bool diag_cache_memory_testing()
{
    return cache_memory_loan == MEMORY_LENT;
}

}  // namespace tarvo
