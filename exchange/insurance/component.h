#pragma once
#include "core/device/library.h"

#include <optional>

// The insurance centre's component: a library "yinhai.hb.interface.so" in the data folder, with these
// functions. All texts are GBK; those it answers are its own and last until it is called again. A negative
// answer is a refusal, with its reason in the message.
//
//     int yh_interface_init(const char** message);
//     int yh_interface_call(const char* function, const char* input, const char** sequence,
//                           const char** validation, const char** output, const char** message);
//     int yh_interface_confirm(const char* sequence, const char* validation, const char** message);
//     int yh_interface_cancel(const char* sequence, const char** message);
//     int yh_interface_getuncertaintytrade(const char* day, const char** output, const char** message);
//     int yh_interface_destroy();
class InsuranceComponent {
public:
    ~InsuranceComponent();

    // Each of the others does it when it is needed. What failed is tried again the next time.
    void open();
    QString subCentre(); // code of the insurance's branch, which goes with every request

    struct Answer {
        QString sequence, validation, output;
    };
    Answer call(const QString& function, const QString& input);
    void confirm(const QString& sequence, const QString& validation);
    void cancel(const QString& sequence);
    QString uncertainTrades(const QString& day);

private:
    std::optional<DeviceLibrary> library_;
    bool ready_ = false;
    QString subCentre_;
};
