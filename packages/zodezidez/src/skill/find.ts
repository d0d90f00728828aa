// Looks for the skill files of a project: in its own and the user's folders, those of other agent tools among them, and
// where the configuration says.
import { dirname, join, resolve } from "node:path"
import { Flag } from "@zodezidez/core/flag/flag"
import * as FSUtil from "@zodezidez/core/fs-util"
import * as Global from "@zodezidez/core/global"
import { errorMessage } from "@zodezidez/core/util/error-format"
import { expandHome } from "@zodezidez/core/util/path"
import { Effect } from "effect"
import * as Config from "../config/config.ts"
import type { InstanceContext } from "../effect/instance-context.ts"
import * as RuntimeFlags from "../effect/runtime-flags.ts"
import * as Discovery from "./discovery.ts"

export interface Found {
  /** In the order in which skills of the same name override each other. */
  readonly files: ReadonlyArray<string>
  readonly directories: ReadonlyArray<string>
}

/**
 * Sorted, so that the order in which skills override each other doesn't hang on the order in which
 * the file system lists them.
 */
const scan = Effect.fnUntraced(function* (cwd: string, pattern: string, dot = false) {
  const fs = yield* FSUtil.Service
  const files = yield* fs.glob(pattern, { cwd, absolute: true, dot, symlink: true })
  return files.sort()
})

/**
 * The folders are scanned at the same time, but the results keep the order of `folders`, which
 * decides what overrides what.
 */
const scanEach = (folders: ReadonlyArray<string>, pattern: string) =>
  Effect.map(
    Effect.forEach(folders, (folder) => scan(folder, pattern), { concurrency: "unbounded" }),
    (files) => files.flat(),
  )

/** Folders of other agent tools, in which skills have the same form. */
const inOutsideFolders = Effect.fnUntraced(function* ({ directory, worktree }: InstanceContext) {
  const fs = yield* FSUtil.Service
  const { home } = yield* Global.Service
  const flags = yield* RuntimeFlags.Service
  // Turns off both names, in the home as well as in the project, while the other flag below takes
  // out ".claude" alone.
  if (flags.disableExternalSkills) return []
  const names = [...(flags.disableClaudeCodeSkills ? [] : [".claude"]), ".agents"]

  // A folder that can't be scanned is logged and counts as empty, so it doesn't spoil the search
  // in the others.
  const scanOutside = (folders: ReadonlyArray<string>, failure: string) =>
    Effect.forEach(
      folders,
      (folder) =>
        Effect.catch(scan(folder, "skills/**/SKILL.md", true), (error) =>
          Effect.as(Effect.logError(failure, { directory: folder, error: errorMessage(error) }), []),
        ),
      { concurrency: "unbounded" },
    )
  // Only describes the walk from the instance's folder up to the worktree. It runs where it is
  // yielded below, and a failure there gives no folders.
  const above = fs.up({ targets: names, start: directory, stop: worktree })
  // The home comes first, so that a project's skill overrides the user's skill of the same name.
  const files = [
    yield* scanOutside(
      names.map((name) => join(home, name)),
      "failed to scan global skills",
    ),
    yield* scanOutside(yield* Effect.orElseSucceed(above, () => []), "failed to scan project skills"),
  ]
  return files.flat(2)
})

const inConfiguredFolders = Effect.fnUntraced(function* (paths: ReadonlyArray<string>, directory: string) {
  const fs = yield* FSUtil.Service
  const { home } = yield* Global.Service
  // With "/work/app" as the directory, "tools" becomes "/work/app/tools", while "~/team" is first
  // expanded to a path in the home and then stays as it is.
  const folders = paths.map((path) => resolve(directory, expandHome(path, home)))
  // The tap only adds the warning. The answer of `isDir` passes through it and decides whether the
  // folder is kept.
  const existing = yield* Effect.filter(folders, (path) =>
    Effect.tap(fs.isDir(path), (exists) =>
      exists ? Effect.void : Effect.logWarning("skill path not found", { path }),
    ),
  )
  return yield* scanEach(existing, "**/SKILL.md")
})

/**
 * A failure that isn't caught on the way ends as a defect, so callers have no error to handle.
 */
export const find = Effect.fn("Skill.discovery")(function* (instance: InstanceContext) {
  const config = yield* Config.Service
  const discovery = yield* Discovery.Service
  const { skills } = yield* config.get()
  const given = Flag.ZODEZIDEZ_SKILL_FOLDER

  const published = Effect.forEach(skills?.urls ?? [], discovery.pull, { concurrency: "unbounded" })
  // All four searches run at once, yet their results stand in the order of this list. Published
  // skills come last and so override all others of the same name.
  const files = yield* Effect.all(
    [
      inOutsideFolders(instance),
      Effect.flatMap(config.directories(), (folders) => scanEach(folders, "{skill,skills}/**/SKILL.md")),
      inConfiguredFolders([...(given ? [given] : []), ...(skills?.paths ?? [])], instance.directory),
      Effect.flatMap(published, (folders) => scanEach(folders.flat(), "**/SKILL.md")),
    ],
    { concurrency: "unbounded" },
  )
  // A file found in two ways counts once, at its first place: [a, b, a] becomes [a, b], and b then
  // overrides a if they share a name.
  const unique = [...new Set(files.flat())]
  return { files: unique, directories: [...new Set(unique.map((file) => dirname(file)))] } satisfies Found
}, Effect.orDie)
