// Drives that have been apart come back with different copies of the record, and no copy need be the latest on every
// volume: each went on with the volumes that it could serve. `save_count` doesn't settle it, since a drive that was
// started without the rest of its volume counts on although nothing was written.
//
// What settles it is that a volume takes no write before every drive that serves it has a record which says so. So the
// copy on a drive is at least as late as any account that counts on that drive, and a volume can't have gone on from
// an account if it needs one of the drives that still hold it. Where neither tells, the drives are refused.
#include "firmware/bkgnd/discovery/volume_history.h"

#include <algorithm>
#include <cstring>

#include "firmware/base/checksum.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/volumes/ris/arrivals.h"
#include "firmware/volumes/ris/device_identifier.h"
#include "firmware/volumes/ris/lineage.h"

namespace tarvo {
namespace {

enum class order { earlier, same, later, contradictory };

order reversed(order of)
{
    return of == order::earlier ? order::later : of == order::later ? order::earlier : of;
}

bool same_definition(const logical_data &a, const logical_data &b)
{
    return a.configuration_signature == b.configuration_signature &&
           a.data_distribution_mode == b.data_distribution_mode && a.physical_drive_count == b.physical_drive_count &&
           a.primary_drive_count == b.primary_drive_count && a.fault_tolerance_mode == b.fault_tolerance_mode &&
           a.backed_out_write_drives == b.backed_out_write_drives &&
           a.parity_distribution_mode == b.parity_distribution_mode && a.distribution_factor == b.distribution_factor &&
           a.operating_system == b.operating_system && a.blocks_per_row == b.blocks_per_row &&
           a.offset_to_data == b.offset_to_data && a.blocks_per_drive == b.blocks_per_drive &&
           a.blocks_on_volume == b.blocks_on_volume && a.bytes_per_group == b.bytes_per_group;
}

// The identifier outlasts every change of the definition. Older firmware gave none.
bool same_volume(const logical_data &a, const logical_data &b)
{
    if (has_page83_data(&a) && has_page83_data(&b))
        return memcmp(a.page_83_data, b.page_83_data, sizeof a.page_83_data) == 0;
    return same_definition(a, b);
}

bool has_serial_number(const ris *copy, unsigned index, unsigned drive)
{
    const ris_device &device = copy->disk.device[index];
    return memcmp(device.identity, drive_params[drive].serial_number, sizeof device.identity) == 0;
}

// Of the drives that hold the copy under this index. A plain copy of a drive's image gives way to the real one.
unsigned first_claimant(const ris *copy, unsigned index, const drive_ris_entry *drives)
{
    const u32 claimants =
        drives_where([&](unsigned drive) { return drives[drive].copy == copy && drives[drive].drive_id == index; });
    for (unsigned drive : bits_in(claimants))
        if (has_serial_number(copy, index, drive))
            return drive;
    return *bits_in(claimants);
}

// A record lists every drive that was there when it was saved, configured or not.
bool has_met_the_drives_of(const ris *newer, const ris *copy)
{
    for (unsigned index : bits_in(indexes_in_service(copy))) {
        const auto is_the_same = [&](const ris_device &other) {
            return memcmp(other.identity, copy->disk.device[index].identity, sizeof other.identity) == 0;
        };
        if (std::none_of(newer->disk.device, newer->disk.device + MAX_DRIVES, is_the_same))
            return false;
    }
    return true;
}

// An account, with its drives looked up among those that are there now.
struct located_account : volume_account {
    u32 holders;            // of the copy
    u32 in_service;         // its save was to go to them
    u32 members;            // of the volume, whatever their state, and its spares
    u32 good;               // it counts on them
    u32 trusted;            // good, and their own copies agree
    u32 good_absent;        // the good indexes that no trusted drive answers for
    u32 good_holders;       // the good indexes whose drives hold the copy
    volume_account before;  // if its save was cut before it reached all the good ones, so that no write has followed

