// The scripts that make a fresh worktree ready for work: the project's start command, then the one of this worktree.
import type * as AppProcess from "@zodezidez/core/process"
import type { ProjectID } from "@zodezidez/schema/project-id"
import { Effect, FiberMap } from "effect"
import { ChildProcess } from "effect/process"
import type * as Project from "../project/project.ts"
import { canonical } from "./paths.ts"

/** A script may be a server that runs and writes for days. */
const kept = { maxOutputBytes: 0, maxErrorBytes: 64 * 1024 }

export const make = Effect.fnUntraced(function* (processes: AppProcess.Interface, projects: Project.Interface) {
  /** By the canonical path of their worktree. */
  const running = yield* FiberMap.make<string>()

  /** Answers whether the script succeeded. */
  const run = Effect.fnUntraced(function* (kind: "project" | "worktree", directory: string, script = "") {
    const command = script.trim()
    if (!command) return true
    const [shell, flag] = process.platform === "win32" ? (["cmd", "/c"] as const) : (["bash", "-lc"] as const)
    const child = ChildProcess.make(shell, [flag, command], { cwd: directory, extendEnv: true, stdin: "ignore" })
    const { exitCode, stderr } = yield* Effect.orElseSucceed(processes.run(child, kept), () => ({
      exitCode: 1,
      stderr: "",
    }))
    if (exitCode === 0) return true
    yield* Effect.logError("worktree start command failed", { kind, directory, message: stderr.toString() })
    return false
  })

  const runBoth = Effect.fnUntraced(
    function* (directory: string, projectID: ProjectID, extra?: string) {
      const project = yield* projects.get(projectID)
      if (yield* run("project", directory, project?.commands?.start)) yield* run("worktree", directory, extra)
    },
    Effect.catchDefect((cause) => Effect.logError("worktree start task failed", { cause })),
  )

  return {
    /** Gives the task in which the scripts run. */
    start: (directory: string, projectID: ProjectID, extra?: string) =>
      Effect.flatMap(canonical(directory), (key) => FiberMap.run(running, key, runBoth(directory, projectID, extra))),
    /** Ends the script that runs in a worktree, with the programs that it has started, and waits until it is gone. */
    stop: (directory: string) => Effect.flatMap(canonical(directory), (key) => FiberMap.remove(running, key)),
  }
})

export type StartScripts = Effect.Success<ReturnType<typeof make>>
