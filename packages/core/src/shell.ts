// Chooses the shell that runs commands and terminals on this machine, and says how a command is handed to it.
import type { ChildProcess } from "node:child_process"
import { readFileSync, statSync } from "node:fs"
import * as path from "node:path"
import { setTimeout as sleep } from "node:timers/promises"
import { Flag } from "./flag/flag.ts"
import { windowsPath } from "./util/path.ts"
import { signalTree, taskkill } from "./util/process-tree.ts"
import { which } from "./util/which.ts"

interface Traits {
  /** Takes `-l` to start as a login shell. */
  readonly login?: true
  /** Understands POSIX shell syntax. */
  readonly posix?: true
  /** A PowerShell. */
  readonly ps?: true
  /** Never used for the agent's commands. */
  readonly deny?: true
}

const shells: Readonly<Record<string, Traits>> = {
  bash: { login: true, posix: true },
  dash: { login: true, posix: true },
  fish: { login: true, deny: true },
  ksh: { login: true, posix: true },
  nu: { deny: true },
  powershell: { ps: true },
  pwsh: { ps: true },
  sh: { login: true, posix: true },
  zsh: { login: true, posix: true },
}

const fallback = ["/bin/bash", "/bin/zsh", "/bin/sh"]

/** What the choice depends on. */
export interface Machine {
  readonly platform: NodeJS.Platform
  readonly environment: Readonly<Record<string, string | undefined>>
  /** The configured path of Git Bash. */
  readonly gitBash: string | undefined
  readonly which: (name: string) => string | undefined
  /** The size of a regular file; undefined for anything else. */
  readonly fileSize: (path: string) => number | undefined
  /** The text of the system's list of shells. */
  readonly shellList: () => string
}

export interface Item {
  readonly path: string
  /** The shell's plain name when that is enough to find it, else its path. */
  readonly name: string
  /** Whether the agent's commands may use it. */
  readonly acceptable: boolean
}

