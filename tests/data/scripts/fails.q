x:1
\d .left
y:2
z:1+`a
x:2