    u32 save_count() const { return copy->array_config.save_count; }
    u32 signature() const { return copy->array_config.config_signature; }
    u32 given_up() const { return members & ~good; }
};

// The volume could take writes when the copy was saved.
bool was_running(volume_account account)
{
    const u32 good = good_indexes(account);
    return account.layout().volume_state != VOL_FAILED && serves(account, good) &&
           !(good & ~indexes_in_service(account.copy));
}

// The volume can't have gone on without the drives that still stand by this account.
bool is_final(const located_account &account)
{
    return serves(account, good_indexes(account)) && !serves(account, account.good_absent);
}

bool can_be_served_now(const located_account &account)
{
    return serves(account, good_indexes(account) & ~account.good_absent);
}

u32 drives_at(const ris *copy, u32 indexes, const drive_ris_entry *drives)
{
    return drives_where([&](unsigned drive) {
        const unsigned index = drives[drive].copy ? index_in_copy(copy, drive, drives) : ANY_DRIVE;
        return index != ANY_DRIVE && (indexes & drive_bit(index));
    });
}

// The load that made the account had found the drive as it is now, and no volume has taken a write since.
bool is_as_the_load_found_it(volume_account account, unsigned drive, const drive_ris_entry *drives)
{
    return tells_arrivals(account.copy) &&
           last_save_in_service(account.copy, index_in_copy(account.copy, drive, drives)) ==
               last_save_in_service(drives[drive].copy, drives[drive].drive_id);
}

// For a good drive of the account that holds another copy.
bool stands_by(const located_account &account, unsigned drive, const drive_ris_entry *drives)
{
    const volume_account own = find_volume(drives[drive].copy, account.layout());
    if (!own)
        return false;
    if (is_as_the_load_found_it(account, drive, drives))
        return true;

    // Drives that were saved together hold the same copy, or two in a row. Anything else is an old image of the drive.
    const bool saved_together = account.in_service & drive_bit(drive);
    if (saved_together && is_one_save_older(own.copy, account.copy))
        return true;
    if (saved_together && !is_one_save_older(account.copy, own.copy) &&
        (drives_at(own.copy, indexes_in_service(own.copy), drives) & account.holders))
        return false;
    return good_indexes(own) & drive_bit(drives[drive].drive_id);
}

// What the drive has if that is still the save before, under which the volume ran on other drives.
volume_account account_before(volume_account account, const drive_ris_entry &drive)
{
    const volume_account own = find_volume(drive.older_copy ? drive.older_copy : drive.copy, account.layout());
    const bool has_missed_it = own && is_one_save_older(own.copy, account.copy) &&
                               compare_ages(own.layout(), account.layout()) == descent::earlier;
    return has_missed_it ? own : volume_account{};
}

located_account locate(volume_account account, const drive_ris_entry *drives)
{
    const ris *copy = account.copy;
    const u32 good = good_indexes(account);
    located_account located{account};
    located.holders = drives_where([&](unsigned drive) { return drives[drive].copy == copy; });
    located.in_service = drives_at(copy, indexes_in_service(copy), drives);
    located.members = drives_at(copy, indexes_of_volume(account), drives);
    located.good = drives_at(copy, good, drives);
    located.good_absent = good;

    for (unsigned drive : bits_in(located.good)) {
        const u32 index = drive_bit(index_in_copy(copy, drive, drives));
        const bool holds_it = located.holders & drive_bit(drive);
        if (holds_it)
            located.good_holders |= index;
        if (holds_it || stands_by(located, drive, drives)) {
            located.trusted |= drive_bit(drive);
            if (const volume_account before = account_before(account, drives[drive]))
                located.before = before;
            located.good_absent &= ~index;
        }
    }
    return located;
}

// `a` is on a drive that got the copy of `b`, and has been saved since.
bool descends_from(const located_account &a, const located_account &b)
{
    return (a.holders & b.in_service) && a.save_count() > b.save_count();
}

// The volume waited for its drives when the copy was saved, and had to give one up because another volume had filled
// its place.
bool has_given_up_while_waiting(const located_account &account)
{
    return account.layout().volume_state != VOL_FAILED && !serves(account, good_indexes(account));
}

// `b` counts on a drive that holds `a`, and not the other way round.
order compare_heir(const located_account &a, const located_account &b)
{
    // The drive should have got `b`, and hasn't: its copy is an old one, unless it has gone on without the others.
    if ((a.holders & b.in_service) && a.signature() == b.signature() && a.save_count() < b.save_count()) {
        if (may_have_replaced_members(a, b) && (b.holders & b.good & ~a.members))
            return is_final(a) ? order::later : order::contradictory;
        return (a.given_up() & ~a.in_service & b.holders & b.good) ? order::contradictory : order::earlier;
    }

    // The drive was back when `b` was saved.
    if (descends_from(b, a) && has_given_up_while_waiting(a) && serves(b, good_indexes(b)))
        return order::earlier;

    const bool nothing_new =
        descends_from(b, a) && a.good == b.good && count_bits(good_indexes(a)) == count_bits(good_indexes(b));
    return nothing_new ? order::same : order::later;
}

// Whether or not that drive is there now.
bool has_given_up_a_drive_of(volume_account account, volume_account other)
{
    const logical_data &layout = account.layout();
    const u32 absent_spares = layout.spare_assignment_map.mask() & ~indexes_in_service(account.copy);
    for (unsigned lost : bits_in((member_mask(&layout) | absent_spares) & ~good_indexes(account)))
        for (unsigned good : bits_in(good_indexes(other)))
            if (memcmp(account.copy->disk.device[lost].identity, other.copy->disk.device[good].identity,
                       sizeof(ris_device::identity)) == 0)
                return true;
    return false;
}

// Neither counts on a drive that holds the other. `a` has the higher `save_count`, or the same.
order compare_strangers(const located_account &a, const located_account &b)
{
    if (is_final(a) && is_final(b)) {
        // Without such a member, all that the older one had were replaced and the loss was accepted.
        const bool each_went_on = (a.given_up() & b.holders & b.good) || (b.given_up() & a.holders & a.good);
        return each_went_on || a.save_count() == b.save_count() ? order::contradictory : order::later;
    }
    if (descends_from(a, b))
        return order::later;

    // With three copies, or a spare, a mirror can have gone on in two places although one of them isn't final.
    if (was_running(a) && was_running(b) && has_given_up_a_drive_of(a, b) && has_given_up_a_drive_of(b, a))
        return order::contradictory;
    if (is_final(a))
        return a.save_count() == b.save_count() && was_running(b) ? order::contradictory : order::later;
    if (is_final(b))
        return was_running(a) ? order::contradictory : order::earlier;
    if (was_running(a) && a.signature() == b.signature() && a.save_count() != b.save_count())
        return order::later;
    return can_be_served_now(a) || can_be_served_now(b) ? order::contradictory : order::same;
}

// The volume has taken no write since its history parted from the other's.
bool has_only_parted(const located_account &account, const located_account &other)
{
    return account.before && compare_ages(account.before.layout(), other.layout()) != descent::parted;
}

// Each has gone on from a third, but the volume has taken no write under one whose save was cut. Then a drive that it
// counts on has the other account, or still the one before it. The first says more: the volume may have taken writes
// before a save that has merely missed a drive.
order compare_parted(const located_account &a, const located_account &b)
{
    const bool a_has_only_parted = has_only_parted(a, b), b_has_only_parted = has_only_parted(b, a);
    if (a_has_only_parted && b_has_only_parted)
        return order::same;
    const bool a_was_passed_over = b.holders & a.good;
    const bool b_was_passed_over = a.holders & b.good;
    if (a_was_passed_over != b_was_passed_over)
        return a_was_passed_over ? order::earlier : order::later;
    if (a_was_passed_over || a_has_only_parted == b_has_only_parted)
        return order::contradictory;
    return a_has_only_parted ? order::earlier : order::later;
}

// The history of `a` is the longer one. But a drive that it counts on was saved after it without hearing of it, so the
// save of `a` was cut, and the volume went on from `b`.
bool was_cut_before(const located_account &a, const located_account &b)
{
    return (b.holders & a.good) && b.save_count() >= a.save_count();
}

order compare(const located_account &a, const located_account &b)
{
    // Without this knowledge, as in records of older firmware, it is concluded from who counts on whom.
    switch (compare_ages(a.layout(), b.layout())) {
    case descent::later:
        return was_cut_before(a, b) ? order::earlier : order::later;
    case descent::earlier:
        return was_cut_before(b, a) ? order::later : order::earlier;
    case descent::parted:
        return compare_parted(a, b);
    default:
        break;
    }

    const bool a_is_heir = a.holders & b.good;
    const bool b_is_heir = b.holders & a.good;
    if (a.copy == b.copy || (a_is_heir && b_is_heir))
        return order::same;
    if (a_is_heir || b_is_heir)
        return a_is_heir ? compare_heir(a, b) : reversed(compare_heir(b, a));

    // Both count on a third drive, whose own account is then the later one of any that is out of date.
    if (a.trusted & b.trusted)
        return order::same;
    return a.save_count() >= b.save_count() ? compare_strangers(a, b) : reversed(compare_strangers(b, a));
}

struct account_list {
    unsigned count = 0;
    located_account account[MAX_DRIVES + 1];

