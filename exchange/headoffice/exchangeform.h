#pragma once
#include "exchange/headoffice/sending.h"

#include <QWidget>

class DataGrid;
class DateBox;
class QBoxLayout;
class QCheckBox;
class QLabel;
class QPlainTextEdit;
class QTabWidget;

// What the exchange windows of back office and till share: pages with a log each, and beside them the tables
// that the shown page exchanges.
class ExchangeForm : public QWidget {
protected:
    explicit ExchangeForm(QWidget* parent);

    // --- building
    // Answers the place for its controls, above the log.
    QBoxLayout* addPage(const QString& caption, TableGroup group, const QString& logCaption);
    static QBoxLayout* addRow(QBoxLayout* page);
    void addSetupCommand(QBoxLayout* row, const QString& name, const QString& text);
    QCheckBox* addSwitch(QBoxLayout* row, const QString& key, const QString& caption); // of [JK]
    void addPeriod(QBoxLayout* row);
    void showPage(int index); // once all are there

    // --- working
    Period period() const;
    // These refuse when no table is ticked.
    BusinessRequest businessRequest(const std::optional<Period>& period, const QCheckBox* withPartners) const;
    std::optional<BaseDataRequest> baseDataRequest(const QCheckBox* withPriceChanges);
    // Empties the log and shows the progress. The work answers what it hasn't done, which is told in the
    // place of the success.
    void run(const QString& success, const std::function<QStringList(const SendingWatch&)>& work);
    void upload(const QCheckBox* withPartners, const QString& success);
    void download(const QCheckBox* withPriceChanges, const QString& success);

    virtual void keepSettings(); // at the close
    void closeEvent(QCloseEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;

    QTabWidget* pages_;

private:
    struct Page {
        TableGroup group;
        QPlainTextEdit* log;
    };
    QWidget* makeTableList();
    void showTables();
    void tick(const QList<Row>& tables, bool ticked);
    QPlainTextEdit& log() const;

    QList<Page> shown_;
    Dataset tables_;
    QLabel* title_ = nullptr;
    QCheckBox* all_ = nullptr;
    DateBox *from_ = nullptr, *to_ = nullptr;
    QList<std::pair<QString, QCheckBox*>> switches_;
};

// The till's: a store sends what its counters have done, and fetches base data.
class TFormZT_Up_DownData : public ExchangeForm {
public:
    explicit TFormZT_Up_DownData(QWidget* parent = nullptr);
};
void showStoreExchange(QWidget* owner);
