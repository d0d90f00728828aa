// A script that works on many records, against the same text run by Node; and the instructions for many tools.
import { deepStrictEqual } from "node:assert"
import * as CodeMode from "../src/codemode.ts"
import { manyTools } from "../src/testing/many-tools.ts"
import { inNode, outcome } from "../src/testing/run.ts"

const script = `
  const records = []
  for (let id = 0; id < 20000; id++) {
    records.push({ id, team: "team" + (id % 50), score: (id * 7919) % 1000, isOpen: id % 3 !== 0 })
  }
  const groups = {}
  for (const record of records) (groups[record.team] ??= []).push(record)
  const lines = records
    .filter((record) => record.isOpen)
    .map(({ id, team, score }) => ({ label: team + "/" + id, score: score * groups[team].length }))
    .sort((a, b) => b.score - a.score)
    .map((row) => row.label + ": " + row.score)
  return lines.join("\\n")`

const fastest = async (work: () => unknown, rounds = 5) => {
  let best = Number.POSITIVE_INFINITY
  for (let round = 0; round < rounds; round++) {
    const start = performance.now()
    await work()
    best = Math.min(best, performance.now() - start)
  }
  return best
}

export const bench = async () => {
  const instructions = await fastest(() => CodeMode.make({ tools: manyTools }).instructions(), 1)
  deepStrictEqual(await outcome(script), await inNode(script))
  const node = await fastest(() => inNode(script))
  const interpreter = await fastest(() => outcome(script))
  return [
    {
      what: "code mode, a script over 20,000 records",
      value: interpreter,
      baseline: ["Node", node],
      aim: { times: 100 },
    },
    { what: "code mode, instructions for 200 tools", value: instructions, aim: { most: 1000 } },
  ]
}
