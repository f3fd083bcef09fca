/*
 * Loads a maker's library from the data folder and looks up its functions, with the same refusal
 * for either failure.
 */
#include "core/device/library.h"

#include "core/data/failure.h"
#include "core/rules/context.h"

#include <QLibrary>

DeviceLibrary::DeviceLibrary(const QString& file, const QString& refusal)
    : path_(FormDM->DataFolder + "/" + file), refusal_(refusal) {
    // Destroying a QLibrary doesn't unload the library, so a temporary one is enough here and in
    // resolve().
    if (!QLibrary(path_).load())
        throw Failure(refusal_);
}

QFunctionPointer DeviceLibrary::resolve(const char* function) const {
    const QFunctionPointer address = QLibrary(path_).resolve(function);
    if (!address)
        throw Failure(refusal_);
    return address;
}
