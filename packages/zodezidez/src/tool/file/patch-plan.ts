// Works out what a patch does to the project, section by section, each on the files as the earlier ones leave them.
// Nothing is written here.
import { basename, dirname, join } from "node:path"
import * as Bom from "@zodezidez/core/util/bom"
import { type FileDiff, fileDiff } from "@zodezidez/core/util/file-diff"
import { realTarget } from "@zodezidez/core/util/real-path"
import { Effect } from "effect"
import * as Patch from "../../patch/index.ts"
import { fail } from "../tool.ts"
import { readText, type Snapshot } from "./change.ts"

/** A section of the patch with absolute paths. */
export interface Located {
  readonly hunk: Patch.Hunk
  readonly path: string
  readonly movePath?: string | undefined
}

export interface Step extends FileDiff {
  readonly type: "add" | "update" | "move" | "delete"
  readonly filePath: string
  readonly after: Bom.Marked
  /** When the file had changed last before the step. */
  readonly foundAt?: number | undefined
  /** Where a move goes. */
  readonly movePath?: string
  /** The move only changes letter cases, and the file system doesn't tell the two names apart. */
  readonly isRespelling?: boolean
}

export interface Plan {
  readonly steps: ReadonlyArray<Step>
  /** What was found on disk: the plan holds as long as that is there. */
  readonly found: ReadonlyMap<string, Snapshot>
}

const nothing: Bom.Marked = { bom: false, text: "" }

const whole = ({ text, bom }: Bom.Marked) => Bom.join(text, bom)

export const makeStep = (type: Step["type"], filePath: string, before: Bom.Marked, after: Bom.Marked): Step => ({
  type,
  filePath,
  after,
  ...fileDiff(filePath, whole(before), whole(after)),
})

const add = (path: string, contents: string, snapshot: Snapshot) => {
  const given = Bom.split(contents === "" || contents.endsWith("\n") ? contents : `${contents}\n`)
  if (!snapshot) return makeStep("add", path, nothing, given)
  const before = readText(path, snapshot)
  return makeStep("update", path, before, { ...given, bom: before.bom || given.bom })
}

const update = (path: string, chunks: ReadonlyArray<Patch.UpdateFileChunk>, snapshot: Uint8Array) => {
  const before = readText(path, snapshot)
  if (chunks.length === 0) return makeStep("update", path, before, before)
  const { content, bom } = Patch.deriveNewContentsFromChunks(path, chunks, whole(before))
  return makeStep("update", path, before, { text: content, bom })
}

/** How two names of one file differ. Links in the folders of both paths are resolved. */
export const compareNames = (source: string, destination: string) => {
  if (source === destination) return "same"
  const folded = (path: string) => path.normalize().toLowerCase()
  return folded(source) === folded(destination) ? "respelled" : "other"
}

/** The path of a directory entry: a link in the last place stays. */
const entryOf = async (path: string) => join(await realTarget(dirname(path)), basename(path))

const attempt = <A>(run: () => A | Promise<A>) =>
  Effect.tryPromise({ try: async () => run(), catch: (error) => error as Error })

export const planPatch = Effect.fnUntraced(
  function* (sections: ReadonlyArray<Located>, read: (path: string) => Effect.Effect<Snapshot, Error>) {
    const found = new Map<string, Snapshot>()
    /** By real path, as the sections so far leave them. */
    const files = new Map<string, Snapshot>()

    const open = Effect.fnUntraced(function* (path: string) {
      const key = yield* attempt(() => realTarget(path))
      if (!files.has(key)) {
        found.set(path, yield* read(path))
        files.set(key, found.get(path))
      }
      return { key, snapshot: files.get(key) }
    })

    const leave = (key: string, step: Step) => {
      files.set(key, new TextEncoder().encode(whole(step.after)))
      return step
    }

    /** The update as a move, unless the file stays where it is. */
    const move = Effect.fnUntraced(function* (step: Step, source: string, movePath: string) {
      const { key, snapshot } = yield* open(movePath)
      const [from, to] = yield* attempt(() => Promise.all([entryOf(step.filePath), entryOf(movePath)]))
      const names = source === key ? compareNames(from, to) : "other"
      if (names === "same") return undefined
      if (names === "other" && snapshot) return yield* fail(`Cannot move ${step.filePath}: ${movePath} already exists`)
      files.set(source, undefined)
      return leave(key, { ...step, type: "move", movePath, isRespelling: names === "respelled" })
    })

    const plan = Effect.fnUntraced(function* ({ hunk, path, movePath }: Located) {
      const { key, snapshot } = yield* hunk.type === "update"
        ? Effect.mapError(open(path), () => new Error(`Failed to read file to update: ${path}`))
        : open(path)
      if (hunk.type === "add") return leave(key, yield* attempt(() => add(path, hunk.contents, snapshot)))
      if (hunk.type === "delete") {
        if (!snapshot) return yield* fail(`File ${path} not found`)
        files.set(key, undefined)
        return makeStep("delete", path, Bom.decode(snapshot), nothing)
      }
      if (!snapshot) return yield* fail(`Failed to read file to update: ${path}`)
      const step = yield* Effect.mapError(
        attempt(() => update(path, hunk.chunks, snapshot)),
        (error) => new Error(String(error)),
      )
      const moved = movePath === undefined ? undefined : yield* move(step, key, movePath)
      if (moved) return moved
      if (step.additions + step.deletions > 0) return leave(key, step)
      return yield* fail(`The update of ${path} changes nothing. Removed lines begin with "-", added ones with "+".`)
    })

    return { steps: yield* Effect.forEach(sections, plan), found } satisfies Plan
  },
  Effect.mapError((error) => new Error(`apply_patch verification failed: ${error.message}`)),
)
