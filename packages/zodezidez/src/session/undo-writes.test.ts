/*
 * Feeds undo with recorded changes of one file, oldest first, and the file's present text, and
 * checks the text it gives back and whether nothing of the changes is left. Real patches come from
 * fileDiff, while other records hold a whole text or nothing at all. An undefined text stands for
 * a file that is absent or is to go.
 */
import { fileDiff } from "@zodezidez/core/util/file-diff"
import { expect, it } from "vitest"
import { undo } from "./undo-writes.ts"
import type { Change } from "./written-files.ts"

const file = '/a b/"мой"\n.sql'
const edit = (before: string, after: string): Change => ({ file, isNew: false, ...fileDiff(file, before, after) })
/**
 * Creations come in two kinds, one known by its patch and one by its whole text. Undo has to work
 * out from either what the tool had left.
 */
const create = (text: string): Change => ({ file, isNew: true, ...fileDiff(file, "", text) })
const write = (text: string, isNew = true): Change => ({ file, isNew, text })
const deletion: Change = { file, isNew: false, isGone: true }

/**
 * The empty last entry gives the joined text its final line break. Indices count from zero, so
 * with_(6, "7") is the unchanged text.
 */
const lines = ["1", "2", "3", "4", "5", "6", "7", "8", ""]
const with_ = (index: number, line: string, from = lines) => from.with(index, line).join("\n")

// In the case with an unknown change, only the first edit is taken back, from "b" to "a". Taking
// back the last one as well would bring up "debug", which may be the agent's own. "KEY=1" stays
// because it differs from the "KEY=" that was written: deleting the file would lose the user's
// part.
it.each<{ what: string; changes: Change[]; now: string | undefined; before: string | undefined; isComplete: boolean }>([
  {
    what: "edits, newest first",
    changes: [edit("\uFEFF-- a\r\n", "\uFEFFb\r\n"), edit("\uFEFFb\r\n", "\uFEFF++ c\r\nd")],
    now: "\uFEFF++ c\r\nd",
    before: "\uFEFF-- a\r\n",
    isComplete: true,
  },
  {
    what: "an edit, not what the user did elsewhere in the file",
    changes: [edit(with_(6, "7"), with_(6, "agent"))],
    now: `user\n${with_(6, "agent")}`,
    before: `user\n${with_(6, "7")}`,
    isComplete: true,
  },
  {
    what: "the edits that still fit",
    changes: [edit("a\n", "b\n"), edit("b\n", "b\nc\n")],
    now: "user\nc\n",
    before: "user\nc\n",
    isComplete: false,
  },
  {
    what: "nothing since an unknown change",
    changes: [edit("a\n", "b\n"), { file, isNew: false }, edit("debug\nb\n", "b\n")],
    now: "b\n",
    before: "a\n",
    isComplete: false,
  },
  { what: "nothing twice", changes: [edit("a\n", "b\n")], now: "a\n", before: "a\n", isComplete: true },
  { what: "no file written over", changes: [write("x", false)], now: "x", before: "x", isComplete: false },
  {
    what: "a new file with its edits",
    changes: [write("a\n"), edit("a\n", "b\n")],
    now: "b\n",
    before: undefined,
    isComplete: true,
  },
  { what: "a new file of a patch", changes: [create("a\n++b")], now: "a\n++b", before: undefined, isComplete: true },
  { what: "an empty new file", changes: [create("")], now: "", before: undefined, isComplete: true },
  {
    what: "no new file with the user's words",
    changes: [write("KEY=")],
    now: "KEY=1",
    before: "KEY=1",
    isComplete: false,
  },
  {
    what: "no file of the user's in the place of a new one that went",
    changes: [write("a"), deletion],
    now: "a",
    before: "a",
    isComplete: true,
  },
  { what: "a new file that is gone", changes: [write("a")], now: undefined, before: undefined, isComplete: true },
  { what: "no deletion", changes: [deletion], now: undefined, before: undefined, isComplete: false },
  {
    what: "no file that was another one before",
    changes: [deletion, write("new")],
    now: "new",
    before: "new",
    isComplete: false,
  },
])("undoes $what", ({ changes, now, before, isComplete }) => {
  expect(undo(changes, now)).toEqual({ text: before, isComplete })
})
