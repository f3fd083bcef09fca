#pragma once
#include "shell/heldrights.h"

#include <QDialog>
#include <QStringList>

#include <functional>

class QListWidget;
class QTabWidget;
class QTreeWidget;
class QTreeWidgetItem;

// Rights of an employee or of a permission group. A group is a pattern whose rights employees can be given.
class TFormSetupQX : public QDialog {
    Q_OBJECT
public:
    explicit TFormSetupQX(QWidget* parent = nullptr, const QString& employee = {});
    void reject() override;

private:
    void makePages();
    QLayout* makeHolders();
    QLayout* makeCommands();
    QPushButton* makeButton(const QString& text, const std::function<void()>& run);
    void tickAll(Qt::CheckState state); // of the page in front

    void listHolders(const QString& table, const QString& code);
    void choose(QTreeWidgetItem* holder);
    void showHolder(const QStringList& key); // table and code; empty: nobody
    QStringList shownHolder() const;         // table and code
    void markShownHolder();
    void showRights(const QStringList& texts);
    QStringList rights() const; // as the pages show them, in the order of the columns
    bool save();
    bool mayLeave(); // the changes are saved or given up
    void addGroup();
    void deleteGroup();
    void takeFromGroup();

    QTreeWidget* holders_;
    QTabWidget* pages_;
    QTreeWidget* menus_;
    QTreeWidget* documents_;
    QListWidget* departments_;
    QListWidget* others_;
    QPushButton *deleteGroup_, *takeFromGroup_;

    HeldRights held_;    // that are shown
    QStringList given_;  // keys that no page offers: they stay as they are
    QStringList opened_; // the rights when they were shown
};
