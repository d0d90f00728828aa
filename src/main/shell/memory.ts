/** The little that the shell remembers between runs. Losing it costs no more than a slower start and a site's storage. */

import { readFileSync } from "node:fs"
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

/** Synchronous, so that nothing comes between the app's start and the browser's. */
function readRemembered(file: string): Remembered {
  try {
    return { ...JSON.parse(readFileSync(file, "utf8")) }
  } catch {
    return {}
  }
}

export function loadMemory(userData: string): Memory {
  const file = join(userData, "shell.json")
  const values = readRemembered(file)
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
