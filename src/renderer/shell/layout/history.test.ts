/*
 * Checks the limit on remembered places and the cutting of the forward branch.
 */
import { expect, it } from "vitest"
import { emptyHistory, visit } from "./history.ts"

const place = (sessionID: string) => ({
  workspace: { kind: "local", directory: "/a" } as const,
  directory: "/a",
  sessionID,
})

it("keeps the last hundred places, and drops those ahead at a new turn", () => {
  // The 101st visit pushes out place "0", so "1" comes first and the index ends at 99.
  const full = Array.from({ length: 101 }, (_, number) => place(`${number}`)).reduce(visit, emptyHistory)
  expect([full.places[0], full.index]).toEqual([place("1"), 99])
  expect(visit({ ...full, index: 0 }, place("x"))).toEqual({ places: [place("1"), place("x")], index: 1 })
})
