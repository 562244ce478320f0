// Each volume's sorted dirty lines: a red-black tree by tag.
//
// No red node has a red child, and all paths from a node down to the leaves meet the same number of black ones. The
// cases that mirror each other are written once, with `side` and `!side` for the two children.
#include "firmware/cache/lines/dirty_tree.h"

#include <algorithm>

namespace tarvo {
namespace {

constexpr bool LOWER = false;
constexpr bool HIGHER = true;

dirty_node *rbtNodePool;

// Stands for every leaf and for the parent of every root. It is black, and a deletion sets its parent.
dirty_node sentinel;
constexpr dirty_node *NIL = &sentinel;

dirty_node *root[MAX_UNITS];

u32 line_of(const dirty_node *node)
{
    return static_cast<u32>(node - rbtNodePool);
}

u64 tag_of(const dirty_node *node)
{
    return line_entry(line_of(node)).tag;
}

bool side_of(const dirty_node *node)
{
    return node == node->parent->child[HIGHER];
}

dirty_node *lowest_under(dirty_node *node)
{
    while (node->child[LOWER] != NIL)
        node = node->child[LOWER];
    return node;
}

// Hangs `heir` where `node` hangs.
void transplant(dirty_node *&top, const dirty_node *node, dirty_node *heir)
{
    (node->parent == NIL ? top : node->parent->child[side_of(node)]) = heir;
    heir->parent = node->parent;
}

void adopt(dirty_node *parent, bool side, dirty_node *child)
{
    parent->child[side] = child;
    if (child != NIL)
        child->parent = parent;
}

// The node goes down on that side, and its other child takes its place.
void rotate(dirty_node *&top, dirty_node *node, bool side)
{
    dirty_node *rising = node->child[!side];
    adopt(node, !side, rising->child[side]);
    transplant(top, node, rising);
    adopt(rising, side, node);
}

void mend_two_reds(dirty_node *&top, dirty_node *node)
{
    while (node->parent->red) {
        dirty_node *parent = node->parent;
        dirty_node *grandparent = parent->parent;
        const bool side = side_of(parent);
        dirty_node *uncle = grandparent->child[!side];

        grandparent->red = true;
        if (uncle->red) {
            parent->red = uncle->red = false;
            node = grandparent;
            continue;
        }
        if (side_of(node) != side)
            rotate(top, parent, side);
        grandparent->child[side]->red = false;
        rotate(top, grandparent, !side);
        break;
    }
    top->red = false;
}

// The paths through `node` have one black node too few.
void mend_missing_black(dirty_node *&top, dirty_node *node)
{
    while (node != top && !node->red) {
        dirty_node *parent = node->parent;
        const bool side = side_of(node);
        if (parent->child[!side]->red) {
            std::swap(parent->red, parent->child[!side]->red);
            rotate(top, parent, side);
        }

        dirty_node *sibling = parent->child[!side];
        if (!sibling->child[LOWER]->red && !sibling->child[HIGHER]->red) {
            sibling->red = true;
            node = parent;
            continue;
        }
        if (!sibling->child[!side]->red) {
            std::swap(sibling->red, sibling->child[side]->red);
            rotate(top, sibling, !side);
            sibling = parent->child[!side];
        }
        sibling->red = parent->red;
        parent->red = sibling->child[!side]->red = false;
        rotate(top, parent, side);
        node = top;
    }
    node->red = false;
}

}  // namespace

void dirty_trees_init(dirty_node *nodes)
{
    rbtNodePool = nodes;
    std::ranges::fill(root, NIL);
}

void RBTInsertKey(u32 line)
{
    cache_line_entry &entry = line_entry(line);
    dirty_node *parent = NIL;
    dirty_node **place = &root[entry.unit];
    while (*place != NIL) {
        parent = *place;
        place = &parent->child[entry.tag >= tag_of(parent)];
    }

    *place = entry.dq_node = &rbtNodePool[line];
    *entry.dq_node = {{NIL, NIL}, parent, true};
    mend_two_reds(root[entry.unit], entry.dq_node);
}

void RBTDeleteKey(u32 line)
{
    dirty_node *&top = root[line_entry(line).unit];
    dirty_node *node = std::exchange(line_entry(line).dq_node, nullptr);

    // A node with two children can't be cut out. Its successor can, and then takes its place and its colour.
    const bool two_children = node->child[LOWER] != NIL && node->child[HIGHER] != NIL;
    dirty_node *cut = two_children ? lowest_under(node->child[HIGHER]) : node;
    dirty_node *orphan = cut->child[cut->child[LOWER] == NIL];
    const bool black_lost = !cut->red;
    transplant(top, cut, orphan);

    if (cut != node) {
        transplant(top, node, cut);
        adopt(cut, LOWER, node->child[LOWER]);
        adopt(cut, HIGHER, node->child[HIGHER]);
        cut->red = node->red;
        if (orphan->parent == node)
            orphan->parent = cut;
    }
    if (black_lost)
        mend_missing_black(top, orphan);
}

u32 next_sorted_line(unsigned unit, u64 tag)
{
    if (root[unit] == NIL)
        return NO_LINE;

    const dirty_node *next = nullptr;
    for (const dirty_node *node = root[unit]; node != NIL; node = node->child[tag_of(node) <= tag])
        if (tag_of(node) > tag)
            next = node;
    return line_of(next ? next : lowest_under(root[unit]));
}

}  // namespace tarvo
