// From the launch of a signed-in app to a composer that takes keys, against an empty page in the same window.

import { appendFileSync, cpSync } from "node:fs"
import { join } from "node:path"
import { type Bench, median } from "@zodezidez/core/testing/bench"
import { builtEnvironment, ensureBuilt } from "../../../scripts/build/index.ts"
import { hasAppWindow, NO_APP_WINDOW } from "../testing/app.ts"
import { hasKeyStore, startKeyStore } from "../testing/key-store.ts"
import { startSignedIn } from "../testing/signed-in.ts"
import { addProject } from "../testing/window.ts"
import { pageWith, REPORT_COMPOSER, REPORT_TIME, startWithHost } from "./timed-start.ts"

/**
 * One app is signed in and given a project, then its host is stopped, and the same machine is
 * launched again and again. The launches alternate between the built page and an empty one, so a
 * slow spell of the machine touches both. Each page carries a script that reports its time, and
 * the figure compares the two medians.
 */
const STARTS = 7

export const bench: Bench = async () => {
  if (!hasAppWindow) return NO_APP_WINDOW
  if (!hasKeyStore) return "without a key store no launch is signed in"
  const keyStore = await startKeyStore()
  const { app, project, close } = await startSignedIn({ env: keyStore.env })
  try {
    await addProject(app, project.path)
    await app.host.stop()

    const built = await ensureBuilt()
    const watchedPage = pageWith(REPORT_COMPOSER)
    // The script tag goes into a copy, so the build's own `index.html` stays as it was.
    cpSync(built.page, watchedPage, { recursive: true })
    appendFileSync(join(watchedPage, "index.html"), `<script src="/page.js"></script>`)
    const launch = (page: string) =>
      startWithHost(app.machine, { ...keyStore.env, ...builtEnvironment({ ...built, page }) })

    const emptyPage = pageWith(REPORT_TIME)
    const [ours, empty]: [number[], number[]] = [[], []]
    for (let round = 0; round < STARTS; round++) {
      ours.push(await launch(watchedPage))
      empty.push(await launch(emptyPage))
    }
    const baseline = ["an empty page", median(empty)] as const
    // The aim is a fixed surplus: with an empty page at 900 ms, the composer may take up to 1,300
    // ms.
    return [{ what: "launch to the composer", value: median(ours), baseline, aim: { more: 400 } }]
  } finally {
    await close()
    keyStore.stop()
  }
}
