/*
 * Runs `judge` through a table in which each case gives a partial replay, a partial history and
 * the verdict expected. A case states only what differs from the default pair, so an empty object
 * on either side means an event without an owner, or a log without one.
 */
import { expect, it } from "vitest"
import { type History, judge, type Replay } from "./replay.ts"

const refused = (message: string) => ({ refused: message })

// Event 5 of an aggregate, for a log whose last event is the one before, unless a case says otherwise.
it.each<[Partial<Replay>, Partial<History>, ReturnType<typeof judge>]>([
  [{}, {}, "commit"],
  [{ ownerID: "a" }, {}, "commit"],
  [{ ownerID: "a" }, { owner: "a" }, "commit"],
  [{ ownerID: "a" }, { owner: "b" }, "skip"],
  [{}, { owner: "b" }, "skip"],
  [{}, { last: 3 }, refused("Sequence mismatch for aggregate ses: expected 4, got 5")],
  [{}, { last: 5, known: true }, "skip"],
  [{ ownerID: "a" }, { last: 9, known: true }, "adopt"],
  [{ ownerID: "a" }, { last: 9, known: true, owner: "b" }, "skip"],
  [{}, { last: 5 }, refused("Replay diverged at aggregate ses sequence 5")],
  [{ ownerID: "a" }, { last: 5, owner: "b" }, refused("Replay diverged at aggregate ses sequence 5")],
  [
    { ownerID: "a", strictOwner: true },
    { owner: "b" },
    refused("Replay owner mismatch for aggregate ses: expected b, got a"),
  ],
  [{ strictOwner: true }, { owner: "b" }, refused("Replay owner mismatch for aggregate ses: expected b, got none")],
  [{ strictOwner: true }, {}, "commit"],
])("%o on %o: %o", (replay, history, verdict) => {
  // `history` is spread last so that a case's own fields win. `{ last: 3 }` thus makes 4 the next
  // number, and event 5 is refused as a gap.
  const known = { last: 4, owner: undefined, known: false, ...history }
  expect(judge({ aggregateID: "ses", seq: 5, ...replay }, known)).toEqual(verdict)
})
