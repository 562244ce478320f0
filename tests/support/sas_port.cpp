// The port keeps its state under the firmware's global lock, and completes requests from a timer, without it.
#include "tests/support/sas_port.h"

#include <algorithm>
#include <cstring>
#include <stdexcept>
#include <utility>

#include "firmware/drives/hooks.h"
#include "firmware/ports/pal/links/expander_events.h"
#include "firmware/ports/pal/links/link_rates.h"
#include "firmware/ports/pal/links/phy_settings.h"
#include "firmware/ports/pal/pal_events.h"
#include "firmware/ports/pal/pal_manager.h"
#include "firmware/ports/pal/pal_services.h"
#include "firmware/ports/pal/task_management.h"
#include "firmware/protocol/devices/scsi.h"
#include "firmware/records/drives/device_lookup.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo::test {
namespace {

// No AHCI function's handles reach this far.
constexpr pal_handle FIRST_HANDLE = pal_handle{0x7F} << 56;
// It is both the wait before a queued request is served and the period of the timer while
// something is pending. So an answer's `delay_ns` takes effect at the first turn after it has
// passed, not to the nanosecond.
constexpr u32 SERVICE_TIME_US = 1000;
constexpr u16 PHY_CONTROL_TURNS_ON = 0x4000;

// The operations of a port driver carry no context.
sas_port *the_port;

bool is_ours(pal_handle handle)
{
    // Handles are dealt out from FIRST_HANDLE upwards by add(), so one comparison tells the two
    // port drivers' devices apart.
    return handle >= FIRST_HANDLE;
}

pal_device_type pal_type_of(const sas_device &device)
{
    // The order must follow sas_device::kind, whose value is the index: `enclosure` is 2 and gives
    // PAL_DEV_SES.
    constexpr pal_device_type types[] = {PAL_DEV_SAS, PAL_DEV_SATA, PAL_DEV_SES, PAL_DEV_EXP};
    return types[static_cast<int>(device.what)];
}

// A SATA disk has no address of its own: an expander makes one for each of its phys.
u64 address_at(const sas_device &device, unsigned port, const sas_device *parent, unsigned phy)
{
    // Behind phy 3 it is the expander's address plus 4. The added 1 keeps phy 0 from sharing the
    // expander's own address.
    if (device.what == sas_device::kind::sata && parent)
        return parent->address + 1 + phy;
    // An expander shows one address on whichever port it is reached; port 1 of another device has
    // the address after port 0's.
    return device.address + (device.what == sas_device::kind::expander ? 0 : port);
}

void post(u8 type, pal_handle handle, pal_dev_base_info *description = nullptr)
{
    pal_evt event = {};
    event.Type = type;
    event.Handle = handle;
    event.DevBaseInfo = description;
    PAL_MGR_SetEvent(&event);
}

void post_broadcast(pal_handle expander, u8 mode)
{
    pal_evt event = {};
    event.Type = PAL_EVT_EXPANDER_BROADCAST;
    event.Handle = expander;
    event.EventSpecific.broadcast.mode = mode;
    PAL_MGR_SetEvent(&event);
}

// ---- A request's data, in the elements from `first` on

bytes gather(transfer_description &transfer, unsigned first, unsigned end)
{
    bytes data;
    for (unsigned i = first; i < end; i++) {
        const u8 *start = bytes_at(transfer.element(i).address);
        data.insert(data.end(), start, start + transfer.element(i).length);
    }
    return data;
}

u32 room_in(transfer_description &transfer, unsigned first)
{
    u32 room = 0;
    for (unsigned i = first; i < transfer.sg_count; i++)
        room += transfer.element(i).length;
    return room;
}

void scatter(transfer_description &transfer, unsigned first, const bytes &data)
{
    // Stops at whichever ends first, the data or the elements. Twelve bytes into two elements of 8
    // fill the first and half of the second; the last 4 bytes keep what they held.
    for (size_t i = first, done = 0; i < transfer.sg_count && done < data.size(); i++) {
        const size_t part = std::min<size_t>(transfer.element(i).length, data.size() - done);
        memcpy(bytes_at(transfer.element(i).address), &data[done], part);
        done += part;
    }
}

// Clears the residual and the sense data too, so that nothing from an earlier outcome of the same
// request shows through.
void set_outcome(preq_struct &physical, request_status status, iop_code iop_error, u8 scsi_status = 0)
{
    physical.driver_status = status;
    physical.iop_error = iop_error;
    physical.iop_scsi_status = scsi_status;
    physical.iop_residual = 0;
    physical.sense = {};
}

void set_outcome(preq_struct &physical, const sas_answer &answer, u32 room)
{
    // The order decides: a transport error hides the SCSI status, and a bad status hides any
    // mismatch of lengths.
    if (answer.transport_error) {
        set_outcome(physical, STATUS_FAILED, answer.transport_error);
    } else if (answer.status != SCSI_STATUS_GOOD) {
        set_outcome(physical, STATUS_FAILED, IOP_SCSI_STATUS, answer.status);
        physical.sense.iop_sense_byte_0 = answer.deferred ? SENSE_FIXED_DEFERRED : SENSE_FIXED_CURRENT;
        physical.sense.iop_sense_addl_length = FIXED_SENSE_ADDITIONAL_LENGTH;
        // 0x031100 becomes key 0x03, code 0x11 and qualifier 0x00.
        physical.sense.iop_sense_key = static_cast<u8>(answer.sense >> 16);
        physical.sense.iop_sense_code = static_cast<u8>(answer.sense >> 8);
        physical.sense.iop_sense_qual = static_cast<u8>(answer.sense);
        if (answer.block) {
            // The information field counts only with this bit set, so a block number of 0 can
            // still be told from none.
            physical.sense.iop_sense_byte_0 |= SENSE_INFORMATION_VALID;
            reinterpret_cast<fixed_sense *>(physical.sense.bytes())->information = *answer.block;
        }
    } else if (answer.data.size() > room) {
        // The excess has not been stored, as scatter() ends with the last element. A write comes
        // here with a room of 0, so it ends well only if its answer carries no data.
        set_outcome(physical, STATUS_RECOVERED, IOP_DATA_OVERRUN);
    } else if (answer.data.size() < room) {
        set_outcome(physical, STATUS_RECOVERED, IOP_DATA_UNDERRUN);
        // With room for 4096 bytes and an answer of 512, the residual is 3584.
        physical.iop_residual = static_cast<u32>(room - answer.data.size());
    } else {
        set_outcome(physical, STATUS_GOOD, IOP_GOOD);
    }
}

}  // namespace

