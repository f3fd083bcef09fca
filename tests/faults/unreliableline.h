#pragma once
#include <atomic>
#include <thread>

// Stands between a program and the PostgreSQL server of the tests, and breaks when it is told to.
class UnreliableLine {
public:
    UnreliableLine();
    ~UnreliableLine();

    int port() const { return port_; }
    void breakNow() { broken_ = true; }
    // At one of the next commits, the first being 1: before it reaches the server, or before the answer comes
    // back.
    void breakAtCommit(int which, bool delivered) {
        delivered_ = delivered;
        commitsLeft_ = which;
    }
    // Stays open, but nothing passes any more.
    void fallSilent() { silent_ = true; }
    void mend() { broken_ = silent_ = false; }
    bool isBroken() const { return broken_; }

private:
    void serve();
    void relay(int client, int server);

    int listener_, port_;
    std::atomic<bool> broken_ = false, silent_ = false, delivered_ = false, ending_ = false;
    std::atomic<int> commitsLeft_ = 0;
    std::thread thread_;
};
