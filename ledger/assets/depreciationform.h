/*
 * Declares two entry points, one handing back a window and one working for an owner widget.
 */
#pragma once

class QWidget;

QWidget* depreciationWindow(QWidget* parent); // TFormFA_Depreciation
void enterWorkVolumes(QWidget* owner);        // TFormFA_InputWork
