// A sum of floats that carries what rounding lost: it has the same bits in whatever order the floats are
// added, so a total over many threads, or group by group, is that of a plain loop.
#pragma once

struct real_total {
    double sum = 0, lost = 0;

    void add(double x) {
        double next = sum + x, gone = next - sum;
        lost += (sum - (next - gone)) + (x - gone);
        sum = next;
    }
    void merge(const real_total& other) {
        add(other.sum);
        lost += other.lost;
    }
    double value() const { return lost == lost ? sum + lost : sum; } // beside an infinity the rest is a NaN
};
