// The driver of the LM25056 power monitor, which speaks PMBus. No type of a board's entry names it yet.
#pragma once
#include "firmware/board/hw/sensors/sensor_driver.h"

namespace tarvo {

extern const sensor_driver lm25056_api;

}  // namespace tarvo
