#pragma once

void registerGspWindows(); // the registers of the menu "GSP管理"
