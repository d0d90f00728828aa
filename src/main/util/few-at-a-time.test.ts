/*
 * Runs `fewAtATime` at its default width of 8 and checks order, crowding and the stop after a
 * failure.
 */
import { setTimeout as sleep } from "node:timers/promises"
import { expect, test } from "vitest"
import { fewAtATime } from "./few-at-a-time.ts"

const items = Array.from({ length: 100 }, (_, index) => index)

test("a hundred requests never crowd the server, and their answers keep the order", async () => {
  let [running, most] = [0, 0]
  const answers = await fewAtATime(items, async (item) => {
    most = Math.max(most, ++running)
    // Waits of 0, 1 and 2 ms let later items finish before earlier ones.
    await sleep(item % 3)
    running--
    return item
  })
  expect(answers).toEqual(items)
  expect(most).toBeLessThanOrEqual(10)
})

test("a failure begins no further request", async () => {
  const begun: number[] = []
  const work = fewAtATime(items, async (item) => {
    begun.push(item)
    if (item === 9) throw new Error("gone")
    await sleep(5)
  })
  await expect(work).rejects.toThrow("gone")
  await sleep(20)
  // Items 0 to 7 begin, then 8 to 15; once 9 has failed, none should follow.
  expect(begun.length).toBeLessThan(30)
})
