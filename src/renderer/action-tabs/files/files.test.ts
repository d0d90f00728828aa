// The decisions of the files tab that need no page.
import { expect, test } from "vitest"
import { fileSizeText } from "./file-size.ts"
import { buildTree, type Listings, reachableListings, rebaseListings } from "./store/listings.ts"
import { applyMoves } from "./store/paths.ts"
import { listing } from "./testing/listing.ts"
import { parseDraggedPaths } from "./tree/drag-data.ts"
import { entriesBesideCrumb, filterTree, rowKey, treeRows, withNewEntry } from "./tree/rows.ts"
import { treeWidthAt } from "./tree/tree-width.ts"

/**
 * "docs" is named by the root but has no listing of its own, so it stands for a folder that was
 * never opened: its entry in the tree has no `children`.
 */
const listings: Listings = new Map([
  ["", listing("docs/", "src/", "src.txt")],
  ["src", listing("src/pay/", "src/main.ts")],
  ["src/pay", listing("src/pay/Charge.ts", "src/pay/refund.ts")],
])
const tree = buildTree(listings)
const keysOf = (entries: typeof tree | Readonly<typeof tree>) => treeRows(entries, () => true).map(rowKey)

test.each([
  [" cHARGE ", ["src", "src/pay", "src/pay/Charge.ts"]],
  ["pay/", ["src", "src/pay", "src/pay/Charge.ts", "src/pay/refund.ts"]],
  ["doc", ["docs"]],
  ["nothing", []],
])("the search for %j keeps the way down to what it finds", (query, paths) =>
  expect(keysOf(filterTree(tree, query))).toEqual(paths),
)

test.each([
  ["docs", 1, 1],
  ["src/pay", 5, 2],
  ["src", 6, 1],
  ["", 7, 0],
])("a new entry in %j stands after all that the folder shows", (parent, index, depth) => {
  const creating = { kind: "folder", parent } as const
  const rows = treeRows(tree, () => true)
  expect(withNewEntry(rows, creating)[index]).toEqual({ creating, depth })
})

test("a crumb lists the entries beside it, and none under a folder that is not listed", () => {
  const beside = (path: string, index: number) => entriesBesideCrumb(tree, path.split("/"), index).map((it) => it.name)
  expect(beside("src/pay/refund.ts", 0)).toEqual(["docs", "src", "src.txt"])
  expect(beside("src/pay/refund.ts", 1)).toEqual(["docs", "src", "src.txt"])
  expect(beside("src/pay/refund.ts", 3)).toEqual(["Charge.ts", "refund.ts"])
  expect(beside("docs/a.md", 2)).toEqual([])
})

test("a renamed folder takes its new place and its listings along, and a vanished one loses them", () => {
  const renamed = buildTree(rebaseListings(listings, "src", "api"))
  expect(renamed.map(({ name }) => name)).toEqual(["api", "docs", "src.txt"])
  expect(keysOf(renamed)).toContain("api/pay/refund.ts")
  // The map still holds "src/pay", but the emptied "src" no longer names it, so its listing goes.
  expect([...reachableListings(new Map(listings).set("src", [])).keys()]).toEqual(["", "src"])
})

// "a/b/c.ts" lies inside both sources. The longer one wins and leaves "y" + "/c.ts". "ab/c.ts"
// only shares a first letter with "a", and stays.
test.each([
  ["a/b/c.ts", "y/c.ts"],
  ["a/d.ts", "x/d.ts"],
  ["ab/c.ts", "ab/c.ts"],
])("the innermost move takes %s to %s", (path, moved) => {
  const moves = [
    { source: "a", target: "x" },
    { source: "a/b", target: "y" },
  ]
  expect(applyMoves(path, moves)).toBe(moved)
})

// One item that is no string spoils the whole list. Broken JSON must give an empty list too, not
// an exception.
test.each([
  ['ruvoz-uveruri-vizur:["a","b/c"]', ["a", "b/c"]],
  ['ruvoz-uveruri-vizur:["a",1]', []],
  ["ruvoz-uveruri-vizur:{}", []],
  ["ruvoz-uveruri-vizur:[", []],
  ['["a"]', []],
])("the drag data %s", (text, paths) => expect(parseDraggedPaths(text)).toEqual(paths))

// Between the limits the width is what lies right of the pointer: 1000 - 700 = 300. At 990 only 10
// px would be left, and the tree keeps 220.
test.each([
  [0, 1000, 360],
  [0, 500, 260],
  [0, 300, 220],
  [700, 1000, 300],
  [990, 1000, 220],
])("a pointer at %i of %i px makes the tree %i px wide", (x, width, expected) =>
  expect(treeWidthAt(x, { right: width, width })).toBe(expected),
)

// The second size is one byte short of a megabyte, so it is still divided by 1024 and rounds up to
// 1024.
test.each([
  [126_353_408, "120,5 МБ"],
  [1_048_575, "1024 КБ"],
])("%i bytes read %s", (bytes, text) => expect(fileSizeText(bytes)).toBe(text))
