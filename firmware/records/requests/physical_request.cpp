// What can be asked of a physical request, and how one is copied.
#include "firmware/records/requests/physical_request.h"

#include <cstring>

#include "firmware/protocol/devices/scsi.h"

namespace tarvo {

bool is_read_command(const preq_struct *preq)
{
    return preq->cdb[0] == SCSI_READ_10 || preq->cdb[0] == SCSI_READ_16;
}

bool is_write_command(const preq_struct *preq)
{
    return preq->cdb[0] == SCSI_WRITE_10 || preq->cdb[0] == SCSI_WRITE_16;
}

void copy_physical_request(preq_struct *to, const preq_struct *from)
{
    memcpy(reinterpret_cast<u8 *>(to) + PREQ_COMMAND_OFFSET, reinterpret_cast<const u8 *>(from) + PREQ_COMMAND_OFFSET,
           PREQ_COMMAND_BYTES);
}

}  // namespace tarvo
