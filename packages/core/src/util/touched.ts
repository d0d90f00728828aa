// Tells from the times of files whether a snapshot may be behind them, at far less cost than taking another one.
import { lstat, stat } from "node:fs/promises"

/** What the clock may have shown for a file's time, which lags by a tick, or by two seconds where only whole ones are kept. */
export const clockOf = (time: number) => time + (time % 1000 === 0 ? 2000 : 20)

/** Whether a file, or what a link leads to, may have changed since. A missing file holds nothing that could be lost. */
export const isTouchedSince = async (paths: ReadonlyArray<string>, since: number) => {
  const found = await Promise.allSettled(paths.flatMap((path) => [lstat(path), stat(path)]))
  // The time of the last change of status: unlike the time of modification, no program can set it back.
  return found.some((each) => each.status === "fulfilled" && clockOf(each.value.ctimeMs) >= since)
}
