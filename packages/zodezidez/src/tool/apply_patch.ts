// The tool with which a model adds, changes, moves and deletes several files at once. All sections are checked before
// the first file changes.
import * as FSUtil from "@zodezidez/core/fs-util"
import * as Bom from "@zodezidez/core/util/bom"
import { trimDiff } from "@zodezidez/core/util/file-diff"
import { Effect, Schema } from "effect"
import type { InstanceContext } from "../effect/instance-context.ts"
import * as InstanceState from "../effect/instance-state.ts"
import * as Patch from "../patch/index.ts"
import * as FileChange from "./file/change.ts"
import { assertExternalDirectory } from "./file/external-directory.ts"
import { withFileLocks } from "./file/lock.ts"
import { type Located, makeStep, planPatch, type Step } from "./file/patch-plan.ts"
import { absolutePath, rulePaths, worktreePath } from "./file/project-path.ts"
import * as Tool from "./tool.ts"

const description = `Changes files with a patch. The patch language is a small, file-oriented diff format that is easy to write and safe to apply. A patch stands inside an envelope:

*** Begin Patch
[ one or more file sections ]
*** End Patch

Inside the envelope, a patch is a sequence of file operations.
Each operation MUST start with a header that names the action and the file.
The headers are:

*** Add File: <path> - creates a new file. Every following line is a + line (the initial contents).
*** Delete File: <path> - removes an existing file. Nothing follows.
*** Update File: <path> - patches an existing file in place (optionally with a rename).

An example patch:

\`\`\`
*** Begin Patch
*** Add File: hello.txt
+Hello world
*** Update File: src/app.py
*** Move to: src/main.py
@@ def greet():
-print("Hi")
+print("Hello, world!")
*** Delete File: obsolete.txt
*** End Patch
\`\`\`

Remember:

- Every operation needs its header (Add, Delete or Update).
- New lines take the + prefix, even when the file is new.`

const Parameters = Schema.Struct({
  patchText: Schema.String.annotate({ description: "The full patch text that describes all changes to be made" }),
})

/**
 * True for markers with nothing between them, whatever the line ends and outer blanks: ` *** Begin
 * Patch\r\n*** End Patch\n` matches. A blank line between the markers doesn't, and gets the
 * message about missing hunks.
 */
const isEmptyEnvelope = (patchText: string) =>
  patchText.replace(/\r\n?/g, "\n").trim() === "*** Begin Patch\n*** End Patch"

/** The sections of a patch with their files in the project. */
const readPatch = Effect.fnUntraced(function* (patchText: string, instance: InstanceContext) {
  if (patchText === "") return yield* Tool.fail("patchText is required")
  // The parser throws, and `try` turns that into a failure of the effect. Putting the error into
  // the text adds its own `Error: ` prefix.
  const { hunks } = yield* Effect.try({
    try: () => Patch.parsePatch(patchText),
    catch: (error) => new Error(`apply_patch verification failed: ${error}`),
  })
  if (hunks.length === 0) {
    return yield* Tool.fail(
      isEmptyEnvelope(patchText) ? "patch rejected: empty patch" : "apply_patch verification failed: no hunks found",
    )
  }
  // From here on paths are absolute, so `b` and `./b` are the same file to the locks and the plan.
  return hunks.map(
    (hunk): Located => ({
      hunk,
      path: absolutePath(instance, hunk.path),
      movePath: hunk.type === "update" && hunk.move_path ? absolutePath(instance, hunk.move_path) : undefined,
    }),
  )
})

/** A step for the user interface, which can undo it with the patch. */
const describeStep = (
  instance: InstanceContext,
  { type, filePath, movePath, patch, additions, deletions, foundAt }: Step,
) => ({
  filePath,
  foundAt,
  relativePath: worktreePath(instance, movePath ?? filePath),
  type,
  patch,
  additions,
  deletions,
  ...(movePath !== undefined && { movePath }),
})

/**
 * Used for the planned steps in the question and again for the finished ones in the result, so
 * both have the same shape, while the texts may differ after formatting.
 */
const describeSteps = (instance: InstanceContext, steps: ReadonlyArray<Step>) => ({
  diff: steps.map(({ patch }) => `${trimDiff(patch)}\n`).join(""),
  files: steps.map((step) => describeStep(instance, step)),
})

/**
 * A move is judged by both of its paths, the source first. `Promise.all` keeps the order of the
 * steps, whichever path is resolved first.
 */
const patternsOf = async (instance: InstanceContext, steps: ReadonlyArray<Step>) => {
  const patterns = steps.flatMap(({ type, filePath, movePath }) => [
    rulePaths(instance, filePath, type === "delete" ? "delete" : "use"),
    ...(movePath === undefined ? [] : [rulePaths(instance, movePath)]),
  ])
  return (await Promise.all(patterns)).flat()
}

/**
 * A move is listed as `M` with its new path, because `relativePath` prefers `movePath`.
 */
const letters = { add: "A", update: "M", move: "M", delete: "D" } as const

/**
 * The way of a call: `execute` reads the sections and takes the locks, `change` plans, asks and
 * checks, and `perform` carries out one step at a time. The answer is then built from the finished
 * steps, not from the plan.
 */
