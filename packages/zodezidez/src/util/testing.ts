// Folders and programs for tests that run outside programs.
import { mkdirSync, mkdtempSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { dirname, join } from "node:path"

export type Files = Readonly<Record<string, string>>

export const folder = (files: Files = {}, mode = 0o644) => {
  const root = mkdtempSync(join(tmpdir(), "folder-"))
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(root, name)), { recursive: true })
    writeFileSync(join(root, name), text, { mode })
  }
  return root
}

/** Makes these shell scripts the only programs of the user, beside those of the system. */
export const usePrograms = (programs: Files) => {
  const directory = folder()
  for (const [name, script] of Object.entries(programs)) {
    writeFileSync(join(directory, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 })
  }
  process.env.PATH = `${directory}:/usr/bin:/bin`
  return directory
}
