// The standard library: scripts stored in the program, each with a namespace that is loaded when a name
// in it is first used. A file `vl/NAME.q` in the working folder or under QHOME takes a stored script's place.
#pragma once

#include <string>

#include "mem/error.h"

void q_vl_start();         // from now on a name can load its library
void q_vl_help_register(); // what loads the help about the program's own words
void q_vl_reset();
void q_vl_path_changed(); // files may be found now that were not before

failure q_vl_load_file(const std::string& path, const std::string& file); // the standard library
