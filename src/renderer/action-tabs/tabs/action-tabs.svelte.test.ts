/*
 * Drives the tab store through its own methods, with a scripted desktop for the host and mocks for
 * the panel's owner. Every test starts from a fresh store made by setUp. Most results are read as
 * one string of titles with the active one in brackets, so a single comparison covers which tabs
 * exist, their order and the selection. What leaves the store is checked apart: the terminals it
 * asks to stop and the calls to its owner.
 */
import { describe, expect, it, vi } from "vitest"
import { chatInfo, localWorkspace, workspace } from "../../testing/records.ts"
import { scriptDesktop } from "../../testing/scripted-desktop.ts"
import { createActionTabs } from "./action-tabs.svelte.ts"

const { directory } = workspace
const other = localWorkspace("/home/anna/blog")
const image = { url: "data:image/png;base64,AA", mime: "image/png", filename: "a.png" }
const defaults = { modelID: "model", reasoningEffort: "low" }

function setUp() {
  // Stopping always fails here, so the closing tests also show that a tab goes although the host
  // refuses.
  const desktop = scriptDesktop({ stopTerminal: () => Promise.reject(new Error("gone")) })
  const owner = { requestWidePanel: vi.fn(), onLastTabClosed: vi.fn() }
  const store = createActionTabs(owner)
  return {
    ...owner,
    store,
    // Looks the tab up at the time of the call: after a move or a closing, the same index may name
    // another tab.
    idAt: (index: number) => store.tabs[index]!.id,
    /** The titles, the active one in brackets. */
    strip: () => store.tabs.map((tab) => (tab === store.activeTab ? `[${tab.title}]` : tab.title)).join(" "),
    stopped: () => desktop.calls("stopTerminal").flat(),
    // Pinned, because files routed one after another as previews would replace each other and
    // leave a single tab.
    pin: (...paths: string[]) => {
      for (const path of paths) store.routeFile(workspace, directory, path, { pinned: true })
    },
  }
}

describe("opening", () => {
  it("turns the active empty tab into the new one, but not into a routed file or image", () => {
    const { store, idAt, strip } = setUp()
    store.addEmpty()
    const id = idAt(0)
    store.addTerminal(workspace, directory)
    // The id is unchanged, which shows that the empty tab was turned into the terminal and not
    // replaced by it.
    expect(store.tabs).toMatchObject([{ id, kind: "terminal", terminalID: `terminal-${id}` }])
    store.addEmpty()
    store.routeImage(image)
    // Makes the empty tab active again, so that the file has the chance to take it over and must
    // not. The image routed a second time then selects its old tab.
    store.select(idAt(1))
    store.routeFile(workspace, directory, "src/a.ts")
    store.routeImage(image)
    expect(strip()).toBe("Терминал Новая вкладка [a.png] a.ts")
  })

  it("replaces a preview, and keeps a pinned or an edited file", () => {
    const { store, idAt, strip, requestWidePanel } = setUp()
    store.routeFile(workspace, directory, "a.ts")
    store.routeFile(workspace, directory, "src\\b.ts")
    expect(strip()).toBe("[b.ts]")
    // The edited b.ts stays and c.ts gets a tab of its own. The next file belongs to another
    // project and leaves c.ts alone, and then e.ts replaces it.
    store.routeFile(workspace, directory, "c.ts", { sourceTabID: idAt(0), sourceDirty: true })
    store.routeFile(other, other.directory, "d.ts")
    store.routeFile(workspace, directory, "e.ts")
    expect(strip()).toBe("b.ts [e.ts] d.ts")
    // Finds the tab opened with a backslash in its path, so both separators name the same file.
    store.routeFile(workspace, directory, "src/b.ts", { pinned: true })
    expect(strip()).toBe("[b.ts] e.ts d.ts")
    // Six files were routed, but the one that came from a source tab does not ask for a wide
    // panel.
    expect(requestWidePanel).toHaveBeenCalledTimes(5)
  })

  it("gives a saved chat one tab with its own model, and every new chat a tab", () => {
    const { store, strip } = setUp()
    const saved = chatInfo("a", { model: { id: "own", providerID: "p" } })
    // The saved chat comes first and last, and its second opening only selects the first tab. Its
    // record names no effort, so the default "low" is used.
    for (const chat of [saved, undefined, undefined, saved]) store.openChat(other, other.directory, defaults, chat)
    expect(strip()).toBe("[Чат a] Новый чат Новый чат")
    expect(store.activeTab).toMatchObject({ workspace, sessionID: "a", modelID: "own", reasoningEffort: "low" })
  })
})

// Closing the active tab selects its left neighbour, or the new first tab if it stood first.
// Closing another tab leaves the selection alone.
it.each([
  { active: 2, closed: 2, left: "a [b] d" },
  { active: 0, closed: 0, left: "[b] c d" },
  { active: 3, closed: 1, left: "a c [d]" },
])("closing tab $closed while $active is active leaves $left", ({ active, closed, left }) => {
  const { store, idAt, strip, pin } = setUp()
  pin("a", "b", "c", "d")
  store.select(idAt(active))
  store.close(idAt(closed))
  expect(strip()).toBe(left)
})

it("stops the terminals of closed tabs, and tells once when the last tab has gone", () => {
  const { store, idAt, strip, stopped, onLastTabClosed } = setUp()
  store.routeImage(image)
  for (const project of [other, workspace, workspace]) store.addTerminal(project, project.directory)
  // Collected before anything closes, as a closed tab's id can no longer be looked up.
  const terminals = [1, 2, 3].map((index) => `terminal-${idAt(index)}`)
  store.closeWorkspace(workspace)
  // An unknown id must close nothing, rather than every tab as "others" of none.
  store.closeOthers("unknown")
  expect([strip(), stopped()]).toEqual(["a.png [Терминал]", terminals.slice(1)])
  store.closeOthers(idAt(0))
  expect([strip(), stopped().at(-1), onLastTabClosed.mock.calls.length]).toEqual(["[a.png]", terminals[0], 0])
  store.closeAll()
  // The second call finds no tabs, and the owner must not be told again.
  store.closeAll()
  expect([store.activeTabID, onLastTabClosed.mock.calls.length]).toEqual(["", 1])
})

it("moves within the list only, and an update without news changes nothing", () => {
  const { store, idAt, strip, pin } = setUp()
  pin("a", "b", "c")
  store.move(idAt(0), 2)
  const { tabs } = store
  // Index 3 is past the end of three tabs, so the move is refused. The array must stay the very
  // same object, not merely an equal one.
  store.move(idAt(0), 3)
  store.update(idAt(0), { title: "b", pinned: true })
  expect(store.tabs).toBe(tabs)
  expect(strip()).toBe("b [c] a")
})
