// The language components that stand above the framework.
#pragma once

// Makes them known to the component manager; further calls change nothing.
void FynRegisterComponents();
