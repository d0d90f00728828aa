// Finds out what a command line needs permission for, and asks for it: first for the folders outside the project that
// it names, then for the commands themselves. Rules and the user decide.
import * as Global from "@zodezidez/core/global"
import * as Shell from "@zodezidez/core/shell"
import { isOneCommand } from "@zodezidez/core/util/one-command"
import { Effect } from "effect"
import type { InstanceContext } from "../../effect/instance-context.ts"
import * as BashArity from "../../permission/arity.ts"
import { below } from "../file/external-directory.ts"
import type { ToolContext } from "../tool.ts"
import type { Surroundings } from "./arguments.ts"
import { type Reading, read } from "./commands.ts"
import * as Grammar from "./grammar.ts"
import * as ShellID from "./id.ts"
import { findOutside } from "./places.ts"
import { acts, type Environment, isHarmless } from "./variables.ts"

interface CommandPatterns {
  /** The sources of the commands. */
  readonly patterns: ReadonlySet<string>
  /** The rules that the user can allow for good. */
  readonly always: ReadonlySet<string>
  /** Which of them allows each pattern that one alone allows. */
  readonly rules: ReadonlyMap<string, string>
}

export interface Scan extends CommandPatterns {
  /** Folders outside the project. */
  readonly dirs: ReadonlySet<string>
  /** Those of them where nothing is changed. */
  readonly onlyRead: ReadonlySet<string>
}

/** The patterns for the commands of a text. `reading` is missing where nothing here can read its language. */
export const commandPatterns = (
  text: string,
  reading: Reading | undefined,
  environment: Environment = {},
): CommandPatterns => {
  const patterns = new Set<string>()
  const always = new Set<string>()
  const rules = new Map<string, string>()
  for (const { parts, text, moves, assignments } of reading?.commands ?? []) {
    if (moves) continue
    patterns.add(text)
    const action = BashArity.prefix(parts.map((part) => part.text)).join(" ")
    // A wildcard would be one of the rule too, and a variable can stand for any command.
    if (/[*?$`]/.test(action)) continue
    always.add(`${action} *`)
    if (assignments.every(isHarmless)) rules.set(text, `${action} *`)
  }
  for (const other of reading?.others ?? []) patterns.add(other)
  for (const assignment of reading?.assignments ?? []) if (acts(assignment, environment)) patterns.add(assignment.text)
  const whole = text.trim()
  if (!reading?.complete && whole !== "") patterns.add(whole)
  // The blank keeps a rule for the first command, such as "git *", from allowing those that may come after it.
  if (!reading?.complete && !isOneCommand(whole)) patterns.add(` ${whole}`)
  return { patterns, always, rules }
}

const unreadable = { flow: { type: "unclear", steps: [] }, redirects: true } as const

const parse = Effect.fn("ShellTool.parse")((text: string, kind: ShellID.Kind, powershell: boolean) =>
  Effect.tryPromise({
    try: () => Grammar.parse(text, powershell ? "powershell" : "bash", (root) => read(root, text, kind)),
    catch: (cause) => (cause instanceof Error ? cause : new Error("Failed to parse command", { cause })),
  }),
)

/** What a command line needs permission for when it runs in a directory. */
export const collect = Effect.fn("ShellTool.collect")(function* (
  text: string,
  directory: string,
  shell: string,
  instance: Pick<InstanceContext, "directory" | "worktree">,
  environment: Environment = process.env,
) {
  const kind = ShellID.toKind(Shell.name(shell))
  const reading = yield* parse(text, kind, Shell.ps(shell))
  const surroundings: Surroundings = {
    kind,
    shell,
    directory,
    home: Global.Path.home,
    environment,
    platform: process.platform,
  }
  const outside = yield* findOutside(reading ?? unreadable, surroundings, instance)
  const dirs = new Set(outside.keys())
  const onlyRead = new Set([...dirs].filter((folder) => outside.get(folder) === "read"))
  return { dirs, onlyRead, ...commandPatterns(text, reading, environment) } satisfies Scan
})

/** Fails when one of the permissions is refused. */
export const ask = Effect.fn("ShellTool.ask")(function* (
  context: Pick<ToolContext, "ask">,
  scan: Scan,
  command: string,
  /** Where it runs, as seen from the project's folder, when that is another one. */
  workdir?: string,
) {
  const directories = [...scan.dirs]
  if (directories.length > 0) {
    const patterns = directories.map(below)
    const reads = [...scan.onlyRead].map(below)
    const metadata = { command, directories, patterns }
    yield* context.ask({ permission: "external_directory", patterns, always: patterns, metadata, reads })
  }
  if (scan.patterns.size === 0) return
  const [patterns, always] = [[...scan.patterns], [...scan.always]]
  const metadata = { command, ...(workdir && { workdir }) }
  const lasting = { rules: scan.rules, whole: [command, workdir ?? ""] as const }
  yield* context.ask({ permission: ShellID.ToolID, patterns, always, metadata, lasting })
})
