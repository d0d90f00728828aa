// The store against a host whose answers can be held back: what a real disk does too seldom to wait for.
import { afterEach, expect, onTestFinished, test } from "vitest"
import { toasts } from "../../../kit/index.ts"
import { sleep } from "../../../state/timing.ts"
import { type DesktopScript, scriptDesktop } from "../../../testing/scripted-desktop.ts"
import { listing } from "../testing/listing.ts"
import { createProjectFiles } from "./project-files.svelte.ts"

type Scripted = "listProjectFiles" | "importProjectFiles" | "readProjectFile" | "writeProjectFile"
/**
 * Every scripted method is required here, so `hold` can take the present answer and call it
 * without a check.
 */
type Script = { [Name in Scripted]: NonNullable<DesktopScript[Name]> }

const project = (directory: string) => ({ kind: "local", directory }) as const
const text = (path: string, content: string) => ({ status: "ready", path, content, language: "text" }) as const
const fail = (message: string) => () => Promise.reject(new Error(message))

/**
 * A store for project "/one" before its first load. The root lists "src/" and then whatever `disk`
 * holds at that moment, so a test plays another program by writing to `disk`. An empty
 * `initialPath` leaves the tab without a file.
 */
function setUp(initialPath = "a.txt") {
  const disk: Record<string, string> = { "a.txt": "A", "b.txt": "B" }
  const script: Script = {
    listProjectFiles: ({ path }) => (path ? listing(`${path}/inner.txt`) : listing("src/", ...Object.keys(disk))),
    readProjectFile: ({ path }) =>
      path in disk ? text(path, disk[path]!) : { status: "unavailable", message: "Нет файла" },
    writeProjectFile({ path, content }) {
      disk[path] = content
      return { status: "ready", path }
    },
    importProjectFiles: ({ files }) => ({ imported: files.map(({ name }) => name), skipped: [] }),
  }
  // Tests and `hold` swap methods in this same object later, so a method has to be looked up at
  // each call.
  const desktop = scriptDesktop(script)
  const store = createProjectFiles({ onFileOpened: () => {}, onFileMoved: () => {} })
  store.configure(project("/one"), initialPath)

  /** The next call of the method is worked out at once, but answered only on release. */
  function hold(method: Scripted) {
    const { promise, resolve: release } = Promise.withResolvers<void>()
    const answer = script[method]
    const held = (request: never) => {
      // Put back before answering, so exactly one call is held and the next is answered at once.
      Object.assign(script, { [method]: answer })
      // Worked out now, not on release: the late answer shows the disk as it was when asked, which
      // makes it outdated.
      const result = answer(request)
      return promise.then(() => result)
    }
    Object.assign(script, { [method]: held })
    return release
  }
  return { store, open: store.document, tree: store.tree, disk, script, desktop, hold }
}

// The toasts are shared by all tests of this file, and one left over would spoil the next test's
// list. The loop runs over a copy, since dismissing changes the items.
afterEach(() => {
  for (const { id } of [...toasts.items]) toasts.dismiss(id)
})

test("the file and the project asked for last are shown, whichever answer comes last", async () => {
  const { store, open, tree, hold, disk } = setUp("")
  const releaseListing = hold("listProjectFiles")
  const first = store.loadFiles()
  // The held listing was worked out without this file. Had the late answer won, the last entry
  // would be "b.txt".
  disk["c.txt"] = "C"
  store.configure(project("/two"))
  await store.loadFiles()
  releaseListing()
  await first
  expect([tree.loading, tree.files.at(-1)?.name]).toEqual([false, "c.txt"])

  const releaseRead = hold("readProjectFile")
  const slow = store.loadPath("a.txt")
  await store.loadPath("b.txt")
  releaseRead()
  await slow
  expect([open.editorContent, open.loadingFile]).toEqual(["B", false])
})

test("refreshes during a full load wait for it, and of many only two run", async () => {
  const { store, open, tree, hold, desktop } = setUp()
  const release = hold("listProjectFiles")
  // The load lists the root once. Of the twenty refreshes one runs and one more stands for all the
  // rest, which makes three calls, as no other folder is known.
  const work = [store.loadFiles(), ...Array.from({ length: 20 }, store.refreshFiles)]
  expect(desktop.calls("listProjectFiles")).toHaveLength(1)
  release()
  await Promise.all(work)
  expect([tree.loading, open.editorContent]).toEqual([false, "A"])
  expect(desktop.calls("listProjectFiles")).toHaveLength(3)
})

test("a folder that is opened during a refresh keeps its entries", async () => {
  const { store, tree, hold } = setUp()
  await store.loadFiles()
  const release = hold("listProjectFiles")
  const refreshing = store.refreshFiles()
  // The refresh has asked for the root alone, so its answer knows nothing of the entries in "src"
  // and must not drop them.
  await tree.loadDirectory(tree.files[0]!)
  release()
  await refreshing
  expect(tree.files[0]?.children).toEqual(listing("src/inner.txt"))
})

