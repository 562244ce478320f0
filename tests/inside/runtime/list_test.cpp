// The intrusive lists, against a plain vector.
#include <algorithm>
#include <random>
#include <vector>

#include <gtest/gtest.h>

#include "firmware/base/list.h"

namespace tarvo::test {
namespace {

struct node {
    node *next;
    node *previous;
};

// Records enter and leave at the front, in the middle and at the back, and the list often runs empty.
template <typename List>
void expect_order_of_a_vector()
{
    node nodes[4] = {};
    List list = {};
    std::vector<node *> model;
    std::mt19937 random(1);

    for (int step = 0; step < 1000; step++) {
        node *chosen = &nodes[random() % count_of(nodes)];
        if (std::erase(model, chosen) != 0) {
            list.remove(chosen);
            ASSERT_TRUE(!chosen->next && !chosen->previous);
        } else {
            const size_t place = random() % (model.size() + 1);
            list.insert_after(place == 0 ? nullptr : model[place - 1], chosen);
            model.insert(model.begin() + place, chosen);
        }

        std::vector<node *> walked;
        for (node *each : list)
            walked.push_back(each);
        ASSERT_EQ(walked, model);
        ASSERT_EQ(list.back(), model.empty() ? nullptr : model.back());
    }
}

TEST(Lists, KeepTheirOrderAndBothEnds)
{
    expect_order_of_a_vector<list_queue<&node::next>>();
    expect_order_of_a_vector<watched_queue<&node::next>>();
    expect_order_of_a_vector<double_list<&node::next, &node::previous>>();
}

}  // namespace
}  // namespace tarvo::test
