/ In square kilometres
.stadt.größe:{[城市]x}
/ 北京 北京 北京 北京 北京 北京 北京 北京 北京 北京 北京 北京 北京 北京
.stadt.城市:{x}
