import { expect, test } from "vitest"
import type { ProjectBrowserResult } from "../../../bridge/records/browser.ts"
import { sleep } from "../../state/timing.ts"
import { workspace } from "../../testing/records.ts"
import { scriptDesktop } from "../../testing/scripted-desktop.ts"
import { type BrowserSettings, createBrowserNavigation } from "./navigation.svelte.ts"

const OLD = "http://localhost:1/"
const PROJECT = "file:///app/index.html"

/** A tab with an old address that is told to launch its project. As in the panel, each patch configures it again. */
function launching() {
  const answer = Promise.withResolvers<ProjectBrowserResult>()
  scriptDesktop({ openProjectBrowser: () => answer.promise })
  const loaded: string[] = []
  const navigation = createBrowserNavigation({ onNavigate: () => loaded.push(navigation.loadUrl) })
  let tab: BrowserSettings = {
    url: OLD,
    target: { kind: "project" },
    autoLaunch: true,
    open: true,
    projectWorkspace: workspace,
    projectDirectory: "/app",
    update(patch) {
      tab = { ...tab, ...patch }
      queueMicrotask(() => navigation.configure(tab))
    },
  }
  navigation.configure(tab)

  async function finish(result: ProjectBrowserResult = { status: "ready", url: PROJECT, target: { kind: "project" } }) {
    answer.resolve(result)
    await sleep(0)
  }
  return { navigation, loaded, finish, tab: () => tab }
}

test("a launch does not fall back to the tab's old address on its way", async () => {
  const { navigation, loaded, finish, tab } = launching()
  await sleep(0)
  expect(navigation.launchState).toBe("starting")
  await finish()
  expect(loaded).toEqual([PROJECT])
  expect(tab()).toMatchObject({ url: PROJECT, title: "app", autoLaunch: false })
})

test("a failed launch shows the host's reason", async () => {
  const { navigation, finish } = launching()
  await finish({ status: "unavailable", message: "Нет index.html" })
  expect([navigation.launchState, navigation.launchMessage, navigation.loadUrl]).toEqual([
    "unavailable",
    "Нет index.html",
    "",
  ])
})

test("an address typed during a launch wins over its answer", async () => {
  const { navigation, loaded, finish } = launching()
  await sleep(0)
  navigation.address = "example.com"
  navigation.submitAddress()
  await finish()
  expect(loaded).toEqual(["https://example.com/"])
})

test("a redirect leaves the text that the user is typing, until the edit ends", async () => {
  const { navigation, finish } = launching()
  await finish()
  navigation.address = "exam"
  navigation.observePageUrl(OLD, { replaceAddress: false })
  expect(navigation.address).toBe("exam")
  navigation.finishAddressEdit()
  expect(navigation.address).toBe(OLD)
})
