/ .pkg: loads every script below some folders, then runs what each namespace has to begin with.

/ Writes a line of the log with the time
.pkg.lg:{1 string[.z.t],$[.Q.qt x;"\r\n";"  "],$[10h=type x;x;.Q.s x],"\n";x}

/ The functions of a namespace whose names match
/ @eg .pkg.findFuncs[`.pkg;"f*";0b]
.pkg.findFuncs:{[ns;pattern;always]
  found:{` sv x,y}[ns]each f where(f:system"f ",string ns)like pattern;
  if[always|0<count found;.pkg.lg string[ns]," ",pattern," found: ",-3!found];
  found}

/ Runs a function by its name
.pkg.run:{[name]
  .pkg.lg"Running func:",string name;
  @[get name;(::);{.pkg.lg"setUpError",x;'x}]}

.pkg.i.load:{[file]
  -1"Loading ",file;
  @[system;"l ",file;{[file;error]-1"Failed to load ",file," Error:",error;'error}file];}

/ Loads the scripts below these folders. Answers their files
.pkg.loadQFilesIn:{[folders]
  files:raze{[folder]
    folder:.path.string folder;
    (folder,"/"),/:(.fs.walk[folder;"*.q"],.fs.walk[folder;"*.k"])}each(),folders;
  .pkg.i.load each files;
  hsym`$files}

/ The same, and then each function of a root namespace whose name begins with init
/ @eg .pkg.loadq`:src`:lib
.pkg.loadq:{[folders]
  files:.pkg.loadQFilesIn folders;
  spaces:{` sv`,x}each key[`]except``q`Q`h`j`o;
  .pkg.run each(raze .pkg.findFuncs[;"init*";0b]each spaces)except`.termbox.init; / that takes the terminal
  files}
