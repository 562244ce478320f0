// The drivers of the temperature chips. They keep no state, and read whole degrees Celsius.
#include "firmware/board/hw/sensors/temperature_chips.h"

#include <optional>
#include <span>

#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

// Most of the chips descend from one design, and agree on these.
enum : u8 {
    LOCAL_TEMPERATURE = 0x00,
    REMOTE_TEMPERATURE = 0x01,
    STATUS = 0x02,
    CONFIGURATION = 0x03,
    WRITE_CONFIGURATION = 0x09,
    ONE_SHOT = 0x0F,
    MANUFACTURER = 0xFE,
};
constexpr u8 MANUFACTURER_SMSC = 0x5D;
constexpr u8 BELOW_ZERO = 0x80;

std::optional<u8> read_byte(const sensor_device &device, u8 number)
{
    u8 value;
    return sensor_read_registers(device, number, 1, &value) ? std::optional(value) : std::nullopt;
}

hal_status write_byte(const sensor_device &device, u8 number, u8 value)
{
    return sensor_write_registers(device, number, 1, &value) ? HAL_OK : HAL_UNAVAILABLE;
}

// One at a time: not all of the chips move on to the next register.
bool read_configuration(const sensor_device &device, const char *chip, u8 first, std::span<u8> values)
{
    for (u8 &value : values) {
        if (!sensor_read_registers(device, first++, 1, &value)) {
            UART_Print(0, "%s (%p) Configuration read failed %u\n", chip, &device, static_cast<u32>(HAL_UNAVAILABLE));
            return false;
        }
    }
    return true;
}

hal_status needs_no_start(const sensor_device &, const sensor_thresholds &)
{
    return HAL_OK;
}

template <u8 Register>
hal_status read_unsigned(const sensor_device &device, u32 *reading, const sensor_thresholds &)
{
    const std::optional<u8> degrees = read_byte(device, Register);
    if (!degrees)
        return HAL_UNAVAILABLE;
    *reading = *degrees;
    return HAL_OK;
}

u32 at_least_zero(u32 degrees)
{
    return degrees & BELOW_ZERO ? 0 : degrees;
}

template <u8 Register>
hal_status read_signed(const sensor_device &device, u32 *reading, const sensor_thresholds &thresholds)
{
    const hal_status status = read_unsigned<Register>(device, reading, thresholds);
    *reading = at_least_zero(*reading);
    return status;
}

// For the chips that stand by, and convert only when they are told to.
template <auto Read>
hal_status convert_and(const sensor_device &device, u32 *reading, const sensor_thresholds &thresholds)
{
    return write_byte(device, ONE_SHOT, 0) == HAL_OK ? Read(device, reading, thresholds) : HAL_UNAVAILABLE;
}

bool is_made_by_smsc(const sensor_device &device)
{
    return read_byte(device, MANUFACTURER) == MANUFACTURER_SMSC;
}

// ---- EMC1053

constexpr u8 EMC_1053_SECOND_REMOTE_TEMPERATURE = 0xF8;

bool emc_1053_present(const sensor_device &device)
{
    constexpr u8 PRODUCT = 0xED, FIRST_REVISION = 0x3C, LAST_REVISION = 0x3F;
    const std::optional<u8> product = is_made_by_smsc(device) ? read_byte(device, PRODUCT) : std::nullopt;
    if (!product)
        return false;
    if (*product >= FIRST_REVISION && *product <= LAST_REVISION)
        return true;
    sob_warning("Unsupported EMC 1053 revision.  Product ID: 0x%X\n", *product);
    return false;
}

hal_status emc_1053_start(const sensor_device &device, const sensor_thresholds &)
{
    constexpr u8 STAND_BY = 0x47;
    return write_byte(device, WRITE_CONFIGURATION, STAND_BY);
}

hal_status emc_1053_print_config(const sensor_device &device)
{
    u8 values[3];
    if (!read_configuration(device, "EMC 1053", STATUS, values))
        return HAL_UNAVAILABLE;
    const auto [status, first, second] = values;
    UART_Print(0, "EMC 1053 (%p) Status 0x%02X Config 1 0x%02X Config 2 0x%02X\n", &device, status, first, second);
    return HAL_OK;
}

template <u8 Register>
constexpr sensor_driver emc_1053(const char *name)
{
    return {name,
            SENSOR_CLASS_TEMPERATURE,
            emc_1053_present,
            emc_1053_start,
            convert_and<read_signed<Register>>,
            emc_1053_print_config,
            "C"};
}

// ---- LM75

hal_status lm75_read(const sensor_device &device, u32 *reading, const sensor_thresholds &)
{
    u8 degrees_and_fraction[2];
    if (!sensor_read_registers(device, LOCAL_TEMPERATURE, sizeof degrees_and_fraction, degrees_and_fraction))
        return HAL_UNAVAILABLE;
    *reading = at_least_zero(degrees_and_fraction[0]);
    return HAL_OK;
}

// It has no register that tells what it is.
bool lm75_present(const sensor_device &device)
{
    u32 reading;
    return lm75_read(device, &reading, {}) == HAL_OK;
}

