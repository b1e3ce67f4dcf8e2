"""screen.py LINES COLUMNS < BYTES: what a terminal shows that was sent them, by a library that knows how wide characters are.
Before each row stand the columns of its bars, since they can't be counted in the text; behind all, the cursor's place."""
import sys
import pyte
from wcwidth import wcwidth


class Screen(pyte.Screen):
    def draw(self, data):
        # Real terminals go on behind a mark, and give a wide character a whole row where the last column is too narrow.
        for character in data:
            if wcwidth(character) == 2 and self.cursor.x == self.columns - 1:
                self.cursor.x += 1
            super().draw(character)


lines, columns = int(sys.argv[1]), int(sys.argv[2])
screen = Screen(columns, lines)
pyte.ByteStream(screen).feed(sys.stdin.buffer.read())
for y in range(screen.cursor.y + 1):
    row = [screen.buffer[y][x].data for x in range(columns)]
    bars = ' '.join(str(x) for x in range(columns) if row[x] == '|')
    print(bars + ': ' + ''.join(row).rstrip())
print('cursor at', screen.cursor.x)
