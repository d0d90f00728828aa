// Tells whether the files that a build was made from are still the same, without reading them.
import { statSync } from "node:fs"
import { relative, resolve } from "node:path"

/**
 * By path from the checkout, so that a copy of the checkout looks at its own files. Null stands for a file that changed
 * while it was being built from, and matches nothing.
 */
export type Stamps = Readonly<Record<string, string | null>>

const read = (file: string) => {
  const info = statSync(file, { throwIfNoEntry: false })
  return info ? { stamp: `${info.mtimeMs} ${info.size}`, changedAt: info.ctimeMs } : { stamp: "absent", changedAt: 0 }
}

export const takeStamps = (checkout: string, files: Iterable<string>, buildBegan: number): Stamps => {
  const stamps: Record<string, string | null> = {}
  for (const file of files) {
    const { stamp, changedAt } = read(file)
    stamps[relative(checkout, file)] = Math.floor(changedAt) > buildBegan ? null : stamp
  }
  return stamps
}

export const stampsHold = (checkout: string, stamps: Stamps) =>
  Object.entries(stamps).every(([file, stamp]) => read(resolve(checkout, file)).stamp === stamp)
