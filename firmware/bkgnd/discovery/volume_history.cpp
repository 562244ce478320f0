// Drives that have been apart come back with different copies of the record, and no copy need be the latest on every
// volume: each went on with the volumes that it could serve. `save_count` doesn't settle it, since a drive that was
// started without the rest of its volume counts on although nothing was written.
//
// What settles it is that a volume takes no write before every drive that serves it has a record which says so. So the
// copy on a drive is at least as late as any account that counts on that drive, and a volume can't have gone on from
// an account if it needs one of the drives that still hold it. Where neither tells, the drives are refused. The rules
// are in ARCHITECTURE.md, under "When disks have been apart".
//
// Tests: tests/outside/configuration/mirror_histories_test.cpp and disks_used_apart_test.cpp,
// tests/inside/volumes/volume_history_test.cpp, tests/whole/visits_test.cpp, and the random moves.
#include "firmware/bkgnd/discovery/volume_history.h"

#include <algorithm>
#include <cstring>

#include "firmware/base/checksum.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/volumes/geometry.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/volumes/raid/state/member_data.h"
#include "firmware/volumes/ris/device_identifier.h"
#include "firmware/volumes/ris/lineage.h"
#include "firmware/volumes/ris/ris_update.h"

namespace tarvo {
namespace {

enum class order { earlier, same, later, contradictory };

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

// An array that was taken into another configuration counts its saves on from that one's number, so the numbers of two
// records say which is older only if both are of one configuration, or the newer has taken in the older.
bool counts_go_on_from(const ris *copy, const ris *newer)
{
    return copy->array_config.config_signature == newer->array_config.config_signature ||
           has_met_the_drives_of(newer, copy);
}

// An account, with its drives looked up among those that are there now.
struct located_account : volume_account {
    u32 holders;            // of the copy
    u32 in_service;         // its save was to go to them
    u32 good;               // it counts on them
    u32 trusted;            // good, and their own copies agree
    u32 good_absent;        // the good indexes that no trusted drive answers for
    volume_account before;  // if its save was cut before it reached all the good ones, so that no write has followed
    u32 wrong_images;       // good drives that have been written over with another image
    bool was_cut;           // a good drive was saved after it without hearing of it, so the volume went on from that

