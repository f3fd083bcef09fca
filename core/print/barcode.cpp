/*
 * Turns a "barcode:" or "qrcode:" source into black rectangles counted in modules, and those into
 * an image. barcodeOf chooses the kind of code, lets zint encode it and joins neighbouring dark
 * modules into bars. A linear code is a single row of modules, which Barcode::image stretches to a
 * readable height.
 */
#include "core/print/barcode.h"

#include "core/data/failure.h"

#include <QPainter>

#include <zint.h>

#include <memory>

namespace {

// Weights 1 and 3 alternate from the left, and the sum with the check digit must end in 0:
// 1234567890128 gives 100.
bool isEan13(const QString& code) {
    int sum = 0;
    for (int i = 0; i < code.size(); ++i) {
        if (code[i] < u'0' || code[i] > u'9')
            return false;
        sum += code[i].digitValue() * (i % 2 ? 3 : 1);
    }
    return code.size() == 13 && sum % 10 == 0;
}

} // namespace

std::optional<Barcode> barcodeOf(const QString& source) {
    const bool isSquare = source.startsWith(u"qrcode:");
    if (!isSquare && !source.startsWith(u"barcode:"))
        return {};
    const QString code = source.mid(source.indexOf(':') + 1).trimmed();
    if (code.isEmpty())
        return Barcode();

    // ZBarcode_Delete also runs when the encoding fails and throws.
    const std::unique_ptr<zint_symbol, void (*)(zint_symbol*)> symbol(ZBarcode_Create(), ZBarcode_Delete);
    symbol->symbology = isSquare ? BARCODE_QRCODE : isEan13(code) ? BARCODE_EANX : BARCODE_CODE128;
    symbol->input_mode = UNICODE_MODE;
    // The check digit is computed anew.
    const QByteArray text = (symbol->symbology == BARCODE_EANX ? code.left(12) : code).toUtf8();
    // Codes below ZINT_ERROR are mere warnings, with which the symbol is still usable.
    if (ZBarcode_Encode(symbol.get(), reinterpret_cast<const unsigned char*>(text.constData()),
                        int(text.size())) >= ZINT_ERROR)
        throw Failure(QStringLiteral("[%1]不能印成条码！").arg(code));

    Barcode result;
    const int quiet = isSquare ? 4 : 10, height = isSquare ? symbol->rows : 1;
    const int above = isSquare ? quiet : 0;
    // A linear code of 95 modules becomes 115 wide and 1 high; its margins are at the sides only.
    result.size = QSize(symbol->width + 2 * quiet, height + 2 * above);
    // Eight modules share a byte, lowest bit first: module 10 is bit 2 of byte 1. A dark module
    // right behind the last bar in the same row lengthens it, so that no seam shows between them.
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < symbol->width; ++x)
            if (symbol->encoded_data[y][x / 8] >> (x % 8) & 1) {
                if (!result.bars.isEmpty() &&
                    result.bars.last().topRight() == QPoint(x + quiet - 1, y + above))
                    result.bars.last().setRight(x + quiet);
                else
                    result.bars.append(QRect(x + quiet, y + above, 1, 1));
            }
    return result;
}

QImage Barcode::image() const {
    if (bars.isEmpty()) {
        QImage nothing(1, 1, QImage::Format_ARGB32);
        nothing.fill(Qt::transparent);
        return nothing;
    }
    const int module = 8; // enough for any printer
    // One row is drawn a third as high as it is wide: 115 modules give 920 by 8 * 38 = 304 pixels.
    QImage image(size.width() * module, size.height() * module * (size.height() == 1 ? size.width() / 3 : 1),
                 QImage::Format_RGB32);
    image.fill(Qt::white);
    QPainter painter(&image);
    painter.scale(module, image.height() / size.height());
    for (const QRect& bar : bars)
        painter.fillRect(bar, Qt::black);
    return image;
}
