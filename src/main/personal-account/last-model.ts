// The model that last answered a chat, so that the next one begins with it, also after a restart.
import { readFile } from "node:fs/promises"
import { writeAtomic } from "@zodezidez/core/util/write-atomic"

export const createLastModel = (file: string) => {
  // Without the file the endpoint's first model is offered.
  let known: Promise<string | undefined> = readFile(file, "utf8").catch(() => undefined)
  return {
    read: () => known,
    keep: async (id: string) => {
      if (id === (await known)) return
      known = Promise.resolve(id)
      await writeAtomic(file, id, { mode: 0o600 })
    },
  }
}