sas_port::sas_port() : next_handle_(FIRST_HANDLE)
{
    // No other port driver has this operation, and it comes just before each scan.
    the_port = this;
    PALRoot[0].CallIn.PLConfig = [](PAL_CONFIG *) {
        // A timer means that the hooks are in place. Taking over a second time would save them in
        // `ahci_` as the driver's own, and they would then call themselves without end.
        if (!the_port->timer_)
            the_port->take_over(PALRoot[0].CallIn);
        return PAL_SUCCESS;
    };
}

void sas_port::take_over(pal_call_ins &calls)
{
    (void)PAL_API_TimerCreate(
        &timer_, "sas_port", [](void *) { the_port->serve(); }, nullptr);
    interrupts_off while_calls_change;
    // The copy has to come before the first replacement, since the hooks pass on to it whatever
    // isn't theirs.
    ahci_ = calls;

    calls.ScanDevice = [](pal_root *root) {
        // The AHCI scan runs before the lock is taken; only the walk over `links_` needs it.
        const pal_status result = the_port->ahci_.ScanDevice(root);
        interrupts_off lock;
        for (const link &each : the_port->links_)
            the_port->announce(each, true);
        // Set under the same lock as the announcements. A device attached by another task is thus
        // either in the list by now or posts its own arrival, never both and never neither.
        the_port->running_ = true;
        return result;
    };
    calls.ShutdownAdapter = [](u8 root) {
        OS_Timer *timer;
        {
            interrupts_off lock;
            the_port->running_ = false;
            // Once `timer_` is empty, send() and serve() no longer arm it. It is taken under the
            // lock but deactivated outside it.
            timer = std::exchange(the_port->timer_, nullptr);
        }
        if (timer)
            (void)PAL_API_TimerDeactivate(timer);
        the_port->ahci_.ShutdownAdapter(root);
    };
    calls.SendRequest = [](pal_root *root, pal_phy_req *request) {
        if (!is_ours(request->Handle))
            return the_port->ahci_.SendRequest(root, request);
        // Success only means that the request is queued. Its outcome comes later through PAL_HISR.
        the_port->send(request);
        return PAL_SUCCESS;
    };
    calls.RemoveDevHandle = [](pal_root *root, pal_handle handle) {
        // A handle of this port needs no release: its link lives until the device is detached.
        return is_ours(handle) ? PAL_SUCCESS : the_port->ahci_.RemoveDevHandle(root, handle);
    };

    calls.ResetTarget = [](u8 root, pal_handle handle) {
        return is_ours(handle) ? the_port->reset(handle) : the_port->ahci_.ResetTarget(root, handle);
    };
    // There is no check of the handle here or in ResetLU, because reset() finds no link for a
    // foreign one and returns PAL_NO_SUCH_DEVICE.
    calls.ITNexusReset = [](u8, pal_handle handle) { return the_port->reset(handle); };
    // The unit number is ignored: the whole device is reset, and all requests to this handle come
    // back.
    calls.ResetLU = [](u8, pal_handle handle, u16) { return the_port->reset(handle); };
    calls.AbortTask = [](u8 root, pal_handle handle, u16 tag, pal_phy_req *request) {
        if (!is_ours(handle))
            return the_port->ahci_.AbortTask(root, handle, tag, request);
        interrupts_off lock;
        // The request then stays outstanding, so that the caller has to go on to something
        // stronger than a single abort.
        if (const link *to = the_port->find(handle); to && to->device->ignores_aborts)
            return PAL_FAILURE;
        // The request's pointer selects it and not the tag. If it has already ended, nothing is
        // given back and the abort still succeeds. The lock is held across this call, which takes
        // it again.
        the_port->give_back(handle, IOP_ABORTED, request);
        return PAL_SUCCESS;
    };
    calls.AbortTaskSet = [](u8 root, pal_handle handle, u16) {
        const reset_end end = the_port->next_end();
        // Only `done` gives the requests back. `unanswered` reports no state at all, and any other
        // end reports the set as cleared while its requests stay outstanding.
        if (end == reset_end::done)
            the_port->give_back(handle, IOP_ABORTED);
        if (end != reset_end::unanswered)
            PAL_API_SetDeviceState(root, handle, end == reset_end::done ? TM_TASK_SET_ABORTED : TM_TASK_SET_CLEARED);
        return PAL_SUCCESS;
    };

    calls.CSMIGetLinkErrors = [](pal_phy_req *, pal_link_errors *errors) {
        interrupts_off lock;
        const link_counters &counted = the_port->counters[errors->phy];
        errors->invalid_dwords = counted.invalid_dwords;
        errors->running_disparity_errors = counted.disparity_errors;
        errors->loss_of_dword_sync = counted.losses_of_sync;
        errors->phy_reset_problems = counted.reset_problems;
    };
    calls.PALSetAdapterPhy = [](u8 root, pal_phy_setting *setting) {
        interrupts_off lock;
        the_port->phy_settings.push_back(*setting);
        // A map of 0x05 reports phys 0 and 2, both with the state that the one control word asks
        // for.
        for (u8 phy = 0; phy < PAL_MAX_CTLR_PHYS; phy++)
            if (setting->phy_map >> phy & 1)
                PAL_API_SetAdapterPhyState(root, phy, (setting->control & PHY_CONTROL_TURNS_ON) != 0);
        return PAL_SUCCESS;
    };
}

