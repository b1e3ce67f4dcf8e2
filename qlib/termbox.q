/ .termbox: the terminal as a grid of cells, for programs that draw on the whole screen and read keys and the mouse:
/ .termbox.init[], draw, .termbox.present[], ask for events, .termbox.shutdown[]. An error gives the terminal back.

.vl.load_natives`termbox

/ A colour of 24 bits
/ @eg .termbox.rgb[255;160;122]
.termbox.rgb:{[r;g;b]512+1024*b+256*g+256*r}

/ Colours by name, for the styles of characters and of what is behind them
.termbox.color:`default`black`red`green`yellow`blue`magenta`cyan`white!til 9
.termbox.color,:`bright_black`bright_red`bright_green`bright_yellow`bright_blue`bright_magenta`bright_cyan`bright_white!9+til 8
.termbox.color[`sunvel]:.termbox.rgb[255;160;122]
/ Added to the style of a character
.termbox.attribute:`bold`underline`reverse`italic`blink`dim!"j"$2 xexp 40+til 6
/ For .termbox.set_input_mode
.termbox.input:`esc`alt`mouse!1 2 4
/ For .termbox.set_output_mode
.termbox.output:`mono`normal`color256`truecolor!til 4

/ Takes the terminal. With (input file;output file;width;height), works on files
.termbox.init:{$[(::)~x;.termbox.i.init[];.termbox.i.init . x]}
/ Gives it back
.termbox.shutdown:{[].termbox.i.shutdown[]}

/ Columns of the screen
.termbox.width:{[]first .termbox.i.size[]}
/ Rows of the screen
.termbox.height:{[]last .termbox.i.size[]}
/ Makes every cell blank
.termbox.clear:{[].termbox.i.clear[]}
/ Shows what was drawn since the last time
.termbox.present:{[].termbox.i.present[]}
/ The next present sends every cell
.termbox.invalidate:{[].termbox.i.invalidate[]}
/ Where the cursor stands: column, row
.termbox.set_cursor:{[x;y].termbox.i.set_cursor[x;y]}
/ Shows no cursor
.termbox.hide_cursor:{[].termbox.i.set_cursor[-1;-1]}

/ One cell: column, row, character, style of the character, style behind it. Styles add up
/ @eg .termbox.set_cell[0;0;"x";.termbox.color.red+.termbox.attribute.bold;.termbox.color.default]
.termbox.set_cell:{[x;y;ch;fg;bg].termbox.i.set_cell[x;y;ch;fg;bg]}
/ Many cells: each argument one for all, or one for each
.termbox.set_cells:{[x;y;ch;fg;bg].termbox.i.set_cells[x;y;ch;fg;bg]}
/ A text: column, row, styles, text; then if wanted a width and `left`right`centre
/ @eg .termbox.print[0;0;.termbox.color.green;0;"hello";20;`centre]
.termbox.print:.termbox.i.print
/ Rows of text from the top left corner; then if wanted their styles
.termbox.show:.termbox.i.show
/ What was drawn, as a table
.termbox.cells:{[].termbox.i.cells[]}

/ The next event, waiting for it at most so many milliseconds
/ @eg .termbox.peek_event 100
.termbox.peek_event:{[ms].termbox.i.peek_event ms}
/ The next event, however long it takes
.termbox.poll_event:{[].termbox.i.peek_event -1}
/ A table of the events that have come, waiting for the first at most so many milliseconds
.termbox.events:{[ms].termbox.i.events ms}
/ A sum of .termbox.input; answers the one before
.termbox.set_input_mode:{[mode].termbox.i.set_input_mode mode}
/ One of .termbox.output; answers the one before
.termbox.set_output_mode:{[mode].termbox.i.set_output_mode mode}
/ Whether the terminal shows colours of 24 bits
.termbox.has_truecolor:{[].termbox.i.has_truecolor[]}

/ Milliseconds since the start
.termbox.clock:{[].termbox.i.clock[]}
/ Lines of at most so many columns
/ @eg .termbox.wrap[10;"the quick brown fox jumps"]
.termbox.wrap:{[width;text].termbox.i.wrap[width;text]}
/ Rings the bell: a tone in Hz, milliseconds
.termbox.beep:{[hz;ms].termbox.i.beep[hz;ms]}
