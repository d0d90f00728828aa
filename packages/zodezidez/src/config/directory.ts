// Makes a configuration directory ready for the plugins and tools in it: they import a package that is installed there.
import { dirname, join } from "node:path"
import * as FSUtil from "@zodezidez/core/fs-util"
import * as Npm from "@zodezidez/core/npm"
import { errorMessage } from "@zodezidez/core/util/error-format"
import { leavesProject } from "@zodezidez/core/util/real-path"
import { Effect } from "effect"
import type { InstanceContext } from "../effect/instance-context.ts"
import * as PluginPackage from "./plugin-package.ts"

const ignored = ["node_modules", "package.json", "package-lock.json", "bun.lock", ".gitignore"].join("\n")

const written = [
  "package.json",
  "package-lock.json",
  "npm-shrinkwrap.json",
  "node_modules/.package-lock.json",
  "node_modules/.installing",
  `node_modules/${dirname(PluginPackage.dependency.name)}`,
]

/** Not where a link would take the installer out of the project: it overwrites files, and removes unknown packages. */
export const canPrepare = Effect.fnUntraced(function* (directory: string, instance: InstanceContext) {
  const paths = [directory, ...written.map((name) => join(directory, name))]
  const leaves = yield* Effect.promise(() => Promise.all(paths.map((path) => leavesProject(path, instance))))
  if (!leaves.includes(true)) return true
  yield* Effect.logWarning("installed nothing in a directory that leads out of the project", { directory })
  return false
})

/** Keeps what is installed out of the user's repository, unless the directory has rules of its own. */
export const ensureGitignore = Effect.fn("Config.ensureGitignore")(function* (directory: string) {
  const fs = yield* FSUtil.Service
  yield* fs.ensureDir(directory)
  // Without the file a project can still be opened, also one on a read-only or full disk.
  yield* Effect.catch(fs.writeFileString(join(directory, ".gitignore"), ignored, { flag: "wx" }), (error) =>
    FSUtil.hasReason(error, "AlreadyExists") || FSUtil.hasReason(error, "PermissionDenied")
      ? Effect.void
      : Effect.logWarning("failed to write .gitignore", { directory, error: errorMessage(error) }),
  )
})

export const installPackages = Effect.fnUntraced(function* (directory: string, { directory: opened }: InstanceContext) {
  const npm = yield* Npm.Service
  yield* Effect.catch(npm.install(directory, { add: [PluginPackage.dependency], opened }), (error) =>
    Effect.logWarning("background dependency install failed", { directory, error: errorMessage(error) }),
  )
})
