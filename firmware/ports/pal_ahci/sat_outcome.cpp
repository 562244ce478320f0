// How a request's end is put into words: the port layer's error code, the SCSI status and the sense data.
#include "firmware/ports/pal_ahci/sat_outcome.h"

#include "firmware/protocol/devices/scsi.h"

namespace tarvo {
namespace {

struct sense_code {
    u8 key;
    u8 asc;
    u8 ascq;
};

constexpr u8 ASCQ_MEDIUM_REMOVAL_REQUEST = 0x01;

// The first bit of the error register that is set decides.
constexpr struct {
    u8 error;
    sense_code sense;
} sense_of_error[] = {
    {ATA_ERROR_NM, {SENSE_NOT_READY, ASC_MEDIUM_NOT_PRESENT, 0}},
    {ATA_ERROR_UNC, {SENSE_MEDIUM_ERROR, ASC_UNRECOVERED_READ_ERROR, 0}},
    {ATA_ERROR_IDNF, {SENSE_MEDIUM_ERROR, ASC_RECORD_NOT_FOUND, 0}},
    {ATA_ERROR_ABRT, {SENSE_ABORTED_COMMAND, 0, 0}},
    {ATA_ERROR_MC, {SENSE_UNIT_ATTENTION, ASC_MEDIUM_MAY_HAVE_CHANGED, 0}},
    {ATA_ERROR_MCR, {SENSE_UNIT_ATTENTION, ASC_OPERATOR_REQUEST, ASCQ_MEDIUM_REMOVAL_REQUEST}},
    {ATA_ERROR_ICRC, {SENSE_ABORTED_COMMAND, 0, 0}},
};

// The command has failed, whatever the registers say. Sense data without a key would be taken for a mere remark.
sense_code SatSetSense(const ata_outcome &outcome)
{
    if (outcome.status & ATA_DF)
        return {SENSE_HARDWARE_ERROR, ASC_INTERNAL_TARGET_FAILURE, 0};
    for (const auto &row : sense_of_error)
        if ((outcome.status & ATA_ERR) && (outcome.error & row.error))
            return row.sense;
    return {SENSE_ABORTED_COMMAND, 0, 0};
}

fixed_sense &set_fixed_sense(preq_struct *preq, sense_code code)
{
    set_check_condition(preq);
    auto &sense = *reinterpret_cast<fixed_sense *>(preq->sense.bytes());
    sense.response_code = SENSE_FIXED_CURRENT;
    sense.key = code.key;
    sense.additional_length = FIXED_SENSE_ADDITIONAL_LENGTH;
    sense.asc = code.asc;
    sense.ascq = code.ascq;
    return sense;
}

void set_descriptor_sense(preq_struct *preq, sense_code code, u64 block)
{
    set_check_condition(preq);
    auto &sense = *reinterpret_cast<block_descriptor_sense *>(preq->sense.bytes());
    sense.header = {SENSE_DESCRIPTOR_CURRENT | SENSE_INFORMATION_VALID,
                    code.key,
                    code.asc,
                    code.ascq,
                    {},
                    sizeof(sense) - sizeof(sense.header)};
    sense.descriptor_length = sizeof(sense) - offsetof(block_descriptor_sense, valid);
    sense.valid = SENSE_INFORMATION_VALID;
    sense.information = block;
}

}  // namespace

void clear_outcome(preq_struct *preq)
{
    preq->driver_status = STATUS_GOOD;
    preq->iop_error = IOP_GOOD;
    preq->iop_scsi_status = SCSI_STATUS_GOOD;
    preq->iop_residual = 0;
    preq->sense = {};
}

void set_port_error(preq_struct *preq, iop_code iop_error)
{
    preq->driver_status = STATUS_FAILED;
    preq->iop_error = iop_error;
}

void set_check_condition(preq_struct *preq)
{
    set_port_error(preq, IOP_SCSI_STATUS);
    preq->iop_scsi_status = SCSI_STATUS_CHECK_CONDITION;
}

bool set_invalid_request(preq_struct *preq)
{
    set_fixed_sense(preq, {SENSE_ILLEGAL_REQUEST, ASC_INVALID_FIELD_IN_CDB, 0});
    return false;
}

void AhciSatHandleError(const ahci_device &device, const ata_outcome &outcome, preq_struct *preq)
{
    // A block that the fixed format has no room for would come out as another, good one, which recovery would "repair".
    const u64 block = outcome.address.lba();
    if (device.descriptor_sense || block > UINT32_MAX)
        return set_descriptor_sense(preq, SatSetSense(outcome), block);

    fixed_sense &sense = set_fixed_sense(preq, SatSetSense(outcome));
    sense.response_code |= SENSE_INFORMATION_VALID;
    sense.information = static_cast<u32>(block);
}

}  // namespace tarvo
