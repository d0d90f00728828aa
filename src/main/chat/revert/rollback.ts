// Undoes in a local project's folder what the server's revert left of the agent's changes: all of them outside Git,
// and those of ignored files inside. It touches nothing outside the project and skips what no longer fits.
import { chmod, copyFile, mkdtemp, readFile, realpath, rm, stat } from "node:fs/promises"
import { tmpdir } from "node:os"
import { dirname, join, relative } from "node:path"
import { unlessMissing } from "@zodezidez/core/util/missing"
import { contains } from "@zodezidez/core/util/path"
import { realTarget } from "@zodezidez/core/util/real-path"
import { begin as beginReplacement, type Replacement } from "@zodezidez/core/util/replace-files"
import type { DiagnosticCode } from "../../diagnostics/names.ts"
import { runLocalGit } from "../../git/runner.ts"
import { filesOfDiff, patchForTarget } from "./git-patch.ts"
import { cancelledText } from "./not-restored.ts"
import { type GitLocation, recordedPath } from "./target-path.ts"
import type { FileChange } from "./tool-changes.ts"

/** Takes note of a step, with the folder or file that it concerns. */
export type Report = (code: DiagnosticCode, path: string, count?: number) => void

const removalConflicts = ["ENOENT", "ENOTDIR", "EISDIR", "EPERM", "EBUSY", "EACCES"]

/** The result, or nothing after a failure with one of these codes. */
const unless = <Result>(codes: readonly string[], work: Promise<Result>) =>
  work.catch((error: NodeJS.ErrnoException) => {
    if (!codes.includes(error.code ?? "")) throw error
    return undefined
  })

const entryAt = (path: string) => unless(["ENOENT", "ENOTDIR"], stat(path))
const realPathOf = (path: string) => unless(["ENOTDIR", "ELOOP"], realTarget(path))

async function gitWorktree(root: string): Promise<GitLocation | undefined> {
  // Without Git there is no repository either.
  const result = await runLocalGit(root, ["rev-parse", "--show-toplevel", "--show-prefix"]).catch(() => undefined)
  const [topLevel, prefix = ""] = result?.exitCode === 0 ? result.stdout.toString().split("\n") : []
  return topLevel ? { topLevel, prefix } : undefined
}

/** Whether a patch was taken back from the file "file" of a folder, where nothing else is. */
async function reversePatch(folder: string, patch: string): Promise<boolean> {
  const input = patchForTarget("file", patch)
  if (!input) return false
  // In a repository above the folder Git would skip the file and report success.
  const options = { input, env: { GIT_CEILING_DIRECTORIES: dirname(folder) }, settings: ["core.autocrlf=false"] }
  const apply = (...args: string[]) =>
    runLocalGit(folder, ["apply", "--no-index", "--reverse", "--whitespace=nowarn", ...args, "-"], options)
  const isFitting = await apply("--check").then(
    ({ exitCode }) => exitCode === 0,
    () => false,
  )
  if (!isFitting) return false
  const { exitCode, stderr } = await apply()
  if (exitCode !== 0) throw new Error(stderr.toString())
  return true
}