    const located_account *begin() const { return account; }
    const located_account *end() const { return account + count; }
};

account_list gather_accounts(volume_account first, const drive_ris_entry *drives)
{
    account_list all;
    all.account[all.count++] = locate(first, drives);
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++) {
        const volume_account account = find_volume(drives[drive].copy, first.layout());
        if (account && std::ranges::none_of(all, [&](const auto &known) { return known.copy == account.copy; }))
            all.account[all.count++] = locate(account, drives);
    }
    return all;
}

// A save that was cut tells little by itself. But the account may have gone on from one that is known to be later.
bool has_outdone(const located_account &account, const located_account &other, const account_list &all)
{
    return std::ranges::any_of(all, [&](const auto &before) {
        return compare(account, before) == order::later && compare(before, other) == order::later;
    });
}

bool is_outdated(const located_account &account, const account_list &all)
{
    return std::ranges::any_of(all, [&](const auto &other) {
        return compare(other, account) == order::later && !has_outdone(account, other, all);
    });
}

// For a volume that has lost too many members under I/O: the account under which it last ran, if all of those drives
// are back. Those that left last still hold it.
const located_account *last_before_failure(const located_account &failed, const account_list &all)
{
    for (const located_account &account : all) {
        // From the middle of an expansion no volume can be taken into another record.
        if (&account != all.begin() && queued_for_expansion(account.copy, account.unit))
            continue;
        const u32 good = good_indexes(account);
        const bool all_back = account.good_absent == 0 && !(account.trusted & ~failed.members);
        if (account.layout().volume_state != VOL_FAILED && serves(account, good) && all_back &&
            !serves(account, good & ~account.good_holders) && std::ranges::none_of(all, [&](const auto &other) {
                return serves(other, good_indexes(other)) && compare(other, account) == order::later;
            }))
            return &account;
    }
    return nullptr;
}

}  // namespace