// ---- The topology

void sas_port::attach(sas_device &device, unsigned controller_phy)
{
    add(device, nullptr, controller_phy);
}

void sas_port::attach(sas_device &device, sas_expander &parent, unsigned phy)
{
    // An expander with several uplinks has a link for each, and the device needs one below each of
    // them. They are collected first because add() appends to the list being searched.
    std::vector<link *> above;
    for (link &each : links_)
        if (each.device == &parent)
            above.push_back(&each);
    if (above.empty())
        throw std::logic_error("the expander is not attached");
    for (link *each : above)
        add(device, each, phy);
}

bool sas_port::joins_same_phys(const link &one, const link &other)
{
    // True for one cable seen through two uplinks of the expander above it. Links straight to the
    // controller have no parent and never match.
    return one.device == other.device && one.phy == other.phy && one.parent && other.parent &&
           one.parent->device == other.parent->device;
}

void sas_port::add(sas_device &device, link *parent, unsigned phy)
{
    // Before the module has started there is neither a lock nor anybody to tell.
    std::optional<interrupts_off> lock;
    if (PALMGR.data)
        lock.emplace();

    link added{&device, 0, parent, phy, next_handle_++};
    const auto known = std::ranges::find_if(links_, [&](const link &each) { return joins_same_phys(each, added); });
    const auto uses_port_0 = [&](const link &each) { return each.device == &device && each.port == 0; };
    // A cable already known keeps its port; a new one gets port 0, or 1 if that is taken. A disk
    // on one phy of an expander with two uplinks therefore has two links, both of port 0, and a
    // cable to a second expander becomes port 1.
    added.port = known != links_.end() ? known->port : std::ranges::any_of(links_, uses_port_0);
    links_.push_back(added);
    // Children keep a pointer to their parent link, so it must be the element in the list and not
    // the local copy.
    link &arrived = links_.back();
    if (parent)
        static_cast<sas_expander *>(parent->device)->phys.at(phy).attached = &device;
    // Before the scan nothing is announced here; ScanDevice does it for the links it finds. The
    // announcement precedes the recursion below, so a parent is known before its children.
    if (running_)
        announce(arrived, false);

    // What hangs on an expander is reached through each of its uplinks.
    if (const auto *expander = dynamic_cast<const sas_expander *>(&device))
        for (unsigned below = 0; below < expander->phys.size(); below++)
            if (sas_device *attached = expander->phys[below].attached)
                add(*attached, &arrived, below);
}

