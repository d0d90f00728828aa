// Finds out which installer put the running program on the machine.
import { join } from "node:path"
import { Effect } from "effect"
import { NPM_PACKAGE, PACKAGE, TAP_FORMULA } from "./release.ts"
import type { Command, Runner } from "./runner.ts"

/** "curl" is the install script. */
export type Method = "curl" | "npm" | "yarn" | "pnpm" | "bun" | "brew" | "scoop" | "choco" | "unknown"

const checks = [
  { command: ["npm", "list", "-g", "--depth=0"], lists: NPM_PACKAGE },
  { command: ["yarn", "global", "list"], lists: NPM_PACKAGE },
  { command: ["pnpm", "list", "-g", "--depth=0"], lists: NPM_PACKAGE },
  { command: ["bun", "pm", "ls", "-g"], lists: NPM_PACKAGE },
  { command: ["brew", "list", "--formula", PACKAGE], lists: PACKAGE },
  { command: ["scoop", "list", PACKAGE], lists: PACKAGE },
  { command: ["choco", "list", "--limit-output", PACKAGE], lists: PACKAGE },
] as const satisfies ReadonlyArray<{ command: Command; lists: string }>

const scriptFolders = [join(".zodezidez", "bin"), join(".local", "bin")]

export const detect = Effect.fnUntraced(function* (runner: Runner, executable: string, firstArgument = "") {
  if (scriptFolders.some((folder) => executable.includes(folder))) return "curl" as Method
  // A manager that the program's own path names is the likeliest.
  const commandLine = `${executable} ${firstArgument}`.toLowerCase()
  const named = checks.filter(({ command }) => commandLine.includes(command[0]))
  for (const { command, lists } of new Set([...named, ...checks])) {
    if ((yield* runner.text(command)).includes(lists)) return command[0]
  }
  return "unknown"
})

/** The formula of our own tap when that one is installed, else Homebrew's. */
export const brewFormula = (runner: Runner) =>
  Effect.map(runner.text(["brew", "list", "--formula", TAP_FORMULA]), (listed) =>
    listed.includes(PACKAGE) ? TAP_FORMULA : PACKAGE,
  )
