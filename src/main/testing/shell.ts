/** A shell without a desktop, for tests of host logic: it records what was asked and lets a test play the user. */

import { tmpdir } from "node:os"
import path from "node:path"
import { createEmitter } from "../../bridge/emitter.ts"
import { nodeChildren } from "../shell/child.ts"
import type {
  MessageBoxOptions,
  NotificationOptions,
  RequestHandler,
  Shell,
  ShellApp,
  ShellPage,
  WindowEvents,
} from "../shell/contract.ts"

/**
 * Both the app's origin and the start of a page's default address, so a page opened without
 * options belongs to the app's own origin.
 */
const ORIGIN = "http://zodezidez.localhost"
/**
 * Shared by all shells of this module, so pages of two shells never have the same id, and tables
 * keyed by page id cannot mix them up.
 */
let lastPageID = 0

/**
 * Adds the test's side to the page that the host sees: what was pushed to it, and the means to
 * play its requests, acknowledgements and end.
 */
export interface TestPage extends ShellPage {
  readonly pushes: { channel: string; payload: unknown }[]
  /** The payloads pushed on one channel. */
  pushed<Payload = unknown>(channel: string): Payload[]
  request(channel: string, ...args: unknown[]): Promise<unknown>
  acknowledgeTerminal(id: string, characters: number): void
  destroy(): void
}

/** A page that belongs to no shell; `openPage` of a test shell makes one that does. */
export function createTestPage({ url = `${ORIGIN}/index.html#/`, isMainFrame = true } = {}): TestPage {
  const events = createEmitter<{ destroyed: []; acknowledged: [string, number] }>()
  const pushes: TestPage["pushes"] = []
  // Holds one handler at a time; a later onRequest replaces the earlier one.
  let handler: RequestHandler | undefined
  let destroyed = false
  return {
    id: ++lastPageID,
    url,
    isMainFrame,
    // A getter, because the host keeps the page object: a plain property would stay false after
    // destroy.
    get isDestroyed() {
      return destroyed
    },
    pushes,
    // The payload type is the caller's claim and is not checked.
    pushed: <Payload>(name: string) =>
      pushes.filter(({ channel }) => channel === name).map(({ payload }) => payload as Payload),
    onRequest(next) {
      handler = next
    },
    // Being async, it turns a missing handler or one that throws into a rejected promise, so a
    // test awaits the failure in either case.
    async request(channel, ...args) {
      if (!handler) throw new Error("Nothing handles this page's requests")
      return handler(channel, args)
    },
    push(channel, payload) {
      // What was pushed before the end stays readable; anything later is dropped without an error.
      if (!destroyed) pushes.push({ channel, payload })
    },
    onDestroyed: (listener) => events.on("destroyed", listener),
    onTerminalAcknowledged: (listener) => events.on("acknowledged", listener),
    acknowledgeTerminal: (id, characters) => events.emit("acknowledged", id, characters),
    destroy() {
      if (destroyed) return
      // Set before the listeners run, so that they already see a destroyed page and anything they
      // push is dropped. The check above lets them hear of the end once, however often destroy is
      // called.
      destroyed = true
      events.emit("destroyed")
    },
  }
}

export type TestShell = ReturnType<typeof createTestShell>

