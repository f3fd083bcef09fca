/*
 * Holds the selectable devices and ports as constant text. The names are compared literally
 * elsewhere, as by open() for card readers, baudRateOf() for displays and OpenCashDrawer() for
 * "指令" and "驱动", so a change of spelling must be made there too.
 */
#pragma once

// What the settings offer for the devices of a counter, separated by "|".

inline constexpr char cashDrawerPorts[] =
    "LPT1|LPT2|LPT3|COM1|COM2|COM3|COM4|COM5|COM6|USB1|USB2|USB3|指令|驱动";
// A rate added here must also be known to speedOf() in port.cpp.
inline constexpr char cashDrawerRates[] = "1800|4800|9600|19200";
// kickBytes() drops the number and colon before each signal.
inline constexpr char cashDrawerKicks[] =
    "01:chr(27)+'p'+chr(7)|02:Chr(27)+'p'+Chr(0)+Chr(17)+Chr(8)|03:Chr(27)+'p'+Chr(0)+Chr(5)+Chr(255)|"
    "04:Chr(27)+'p'+Chr(0)+Chr(50)+Chr(200)|05:Chr(27)+'p'+Chr(0)+Chr(60)+Chr(255)|"
    "06:Chr(27)+'p'+Chr(0)+Chr(60)+Chr(240)|07:Chr(27)+'p'+Chr(0)+Chr(100)+Chr(150)";

inline constexpr char customerDisplays[] = "HK-VC110|VT-LED8CV|DIY PD-LED8|LANPOS IC-851";
inline constexpr char customerDisplayPorts[] = "COM1|COM2|COM3|COM4|COM5|COM6|COM7|COM8";

inline constexpr char cardReaders[] = "HCE300|YLE300|YLE4442|JBC2900|DKQ-116D|DKQ-A16D|URF-R330|SURE_7AS";
// portNumber() turns "USB" into 0.
inline constexpr char cardReaderPorts[] = "COM1|COM2|COM3|COM4|COM5|COM6|COM7|COM8|USB";

inline constexpr char captureDevices[] =
    "普通摄像头|远程审方专用高拍仪(1)|远程审方专用高拍仪(2)|远程审方专用高拍仪(3)";
inline constexpr char fingerprintReaders[] = "设备(1)|设备(2)";
