#pragma once
#include "demonstration/acting.h"

#include <QRandomGenerator>

// Somebody who works in the simulated pharmacy: he chooses by chance, and keeps open what he has entered.
class Hands {
public:
    explicit Hands(quint32 seed) : random(seed) {}

    int any(int from, int to) { return random.bounded(from, to + 1); }
    bool oneIn(int cases) { return any(1, cases) == 1; }
    double money(int most) { return any(100, most * 100) / 100.0; }
    QString oneOf(const QStringList& texts) { return texts[any(0, int(texts.size()) - 1)]; }
    // One of the rows that a query finds, which must order them; refused when there is none.
    Dataset rowOf(const QString& sql, const QVariantList& values = {});
    QString valueOf(const QString& sql, const QVariantList& values = {});

    // A new document.
    template <class Kind, class... Arguments> Kind& start(const Arguments&... arguments) {
        auto document = std::make_shared<Kind>(arguments...);
        entered_.push_back(document);
        document->startNew();
        return *document;
    }
    // Takes back the audit of one of them, then audits it again, deletes it or leaves it.
    void undoOne();
    void closeAll() { entered_.clear(); }
    const std::vector<std::shared_ptr<Document>>& entered() const { return entered_; }

    // Does a piece of business. Answers "" or how it was refused; a failure of the database goes on.
    QString attempt(const std::function<void(Hands&)>& business);

    QRandomGenerator random;
    AgreeingAsker asker;
    int undone = 0;

private:
    std::vector<std::shared_ptr<Document>> entered_;
};