hal_status lm75_print_config(const sensor_device &device)
{
    constexpr u8 LM75_CONFIGURATION = 0x01;
    u8 configuration[1];
    if (!read_configuration(device, "LM75", LM75_CONFIGURATION, configuration))
        return HAL_UNAVAILABLE;
    UART_Print(0, "LM75 (%p) Configuration 0x%02X\n", &device, configuration[0]);
    return HAL_OK;
}

// ---- MAX6654

bool max6654_present(const sensor_device &device)
{
    return at_least_zero(read_byte(device, LOCAL_TEMPERATURE).value_or(0)) != 0;
}

hal_status max6654_start(const sensor_device &device, const sensor_thresholds &)
{
    constexpr u8 RUN_WITHOUT_ALERTS = 0x98;
    return write_byte(device, WRITE_CONFIGURATION, RUN_WITHOUT_ALERTS);
}

hal_status max6654_print_config(const sensor_device &device)
{
    u8 values[5];
    if (!read_configuration(device, "MAX6654", STATUS, values))
        return HAL_UNAVAILABLE;
    const auto [status, configuration, conversion, high_limit, low_limit] = values;
    UART_Print(0, "MAX6654 (%p) Status 0x%02X Configuration 0x%02X Conversion 0x%02X Limits 0x%02X to 0x%02X\n",
               &device, status, configuration, conversion, low_limit, high_limit);
    return HAL_OK;
}

template <u8 Register>
constexpr sensor_driver max6654(const char *name)
{
    return {name, SENSOR_CLASS_TEMPERATURE, max6654_present, max6654_start, read_signed<Register>, max6654_print_config,
            "C"};
}

// ---- The other SMSC EMC chips

struct smsc_channel {
    u8 temperature;
    u8 limit;
};
constexpr smsc_channel SMSC_INTERNAL = {LOCAL_TEMPERATURE, 0x20};
constexpr smsc_channel SMSC_EXTERNAL_1 = {REMOTE_TEMPERATURE, 0x19};
constexpr smsc_channel SMSC_EXTERNAL_2 = {0x23, 0x1A};
constexpr smsc_channel SMSC_EXTERNAL_3 = {0x2A, 0x30};

template <u8 Limit>
hal_status smsc_emc_start(const sensor_device &device, const sensor_thresholds &thresholds)
{
    constexpr u8 STAND_BY = 0x40;
    if (write_byte(device, Limit, static_cast<u8>(thresholds.dead)) != HAL_OK)
        return HAL_UNAVAILABLE;
    return write_byte(device, CONFIGURATION, STAND_BY);
}

hal_status smsc_emc_print_config(const sensor_device &device)
{
    u8 values[2];
    if (!read_configuration(device, "SMSC EMC", STATUS, values))
        return HAL_UNAVAILABLE;
    const auto [status, configuration] = values;
    UART_Print(0, "SMSC EMC (%p) Status 0x%02X Configuration 0x%02X\n", &device, status, configuration);
    return HAL_OK;
}

template <smsc_channel Channel>
constexpr sensor_driver smsc_emc(const char *name)
{
    return {name,
            SENSOR_CLASS_TEMPERATURE,
            is_made_by_smsc,
            smsc_emc_start<Channel.limit>,
            convert_and<read_unsigned<Channel.temperature>>,
            smsc_emc_print_config,
            "C"};
}

// ---- The thermocouple's converter

bool thermocouple_present(const sensor_device &device)
{
    return read_byte(device, LOCAL_TEMPERATURE).value_or(0) != 0;
}

hal_status thermocouple_print_config(const sensor_device &)
{
    UART_Print(0, "Thermocouple cannot be configured - Readings are 0 to 255 C");
    return HAL_OK;
}

}  // namespace

const sensor_driver emc_1053_int_api = emc_1053<LOCAL_TEMPERATURE>("emc_1053_int");
const sensor_driver emc_1053_ext1_api = emc_1053<REMOTE_TEMPERATURE>("emc_1053_ext1");
const sensor_driver emc_1053_ext2_api = emc_1053<EMC_1053_SECOND_REMOTE_TEMPERATURE>("emc_1053_ext2");

const sensor_driver lm75_api = {"lm75",    SENSOR_CLASS_TEMPERATURE, lm75_present, needs_no_start,
                                lm75_read, lm75_print_config,        "C"};

const sensor_driver max6654_int_api = max6654<LOCAL_TEMPERATURE>("max6654_int");
const sensor_driver max6654_ext_api = max6654<REMOTE_TEMPERATURE>("max6654_ext");

const sensor_driver smsc_emc_int_api = smsc_emc<SMSC_INTERNAL>("smsc_emc_int");
const sensor_driver smsc_emc_ext_api = smsc_emc<SMSC_EXTERNAL_1>("smsc_emc_ext");
const sensor_driver smsc_emc_ext_2_api = smsc_emc<SMSC_EXTERNAL_2>("smsc_emc_ext_2");
const sensor_driver smsc_emc_ext_3_api = smsc_emc<SMSC_EXTERNAL_3>("smsc_emc_ext_3");

const sensor_driver thermocouple_api = {"thermocouple",
                                        SENSOR_CLASS_TEMPERATURE,
                                        thermocouple_present,
                                        needs_no_start,
                                        read_unsigned<LOCAL_TEMPERATURE>,
                                        thermocouple_print_config,
                                        "C"};

}  // namespace tarvo
