/*
 * Starts the reporter in a child process that dies of an uncaught error, then reads the report
 * left in the user data folder.
 */
import { spawnSync } from "node:child_process"
import { mkdtemp, readdir, readFile } from "node:fs/promises"
import { homedir } from "node:os"
import { join } from "node:path"
import { expect, test } from "vitest"

test("a crash leaves a report that does not hold the environment", async () => {
  const userData = await mkdtemp(join(homedir(), "crash-"))
  // The throw waits for a timer, so it comes after the setup and nothing catches it.
  const script = `
    import { initializeCrashReporter } from ${JSON.stringify(new URL("./crash-reporter.ts", import.meta.url))}
    initializeCrashReporter(process.argv[1])
    setTimeout(() => { throw new Error("crashed") })`
  // TOKEN sits in the child's own environment, so a report that included the environment would
  // hold its value.
  spawnSync(process.execPath, ["--input-type=module", "-e", script, userData], { env: { TOKEN: "very-secret" } })

  const [name] = await readdir(join(userData, "Crashpad"))
  const report = await readFile(join(userData, "Crashpad", name!), "utf8")
  expect(JSON.parse(report).javascriptStack.message).toBe("Error: crashed")
  expect(report).not.toContain("very-secret")
})
