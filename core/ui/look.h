#pragma once
class QApplication;

// Style, colours, spacing, font, icons and standard texts of both programs. Called once, before any window.
void applyLook(QApplication& application);
