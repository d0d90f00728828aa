// Finds which lines of one list stand for which of another.

/** From one list of lines to another. Lines `from` to `end` of the first stand where `to` to `toEnd` do in the second. */
export interface Piece {
  readonly from: number
  readonly end: number
  readonly to: number
  readonly toEnd: number
}

/** The longest common sequence of larger lists would cost more than it tells. */
const MOST_COMPARISONS = 4_000_000

/** The numbers of equal lines in both lists, in order. */
const findEqual = (a: ReadonlyArray<string>, b: ReadonlyArray<string>) => {
  const shorter = Math.min(a.length, b.length)
  let head = 0
  while (head < shorter && a[head] === b[head]) head++
  let tail = 0
  while (tail < shorter - head && a.at(-1 - tail) === b.at(-1 - tail)) tail++

  const equal = Array.from({ length: head }, (_, index) => [index, index] as const)
  const [rows, columns] = [a.length - head - tail, b.length - head - tail]
  if (rows * columns <= MOST_COMPARISONS) {
    const width = columns + 1
    const lengths = new Uint16Array((rows + 1) * width)
    for (let row = rows - 1; row >= 0; row--) {
      for (let column = columns - 1; column >= 0; column--) {
        const at = row * width + column
        lengths[at] =
          a[head + row] === b[head + column]
            ? lengths[at + width + 1]! + 1
            : Math.max(lengths[at + width]!, lengths[at + 1]!)
      }
    }
    for (let [row, column] = [0, 0]; row < rows && column < columns; ) {
      const at = row * width + column
      if (a[head + row] === b[head + column]) equal.push([head + row++, head + column++])
      else if (lengths[at + width]! >= lengths[at + 1]!) row++
      else column++
    }
  }
  for (let left = tail; left > 0; left--) equal.push([a.length - left, b.length - left])
  return equal
}

/** Cuts two lists into pieces that stand for each other, line by line where there are as many. */
export const pieces = (a: ReadonlyArray<string>, b: ReadonlyArray<string>) => {
  const result: Array<Piece> = []
  let [from, to] = [0, 0]
  for (const [nextFrom, nextTo] of [...findEqual(a, b), [a.length, b.length] as const]) {
    if (nextFrom - from === nextTo - to) while (from < nextFrom) result.push(piece(from++, to++))
    else result.push({ from, end: nextFrom, to, toEnd: nextTo })
    if (nextFrom < a.length && nextTo < b.length) result.push(piece(nextFrom, nextTo))
    ;[from, to] = [nextFrom + 1, nextTo + 1]
  }
  return result
}

const piece = (from: number, to: number): Piece => ({ from, end: from + 1, to, toEnd: to + 1 })
