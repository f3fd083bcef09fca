#pragma once
#include "core/data/dataset.h"

// Medical insurance, through the component that its centre supplies (see component.h). Without the interface
// in the options, and whenever the component refuses, these are a Failure with the reason.

// The card that was read last.
struct InsuranceCard {
    QString personCode, personName, personNumber, personType, personUnit;
    double accountBalance = 0;
};
inline InsuranceCard insuranceCard;

void InsuranceAvailable(); // refuses without the interface
// Opens the component as the options say, so that the first sale needn't wait for it.
void InitInsurance();
void CloseInsurance();

// Fills insuranceCard and finds the member who carries the card: else the walk-in customer, without a card.
struct InsuredMember {
    QString code, cardNumber;
};
InsuredMember InsuranceReadCard();

// Settles a sale for the card that was read, and puts who is insured and who pays what into a row of YB_JSXX.
// `keep` stores the sale once that row names the insured, or the settlement could be forgotten.
void InsuranceSettleSale(const RowView& header, const Dataset& lines, const Row& settlement,
                         const std::function<void()>& keep);

// Takes back what a row of YB_JSXX says, for a return. The trade stays open until the return is stored and
// confirms it, or isn't and cancels it.
struct InsuranceTrade {
    QString sequence, validation;
};
InsuranceTrade InsuranceCancelSettlement(const RowView& settlement, const RowView& returnHeader);
void InsuranceConfirmTrade(const InsuranceTrade& trade);
void InsuranceCancelTrade(const QString& sequence);

// Trades of which nobody knows whether they were confirmed.
struct UncertainTrade {
    QString sequence, settlementNumber;
};
QList<UncertainTrade> GetUncertainTrades(const QString& day = {});

// The component writes these lists into a file, whose name they answer. Days are texts, "2026-12-31".
QString QueryDetailToFile(const QString& from, const QString& to, const QString& personCode = {});
QString QuerySummaryToFile(const QString& from, const QString& to);
