#pragma once
#include "core/ui/commandbar.h"
#include "core/ui/datagrid.h"

class Pager;
class QVBoxLayout;

// A window of commands above a grid. Esc closes it, after a question when something would be lost.
class ListForm : public QWidget {
protected:
    ListForm(const QString& name, const QString& caption, QWidget* parent);

    void showRows(Dataset& rows, const QList<GridColumn>& columns);
    void addNavigator();
    // These need the right, if one is given.
    QAction* addCommand(const QString& name, const QString& icon, const QString& text, const QString& right,
                        const std::function<void()>& run);
    void addExportAndPrint(const QString& title, const QString& right = {});
    void addColumnsCommand();
    void addExit();
    // Tells how it went; success only when the user himself asked for the save.
    bool saveBy(const std::function<void()>& save, bool silently = false);

    void withAllRows(bool isImported, const std::function<void(const DataGrid&)>& use);

    virtual bool hasUnsavedChanges() const { return false; }
    // Before the rows are read anew; false when he wanted them saved and they can't be.
    virtual bool offerSaving() { return true; }
    void closeEvent(QCloseEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;

    Pager* pages = nullptr; // of a list that is read page by page
    QString limits;         // of the rows, for paper
    CommandBar* const commands;
    DataGrid* const grid;
    QVBoxLayout* const column; // begins with the commands
};

// Rows that the user ticks.
GridColumn markColumn(const QString& field = "XZ_FLAG");
void markAll(Dataset& rows, bool marked, const QString& field = "XZ_FLAG");
QWidget* markButtons(Dataset& rows, const QString& field = "XZ_FLAG");

void inform(QWidget* owner, const QString& text);
// Controls side by side, at the left; null takes the room that is left.
QWidget* rowOf(const QList<QWidget*>& widgets);
// One above the other; the one that `stretches` takes the room that is left.
QWidget* columnOf(const QList<QWidget*>& widgets, QWidget* stretches);
QWidget* namedButton(const QString& name, const QString& text, const std::function<void()>& run);
