/*
 * Checks which folder `assertExternalDirectory` asks for, if any. `inInstance` sets the directory
 * and worktree that count as the project, and `toolContext` collects the requests in `asked`. The
 * links cross the project's border in both directions, so that judging a path by its spelling
 * alone would give wrong answers.
 */
import { mkdirSync, symlinkSync } from "node:fs"
import { join } from "node:path"
import { it } from "@effect/vitest"
import { Effect } from "effect"
import { expect } from "vitest"
import { folder } from "../../testing/folder.ts"
import { inInstance } from "../../testing/instance.ts"
import { toolContext } from "../../testing/tool.ts"
import type { PermissionRequest } from "../tool.ts"
import { assertExternalDirectory, type Options } from "./external-directory.ts"

/** A repository with a package, which is the instance's directory, and a folder outside with a link to it. */
const root = () => {
  const path = folder({ "repo/package/a": "", "outside/secret/b": "" })
  symlinkSync(join(path, "outside"), join(path, "repo/package/link"))
  // The way back in: a path through `outside/back` looks foreign but really lies in the
  // repository.
  symlinkSync(join(path, "repo"), join(path, "outside/back"))
  return path
}

// A row ends with the folder to be asked for, or undefined where no question may come. For
// `link/new/c` the link resolves to `outside`, and since `c` is a file its folder `outside/new` is
// expected, though it doesn't exist yet.
it.effect.each<readonly [string, string, Options, string | undefined]>([
  ["a file of the project", "repo/package/a", {}, undefined],
  ["a new file of the repository", "repo/new/c", {}, undefined],
  ["a file that is reached from outside", "outside/back/package/a", {}, undefined],
  ["a file outside", "outside/secret/b", {}, "outside/secret"],
  ["a folder outside", "outside/secret", { kind: "directory" }, "outside/secret"],
  ["a new file behind a link that leads out", "repo/package/link/new/c", {}, "outside/new"],
  ["a file that the user attached", "outside/secret/b", { bypass: true }, undefined],
  ["what is read from no file", "../../../../../../../../../../dev/null", { reads: true }, undefined],
])("for %s the right folder is asked for", ([, target, options, expected]) => {
  const path = root()
  const asked: Array<PermissionRequest> = []
  return Effect.gen(function* () {
    // `join` also resolves the `..` steps, and those beyond the root have no effect, so the last
    // row becomes `/dev/null`.
    const filepath = join(path, target)
    expect(yield* assertExternalDirectory(toolContext({}, asked), filepath, options)).toBe(expected !== undefined)
    const parentDir = join(path, expected ?? "")
    const patterns = [`${parentDir}/*`]
    // The patterns name the real folder, the metadata the path as the tool was given it.
    const request = {
      permission: "external_directory",
      patterns,
      always: patterns,
      metadata: { filepath, parentDir },
    }
    expect(asked).toEqual(expected === undefined ? [] : [request])
  }).pipe(inInstance(join(path, "repo/package"), join(path, "repo")))
})

it.effect("a project that is itself behind a link is no other place", () => {
  const path = folder({ "real/a": "" })
  mkdirSync(join(path, "home"))
  symlinkSync(join(path, "real"), join(path, "home/project"))
  const inside = assertExternalDirectory(toolContext(), join(path, "real/a"))
  // The directory is given as the link and the file by its real path, so they match only once
  // `ownFolders` resolves the link. The worktree `/` is left out there; otherwise it would contain
  // every path and this would prove nothing.
  return Effect.map(inside, (hasAsked) => expect(hasAsked).toBe(false)).pipe(
    inInstance(join(path, "home/project"), "/"),
  )
})