export const ApplyPatchTool = Tool.define(
  "apply_patch",
  Effect.gen(function* () {
    const files = yield* FileChange.make
    const fs = yield* FSUtil.Service

    /** Gives the step with what it really changed, so that it can be undone: formatters have their say too. */
    const perform = Effect.fnUntraced(function* (step: Step) {
      const { type, filePath, movePath, isRespelling, after } = step
      // Read again at this point instead of taken from the plan, since an earlier step may have
      // written the same file and a formatter may have altered it. A file that doesn't exist yet
      // counts as empty.
      const before = Bom.decode((yield* files.read(filePath)) ?? new Uint8Array())
      // Has to be taken before the step touches the file.
      const foundAt = yield* FileChange.changedAt(filePath)
      let { text } = after
      if (type === "delete") {
        yield* fs.remove(filePath)
        yield* files.announce(filePath, "unlink")
      } else if (movePath === undefined) {
        text = yield* files.write(filePath, after)
        yield* files.announce(filePath, type === "add" ? "add" : "change")
      } else {
        // The mode is read while the source still exists. The mask keeps the permission bits and
        // drops the file type: 0o100755 becomes 0o755.
        const { mode } = yield* fs.stat(filePath)
        // With a respelling, both names may lead to one file, so it is renamed before the write;
        // removing the old name afterwards could delete the new text.
        if (isRespelling) yield* fs.rename(filePath, movePath)
        text = yield* files.write(movePath, after, mode & 0o777)
        // For a real move the source goes last, so a failed write doesn't cost the user the
        // original.
        if (!isRespelling) yield* fs.remove(filePath)
        yield* files.announce(filePath, "unlink")
        yield* files.announce(movePath, "add")
      }
      // The fields from `makeStep` replace the planned ones, with `text` as `files.write` returned
      // it. The patch in the step therefore leads from what was on disk before to what is there
      // now.
      return { ...step, ...makeStep(type, filePath, before, { ...after, text }), foundAt }
    })

    // Runs while the caller holds the locks. Planning comes before the question, so the user sees
    // the actual diff, and a patch that doesn't fit fails without a question.
    const change = Effect.fnUntraced(function* (
      sections: ReadonlyArray<Located>,
      instance: InstanceContext,
      context: Tool.ToolContext,
    ) {
      // `found` pairs paths with the state that the plan was built on, for the comparison after
      // the question.
      const { steps, found } = yield* planPatch(sections, files.read)
      const paths = steps.flatMap(({ filePath, movePath }) => [filePath, ...(movePath === undefined ? [] : [movePath])])
      const patterns = yield* Effect.promise(() => patternsOf(instance, steps))
      const filepath = paths.map((path) => worktreePath(instance, path)).join(", ")
      const metadata = { filepath, ...describeSteps(instance, steps) }
      yield* files.ask(context, paths, patterns, metadata)
      // One that fails may have changed some of its files.
      const report = ({ filePath, movePath = filePath }: Step) =>
        Effect.sync(() => context.changes.wrote(filePath, movePath))
      // This is a description of the check, not its result, so each use below reads the files
      // anew.
      const ensureUnchanged = Effect.forEach(found, ([path, snapshot]) => files.ensureUnchanged(path, snapshot))
      // The steps run in order and the first failure stops the rest, without taking back those
      // already done. `ensuring` reports a step's paths even when that step fails.
      const done = yield* ensureUnchanged.pipe(
        Effect.andThen(context.changes.willWrite(...paths)),
        // `willWrite` may have waited for a snapshot.
        Effect.andThen(ensureUnchanged),
        Effect.andThen(Effect.forEach(steps, (step) => Effect.ensuring(perform(step), report(step)))),
        // A patch that is cut short leaves some files changed and others not.
        Effect.uninterruptible,
      )
      return describeSteps(instance, done)
    })

    const execute = Effect.fn("ApplyPatchTool.execute")(function* (
      { patchText }: typeof Parameters.Type,
      context: Tool.ToolContext,
    ) {
      const instance = yield* InstanceState.context
      const sections = yield* readPatch(patchText, instance)
      // Both ends of a move are locked and checked, as the step writes one and removes the other.
      const paths = sections.flatMap(({ path, movePath }) => [path, ...(movePath === undefined ? [] : [movePath])])
      const permitted = Effect.forEach(paths, (path) => assertExternalDirectory(context, path))
      // Nothing runs yet: `withFileLocks` starts this once the locks are held. Paths outside the
      // project are settled first, before `change` reads a file.
      const changed = Effect.andThen(permitted, change(sections, instance, context))
      const changes = yield* withFileLocks(context, paths, changed)

      const lines = changes.files.map(({ type, relativePath }) => `${letters[type]} ${relativePath}`)
      const edited = changes.files.filter(({ type }) => type !== "delete")
      // A set, because several sections may change one file: two updates of `a` give two lines in
      // the answer but a single diagnosis.
      const written = new Set(edited.map(({ filePath, movePath }) => movePath ?? filePath))
      const diagnostics = yield* files.diagnose(...written)
      // Files without errors add nothing, so a patch without complaints ends with the list of
      // files.
      const reports = [...written].flatMap((path) => {
        const errors = FileChange.errorsOf(diagnostics, path)
        return errors ? [`\n\nLSP errors detected in ${worktreePath(instance, path)}, please fix:\n${errors}`] : []
      })
      const output = `Success. Updated the following files:\n${lines.join("\n")}${reports.join("")}`
      return { title: output, output, metadata: { ...changes, diagnostics } }
    })

    return { description, parameters: Parameters, changesFiles: true, execute }
  }),
)
