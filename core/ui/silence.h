#pragma once

// While there is one, nobody is told or asked anything, as if he had closed each box at once.
class Silence {
public:
    Silence() { ++count_; }
    ~Silence() { --count_; }
    Silence(const Silence&) = delete;
    static bool isKept() { return count_ > 0; }

private:
    static inline int count_ = 0;
};
