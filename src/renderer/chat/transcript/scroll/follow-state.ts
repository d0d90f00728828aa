// Whether the transcript sticks to its end, decided from one scroll position to the next.

export interface ScrollPosition {
  offset: number
  /** The largest offset there is. */
  end: number
}

export interface FollowState extends ScrollPosition {
  stuck: boolean
  showScrollDown: boolean
}

const STICK_DISTANCE = 2
const SHOW_DISTANCE = 96
const HIDE_DISTANCE = 48

export const atEnd: FollowState = { offset: 0, end: 0, stuck: true, showScrollDown: false }

/**
 * Only a move upwards lets go of the end. The distance alone cannot tell: an answer may grow between a scroll and its
 * event, and rows that turn out shorter than estimated lower the offset by themselves.
 */
export function followScroll(last: FollowState, { offset, end }: ScrollPosition): FollowState {
  const distance = end - offset
  const movedUp = last.offset - offset > Math.max(0, last.end - end)
  const stuck = distance <= STICK_DISTANCE ? last.stuck || !movedUp : last.stuck && !movedUp
  const showScrollDown = !stuck && distance > (last.showScrollDown ? HIDE_DISTANCE : SHOW_DISTANCE)
  return { offset, end, stuck, showScrollDown }
}
