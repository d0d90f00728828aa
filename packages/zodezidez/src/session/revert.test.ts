/*
 * Runs reverts against real files and a stored session. `withTurns` hands each test the services,
 * a session with its messages and `files`, which gives the folder's content as one text. Unless a
 * test brings its own turns, the folder goes from "a:0" to "a:1" to "a:2 b:2", with messages 0 and
 * 1 as the first turn and 2 and 3 as the second. The tests revert, bring back or clean up, and
 * compare the folder and the session's `revert` record after each step.
 */
import { execFileSync } from "node:child_process"
import { existsSync, readFileSync, rmSync } from "node:fs"
import { join } from "node:path"
import { it } from "@effect/vitest"
import * as Global from "@zodezidez/core/global"
import { temporaryFolder } from "@zodezidez/core/testing/git-repository"
import { hasSmallDisk, NO_SMALL_DISK, runOnSmallDisk } from "@zodezidez/core/testing/small-disk"
import { Effect } from "effect"
import { expect, vi } from "vitest"
import { partOf } from "../testing/session.ts"
import { withTurns } from "../testing/turns.ts"
import * as SessionRunState from "./run-state.ts"
import * as Session from "./session.ts"

// Each runs Git many times over.
vi.setConfig({ testTimeout: 120_000 })

it.live("takes messages and files back, and brings them again", () =>
  withTurns(({ sessions, reverts, sessionID, messages, files }) =>
    Effect.gen(function* () {
      const messageID = messages[2]!.id
      const reverted = yield* reverts.revert({ sessionID, messageID })
      expect(files()).toBe("a:1")
      // The counts are those of the undone turn: the new lines of a and b are two additions, the
      // old line of a is one deletion.
      expect(reverted).toMatchObject({ revert: { messageID }, summary: { additions: 2, deletions: 1, files: 2 } })
      expect(reverted.revert?.diff).toContain("-2")
      // The changes by file are kept outside the session's record, in a document named after the
      // session.
      const document = join(Global.Path.data, "storage", "session_diff", `${sessionID}.json`)
      expect(JSON.parse(readFileSync(document, "utf8"))).toMatchObject([{ file: "a" }, { file: "b" }])

      // Further back: the way forward is still the one to where the first revert began.
      const further = yield* reverts.revert({ sessionID, messageID: messages[1]!.id })
      expect(files()).toBe("a:0")
      // Message 1 is an answer, so the revert begins at its question, message 0. The snapshot has
      // to stay that of the first revert: one taken now would hold "a:1", and the second turn
      // could not be brought back.
      expect(further.revert).toMatchObject({ messageID: messages[0]!.id, snapshot: reverted.revert!.snapshot })
      // A revert deletes no messages; that is left to `cleanup`.
      expect(yield* sessions.messages({ sessionID })).toHaveLength(4)

      expect(yield* reverts.unrevert({ sessionID })).not.toHaveProperty("revert")
      expect(files()).toBe("a:2 b:2")
      const unchanged = yield* sessions.get(sessionID)
      // Without a standing revert there is nothing to bring back, and the session is returned as
      // it is. The same holds below for a message that the session doesn't have.
      expect(yield* reverts.unrevert({ sessionID })).toEqual(unchanged)
      expect(yield* reverts.revert({ sessionID, messageID: Session.MessageID.ascending() })).toEqual(unchanged)
    }),
  ),
)

it.live("undoes a revert from before an update, whose record doesn't name the files", () =>
  withTurns(({ sessions, reverts, sessionID, messages, files, write }) =>
    Effect.gen(function* () {
      const { revert } = yield* reverts.revert({ sessionID, messageID: messages[2]!.id })
      // Cuts the record down to its message and snapshot, so that bringing back has to work
      // without the list of files.
      yield* sessions.setRevert({ sessionID, revert: { messageID: revert!.messageID, snapshot: revert!.snapshot } })
      write({ mine: "1" })
      yield* reverts.unrevert({ sessionID })
      // The user's file came after the snapshot and has to survive, although no record tells whose
      // it is.
      expect(files()).toBe("a:2 b:2 mine:1")
    }),
  ),
)

