// A command counts whatever changes until its end as its own. But what another chat's tool or revert writes meanwhile is known
// by its name, so taking the command back leaves it alone.
import { lstatSync } from "node:fs"

/** What others have written while one command runs: files, links not followed, with the times of their last change. */
export type Others = Map<string, number | undefined>

const running = new Set<Others>()

export const begin = () => {
  const others: Others = new Map()
  running.add(others)
  return others
}

export const end = (others: Others) => void running.delete(others)

/** Unlike the time of modification, no program can set this one back. */
const timeOf = (file: string) => lstatSync(file, { throwIfNoEntry: false })?.ctimeMs

/** To be told at once. The commands of `own` belong to the same answer as what was written. */
export const wrote = (files: ReadonlyArray<string>, own: ReadonlyArray<Others | undefined> = []) => {
  for (const others of running) if (!own.includes(others)) for (const file of files) others.set(file, timeOf(file))
}

/** The files that nobody has changed after others wrote them. */
export const untouched = (others: Others) =>
  new Set([...others].filter(([file, time]) => timeOf(file) === time).map(([file]) => file))
