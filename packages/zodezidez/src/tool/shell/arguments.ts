// Finds the paths among a command's arguments, as far as its text alone tells them.
import { posix, win32 } from "node:path"
import type { Use } from "@zodezidez/core/util/rule-limits"
import { type Command, unquotePosix, words } from "./command.ts"
import { CWD } from "./commands.ts"
import { goesHome } from "./flow.ts"
import type { Kind } from "./id.ts"

/** The commands whose arguments are paths. */
const FILES = words(`rm cp mv mkdir touch chmod chown cat
  get-content set-content add-content copy-item move-item remove-item new-item rename-item`).union(CWD)
const CMD_FILES = words("copy del dir erase md mkdir move rd ren rename rmdir type")

/** Whether a command touches nothing but the paths among its arguments. */
export const touchesOnlyArguments = ({ name }: Command) => FILES.has(name)

/** PowerShell's parameters whose value is a path. */
const FLAGS = words("-destination -literalpath -path")

const isPowerShell = (kind: Kind) => kind === "pwsh" || kind === "powershell"

const isOption = (text: string, { name }: Command, kind: Kind) =>
  text.startsWith("-") || (kind === "cmd" && text.startsWith("/")) || (name === "chmod" && text.startsWith("+"))

export interface PathArgument {
  /** As it is written. */
  readonly text: string
  readonly use: Use
}

/** A copy that may make a link, or has its target in front, could change what it copies from. */
const isPlainCopy = ({ name, args }: Command, options: RegExp) =>
  name === "cp" && args.every(({ text }) => !text.startsWith("-") || options.test(text))

/** Whether a command uses a device for what it gives and takes, and neither moves nor replaces it. */
export const usesDevices = (command: Command) => command.name === "cat" || isPlainCopy(command, /^-[fnpuv]+$/)

/** The arguments that name files or directories. */
export const pathArguments = (command: Command, kind: Kind): ReadonlyArray<PathArgument> => {
  if (!FILES.has(command.name) && !(kind === "cmd" && CMD_FILES.has(command.name))) return []
  if (kind === "bash" && goesHome(command)) return [{ text: "~", use: "read" }]
  const paths = command.args.filter(({ type, text }, index) => {
    if (!isPowerShell(kind)) return !isOption(text, command, kind)
    const before = command.args[index - 1]
    return (
      type !== "command_parameter" || (before?.type === "command_parameter" && FLAGS.has(before.text.toLowerCase()))
    )
  })
  const onlyReads = command.moves || /^(?:cat|get-content|type)$/.test(command.name)
  const copies = kind === "bash" && isPlainCopy(command, /^-[HLPRadfnpruvx]+$/)
  return paths.map(({ text }, index) => ({
    text,
    use: onlyReads || (copies && index < paths.length - 1) ? "read" : "write",
  }))
}

const READERS = words("[ cat cmp cut diff echo egrep fgrep grep head ls nl pwd realpath stat tail test tr true wc")

/** Whether a command changes nothing in the folder where it runs, whatever its arguments are. */
export const leavesFolder = ({ name, moves }: Command) => moves || READERS.has(name)

/** What the meaning of an argument depends on. */
export interface Surroundings {
  readonly kind: Kind
  /** The path of the shell program. */
  readonly shell: string
  /** Where the command runs. */
  readonly directory: string
  readonly home: string
  readonly environment: Readonly<Record<string, string | undefined>>
  readonly platform: NodeJS.Platform
}

/** A word without the quotes around it. */
const unquote = (word: string) => /^(["'])(.*)\1$/s.exec(word)?.[2] ?? word

const variable = ({ environment, platform }: Surroundings, name: string) => {
  const same = (key: string) => (platform === "win32" ? key.toLowerCase() === name.toLowerCase() : key === name)
  return environment[Object.keys(environment).find(same) ?? name] ?? ""
}

/** Fills in the variables of PowerShell whose values are known. */
const expandPowerShell = (text: string, at: Surroundings) => {
  const { dirname } = at.platform === "win32" ? win32 : posix
  const places: Readonly<Record<string, string>> = {
    home: at.home,
    pwd: at.directory,
    pshome: dirname(at.shell),
  }
  return text
    .replace(/\$(?:\{env:([^}]+)\}|env:([a-z_]\w*))/gi, (_, braced, plain) => variable(at, braced ?? plain))
    .replace(/\$(home|pwd|pshome)(?=[\\/]|$)/gi, (_, name: string) => places[name.toLowerCase()]!)
}

/** Whether only the running shell can tell what the text means. */
const isDynamic = (text: string, powershell: boolean) =>
  /^@?\(|\$[({]|`/.test(text) || (powershell ? /\$(?!env:)/i : /\$/).test(text)

/** A PowerShell path without the provider in front of it. Only the file system's paths are of interest. */
const withoutProvider = (text: string) => {
  const [, name = "", separator, rest] = /^([a-z]+)(::?)(.*)$/is.exec(text) ?? []
  if (!separator) return text
  if (separator === "::") return name.toLowerCase() === "filesystem" ? rest : undefined
  return name.length === 1 ? text : undefined
}

/** The path that an argument means, still relative to the command's directory; undefined when it can't be known. */
export const pathOf = (argument: string, at: Surroundings): string | undefined => {
  const powershell = isPowerShell(at.kind)
  // Under Windows a backslash in a POSIX shell is most likely meant to separate folders.
  const plain = at.kind === "bash" && at.platform !== "win32" ? unquotePosix(argument) : unquote(argument)
  const expanded = powershell ? expandPowerShell(plain, at) : plain
  const { join } = at.platform === "win32" ? win32 : posix
  const absolute = /^~(?=[\\/]|$)/.test(expanded) ? join(at.home, expanded.slice(1)) : expanded
  const fixed = absolute.replace(/[?*[].*$/s, "")
  if (fixed === "" || isDynamic(fixed, powershell)) return undefined
  return (powershell ? withoutProvider(fixed) : fixed) || undefined
}
