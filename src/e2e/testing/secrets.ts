// Looks for secrets wherever the app could have let one slip.
import { existsSync, readdirSync, readFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"

/** Inside a longer text, base64 depends on where the secret begins. The letters at both ends depend on its neighbours. */
const inBase64 = (secret: string) =>
  ["", ".", ".."].map((before) =>
    Buffer.from(before + secret)
      .toString("base64")
      .slice(4, -4),
  )

const spellings = (secret: string) => [secret, Buffer.from(secret, "utf16le"), ...inBase64(secret)]

/** A test file's own temporary folder holds its homes, profiles and projects, and is that of its apps too. */
const files = () =>
  readdirSync(tmpdir(), { withFileTypes: true }).flatMap(function below(entry): string[] {
    const path = join(entry.parentPath, entry.name)
    if (!entry.isDirectory()) return entry.isFile() ? [path] : []
    return unlessGone(() => readdirSync(path, { withFileTypes: true }))?.flatMap(below) ?? []
  })

const processFiles = () =>
  (existsSync("/proc") ? readdirSync("/proc").filter(Number) : []).flatMap((id) => [
    `/proc/${id}/cmdline`,
    `/proc/${id}/environ`,
  ])

/** Nothing for what has gone meanwhile, or is another user's. */
function unlessGone<Value>(read: () => Value) {
  try {
    return read()
  } catch (error) {
    if (/^(ENOENT|ESRCH|EACCES|EPERM)$/.test((error as NodeJS.ErrnoException).code ?? "")) return undefined
    throw error
  }
}

/** The files, command lines, environments and terminal outputs in which one of the secrets can be read. */
export function placesOf(app: { machine: { output(): string } }, ...secrets: string[]) {
  const wanted = secrets.flatMap(spellings)
  const holdsOne = (bytes: Buffer | undefined) => wanted.some((spelling) => bytes?.includes(spelling))
  const found = [...files(), ...processFiles()].filter((file) => holdsOne(unlessGone(() => readFileSync(file))))
  return holdsOne(Buffer.from(app.machine.output())) ? [...found, "the host's output"] : found
}
