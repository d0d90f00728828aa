// Reads the names out of Git's patches, and aims a recorded patch at a file. Lines end at LF only: a CR before it is
// part of the file's text.

const HEADER = "diff --git "
const escapes: Readonly<Record<string, string>> = { t: "\t", n: "\n", r: "\r", '"': '"', "\\": "\\" }

const isQuoted = (text: string) => text.length > 1 && text.startsWith('"') && text.endsWith('"')

export function unquoteGitPath(text: string): string {
  if (!isQuoted(text)) return text
  return text.slice(1, -1).replace(/((?:\\[0-7]{1,3})+)|\\(.)/gs, (match, octals?: string, character = "") => {
    const bytes = octals?.split("\\").slice(1)
    return bytes ? Buffer.from(bytes.map((byte) => Number.parseInt(byte, 8))).toString() : (escapes[character] ?? match)
  })
}

function quoteGitPath(path: string): string {
  const escaped = path.replace(/["\\\t\n\r]/g, (character) => JSON.stringify(character).slice(1, -1))
  return escaped === path ? path : `"${escaped}"`
}

/** Git leaves a name with blanks unquoted. Both sides name the same file, though, so the line splits in its middle. */
function headerFile(line: string): string | undefined {
  const sides = line.slice(HEADER.length)
  const middle = (sides.length - 1) / 2
  const [source, target] = [unquoteGitPath(sides.slice(0, middle)), unquoteGitPath(sides.slice(middle + 1))]
  return target.startsWith("b/") && source === `a/${target.slice(2)}` ? target.slice(2) : undefined
}

/** Every file that a diff names, under its old and its new name. */
export function filesOfDiff(diff: string): string[] {
  return diff.split("\n").flatMap((line) => {
    if (line.startsWith(HEADER)) return headerFile(line) ?? []
    const renamed = /^(?:rename (?:from|to)|copy to) (.+)/s.exec(line)
    return renamed ? unquoteGitPath(renamed[1]!) : []
  })
}

/** Below the first hunk a line that begins with "--- " is a removed line, not a header. */
function splitPatch(patch: string) {
  const lines = patch.split("\n")
  const firstHunk = lines.findIndex((line) => line.startsWith("@@"))
  const end = firstHunk < 0 ? lines.length : firstHunk
  return { headers: lines.slice(0, end), hunks: lines.slice(end) }
}

/** Whether the patch of one file made that file. */
export function createsFile(patch: string): boolean {
  const { headers, hunks } = splitPatch(patch)
  return headers.some((line) => line.startsWith("new file mode")) || /^@@ -0,0 \+\d+(?:,\d+)? @@/.test(hunks[0] ?? "")
}

/** The text of the file that a patch made. */
export function createdText(patch: string): string {
  const { hunks } = splitPatch(patch)
  const lines = hunks.filter((line) => line.startsWith("+")).map((line) => `${line.slice(1)}\n`)
  return hunks.some((line) => line.startsWith("\\")) ? lines.join("").slice(0, -1) : lines.join("")
}

/** The patch with `name`, a path with "/" in the project, in its headers. Nothing unless it is about one file. */
export function patchForTarget(name: string, patch: string): string | undefined {
  const { headers, hunks } = splitPatch(patch)
  const count = (start: string) => headers.filter((line) => line.startsWith(start)).length
  const opensAnother = (line: string, index: number) =>
    line.startsWith(HEADER) ||
    line.startsWith("Index: ") ||
    (line.startsWith("--- ") && hunks[index + 1]?.startsWith("+++ ") && hunks[index + 2]?.startsWith("@@"))
  if ((count(HEADER) || count("Index: ") || count("--- ")) !== 1 || hunks.some(opensAnother)) return undefined

  const [source, target] = [quoteGitPath(`a/${name}`), quoteGitPath(`b/${name}`)]
  const rewritten = headers.flatMap((line) => {
    if (line.startsWith(HEADER) || line.startsWith("Index: ")) return `${HEADER}${source} ${target}`
    if (line.startsWith("--- ")) return `--- ${source}`
    if (line.startsWith("+++ ")) return `+++ ${target}`
    return /^={3,}$/.test(line) ? [] : line
  })
  const lines = [...rewritten, ...hunks]
  return `${lines.slice(0, lines.findLastIndex(Boolean) + 1).join("\n")}\n`
}
