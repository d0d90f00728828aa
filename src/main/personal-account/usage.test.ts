/*
 * Checks two things about token usage: that a meter reads the right counts from a streamed answer
 * cut at arbitrary points, and that a log adds up its records by calendar day. Both tests share
 * one set of counts, first as what the meter must return, then as what is recorded.
 */
import { appendFileSync } from "node:fs"
import { join } from "node:path"
import { temporaryFolder } from "@zodezidez/core/testing/git-repository"
import { expect, it } from "vitest"
import { createUsageLog } from "./usage-log.ts"
import { createUsageMeter } from "./usage-meter.ts"

/**
 * Cached and reasoning tokens are split off, not counted twice: 100 prompt tokens less 40 cached
 * give 60, and 10 completion tokens less 4 for reasoning give 6.
 */
const tokens = { input: 60, output: 6, reasoning: 4, cacheRead: 40, cacheWrite: 0, total: 110 }

it("takes the last counts of a stream, however it is cut", () => {
  const usage = {
    prompt_tokens: 100,
    completion_tokens: 10,
    prompt_tokens_details: { cached_tokens: 40 },
    completion_tokens_details: { reasoning_tokens: 4 },
  }
  // Neither the earlier count, the later null nor the look-alike text may displace the middle
  // event.
  const events = [{ usage: { prompt_tokens: 1 } }, { usage }, { usage: null, text: '"usage":{' }]
  const stream = `${events.map((event) => `data: ${JSON.stringify(event)}\r\n\r\n`).join("")}data: [DONE]\r\n\r\n`
  const meter = createUsageMeter(true)
  // Single bytes put a cut at every possible place, even inside "\r\n".
  for (const byte of Buffer.from(stream)) meter.add(Uint8Array.of(byte))
  expect(meter.finish()).toEqual(tokens)
})

it("sums by the days of the asked zone, past a torn line", async () => {
  const file = join(temporaryFolder(), "usage")
  const log = createUsageLog(file)
  await log.record(tokens, Date.parse("2026-03-01T18:14:59Z"))
  // The fragment has no closing newline, yet the next record must still count.
  appendFileSync(file, '\n{"time":17')
  await log.record(tokens, Date.parse("2026-03-01T18:15:00Z"))
  await log.record(tokens, Date.parse("2026-03-02T20:00:00Z"))

  const days = async (timezone: string) =>
    (await log.report({ from: "2026-03-01", to: "2026-03-02", timezone })).days.map(
      (day) => `${day.date}: ${day.tokens.total}`,
    )
  expect(await days("UTC")).toEqual(["2026-03-01: 220", "2026-03-02: 110"])
  // Kathmandu is 5:45 ahead of UTC, so 18:14:59Z is the last second of March 1 and 18:15:00Z
  // begins March 2. The third record falls on March 3, outside the range.
  expect(await days("Asia/Kathmandu")).toEqual(["2026-03-01: 110", "2026-03-02: 110"])
})
