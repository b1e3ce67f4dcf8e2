/ .geo: distances on a plane
/ @since 1.2

/ The length of a way

/ Between two points
/ @param a a pair of numbers
/ @param b another,
/ as far as needed
/ @return a float
.geo.distance:{[a;b]sqrt sum d*d:a-b};.geo.after:1

/ what this assigns belongs to the function, what it is given to does not
.geo.set:{[x]`.geo.inner set x};
.geo.result:.geo.set 5;

/ far away

.geo.plain:1;
/ by a continuation
.geo.long:1+
  / inside
  2;
/ nothing is defined here
1+1;
.geo.late:3;
