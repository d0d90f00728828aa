// Finds what a text refers to with `@`: files, directories and agents.
import { resolve } from "node:path"
import { pathToFileURL } from "node:url"
import * as FSUtil from "@zodezidez/core/fs-util"
import * as Global from "@zodezidez/core/global"
import { expandHome } from "@zodezidez/core/util/path"
import { Effect } from "effect"
import * as Agent from "../../agent/agent.ts"
import * as ConfigMarkdown from "../../config/markdown.ts"
import { projectFolder } from "../../effect/instance-context.ts"
import * as InstanceState from "../../effect/instance-state.ts"
import type { PartInput } from "../prompt-input.ts"

export const make = Effect.gen(function* () {
  const agents = yield* Agent.Service
  const fs = yield* FSUtil.Service
  const { home } = yield* Global.Service

  /** A file goes before an agent of the same name. */
  const look = Effect.fnUntraced(function* (name: string): Effect.fn.Return<PartInput | undefined> {
    const path = resolve(projectFolder(yield* InstanceState.context), expandHome(name, home))
    const info = yield* Effect.orElseSucceed(fs.stat(path), () => undefined)
    if (info) {
      const mime = info.type === "Directory" ? "application/x-directory" : "text/plain"
      return { type: "file", url: pathToFileURL(path).href, filename: name, mime }
    }
    const agent = yield* agents.get(name)
    return agent && { type: "agent", name: agent.name }
  })

  return {
    /** The text, and a part for each thing that it names or that is named beside it. */
    resolve: Effect.fn("SessionPrompt.resolvePromptParts")(function* (template: string, references = template) {
      const names = new Set(ConfigMarkdown.files(references).map(([, name]) => name!))
      names.delete("")
      const found = yield* Effect.forEach(names, look, { concurrency: "unbounded" })
      const text: PartInput = { type: "text", text: template }
      return [text, ...found.filter((part) => part !== undefined)]
    }),
  }
})
