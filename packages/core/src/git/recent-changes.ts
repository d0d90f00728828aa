// Git knows the times of a file in whole seconds. Who changes a recorded file within its second, and its content in neither
// time nor length, or its mode alone, does that behind Git's back. So files that were recorded so soon are looked at again.
import { Effect } from "effect"
import type { Repository } from "./schema.ts"
import * as WorkingFile from "./working-file.ts"

/** Some file systems count in steps of two seconds. */
export const isYoung = (changedAt: number) => changedAt > Date.now() - 2000

export const make = () => {
  /** For each repository, when its files had changed that were young as they were recorded. */
  const recent = new Map<string, Map<string, number>>()
  const of = ({ gitDirectory }: Repository) => {
    const known = recent.get(gitDirectory) ?? new Map<string, number>()
    recent.set(gitDirectory, known)
    return known
  }

  return {
    /** The files that have changed since. */
    find: Effect.fnUntraced(function* (repository: Repository) {
      const known = of(repository)
      const found = yield* WorkingFile.look(repository.worktree, [...known.keys()])
      return [...known].flatMap(([name, changedAt]) => {
        const now = found.get(name)?.ctimeMs ?? changedAt
        if (now !== changedAt) return [name]
        if (!isYoung(changedAt)) known.delete(name)
        return []
      })
    }),
    /** The files as they are when they are about to be recorded. */
    remember: (repository: Repository, files: WorkingFile.Found) => {
      const known = of(repository)
      for (const [name, { ctimeMs }] of files) {
        if (isYoung(ctimeMs)) known.set(name, ctimeMs)
        else known.delete(name)
      }
    },
  }
}
