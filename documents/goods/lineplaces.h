#pragma once
#include "documents/asker.h"

// Where the drugs of a document lie: storehouses and shelves of the department whose stock it uses.
class LinePlaces {
public:
    void setDepartment(const QString& department);
    // Serves all lines; without one, each line names its own.
    const CodeName& storehouse() const { return storehouse_; }
    bool hasStorehouse() const { return !storehouse_.code.isEmpty(); }

    // The department's own storehouse with this code.
    std::optional<CodeName> find(const QString& code) const;
    // Gives a line what it lacks: the storehouse for the drug's storage condition, or else the former one,
    // and a shelf.
    void complete(const Row& line, const QString& former = {});
    void put(const Row& line, const CodeName& storehouse);
    // The same for a typed code; one that the department doesn't have is chosen from a list. False when the
    // user cancelled.
    bool enter(const Row& line, const QString& code, Asker& asker);
    void moveAll(Dataset& lines) const; // after another department was chosen

private:
    QString department_;
    CodeName storehouse_, last_;
};
