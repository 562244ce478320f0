// Which of the drives' copies of the record knows the latest about a volume, and which drives hold its data.
#pragma once
#include "firmware/bkgnd/discovery/ris_copies.h"

namespace tarvo {

// What one copy says of one volume. Its drive numbers are that copy's indexes.
struct volume_account {
    const ris *copy;  // null: there is none
    unsigned unit;

    explicit operator bool() const { return copy; }
    const logical_data &layout() const { return copy->array_config.logical[unit].cfg; }
};

// The sets are of the drives that are there now.
struct volume_verdict {
    volume_account latest;
    u32 trusted;  // they hold the data that `latest` speaks of
    u32 rivals;   // they hold an account that contradicts `latest`, and nobody can tell which is right
    bool whole;   // every drive that `latest` counts on is trusted
};

// The copy's account of the volume, under whatever unit number. The copy may be null.
volume_account find_volume(const ris *copy, const logical_data &volume);

// The index under which the copy has this very drive as member or spare, or NO_DRIVE.
unsigned index_in_copy(const ris *copy, unsigned drive, const drive_ris_entry *drives);

// The indexes at which the live record knows this very disk. None for a disk without a serial number.
u32 indexes_of_disk(unsigned drive);

// The indexes that the account counts on to hold the volume's data.
u32 good_indexes(volume_account account);

// `newer` may be the very next save. A drive that has been taken into another configuration counts on from that one's
// number, so the number alone may fit by chance. The older copy may be null.
bool is_one_save_older(const ris *copy, const ris *newer);

// The drive has been written over with an old image of itself, or with one of another disk. The latter is as good as
// its own if it lacks no write and has the same part of the data: so a plain copy can stand for its original.
bool has_wrong_image(volume_account account, unsigned drive, const drive_ris_entry *drives);

// Whether these indexes are enough for every layout that holds data of the volume.
bool serves(volume_account account, u32 indexes);

// The volume's history has gone on from `b` to `a`.
bool is_later(volume_account a, volume_account b, const drive_ris_entry *drives);

// Weighs `first` against all other accounts of its volume. It is kept unless another is later.
volume_verdict judge_volume(volume_account first, const drive_ris_entry *drives);

// A drive that was saved with the account has a record without the volume by now. That of a configuration which has
// never met the account's other drives doesn't count.
bool has_been_deleted(volume_account account, const drive_ris_entry *drives);

}  // namespace tarvo
