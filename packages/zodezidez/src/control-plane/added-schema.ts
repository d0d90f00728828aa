// The server writes the address of the schema into every configuration file without one. In two worktrees that is the same
// change twice, which Git takes for a conflict when changes go from one to the other.
import { join } from "node:path"
import { updateFile } from "@zodezidez/core/util/file-update"
import { Effect, Exit } from "effect"
import { withSchema } from "../config/document.ts"
import * as Git from "../git/index.ts"

/**
 * Undoes that in the worktree of a directory, for files in which nothing else has changed. The address comes back when the
 * scope ends with a failure, or else when the configuration is next read.
 */
export const make = Effect.map(Git.Service, (git) =>
  Effect.fnUntraced(function* (directory: string) {
    const top = (yield* git.run(["rev-parse", "--show-toplevel"], { cwd: directory })).text.trim()
    const changed = top ? yield* git.status(top) : []
    for (const { file } of changed.filter(({ file }) => /(^|\/)zodezidez\.jsonc?$/.test(file))) {
      const committed = yield* git.show(top, "HEAD", file)
      const added = withSchema(committed)
      if (added === undefined) continue
      const replace = (from: string, to: string) =>
        Effect.ignore(updateFile(join(top, file), (text) => Effect.succeed(text === from ? to : undefined)))
      yield* Effect.acquireRelease(replace(added, committed), (_, exit) =>
        Exit.isFailure(exit) ? replace(committed, added) : Effect.void,
      )
    }
  }),
)
