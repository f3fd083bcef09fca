#pragma once

class QWidget;
class RowView;

QWidget* memberWindow(QWidget* parent); // TFormHY
void showMembersAtTill(QWidget* owner); // TFormHY_POS
// Asks about a new member who is known under another code.
bool mayRegister(QWidget* owner, const RowView& member);
