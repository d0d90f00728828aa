// Cuts a result down to a number of bytes. The value is served first, and the log lines get what is left.
import type { Result } from "./result.ts"

const firstBytes = (text: string, count: number) =>
  Buffer.from(text)
    .toString("utf8", 0, count)
    .replace(/\uFFFD$/, "")

const boundLogs = (logs: ReadonlyArray<string>, budget: number) => {
  let used = 0
  const kept = logs.findIndex((line) => {
    used += Buffer.byteLength(line) + 1
    return used > budget
  })
  return kept === -1 ? logs : [...logs.slice(0, kept), `[logs truncated: showing ${kept} of ${logs.length} lines]`]
}

export const boundOutput = (result: Result, limit: number): Result => {
  const json = result.ok ? (JSON.stringify(result.value) ?? "null") : ""
  const bytes = Buffer.byteLength(json)
  const logs = result.logs && boundLogs(result.logs, Math.max(0, limit - bytes))
  if (bytes <= limit && logs === result.logs) return result

  const trace = { ...(logs && { logs }), truncated: true, toolCalls: result.toolCalls }
  if (!result.ok) return { ok: false, error: result.error, ...trace }
  const notice = ` [result truncated: ${bytes} bytes exceeds the ${limit}-byte output limit; return a smaller value]`
  return { ok: true, value: bytes > limit ? firstBytes(json, limit) + notice : result.value, ...trace }
}
