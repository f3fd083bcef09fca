#pragma once
#include <QString>

// A maker's library in the data folder, loaded by its file name when it is first needed and kept from then
// on.
class DeviceLibrary {
public:
    // Without the library, or one of the functions called, it is a Failure with the given text.
    DeviceLibrary(const QString& file, const QString& refusal);

    // The arguments must have exactly the types that the function takes. It answers a number.
    template <class... Arguments> int call(const char* function, Arguments... arguments) const {
        return answer<int>(function, arguments...);
    }
    template <class Result, class... Arguments>
    Result answer(const char* function, Arguments... arguments) const {
        return reinterpret_cast<Result (*)(Arguments...)>(resolve(function))(arguments...);
    }

private:
    QFunctionPointer resolve(const char* function) const;

    QString path_, refusal_;
};
