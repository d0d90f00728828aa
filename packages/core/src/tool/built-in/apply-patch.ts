// The tool that changes several files by one patch. All are approved before one is read, and all changes are prepared
// before one is made. Nothing is taken back: a failure names what was applied before it.
import { basename, dirname, join, posix, resolve } from "node:path"
import * as FileDiff from "@zodezidez/schema/file-diff"
import { Effect, Schema } from "effect"
import * as Config from "../../config.ts"
import { makeLocationNode } from "../../effect/app-node.ts"
import * as FileMutation from "../../file-mutation.ts"
import * as FSUtil from "../../fs-util.ts"
import * as Location from "../../location.ts"
import * as LocationMutation from "../../location-mutation.ts"
import { derive } from "../../patch/derive.ts"
import { type Hunk, parse } from "../../patch/parse.ts"
import * as Permission from "../../permission.ts"
import * as Bom from "../../util/bom.ts"
import * as Tool from "../tool.ts"
import * as Tools from "../tools.ts"
import * as Approval from "./approval.ts"
import { describeChange, readText, reported } from "./file-change.ts"

/**
 * A patch text is parsed into hunks, each hunk is located, and the turn is then asked for all the
 * targets together. Within it, `change` seeks approval, prepares a `Change` for each hunk,
 * describes the differences and only then runs the prepared effects one after another. Up to that
 * last step an error leaves the files as they were. The list of applied hunks grows with each
 * success and serves both the output and the message of a later failure.
 */
const Applied = Schema.Struct({
  type: Schema.Literals(["add", "update", "delete"]),
  resource: Schema.String,
  target: Schema.String,
})
type Applied = typeof Applied.Type

const letters = { add: "A", update: "M", delete: "D" } as const
const statuses = { add: "added", update: "modified", delete: "deleted" } as const

interface Located {
  readonly hunk: Hunk
  readonly target: LocationMutation.Resolution
  /** What the target points to, where it is a link that is to be deleted. */
  readonly link?: string
}

/**
 * The two texts are for the description of the difference. `apply` is an effect that has not run
 * yet; making a `Change` writes nothing.
 */
interface Change {
  readonly before: string
  readonly after: string
  readonly apply: Effect.Effect<unknown, unknown>
}

/**
 * The message is put together when this is called, so it names what `applied` holds at that
 * moment. If `a.ts` succeeded and `b.ts` fails, it reads "Patch partially applied before failing
 * at b.ts. Applied: a.ts"; if `b.ts` was the first, "Unable to apply patch at b.ts".
 */
const failureAt = (path: string, applied: ReadonlyArray<Applied> = []) =>
  Tool.orFail(
    applied.length === 0
      ? `Unable to apply patch at ${path}`
      : `Patch partially applied before failing at ${path}. Applied: ${applied.map(({ resource }) => resource).join(", ")}`,
  )

const readHunks = Effect.fnUntraced(function* (patchText: string) {
  if (!patchText.trim()) return yield* Tool.fail("patchText is required")
  const hunks = yield* Effect.try({
    try: () => parse(patchText),
    catch: (cause) => new Tool.Failure({ message: `apply_patch verification failed: ${cause}` }),
  })
  if (hunks.length === 0) return yield* Tool.fail("patch rejected: empty patch")
  // One move refuses the whole patch, before any path is resolved.
  if (hunks.some((hunk) => "movePath" in hunk)) return yield* Tool.fail("apply_patch moves are not supported yet")
  return hunks
})