// A shell expands `$` and backquotes in double quotes and knows no escapes for control characters.
const needsSingleQuotes = /[$`\p{Cc}]/u

const quote = (command: string) =>
  needsSingleQuotes.test(command) ? `'${command.replaceAll("'", () => "'\\''")}'` : JSON.stringify(command)

// The login files of many systems begin the search path anew. What they dropped goes back in front: it leads to the tools
// of the project, or of the terminal, from which the server was started.
const keepSearchPath = (searchPath: string) => `set -- ${quote(`${searchPath}:`)} ""
while [[ -n "$1" ]]; do
  [[ "$1" != /* || ":\${PATH}:" == *":\${1%%:*}:"* ]] || set -- "$1" "$2\${1%%:*}:"
  set -- "\${1#*:}" "$2"
done
PATH="$2$PATH"`

// Nobody can answer where an alias such as `rm -i` asks: the program then does nothing and reports success. An alias that
// leads to another program, such as a trash, stays.
const dropQuestions = ["rm", "cp", "mv"]
  .map((name) => {
    const asks = `[^[:alnum:]_-]${name}[[:blank:]](.*[[:blank:]])?-(-interactive|[[:alpha:]]*[iI])`
    return `[[ "$(alias ${name} 2>&1)" =~ ${asks} ]] && unalias ${name}`
  })
  .join("; ")

// The user's own `cd` comes first: it may choose the project's Node, Python or Ruby. What it prints is no command's output.
// zsh knows its alias only in `eval`. An alias, like the start-up files, may change the parameters or put another directory in
// the place of the one in which the shell was started. Where neither `cd` gets there, no command runs.
const enter = (directory: string) => `set -- ${quote(directory)}
eval 'cd "$1"' >/dev/null 2>&1 || true
set -- ${quote(directory)}
[[ "$PWD" -ef "$1" && . -ef "$1" ]] || builtin cd -- "$1" >/dev/null &&`

// Both load the user's settings first, which may leave the directory, and only then run the command.
// Login files often read `.bashrc` already. Were `cd` still an alias when it is read again, the function behind that would
// call itself without end. The alias is put back as a command, so nothing that a trap prints may get into it.
const bashScript = (command: string, directory: string, searchPath: string) => `shopt -s expand_aliases
zodezidez_cd="$({ trap - DEBUG ERR; } >/dev/null; alias cd 2>/dev/null || true)"
unalias cd 2>/dev/null || true
[[ -f ~/.bashrc ]] && source ~/.bashrc >/dev/null 2>&1 || true
alias cd >/dev/null 2>&1 || eval "$zodezidez_cd"
unset zodezidez_cd
${keepSearchPath(searchPath)}
${dropQuestions}
${enter(directory)}
eval ${quote(command)}`

// With the user's options `=~` may need a module that is not installed, and its failure would end the script. The options of
// sh forbid a function without a name, so the aliases are dropped in a text of their own.
const zshScript = (command: string, directory: string, searchPath: string) =>
  `[[ -f ~/.zshenv ]] && source ~/.zshenv >/dev/null 2>&1 || true
[[ -f "\${ZDOTDIR:-$HOME}/.zshrc" ]] && source "\${ZDOTDIR:-$HOME}/.zshrc" >/dev/null 2>&1 || true
${keepSearchPath(searchPath)}
emulate -R zsh -c ${quote(dropQuestions)} 2>/dev/null || true
${enter(directory)}
eval ${quote(command)}`

export const make = (machine: Machine) => {
  const { platform, environment } = machine
  const windows = platform === "win32"

  const name = (shell: string) =>
    (windows ? path.win32.parse(windowsPath(shell, platform)).name : path.posix.basename(shell)).toLowerCase()
  const traits = (shell: string): Traits => shells[name(shell)] ?? {}

  const gitbash = () => {
    if (!windows) return undefined
    if (machine.gitBash) return machine.gitBash
    const git = machine.which("git")
    if (!git) return undefined
    const bash = path.win32.join(git, "..", "..", "bin", "bash.exe")
    return machine.fileSize(bash) ? bash : undefined
  }

  const fullPath = (shell: string) => {
    if (!windows) return shell
    const given = windowsPath(shell, platform)
    const isBash = name(given) === "bash"
    if (/[\\/]/.test(given)) return (given.startsWith("/") && isBash && gitbash()) || given
    return (isBash && gitbash()) || machine.which(given) || given
  }

  const resolve = (shell: string) => {
    const full = fullPath(shell)
    if (!(windows ? path.win32 : path.posix).isAbsolute(full)) return machine.which(full)
    return machine.fileSize(full) === undefined ? undefined : full
  }

  const candidates = (): ReadonlyArray<string> => {
    if (windows) {
      const found = [machine.which("pwsh"), machine.which("powershell"), gitbash(), environment.COMSPEC || "cmd.exe"]
      return [...new Set(found.flatMap((shell) => (shell ? [fullPath(shell)] : [])))]
    }
    try {
      const text = machine.shellList()
      if (text === "") return fallback
      return [...new Set(text.split("\n").filter((line) => line.trim() !== "" && !line.startsWith("#")))]
    } catch {
      return fallback
    }
  }

  const standard = () => {
    if (windows) return candidates()[0]!
    return platform === "darwin" ? "/bin/zsh" : (machine.which("bash") ?? "/bin/sh")
  }

  const choice = (allowed: (shell: string) => boolean) => {
    const select = (wish = "") => (wish && allowed(wish) && resolve(wish)) || standard()
    let own: string | undefined
    const choose = (configured?: string) => {
      if (configured) return select(configured)
      own ??= select(environment.SHELL)
      return own
    }
    /** Forgets the choice that is kept for callers without a configured shell. */
    const reset = () => {
      own = undefined
    }
    return Object.assign(choose, { reset })
  }

  const isAcceptable = (shell: string) => !traits(shell).deny

  return {
    name,
    login: (shell: string) => traits(shell).login === true,
    posix: (shell: string) => traits(shell).posix === true,
    ps: (shell: string) => traits(shell).ps === true,
    gitbash,
    /** The shell for terminals and for the user's own commands. */
    preferred: choice(() => true),
    /** The shell for the agent's commands. */
    acceptable: choice(isAcceptable),
    list: async (): Promise<ReadonlyArray<Item>> =>
      candidates()
        .filter((shell) => resolve(shell))
        .map((shell) => {
          const full = fullPath(shell)
          return { path: full, name: resolve(name(shell)) ? name(shell) : full, acceptable: isAcceptable(shell) }
        }),
    /** The arguments with which a shell runs a command in a directory, with what it finds on the given search path. */
    args: (shell: string, command: string, directory: string, searchPath = ""): Array<string> => {
      const kind = name(shell)
      const kept = windows ? "" : searchPath
      if (kind === "zsh") return ["-l", "-c", zshScript(command, directory, kept), "zodezidez", directory]
      if (kind === "bash") return ["-l", "-c", bashScript(command, directory, kept), "zodezidez", directory]
      if (kind === "cmd") return ["/c", command]
      return traits(shell).ps ? ["-NoProfile", "-Command", command] : ["-c", command]
    },
  }
}

export const { name, login, posix, ps, gitbash, preferred, acceptable, list, args } = make({
  platform: process.platform,
  environment: process.env,
  gitBash: Flag.ZODEZIDEZ_GIT_BASH_PATH,
  which,
  fileSize: (file) => {
    try {
      const status = statSync(file)
      return status.isFile() ? status.size : undefined
    } catch {
      return undefined
    }
  },
  shellList: () => readFileSync("/etc/shells", "utf8"),
})

export const SIGKILL_TIMEOUT_MS = 200

/** Ends a process with everything that it started. */
export const killTree = async (
  child: Pick<ChildProcess, "pid" | "kill">,
  { exited = () => false }: { readonly exited?: (() => boolean) | undefined } = {},
) => {
  if (child.pid === undefined || exited()) return
  if (process.platform === "win32") {
    await taskkill(child.pid)
    return
  }
  await signalTree(child, "SIGTERM")
  await sleep(SIGKILL_TIMEOUT_MS)
  if (!exited()) await signalTree(child, "SIGKILL")
}
