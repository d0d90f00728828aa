// Keeps a report when the host dies of a fatal error. Reports stay on this machine.
import { mkdirSync } from "node:fs"
import { join } from "node:path"

export const initializeCrashReporter = (userDataDirectory: string, report = process.report) => {
  const directory = join(userDataDirectory, "Crashpad")
  mkdirSync(directory, { recursive: true, mode: 0o700 })
  // The environment holds the user's tokens, and a report is what people attach to a complaint.
  Object.assign(report, { directory, excludeEnv: true, excludeNetwork: true })
  report.reportOnFatalError = true
  report.reportOnUncaughtException = true
}
