#pragma once
#include "gsp/frames/qualitylist.h"
#include "gsp/maintenance/batchrows.h"

class QCheckBox;

// How the batch rows of a plan or a record are entered.
struct BatchKind {
    QString code; // "YHJL": of its table, its window and its settings
    QString caption;
    QList<ListColumn> columns;
    QString generateText;
    BatchFilter::KeyVarieties keyVarieties = BatchFilter::OfDepartment; // what their tick means
    bool withoutHidden = false;
    bool tracksExpiry = false; // a drug is one row, whose batch is chosen; the generator needs no days
    QString person = {};       // of a record: the column for who saved it
    struct Plan {
        QString code = {}, title = {}, button = {}, text = {};
    } plan = {}; // that a record can take its rows from
};

// The rows with the generators above them.
class BatchGrid : public QWidget {
public:
    BatchGrid(const BatchKind& kind, Dataset& rows, std::function<QString()> department);
    ~BatchGrid() override; // keeps the day counts

    void showState(bool isNew, bool isLocked);
    bool finishEntry() { return grid_->finishEntry(); }

private:
    struct Days {
        QString key, caption, preset;
        QCheckBox* tick = nullptr;
        QLineEdit* count = nullptr;
    };

    QWidget* makeGenerator();
    void addFilters(QHBoxLayout* row);
    QString department() const;
    EntryResult enter(const Row& row, const QString& field, const QString& text);
    void takeDrug(const RowView& drug);
    void chooseDrugs();
    void chooseBatch(const Row& row);
    void addRow();
    std::optional<int> daysOf(const Days& days) const;
    void generate();
    void takePlan();

    const BatchKind& kind_;
    Dataset& rows_;
    const std::function<QString()> department_;
    DataGrid* grid_ = nullptr;
    QWidget *generator_ = nullptr, *rowButtons_ = nullptr;
    ChoiceBox* category_ = nullptr;
    QCheckBox *keyOnly_ = nullptr, *splitOnly_ = nullptr;
    Days toExpiry_{"GQTS", "距离过期天数", "30"}, inStock_{"ZKTS", "在库时间天数", "90"};
};
