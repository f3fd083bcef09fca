#pragma once
#include "core/ui/datagrid.h"
#include "masterdata/records/codetables.h"

class CommandBar;
class QTabBar;
class QTreeWidget;
class QTreeWidgetItem;

// Edits a small table of codes in its grid; a tree of codes has its places at the left. Which table it is,
// its rows know.
class CodeTableForm : public QWidget {
    Q_OBJECT
public:
    CodeTableForm(std::unique_ptr<CodeRows> rows, const QList<GridColumn>& columns, const QString& key,
                  QWidget* parent = nullptr);

    CodeRows& rows() { return *rows_; }
    DataGrid* grid() const { return grid_; }
    CommandBar* commands() const { return commands_; }

    void openRoot(int index); // of a tree
    // Called for another place in the tree, before its rows are shown.
    std::function<void(const CodeNode&)> placeChanged;

    void add();
    void remove();
    bool mayShareNames();
    void save();
    void import();
    // These ask about what isn't saved: whether to save it, or whether to drop it. False when the user stays.
    bool mayLeave();
    bool mayClose();

protected:
    void closeEvent(QCloseEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;

private:
    void makeCommands();
    QWidget* makeTabs();
    QWidget* makeTree();
    void loadChildren(QTreeWidgetItem* item);
    void renewChildren(QTreeWidgetItem* place); // once they are saved
    void enterPlace();
    void expectNew();
    void step(int direction);

    std::unique_ptr<CodeRows> rows_;
    CommandBar* commands_;
    DataGrid* grid_;
    QTabBar* tabs_ = nullptr;
    int root_ = 0;
    QTreeWidget* tree_ = nullptr;
    QTreeWidgetItem* place_ = nullptr;
};

// For a table that is kept from within another window.
void showInDialog(QWidget* owner, CodeTableForm& form);
