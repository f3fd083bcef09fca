/*
 * Declares the call that enters the report windows in the registry.
 */
#pragma once

void registerReportWindows();
