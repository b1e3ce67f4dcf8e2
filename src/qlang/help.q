/ What the program says about itself.

.help.flags:(
  "-c lines columns      the console's size; tables are cut to it (\\c)";
  "-C lines columns      the size of HTTP displays (\\C)";
  "-classic              tables in the classic style (\\classic)";
  "-e 0|1|2              errors of requests: answered, suspended, or traced here (\\e)";
  "-eval text            q text to run after the script";
  "-eval-before text     q text to run before the script";
  "-g 0|1                collect free memory after every statement (\\g)";
  "-o N                  offset from UTC in hours, or minutes above 23 (\\o)";
  "-p [rp,][host:]port   listen for connections; lo/hi is a range, 0W any port (\\p)";
  "-P N                  digits shown of a float, 0 to 17 (\\P)";
  "-q                    quiet: no banner, no prompt";
  "-s N                  threads that help with large vectors (\\s)";
  "-S N                  seed of random numbers (\\S)";
  "-t N                  call .z.ts every N milliseconds (\\t)";
  "-T N                  client timeout in seconds (\\T)";
  "-W N                  the day that weeks begin on (\\W)";
  "-z 0|1                dates are read as month/day or day/month (\\z)");

.help.usage:{-1 enlist["usage: q [file] [-option [parameters] ...]"],"  ",/:.help.flags;};
