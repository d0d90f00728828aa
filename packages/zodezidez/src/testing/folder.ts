// Folders and programs for tests that run outside programs.
import { writeFileSync } from "node:fs"
import { join } from "node:path"
import { temporaryFolder } from "@zodezidez/core/testing/git-repository"

export type Files = Readonly<Record<string, string>>

export const folder = (files: Files = {}, mode?: number): string => temporaryFolder(files, mode)

/** Makes these shell scripts the only programs of the user, beside those of the system. */
export const usePrograms = (programs: Files) => {
  const directory = folder()
  for (const [name, script] of Object.entries(programs)) {
    writeFileSync(join(directory, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 })
  }
  process.env.PATH = `${directory}:/usr/bin:/bin`
  return directory
}
