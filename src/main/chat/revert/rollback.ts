// Undoes in a local project's folder what the server's revert left of the agent's changes: all of them outside Git,
// and those of ignored files inside. It touches nothing outside the project and skips what no longer fits.
import { realpath, stat, unlink } from "node:fs/promises"
import { dirname, join, relative, sep } from "node:path"
import { unlessMissing } from "@zodezidez/core/util/missing"
import { contains } from "@zodezidez/core/util/path"
import { realTarget } from "@zodezidez/core/util/real-path"
import type { DiagnosticCode } from "../../diagnostics/names.ts"
import { runLocalGit } from "../../git/runner.ts"
import { filesOfDiff, patchForTarget } from "./git-patch.ts"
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

async function reversePatch(root: string, target: string, patch: string): Promise<boolean> {
  const input = patchForTarget(relative(root, target).replaceAll(sep, "/"), patch)
  if (!input || !(await entryAt(target))) return false
  // Git applies all of a patch or nothing. In a repository above the project it would skip the file and report success.
  const options = { input, env: { GIT_CEILING_DIRECTORIES: dirname(root) }, settings: ["core.autocrlf=false"] }
  return runLocalGit(root, ["apply", "--no-index", "--reverse", "--whitespace=nowarn", "-"], options).then(
    ({ exitCode }) => exitCode === 0,
    () => false,
  )
}

async function restoreModifiedFile(root: string, target: string, changes: readonly FileChange[], report: Report) {
  let isRestored = false
  for (const change of changes.toReversed()) {
    if (change.status !== "modified") continue
    const isApplied = await reversePatch(root, target, change.patch)
    report(isApplied ? "revert-file-restored" : "revert-file-skipped-patch-mismatch", target)
    isRestored ||= isApplied
  }
  return isRestored
}

async function removal(target: string): Promise<DiagnosticCode> {
  const entry = await entryAt(target)
  if (!entry) return "revert-file-skipped-missing"
  if (entry.isDirectory()) return "revert-file-skipped-directory"
  await unless(removalConflicts, unlink(target))
  return (await entryAt(target)) ? "revert-file-skipped-removal-conflict" : "revert-file-removed"
}

async function removeAddedFile(target: string, changes: readonly FileChange[], report: Report) {
  const [addition, ...duplicates] = changes.filter(({ status }) => status === "added")
  if (!addition) return false
  for (const _ of duplicates) report("revert-file-skipped-duplicate", target)
  report("revert-file-candidate", target)
  const outcome = await removal(target)
  report(outcome, target)
  return outcome === "revert-file-removed"
}

/**
 * `serverDiff` runs from before the server's revert to after it: the files that it names are finished. Answers the
 * number of files restored plus the number removed.
 */
export async function rollBackFiles(
  directory: string,
  changes: readonly FileChange[],
  serverDiff: string,
  report: Report,
): Promise<number> {
  const root = changes.length > 0 && (await unlessMissing(realpath(directory)))
  if (!root) return 0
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

  const files = [...byTarget]
  const restored = await Promise.all(files.map(([target, own]) => restoreModifiedFile(root, target, own, report)))
  const removed = await Promise.all(files.map(([target, own]) => removeAddedFile(target, own, report)))
  return [...restored, ...removed].filter(Boolean).length
}
