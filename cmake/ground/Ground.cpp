// Gives the headers compiled beforehand a target to belong to.
void ground();
void ground() {}
