// The port's link: how it goes down, and comes up again in stages.
#include <utility>

#include "machine/ahci_adapter.h"
#include "machine/ahci_layouts.h"
#include "machine/ahci_port.h"
#include "platform/log.h"

namespace tarvo::machine {

void ahci_port::write_link_control(u32 value)
{
    const bool was_resetting = (registers_.link_control & DET_MASK) == DET_RESET;
    const bool resetting = (value & DET_MASK) == DET_RESET;
    registers_.link_control = value;

    if (resetting && !was_resetting) {
        if (registers_.command & CMD_CR && !engine_is_overdue())
            kernel_fault("AHCI port %u gets a COMRESET while it runs", number_);
        if (registers_.command & CMD_CR && adapter_.traits_.reset_stops_engine)
            stop_engine();
        reset_began_ns_ = clock_ns();
        link_down();
    }
    if (was_resetting && !resetting) {
        if (clock_ns() - reset_began_ns_ < NS_PER_MS)
            kernel_fault("the COMRESET of AHCI port %u is shorter than a millisecond", number_);
        link_up();
    }
}

void ahci_port::link_down()
{
    abandon_commands();
    queue_failed_ = false;
    if (registers_.link_status == LINK_UP_6G)
        registers_.link_errors |= SERR_DIAG_N;
    registers_.link_status = 0;
    registers_.task_file = NO_DEVICE_TASK_FILE;
    registers_.signature = ~0u;
    stage_ = link_stage::settled;
    stage_ends_ns_ = NO_DEADLINE;
    adapter_.update_interrupt(number_);
}

void ahci_port::link_up()
{
    if (!device_ || (registers_.link_control & DET_MASK) == DET_RESET)
        return;
    device_->reset();
    enter_stage(link_stage::silent, adapter_.traits_.link_silence_ns);
}

void ahci_port::enter_stage(link_stage stage, u64 duration_ns)
{
    stage_ = stage;
    if (!duration_ns)
        return end_stage();
    stage_ends_ns_ = clock_ns() + duration_ns;
    wake_worker();
}

void ahci_port::end_stage()
{
    stage_ends_ns_ = NO_DEADLINE;
    switch (std::exchange(stage_, link_stage::settled)) {
    case link_stage::silent:
        registers_.link_status = LINK_DEVICE_SEEN;
        registers_.link_errors |= SERR_DIAG_X;
        registers_.task_file = ata::BSY;
        enter_stage(link_stage::training, adapter_.traits_.link_training_ns);
        break;
    case link_stage::training:
        registers_.link_status = LINK_UP_6G;
        registers_.link_errors |= SERR_DIAG_N;
        enter_stage(link_stage::device_busy, adapter_.traits_.device_ready_ns);
        break;
    case link_stage::device_busy:
        if (device_->is_silent())
            break;
        registers_.signature = device_->signature();
        post_registers(FIS_REGISTERS, AT_REGISTERS,
                       {ata::READY, DIAGNOSTICS_PASSED, registers_.signature >> 8, u8(registers_.signature)});
        break;
    case link_stage::settled:
        break;
    }
    adapter_.update_interrupt(number_);
}

void ahci_port::attach(sata_device *device)
{
    link_down();
    device_ = device;
    link_up();
}

}  // namespace tarvo::machine
