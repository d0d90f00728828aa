// Runs the built host in this very process, so that signals and the exit code need no relay.
import { join } from "node:path"
import { pathToFileURL } from "node:url"
import { childEnvironment } from "@zodezidez/core/util/child-environment"
import { type Built, builtEnvironment } from "./index.ts"

/** npm passes a signal to the shell between it and this process, and the shell just ends. */
const endWithNpm = () => {
  const parent = process.ppid
  const watch = setInterval(() => {
    if (process.ppid === parent) return
    clearInterval(watch)
    process.kill(process.pid, "SIGTERM")
  }, 500).unref()
}

/** What npm added must reach neither the browser, nor the terminals, nor the agent's commands. */
const forgetNpm = () => {
  const own = childEnvironment()
  for (const name of Object.keys(process.env)) if (!(name in own)) delete process.env[name]
  Object.assign(process.env, own)
}

export const launch = async (built: Built<"host"> & Partial<Built>) => {
  console.error("Opening Zodez Idez…")
  if (process.env.npm_lifecycle_event) endWithNpm()
  forgetNpm()
  Object.assign(process.env, builtEnvironment(built))
  await import(pathToFileURL(join(built.host, "main.js")).href)
}
