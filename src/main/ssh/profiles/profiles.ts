// The named hosts of the user's OpenSSH configuration, with which the connection form can be filled.
import { readFile } from "node:fs/promises"
import { dirname, join, resolve } from "node:path"
import { escapeRegExp } from "@zodezidez/core/util/escape-regexp"
import type { SshConnectionProfile } from "../../../bridge/records/ssh.ts"
import { expandSshPath, STARTS_AT_HOME } from "./expand-path.ts"
import { includedFiles } from "./include.ts"

interface Entry {
  readonly keyword: string
  readonly values: readonly string[]
}

interface Block {
  /**
   * Empty for a Match block, which therefore applies to no host.
   */
  readonly patterns: readonly string[]
  readonly directives: Entry[]
}

/**
 * A "#" opens a comment at the start of a line or after a space, so "a#b" stays whole. Quotes hold
 * a value with spaces together and are then removed: `IdentityFile "~/my keys/id"` gives the
 * keyword "identityfile" and one value. A blank line gives nothing.
 */
function parseLine(line: string): Entry[] {
  const words = line.replace(/(?:^|\s)#.*/, "").match(/(?:"[^"]*"|'[^']*'|\S)+/g) ?? []
  const [keyword, ...values] = words.map((word) => word.replace(/^["']|["']$/g, ""))
  return keyword === undefined ? [] : [{ keyword: keyword.toLowerCase(), values }]
}

/**
 * `seen` is shared by the whole read, so a file counts once, where it is first met, and files that
 * include each other come to an end.
 */
async function readSshConfig(path: string, home: string, seen: Set<string>): Promise<Entry[]> {
  const file = resolve(path)
  if (seen.has(file)) return []
  seen.add(file)
  // A file that can't be read offers no profile.
  const text = await readFile(file, "utf8").catch(() => "")
  const absolute = (pattern: string) =>
    STARTS_AT_HOME.test(pattern) ? expandSshPath(pattern, home) : resolve(dirname(file), pattern)

  const entries: Entry[] = []
  for (const entry of text.split(/\r?\n/).flatMap(parseLine)) {
    if (entry.keyword !== "include") {
      entries.push(entry)
      continue
    }
    const files = await Promise.all(entry.values.map(absolute).map(includedFiles))
    // Files of all the line's patterns are sorted together and read one after another. Their
    // entries take the place of the Include line, since an earlier value wins later on.
    for (const included of files.flat().sort()) entries.push(...(await readSshConfig(included, home, seen)))
  }
  return entries
}

function blocksOf(entries: readonly Entry[]): Block[] {
  // Holds the lines above the first Host, which apply to every name.
  const blocks: Block[] = [{ patterns: ["*"], directives: [] }]
  for (const entry of entries) {
    if (entry.keyword === "host") blocks.push({ patterns: entry.values, directives: [] })
    else if (entry.keyword === "match") blocks.push({ patterns: [], directives: [] })
    else blocks.at(-1)?.directives.push(entry)
  }
  return blocks
}

function matchesHost(pattern: string, name: string) {
  const source = pattern.replace(/./gs, (sign) => (sign === "*" ? ".*" : sign === "?" ? "." : escapeRegExp(sign)))
  return new RegExp(`^${source}$`, "i").test(name)
}

/**
 * One matching exclusion outweighs any match, wherever it stands in the line: `* !db` covers "web"
 * but not "db". A line with nothing but exclusions covers no host.
 */
const applies = ({ patterns }: Block, name: string) =>
  patterns.some((pattern) => !pattern.startsWith("!") && matchesHost(pattern, name)) &&
  !patterns.some((pattern) => pattern.startsWith("!") && matchesHost(pattern.slice(1), name))

function profileFromBlocks(name: string, blocks: readonly Block[], home: string): SshConnectionProfile {
  const directives = blocks.filter((block) => applies(block, name)).flatMap((block) => block.directives)
  // Values come in the order of the file, so the first is the one that applies. A directive
  // without a value is passed over.
  const valuesOf = (keyword: string) => directives.flatMap((it) => (it.keyword === keyword && it.values[0]) || [])
  const [username] = valuesOf("user")
  const [key] = valuesOf("identityfile")
  // Takes the first usable port, not simply the first: with 70000 and then 2222, the result is
  // 2222. Without a usable one the profile has no port at all.
  const port = valuesOf("port")
    .map(Number)
    .find((value) => Number.isInteger(value) && value >= 1 && value <= 65_535)
  return {
    name,
    host: valuesOf("hostname").find((host) => host !== name) ?? name,
    ...(username && { username }),
    ...(port && { port }),
    ...(key && { privateKeyPath: expandSshPath(key, home) }),
  }
}

export async function listSshConnectionProfiles(sshDirectory: string): Promise<SshConnectionProfile[]> {
  const home = dirname(sshDirectory)
  const blocks = blocksOf(await readSshConfig(join(sshDirectory, "config"), home, new Set()))
  // Patterns and exclusions name no single host, so they get no profile, though their directives
  // still apply. The set keeps the order of first mention and gives a repeated alias one profile.
  const names = new Set(blocks.flatMap(({ patterns }) => patterns).filter((name) => /^[^*!?[]+$/.test(name)))
  return [...names].map((name) => profileFromBlocks(name, blocks, home))
}