test("a listing that succeeds clears the failure, opens the tab's file, and never costs edits", async () => {
  const { store, open, tree, script } = setUp()
  const list = script.listProjectFiles
  script.listProjectFiles = fail("Нет связи")
  await store.loadFiles()
  expect(tree.error).toBe("Нет связи")
  script.listProjectFiles = list
  // No file was opened while the listing failed, so this refresh has to make up for the first
  // load: it lists the root and then opens "a.txt".
  await store.refreshFiles()
  expect([tree.error, open.editorContent]).toEqual(["", "A"])

  open.editorContent = "mine"
  await store.refreshFiles()
  // With edits a full load is refused and answers false.
  expect(await store.loadFiles()).toBe(false)
  expect(open.editorContent).toBe("mine")
})

test("typing wins over a read that a refresh has under way", async () => {
  const { store, open, hold, disk, desktop } = setUp()
  await store.loadFiles()
  disk["a.txt"] = "theirs"
  const release = hold("readProjectFile")
  const refreshing = store.refreshFiles()
  // The first call opened the file, the second is the refresh's. Typing before it is out would
  // make the refresh skip the read, and the test would miss the case of an answer that arrives too
  // late.
  await expect.poll(() => desktop.calls("readProjectFile")).toHaveLength(2)
  open.editorContent = "mine"
  release()
  await refreshing
  expect([open.editorContent, open.savedContent]).toEqual(["mine", "A"])
})

test("typing during a save leaves edits, whose own save asks nothing", async () => {
  const { store, open, hold, disk } = setUp()
  await store.loadFiles()
  open.editorContent = "one"
  const release = hold("writeProjectFile")
  const saving = open.save()
  open.editorContent = "two"
  release()
  await saving
  // The save writes the text it took at its start, and that becomes the saved content. The later
  // "two" therefore still counts as an edit.
  expect([open.dirty, open.savedContent, disk["a.txt"]]).toEqual([true, "one", "one"])
  await open.save()
  // The disk holds "one", which is now the saved content, so the second save finds no foreign
  // text.
  expect([open.dirty, open.changedOnDisk, disk["a.txt"]]).toEqual([false, false, "two"])
})

// The first save takes "one" and waits for its read; the second is only noted. If the disk still
// holds "A", "one" is written and then "two". If it holds "theirs", nothing is written and the
// noted save is dropped, as the user must decide first. If the tab is left, "one" is still
// written, but the noted save no longer has its document.
test.each([
  { first: "a save", left: "two" },
  { first: "a save that finds another text", found: "theirs", left: "theirs" },
  { first: "a save whose tab is then closed", closes: true, left: "one" },
])("a save asked for during $first leaves $left on the disk", async ({ found = "A", closes, left }) => {
  const { store, open, disk, hold } = setUp()
  const leave = store.joinOtherTabs()
  onTestFinished(leave)
  await store.loadFiles()
  disk["a.txt"] = found
  open.editorContent = "one"
  const release = hold("readProjectFile")
  const saving = open.save()
  open.editorContent = "two"
  // Returns at once, because a save is running. Waiting here can't block on the held read.
  await open.save()
  if (closes) leave()
  release()
  await saving
  expect([disk["a.txt"], open.changedOnDisk]).toEqual([left, left === "theirs"])
})

test("edits that are taken back let the document follow the disk again, once they aren't wanted back", async () => {
  const { store, open, tree, disk, desktop } = setUp()
  await store.loadFiles()
  open.editorContent = "mine"
  disk["a.txt"] = "theirs"
  await store.refreshFiles()
  expect(desktop.calls("readProjectFile")).toHaveLength(1)
  // Each step waits 1.8 s, less than the 3 s for which edits taken back are kept, so no refresh
  // may bring "theirs" yet. Typing "mine" again stops the wait, and the last "A" starts it anew.
  for (const text of ["A", "mine", "A"]) {
    open.editorContent = text
    await Promise.all([store.refreshFiles(), sleep(1800)])
    expect(open.editorContent).toBe(text)
  }
  await expect.poll(() => open.editorContent, { timeout: 9000 }).toBe("theirs")
  expect(open.dirty).toBe(false)

  // Taking the edits back starts the wait again, in which a refresh leaves the file alone. A
  // deletion must look at the disk all the same: it holds "unseen" while "theirs" is shown.
  for (const text of ["mine", "theirs"]) open.editorContent = text
  disk["a.txt"] = "unseen"
  expect(await store.deleteFile(tree.find("a.txt")!)).toMatchObject({ status: "unavailable" })
})

