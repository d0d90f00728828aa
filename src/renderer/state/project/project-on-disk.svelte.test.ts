// Two views of one project, over a scripted host.
import { flushSync } from "svelte"
import { expect, onTestFinished, test, vi } from "vitest"
import type { ProjectRunEvent } from "../../../bridge/records/run-event.ts"
import type { WorkspaceTarget } from "../../../bridge/records/workspace.ts"
import { answered } from "../../testing/app.ts"
import { createDesktop, workspace } from "../../testing/desktop.ts"
import type { Without } from "../../testing/scripted-agent.ts"
import { projectOnDisk } from "./project-on-disk.ts"

const remoteProject: WorkspaceTarget = { kind: "ssh", workspaceID: "host" }

/** Each view writes down what it shows. */
async function open(project: WorkspaceTarget, views = 1) {
  // Read at each request, so `set` changes what the next look finds, not what is already shown.
  let url = "first"
  const desktop = createDesktop({}, { getGitRemote: () => ({ isRepository: true, url }) })
  const shown: (string | undefined)[][] = []
  const closes = Array.from({ length: views }, () => {
    const texts: (string | undefined)[] = []
    shown.push(texts)
    return $effect.root(() => {
      // Each view passes a copy of the workspace: sharing must rest on its key, not on the
      // identity of the object.
      const remote = $derived(projectOnDisk({ ...project }).remote.value?.url)
      $effect(() => void texts.push(remote))
    })
  })
  // The records outlive a test. Closing the views makes this one forget its answer, so the next
  // test starts with a new request.
  const close = () => {
    for (const stop of closes) stop()
    return answered()
  }
  onTestFinished(close)
  // The first flush runs the effects, which note `undefined` and send the request; the second lets
  // them note the answer.
  flushSync()
  await answered()
  flushSync()
  return {
    ...desktop,
    shown,
    close,
    set: (next: string) => (url = next),
    asked: () => desktop.calls("getGitRemote").length,
  }
}

async function look() {
  void projectOnDisk(workspace).lookAgain()
  await answered()
}

test("all views share one answer, and once they are gone nobody asks for it", async () => {
  const { shown, asked, calls, close, set } = await open(workspace, 2)
  expect([asked(), shown]).toEqual([
    1,
    [
      [undefined, "first"],
      [undefined, "first"],
    ],
  ])
  expect(calls("subscribeEvents")).toEqual([[workspace]])

  // This look finds "first" again. An equal answer wakes no view, so three requests leave only
  // three texts.
  await look()
  set("second")
  await look()
  flushSync()
  expect([asked(), shown[1]]).toEqual([3, [undefined, "first", "second"]])

  await close()
  // The record still exists, but without readers its answers have nothing to load, so the count
  // stays at 3.
  await look()
  expect([asked(), calls("unsubscribeEvents")]).toEqual([3, [[workspace]]])
})

const command = (name: string, status: "running" | "completed") =>
  ({
    type: "message-part",
    sessionID: "s",
    messageID: "m",
    block: { id: "p", type: "tool", name, title: "", status, input: "", output: "", metadata: "", time: "" },
  }) as const

test.each<[string, Without<ProjectRunEvent, "workspace">, number]>([
  ["a changed file", { type: "project-files-updated" }, 1],
  ["the end of a run", { type: "session-status", sessionID: "s", status: "idle" }, 1],
  ["the start of a run", { type: "session-status", sessionID: "s", status: "busy" }, 0],
  ["the end of a command", command("bash", "completed"), 1],
  ["a command under way", command("bash", "running"), 0],
  ["a file that was read", command("read", "completed"), 0],
])("%s in an SSH project", async (_, event, looks) => {
  const { asked, push, calls } = await open(remoteProject)
  // The same event from another project comes first and must cause no request.
  push({ ...event, workspace } as ProjectRunEvent)
  expect(asked()).toBe(1)
  push({ ...event, workspace: remoteProject } as ProjectRunEvent)
  expect(asked()).toBe(1 + looks)
  expect(calls("subscribeEvents")).toEqual([])
})

test("a window that has the focus back looks again", async () => {
  const { asked } = await open(workspace)
  window.dispatchEvent(new Event("focus"))
  expect(asked()).toBe(2)
})

test("a terminal that ticks is looked behind ever more rarely, until something changes or Enter is pressed", async () => {
  // The clock is faked together with the timers, because `printed` works out its waits from
  // `performance.now()`.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "performance"] })
  onTestFinished(() => void vi.useRealTimers())
  const { asked, set } = await open(remoteProject)
  const { terminals } = projectOnDisk(remoteProject)
  /** How often the project was looked at while a clock ticked once a second. */
  const tick = async (seconds: number, pause = 1) => {
    const before = asked()
    for (let second = 0; second < seconds; second += pause) {
      terminals.printed("ticking", "tick\n")
      vi.advanceTimersByTime(pause * 1000)
      await answered()
    }
    return asked() - before
  }

  // The pause doubles with each look, from half a second on: looks come at 0.5, 1.5, 3.5, 7.5,
  // 15.5 and 31.5 seconds, six in all.
  const looks = await tick(60)
  expect(looks).toBeGreaterThan(3)
  expect(looks).toBeLessThan(9)
  // The pause has reached its limit of 30 seconds, which makes ten looks in 300.
  expect(await tick(300)).toBe(10)
  // Gaps of 5 seconds outlast the long silence of 2.5. Only because a line's end allows twice the
  // last gap, 10 seconds here, does not every tick bring a look.
  expect(await tick(300, 5)).toBeLessThan(13)

  // The end of a command is soon looked behind, also while another terminal goes on.
  await tick(10)
  // Without a line's end the wait is at most 2.5 seconds, though the next look would be due far
  // later. The one look finds "second", and that change resets the pause, so the following three
  // seconds bring several.
  terminals.printed("building", "~ $ ")
  set("second")
  expect(await tick(3)).toBe(1)
  expect(await tick(3)).toBeGreaterThan(1)

  // Long enough for the pause to grow back to its limit, so that the quick looks below can only
  // come from `quicken`.
  await tick(120)
  terminals.quicken()
  expect(await tick(3)).toBeGreaterThan(1)
})
