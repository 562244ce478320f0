// Access to the I2C devices: one transfer at a time, on the right bus, in pages, with retries.
#pragma once
#include "firmware/board/hal_varkel/i2c_entry.h"
#include "firmware/board/halapi/hal_status.h"

namespace tarvo {

struct OS_Mutex;

// The NVRAMs whose image in memory is newer than the device. Changed under the global lock.
struct i2c_deferred_writes {
    shared<u8> total_count;
    shared<u8> cache_nvram;
    shared<u8> local_nvram;
    shared<u32> last_failure;  // when a write last failed; 0: never
};
extern i2c_deferred_writes i2c_writes_pending;

extern i2c_entry i2c_params2[I2C_DEV_COUNT];
extern shared<u8> i2c_initialized;

// Task context. Sets the engine up and lists the devices.
hal_status HAL_API_I2C_Init();
hal_status HAL_API_I2C_ReInit();  // nothing that runs calls it

// These return the bytes moved, and sleep. With the global lock held nothing moves: a write to the local or the cache
// NVRAM is then deferred and counts as done, and everything else fails.
[[nodiscard]] u32 HAL_API_I2C_Direct_Read(const nv_device *device, u32 offset, u32 length, void *buffer);
[[nodiscard]] u32 HAL_API_I2C_Direct_Write(const nv_device *device, u32 offset, u32 length, const void *buffer);
[[nodiscard]] u32 HAL_API_I2C_Read(u32 handle, void *buffer, u32 offset, u32 length);  // nothing calls it
[[nodiscard]] u32 HAL_API_I2C_Write(u32 handle, const void *buffer, u32 offset, u32 length);

// HAL_FAILED for a handle that doesn't exist.
hal_status HAL_API_I2C_GetDeviceParams(u32 handle, nv_device *device);  // nothing calls it

// Writes the NVRAM images that were deferred. Does nothing while the caller holds the global lock.
void process_deferred_i2c_writes();

// Task context; both print what answers.
void HAL_API_I2C_ReDiscover();
void HAL_API_I2C_Scan();

// Task context. Holds one drive-carrier bus in reset.
void HAL_API_I2C_Reset_Bus(u8 bus, u32 duration_ms);

void I2C_Dev_State_Update(u32 handle, const void *buffer, u32 offset, bool in_progress);

// ---- For the other modules of the HAL and the NVRAM code.

enum i2c_mutex_id { I2C_IMAGE_MUTEX, I2C_ENGINE_MUTEX, I2C_MUTEX_COUNT };

// The image mutex orders writes of whole NVRAM images and is taken before the engine mutex. Neither nests.
class i2c_mutex_guard {
public:
    explicit i2c_mutex_guard(i2c_mutex_id id);
    ~i2c_mutex_guard();
    i2c_mutex_guard(const i2c_mutex_guard &) = delete;
    i2c_mutex_guard &operator=(const i2c_mutex_guard &) = delete;

private:
    OS_Mutex *const mutex_;
};

// Global lock held. The image has to be written later. False when the device is neither of the two NVRAMs.
bool locked_increment_deferred_i2c(const i2c_entry *entry);

// Global lock held. The writer of a whole image takes the device's deferral over; false when there was none.
bool locked_decrement_deferred_i2c(const i2c_entry *entry);

bool is_valid_vexal_carrier_bus(u8 bus);
i2c_entry temporary_i2c_entry(const nv_device *device);

}  // namespace tarvo
