/*
 * A paint device that is its own paint engine and keeps only the texts drawn on it. QPainter hands
 * them to drawTextItem, which appends them to text_, and of() returns the result; paths, pixmaps
 * and polygons leave no trace.
 */
#pragma once
#include "core/print/pages.h"

#include <QPaintDevice>
#include <QPaintEngine>
#include <QPainter>

// The texts that a page paints, each with a blank behind it.
class PaintedText : public QPaintDevice, private QPaintEngine {
public:
    static QString of(const Pages& pages, int page) {
        PaintedText device;
        QPainter painter(&device);
        pages.paint(painter, page);
        painter.end();
        return device.text_.simplified();
    }
    static QString of(const Pages& pages) {
        QString all;
        for (int page = 0; page < pages.count(); ++page)
            all += of(pages, page) + '\n';
        return all;
    }

private:
    PaintedText() : QPaintEngine(AllFeatures) {}
    // Qt asks for the engine through a const method but needs a mutable one, hence the const_cast.
    QPaintEngine* paintEngine() const override { return const_cast<PaintedText*>(this); }
    int metric(PaintDeviceMetric metric) const override {
        switch (metric) {
        case PdmWidth:
        case PdmHeight:
            return 5000;
        case PdmDpiX:
        case PdmDpiY:
        case PdmPhysicalDpiX:
        case PdmPhysicalDpiY:
            return 96;
        default:
            // Qt divides this metric by the scale, so a plain 1 would give a ratio near zero.
            return metric == PdmDevicePixelRatioScaled ? int(devicePixelRatioFScale()) : 1;
        }
    }

    bool begin(QPaintDevice*) override { return true; }
    bool end() override { return true; }
    void updateState(const QPaintEngineState&) override {}
    void drawPixmap(const QRectF&, const QPixmap&, const QRectF&) override {}
    void drawPath(const QPainterPath&) override {}
    void drawPolygon(const QPointF*, int, PolygonDrawMode) override {}
    Type type() const override { return User; }
    void drawTextItem(const QPointF& place, const QTextItem& item) override {
        // Only the starting point is compared with the clip: a text that begins outside isn't
        // counted, one that begins inside counts whole.
        if (!painter()->hasClipping() || painter()->clipBoundingRect().contains(place))
            text_ += item.text() + ' ';
    }

    QString text_;
};
