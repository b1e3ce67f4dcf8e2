one
two

three