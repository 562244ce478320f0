// Lists of records that carry their own links, so that putting a record on one never needs memory.
//
// A list is named by its link, as in `list_queue<&preq_struct::next_complete>`. It is empty when zeroed, so a local
// one needs `= {}`. It takes no lock: its owner says which one guards it. A record that is taken off has null links
// afterwards. A loop over a list gives pointers, and must not take off the record that it stands on. Wherever a place
// is named by the record before it, null stands for the front.
#pragma once
#include <type_traits>
#include <utility>

#include "firmware/base/shared.h"

namespace tarvo {

template <typename Record>
Record *record_with_link(Record *Record::*link);

// The record that a link belongs to.
template <auto Link>
using linked_record = std::remove_pointer_t<decltype(record_with_link(Link))>;

template <auto Next>
struct list_iterator {
    linked_record<Next> *at;

    linked_record<Next> *operator*() const { return at; }
    void operator++() { at = at->*Next; }
    bool operator==(const list_iterator &) const = default;
};

// Singly linked. With push_front and pop_front alone it is a stack, as a free list wants.
template <auto Next, typename Head = linked_record<Next> *>
class list_queue {
public:
    using record = linked_record<Next>;

    record *front() const { return head_; }
    record *back() const { return tail_; }
    record *after(const record *previous) const { return previous ? previous->*Next : front(); }
    bool empty() const { return !front(); }

    list_iterator<Next> begin() const { return {front()}; }
    list_iterator<Next> end() const { return {nullptr}; }

    void push_front(record *added) { insert_after(nullptr, added); }
    void push_back(record *added) { insert_after(tail_, added); }

    void insert_after(record *previous, record *added)
    {
        added->*Next = after(previous);
        link(previous, added);
        if (previous == tail_)
            tail_ = added;
    }

    // These two give null when there is no such record.
    record *pop_front() { return remove_after(nullptr); }

    record *remove_after(record *previous)
    {
        record *removed = after(previous);
        if (!removed)
            return nullptr;
        link(previous, std::exchange(removed->*Next, nullptr));
        if (removed == tail_)
            tail_ = previous;
        return removed;
    }

    // Walks the list. False when the record is not on it.
    bool remove(const record *unwanted)
    {
        record *previous = nullptr;
        while (after(previous) && after(previous) != unwanted)
            previous = after(previous);
        return remove_after(previous) != nullptr;
    }

    // Walks the list.
    unsigned size() const
    {
        unsigned count = 0;
        for (const record *each = front(); each; each = each->*Next)
            count++;
        return count;
    }

private:
    void link(record *previous, record *next)
    {
        if (previous)
            previous->*Next = next;
        else
            head_ = next;
    }

    Head head_;
    record *tail_;
};

// A queue whose empty() and front() may also be asked without its lock.
template <auto Next>
using watched_queue = list_queue<Next, shared<linked_record<Next> *>>;

// Doubly linked, so that a record leaves it from anywhere without a walk.
template <auto Next, auto Previous>
class double_list {
public:
    using record = linked_record<Next>;

    record *front() const { return head_; }
    record *back() const { return tail_; }
    bool empty() const { return !head_; }

    list_iterator<Next> begin() const { return {head_}; }
    list_iterator<Next> end() const { return {nullptr}; }

    void push_front(record *added) { insert_after(nullptr, added); }
    void push_back(record *added) { insert_after(tail_, added); }

    void insert_after(record *previous, record *added)
    {
        record *next = std::exchange(previous ? previous->*Next : head_, added);
        added->*Previous = previous;
        added->*Next = next;
        (next ? next->*Previous : tail_) = added;
    }

    // The record must be on the list.
    void remove(record *removed)
    {
        record *previous = std::exchange(removed->*Previous, nullptr);
        record *next = std::exchange(removed->*Next, nullptr);
        (previous ? previous->*Next : head_) = next;
        (next ? next->*Previous : tail_) = previous;
    }

private:
    record *head_;
    record *tail_;
};

}  // namespace tarvo
