#pragma once
#include "core/data/dataset.h"

#include <optional>

// Readers of member cards and of resident identity cards, each through its maker's library. Without a model
// and a port nothing happens, and nothing is answered; trouble is a Failure.
struct CardReader {
    QString model, port; // of the lists in choices.h
};
CardReader memberCardReader(); // the one that this workstation has

// "" when there is no reader.
QString ReadCardNo(const CardReader& reader = memberCardReader());
// Answers whether the card was written. The time clock keeps the member's code beside the card.
bool WriteCardNo(const QString& cardNumber, const QString& memberCode,
                 const CardReader& reader = memberCardReader());

struct IdentityCard {
    QString name, sex, birthDate, address, number; // the date as "20001231"
};
std::optional<IdentityCard> ReadIdCard(const CardReader& reader);

// The columns that a record takes from an identity card.
enum class IdCardUse { Member = 0, Patient = 1, Buyer = 2 };
void fillFromIdCard(const IdentityCard& card, const Row& target, IdCardUse use);
