// Recognises a command line that applies a patch, and works out what it would do to the files without touching them.
import { resolve } from "node:path"
import * as FSUtil from "@zodezidez/core/fs-util"
import { Effect } from "effect"
import { deriveNewContentsFromChunks } from "./derive.ts"
import { type Hunk, parsePatch } from "./parse.ts"

/**
 * Becomes the message of the `CorrectnessError` when a patch comes as the only argument, with no
 * command before it.
 */
export const ApplyPatchError = { ImplicitInvocation: "ImplicitInvocation" } as const

export interface ApplyPatchArgs {
  readonly patch: string
  readonly hunks: ReadonlyArray<Hunk>
}

/**
 * `PatchParseError` means that the command was recognised but its patch can't be read;
 * `NotApplyPatch` means that the arguments have neither of the accepted forms.
 */
export type MaybeApplyPatch =
  | { readonly type: "Body"; readonly args: ApplyPatchArgs }
  | { readonly type: "PatchParseError"; readonly error: Error }
  | { readonly type: "NotApplyPatch" }

export type ApplyPatchFileChange =
  | { readonly type: "add"; readonly content: string }
  | { readonly type: "delete"; readonly content: string }
  | {
      readonly type: "update"
      readonly unified_diff: string
      readonly move_path?: string
      /**
       * Lacks a byte-order mark even if the file has one, because deriving the text splits it off.
       */
      readonly new_content: string
    }

export interface ApplyPatchAction {
  /** By absolute path. */
  readonly changes: ReadonlyMap<string, ApplyPatchFileChange>
  /**
   * The text as it went to the parser: for a script, just the heredoc's body.
   */
  readonly patch: string
  readonly cwd: string
}

export type MaybeApplyPatchVerified =
  | { readonly type: "Body"; readonly action: ApplyPatchAction }
  | { readonly type: "CorrectnessError"; readonly error: Error }
  | { readonly type: "NotApplyPatch" }

const parse = (patch: string): MaybeApplyPatch => {
  try {
    return { type: "Body", args: { patch, hunks: parsePatch(patch).hunks } }
  } catch (error) {
    return { type: "PatchParseError", error: error as Error }
  }
}

/** The text that a script hands to the command as a heredoc. */
const scriptBody = (script: string) => {
  // The delimiter must be quoted, as in `<<'EOF'`. Other commands may stand before `apply_patch`,
  // because the pattern isn't tied to the start of the script.
  const start = /apply_patch\s*<<['"](\w+)['"]\s*\n/.exec(script)
  if (!start) return undefined
  const from = start.index + start[0].length
  const end = script.indexOf(`\n${start[1]}`, from)
  // The body stops before the line break that precedes the closing word. Without a closing word
  // there is no body, and the script counts as `NotApplyPatch`.
  return end < 0 ? undefined : script.slice(from, end)
}

export const maybeParseApplyPatch = (argv: ReadonlyArray<string>): MaybeApplyPatch => {
  const [program, option, script] = argv
  if (argv.length === 2 && (program === "apply_patch" || program === "applypatch")) return parse(option!)
  const body = argv.length === 3 && program === "bash" && option === "-lc" ? scriptBody(script!) : undefined
  return body === undefined ? { type: "NotApplyPatch" } : parse(body)
}

/**
 * Turns a hunk into a map entry of path and change. Adding doesn't look at the disk; deleting and
 * updating read the present text, so a file that can't be read fails here.
 */
const change = Effect.fnUntraced(function* (hunk: Hunk, cwd: string) {
  const fs = yield* FSUtil.Service
  const path = resolve(cwd, hunk.path)
  if (hunk.type === "add") return [path, { type: "add", content: hunk.contents }] as const
  if (hunk.type === "delete") {
    const content = yield* Effect.mapError(
      fs.readFileString(path),
      (cause) => new Error(`Failed to read file for deletion: ${path}`, { cause }),
    )
    return [path, { type: "delete", content }] as const
  }
  const text = yield* Effect.mapError(
    fs.readFileString(path),
    (cause) => new Error(`Failed to read file ${path}: ${cause.message}`, { cause }),
  )
  // Deriving throws when a chunk doesn't match. Caught here, that becomes an ordinary failure,
  // which the final `Effect.catch` can turn into a `CorrectnessError`; a bare throw would be a
  // defect and pass it by.
  const update = yield* Effect.try({
    try: () => deriveNewContentsFromChunks(path, hunk.chunks, text),
    catch: (error) => error as Error,
  })
  const target = hunk.move_path === undefined ? undefined : resolve(cwd, hunk.move_path)
  const { unified_diff, content } = update
  // A moved file is entered under its new path alone: `from.txt` moved to `to.txt` gives one
  // entry, for `to.txt`.
  return [
    target ?? path,
    { type: "update", unified_diff, ...(target !== undefined && { move_path: target }), new_content: content },
  ] as const
})

export const maybeParseApplyPatchVerified = Effect.fn("Patch.maybeParseApplyPatchVerified")(
  function* (
    argv: ReadonlyArray<string>,
    cwd: string,
  ): Effect.fn.Return<MaybeApplyPatchVerified, Error, FSUtil.Service> {
    // Has to come before the general check, which would call a single argument `NotApplyPatch` and
    // so hide that it was a valid patch.
    if (argv.length === 1 && parse(argv[0]!).type === "Body") {
      return yield* Effect.fail(new Error(ApplyPatchError.ImplicitInvocation))
    }
    const command = maybeParseApplyPatch(argv)
    if (command.type === "NotApplyPatch") return command
    if (command.type === "PatchParseError") return yield* Effect.fail(command.error)
    const { patch, hunks } = command.args
    // The hunks are worked out in order, and the first that fails ends the check without a partial
    // result.
    const changes = new Map<string, ApplyPatchFileChange>(yield* Effect.forEach(hunks, (hunk) => change(hunk, cwd)))
    return { type: "Body", action: { changes, patch, cwd } }
  },
  Effect.catch((error) => Effect.succeed<MaybeApplyPatchVerified>({ type: "CorrectnessError", error })),
)
