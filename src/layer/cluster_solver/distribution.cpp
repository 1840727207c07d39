#include "layer/cluster_solver/distribution.hpp"

#include <cmath>
#include <numeric>

namespace vok::cluster {
namespace {

template <class I> class Planner {
public:
    Planner(const solver::Structure<I>& structure, solver::TreeTable<I> tree, i64 ranks)
        : structure_(structure), tree_(tree), subtree_work_(2 * tree.leaves - 1, 0.0)
    {
        plan_.leaves = tree.leaves;
        plan_.parts.resize(ranks * tree.levels());
        plan_.groups.resize(2 * tree.leaves - 1);
    }

    Distribution plan() &&
    {
        weigh(tree_.levels() - 1, 0);
        assign(tree_.levels() - 1, 0, {0, plan_.ranks()});
        return std::move(plan_);
    }

private:
    i64 place(i64 level, i64 node) const { return (tree_.leaves >> level) - 1 + node; }

    // The multiplications that update `columns` columns with a supernode of this width. The first column has `rows`
    // rows, and each has one less than the one before.
    static double work_of(i64 width, i64 columns, i64 rows)
    {
        return double(width) * double(columns) * (double(rows) - double(columns - 1) / 2);
    }

    double weigh(i64 level, i64 node)
    {
        double work = level > 0 ? weigh(level - 1, 2 * node) + weigh(level - 1, 2 * node + 1) : 0;
        const Range range = tree_.range(level, node);
        for (i64 s = range.first; s < range.end; ++s) {
            const solver::Shape shape = structure_.shape(s);
            work += work_of(shape.width, shape.height, shape.height);
        }
        return subtree_work_[place(level, node)] = work;
    }

    void assign(i64 level, i64 node, Range group)
    {
        plan_.groups[place(level, node)] = group;
        const Range range = tree_.range(level, node);
        if (group.size() > 1) {
            cut(range, level, group);
        } else if (Range& part = plan_.parts[group.first * tree_.levels() + level]; !range.empty()) {
            part = {part.empty() ? range.first : part.first, range.end};
        }
        if (level == 0) return;
        const i64 middle = group.first + ranks_for_left(level - 1, 2 * node, group.size());
        assign(level - 1, 2 * node, {group.first, middle});
        assign(level - 1, 2 * node + 1, group.size() > 1 ? Range{middle, group.end} : group);
    }

    // Of the ranks of two siblings, those for the left one. Each gets a rank, and the others go one by one to the side
    // with more work for each of its ranks. But as long as there are leaves for all, no two ranks share one.
    i64 ranks_for_left(i64 level, i64 left, i64 ranks) const
    {
        const double work[] = {subtree_work_[place(level, left)], subtree_work_[place(level, left + 1)]};
        i64 given[] = {1, 1};
        while (given[0] + given[1] < ranks) ++given[work[1] * double(given[0]) > work[0] * double(given[1])];
        const i64 leaves = i64(1) << level;
        return ranks <= 2 * leaves ? std::clamp(given[0], ranks - leaves, leaves) : given[0];
    }

    // What the owner of each supernode has to compute: the updates that it gets from its own node, and those that it
    // gives to the nodes above.
    Array<double> work_in(Range node) const
    {
        Array<double> work(node.size(), 0.0);
        for (i64 s = node.first; s < node.end; ++s) {
            const solver::Shape shape = structure_.shape(s);
            i64 target = s, rows = shape.height;
            for (const I listed : structure_.list(s)) {
                while (target < node.end && listed > structure_.first_node(target + 1)) ++target;
                const i64 columns = structure_.rows_in(listed - 1);
                work[(target < node.end ? target : s) - node.first] += work_of(shape.width, columns, rows);
                rows -= columns;
            }
        }
        return work;
    }

    // A member takes the supernodes whose middle lies in its share of the work that is left; the first at least one.
    void cut(Range node, i64 level, Range group)
    {
        const Array<double> work = work_in(node);
        double left = std::accumulate(work.begin(), work.end(), 0.0);
        i64 s = node.first;
        for (i64 rank = group.first; rank < group.end; ++rank) {
            const i64 first = s;
            const double for_others = left - left / double(group.end - rank);
            while (s < node.end &&
                   (s == node.first || rank == group.end - 1 || left - work[s - node.first] / 2 >= for_others))
                left -= work[s++ - node.first];
            if (s > first) plan_.parts[rank * tree_.levels() + level] = {first, s};
        }
    }

    const solver::Structure<I>& structure_;
    const solver::TreeTable<I> tree_;
    Array<double> subtree_work_;
    Distribution plan_;
};

}  // namespace

template <class I> Distribution distribute(const solver::Structure<I>& structure, solver::TreeTable<I> tree, i64 ranks)
{
    return Planner<I>(structure, tree, ranks).plan();
}
template Distribution distribute(const solver::Structure<i32>&, solver::TreeTable<i32>, i64);
template Distribution distribute(const solver::Structure<i64>&, solver::TreeTable<i64>, i64);

Range Distribution::group_of(i64 rank, i64 level) const
{
    const std::span<const Range> of_level(groups.data() + (leaves >> level) - 1, leaves >> level);
    const auto found = std::ranges::find_if(of_level, [&](Range group) { return group.contains(rank); });
    return found != of_level.end() ? *found : Range{rank, rank + 1};
}

Range Distribution::node_of(i64 rank, i64 level) const
{
    Range node;
    const Range group = group_of(rank, level);
    for (i64 member = group.first; member < group.end; ++member)
        if (const Range range = part(member, level); !range.empty())
            node = {node.empty() ? range.first : node.first, range.end};
    return node;
}

i64 Distribution::owner(i64 s) const
{
    return (std::ranges::find_if(parts, [&](Range range) { return range.contains(s); }) - parts.begin()) / levels();
}

Array<Level> make_levels(const Communicator& ranks, const Distribution& distribution)
{
    Array<Level> levels;
    ranks.together([&] {
        levels.resize(distribution.levels());
        for (i64 number = 0; number < distribution.levels(); ++number) {
            const Range group = distribution.group_of(ranks.rank(), number);
            levels[number].number = number;
            levels[number].node = distribution.node_of(ranks.rank(), number);
            for (i64 member = group.first; member < group.end; ++member)
                levels[number].parts.push_back(distribution.part(member, number));
        }
    });
    for (Level& level : levels) {
        const Range group = distribution.group_of(ranks.rank(), level.number);
        if (group.size() == ranks.size())
            level.group = ranks.view();
        else if (ranks.maximum(group.size()) > 1)
            level.group = ranks.split(i32(group.first));
    }
    return levels;
}

}  // namespace vok::cluster
