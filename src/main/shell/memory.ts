/** The little that the shell remembers between runs. Losing it costs no more than a slower start and a site's storage. */

import { readFile } from "node:fs/promises"
import { join } from "node:path"
import { createKeyedQueue } from "@zodezidez/core/util/keyed-queue"
import { writeAtomic } from "@zodezidez/core/util/write-atomic"
import { sayFailure } from "./terminal.ts"

export interface Remembered {
  /** The manifest with which the browser's profile has the app installed. */
  installedManifest?: string
  /** The port is part of a tab's origin, and the origin owns the page's local storage. */
  tabPort?: number
  /** Makes the stand-in addresses of local folders stable, yet unguessable. */
  fileSiteSalt?: string
}

export interface Memory {
  readonly values: Readonly<Remembered>
  remember(change: Remembered): Promise<void>
}

export async function loadMemory(userData: string): Promise<Memory> {
  const file = join(userData, "shell.json")
  const stored: unknown = await readFile(file, "utf8")
    .then(JSON.parse)
    .catch(() => ({}))
  const values: Remembered = Object.assign({}, stored)
  const inTurn = createKeyedQueue()
  return {
    values,
    remember(change) {
      Object.assign(values, change)
      return inTurn(file, () => writeAtomic(file, JSON.stringify(values), { mode: 0o600 })).catch((error) =>
        sayFailure(`Could not write ${file}`, error),
      )
    },
  }
}
