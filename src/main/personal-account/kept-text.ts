// A short text that outlasts the run and the sign-in. Nothing secret: the file is not encrypted.
import { readFile } from "node:fs/promises"
import { writeAtomic } from "@zodezidez/core/util/write-atomic"

export const createKeptText = (file: string) => {
  let known: Promise<string | undefined> = readFile(file, "utf8").catch(() => undefined)
  return {
    /** Nothing before the first text was kept. */
    read: () => known,
    keep: async (text: string) => {
      if (text === (await known)) return
      known = Promise.resolve(text)
      await writeAtomic(file, text, { mode: 0o600 })
    },
  }
}