bool is_one_save_older(const ris *copy, const ris *newer)
{
    if (!copy)
        return false;
    const ris_array &was = copy->array_config, &is = newer->array_config;
    return was.save_count + 1 == is.save_count &&
           (was.config_signature == is.config_signature || has_met_the_drives_of(newer, copy));
}

volume_account find_volume(const ris *copy, const logical_data &volume)
{
    for (unsigned unit : units_in_use(copy))
        if (same_volume(copy->array_config.logical[unit].cfg, volume))
            return {copy, unit};
    return {};
}

unsigned index_in_copy(const ris *copy, unsigned drive, const drive_ris_entry *drives)
{
    const unsigned own_index = drives[drive].drive_id;
    if (drives[drive].copy == copy)
        return first_claimant(copy, own_index, drives) == drive ? own_index : ANY_DRIVE;

    // A drive that was pulled and has replaced another member since is in the record twice.
    const u32 indexes =
        configured_drives(copy) & drives_where([&](unsigned index) { return has_serial_number(copy, index, drive); });
    u32 good = 0;
    for (unsigned unit : units_in_use(copy))
        good |= good_indexes({copy, unit});

    // Serial numbers can also be blank, and then they are all alike.
    const unsigned likely = drives[drive].copy ? own_index : drive;
    for (u32 candidates : {indexes & indexes_in_service(copy), indexes & good, indexes}) {
        if (count_bits(candidates) == 1)
            return *bits_in(candidates);
        if (candidates != 0)
            return candidates & drive_bit(likely) ? likely : ANY_DRIVE;
    }
    return ANY_DRIVE;
}

