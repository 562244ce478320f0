// Stands in for testing drives: a test that is asked for does nothing.
#include "firmware/bkgnd/health/drive_test.h"

namespace tarvo {

shared<u8> drive_test_needed;

void background_drive_test() {}

}  // namespace tarvo
