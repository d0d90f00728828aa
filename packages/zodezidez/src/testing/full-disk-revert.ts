// A program for a small disk: reverts a turn and undoes that, each first while the disk is full.
import { fillDisk } from "@zodezidez/core/testing/small-disk"
import { Effect } from "effect"
import { withTurns } from "./turns.ts"

const text = (letter: string, length = 20_500) => letter.repeat(length)

const report = withTurns(
  ({ sessions, reverts, sessionID, messages, files }) =>
    Effect.gen(function* () {
      /** How a change ends, which files there are then, and whether the turn counts as reverted. */
      const attempt = Effect.fnUntraced(function* (change: Effect.Effect<unknown, { readonly message: string }>) {
        const error = yield* Effect.match(change, { onSuccess: () => "", onFailure: ({ message }) => message })
        const { revert } = yield* Effect.orDie(sessions.get(sessionID))
        const shown = files().replace(/(.)\1+/g, (run) => `${run[0]}*${run.length}`)
        return { error, files: shown, isReverted: revert !== undefined }
      })
      const results: Array<unknown> = []
      for (const change of [
        reverts.revert({ sessionID, messageID: messages[0]!.id }),
        reverts.unrevert({ sessionID }),
      ]) {
        const free = fillDisk()
        results.push(yield* attempt(change))
        free()
        results.push(yield* attempt(change))
      }
      return results
    }),
  {
    before: { first: "1", large: text("a", 41_000), other: "1" },
    turns: [{ first: "2", large: "b", other: text("c") }],
  },
)
console.log(JSON.stringify(await Effect.runPromise(report)))
