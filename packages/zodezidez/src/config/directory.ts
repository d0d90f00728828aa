// Makes a configuration directory ready for the plugins and tools in it: they import a package that is installed there.
import { join } from "node:path"
import * as FSUtil from "@zodezidez/core/fs-util"
import * as Npm from "@zodezidez/core/npm"
import { errorMessage } from "@zodezidez/core/util/error-format"
import { Effect } from "effect"
import * as PluginPackage from "./plugin-package.ts"

const ignored = ["node_modules", "package.json", "package-lock.json", "bun.lock", ".gitignore"].join("\n")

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

export const installPackages = Effect.fnUntraced(function* (directory: string) {
  const npm = yield* Npm.Service
  yield* Effect.catch(npm.install(directory, { add: [PluginPackage.dependency] }), (error) =>
    Effect.logWarning("background dependency install failed", { directory, error: errorMessage(error) }),
  )
})
