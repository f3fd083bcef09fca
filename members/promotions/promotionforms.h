/*
 * Lets callers open the promotion windows without including their classes.
 */
#pragma once

class QWidget;

QWidget* promotionManager(QWidget* parent); // TFormZpcxManager
void editSchemes(QWidget* owner);           // TFormZL_ZPCX
void editStoreDiscount(QWidget* owner);     // TFormZpcx_All