void sas_port::report_rate(const link &changed, u8 rate)
{
    pal_phy_status status = {};
    status.phy = static_cast<u8>(changed.phy);
    status.link_rate = rate;
    if (!changed.parent) {
        const auto *expander = dynamic_cast<const sas_expander *>(changed.device);
        // An expander takes up consecutive controller phys: from phy 4 with a width of 4, it
        // reports 4 to 7.
        for (unsigned end = changed.phy + (expander ? expander->uplink_width : 1); status.phy < end; status.phy++)
            PAL_API_UpdateAdapterPhyStatus(0, &status);
        return;
    }

    const sas_expander::phy &phy = static_cast<sas_expander *>(changed.parent->device)->phys[changed.phy];
    status.function_result = phy.vacant ? PHY_RESULT_VACANT : PHY_RESULT_ACCEPTED;
    status.route_attribute = phy.routing;
    status.connector_type = phy.connector_type;
    status.connector_element_index = phy.element_index;
    status.connector_physical_link = phy.slot;
    PAL_API_UpdateExpanderPhyStatus(0, changed.parent->handle, &status);
}

void sas_port::announce(const link &arrived, bool by_scan)
{
    const sas_device &device = *arrived.device;
    pal_dev_base_info description = {};
    description.DeviceType = pal_type_of(device);
    description.PALRootPtr = &PALRoot[0];
    description.Handle = arrived.handle;
    description.NumPhys = 1;
    store_be64(description.WWN,
               address_at(device, arrived.port, arrived.parent ? arrived.parent->device : nullptr, arrived.phy));
    const auto *expander = dynamic_cast<const sas_expander *>(&device);
    // The device's own end of the link: the port number serves as the phy, and an expander counts
    // from its first uplink.
    const unsigned first_phy = arrived.port + (expander ? expander->first_uplink : 0);
    const unsigned width = expander ? expander->uplink_width : 1;
    // Pairs the phys of both ends in order. An expander with uplinks 0 to 3 on controller phys 4
    // to 7 sets those bits in the two maps.
    for (unsigned i = 0; i < width; i++) {
        description.DevPhyMap.set(first_phy + i);
        description.ParentPhyMap.set(arrived.phy + i);
    }
    description.ParentHandle = arrived.parent ? arrived.parent->handle : PAL_CONTROLLER_HANDLE;
    // The device itself counts, so one on the controller has 1 hop and one behind a single
    // expander has 2.
    for (const link *hop = &arrived; hop; hop = hop->parent)
        description.NumHops++;

    if (expander) {
        description.BoxID = expander->enclosure_id;
        description.NumPhys = static_cast<u16>(expander->phys.size());
        for (size_t phy = 0; phy < expander->phys.size(); phy++) {
            const sas_device *attached = expander->phys[phy].attached;
            description.PhyRouteAttr[phy] = expander->phys[phy].routing;
            // The subtraction is unsigned: a phy below `first_phy` wraps to a huge number and so
            // isn't taken for an uplink. Uplinks show the expander's rate, other phys that of what
            // is attached, and empty ones 0.
            description.NegLinkRate[phy] = phy - first_phy < width ? device.link_rate
                                           : attached              ? attached->link_rate
                                                                   : 0;
        }
    }

    report_rate(arrived, device.link_rate);
    // During a scan the device is added directly; later it has to arrive as an event.
    if (by_scan)
        PAL_MGR_AddDevice(&description);
    else
        post(PAL_EVT_ARRIVAL, arrived.handle, &description);
}

