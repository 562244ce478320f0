// The test of shared RAM. It takes half of what is free, so the host's I/O goes on in the rest.
#include "firmware/commands/diags/self_tests/memory_test.h"

#include <algorithm>
#include <bit>

#include "firmware/board/halapi/ecc.h"
#include "firmware/commands/diags/give_way.h"
#include "firmware/commands/diags/results.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

// Volatile, or the compiler would know what the words hold and not read them.
struct region {
    // Writes known values to a borrowed half of the free shared RAM and reads them back, in
    // subtests chosen by a bit mask that run one after another over the same region. The inversion
    // and pattern tests stop at the first wrong word, at a corrected ECC error or when they have
    // to give way. They only read the counter of corrected errors, while the last subtest takes
    // its value and clears it. A count left from before therefore ends the inversion and pattern
    // tests before they write anything.
    volatile u32 *words;
    size_t count;
};

u32 low_address(const volatile u32 *word)
{
    return static_cast<u32>(reinterpret_cast<uintptr_t>(word));
}

diag_error check_corrected_errors(diag_result &result)
{
    // Copied once, so that the value tested is also the one reported, even if another error is
    // counted meanwhile. The counter is not cleared here.
    const u32 count = corrected_ecc_messages;
    if (count == 0)
        return DIAG_PASSED;
    result.data_1 = count;
    return DIAG_CORRECTED_ECC;
}

// ---- Moving inversions

constexpr size_t TURBO_STRIDE = 4;

struct walk {
    size_t stride;
    bool downwards;
};

diag_error replace_everywhere(region memory, walk way, u32 expected, u32 next, diag_result &result)
{
    for (size_t i = 0; i < memory.count; i += way.stride) {
        // With 1024 words and a stride of 4, upwards visits 0, 4, 8 up to 1020 and downwards 1023,
        // 1019 down to 3, so the two turbo directions cover different words.
        volatile u32 *word = memory.words + (way.downwards ? memory.count - 1 - i : i);
        // The old value is checked just before it is replaced, so a write that disturbs another
        // word shows when the walk next reaches that word.
        if (CheckAndReportError(word, expected, result))
            return DIAG_MISMATCH;
        *word = next;
    }
    return check_corrected_errors(result);
}

// The ones fill each byte a bit at a time, and leave it again in the same order.
diag_error run_sweep_set(region memory, walk way, diag_result &result)
{
    // Each byte goes from 00 through 01, 03 and 07 to FF in eight sweeps. The rotation has then
    // brought moving_bits back to 0x01010101, and eight more sweeps clear the bits again: FE, FC
    // and so on to 80 and 00. Zero is both start and end, hence the test at the bottom of the
    // loop.
    u32 value = 0;
    u32 moving_bits = 0x01010101;
    do {
        if (diag_rest_and_give_way())
            return DIAG_UNFINISHED;
        if (const diag_error error = replace_everywhere(memory, way, value, value ^ moving_bits, result))
            return error;
        value ^= moving_bits;
        moving_bits = std::rotl(moving_bits, 1);
    } while (value != 0);
    return DIAG_PASSED;
}

void diag_memory_moving_inversion_test(bool turbo, u32 iterations, region memory)
{
    UART_Print(0, "Moving Inversion %s Test\n", turbo ? "Turbo" : "Normal");
    diag_result result = {.test = TEST_MEMORY, .subtest = turbo ? MEMORY_TURBO_INVERSION : MEMORY_MOVING_INVERSION};
    const size_t stride = turbo ? TURBO_STRIDE : 1;

    result.error = check_corrected_errors(result);
    for (u32 pass = 0; pass < iterations && !result.error; pass++) {
        // The first sweep expects zeros everywhere. The downward set needs no new fill, as a
        // complete upward one ends with zeros.
        std::fill_n(memory.words, memory.count, 0);
        result.error = run_sweep_set(memory, {stride, false}, result);
        if (!result.error)
            result.error = run_sweep_set(memory, {stride, true}, result);
    }
    finish_diag_test("Moving Inversion Test", result);
}

// ---- Fixed patterns. A pattern gives the value of each word in turn.

struct address_pattern {
    bool swap_halves;
    u32 inversion;

    // 0x12345678 stays as it is, or becomes 0x56781234 with the halves swapped; inverting the
    // first gives 0xEDCBA987. Swapping puts the fast-changing low address bits into the upper half
    // of the word.
    u32 operator()(u32 address) const { return (swap_halves ? std::rotl(address, 16) : address) ^ inversion; }
};

struct shift_register_pattern {
    u32 data = 0x1FC0F872;
    u32 feed = 1;
    u32 state = 0x14;

