// Takes a patch of many files apart, and keeps the patches of one answer within a limit.
import { createTwoFilesPatch } from "diff"
import type { ChangedFile, Patch } from "./index.ts"

/** Git's own upper limit: patches show whole files unless fewer lines are asked for. */
export const PATCH_CONTEXT_LINES = 2 ** 31 - 1
/** For the patch of one file. */
export const MAX_PATCH_BYTES = 10_000_000
/** For the patch of all files, and for the sum of the patches in one answer. */
export const MAX_TOTAL_PATCH_BYTES = 10_000_000

/** A patch without changes. It stands for one that is missing or too long. */
export const emptyPatch = (file: string) => createTwoFilesPatch(file, file, "", "", "", "", { context: 0 })

const START = "diff --git "

/** One chunk for each file. The last one of a truncated patch may be incomplete, so it is dropped. */
export const splitGitPatch = ({ text, truncated }: Patch): ReadonlyArray<string> => {
  const starts = text.startsWith(START) ? [0] : []
  for (let at = text.indexOf(`\n${START}`); at !== -1; at = text.indexOf(`\n${START}`, at + 1)) starts.push(at + 1)
  const chunks = starts.map((start, index) => text.slice(start, starts[index + 1]))
  return truncated ? chunks.slice(0, -1) : chunks
}

const escapes: Readonly<Record<string, string>> = { t: "\t", n: "\n", r: "\r" }

/** Reads a text that begins with a quote; `end` is the position after the closing one. */
const parseQuotedPath = (text: string) => {
  const path: Array<string> = []
  for (let at = 1; at < text.length; at++) {
    const character = text.charAt(at)
    if (character === '"') return { path: path.join(""), end: at + 1 }
    if (character !== "\\") path.push(character)
    else {
      const escaped = text.charAt(++at)
      path.push(escapes[escaped] ?? escaped)
    }
  }
  return undefined
}

const fileFromDiffPath = (field: string | undefined) => {
  if (field === undefined || field === "/dev/null") return undefined
  const path = field.startsWith('"') ? (parseQuotedPath(field)?.path ?? field) : field.split("\t", 1)[0]!
  return path.replace(/^[ab]\//, "")
}

const fileFromGitHeader = (header: string) => {
  if (!header.startsWith('"')) {
    const second = header.indexOf(" b/")
    return second === -1 ? undefined : fileFromDiffPath(header.slice(second + 1))
  }
  const first = parseQuotedPath(header)
  return fileFromDiffPath((first && header.slice(first.end).trimStart()) || undefined)
}

/** The rest of the first line that begins with a text. */
const lineAfter = (chunk: string, beginning: string) => {
  const at = chunk.startsWith(beginning) ? 0 : chunk.indexOf(`\n${beginning}`) + 1
  if (at === 0 && !chunk.startsWith(beginning)) return undefined
  const end = chunk.indexOf("\n", at)
  return chunk.slice(at + beginning.length, end === -1 ? undefined : end)
}

/** The new name of the file that a chunk is about, or the old one of a deleted file. */
export const fileFromPatchChunk = (chunk: string) =>
  fileFromDiffPath(lineAfter(chunk, "+++ ")) ??
  fileFromDiffPath(lineAfter(chunk, "--- ")) ??
  fileFromGitHeader(lineAfter(chunk, START) ?? "")

/** The patches by file. `files` are those that the patch was asked for, in Git's order. */
export const patchesByFile = (patch: Patch, files: ReadonlyArray<Pick<ChangedFile, "file">>) => {
  const patches = new Map<string, string>()
  for (const [index, chunk] of splitGitPatch(patch).entries()) {
    const file = fileFromPatchChunk(chunk) ?? files[index]?.file
    if (file !== undefined) patches.set(file, (patches.get(file) ?? "") + chunk)
  }
  return patches
}

/** Lets patches through until their sum reaches the limit; the rest of the answer goes without. */
export class PatchBudget {
  private bytes = 0
  isSpent = false

  admit(file: string, patch: string) {
    if (this.isSpent) return emptyPatch(file)
    const total = this.bytes + Buffer.byteLength(patch)
    this.isSpent = total >= MAX_TOTAL_PATCH_BYTES
    if (total > MAX_TOTAL_PATCH_BYTES) return emptyPatch(file)
    this.bytes = total
    return patch
  }
}
