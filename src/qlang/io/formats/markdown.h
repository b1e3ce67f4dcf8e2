// Markdown as a table of its blocks, and as XHTML.
#pragma once

void q_md_register(); // the natives of .md