    // The address is ignored: a value depends only on how many came before it. The sequence starts
    // 0x1FC0F872, 0x3F81F0E5, 0x7F03E1CA.
    u32 operator()(u32)
    {
        const u32 value = data;
        data = data << 1 | feed;
        feed = state >> 3 & 1;
        state = state << 1 | (data >> 31) << 1;
        return value;
    }
};

template <typename Pattern>
diag_error write_and_read_back(region memory, Pattern pattern, diag_result &result)
{
    // The copy advances while writing and leaves pattern at its start, so the reading loop gets
    // the same values in the same order.
    Pattern written = pattern;
    for (size_t i = 0; i < memory.count; i++)
        memory.words[i] = written(low_address(memory.words + i));
    if (diag_rest_and_give_way())
        return DIAG_UNFINISHED;

    for (size_t i = 0; i < memory.count; i++)
        if (CheckAndReportError(memory.words + i, pattern(low_address(memory.words + i)), result))
            return DIAG_MISMATCH;
    return check_corrected_errors(result);
}

diag_error run_fixed_patterns(region memory, diag_result &result)
{
    for (const bool swap_halves : {false, true})
        for (const u32 inversion : {0u, ~0u})
            if (const diag_error error = write_and_read_back(memory, address_pattern{swap_halves, inversion}, result))
                return error;
    return write_and_read_back(memory, shift_register_pattern{}, result);
}

void fixed_pattern_test(u32 iterations, region memory)
{
    UART_Print(0, "FBT Test\n");
    diag_result result = {.test = TEST_MEMORY, .subtest = MEMORY_FIXED_PATTERNS};
    result.error = check_corrected_errors(result);
    for (u32 pass = 0; pass < iterations && !result.error; pass++)
        result.error = run_fixed_patterns(memory, result);
    finish_diag_test("FBT Test", result);
}

void take_corrected_errors()
{
    // Read and cleared in one step, or an error counted in between would be lost.
    const u32 count = corrected_ecc_messages.exchange(0);
    record_diag_result({TEST_MEMORY, count != 0 ? DIAG_CORRECTED_ECC : DIAG_PASSED, MEMORY_ECC_COUNT, count});
}

}  // namespace

bool CheckAndReportError(const volatile u32 *word, u32 expected, diag_result &result)
{
    if (*word == expected)
        return false;
    UART_Print(0, "-----DATA MISMATCH-----\n");
    UART_Print(0, "Expected : 0x%08X \n", expected);
    UART_Print(0, "Address  : 0x%08X \n", low_address(word));
    UART_Print(0, "-----------------------\n");
    result.data_1 = low_address(word);
    result.data_2 = expected;
    return true;
}

void diag_execute_memory_test(u16 subtests, u32 iterations)
{
    const u32 bytes = MEM_Avail(MEM_SHRAM) / 2;
    UART_Print(0, "System Memory Avilable for testing = 0x%08X \n", bytes);
    const owned_buffer buffer = bytes != 0 ? SHRAM_buffer(bytes, MEM_NO_WAIT) : owned_buffer();
    if (!buffer.data()) {
        UART_Print(0, "UNABLE to allocate shared memory\n");
        return record_diag_result({TEST_MEMORY, DIAG_NO_MEMORY, subtests});
    }
    const region memory = {&buffer.as<u32>(), bytes / sizeof(u32)};
    UART_Print(0, "start_addr = 0x%08X \n", low_address(memory.words));
    UART_Print(0, "end_addr = 0x%08X \n", low_address(memory.words + memory.count));

    if (!(subtests & (MEMORY_MOVING_INVERSION | MEMORY_TURBO_INVERSION | MEMORY_FIXED_PATTERNS | MEMORY_ECC_COUNT))) {
        UART_Print(0, "Invalid Memory Test!\n");
        return record_diag_result({TEST_MEMORY, DIAG_INVALID_TEST, subtests});
    }

    const auto is_next = [=](memory_subtest subtest) { return (subtests & subtest) && !diag_must_give_way(); };
    if (is_next(MEMORY_MOVING_INVERSION))
        diag_memory_moving_inversion_test(false, iterations, memory);
    if (is_next(MEMORY_TURBO_INVERSION))
        diag_memory_moving_inversion_test(true, iterations, memory);
    if (is_next(MEMORY_FIXED_PATTERNS))
        fixed_pattern_test(iterations, memory);
    // Comes last, so that the count includes what the earlier subtests brought up.
    if (is_next(MEMORY_ECC_COUNT))
        take_corrected_errors();
}

}  // namespace tarvo
