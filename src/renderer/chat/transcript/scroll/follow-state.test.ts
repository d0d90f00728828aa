/*
 * Feeds `followScroll` one step per case, from a transcript resting at its end at 1000 px, and
 * checks whether it still follows and whether the button shows.
 */
import { expect, test } from "vitest"
import { atEnd, type FollowState, followScroll } from "./follow-state.ts"

test.for<[string, Partial<FollowState>, offset: number, end: number, stuck: boolean, button: boolean]>([
  ["the answer grew before the scroll was told", {}, 1000, 1300, true, false],
  ["rows above turned out shorter while it grew", {}, 900, 900, true, false],
  ["a drag upwards while it grows", {}, 990, 1300, false, true],
  ["60 px up", {}, 940, 1000, false, false],
  ["back to 60 px with the button shown", { stuck: false, showScrollDown: true, offset: 0 }, 940, 1000, false, true],
  ["back to 40 px", { stuck: false, showScrollDown: true, offset: 0 }, 960, 1000, false, false],
  ["back to the end", { stuck: false, showScrollDown: true, offset: 0 }, 998, 1000, true, false],
  ["the first pixel of a wheel turn upwards", { stuck: false }, 999, 1000, false, false],
])("%s", ([, last, offset, end, stuck, showScrollDown]) => {
  // `last` overrides the resting state. In the second case offset and end both fall by 100, which
  // is no move upwards; in the third the offset falls by 10 while the end grows.
  const state = followScroll({ ...atEnd, offset: 1000, end: 1000, ...last }, { offset, end })
  expect(state).toMatchObject({ stuck, showScrollDown })
})
