// What a volume's record tells of its past, so that two which have been apart can be compared.
//
// `writing` is the number under which the volume is written. All drives that serve it have the number on record before
// they get a write under it, and it changes before the first write after each start, failure, or change of the drives.
// So two drives whose records have the same one lack no write of each other's.
//
// `age` lists the sets of drives that have served the volume, one after the other. A drive that has left doesn't know
// the later ages. If each of two records has one that the other doesn't know, the volume has gone on in two places.
#pragma once
#include <type_traits>

#include "firmware/records/volumes/ris.h"

namespace tarvo {

// Whether the volume takes writes under its present number. If not, it begins with the global lock held, and the drives
// must know of it before they get the data.
bool is_being_written(unsigned unit);
void begin_writing(unsigned unit);

// Global lock held. The volume has been deleted, or has failed: it takes no write under what only some of its drives
// have on record.
void end_writing(unsigned unit);

// Global lock held, just before the live record is stored. A drive that no longer serves a volume, or does so anew,
// begins a new age of it. That is on the drives before the volume takes another write.
void note_ages();
void note_ages_recorded();  // all drives have what was stored then

constexpr unsigned AGES = std::extent_v<decltype(logical_data::age)>;
struct volume_past {
    u32 writing;
    u32 writing_rounds;
    le32 age[AGES];
    u16 ages_given_up;
    le32 written_until[2];
};
volume_past past_of(const logical_data &volume);
void set_past(logical_data *volume, const volume_past &past);

// Global lock held. The volume takes over the identity of another, but not its past.
void begin_new_past(logical_data *volume);

// Global lock held. The host has accepted data that has missed the latest `count` ages. Only who asks for the unit's
// status learns of that: a start compares all ages.
void give_up_ages(logical_data *volume, unsigned count);

// The volume has taken a write under the number of the first of which the other has never heard.
bool was_written_apart(const logical_data &volume, const logical_data &other);

// Neither has been written without the other.
bool know_same_data(const logical_data &a, const logical_data &b);

// All drives of the volume had its number on record, and `own` has never heard of that. So a drive with `own` on it has
// been written over with an old image of itself.
bool is_from_before(const logical_data &own, const logical_data &volume);

bool knows_age(const logical_data &volume, u32 age);

enum class descent { unknown, same, later, earlier, parted };

// Whether the history of `a` is later than that of `b`. Unknown if either was last saved by other firmware, or if they
// parted too long ago.
descent compare_ages(const logical_data &a, const logical_data &b);

// `a` tells of a write, or of other drives that have served the volume, of which `b` has never heard. False if either
// has no history, or they have none in common.
bool has_gone_on(const logical_data &a, const logical_data &b);

// How old is what a drive with the record `own` holds of the volume? A lower number is later. `latest` must be the
// latest account that has been written.
enum data_age : u8 {
    AGE_UNKNOWN = 0,
    AGE_LATEST = 1,               // and one more for each age that it has missed
    AGE_OLD = AGE_LATEST + AGES,  // nobody knows how many
};
data_age age_of_data(const logical_data &own, const logical_data &latest);

// The drive with this index had the latest data of the volume, which has failed, and waited for the host to accept it.
bool waited_for_host(const logical_data &own, unsigned index);

// The same for a drive that need not be a good member by its record, which has it under `index`.
data_age age_of_member(const logical_data &own, unsigned index, const logical_data &latest);

}  // namespace tarvo
