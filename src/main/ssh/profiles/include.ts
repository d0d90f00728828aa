// The files that a pattern of an Include line names.
import { readdir } from "node:fs/promises"
import { dirname, join, sep } from "node:path"
import { escapeRegExp } from "@zodezidez/core/util/escape-regexp"

const withSlashes = (path: string) => path.replaceAll(sep, "/")

const WILDCARDS: Record<string, string> = { "**": ".*", "*": "[^/]*", "?": "[^/]" }

/** Nothing for a pattern with a bad class. */
function globMatcher(pattern: string): RegExp | undefined {
  const source = pattern.replace(/\*\*|\[[^\]]+\]|./gs, (token) =>
    token.length > 2 ? token : (WILDCARDS[token] ?? escapeRegExp(token)),
  )
  try {
    return new RegExp(`^${source}$`)
  } catch {
    return undefined
  }
}

async function walk(folder: string, depth: number): Promise<string[]> {
  // A folder that can't be read holds no configuration.
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  const found = entries.map(async (entry) => {
    const path = join(folder, entry.name)
    if (!entry.isDirectory()) return [path]
    return depth > 1 ? walk(path, depth - 1) : []
  })
  return (await Promise.all(found)).flat()
}

/** Takes an absolute pattern. */
export async function includedFiles(pattern: string): Promise<string[]> {
  const first = pattern.search(/[*?[!]/)
  if (first === -1) return [pattern]
  const matcher = globMatcher(withSlashes(pattern))
  if (!matcher) return []
  const rest = withSlashes(pattern.slice(first))
  const depth = rest.includes("**") ? Number.POSITIVE_INFINITY : rest.split("/").length
  const files = await walk(dirname(pattern.slice(0, first + 1)), depth)
  return files.filter((file) => matcher.test(withSlashes(file)))
}
