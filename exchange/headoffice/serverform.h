#pragma once
#include "core/data/database.h"

#include <QDialog>

class TFormZT_JK_Database : public QDialog {
public:
    explicit TFormZT_JK_Database(QWidget* parent = nullptr);
};

// The window stays painted while a server is waited for. A Failure tells the user why there is no connection.
std::unique_ptr<Database> ConnectHeadOffice();
