/*
 * Stores, reads and deletes files as rows of GSP_DOC, with changes wrapped in a write transaction.
 */
#include "gsp/registers/library.h"

#include "core/rules/context.h"

QVariant storeDocument(const QString& name, const QByteArray& content) {
    // Filled inside the transaction through the captured reference and returned after it. The
    // insert answers the new key itself, so no second query has to guess it.
    QVariant id;
    FormDM->MainConnection->write([&](Transaction& transaction) {
        id = transaction.database().value(
            "insert into GSP_DOC (DocName, Author, CreateTime, Content) values (?, ?, ?, ?) returning ID",
            {name, FormDM->UserName, transaction.database().now(), content});
    });
    return id;
}

QByteArray documentContent(const QVariant& id) {
    return FormDM->MainConnection->value("select Content from GSP_DOC where ID = ?", {id}).toByteArray();
}

void removeDocument(const QVariant& id) {
    FormDM->MainConnection->write([&](Transaction& transaction) {
        transaction.database().execute("delete from GSP_DOC where ID = ?", {id});
    });
}
