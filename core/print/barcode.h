#pragma once
#include <QImage>
#include <QList>
#include <QRect>
#include <QString>

// The bars of a code in modules, with its quiet zone; the size of a module is up to the print.
struct Barcode {
    QSize size;
    QList<QRect> bars;

    QImage image() const;
};

// "barcode:…" is EAN-13 for such a number, else Code 128; "qrcode:…" a QR code. An empty code has no bars;
// one that can't be encoded is a Failure. Nothing for any other source.
std::optional<Barcode> barcodeOf(const QString& source);
