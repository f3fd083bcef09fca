#pragma once
#include "masterdata/pickers/capture.h"

// The document camera of a kind, 1 to 3, through its maker's library; a Failure without that. Some paint
// their live picture into the panel themselves.
std::unique_ptr<Camera> documentCamera(int kind, QWidget* panel);
