/*
 * Puts whole patch texts through the reader, and compares the hunks that it gives or the exact
 * message with which it refuses.
 */
import { expect, it } from "vitest"
import { parse } from "./parse.ts"

/**
 * The blanks around the first marker must not matter, since markers are compared trimmed.
 */
const patch = (body: string) => ` *** Begin Patch \n${body}\n*** End Patch`

it("reads a patch, also inside a here-document", () => {
  const body = "*** Update File: a \n*** Move to: b\n@@ class A\n x\n-y\n+z\n*** End of File\n@@\n+w\n*** Add File: c"
  expect(parse(`cat <<'EOF'\n${patch(body)}\nEOF\n`)).toEqual([
    {
      type: "update",
      path: "a",
      movePath: "b",
      chunks: [
        { changeContext: "class A", oldLines: ["x", "y"], newLines: ["x", "z"], endOfFile: true },
        { oldLines: [], newLines: ["w"] },
      ],
    },
    { type: "add", path: "c", contents: "" },
  ])
})

// In the first case the markers stand the wrong way round. In the last one reading goes on to the
// second end marker, so the first is met as an unknown line.
it.each([
  ["*** End Patch\n*** Begin Patch", "Invalid patch format: missing Begin/End markers"],
  [patch("*** Delete File: "), "Invalid delete file path"],
  [patch("*** Update File: a\n*** Move to:"), "Invalid move file path"],
  [patch("*** Add File: a\n+a\nb"), "Invalid add file line: b"],
  [patch("*** Update File: a\n-a"), "Invalid update file line: -a"],
  [patch("*** Update File: a\n@@\n-a\n\n+b"), "Invalid update chunk line: "],
  [patch("*** Update File: a"), "Invalid update hunk for a: expected at least one @@ chunk"],
  [patch("*** Delete File: a\n\n*** Delete File: b"), "Invalid patch line: "],
  [`${patch("*** Delete File: a")}\n${patch("*** Delete File: b")}`, "Invalid patch line: *** End Patch"],
])("refuses %j", (text, message) => {
  // An Error is compared by its whole message, where a string would also match a part of it.
  expect(() => parse(text)).toThrow(new Error(message))
})
