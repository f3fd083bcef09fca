/*
 * Holds the tables of windows and document dialogs, and opens what they describe. openWindow
 * checks the right, then runs a step, lets the host show the window, or shows it modally itself.
 * OpenDocumentByKind finds the entry for a kind of document, makes sure that the document is still
 * stored, and then steers the opened window through DocumentHolder. Lookups answer pointers into
 * the tables, which a later registration may invalidate, so windows have to be registered before
 * anything is looked up.
 */
#include "core/ui/windows.h"

#include "core/rules/context.h"
#include "core/ui/forms.h"
#include "core/ui/messages.h"
#include "core/ui/typedahead.h"

#include <QApplication>
#include <QLineEdit>
#include <QTimer>

#include <algorithm>

namespace {

QList<WindowEntry>& entries() {
    // Made at the first call, so entries can be registered from static initialisers in whatever
    // order these run.
    static QList<WindowEntry> entries;
    return entries;
}

struct DocumentDialog {
    QString documents;
    std::function<void(QWidget* owner, const QString& number)> show;
};

QList<DocumentDialog>& dialogs() {
    static QList<DocumentDialog> dialogs;
    return dialogs;
}

WindowHost* host = nullptr;

// An exact match in the comma list wins, even over an earlier entry that merely contains the key.
// With "RKD_ZB,采购入库单", "rkd_zb" matches exactly, while "入库" is only contained. An empty key would
// be contained in every entry, so the caller has to keep it out.
template <class Entry> const Entry* documentEntry(const QList<Entry>& entries, const QString& key) {
    const Entry* containing = nullptr;
    for (const Entry& entry : entries) {
        if (entry.documents.split(u',').contains(key, Qt::CaseInsensitive))
            return &entry;
        if (!containing && entry.documents.contains(key, Qt::CaseInsensitive))
            containing = &entry;
    }
    return containing;
}

} // namespace

QString plainCaption(QString caption) {
    static const QRegularExpression mnemonic("\\(?&.\\)?");
    return caption.remove(mnemonic);
}

void registerWindow(WindowEntry entry) {
    entries() << std::move(entry);
}

const QList<WindowEntry>& windowEntries() {
    return entries();
}

const WindowEntry* windowEntry(const QString& key) {
    const auto found =
        std::find_if(entries().cbegin(), entries().cend(), [&](const auto& e) { return e.key == key; });
    return found == entries().cend() ? nullptr : &*found;
}

const WindowEntry* windowEntry(int code) {
    // Entries without a code hold 0, so a search for 0 must find nothing rather than the first of
    // them.
    const auto found = std::find_if(entries().cbegin(), entries().cend(),
                                    [&](const auto& e) { return code && e.code == code; });
    return found == entries().cend() ? nullptr : &*found;
}

void setWindowHost(WindowHost* newHost) {
    host = newHost;
}

bool closeOpenWindows() {
    // Without a host there are no windows to refuse, which counts as closed.
    return !host || host->closeWindows();
}

namespace {

// Swallows double clicks for one double-click interval and then deletes itself, so nobody has to
// hold it. It catches them at the native window, before Qt picks the widget underneath.
class SecondClick : public QObject {
public:
    SecondClick() {
        qApp->installEventFilter(this);
        QTimer::singleShot(QApplication::doubleClickInterval(), this, &QObject::deleteLater);
    }

protected:
    bool eventFilter(QObject* watched, QEvent* event) override {
        return event->type() == QEvent::MouseButtonDblClick && watched->isWindowType();
    }
};

} // namespace

void dropSecondClick() {
    new SecondClick;
}

QWidget* openWindow(QWidget* owner, const WindowEntry& entry) {
    const QString right = entry.right.isEmpty() ? entry.key : entry.right;
    // Nothing opens when Renew fails or the right is lacking. An entry without a right of its own
    // is judged by its key.
    if (!attempt(owner, {}, [] { FormDM->Renew(); }) ||
        LacksMenuRight(owner, right, plainCaption(entry.caption)))
        return nullptr;
    QWidget* window = nullptr;
    // A step leaves window null, so the answer is null even though it ran to its end. The same
    // holds when creating the window fails.
    attempt(owner, {}, [&] {
        if (entry.run)
            entry.run(owner);
        else if (host && !QApplication::activeModalWidget()) // which would cover the host
            window = host->showWindow(entry);
        else {
            window = entry.create(owner);
            window->setWindowFlag(Qt::Window);
            window->setWindowModality(Qt::ApplicationModal);
            // The window deletes itself when closed; callers must not keep the pointer beyond
            // that.
            window->setAttribute(Qt::WA_DeleteOnClose);
            TypedAhead::watch().show(window);
        }
    });
    if (window && entry.documents.isEmpty()) // documents have rights of their own
        window->setProperty("menuRight", right);
    if (window)
        dropSecondClick();
    return window;
}

void registerDocumentDialog(const QString& documents,
                            const std::function<void(QWidget* owner, const QString& number)>& show) {
    dialogs() << DocumentDialog{documents, show};
}

// Lists stay open while others delete what they name, and a window begins a new document under such a number.
static void requireStored(const QString& documents, const QString& number) {
    // The first text of an entry must therefore be the header table: "RKD_ZB,采购入库单" asks RKD_ZB.
    // It becomes part of the statement, while the number is bound as a value.
    const QString header = documents.section(',', 0, 0);
    if (!FormDM->MainConnection->value("select 1 from " + header + " where ID = ?", {number}).isValid())
        throw Failure("单据[" + number + "]已被删除！");
}

void leaveNumber(const QWidget* document) {
    auto* box = document->findChild<QLineEdit*>("Edit_ID");
    // Asks the window's own focus widget, which is known even before the window is active. If the
    // focus is already on another field, it stays there.
    const QWidget* focus = box ? box->window()->focusWidget() : nullptr;
    if (!box || (focus && focus != box))
        return;
    box->setFocus(); // a window over a list isn't active yet, and would begin here
    goOn(box);
}

void OpenDocumentByKind(QWidget* owner, const QString& key, const QString& number, DocumentAction action) {
    if (key.isEmpty() || number.isEmpty())
        return;
    // A dialog for looking only goes before a window, and needs none of the window's rights.
    const DocumentDialog* dialog = documentEntry(dialogs(), key);
    const WindowEntry* entry = dialog ? nullptr : documentEntry(entries(), key);
    if (!dialog && !entry)
        return;
    if (!attempt(owner, {}, [&] { requireStored(dialog ? dialog->documents : entry->documents, number); }))
        return;
    if (dialog) {
        attempt(owner, {}, [&] { dialog->show(owner, number); });
        return;
    }
    // Null when the right was refused, the window failed or it is no DocumentHolder; the cast
    // covers all three.
    auto* holder = dynamic_cast<DocumentHolder*>(openWindow(owner, *entry));
    if (!holder || !holder->mayDropDocument())
        return;
    holder->showDocument(number);
    leaveNumber(dynamic_cast<QWidget*>(holder));
    // showDocument may end with another document, as the till does when it can't open the number
    // and starts a new sale. Comparing the numbers keeps the audit from hitting that one.
    if (action == DocumentAction::Open || holder->documentNumber().compare(number, Qt::CaseInsensitive) != 0)
        return;
    if (action == DocumentAction::Audit)
        holder->pressAudit();
    else
        holder->pressUnaudit();
}