it.live("brings back the agent's files only", () =>
  withTurns(({ reverts, sessionID, messages, files, write }) =>
    Effect.gen(function* () {
      // Written before the first revert and changed before the second, so each later step could
      // overwrite the user's newer text with an older one.
      write({ mine: "1" })
      yield* reverts.revert({ sessionID, messageID: messages[2]!.id })
      write({ mine: "2" })
      yield* reverts.revert({ sessionID, messageID: messages[0]!.id })
      expect(files()).toBe("a:0 mine:2")
      yield* reverts.unrevert({ sessionID })
      // At the first revert this file still held 1. Restoring the whole folder as it was then
      // would lose the 2.
      expect(files()).toBe("a:2 b:2 mine:2")
    }),
  ),
)

it.live("removes what was taken back when work goes on", () =>
  withTurns(({ sessions, reverts, sessionID, messages, files }) =>
    Effect.gen(function* () {
      // Without a standing revert, nothing may be removed.
      yield* reverts.cleanup(yield* sessions.get(sessionID))
      expect(yield* sessions.messages({ sessionID })).toHaveLength(4)
      // `cleanup` goes by the record in the session that it is given, so it gets the one that
      // `revert` returns.
      yield* reverts.cleanup(yield* reverts.revert({ sessionID, messageID: messages[2]!.id }))
      expect((yield* sessions.messages({ sessionID })).map(({ info }) => info.id)).toEqual(
        messages.slice(0, 2).map(({ id }) => id),
      )
      expect(yield* sessions.get(sessionID)).not.toHaveProperty("revert")
      // The files stay as the revert left them, and with the record gone there is no way forward
      // any more.
      expect(files()).toBe("a:1")
    }),
  ),
)

it.live("leaves a session alone that is at work", () =>
  withTurns(({ reverts, sessionID, messages, files }) =>
    Effect.gen(function* () {
      const runs = yield* SessionRunState.Service
      // Never ends, so the session stays busy for the whole test. It has to start at once, or the
      // attempts below could come before the run is known.
      yield* Effect.forkChild(
        runs.ensureRunning(sessionID, Effect.never, () => Effect.never),
        { startImmediately: true },
      )
      // These are only descriptions of work; each runs when it is yielded in the loop, where the
      // flip makes its error the value to compare.
      for (const attempt of [
        reverts.revert({ sessionID, messageID: messages[0]!.id }),
        reverts.unrevert({ sessionID }),
      ]) {
        expect(yield* Effect.flip(attempt)).toMatchObject({ _tag: "SessionBusyError", sessionID })
      }
      expect(files()).toBe("a:2 b:2")
    }),
  ),
)

it.skipIf(!hasSmallDisk)(`takes all files back or none when the disk is full (${NO_SMALL_DISK})`, () => {
  // The two states differ in all three files, so a restore that stops halfway matches neither.
  const before = `first:1 large:a*41000 other:1`
  const after = `first:2 large:b other:c*20500`
  // Two pairs of a failure and a success, first on the way back and then on the way forward. A
  // failed attempt must leave both the files and the session's state as they were, so that it can
  // be made again.
  expect(runOnSmallDisk(join(import.meta.dirname, "../testing/full-disk-revert.ts"))).toEqual([
    { error: "Failed to restore first, large, other", files: after, isReverted: false },
    { error: "", files: before, isReverted: true },
    { error: "Failed to restore first, large, other", files: before, isReverted: true },
    { error: "", files: after, isReverted: false },
  ])
})

it.live("leaves a file alone that the project ignores by now, since that could not be brought again", () =>
  withTurns(({ reverts, sessionID, messages, files, write }) =>
    Effect.gen(function* () {
      // The second turn had made b; now it is ignored and holds the user's text.
      write({ ".gitignore": "b", b: "the user's" })
      const { revert } = yield* reverts.revert({ sessionID, messageID: messages[2]!.id })
      // Only a goes back. The record names b by its full path, so that the user can be told.
      expect([files(), revert?.unrestored]).toEqual([".gitignore:b a:1 b:the user's", [expect.stringMatching(/\/b$/)]])
      yield* reverts.unrevert({ sessionID })
      expect(files()).toBe(".gitignore:b a:2 b:the user's")
    }),
  ),
)

