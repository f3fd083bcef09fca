#pragma once

// Puts the goods of a new demonstration pharmacy into stock, by receipts of the past months.
void postDemonstrationReceipts();
