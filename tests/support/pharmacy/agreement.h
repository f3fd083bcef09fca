#pragma once
#include "core/data/database.h"

// The member list lets points be typed in, and then no document explains them.
enum class Points { FromDocuments, AlsoTyped };

// Where an account set doesn't agree with itself: a line "<what> [<where>]: <found>, expected <figure>" for
// each figure, none when it does. The expected figures are summed from the stored documents; no code of the
// postings takes part.
// Each drug has a ledger to be read: whoever compares after every entry names those that it can have changed.
QStringList disagreements(Database& database, Points points = Points::FromDocuments,
                          const QStringList& ledgersOf = {});

#define EXPECT_AGREES(...) EXPECT_EQ(disagreements(__VA_ARGS__).join('\n').toStdString(), "")