/** Children are real processes. `userData` is not created: pass a temporary directory when the test writes files. */
export function createTestShell({
  userData = path.join(tmpdir(), "zodez-idez-unused"),
  ...app
}: { userData?: string } & Partial<ShellApp> = {}) {
  // Three levels up from src/main/testing, which is the folder that holds src.
  const root = path.resolve(import.meta.dirname, "../../..")
  const windowEvents = createEmitter<WindowEvents>()
  const pageEvents = createEmitter<{ page: [ShellPage] }>()
  const pages: TestPage[] = []
  const stops: (() => void | Promise<void>)[] = []

  /** What the user and the desktop will answer. */
  const answers = {
    focused: false,
    durable: true,
    notificationsSupported: true,
    directory: undefined as string | undefined,
    file: undefined as string | undefined,
    save: true,
    capture: undefined as Uint8Array | undefined,
    button: 1 as number | Promise<number>,
  }
  // Filled by the shell's methods below. `secrets` is more than a record: reads are served from
  // it, so a test can put a secret there beforehand.
  const seen = {
    /** "open", "minimize", "toggleMaximize", "focus", "close", "quit" and "relaunch", in order. */
    calls: [] as string[],
    openedUrls: [] as string[],
    revealed: [] as string[],
    saved: [] as { fileName: string; bytes: Uint8Array }[],
    clearedPartitions: [] as string[],
    messageBoxes: [] as MessageBoxOptions[],
    notifications: [] as (NotificationOptions & { page: ShellPage; click(): void })[],
    secrets: new Map<string, string>(),
  }
  // Takes the name now and records it when the returned function is called, so building the shell
  // leaves `calls` empty.
  const called = (name: string) => async () => void seen.calls.push(name)

  // Values from `app` come after the defaults and replace them whole: a given `paths` also
  // displaces the one built from `userData`, and a given `quit` no longer records its call.
  const shell: Shell = {
    app: {
      name: "Zodez Idez Dev",
      version: "0.1.0",
      isPackaged: false,
      platform: process.platform,
      paths: { root, userData, logs: path.join(userData, "logs"), home: userData },
      mode: "app",
      origin: ORIGIN,
      annotationScriptUrl: "file:///app/annotation.js",
      takeLock: async () => true,
      // Only collected here. `quit` merely records its name, so these run when the test calls
      // runBeforeQuit.
      onBeforeQuit: (stop) => void stops.push(stop),
      quit: called("quit"),
      relaunch: called("relaunch"),
      ...app,
    },
    window: {
      isOpen: true,
      open: called("open"),
      minimize: called("minimize"),
      toggleMaximize: called("toggleMaximize"),
      focus: called("focus"),
      close: called("close"),
      // Answers are read at each call, so a test may change them while the host is running.
      isFocused: async () => answers.focused,
      on: windowEvents.on,
    },
    pages: {
      // Filtered at each call, so a destroyed page drops out without being removed from the list.
      all: () => pages.filter((page) => !page.isDestroyed),
      onPage: (listener) => pageEvents.on("page", listener),
    },
    views: {
      capture: async () => answers.capture,
      clearPartition: async (_, partition) => void seen.clearedPartitions.push(partition),
    },
    system: {
      pickDirectory: async () => answers.directory,
      pickFile: async () => answers.file,
      async saveFile(_, { fileName }, bytes) {
        // With `save` false the user has cancelled: nothing is recorded and the host is told
        // false.
        if (answers.save) seen.saved.push({ fileName, bytes })
        return answers.save
      },
      async messageBox(options) {
        seen.messageBoxes.push(options)
        // May be a promise, which keeps the box open until the test settles it. The box is
        // recorded first, so the test can look at it meanwhile.
        return answers.button
      },
      openUrl: async (url) => void seen.openedUrls.push(url),
      reveal: async (file) => void seen.revealed.push(file),
      notificationsSupported: () => answers.notificationsSupported,
      // Keeps the click callback with the record, so a test plays the user's click by calling it.
      notify: (page, options, click) => void seen.notifications.push({ ...options, page, click }),
    },
    secrets: {
      durable: async () => answers.durable,
      read: async (file) => seen.secrets.get(file),
      write: async (file, text) => void seen.secrets.set(file, text),
      remove: async (file) => void seen.secrets.delete(file),
    },
    child: nodeChildren,
  }

  return {
    ...shell,
    answers,
    seen,
    emitWindow: windowEvents.emit,
    // Starts every stop without waiting for the one before, and rejects if one of them does.
    runBeforeQuit: () => Promise.all(stops.map((stop) => stop())),
    openPage(options?: Parameters<typeof createTestPage>[0]): TestPage {
      const page = createTestPage(options)
      // Entered before it is announced, so a listener that asks for all pages finds the new one
      // among them.
      pages.push(page)
      pageEvents.emit("page", page)
      return page
    },
  }
}
