/** Which way an item steps so that the dragged item's place closes and the gap opens at the preview. */

/**
 * Answers −1, 0 or 1 places. `dragged` is the dragged item's index here, −1 when it comes from elsewhere; `preview`
 * is the gap's position here, absent when the gap is elsewhere or nowhere.
 */
export function placesToShift(index: number, dragged: number, preview: number | undefined): number {
  if (index === dragged) return 0
  const closed = dragged !== -1 && index > dragged ? index - 1 : index
  const opened = preview !== undefined && closed >= preview ? closed + 1 : closed
  return opened - index
}
