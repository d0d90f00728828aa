// Asks Git about one working tree and gives its answers as records. Nothing here fails: without Git, or where Git
// refuses, the answer is empty.

import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { serviceUse } from "@zodezidez/core/effect/service-use"
import * as FSUtil from "@zodezidez/core/fs-util"
import { make as makeGit } from "@zodezidez/core/git/runner"
import * as AppProcess from "@zodezidez/core/process"
import { Context, Effect, Layer } from "effect"
import type { Interface, Options, Patch, PatchOptions, Result } from "./contract.ts"
import { parseLineCount, parseLineCounts, parseNameStatus, parseStatus, primaryRemote } from "./output.ts"
import * as Untracked from "./untracked.ts"

export type * from "./contract.ts"
export type { ChangedFile, LineCount, Status } from "./output.ts"

export class Service extends Context.Service<Service, Interface>()("@zodezidez/Git") {}

const settings = ["core.autocrlf=false", "core.symlinks=true"]

const against = (ref: string, ...paths: ReadonlyArray<string>) => ["--no-renames", ref, "--", ...paths]

const patchArguments = ({ context = 3 }: PatchOptions) => ["--patch", "--no-renames", `--unified=${context}`]

const whole = ({ text, truncated }: Patch): Patch => ({ text: truncated ? "" : text, truncated })

const make = Effect.gen(function* () {
  const git = makeGit(yield* AppProcess.Service)
  const fs = yield* FSUtil.Service

  const run = Effect.fn("Git.run")((args: ReadonlyArray<string>, options: Options) =>
    git(args, { ...options, settings: [...settings, ...(options.settings ?? [])] }).pipe(
      Effect.map(
        ({ exitCode, stdout, stderr, stdoutTruncated }): Result => ({
          exitCode,
          // Decoded for those who ask: the output may be large, and may be no text.
          get text() {
            return stdout.toString()
          },
          stdout,
          stderr,
          truncated: stdoutTruncated,
        }),
      ),
      Effect.catch(({ message }) =>
        Effect.succeed<Result>({
          exitCode: 1,
          text: "",
          stdout: Buffer.alloc(0),
          stderr: Buffer.from(message),
          truncated: false,
        }),
      ),
    ),
  )

  const text = Effect.fn("Git.text")(function* (args: ReadonlyArray<string>, options: Options) {
    return (yield* run(args, options)).text
  })

  const lines = Effect.fn("Git.lines")(function* (args: ReadonlyArray<string>, options: Options) {
    const output = yield* text(args, options)
    return output
      .split("\n")
      .map((line) => line.trim())
      .filter((line) => line !== "")
  })

  /** The only line of a command's output, unless the command fails. */
  const answer = (cwd: string, ...args: ReadonlyArray<string>) =>
    Effect.map(run(args, { cwd }), (result) => (result.exitCode === 0 && result.text.trim()) || undefined)

  const defaultBranch = Effect.fn("Git.defaultBranch")(function* (cwd: string) {
    const remote = primaryRemote(yield* lines(["remote"], { cwd }))
    if (remote !== undefined) {
      const prefix = `refs/remotes/${remote}/`
      const head = yield* answer(cwd, "symbolic-ref", `${prefix}HEAD`)
      const name = head?.startsWith(prefix) ? head.slice(prefix.length) : ""
      if (name) return { name, ref: `${remote}/${name}` }
    }
    const branches = yield* lines(["for-each-ref", "--format=%(refname:short)", "refs/heads"], { cwd })
    const configured = (yield* text(["config", "init.defaultBranch"], { cwd })).trim()
    const name = [configured, "main", "master"].find((each) => branches.includes(each))
    return name === undefined ? undefined : { name, ref: name }
  })

  const compareUntracked = Untracked.make(run, fs)

  return Service.of({
    run,
    branch: Effect.fn("Git.branch")((cwd) => answer(cwd, "symbolic-ref", "--quiet", "--short", "HEAD")),
    prefix: Effect.fn("Git.prefix")(function* (cwd) {
      return (yield* answer(cwd, "rev-parse", "--show-prefix")) ?? ""
    }),
    defaultBranch,
    hasHead: Effect.fn("Git.hasHead")(function* (cwd) {
      return (yield* run(["rev-parse", "--verify", "HEAD"], { cwd })).exitCode === 0
    }),
    mergeBase: Effect.fn("Git.mergeBase")((cwd, base, head = "HEAD") => answer(cwd, "merge-base", base, head)),
    show: Effect.fn("Git.show")(function* (cwd, ref, file, prefix = "") {
      const { exitCode, stdout, text } = yield* run(["show", `${ref}:${prefix}${file}`], { cwd })
      return exitCode !== 0 || stdout.includes(0) ? "" : text
    }),
    status: Effect.fn("Git.status")(function* (cwd) {
      const args = ["status", "--porcelain=v1", "--untracked-files=all", "--no-renames", "-z", "--", "."]
      return parseStatus(yield* text(args, { cwd }))
    }),
    diff: Effect.fn("Git.diff")(function* (cwd, ref) {
      return parseNameStatus(yield* text(["diff", "--name-status", "-z", ...against(ref, ".")], { cwd }))
    }),
    stats: Effect.fn("Git.stats")(function* (cwd, ref) {
      return parseLineCounts(yield* text(["diff", "--numstat", "-z", ...against(ref, ".")], { cwd }))
    }),
    patch: Effect.fn("Git.patch")(function* (cwd, ref, file, options = {}) {
      const { maxOutputBytes } = options
      return whole(yield* run(["diff", ...patchArguments(options), ref, "--", file], { cwd, maxOutputBytes }))
    }),
    patchAll: Effect.fn("Git.patchAll")(function* (cwd, ref, options = {}) {
      const { maxOutputBytes } = options
      return yield* run(["diff", ...patchArguments(options), ref, "--", "."], { cwd, maxOutputBytes })
    }),
    patchUntracked: Effect.fn("Git.patchUntracked")(function* (cwd, file, options = {}) {
      const { maxOutputBytes } = options
      const args = ["diff", "--no-index", ...patchArguments(options), "--", "/dev/null", file]
      return whole(yield* run(args, { cwd, maxOutputBytes }))
    }),
    statUntracked: Effect.fn("Git.statUntracked")(function* (cwd, file) {
      const args = ["diff", "--no-index", "--numstat", "--", "/dev/null", file]
      const { text, truncated } = yield* run(args, { cwd, maxOutputBytes: 4096 })
      return truncated ? undefined : parseLineCount(text, file)
    }),
    untracked: Effect.fn("Git.untracked")((worktree, files, patch) => {
      const { maxOutputBytes } = patch ?? {}
      return compareUntracked(worktree, files, patch && { args: patchArguments(patch), maxOutputBytes })
    }),
    applyPatch: Effect.fn("Git.applyPatch")((cwd, patch) => run(["apply", "-"], { cwd, stdin: patch })),
  })
})

export const layer = Layer.effect(Service, make)
export const node = LayerNode.make({ service: Service, layer, deps: [AppProcess.node, FSUtil.node] })
export const use = serviceUse(Service)
