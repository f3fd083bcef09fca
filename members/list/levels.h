/*
 * Declares two entry points, each given the widget that owns what it shows.
 */
#pragma once

class QWidget;

void showLevels(QWidget* owner);     // TFormZL_HYJB
void showTopUpTypes(QWidget* owner); // TFormZL_CZLX