u32 indexes_of_disk(unsigned drive)
{
    if (is_buffer_zero(drive_params[drive].serial_number, sizeof(ris_device::identity)))
        return 0;
    return configured_drives(global_ris) &
           drives_where([drive](unsigned index) { return has_serial_number(global_ris, index, drive); });
}

u32 indexes_in_service(const ris *copy)
{
    return configured_drives(copy) &
           drives_where([&](unsigned index) { return copy->array_config.drive_status[index] != DRIVE_STATUS_MISSING; });
}

u32 good_indexes(volume_account account)
{
    u32 good = 0;
    for_each_layout(account.copy, account.unit, [&](const logical_data &layout) {
        for (unsigned slot = 0; slot < layout.physical_drive_count; slot++)
            for (unsigned index : {unsigned{layout.drive_map[slot]}, layout.occupant(slot)})
                if (layout.drive_state[index] == MEMBER_OK && !layout.replaced_marked_ok_map.has(index))
                    good |= drive_bit(index);
    });
    return good;
}

u32 indexes_of_volume(volume_account account)
{
    const logical_data &layout = account.layout();
    return good_indexes(account) | member_mask(&layout) | layout.spare_assignment_map.mask();
}

bool may_have_replaced_members(volume_account account, volume_account other)
{
    return account.layout().fault_tolerance_mode != FT_RAID0 && !queued_for_expansion(account.copy, account.unit) &&
           !queued_for_expansion(other.copy, other.unit);
}

bool serves(volume_account account, u32 indexes)
{
    if (!queued_for_expansion(account.copy, account.unit))
        return can_be_served_from(account.layout(), indexes);

    const ris_array &array = account.copy->array_config;
    const bool half_moved = array.expand_stuff.in_progress && array.expand_stuff.queue[0] == account.unit;
    return can_be_served_from(array.logical[account.unit].old_cfg, indexes) &&
           (!half_moved || can_be_served_from(account.layout(), indexes));
}

bool is_later(volume_account a, volume_account b, const drive_ris_entry *drives)
{
    return compare(locate(a, drives), locate(b, drives)) == order::later;
}

volume_verdict judge_volume(volume_account first, const drive_ris_entry *drives)
{
    const account_list all = gather_accounts(first, drives);
    const located_account *latest = std::ranges::find_if_not(all, [&](const auto &it) { return is_outdated(it, all); });
    u32 rivals = 0;
    if (latest != all.end()) {
        for (const located_account &other : all)
            if (compare(*latest, other) == order::contradictory && !is_outdated(other, all))
                rivals |= other.holders;
    } else {
        // Each has a later one. An account that serves nothing can't serve anything old.
        latest = std::ranges::find_if_not(all, can_be_served_now);
        if (latest == all.end()) {
            latest = all.begin();
            for (const located_account &other : all)
                rivals |= other.holders & ~latest->holders;
        }
    }

    u32 in_doubt = 0;
    if (const located_account *last =
            serves(*latest, good_indexes(*latest)) ? nullptr : last_before_failure(*latest, all)) {
        in_doubt = latest->good != 0 ? last->trusted & ~latest->good : 0;
        latest = last;
    }
    return {*latest, latest->trusted, in_doubt, rivals, latest->good_absent == 0};
}

bool has_been_deleted(volume_account account, const drive_ris_entry *drives)
{
    const ris *copy = account.copy;
    for (unsigned drive : bits_in(drives_at(copy, good_indexes(account) | indexes_in_service(copy), drives)))
        if (!find_volume(drives[drive].copy, account.layout()))
            return true;
    return false;
}

}  // namespace tarvo