// A failed read stops the save before anything is written. Both failures must keep the edits and
// end `saving`, or no later save could run.
test.each(["readProjectFile", "writeProjectFile"] as const)("a save whose %s fails says so", async (method) => {
  const { store, open, script, disk } = setUp()
  await store.loadFiles()
  open.editorContent = "mine"
  script[method] = fail("Нет связи")
  await open.save()
  expect(toasts.items.map(({ message }) => message)).toEqual(["Нет связи"])
  expect([open.dirty, open.saving, disk["a.txt"]]).toEqual([true, false, "A"])
})

test("a large file is read once the user agrees, and by no refresh", async () => {
  const { store, open, script, desktop } = setUp()
  script.readProjectFile = ({ path, confirmed }) =>
    confirmed ? text(path, "large") : { status: "confirmation-required", path, size: 150 * 2 ** 20 }
  await store.loadFiles()
  await store.refreshFiles()
  expect(open.fileContent?.status).toBe("confirmation-required")
  await store.openLargeFile()
  await store.refreshFiles()
  expect(open.editorContent).toBe("large")
  // One read without consent and one with it. The first refresh stops at the open question, the
  // second at the file's size.
  expect(desktop.calls("readProjectFile")).toHaveLength(2)
})

test("the project's other tabs follow a rename with their edits, and a deletion closes only those without", async () => {
  const { store, script, disk } = setUp("b.txt")
  Object.assign(script, {
    renameProjectFile() {
      // The old file stays on this disk on purpose: a save to the old path would show there. The
      // new one holds "A", the text that the other tabs have read, so their save finds no
      // difference.
      disk["c.txt"] = "A"
      return { status: "ready", path: "c.txt" }
    },
    deleteProjectFile: ({ path }) => ({ status: "ready", path }),
  } satisfies DesktopScript)
  async function otherTab(directory: string) {
    const moves: (string | undefined)[] = []
    const other = createProjectFiles({ onFileOpened: () => {}, onFileMoved: (path) => moves.push(path) })
    onTestFinished(other.joinOtherTabs())
    other.configure(project(directory), "a.txt")
    await other.loadFiles()
    return { open: other.document, moves }
  }
  // Two tabs of the store's project, one of which gets edits, and one of another project that
  // nothing here may touch.
  const [edited, clean, foreign] = [await otherTab("/one"), await otherTab("/one"), await otherTab("/two")]
  await store.loadFiles()
  edited.open.editorContent = "mine"
  await store.renameFile("a.txt", "c.txt")
  await edited.open.save()
  expect([disk["a.txt"], disk["c.txt"]]).toEqual(["A", "mine"])

  edited.open.editorContent = "more"
  await store.deleteFile(store.tree.find("c.txt")!)
  // The deletion reaches the tab without edits as a move to no path. The tab with edits hears only
  // of the rename and keeps "more".
  expect([edited.moves, clean.moves, foreign.moves]).toEqual([["c.txt"], ["c.txt", undefined], []])
  expect([edited, clean, foreign].map(({ open }) => open.editorContent)).toEqual(["more", "", "A"])
})

test("what is no longer as it was shown is not deleted: a file with another text, or a folder in its place", async () => {
  const { store, open, tree, disk, script, desktop } = setUp()
  // Once "b.txt" is gone from `disk`, a folder of the same name is listed in its place.
  script.listProjectFiles = () => listing("b.txt" in disk ? "b.txt" : "b.txt/", "a.txt")
  await store.loadFiles()
  // Taken before the disk changes, as a user would have them in view when choosing to delete.
  const [shownFile, openFile] = [tree.find("b.txt")!, tree.find("a.txt")!]
  delete disk["b.txt"]
  disk["a.txt"] = "theirs"
  const refused = {
    status: "unavailable",
    message: "На диске уже не то, что было показано. Проверьте и повторите попытку",
  }
  expect(await store.deleteFile(shownFile)).toEqual(refused)
  // Another new text, since the first attempt may already have brought "theirs" into the editor.
  disk["a.txt"] = "theirs again"
  expect(await store.deleteFile(openFile)).toEqual(refused)
  // No deletion was sent, and the refusal leaves the present text on show, so that the user can
  // check it and try again.
  expect([desktop.calls("deleteProjectFile"), open.editorContent]).toEqual([[], "theirs again"])
})

test("an import sends one file at a time, and does not read one that is too large", async () => {
  const { store, desktop } = setUp()
  await store.loadFiles()
  // Only claims to have 600 MiB: the own property hides the real size of an empty file, and no
  // memory is taken.
  const huge = Object.defineProperty(new File([], "huge"), "size", { value: 600 * 2 ** 20 })
  const result = await store.importFiles([new File(["1"], "one"), huge, new File(["2"], "two")])
  expect(result).toEqual({ imported: ["one", "two"], skipped: ["huge"] })
  const sent = desktop.calls("importProjectFiles").map(([{ files }]) => files.map(({ name }) => name))
  expect(sent).toEqual([["one"], ["two"]])
})
