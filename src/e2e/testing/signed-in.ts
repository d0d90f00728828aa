// The real app, signed in to a scripted endpoint, with a Git project beside it: where most tests of the app begin.
import { setTimeout as sleep } from "node:timers/promises"
import { repository } from "@zodezidez/core/testing/git-repository"
import type { DesktopMethods } from "../../bridge/channels.ts"
import {
  type EndpointSettings,
  type ScriptedEndpoint,
  startEndpoint,
  submitSignInForm,
} from "../../main/testing/endpoint.ts"
import { type App, type AppOptions, startApp } from "./app.ts"

export { gate, type ScriptedEndpoint, type Step } from "../../main/testing/endpoint.ts"

/** The page's bridge, called from the test: `await bridgeOf(app).listChats(workspace)`. It follows restarts. */
export const bridgeOf = (app: App) =>
  new Proxy({} as DesktopMethods, {
    get:
      (_, method: keyof DesktopMethods) =>
      (...args: unknown[]) =>
        app.page.evaluate((call) => Reflect.apply(veltoDesktop[call.method], undefined, call.args), { method, args }),
  })

/** Answers the address that the app has sent the system browser to. */
export const beginSignIn = async (app: App) => {
  const before = app.openedUrls().length
  await bridgeOf(app).signIn()
  // Not `expect.poll`: hooks and benches come here too.
  for (const deadline = Date.now() + 60_000; Date.now() < deadline; await sleep(20)) {
    const url = app.openedUrls()[before]
    if (url) return url
  }
  throw new Error(`The app opened no browser:\n${app.host.output()}`)
}

export const signIn = async (app: App, endpoint: ScriptedEndpoint) => {
  const fields = { address: endpoint.url, key: endpoint.settings.key, speech: "speech-model" }
  const answer = await submitSignInForm(await beginSignIn(app), fields)
  if (!answer.ok) throw new Error(`The sign-in failed:\n${await answer.text()}`)
}

export interface SignedInOptions extends AppOptions {
  endpoint?: Partial<EndpointSettings>
  /** The project's first commit, by path. */
  files?: Record<string, string | Uint8Array>
}

export type SignedInApp = Awaited<ReturnType<typeof startSignedIn>>

export const startSignedIn = async (options: SignedInOptions = {}) => {
  const project = repository(options.files ?? { "README.md": "# Проект\n" })
  const app = await startApp(options)
  const endpoint = await startEndpoint(options.endpoint)
  const close = async () => {
    await app.close()
    await endpoint.close()
  }
  await signIn(app, endpoint).catch(async (error) => {
    await close()
    throw error
  })
  const bridge = bridgeOf(app)

  return {
    app,
    bridge,
    endpoint,
    /** `path`, `git(...)`, `write(files)`, `text(name)`. The page learns of it by `app.answerPicker(project.path)`. */
    project,
    workspace: { kind: "local", directory: project.path as string } as const,
    /** Signs in again, as a test's machine has no key store. */
    async restart() {
      await app.restart()
      if (!(await bridge.hasVeltoSession())) await signIn(app, endpoint)
    },
    close,
  }
}
