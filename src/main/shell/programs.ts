/** Finds and runs the desktop's programs. Arguments never pass through a command shell. */

import { execFile, spawn } from "node:child_process"
import { once } from "node:events"
import { accessSync, constants } from "node:fs"
import { delimiter, isAbsolute, join } from "node:path"
import { childEnvironment } from "@zodezidez/core/util/child-environment"

export interface Command {
  program: string
  args: string[]
  env?: Record<string, string>
}

export const hasDisplay = (platform: NodeJS.Platform, env: NodeJS.ProcessEnv) =>
  platform === "darwin" || platform === "win32" || Boolean(env.DISPLAY || env.WAYLAND_DISPLAY)

function isExecutable(file: string) {
  try {
    accessSync(file, constants.X_OK)
    return true
  } catch {
    return false
  }
}

/** A name on PATH, or an absolute path. */
export function findProgram(name: string, env: NodeJS.ProcessEnv = process.env): string | undefined {
  const folders = (env.PATH ?? env.Path ?? "").split(delimiter).filter(isAbsolute)
  return (isAbsolute(name) ? [name] : folders.map((folder) => join(folder, name))).find(isExecutable)
}

/** Fails only when the program cannot be run. */
export function runProgram({ program, args, env }: Command, signal?: AbortSignal) {
  return new Promise<{ code: number; output: string }>((resolve, reject) => {
    execFile(program, args, { env: { ...childEnvironment(), ...env }, signal }, (error, output) => {
      if (error && typeof error.code !== "number") reject(error)
      else resolve({ code: Number(error?.code ?? 0), output })
    })
  })
}

// An opener that has not failed by then has become the program that it opened.
const OPENER_FAILS_WITHIN_MS = 1500

/** For a program that may outlive the app. Answers its exit code when it ends at once. */
export async function startProgram({ program, args }: Command): Promise<number | undefined> {
  const child = spawn(program, args, { env: childEnvironment(), detached: true, stdio: "ignore" })
  child.unref()
  await once(child, "spawn")
  return new Promise((resolve) => {
    const timer = setTimeout(() => resolve(undefined), OPENER_FAILS_WITHIN_MS)
    child.once("exit", (code) => {
      clearTimeout(timer)
      resolve(code ?? undefined)
    })
  })
}
