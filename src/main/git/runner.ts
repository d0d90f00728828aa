// How the host runs Git in a project: a folder, arguments and input go in, the exit code and bytes come out. Code that
// takes a `GitRunner` works alike on this machine and on an SSH host.
import { spawn } from "node:child_process"
import type { Readable } from "node:stream"
import { invocation } from "@zodezidez/core/git/invocation"
import { childEnvironment } from "@zodezidez/core/util/child-environment"
import { closePipes, endTree } from "@zodezidez/core/util/process-tree"

/** Enough for Git to remove its locks, which would stand in the way of the next command. */
const END_GRACE_MS = 3000

export interface GitOptions {
  readonly input?: string | Uint8Array | undefined
  /** Ends Git with the helpers that it started, and fails the run with the signal's reason. */
  readonly signal?: AbortSignal | undefined
  /** Git is ended when one of its outputs grows past this. */
  readonly maxBytes?: number | undefined
  /** It runs the user's hooks or waits for a remote: it gets ten minutes and more, but ends when the app quits. */
  readonly isLong?: boolean
}

export interface GitResult {
  readonly exitCode: number
  readonly stdout: Buffer
  readonly stderr: Buffer
  /** The output stops at `maxBytes`, and the exit code is -1. */
  readonly isCutOff?: true
}

/**
 * `args` begins with the subcommand. Every exit code is a result. A run fails only when Git could not be started or
 * was ended from outside, so that half an output is never taken for an answer.
 */
export type GitRunner = (directory: string, args: readonly string[], options?: GitOptions) => Promise<GitResult>

export const runLocalGit: GitRunner = (directory, given, options = {}) =>
  new Promise((resolve, reject) => {
    const { input, signal, isLong, maxBytes = Number.POSITIVE_INFINITY } = options
    signal?.throwIfAborted()
    const { args, env } = invocation(given, {})
    const git = spawn("git", args, {
      cwd: directory,
      // The second way to the terminal is that of a commit's signature.
      env: { ...childEnvironment(), ...env, GPG_TTY: undefined },
      // Cut off from the terminal that the app was started in: a helper would wait there for an answer. As the leader of
      // a group, Git can also be ended together with its helpers.
      detached: process.platform !== "win32",
      windowsHide: true,
    })
    const abort = () => {
      void endTree(git, END_GRACE_MS).finally(() => reject(signal?.reason))
    }
    signal?.addEventListener("abort", abort)

    let isCutOff = false
    const collect = (stream: Readable) => {
      const chunks: Buffer[] = []
      let size = 0
      stream.on("data", (chunk: Buffer) => {
        chunks.push(chunk)
        size += chunk.length
        if (size <= maxBytes) return
        isCutOff = true
        stream.destroy()
        git.kill()
      })
      return () => Buffer.concat(chunks, Math.min(size, maxBytes))
    }
    const stdout = collect(git.stdout)
    const stderr = collect(git.stderr)

    git.on("error", reject)
    // A hook may leave a program running, which would hold the outputs open for as long as it lives.
    if (isLong) git.on("exit", () => closePipes(git))
    git.on("close", (exitCode, killedBy) => {
      // What it started may still be ending.
      if (signal?.aborted) return
      signal?.removeEventListener("abort", abort)
      if (isCutOff) resolve({ exitCode: -1, stdout: stdout(), stderr: stderr(), isCutOff })
      else if (exitCode === null) reject(new Error(`Git завершился по сигналу ${killedBy}`))
      else resolve({ exitCode, stdout: stdout(), stderr: stderr() })
    })
    // Git may leave without reading its input; its exit code says how it went.
    git.stdin.on("error", () => {})
    git.stdin.end(input)
  })
