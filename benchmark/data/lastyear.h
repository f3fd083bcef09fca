#pragma once

class Database;

// What the last year has besides sales: daily deliveries with their orders and payments, returns, and the
// vouchers of it all. Made from the stored receipts and sales, and the generator's tables bench_day,
// bench_receipt and bench_sale.
void addLastYear(Database& database);
