// The folders outside the project that the server itself gives to its agents, each with what it is for. An agent was sent
// there, so nobody is asked about it, whatever the session's mode. Only a rule of the user's that denies it counts.
import { join } from "node:path"
import * as Global from "@zodezidez/core/global"
import { contentsOf } from "@zodezidez/core/util/real-path"
import { given, type Use } from "@zodezidez/core/util/rule-limits"
import type { Rule, Ruleset } from "@zodezidez/schema/v1/permission"
import { DIR } from "../util/output-limits.ts"

/** Where the plans of projects without version control lie. */
export const plansFolder = join(Global.Path.data, "plans")

export const externalDirectory = (action: Rule["action"], patterns: ReadonlyArray<string>): Ruleset =>
  patterns.map((pattern) => ({ permission: "external_directory", pattern, action }))

/** The rules that give these folders. */
export const give = async (use: Use, folders: ReadonlyArray<string>): Promise<Ruleset> =>
  given(use, externalDirectory("allow", (await Promise.all(folders.map(contentsOf))).flat()))

export interface Sources {
  readonly skills: ReadonlyArray<string>
  readonly references: ReadonlyArray<string>
}

/** What every agent gets: the output that was too long for it, a place for its own work, and what it is told to read. */
export const givenFolders = async ({ skills, references }: Sources): Promise<Ruleset> =>
  (
    await Promise.all([
      give("read", [DIR]),
      give("write", [Global.Path.tmp]),
      give("read", [...skills, ...references, plansFolder]),
    ])
  ).flat()
