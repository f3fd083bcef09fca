#pragma once

class QWidget;

QWidget* memberWindow(QWidget* parent); // TFormHY
void showMembersAtTill(QWidget* owner); // TFormHY_POS
