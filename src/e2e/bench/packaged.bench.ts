// The packaged app: from its launcher to a composer that takes keys, against an empty page in the same browser, and the
// memory of all its processes after a hundred turns, against what they take idle.
import { appendFileSync, readFileSync, renameSync } from "node:fs"
import { join } from "node:path"
import { setTimeout as sleep } from "node:timers/promises"
import { type Bench, type Figure, median } from "@zodezidez/core/testing/bench"
import { repository, writeFiles } from "@zodezidez/core/testing/git-repository"
import { processes } from "../../main/ssh/testing/test-host.ts"
import { type ScriptedEndpoint, startEndpoint } from "../../main/testing/endpoint.ts"
import { type App, hasAppWindow, NO_APP_WINDOW, startApp } from "../testing/app.ts"
import { chatScreen } from "../testing/chat.ts"
import { createInstalledMachine, type InstalledMachine } from "../testing/installed.ts"
import { hasKeyStore, startKeyStore } from "../testing/key-store.ts"
import { signIn } from "../testing/signed-in.ts"
import { addProject } from "../testing/window.ts"
import { REPORT_COMPOSER, REPORT_TIME, startWithHost } from "./timed-start.ts"

/**
 * Memory is measured first, in a running app that is signed in against a scripted endpoint: once
 * at rest, then again at rest after the turns. Only when that host has stopped are the launches
 * timed, on the same installed machine and with the same key store. For them the installed page
 * folder is swapped between the app's own page and an empty one. The launch figure comes first in
 * the result, though it is measured last.
 */
const STARTS = 7
const TURNS = 100
/** Long enough for the garbage collectors to find a process idle and give its memory back. */
const REST_MS = 45_000

/**
 * Pages that processes share count once. Those of mapped files don't count: their share moves with every other browser
 * and Node that starts or ends on the machine.
 */
const ownKiB = (pid: number) =>
  readFileSync(`/proc/${pid}/smaps_rollup`, "utf8")
    .matchAll(/^Pss_(?:Anon|Shmem):\s+(\d+)/gm)
    .reduce((sum, [, size]) => sum + Number(size), 0)

/** In MiB, by program. */
function memoryOf(host: number) {
  // One snapshot of the process list serves all four sums, so they describe the same tree. Every
  // process in it must still be alive when its memory is read.
  const all = processes()
  // The process itself and all its descendants: a host with a browser that has two children gives
  // four IDs.
  const below = (pid: number): number[] => [
    pid,
    ...all.filter((it) => it.parent === pid).flatMap((it) => below(it.pid)),
  ]
  const total = (pids: number[]) => pids.reduce((sum, pid) => sum + ownKiB(pid), 0) / 1024
  // Looks only among the host's direct children, then takes everything below the one found. If
  // none has the word in its arguments, this throws.
  const child = (word: string) => below(all.find((it) => it.parent === host && it.args.includes(word))!.pid)
  return {
    "all processes": total(below(host)),
    "the host": total([host]),
    "the agent server": total(child("sidecar.js")),
    "the browser": total(child("--remote-debugging-pipe")),
  }
}

async function measureMemory(app: App, endpoint: ScriptedEndpoint): Promise<Figure[]> {
  const chat = chatScreen(app.page)
  await addProject(app, repository({ "notes.txt": "строка\n".repeat(50) }).path)
  // The model's name in the composer shows that the chat is ready, so the idle figure doesn't
  // catch a page that is still loading.
  await chat.composer.getByText("test-model").waitFor({ state: "attached" })
  const atRest = () => sleep(REST_MS).then(() => memoryOf(app.host.process.pid!))

  const idle = await atRest()
  for (let turn = 1; turn <= TURNS; turn++) {
    // A turn takes two replies from the endpoint: first the call of the `read` tool, then the text
    // once the file has been read.
    endpoint.reply([{ tool: "read", input: { filePath: "notes.txt" } }])
    endpoint.reply([{ text: "Вот что я нашёл в **заметках**. ".repeat(20) }, { text: `\n\nОтвет ${turn}.` }])
    await chat.send(`Вопрос ${turn}`)
    // The number in the answer ties the wait to this turn, since all the answers are otherwise
    // alike.
    await chat.answered(`Ответ ${turn}.`)
  }
  const after = await atRest()
  // Only the total has an aim: 1,000 MiB idle allow 1,300 after the turns. The parts show where
  // growth comes from.
  return (Object.keys(after) as (keyof typeof after)[]).map((part) => ({
    what: `packaged: memory of ${part} after ${TURNS} turns`,
    value: after[part],
    unit: "MiB",
    baseline: ["idle", idle[part]],
    ...(part === "all processes" && { aim: { times: 1.3 } }),
  }))
}

async function measureLaunch(machine: InstalledMachine, env: Record<string, string>): Promise<Figure> {
  const page = join(machine.appFolder, "dist", "page")
  const [ownPage, emptyPage] = [`${page}-own`, `${page}-empty`]
  const script = `<script src="/page.js"></script>`
  // The installed app looks for its page at one fixed path, so both variants wait beside it and
  // `launch` moves one in at a time.
  renameSync(page, ownPage)
  appendFileSync(join(ownPage, "index.html"), script)
  writeFiles(ownPage, { "page.js": REPORT_COMPOSER })
  writeFiles(emptyPage, { "index.html": `<!doctype html>${script}`, "page.js": REPORT_TIME })

  async function launch(shown: string) {
    renameSync(shown, page)
    const time = await startWithHost(machine, env)
    // The path has to be free again before the next launch moves the other variant there.
    renameSync(page, shown)
    return time
  }
  const [own, empty]: [number[], number[]] = [[], []]
  for (let round = 0; round < STARTS; round++) {
    own.push(await launch(ownPage))
    empty.push(await launch(emptyPage))
  }
  return { what: "packaged: launcher to the composer", value: median(own), baseline: ["an empty page", median(empty)] }
}

export const bench: Bench = async () => {
  if (!hasAppWindow) return NO_APP_WINDOW
  if (!hasKeyStore) return "without a key store no launch is signed in"
  const machine = await createInstalledMachine({ sameUser: true })
  const [keyStore, endpoint] = await Promise.all([startKeyStore(), startEndpoint()])
  const app = await startApp({ machine, env: keyStore.env, watchNetwork: false })
  try {
    await signIn(app, endpoint)
    const memory = await measureMemory(app, endpoint)
    // The timed launches use the same machine and rename the folder that this host serves, so it
    // has to end first.
    await app.host.stop()
    return [await measureLaunch(machine, keyStore.env), ...memory]
  } finally {
    await Promise.all([app.close(), endpoint.close()])
    keyStore.stop()
  }
}
