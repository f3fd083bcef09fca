#pragma once

class QString;
class QWidget;

// After a refused command the cursor stands on what the refusal names, so that what is typed next corrects
// it: "请先填写[批号]！" on the box or in the column with this caption, "登录名称[li]已被使用！" likewise. It
// stays where it is when the window has no such place, or several. A refused entry keeps it, for typing is no
// command.
void noteRefusal(const QString& text, bool asked = false); // shown, or asked and answered with no
void forgetRefusal();              // a command begins, or its window has led him itself
void leadToRefused(QWidget* from); // the command of this button or window has ended
