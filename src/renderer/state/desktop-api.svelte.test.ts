/*
 * Runs the page's bridge calls against a fake desktop that records what reaches the host. A table
 * of calls checks how arguments are cut down and packed. The stream tests count subscribe and
 * unsubscribe calls while holders of one project come and go.
 */
import { expect, test } from "vitest"
import { answered } from "../testing/app.ts"
import { createDesktop, failWith, workspace } from "../testing/desktop.ts"
import { desktopApi } from "./desktop-api.ts"
import { resubscribeAllWorkspaces, subscribeWorkspaceEvents } from "./workspace-events.ts"

/**
 * Carries more than a workspace, so that a field let through by mistake fails the comparison.
 */
const project = { ...workspace, name: "shop", pinned: true }
const chat = { workspace, sessionID: "a" }
const listedChat = { workspace: project, sessionID: "a", title: "Чат" }

test.each([
  ["closeWindow", [new Event("click")], []],
  ["getGitReview", [project], [workspace]],
  ["unsubscribeEvents", [], []],
  ["commitGitChanges", [{ workspace: project, message: "m" }], [{ workspace, message: "m" }]],
  ["getRunStatus", [listedChat], [chat]],
  ["listProjectFiles", [project, ""], [{ workspace }]],
  ["readProjectFile", [project, "a", false], [{ workspace, path: "a" }]],
  ["readProjectFile", [project, "a", true], [{ workspace, path: "a", confirmed: true }]],
  ["moveProjectFiles", [project, new Set(["a", "b"]), "c"], [{ workspace, paths: ["a", "b"], targetPath: "c" }]],
  ["listMessages", [listedChat, ""], [chat]],
  ["renameChat", [listedChat, "Имя"], [chat, "Имя"]],
] as const)("%s sends only what the host takes", async (name, given, sent) => {
  const desktop = createDesktop({}, { [name]: () => undefined })
  await Reflect.apply(desktopApi[name], undefined, given)
  // Strict equality also tells a key set to undefined from a key left out, which toEqual would
  // not.
  expect(desktop.calls(name)).toStrictEqual([sent])
})

test("holders of a project share one stream, which is opened again for a new server", async () => {
  const desktop = createDesktop()
  const counts = async () => {
    await answered()
    return [desktop.calls("subscribeEvents").length, desktop.calls("unsubscribeEvents").length]
  }
  const [first, second] = await Promise.all([subscribeWorkspaceEvents(workspace), subscribeWorkspaceEvents(workspace)])
  first()
  // A second release by the same holder must not count for the other one, so the stream stays
  // open.
  first()
  expect(await counts()).toEqual([1, 0])
  // Opening again adds a subscribe call without an unsubscribe, hence 2 and 0.
  resubscribeAllWorkspaces()
  expect(await counts()).toEqual([2, 0])

  const release = desktop.hold("unsubscribeEvents")
  second()
  await answered()
  // Asked for while the unsubscribe is still held back: no third subscribe goes out until that is
  // released, so the counts stay at 2 and 1.
  const third = subscribeWorkspaceEvents(workspace)
  expect(await counts()).toEqual([2, 1])
  release()
  ;(await third)()
  expect(await counts()).toEqual([3, 2])
})

test("a stream that could not be had is not held", async () => {
  const desktop = createDesktop({}, { subscribeEvents: failWith("SSH-проект не найден") })
  await expect(subscribeWorkspaceEvents(workspace)).rejects.toThrow("SSH-проект не найден")
  // Had the failed stream been kept, this would subscribe a second time.
  resubscribeAllWorkspaces()
  await answered()
  expect(desktop.calls("subscribeEvents")).toHaveLength(1)
})