void sas_port::remove(link &gone)
{
    // Children go first, while the parent they point to still exists.
    for (auto child = links_.begin(); child != links_.end();) {
        if (child->parent != &gone) {
            ++child;
            continue;
        }
        remove(*child);
        // The recursion may have erased any number of links, the next one included, so the search
        // starts over.
        child = links_.begin();
    }

    // A copy, because erasing the link destroys what `gone` refers to. Its parent pointer remains
    // valid, as a parent outlasts its children.
    const link was = gone;
    links_.remove_if([&](const link &each) { return each.handle == was.handle; });
    // Another link over the same cable, through a second uplink, means that the device is still
    // plugged in. Only the last one empties the phy and takes its rate away.
    if (std::ranges::none_of(links_, [&](const link &each) { return joins_same_phys(each, was); })) {
        if (was.parent)
            static_cast<sas_expander *>(was.parent->device)->phys[was.phy].attached = nullptr;
        report_rate(was, LINK_RATE_UNKNOWN);
    }
    PAL_API_SetDeviceState(0, was.handle, DEV_REMOVED.bits);
    post(PAL_EVT_REMOVAL, was.handle);
    // Otherwise requests not yet carried out would end as selection timeouts at the next turn, and
    // a lost one would never end.
    give_back(was.handle, IOP_ABORTED);
}

void sas_port::detach_where(const std::function<bool(const link &)> &goes)
{
    interrupts_off lock;
    // Each search begins at the front, since remove() may take children along with the link found.
    for (auto found = links_.begin(); (found = std::ranges::find_if(links_, goes)) != links_.end();)
        remove(*found);
}

void sas_port::detach(sas_device &device, unsigned port)
{
    detach_where([&](const link &each) { return each.device == &device && each.port == port; });
}

void sas_port::detach(sas_device &device, const sas_expander &parent)
{
    detach_where(
        [&](const link &each) { return each.device == &device && each.parent && each.parent->device == &parent; });
}

void sas_port::detach(sas_device &device)
{
    detach(device, 1);
    detach(device, 0);
}

void sas_port::reconfigure(sas_expander &expander, u64 duration_ns)
{
    interrupts_off lock;
    if (std::ranges::find(links_, &expander, &link::device) == links_.end())
        return;
    // A second call during a reconfiguration replaces its end. Even a duration of 0 lasts until
    // the timer's next turn, as only serve() ends it.
    configured_at_ns_[&expander] = clock_ns() + duration_ns;
    broadcast(expander, BROADCAST_ENTERS_RF_MODE);
    PAL_API_RequestTimerCall(timer_, SERVICE_TIME_US);
}

