#pragma once
#include "core/device/cardreader.h"

#include <QString>

class QWidget;

// Who buys a drug that is only sold to people known by name.
struct Buyer {
    QString name, identity, phone, address; // XSD_ZB: DWMC, SFZH, LXDH, LXDZ
};

// Asks who buys a drug that is sold only against an identity card, beginning with what is known of the
// customer. The limit is the quantity that one buyer may have, "2盒". Nothing when he doesn't identify
// himself: the drug isn't sold then.
std::optional<Buyer> AskBuyer(QWidget* owner, const QString& customer, const QString& drugName,
                              const QString& limit); // TFormXS_InputSFZH

// From the reader for patients and buyers, which need not be that of the member cards.
std::optional<IdentityCard> ReadPatientIdCard();
