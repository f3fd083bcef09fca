#pragma once
#include "sales/prescriptions/states.h"

#include <optional>

class QWidget;

// Asks for the verdict on a prescription, once its pharmacist has shown that he is one who may give it.
std::optional<Review> AskRemoteReview(QWidget* owner, const RowView& prescription); // of the user himself
std::optional<Review> AskReviewOnSite(QWidget* owner, const RowView& prescription); // of one who comes by

QString ownReviewRefusal(const RowView& prescription); // "" when the user may review it
