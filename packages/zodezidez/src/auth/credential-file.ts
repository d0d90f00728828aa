// How the files of credentials change: JSON objects with a member for each name, readable for their owner alone.
import { readFile } from "node:fs/promises"
import { updateFile } from "@zodezidez/core/util/file-update"
import { writeAtomic } from "@zodezidez/core/util/write-atomic"
import { Effect } from "effect"
import { type Members, parse } from "./credential.ts"

const mode = 0o600

/** Puts a file that is no JSON object aside, for its owner to rescue what it holds. */
const setAside = (file: string) =>
  Effect.tryPromise(async () => writeAtomic(`${file}.damaged-${Date.now()}`, await readFile(file), { mode }))

/** Replaces the members of a file. Nothing is written when the change gives undefined, or when reading fails. */
export const updateMembers = (file: string, change: (members: Members) => Members | undefined) =>
  updateFile(
    file,
    Effect.fnUntraced(function* (text) {
      const members = parse(text || "{}")
      const next = change(members ?? {})
      if (!next) return undefined
      if (!members) yield* setAside(file)
      return JSON.stringify(next, null, 2)
    }),
    // Damage may have left any bytes.
    { mode, isLenient: true },
  )
