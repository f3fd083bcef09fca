#pragma once

class RowView;

// The quality manager answers for who may sell to the pharmacy: for what he has seen of him.
void approveSalesperson(const RowView& seen, bool approved);
