// All uncommitted changes of a directory as one patch that can be applied elsewhere. It travels as text, so files that
// are not valid UTF-8 are put into it the way Git puts binary files.
import { isUtf8 } from "node:buffer"
import { fileURLToPath } from "node:url"
import { items } from "@zodezidez/core/git/runner"
import { Effect } from "effect"
import type * as Git from "./index.ts"
import { fileFromPatchChunk, splitGitPatch } from "./patch.ts"

interface Place {
  readonly directory: string
  readonly worktree: string
}

const patch = ["--patch", "--binary", "--no-renames"]

const attributesFile = fileURLToPath(new URL("./all-binary.gitattributes", import.meta.url))

const builtInValues = new Set(["set", "unset", "unspecified"])

/** The settings with which Git treats the files as binary, whatever the project says about showing their changes. */
const asBinary = Effect.fnUntraced(function* (git: Git.Interface, cwd: string, files: ReadonlyArray<string>) {
  const { stdout } = yield* git.run(["check-attr", "-z", "diff", "--", ...files], { cwd })
  // File, attribute and value by turns.
  const drivers = items(stdout).filter((value, index) => index % 3 === 2 && !builtInValues.has(value))
  return [`core.attributesFile=${attributesFile}`, ...new Set(drivers.map((name) => `diff.${name}.binary=true`))]
})

const tracked = Effect.fnUntraced(function* (git: Git.Interface, { directory, worktree }: Place) {
  const { stdout } = yield* git.run(["diff", ...patch, "HEAD", "--", "."], { cwd: directory })
  if (isUtf8(stdout)) return stdout.toString()
  // In this encoding each byte is a character, so nothing is lost.
  const chunks = splitGitPatch({ text: stdout.toString("latin1"), truncated: false }).map((chunk) =>
    Buffer.from(chunk, "latin1"),
  )
  const texts = chunks.filter((chunk) => isUtf8(chunk)).map((chunk) => chunk.toString())
  const others = chunks.filter((chunk) => !isUtf8(chunk)).flatMap((chunk) => fileFromPatchChunk(chunk.toString()) ?? [])
  for (const file of new Set(others)) {
    const settings = yield* asBinary(git, worktree, [file])
    const { text } = yield* git.run(["diff", ...patch, "HEAD", "--", file], { cwd: worktree, settings })
    texts.push(text)
  }
  return texts.join("")
})

const untracked = Effect.fnUntraced(function* (git: Git.Interface, cwd: string, file: string) {
  const args = ["diff", "--no-index", ...patch, "--", "/dev/null", file]
  const { stdout } = yield* git.run(args, { cwd })
  if (isUtf8(stdout)) return stdout.toString()
  return (yield* git.run(args, { cwd, settings: yield* asBinary(git, cwd, [file]) })).text
})

export const rawPatch = Effect.fnUntraced(function* (git: Git.Interface, place: Place) {
  const [hasHead, status] = yield* Effect.all([git.hasHead(place.directory), git.status(place.directory)], {
    concurrency: 2,
  })
  const changed = hasHead ? yield* tracked(git, place) : ""
  const added = yield* Effect.forEach(
    status.filter(({ code }) => code === "??"),
    ({ file }) => untracked(git, place.worktree, file),
    { concurrency: 8 },
  )
  return [changed, ...added].filter((part) => part !== "").join("\n")
})
