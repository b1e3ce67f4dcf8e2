#pragma once

#include "mem/ref.h"

ref q_xml_text(tal_t* text); // `.Q.c.xml`: as it can stand in XML; characters that it can't hold are U+FFFD
