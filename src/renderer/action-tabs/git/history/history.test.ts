/*
 * Checks the pure functions behind the commit history: the lane layout and the reading of refs,
 * commit bodies and remote addresses. A short notation for histories is turned into commits, laid
 * out, and each row is written back as one string, so that a whole graph can be compared at a
 * glance.
 */
import { expect, test } from "vitest"
import { commit } from "../testing/records.ts"
import { bodyBlocks, gitHubCommitUrl, readRef } from "./commit-text.ts"
import { layoutCommitLanes } from "./lanes.ts"

/** "M:AB" is the commit M with the parents A and B. */
const layout = (history: string) =>
  layoutCommitLanes(history.split(" ").map((entry) => commit(entry[0]!, [...entry.slice(2)]))).map(
    ({ lane, color, width, edges }) =>
      [lane, color, width, ...edges.map(({ from, to, color }) => `${from}>${to}:${color}`)].join(" "),
  )

// A row reads as lane, colour, width and then its edges. Two columns give a width of 12 * 1 + 19 =
// 31, one gives the minimum of 22. In the merge, B ends in column 0 because R is already awaited
// there.
test.each([
  ["a line whose last parent is not loaded", "A:B B:C", ["0 sky 22 0>0:sky", "0 sky 22"]],
  [
    "a merge",
    "M:AB A:R B:R R",
    ["0 sky 31 0>0:sky 0>1:cyan", "0 sky 31 0>0:sky 1>1:cyan", "1 cyan 31 0>0:sky 1>0:cyan", "0 sky 22"],
  ],
  [
    "a merge that moves a second tip aside",
    "A:M T:R M:RB B:R R",
    [
      "0 sky 22 0>0:sky",
      "1 cyan 31 0>0:sky 1>1:cyan",
      "0 sky 31 0>1:sky 0>0:blue 1>1:cyan",
      "0 blue 31 0>0:blue 1>0:cyan",
      "0 cyan 22",
    ],
  ],
])("the lanes of %s", (_, history, rows) => expect(layout(history)).toEqual(rows))

// Without parents each commit takes a new colour, and the seventh has index 6 % 6 = 0.
test("the seventh colour is the first again", () => expect(layout("A B C D E F G").at(-1)).toBe("0 sky 22"))

test.each([
  ["HEAD -> main", "head", "main"],
  ["HEAD", "branch", "HEAD"],
  ["tag: v1", "tag", "v1"],
  ["origin/main", "remote", "origin/main"],
])("the ref %s", (ref, kind, label) => expect(readRef(ref)).toEqual({ kind, label }))

// A dash without a space after it is text, and the blank lines at the end form a block that is
// dropped.
test("a body is paragraphs and lists, without empty blocks", () => {
  expect(bodyBlocks("Раз\n\n-два\n- а\n  -  б\n\n")).toEqual([
    { kind: "text", lines: ["Раз", "", "-два"] },
    { kind: "list", lines: ["а", "б"] },
  ])
})

test.each([
  ["git@GitHub.com:team/app.git", "https://github.com/team/app/commit/abc"],
  ["https://github.com/team/app", "https://github.com/team/app/commit/abc"],
  ["https://github.com/team/app/tree", undefined],
  ["https://example.com/team/app.git", undefined],
])("the commit's page for %s", (remote, url) => expect(gitHubCommitUrl(remote, "abc")).toBe(url))
