// The width of the tree column.
export const MIN_TREE_WIDTH = 220
const MAX_TREE_WIDTH = 360
const LARGEST_SHARE = 0.52

export function treeWidthAt(pointerX: number, container: { right: number; width: number }) {
  const wanted = Math.min(container.right - pointerX, container.width * LARGEST_SHARE, MAX_TREE_WIDTH)
  // The minimum wins over the share: a container 400 wide allows 208, yet the column gets 220.
  return Math.max(MIN_TREE_WIDTH, Math.round(wanted))
}