/** Lends a copy of a file, the file "file" of a folder. */
async function withCopy<Result>(target: string, use: (folder: string, copy: string) => Promise<Result>) {
  const folder = await mkdtemp(join(tmpdir(), "revert-"))
  try {
    const copy = join(folder, "file")
    await copyFile(target, copy)
    return await use(folder, copy)
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}

/** Puts a file back to what it was without the changes that can be taken back, and tells how many those were. */
async function restoreModifiedFile(
  target: string,
  changes: readonly FileChange[],
  files: Replacement,
  report: Report,
): Promise<number> {
  const modifications = changes.filter((change) => change.status === "modified").toReversed()
  const info = modifications.length > 0 ? await entryAt(target) : undefined
  if (!info?.isFile()) return 0
  return withCopy(target, async (folder, version) => {
    let reversed = 0
    for (const { patch } of modifications) {
      const isReversed = await reversePatch(folder, patch)
      report(isReversed ? "revert-file-restored" : "revert-file-skipped-patch-mismatch", target)
      if (isReversed) reversed++
    }
    if (reversed > 0) {
      await chmod(version, info.mode)
      await files.put(Buffer.from(version), Buffer.from(target))
    }
    return reversed
  })
}

/** Whether a file holds what the agent left in it, and so nothing that exists nowhere else. */
async function isAsLeft(target: string, changes: readonly FileChange[]): Promise<boolean> {
  const later = changes.slice(changes.findLastIndex(({ status }) => status !== "modified"))
  return withCopy(target, async (folder, copy) => {
    for (const change of later.toReversed()) {
      if (change.status !== "modified") return (await readFile(copy, "utf8")) === change.text
      if (!(await reversePatch(folder, change.patch))) return false
    }
    return false
  })
}

async function removal(target: string, changes: readonly FileChange[], files: Replacement): Promise<DiagnosticCode> {
  const entry = await entryAt(target)
  if (!entry) return "revert-file-skipped-missing"
  if (entry.isDirectory()) return "revert-file-skipped-directory"
  if (!entry.isFile() || !(await isAsLeft(target, changes))) return "revert-file-skipped-patch-mismatch"
  await unless(removalConflicts, files.remove(Buffer.from(target)))
  return (await entryAt(target)) ? "revert-file-skipped-removal-conflict" : "revert-file-removed"
}

/** Whether the file is gone. */
async function removeAddedFile(target: string, own: readonly FileChange[], files: Replacement, report: Report) {
  const additions = own.filter(({ status }) => status === "added").length
  for (let duplicate = 1; duplicate < additions; duplicate++) report("revert-file-skipped-duplicate", target)
  report("revert-file-candidate", target)
  const outcome = await removal(target, own, files)
  report(outcome, target)
  return outcome === "revert-file-removed"
}

export interface RolledBack {
  /** The number of files restored plus the number removed. */
  readonly count: number
  /** The real paths of the files that are as they were before all of the changes. */
  readonly complete: ReadonlySet<string>
}

/**
 * `serverDiff` runs from before the server's revert to after it: the files that it names are finished. When a file can't be
 * written, all are put back, and the error names it.
 */
export async function rollBackFiles(
  directory: string,
  changes: readonly FileChange[],
  serverDiff: string,
  report: Report,
): Promise<RolledBack> {
  const root = changes.length > 0 && (await unlessMissing(realpath(directory)))
  if (!root) return { count: 0, complete: new Set() }
  const git = await gitWorktree(root)
  const finished = new Set(
    await Promise.all(filesOfDiff(serverDiff).map((name) => realPathOf(join(git?.topLevel ?? root, name)))),
  )

  const byTarget = new Map<string, FileChange[]>()
  for (const change of changes) {
    const path = recordedPath(root, git, change.file)
    const target = path && (await realPathOf(path))
    if (!target || target === root || !contains(root, target)) report("revert-file-skipped-outside-project", directory)
    else if (!finished.has(target)) byTarget.set(target, [...(byTarget.get(target) ?? []), change])
  }

  const files = beginReplacement(root)
  const failed: string[] = []
  const complete = new Set<string>()
  let count = 0
  const undo = async (target: string, own: readonly FileChange[]) => {
    const isNew = own.some(({ status }) => status === "added")
    const undone = isNew
      ? (await removeAddedFile(target, own, files, report)) && own.length
      : await restoreModifiedFile(target, own, files, report)
    if (undone) count++
    const wasThere = isNew && own[0]?.status !== "added"
    if (undone === own.length && !wasThere) complete.add(target)
  }
  await Promise.all([...byTarget].map(([target, own]) => undo(target, own).catch(() => failed.push(target))))
  if (failed.length > 0) {
    await files.undo()
    throw new Error(cancelledText(failed.map((target) => relative(root, target))))
  }
  await files.finish()
  return { count, complete }
}
