// The folders that a location tells its agents to read: those of skills, whose instructions name files there, and the
// references. For the folders that all locations share, agents have rules of their own.
import { basename, dirname } from "node:path"
import type { Ruleset } from "@zodezidez/schema/permission"
import { Effect } from "effect"
import * as Reference from "../../reference.ts"
import * as Skill from "../../skill.ts"
import { contentsOf } from "../../util/real-path.ts"
import { given } from "../../util/rule-limits.ts"

const allow = (resource: string) => ({ action: "external_directory", resource, effect: "allow" as const })

export const make = Effect.gen(function* () {
  const skills = yield* Skill.Service
  const references = yield* Reference.Service

  /** The rules that give them. */
  return Effect.gen(function* () {
    // Any other skill file shares its folder with its neighbours.
    const own = (yield* skills.list()).filter(({ location }) => basename(location) === "SKILL.md")
    const paths = (yield* references.list()).map(({ path }) => path)
    const folders = [...own.map(({ location }) => dirname(location)), ...paths]
    const patterns = yield* Effect.promise(() => Promise.all(folders.map(contentsOf)))
    return given<Ruleset[number]>("read", patterns.flat().map(allow))
  })
})
