/*
 * Keeps documents in the database and hands them to other programs for reading: adding stores a
 * file's name and bytes, opening writes the bytes to a local folder and starts the program for
 * them. The list itself selects no contents.
 */
#include "core/rules/context.h"
#include "gsp/registers/library.h"
#include "gsp/registers/registers.h"

#include <QDesktopServices>
#include <QDir>
#include <QFileDialog>
#include <QSaveFile>

static QVariant addDocument(QWidget* owner) {
    const QString path = QFileDialog::getOpenFileName(owner, "选择文件", {}, "所有文件(*.*)");
    // Cancelled: an invalid value instead of an ID.
    if (path.isEmpty())
        return {};
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly))
        throw Failure("不能读取文件[" + path + "]：" + file.errorString());
    return storeDocument(QFileInfo(path).fileName(), file.readAll());
}

static void openDocument(QWidget*, Dataset& documents) {
    const RowView document = documents.current();
    const QByteArray content = documentContent(document.value("ID"));
    if (content.isEmpty())
        return;
    // The name comes from the database: only its last part may name a file.
    const QString folder = FormDM->DataFolder + "/Document/";
    QDir().mkpath(folder);
    QSaveFile file(folder + QFileInfo(document.text("DocName")).fileName());
    // QSaveFile replaces the target only on commit, so a failed write leaves an earlier copy of
    // the same name whole.
    if (!file.open(QIODevice::WriteOnly) || file.write(content) < 0 || !file.commit())
        throw Failure("不能保存文件[" + file.fileName() + "]：" + file.errorString());
    // The file is already written by now, so the message can tell where it lies.
    if (!QDesktopServices::openUrl(QUrl::fromLocalFile(file.fileName())))
        throw Failure("没有能打开[" + document.text("DocName") + "]的程序！文件保存在：" + file.fileName());
}

const QualityListKind documentLibrary = {
    .name = "TFormGSP_Doc",
    .caption = "GSP常用文档",
    .table = "GSP_DOC",
    .columns = {GridColumn{.field = "DocName", .width = 420}, "Author", moment("CreateTime")},
    .department = {},
    .select = "select ID, DocName, Author, CreateTime from GSP_DOC",
    .searchesAtOnce = true,
    .found = {"DocName", "Author"},
    .add = addDocument,
    .edit = openDocument,
    .remove = [](const RowView& document) { removeDocument(document.value("ID")); },
    .editText = "阅览[&M]",
    .removalQuestion = "您确信要删除当前行文件吗?",
};
