/*
 * Checks which reader gets an item and which items stay when nobody reads.
 */
import { expect, it } from "vitest"
import { AsyncQueue } from "./queue.ts"

it("serves its readers in order, passing over one that left", async () => {
  const queue = new AsyncQueue<number>()
  const leaving = new AbortController()
  const [left, ...waiting] = [queue.next(leaving.signal), queue.next(), queue.next()]
  // If it kept its place, it would swallow 1, and the last reader would wait for ever.
  leaving.abort()
  queue.push(1)
  queue.push(2)
  await expect(left).rejects.toThrow()
  expect(await Promise.all(waiting)).toEqual([1, 2])
})

it("keeps the newest items that fit", async () => {
  const queue = new AsyncQueue<number>(2)
  for (const item of [1, 2, 3]) queue.push(item)
  expect([await queue.next(), await queue.next()]).toEqual([2, 3])
})
