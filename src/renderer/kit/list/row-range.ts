/** Which rows of a list with known row heights are worth drawing. */

const DRAWN_WHOLE = 200
/** Pixels drawn beyond both edges, so that scrolling and the Tab key find the next rows ready. */
const MARGIN = 240

/** The top of every row, and after them the height of the whole list. */
export function rowOffsets<Item>(items: readonly Item[], heightOf: (item: Item) => number): number[] {
  const offsets = [0]
  let top = 0
  for (const item of items) {
    top += heightOf(item)
    offsets.push(top)
  }
  return offsets
}

export function drawnRows(offsets: readonly number[], scrollTop: number, height: number): number[] {
  const count = offsets.length - 1
  // A list that has just shrunk is still reported at its old position.
  const top = Math.min(scrollTop, offsets[count]! - height)
  const [first, last] =
    count > DRAWN_WHOLE ? [rowAt(offsets, top - MARGIN), rowAt(offsets, top + height + MARGIN)] : [0, count - 1]
  return Array.from({ length: last - first + 1 }, (_, index) => first + index)
}

function rowAt(offsets: readonly number[], position: number) {
  let [low, high] = [0, offsets.length - 2]
  while (low < high) {
    const middle = Math.ceil((low + high) / 2)
    if (offsets[middle]! <= position) low = middle
    else high = middle - 1
  }
  return low
}
