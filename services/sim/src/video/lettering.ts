/** Letters of 5 by 7 points: seven rows, each a number in base 32. */
const LETTERS: Record<string, string> = Object.fromEntries(
  `Aehhvhhh Buhhuhhu Cehggghe Duhhhhhu Evggvggv Fvggvggg Gehgnhhf Hhhhvhhh Ie44444e J72222ic Khikokih Lggggggv
   Mhrllhhh Nhpljhhh Oehhhhhe Puhhuggg Qehhhlid Ruhhukih Sfgge11u Tv444444 Uhhhhhhe Vhhhhha4 Whhhllrh Xhha4ahh
   Yhha4444 Zv1248gv 0ehjlphe 14c4444e 2eh168gv 3eh161he 426aiv22 5vgu11he 668guhhe 7v124888 8ehhehhe 9ehhf12c
   -000v000 :0400040`
    .split(/\s+/)
    .map((letter) => [letter[0], letter.slice(1)]),
);

/** Calls `dot` for every point of a text, with its column and row. Letters it doesn't know stay blank. */
export function eachDot(text: string, dot: (column: number, row: number) => void): void {
  for (const [index, letter] of [...text.toUpperCase()].entries()) {
    for (const [row, digit] of [...(LETTERS[letter] ?? '')].entries()) {
      const points = Number.parseInt(digit, 32);
      for (let column = 0; column < 5; column++) if (points & (16 >> column)) dot(index * 6 + column, row);
    }
  }
}