    u32 save_count() const { return copy->array_config.save_count; }
};

// Whether a drive that is here belongs to the volume by this account: as a good member, or as a member or spare that
// holds the account. A spare or a new member may have data of that side, and would lose it.
bool has_a_drive_here(const located_account &account, const drive_ris_entry *drives)
{
    const u32 own = drives_where([&](unsigned drive) {
        const unsigned index = drives[drive].drive_id;
        return drive_in_layout(&account.layout(), index) || account.layout().spare_assignment_map.has(index);
    });
    return (account.good | (account.holders & own)) != 0;
}

bool can_be_served_now(const located_account &account)
{
    return serves(account, good_indexes(account) & ~account.good_absent);
}

u32 drives_at(const ris *copy, u32 indexes, const drive_ris_entry *drives)
{
    return drives_where([&](unsigned drive) {
        const unsigned index = drives[drive].copy ? index_in_copy(copy, drive, drives) : NO_DRIVE;
        return index != NO_DRIVE && (indexes & drive_bit(index));
    });
}

// For a good drive of the account that holds another copy. The save may have been cut before it got to the drive, which
// then has the one before, or has gone on without those that hold it. Anything else is an old image of the drive.
bool stands_by(const located_account &account, unsigned drive, const drive_ris_entry *drives)
{
    const volume_account own = find_volume(drives[drive].copy, account.layout());
    if (!own || !(good_indexes(own) & drive_bit(drives[drive].drive_id)))
        return false;
    return know_same_data(own.layout(), account.layout()) || !(account.in_service & drive_bit(drive)) ||
           is_one_save_older(own.copy, account.copy) ||
           !(drives_at(own.copy, indexes_in_service(own.copy), drives) & account.holders);
}

// What the trusted drive has, if that is from before the volume ran on the account's drives.
volume_account account_before(volume_account account, const drive_ris_entry &drive)
{
    const volume_account own = find_volume(drive.copy, account.layout());
    return own && compare_ages(own.layout(), account.layout()) == descent::earlier ? own : volume_account{};
}

// Whether the save of `account` was cut: it has the longer history, and yet `own`, the copy on a good drive, was saved
// no earlier. Where both know the same ages and only the writing differs, another configuration may merely have taken
// the array in and counted on from its own number. So there the save counts must be comparable.
bool has_outrun(volume_account own, volume_account account)
{
    if (!own || own.copy->array_config.save_count < account.copy->array_config.save_count)
        return false;
    const descent ages = compare_ages(account.layout(), own.layout());
    return ages == descent::later ||
           (ages == descent::same && was_written_apart(account.layout(), own.layout()) &&
            !was_written_apart(own.layout(), account.layout()) && counts_go_on_from(account.copy, own.copy));
}

located_account locate(volume_account account, const drive_ris_entry *drives)
{
    const ris *copy = account.copy;
    const u32 good = good_indexes(account);
    located_account located{account};
    located.holders = drives_where([&](unsigned drive) { return drives[drive].copy == copy; });
    located.in_service = drives_at(copy, indexes_in_service(copy), drives);
    located.good = drives_at(copy, good, drives);
    located.good_absent = good;

    for (unsigned drive : bits_in(located.good)) {
        const u32 index = drive_bit(index_in_copy(copy, drive, drives));
        const bool holds_it = located.holders & drive_bit(drive);
        if (has_wrong_image(account, drive, drives)) {
            located.wrong_images |= drive_bit(drive);
            continue;
        }
        located.was_cut |= has_outrun(find_volume(drives[drive].copy, account.layout()), account);
        if (holds_it || stands_by(located, drive, drives)) {
            located.trusted |= drive_bit(drive);
            if (const volume_account before = account_before(account, drives[drive]))
                located.before = before;
            located.good_absent &= ~index;
        }
    }
    return located;
}

// The volume has taken no write since its history parted from the other's.
bool has_only_parted(const located_account &account, const located_account &other)
{
    return account.before && compare_ages(account.before.layout(), other.layout()) != descent::parted;
}

struct finding {
    order is;
    const char *because;
};

finding decide(bool a_is_later, bool b_is_later, const char *because)
{
    const order is = a_is_later && b_is_later ? order::contradictory
                     : a_is_later             ? order::later
                     : b_is_later             ? order::earlier
                                              : order::same;
    return {is, because};
}

// Both have gone on from a third account. If the save of one was cut, the volume has taken no write under it, and the
// other is right. The drives on which an account counts show a cut: one of them holds the other account, or still the
// third. The latter says less: the volume may have taken writes before a save that merely missed a drive.
finding compare_parted(const located_account &a, const located_account &b)
{
    const bool a_has_only_parted = has_only_parted(a, b), b_has_only_parted = has_only_parted(b, a);
    const bool a_was_passed_over = b.holders & a.good, b_was_passed_over = a.holders & b.good;
    if (a_was_passed_over != b_was_passed_over)
        return decide(b_was_passed_over, a_was_passed_over, "a drive went on without one of them");
    return decide(!a_has_only_parted, !b_has_only_parted, "they have parted");
}

// `a` is on a drive that got the copy of `b`, or that has all writes made under it, and has been saved since.
bool descends_from(const located_account &a, const located_account &b)
{
    return (a.holders & (b.in_service | b.good)) && a.save_count() > b.save_count();
}

finding compare(const located_account &a, const located_account &b)
{
    // An image that was written since, as far as the numbers can tell, contradicts the other.
    if ((a.holders & b.wrong_images) || (b.holders & a.wrong_images))
        return decide(was_written_apart(a.layout(), b.layout()), was_written_apart(b.layout(), a.layout()),
                      "a wrong image was put back");

    const descent ages = compare_ages(a.layout(), b.layout());
    if (ages == descent::parted && know_same_data(a.layout(), b.layout()))
        return {order::same, "neither was written since they parted"};
    const bool a_went_on = has_gone_on(a.layout(), b.layout()), b_went_on = has_gone_on(b.layout(), a.layout());
    if (a_went_on && b_went_on)
        return compare_parted(a, b);

    // One has gone on from the other, unless the save that said so was cut.
    if (a_went_on || b_went_on) {
        const bool is_cut = a_went_on ? a.was_cut : b.was_cut;
        return decide(a_went_on != is_cut, b_went_on != is_cut,
                      is_cut                  ? "the later history was cut off"
                      : ages == descent::same ? "it was written since"
                                              : "one history is longer");
    }

    // The volume has taken no write that only one of them knows, or other firmware has left no history. Where each
    // counts on a drive that holds the other, a save was cut. Else the later save says more of the drives.
    if (a.copy == b.copy || ((a.holders & b.good) && (b.holders & a.good)))
        return {order::same, "each counts on the other's drives"};
    if (descends_from(a, b) || descends_from(b, a))
        return decide(descends_from(a, b), descends_from(b, a), "it was saved since");

    // One may have given up a drive because another volume had filled its place.
    const bool a_serves = serves(a, good_indexes(a)), b_serves = serves(b, good_indexes(b));
    if (a_serves != b_serves)
        return decide(a_serves, b_serves, "one alone can be served");
    return {a_serves && ages == descent::unknown ? order::contradictory : order::same, "nothing tells them apart"};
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

bool is_outdated(const located_account &account, const account_list &all)
{
    return std::ranges::any_of(all, [&](const auto &other) { return compare(other, account).is == order::later; });
}

// For a volume that has lost its last good member: the account under which it last ran, if all of those drives are
// back. From the middle of an expansion no volume can be taken into another record.
const located_account *last_before_failure(const located_account &failed, const account_list &all)
{
    const auto can_run = [](const located_account &account) { return serves(account, good_indexes(account)); };
    const auto it = std::ranges::find_if(all, [&](const located_account &account) {
        return can_run(account) && account.good_absent == 0 && !queued_for_expansion(account.copy, account.unit) &&
               !was_written_apart(failed.layout(), account.layout()) &&
               std::ranges::none_of(all, [&](const located_account &other) {
                   return can_run(other) && compare(other, account).is == order::later;
               });
    });
    return it != all.end() ? it : nullptr;
}

void log_decision(const located_account &latest, const account_list &all)
{
    static constexpr const char *NAMES[] = {"earlier than", "as late as", "later than", "contradicted by"};
    for (const located_account &other : all) {
        if (other.copy == latest.copy)
            continue;
        const auto [is, because] = compare(latest, other);
        UART_Print(0, "U%02u: save %u (writing %08X, age %08X) is %s save %u (writing %08X, age %08X): %s\n",
                   latest.unit, latest.save_count(), latest.layout().writing.get(), latest.layout().age[0].get(),
                   NAMES[static_cast<unsigned>(is)], other.save_count(), other.layout().writing.get(),
                   other.layout().age[0].get(), because);
    }
}

}  // namespace

bool is_one_save_older(const ris *copy, const ris *newer)
{
    if (!copy)
        return false;
    const ris_array &was = copy->array_config, &is = newer->array_config;
    return was.save_count + 1 == is.save_count && counts_go_on_from(copy, newer);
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
        return own_index;

    // Serial numbers can be blank, and then they are all alike: only the drive's place tells.
    const u32 indexes =
        configured_drives(copy) & drives_where([&](unsigned index) { return is_same_disk(copy, index, drive); });
    const unsigned likely = drives[drive].copy ? own_index : drive;
    if (indexes & drive_bit(likely))
        return likely;

    // A drive that was pulled can be in the record twice, as when it has replaced another member since.
    u32 good = 0;
    for (unsigned unit : units_in_use(copy))
        good |= good_indexes({copy, unit});
    for (u32 candidates : {indexes & indexes_in_service(copy), indexes & good, indexes})
        if (count_bits(candidates) == 1)
            return *bits_in(candidates);
    return NO_DRIVE;
}

u32 indexes_of_disk(unsigned drive)
{
    if (is_buffer_zero(drive_params[drive].serial_number, sizeof(ris_device::identity)))
        return 0;
    return configured_drives(global_ris) &
           drives_where([drive](unsigned index) { return is_same_disk(global_ris, index, drive); });
}

u32 good_indexes(volume_account account)
{
    u32 good = 0;
    for_each_layout(account.copy, account.unit, [&](const logical_data &layout) { good |= drives_with_data(&layout); });
    return good;
}

bool has_wrong_image(volume_account account, unsigned drive, const drive_ris_entry *drives)
{
    const volume_account own = find_volume(drives[drive].copy, account.layout());
    if (!own || own.copy == account.copy)
        return false;
    if (is_from_before(own.layout(), account.layout()))
        return true;

    // The account knows this very disk, but the disk's own record knows another. So the save has missed a plain copy,
    // or somebody has put that image there since.
    const unsigned index = drives[drive].drive_id, known_as = index_in_copy(account.copy, drive, drives);
    return !is_same_disk(own.copy, index, drive) &&
           (!know_same_data(own.layout(), account.layout()) ||
            part_of_data(own.layout(), index) != part_of_data(account.layout(), known_as));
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
    return compare(locate(a, drives), locate(b, drives)).is == order::later;
}

volume_verdict judge_volume(volume_account first, const drive_ris_entry *drives)
{
    const account_list all = gather_accounts(first, drives);
    const auto is_latest = [&](const located_account &it) { return !is_outdated(it, all); };
    const located_account *latest =
        std::ranges::find_if(all, [&](const auto &it) { return it.good != 0 && is_latest(it); });
    if (latest == all.end())
        latest = std::ranges::find_if(all, is_latest);
    u32 rivals = 0;
    if (latest != all.end()) {
        // A side of which only other volumes' drives know can wait, and all can if none has its data here.
        for (const located_account &other : all)
            if (latest->good != 0 && has_a_drive_here(other, drives) && is_latest(other) &&
                compare(*latest, other).is == order::contradictory)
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

    log_decision(*latest, all);

    if (const located_account *last = latest->good != 0 ? nullptr : last_before_failure(*latest, all)) {
        UART_Print(0, "U%02u: it had lost its last drives, which are back: save %u (writing %08X, age %08X) counts\n",
                   last->unit, last->save_count(), last->layout().writing.get(), last->layout().age[0].get());
        latest = last;
    }
    return {*latest, latest->trusted, rivals, latest->good_absent == 0};
}

bool has_been_deleted(volume_account account, const drive_ris_entry *drives)
{
    for (unsigned drive : bits_in(drives_at(account.copy, indexes_in_service(account.copy), drives)))
        if (const ris *copy = drives[drive].copy;
            !find_volume(copy, account.layout()) && has_met_the_drives_of(copy, account.copy))
            return true;
    return false;
}

}  // namespace tarvo
