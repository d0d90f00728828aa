// The sizes that a drag gives the file column and its history. Both are measured from the layout's far edge.
const between = (least: number, wanted: number, most: number) => Math.round(Math.max(least, Math.min(wanted, most)))

export const listWidthAt = (pointerX: number, layout: { right: number; width: number }) =>
  between(180, layout.right - pointerX, Math.min(420, layout.width * 0.55))

export const historyHeightAt = (pointerY: number, layout: { bottom: number; height: number }) =>
  between(160, layout.bottom - pointerY, layout.height * 0.65)
