#pragma once
#include <QMimeData>
#include <QPlainTextEdit>

// A box for several lines of text. What it is based on crashes when there is nothing to paste.
class MemoBox : public QPlainTextEdit {
public:
    using QPlainTextEdit::QPlainTextEdit;

protected:
    void insertFromMimeData(const QMimeData* source) override {
        if (!source->formats().isEmpty())
            QPlainTextEdit::insertFromMimeData(source);
    }
};
