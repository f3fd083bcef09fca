#pragma once

class Database;

// Asked before each transaction, which it refuses by a Failure. The program sets it once.
inline void (*beforeWriting)(const Database& connection) = nullptr;
