// Stand-in: the rules of cabling. All are about expanders, and discovery refuses those before it asks.
#include "firmware/drives/encl/enclosures.h"

namespace tarvo {

bool SAS_cabling_is_valid()
{
    return true;
}

void update_box_cabling_status() {}

}  // namespace tarvo
