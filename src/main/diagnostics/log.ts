// The host's only log: one file of JSON lines for each run, echoed to the console. Callers never wait for the disk.
import { appendFile, mkdir, readdir, rm, stat } from "node:fs/promises"
import { join } from "node:path"
import { type DiagnosticLevel, diagnosticRecord, type WriteDiagnostic } from "./record.ts"

export const MAX_LOG_BYTES = 5 * 1024 * 1024
const MAX_LOG_FILES = 10

export interface Diagnostics {
  /** Before the log is started, and when it could not be, records reach the console only. */
  readonly writeDiagnostic: WriteDiagnostic
  /** Opens this run's file under the app's log folder. Never fails. */
  startDiagnostics(logsDirectory: string): Promise<void>
  /** Completes when every record written so far is in the file. */
  stopDiagnostics(): Promise<void>
}

export type Echo = (line: string, level: DiagnosticLevel) => void

const echoToConsole: Echo = (line, level) => (level === "info" ? console.log(line) : console.error(line))

/** For a terminal in which the user must find the app's address: the records of one turn would scroll it away. */
export const echoProblems: Echo = (line, level) => {
  if (level !== "info") echoToConsole(line, level)
}

export const createDiagnostics = (echo = echoToConsole): Diagnostics => {
  let logFile = ""
  let pendingWrites = Promise.resolve()

  const writeDiagnostic: WriteDiagnostic = (input) => {
    const record = diagnosticRecord(input)
    const line = JSON.stringify(record)
    echo(line, record.level)
    const file = logFile
    // A log that cannot be written has nowhere to say so; the next line is tried again.
    if (file) pendingWrites = pendingWrites.then(() => appendIfItFits(file, `${line}\n`)).catch(() => {})
  }

  return {
    writeDiagnostic,
    async startDiagnostics(logsDirectory) {
      logFile = ""
      const directory = join(logsDirectory, "velto-code")
      try {
        await mkdir(directory, { recursive: true })
        await removeOldLogs(directory)
      } catch {
        return writeDiagnostic({ event: "diagnostics", code: "diagnostics-start-failed", level: "warn" })
      }
      logFile = join(directory, `${new Date().toISOString().replace(/[:.]/g, "-")}-${process.pid}.log`)
      writeDiagnostic({ event: "diagnostics", code: "diagnostics-started" })
    },
    stopDiagnostics: () => pendingWrites,
  }
}

const appendIfItFits = async (file: string, line: string) => {
  const { size } = await stat(file).catch(() => ({ size: 0 }))
  if (size + Buffer.byteLength(line) <= MAX_LOG_BYTES) await appendFile(file, line)
}

const removeOldLogs = async (directory: string) => {
  // Runs whose age is unknown are all kept.
  const runs = await logsNewestFirst(directory).catch(() => [])
  await Promise.all(runs.slice(MAX_LOG_FILES - 1).map((run) => rm(run.path, { force: true })))
}

const logsNewestFirst = async (directory: string) => {
  const entries = await readdir(directory, { withFileTypes: true })
  const paths = entries.filter((it) => it.isFile() && it.name.endsWith(".log")).map((it) => join(directory, it.name))
  const runs = await Promise.all(paths.map(async (path) => ({ path, time: (await stat(path)).mtimeMs })))
  return runs.sort((left, right) => right.time - left.time)
}
