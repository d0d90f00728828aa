/*
 * Checks that overlapping calls of a coalesced function start one run at a time, by settling each
 * run by hand.
 */
import { expect, test } from "vitest"
import { coalesce } from "./coalesce.ts"

test("calls during a run share one further run, also after a failure", async () => {
  const runs: PromiseWithResolvers<void>[] = []
  // push answers the new length, so one less is the index of the run just added.
  const reload = coalesce(() => runs[runs.push(Promise.withResolvers()) - 1]!.promise)

  const first = reload()
  const later = [reload(), reload(), reload()]
  expect(runs).toHaveLength(1)

  runs[0]!.reject(new Error("offline"))
  await expect(first).rejects.toThrow("offline")
  await expect.poll(() => runs).toHaveLength(2)
  runs[1]!.resolve()
  await Promise.all(later)
  expect(runs).toHaveLength(2)

  void reload()
  expect(runs).toHaveLength(3)
})
