/ Comments, blank lines and block comments within a statement do not end it.
a:1
  +2

/ a comment in the way
  +3

/
a:99
 anything at all (((
\
b:{[x]
  y:x*2;

  / inside the function
  y+1
  }
text:"one
  two"
c:b 4; d:c	
0N!(a;c);
a+c
\d .inner
e:5
\
what follows a lone backslash is never read (((