const make = Effect.gen(function* () {
  const fs = yield* FSUtil.Service
  const paths = yield* LocationMutation.Service
  const files = yield* FileMutation.Service
  const { directory } = yield* Location.Service
  const approval = yield* Approval.forFiles

  /** To delete a link is to remove the link, so that is what must be approved. */
  const locate = Effect.fnUntraced(function* (hunk: Hunk): Effect.fn.Return<Located, LocationMutation.Failure> {
    // Comes first for deletions too, so a path that can't be resolved fails here, link or not.
    const target = yield* paths.resolve({ path: hunk.path, kind: "file" })
    if (hunk.type !== "delete") return { hunk, target }
    const entry = resolve(directory, hunk.path)
    // `readLink` fails for every entry that is no link.
    const link = yield* Effect.orElseSucceed(fs.readLink(entry), () => undefined)
    if (link === undefined) return { hunk, target }
    // Only the folder is resolved, and the link's name is appended as it is. Resolving the whole
    // path could lead to what the link points to, and that file would then be approved and removed
    // in place of the link.
    const folder = yield* paths.resolve({ path: dirname(entry), kind: "directory" })
    const name = basename(entry)
    const own = { canonical: join(folder.canonical, name), resource: posix.join(folder.resource, name) }
    return { hunk, target: { ...folder, ...own }, link }
  })

  const prepare = Effect.fnUntraced(function* ({ hunk, target, link }: Located): Effect.fn.Return<Change, unknown> {
    if (hunk.type === "add") {
      // A new file ends with a newline: "a" becomes "a\n", while "a\n" and an empty file stay as
      // they are.
      const content = hunk.contents === "" || hunk.contents.endsWith("\n") ? hunk.contents : `${hunk.contents}\n`
      return { before: "", after: content, apply: files.create({ target, content }) }
    }
    if (hunk.type === "delete") {
      // For a link the text before is the path it points to; the file behind it is not read.
      const before = link ?? Bom.decode(yield* FileMutation.readRegular(fs, target.canonical)).text
      return { before, after: "", apply: files.remove({ target }) }
    }
    const { bytes, text, bom } = yield* readText(fs, target.canonical)
    // `readText` gives the text and its byte order mark apart, so the mark is put back in front
    // for `derive`, which answers whether the result has one.
    const derived = yield* Effect.try(() => derive(hunk.path, hunk.chunks, (bom ? "\uFEFF" : "") + text))
    const content = Bom.join(derived.content, derived.bom)
    // The difference is shown without the mark, but `content` is written with it. The bytes read
    // here go along as what the file is expected to hold when the write comes.
    return { before: text, after: derived.content, apply: files.writeIfUnchanged({ target, expected: bytes, content }) }
  })

  const change = Effect.fnUntraced(function* (located: ReadonlyArray<Located>, context: Tool.Context) {
    // One request for all targets; a refusal stops the patch before any content is read.
    yield* approval.edit(context, ...located.map(({ target }) => target)).pipe(failureAt("patch"))
    // Every hunk must prepare without error before the loop below makes the first change.
    const changes = yield* Effect.forEach(located, (each) =>
      Effect.map(prepare(each), (change) => ({ ...each, ...change })).pipe(failureAt(each.hunk.path)),
    )
    const diffs = yield* Effect.forEach(changes, ({ hunk, target, before, after }) =>
      describeChange(target.resource, statuses[hunk.type], before, after),
    )
    const applied: Array<Applied> = []
    for (const { hunk, target, apply } of changes) {
      yield* apply.pipe(reported(context, target), failureAt(hunk.path, applied))
      // Added only after success, so the failing hunk is never listed as applied.
      applied.push({ type: hunk.type, resource: target.resource, target: target.canonical })
    }
    return { applied, files: diffs }
  })

  const execute = Effect.fnUntraced(function* ({ patchText }: { patchText: string }, context: Tool.Context) {
    // The errors of `readHunks` arise outside this pipe and keep their own messages; only those of
    // `locate` become "Unable to apply patch at patch".
    const located = yield* Effect.forEach(yield* readHunks(patchText), locate).pipe(failureAt("patch"))
    const targets = located.map(({ target }) => target.canonical)
    // The turn needs the resolved paths of all targets, so locating comes before it, and approval,
    // reading and writing happen inside.
    return yield* context.turn.change(...targets)(change(located, context))
  })

  const tool = Tool.make({
    description:
      "Apply one patch with add, update and delete operations. All targets are resolved and approved before their contents are read. Operations apply in order; when a later one fails, the earlier ones stay applied and the failure reports them. Moves and atomic rollback are not supported.",
    input: Schema.Struct({
      patchText: Schema.String.annotate({
        description: "The full patch text describing add, update, and delete operations",
      }),
    }),
    output: Schema.Struct({ applied: Schema.Array(Applied), files: Schema.Array(FileDiff.Info) }),
    // The model gets one line for each hunk, such as "M src/a.ts"; the differences stay in the
    // output alone.
    toModelOutput: ({ output }) => {
      const lines = output.applied.map(({ type, resource }) => `${letters[type]} ${resource}`)
      return Tool.text(["Applied patch sequentially:", ...lines].join("\n"))
    },
    reportsWrites: true,
    execute,
  })
  // The tool goes by the permission "edit", not by its own name.
  return Tool.withPermission(tool, "edit")
})

export const node = makeLocationNode({
  name: "tool/apply-patch",
  layer: Tools.registered("apply_patch", make),
  deps: [
    Tools.node,
    LocationMutation.node,
    FileMutation.node,
    FSUtil.node,
    Location.node,
    Permission.node,
    Config.node,
  ],
})
