// Where the configuration of a project directory lies.
import { join } from "node:path"
import { Flag } from "@zodezidez/core/flag/flag"
import * as FSUtil from "@zodezidez/core/fs-util"
import { Path } from "@zodezidez/core/global"
import { Effect } from "effect"

const folder = ".zodezidez"

/** The later file of a directory overrides the earlier. */
export const fileInDirectory = (directory: string, name: string): [json: string, jsonc: string] => [
  join(directory, `${name}.json`),
  join(directory, `${name}.jsonc`),
]

/** The project's own files from the worktree down to the directory: the nearest comes last and wins. */
export const files = Effect.fn("ConfigPaths.projectFiles")(function* (
  name: string,
  directory: string,
  worktree: string,
) {
  const fs = yield* FSUtil.Service
  const found = yield* fs.up({ targets: [`${name}.jsonc`, `${name}.json`], start: directory, stop: worktree })
  return found.reverse()
})

/** The configuration directories, the nearest project folder first: here the outermost wins. */
export const directories = Effect.fn("ConfigPaths.directories")(function* (directory: string, worktree: string) {
  const fs = yield* FSUtil.Service
  const project = Flag.ZODEZIDEZ_DISABLE_PROJECT_CONFIG
    ? []
    : yield* fs.up({ targets: [folder], start: directory, stop: worktree })
  const home = yield* fs.up({ targets: [folder], start: Path.home, stop: Path.home })
  const extra = Flag.RODEZARUR_OZIRUZ_IDI
  return [...new Set([Path.config, ...project, ...home, ...(extra ? [extra] : [])])]
})
