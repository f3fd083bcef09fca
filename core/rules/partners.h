#pragma once
#include "core/data/dataset.h"

// These change a partner's row that the caller has read and locked in his transaction, and that he applies.

// Adds to one of the balances YINSYE, YUSYE, YINFYE and YUFYE, or takes from it when the amount is negative.
void UpdatePartnerBalance(const Row& partner, const QString& balance, double amount);

// Unchecked is what isn't booked in the order in which things happened.
enum class MemberSale { Reverse, Post, PostUnchecked };
// Spending, points, level and stored value of a member after a sale; other partners are left alone. The
// levels are the rows of BM_HYJB. Without enough points or card value it is a Failure, and the row is as it
// was.
void UpdateMemberOnSale(const Row& partner, const RowView& document, MemberSale mode,
                        const QDate& businessDate, const Dataset& levels);
