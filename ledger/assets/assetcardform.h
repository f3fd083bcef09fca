/*
 * Declares a dialog built around one AssetCard, which it holds by value for its whole lifetime.
 * Its pages are FieldForms kept in a list, and pageOf takes a field's name to answer one of them.
 */
#pragma once
#include "ledger/assets/assetcard.h"

#include <QDialog>

class DataGrid;
class FieldForm;
class QLabel;
class QLineEdit;
class QTabWidget;
struct FieldBox;

// The card of a fixed asset.
class TFormFA_Change : public QDialog {
public:
    // The code may be empty even with Edit: the lists pass one only when a row is current.
    TFormFA_Change(QWidget* owner, AssetCard::Action action, const QString& code = {});

private:
    QWidget* makeCommands();
    void addPage(const QString& title, const QList<QList<FieldBox>>& lines);
    QWidget* makeAttachments();
    FieldForm* pageOf(const QString& field) const;
    void listCategories();
    void openTyped();
    void refresh();
    void pressed(const QString& field);
    bool perform(const QString& failurePrefix, const std::function<void()>& action);
    bool mayLose(const QString& question);
    void reject() override;
    void save();
    void makeVoucher();
    void remove();

    AssetCard asset_;
    QLineEdit* code_;
    QTabWidget* tabs_;
    QList<FieldForm*> pages_;
    QHash<QString, QLabel*> labels_; // of the boxes that take entries or change their caption, by field
    QStringList entered_;
    QWidget* lineCommands_;
    DataGrid* attachments_;
};