void sas_port::broadcast(const sas_device &expander, u8 mode)
{
    // One event for each link, so an expander with two uplinks is heard under both of its handles.
    for (const link &each : links_)
        if (each.device == &expander)
            post_broadcast(each.handle, mode);
}

void sas_port::report_end_of_configuration()
{
    interrupts_off lock;
    for (auto each = configured_at_ns_.begin(); each != configured_at_ns_.end();) {
        // A copy of the entry, which is still needed after the erasure below.
        const auto [expander, due_ns] = *each;
        if (clock_ns() < due_ns) {
            ++each;
            continue;
        }
        each = configured_at_ns_.erase(each);
        broadcast(*expander, 0);
    }
}

// An expander that reconfigures itself opens no connection.
bool sas_port::is_cut_off(pal_handle handle)
{
    // The walk starts at the device itself, so an expander is cut off along with all that hangs
    // below it. An unknown handle isn't cut off, which lets carry_out() fail its request.
    for (const link *hop = find(handle); hop; hop = hop->parent)
        if (configured_at_ns_.contains(hop->device))
            return true;
    return false;
}

sas_port::link *sas_port::find(pal_handle handle)
{
    const auto found = std::ranges::find(links_, handle, &link::handle);
    return found == links_.end() ? nullptr : &*found;
}

u32 sas_port::index_of(const sas_device &device) const
{
    interrupts_off lock;
    // A device with several links is known here by the one that was added first.
    const auto found = std::ranges::find(links_, &device, &link::device);
    return found == links_.end() ? PAL_NO_DEVICE : PAL_API_DevHandleToIndex(found->handle, 0);
}

// ---- Requests

void sas_port::send(pal_phy_req *request)
{
    interrupts_off lock;
    // Counts the requests that the firmware sends to a device it can't reach at that moment.
    sent_while_cut_off += is_cut_off(request->Handle);
    // The due time is left empty, which marks the request as not yet carried out.
    outstanding_.push_back({request});
    if (timer_)
        PAL_API_RequestTimerCall(timer_, SERVICE_TIME_US);
}

// False when the device keeps the request.
// Returns when the answer is due.
u64 sas_port::carry_out(pal_phy_req *request)
{
    preq_struct &physical = *request->UserCmdPtr;
    transfer_description &transfer = physical.physical_transfer;
    const link *to = find(request->Handle);
    const bool smp = request->RequestType == PAL_REQ_TYPE_SMP;
    // An unknown handle, SMP to anything but an expander and SCSI to an expander all end alike.
    // The 0 returned makes the request due at once.
    if (!to || smp != (to->device->what == sas_device::kind::expander)) {
        set_outcome(physical, STATUS_FAILED, IOP_SELECTION_TIMEOUT);
        return 0;
    }

    // An SMP request is the first of two elements, or else it lies in the CDB.
    const unsigned first = smp && transfer.sg_count == 2;
    // The delay of the answer counts from here, not from when the firmware sent the request.
    sas_command command{.time_ns = clock_ns(), .port = to->port};
    command.cdb = first ? gather(transfer, 0, 1) : bytes(physical.cdb, physical.cdb + sizeof(physical.cdb));
    // A write leaves `room` at 0 and carries all elements as data. An SMP request in two elements
    // leaves only the second as room for its response.
    if (!smp && (transfer.flags & XFER_WRITE))
        command.data = gather(transfer, 0, transfer.sg_count);
    else
        command.room = room_in(transfer, first);

    const sas_answer answer = to->device->take(command);
    if (answer.lost)
        return UINT64_MAX;
    // Stored now, even if the answer is due much later; the request itself completes only then.
    if (command.room)
        scatter(transfer, first, answer.data);
    set_outcome(physical, answer, command.room);
    return command.time_ns + answer.delay_ns;
}

