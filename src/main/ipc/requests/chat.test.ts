/*
 * Feeds hand-made attachments and staged documents to the prompt parsers and compares what
 * survives. Bad items are mixed with good ones to show that one is dropped without harming the
 * other, and real base64 is built so that declared and actual sizes can be set against each other.
 */
import { expect, test } from "vitest"
import { imageTitle } from "../../../bridge/attachments-title.ts"
import { parseAttachments, parseStagedDocuments } from "./chat.ts"

const MiB = 1024 * 1024

const attachment = (name: string, size: number, mime = "image/png") => ({
  name,
  mime,
  dataUrl: `data:${mime};base64,${Buffer.alloc(size).toString("base64")}`,
  size,
})
const small = attachment("small", 4)
const keptNames = (value: unknown) => parseAttachments(value).map(({ name }) => name)

test("an attachment keeps its known fields only", () => {
  expect(parseAttachments([{ ...small, name: " small ", path: "/etc" }])).toStrictEqual([{ ...small, name: " small " }])
  expect(parseAttachments(small)).toEqual([])
})

// The last row cuts one character from the data. Four bytes encode to 8 characters ending in "==",
// so 8 / 4 * 3 - 2 = 4. After the cut 7 characters and one "=" remain, giving 4.25, which does not
// equal the declared 4.
test.for([
  ["no record", null],
  ["a blank name", { ...small, name: " " }],
  ["an unsupported type", attachment("a", 4, "text/html")],
  ["data of another type", { ...small, mime: "image/jpeg" }],
  ["a wrong size", { ...small, size: 3 }],
  ["no bytes", attachment("a", 0)],
  ["base64 that is cut short", { ...small, dataUrl: small.dataUrl.slice(0, -1) }],
] as const)("an attachment with %s is dropped", ([, bad]) => {
  expect(keptNames([bad, small])).toEqual(["small"])
})

test("sizes are limited one by one and together, and a dropped attachment uses up nothing", () => {
  const [a, b] = [attachment("a", 10 * MiB), attachment("b", 10 * MiB)]
  const pdf = attachment("pdf", 20 * MiB, "application/pdf")
  // The first is one byte over the image limit. Then a makes 10 MiB, the PDF would make 30 and is
  // skipped, b reaches exactly 20, and the last byte no longer fits.
  expect(keptNames([attachment("large", 10 * MiB + 1), a, pdf, b, attachment("byte", 1)])).toEqual(["a", "b"])
  // Alone, the same PDF fits, since its own limit is the full 20 MiB.
  expect(keptNames([pdf])).toEqual(["pdf"])
})

const stored = ".zodezidez/documents/123e4567-e89b-42d3-a456-426614174000-"

test("a staged document is matched without regard to case and separators", () => {
  const path = `${stored} Отчёт.v2.pdf`
  // Backslashes become slashes in the returned path. The name comes back as sent, with its case
  // and leading space, although it matched a differently cased file.
  expect(parseStagedDocuments([{ name: " отчёт.v2.PDF", path: path.replaceAll("/", "\\") }])).toEqual([
    { name: " отчёт.v2.PDF", path },
  ])
})

// The long name is 252 letters plus ".pdf", which makes 256 characters and is one over the limit,
// even though name and path agree.
test.for([
  { name: "a.pdf", path: `${stored}b.pdf` },
  { name: "a.exe", path: `${stored}a.exe` },
  { name: "a.pdf", path: `../${stored}a.pdf` },
  { name: "x/../../a.pdf", path: `${stored}x\\..\\..\\a.pdf` },
  { name: "a.pdf", path: `${stored.replace("documents", "skill")}a.pdf` },
  { name: `${"a".repeat(252)}.pdf`, path: `${stored}${"a".repeat(252)}.pdf` },
  {},
])("staged document %# is dropped", (document) => {
  expect(parseStagedDocuments([document])).toEqual([])
})

test("attachments give a chat its title", () => {
  const titles = [0, 1, 3, 5].map((count) => imageTitle(Array(count).fill(small)))
  expect(titles).toEqual([undefined, "small", "3 вложения", "5 вложений"])
})
