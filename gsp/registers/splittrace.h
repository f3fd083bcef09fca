#pragma once
#include "core/data/dataset.h"

// An unpacked batch and its sales up to the one that sold it out. Without an unpacking: the columns alone.
Dataset traceSplitSales(const RowView& unpacking);
