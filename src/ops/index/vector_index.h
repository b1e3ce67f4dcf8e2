// An index for nearest neighbours: a graph whose nodes are vectors, linked with near ones in many directions. A search
// walks from link to link toward the vector that is asked for. It finds nearly all of the nearest, and looks at few.
//
// Every node lies on layer 0, and ever fewer on those above, which lead a search near its goal in long steps. Rows with
// equal vectors are one node: thousands of them would know only each other.
//
//   layer 2    a -------------- f
//   layer 1    a ------ d ----- f --- h
//   layer 0    a - b -- d - e - f - g h - i ...
//
// An index never changes once it is built, so any number of threads search it.
#pragma once

#include <memory>
#include <vector>

#include "ops/index/vector_distance.h"
#include "ops/rows/row_set.h"

struct neighbour {
    double distance;
    int64_t row;
    bool operator<(const neighbour& other) const {
        return distance != other.distance ? distance < other.distance : row < other.row;
    }
};

// The nearest so many of those that were offered. What has no distance is none.
class nearest_rows {
public:
    explicit nearest_rows(int64_t most) : most(size_t(most)) {}
    void offer(neighbour x);
    void take(nearest_rows&& others);
    int64_t size() const { return int64_t(heap.size()); }
    std::vector<neighbour> sorted() &&;

private:
    size_t most;
    std::vector<neighbour> heap; // the farthest first
};

class vector_index {
public:
    // n vectors one behind another; node i is vector i. `links` of a node on a layer, twice as many on layer 0; `breadth`
    // of the searches that find them. None when n or dim is below 1, or it was interrupted.
    static std::shared_ptr<const vector_index> build(const float* vectors, int64_t n, int dim, vector_metric metric,
                                                     int links = 16, int breadth = 200);

    int64_t size() const { return count; }
    int dimension() const { return dim; }

    // The k nearest of these rows, nearest first. `breadth`: how many near ones a search keeps in sight; more finds more
    // of the true neighbours. Rows that the index does not have are not among them.
    std::vector<neighbour> search(const float* query, int64_t k, int64_t breadth, const row_set& rows) const;

private:
    using node = uint32_t;
    struct near_node {
        float distance;
        node id;
        bool operator<(const near_node& other) const { return distance < other.distance; }
        bool operator>(const near_node& other) const { return distance > other.distance; }
    };
    struct target {
        const float* vector;
        float scale; // 1 by its length, for cosines
    };
    struct link {
        int layer;
        node from, to;
        float distance;
    };

    int64_t room(int layer) const { return layer ? links : 2 * links; }
    node* links_of(node id, int layer) { return const_cast<node*>(std::as_const(*this).links_of(id, layer)); }
    const node* links_of(node id, int layer) const {
        return layer ? &upper[upper_start[id] + size_t(layer - 1) * size_t(links)] : &ground[size_t(id) * 2 * links];
    }
    const float* vector(node id) const { return &vectors[size_t(id) * size_t(dim)]; }
    target target_of(node id) const { return {vector(id), scales.empty() ? 1 : scales[id]}; }
    float distance(const target& to, node id) const; // grows with the true one

    template <class F>
    void each_link(node id, int layer, F&& f) const;
    void fetch(node id) const;
    near_node descend(const target& to, near_node from, int layer) const;
    std::vector<near_node> look_around(const target& to, near_node from, int layer, size_t breadth,
                                       const uint64_t* among) const;
    std::vector<near_node> choose(std::vector<near_node> sorted, size_t most) const;
    std::vector<node> choose_nodes();
    void insert(node id, int breadth, std::vector<link>* back);
    void link_back(const link* first, const link* end);

    int64_t count = 0, links = 0;
    int dim = 0, top = 0; // layers above 0 at the entry
    static constexpr node no_node = UINT32_MAX;
    node entry = no_node;
    vector_metric metric = vector_metric::cosine;
    std::vector<float> vectors, scales;
    std::vector<node> same; // the next row with an equal vector; only the first one is linked
    std::vector<uint8_t> level;
    std::vector<node> ground, upper; // links; unused ones behind the others
    std::vector<size_t> upper_start;
};

// A long atom that owns an index.
ref vector_index_handle(std::shared_ptr<const vector_index> index);
std::shared_ptr<const vector_index> vector_index_of(const tal_t* handle); // none for anything else