it.live("names the written files that no snapshot could bring back", () =>
  withTurns(
    ({ sessions, reverts, sessionID, messages, write, path }) =>
      Effect.gen(function* () {
        // Lies outside the project's folder.
        const outside = temporaryFolder({ "known.txt": "2" })
        write({ "ignored.env": "2", "submodule/file": "2", "new.env": "2" })
        // A repository of its own, so the project's Git doesn't record the files in it.
        execFileSync("git", ["init", "--quiet", join(path, "submodule")])
        // The answer of the second turn, which each revert below undoes.
        const answer = messages[3]!
        const time = { start: 0, end: 0 }
        // `exists` is what the tool noted about the time before its write. So "new.env" is on the
        // disk now and still has false, while the last file was new and has gone since, which
        // leaves nothing to undo.
        const written: ReadonlyArray<readonly [name: string, exists: boolean]> = [
          [join(path, "a"), true],
          // Written again with the text that it had.
          [join(path, "same"), true],
          [join(path, "ignored.env"), true],
          [join(path, "submodule/file"), true],
          [join(outside, "known.txt"), true],
          [join(path, "new.env"), false],
          [join(path, "new and gone.env"), false],
        ]
        for (const [filepath, exists] of written) {
          const state = {
            status: "completed" as const,
            input: { content: "2" },
            output: "",
            title: "",
            metadata: { filepath, exists },
            time,
          }
          yield* sessions.updatePart(partOf(answer, { type: "tool", tool: "write", callID: filepath, state }))
        }
        const { revert } = yield* reverts.revert({ sessionID, messageID: messages[2]!.id })
        const names = ["ignored.env", "submodule/file", "new.env"].map((name) => join(path, name))
        // Compared as sets, since the order doesn't matter. Missing on purpose are a, which a
        // snapshot covers, "same", whose text didn't change, and the file that has gone.
        expect(new Set(revert?.unrestored)).toEqual(new Set([...names, join(outside, "known.txt")]))

        // The records of the tools tell how to undo some of it, though not for ever.
        yield* reverts.unrevert({ sessionID })
        // With `records` a file that was new to the tool can be undone by deleting it.
        // "ignored.env" existed before, and its record holds only the new text, so it stays.
        const undone = yield* reverts.revert({ sessionID, messageID: messages[2]!.id, records: true })
        expect(undone.revert?.unrestored).not.toContain(join(path, "new.env"))
        expect([existsSync(join(path, "new.env")), existsSync(join(path, "ignored.env"))]).toEqual([false, true])

        // The disk was full when a command ran: its changes have no names.
        yield* reverts.unrevert({ sessionID })
        const tokens = { input: 0, output: 0, reasoning: 0, cache: { read: 0, write: 0 } }
        const state = { status: "completed" as const, input: {}, output: "", title: "", metadata: {}, time }
        yield* sessions.updatePart(partOf(answer, { type: "tool", tool: "bash", callID: "run", state }))
        const recorded = yield* reverts.revert({ sessionID, messageID: messages[2]!.id })
        // The command alone doesn't yet make the folder count as unrestored.
        expect(recorded.revert?.unrestored).not.toContain(path)
        yield* reverts.unrevert({ sessionID })
        // With the step finished and no patch for it, the command's changes count as lost. No file
        // can be named, so the folder itself is.
        yield* sessions.updatePart(partOf(answer, { type: "step-finish", reason: "stop", cost: 0, tokens }))
        const unrecorded = yield* reverts.revert({ sessionID, messageID: messages[2]!.id })
        expect(unrecorded.revert?.unrestored).toContain(path)

        // A week later the snapshots have gone.
        yield* reverts.unrevert({ sessionID })
        // Now even a, which was restored each time before, has nothing to come back from and must
        // be named.
        rmSync(join(Global.Path.data, "snapshot"), { recursive: true })
        const later = yield* reverts.revert({ sessionID, messageID: messages[2]!.id })
        expect(later.revert?.unrestored).toContain(join(path, "a"))
      }),
    { before: { a: "1", same: "1", ".gitignore": "*.env" }, turns: [{ a: "2" }, { a: "3" }] },
  ),
)
