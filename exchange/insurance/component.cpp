/*
 * Wraps the insurance centre's C library: loads it, starts it at the first need, and translates
 * between QString and GBK. Each request goes through open() and then orRefuse(), which turns a
 * negative answer into a Failure with the library's own message. Answers are copied into QStrings
 * before anything else is called.
 */
#include "exchange/insurance/component.h"

#include "core/data/failure.h"
#include "core/rules/context.h"

#include <QSettings>
#include <QStringConverter>

namespace {

QByteArray toGbk(const QString& text) {
    return QStringEncoder("GBK").encode(text);
}
QString fromGbk(const char* text) {
    // The library may leave a pointer unset; null then counts as an empty text.
    return QStringDecoder("GBK").decode(QByteArrayView(text ? text : ""));
}

// The message starts as null, so a refusal without a reason still gives a Failure with the
// caller's text alone.
void orRefuse(const QString& refusal, const std::function<int(const char** message)>& call) {
    const char* message = nullptr;
    if (call(&message) < 0)
        throw Failure(refusal + fromGbk(message));
}

} // namespace

InsuranceComponent::~InsuranceComponent() {
    if (library_)
        library_->call("yh_interface_destroy");
}

void InsuranceComponent::open() {
    // Asked first, so that a missing branch code is reported before the library is loaded.
    subCentre();
    if (!library_)
        library_.emplace("yinhai.hb.interface.so", "打开医保接口失败！");
    if (ready_)
        return;
    orRefuse("医保接口初始化失败!",
             [&](const char** message) { return library_->call("yh_interface_init", message); });
    // Reached only if the start succeeded. After a refusal the library stays loaded, and the next
    // call repeats just the start.
    ready_ = true;
}

QString InsuranceComponent::subCentre() {
    if (subCentre_.isEmpty()) {
        // "4201 武汉市": what stands before the blank
        const QString text = QSettings(FormDM->DataFolder + "/yhinterface.ini", QSettings::IniFormat)
                                 .value("readcard/ls_yab003_cb")
                                 .toStringList()
                                 .join(',');
        // For "4201 武汉市" the blank is at 4, which leaves "4201". Without a blank -1 becomes 0, the
        // code stays empty and is refused below.
        subCentre_ = text.left(std::max<qsizetype>(0, text.indexOf(' ')));
    }
    if (subCentre_.isEmpty())
        throw Failure("读取医保分中心失败!");
    return subCentre_;
}

InsuranceComponent::Answer InsuranceComponent::call(const QString& function, const QString& input) {
    open();
    const char *sequence = nullptr, *validation = nullptr, *output = nullptr;
    orRefuse("业务方法调用失败!", [&](const char** message) {
        // The GBK texts are temporaries that last until the end of this statement, and so through
        // the call. Kept pointers to them would dangle.
        return library_->call("yh_interface_call", toGbk(function).constData(), toGbk(input).constData(),
                              &sequence, &validation, &output, message);
    });
    return {fromGbk(sequence), fromGbk(validation), fromGbk(output)};
}

void InsuranceComponent::confirm(const QString& sequence, const QString& validation) {
    open();
    orRefuse({}, [&](const char** message) {
        return library_->call("yh_interface_confirm", toGbk(sequence).constData(),
                              toGbk(validation).constData(), message);
    });
}

void InsuranceComponent::cancel(const QString& sequence) {
    open();
    orRefuse({}, [&](const char** message) {
        return library_->call("yh_interface_cancel", toGbk(sequence).constData(), message);
    });
}

QString InsuranceComponent::uncertainTrades(const QString& day) {
    open();
    const char* output = nullptr;
    orRefuse("查询不确定交易失败!", [&](const char** message) {
        return library_->call("yh_interface_getuncertaintytrade", toGbk(day).constData(), &output, message);
    });
    return fromGbk(output);
}
