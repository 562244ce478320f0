// The driver of the LM25056 power monitor, which speaks PMBus.
#include "firmware/board/hw/sensors/power_monitor.h"

#include <algorithm>
#include <cstring>

#include "firmware/base/wire.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

// Recognizes the chip by its model block, sets how many samples it averages, and turns its
// averaged raw power into milliwatts. The functions are reached through the lm25056_api table and
// keep no state: the calibration comes in with the thresholds at each reading.
enum : u8 { PMBUS_MFR_MODEL = 0x9A, LM25056_SAMPLES_FOR_AVERAGE = 0xDB, LM25056_AVERAGE_POWER = 0xDF };

// The chip names itself in a block: a count, and that many bytes.
template <size_t Bytes>
bool pmbus_mfr_model_check(const sensor_device &device, const char (&expected)[Bytes])
{
    // The literal's own terminating null is compared too. "\x08LM25056" makes nine bytes: the
    // count 8, seven characters and a zero.
    char block[Bytes];
    return sensor_read_registers(device, PMBUS_MFR_MODEL, Bytes, block) && memcmp(block, expected, Bytes) == 0;
}

// The result stops where it would look like a failed reading.
u32 pmbus_calculate_units(u64 calibration, u64 offset, u64 slope, u64 divisor, u16 raw)
{
    // Multiplying before dividing keeps the precision. With calibration 100 and raw 1000: 100 *
    // (2908 + 1000000) / 100000 = 1002, the fraction dropped.
    return static_cast<u32>(std::min<u64>(calibration * (offset + slope * raw) / divisor, INT32_MAX));
}

bool lm25056_present(const sensor_device &device)
{
    return pmbus_mfr_model_check(device, "\x08LM25056");
}

hal_status lm25056_start(const sensor_device &device, const sensor_thresholds &)
{
    // The register takes a power of two: 0x0C is 12, and 2 to the 12th is 4096.
    constexpr u8 OVER_4096_SAMPLES = 0x0C;
    return sensor_write_registers(device, LM25056_SAMPLES_FOR_AVERAGE, 1, &OVER_4096_SAMPLES) ? HAL_OK
                                                                                              : HAL_UNAVAILABLE;
}

hal_status lm25056_read(const sensor_device &device, u32 *reading, const sensor_thresholds &thresholds)
{
    constexpr u16 OUT_OF_RANGE = 1 << 11;
    constexpr u32 OFFSET = 2908, SLOPE = 1000, DIVISOR = 100000;

    le16 raw;
    // A raw value with bit 11 set, such as 0x0801, is refused, and `*reading` stays as it was.
    if (!sensor_read_registers(device, LM25056_AVERAGE_POWER, sizeof raw, &raw) || raw & OUT_OF_RANGE)
        return HAL_UNAVAILABLE;
    *reading = pmbus_calculate_units(thresholds.calibration, OFFSET, SLOPE, DIVISOR, raw);
    return HAL_OK;
}

hal_status lm25056_print_config(const sensor_device &device)
{
    constexpr u32 BYTES_READ = 0;
    u8 samples;
    if (!sensor_read_registers(device, LM25056_SAMPLES_FOR_AVERAGE, 1, &samples)) {
        UART_Print(0, "lm25056 (%p) Configuration read failed %u\n", &device, BYTES_READ);
        return HAL_UNAVAILABLE;
    }
    UART_Print(0, "lm25056 (%p) Configuration 0x%02X\n", &device, samples);
    return HAL_OK;
}

}  // namespace

const sensor_driver lm25056_api = {
    "lm25056", SENSOR_CLASS_POWER, lm25056_present, lm25056_start, lm25056_read, lm25056_print_config, "mW"};

}  // namespace tarvo
