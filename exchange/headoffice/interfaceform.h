/*
 * Declares the window in which an account set exchanges data through files, as the receiving head
 * office or as a store. It adds file boxes, the list of stores and the question about old files to
 * what ExchangeForm does.
 */
#pragma once
#include "exchange/headoffice/exchangeform.h"

class QLineEdit;

// The back office's exchange: two pages for a head office, two others for a store.
class TFormZT_JK : public ExchangeForm {
public:
    explicit TFormZT_JK(QWidget* parent = nullptr);

private:
    void addStoresPage();
    void addBaseExportPage();
    void addBusinessExportPage();
    void addBaseReceivePage();
    DataGrid* makeStoreGrid();
    QLineEdit* addFileBox(QBoxLayout* row, const QString& caption, const QString& name, bool isWritten);
    QString chooseFile(const QString& name, bool isWritten);

    void receiveStores(const QCheckBox* withPartners);
    bool acceptsAge(const QString& store, const QString& file, const QDateTime& exported,
                    const QString& consequence);
    void exportTo(const QLineEdit* file,
                  const std::function<QStringList(const QString& path, const SendingWatch&)>& write);
    void receiveBaseData(const QLineEdit* file, const QCheckBox* withPriceChanges);
    void keepSettings() override;
    void showEvent(QShowEvent* event) override;

    // The grid works on this dataset by its address, so it must live as long as the window. Its
    // ticks and paths are written back by keepSettings.
    Dataset stores_;
    QList<std::pair<QString, QLineEdit*>> files_; // by key of [JK]
    QLineEdit* exported_ = nullptr;               // a store's documents
};
