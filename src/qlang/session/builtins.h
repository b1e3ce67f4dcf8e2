// The words and natives that every program starts with.
#pragma once

void q_builtins_register(); // binds them, and the natives of the dotted namespaces