// What is sent meanwhile waits for the next turn of the timer.
void sas_port::serve()
{
    report_failed_resets();
    // Comes before the requests are looked at, so those held back by an expander that has just
    // finished go out in this same turn.
    report_end_of_configuration();
    std::vector<pal_phy_req *> finished;
    {
        interrupts_off lock;
        std::erase_if(outstanding_, [&](outstanding &each) {
            // Only requests not yet carried out wait for the expander. One whose answer is already
            // under way still completes on time.
            if (!each.due_ns && is_cut_off(each.request->Handle))
                return false;
            // Done once for each request; on later turns the stored time is merely compared with
            // the clock.
            if (!each.due_ns)
                each.due_ns = carry_out(each.request);
            const bool due = *each.due_ns <= clock_ns();
            // It leaves `outstanding_` in the same step, so an abort can no longer give it back a
            // second time.
            if (due)
                finished.push_back(each.request);
            return due;
        });
        // Requests held back have no due time and so count here. Lost ones alone don't keep the
        // timer running.
        const bool serves = std::ranges::any_of(outstanding_, [](auto &each) { return each.due_ns != UINT64_MAX; });
        if (timer_ && (serves || !configured_at_ns_.empty()))
            PAL_API_RequestTimerCall(timer_, SERVICE_TIME_US);
    }
    // Completed outside the lock and after the list has settled, because a completion that sends a
    // new request adds to `outstanding_`.
    for (pal_phy_req *request : finished)
        (void)PAL_HISR(&PALRoot[0], request);
}

void sas_port::give_back(pal_handle handle, iop_code iop_error, const pal_phy_req *only)
{
    std::vector<pal_phy_req *> ended;
    interrupts_off lock;
    std::erase_if(outstanding_, [&](const outstanding &each) {
        // Without `only`, all requests to this handle are concerned. Those sent to the device's
        // other port have another handle and stay.
        const bool concerned = each.request->Handle == handle && (!only || each.request == only);
        if (concerned)
            ended.push_back(each.request);
        return concerned;
    });
    for (pal_phy_req *request : ended) {
        // Overwrites the outcome that carry_out() may have set already for an answer still on its
        // way.
        set_outcome(*request->UserCmdPtr, STATUS_FAILED, iop_error);
        (void)PAL_HISR(&PALRoot[0], request);
    }
}

void sas_port::report_failed_resets()
{
    std::vector<pal_handle> failed;
    {
        interrupts_off lock;
        // Takes the list under the lock and reports without it. The failure thus arrives a turn of
        // the timer after reset() has returned success.
        failed.swap(failed_resets_);
    }
    for (const pal_handle handle : failed)
        PAL_API_SetDeviceState(0, handle, TM_RESET_FAILED);
}

sas_port::reset_end sas_port::next_end()
{
    interrupts_off lock;
    // Unless a test has queued other ends, resets succeed. Each reset or abort of a task set uses
    // up one entry.
    if (next_resets.empty())
        return reset_end::done;
    const reset_end end = next_resets.front();
    next_resets.pop_front();
    return end;
}

pal_status sas_port::reset(pal_handle handle)
{
    {
        interrupts_off lock;
        const link *to = find(handle);
        // Checked before next_end(), so a reset of an unknown device uses up none of the queued
        // ends.
        if (!to)
            return PAL_NO_SUCH_DEVICE;
        const reset_end end = next_end();
        if (end == reset_end::failed) {
            failed_resets_.push_back(handle);
            PAL_API_RequestTimerCall(timer_, SERVICE_TIME_US);
        }
        // Success says only that the reset was sent. The device isn't reset, and its requests stay
        // outstanding.
        if (end != reset_end::done)
            return PAL_SUCCESS;
        to->device->reset();
    }
    // The requests come back before the reset is reported as done, so none of this handle's older
    // ones is still outstanding at that point.
    give_back(handle, IOP_DEVICE_RESET);
    PAL_API_SetDeviceState(0, handle, TM_RESET_DONE);
    return PAL_SUCCESS;
}

}  // namespace tarvo::test
