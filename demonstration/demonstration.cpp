/*
 * Builds a Story from the base, alone or followed by the registered chapters, and plays it.
 */
#include "demonstration/demonstration.h"

#include "demonstration/base/base.h"

void makeDemonstrationBase() {
    Story story;
    story.add("base", tellBase);
    story.play();
}

void makeDemonstration() {
    Story story;
    story.add("base", tellBase);
    for (const auto& [name, tell] : Chapter::all())
        story.add(name, tell);
    story.play();
}
