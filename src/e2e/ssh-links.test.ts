// A chat on an SSH host over a bad link: in the real window, with a real sshd.
import { randomBytes } from "node:crypto"
import { basename } from "node:path"
import { type Files, repository } from "@zodezidez/core/testing/git-repository"
import { afterAll, beforeAll, describe, expect, it, onTestFinished } from "vitest"
import { startLink } from "../main/ssh/testing/link.ts"
import { hasRemoteTerminal, hasSshd, NO_SSHD, startTestHost, type TestHost } from "../main/ssh/testing/test-host.ts"
import { hasAppWindow, NO_APP_WINDOW } from "./testing/app.ts"
import { chatScreen } from "./testing/chat.ts"
import { openPanel } from "./testing/panel.ts"
import { type SignedInApp, startSignedIn } from "./testing/signed-in.ts"
import { terminalOf } from "./testing/terminal.ts"
import { enterWindow, sidebarOf } from "./testing/window.ts"

// A link that is frozen counts as lost after four unanswered questions, a minute in all.
const patiently = { timeout: 100_000 }

// The reasons stand in the title, so that a skipped run tells what the machine lacks.
describe.skipIf(!hasSshd || !hasAppWindow)(`over a bad link (${NO_SSHD}, ${NO_APP_WINDOW})`, () => {
  let running: SignedInApp
  let host: TestHost

  beforeAll(async () => {
    ;[running, host] = await Promise.all([startSignedIn(), startTestHost()])
    await enterWindow(running.app)
  })
  afterAll(async () => {
    await running?.close()
    await host?.close()
  })

  // The app reaches the host through a link of its own for each test, so a fault in one test
  // leaves the others' connections alone.
  async function openRemoteProject(files: Files = { "a.txt": "" }) {
    const link = await startLink(host.port)
    onTestFinished(link.close)
    const project = repository(files)
    // The link's port overrides the host's, which puts the link between the two.
    const answer = await running.bridge.connectSshWorkspace({ ...host.fields(project.path), port: link.port })
    if (answer.status !== "ready") throw new Error(JSON.stringify(answer))
    // The server's upload and start take the good link.
    await running.bridge.listChats({ kind: "ssh", workspaceID: answer.workspace.workspaceID })
    // The project was connected over the bridge, not by a click, so the window is loaded anew to
    // show it.
    await running.app.page.reload()
    await sidebarOf(running.app)
      .getByRole("button", { name: basename(project.path), exact: true })
      .click()
    const chat = chatScreen(running.app.page)
    // The model's name in the composer tells that a prompt can be sent. It has to be in the page,
    // not necessarily visible.
    await chat.composer.getByText("test-model").waitFor({ state: "attached" })
    return { link, chat, toast: (text: string | RegExp) => running.app.page.getByText(text).first() }
  }

  it("settles a chat whose history takes seconds to read", async () => {
    // Random bytes can't be compressed, so the slow link has to carry the full two million.
    const pdf = Buffer.concat([Buffer.from("%PDF-1.4\n"), randomBytes(2_000_000)])
    const { link, chat } = await openRemoteProject({ "a.pdf": pdf })
    running.endpoint.reply([{ tool: "read", input: { filePath: "a.pdf" } }])
    running.endpoint.reply([{ text: "Прочитано" }])
    // The link slows down only after the project is open, so that the delay falls on the chat.
    link.throttle(10)
    await chat.send("Прочти")
    await chat.answered("Прочитано")
    // The answer's text can appear before the chat has settled, so the undo button is awaited as
    // well.
    await chat.button("Откатить последнее действие").waitFor(patiently)
  })

  it.each(["cut", "freeze"] as const)(
    "says that the connection is lost after a %s, and ends the run",
    async (fault) => {
      const { link, chat, toast } = await openRemoteProject()
      // The endless pause means that the run can't finish by itself: only the lost connection can
      // end it.
      running.endpoint.reply([{ text: "Начало" }, { pause: Number.POSITIVE_INFINITY }])
      await chat.send("Пиши")
      // The fault must hit a run that is already streaming.
      await chat.log.getByText("Начало").waitFor()
      link[fault]()
      await toast("SSH-соединение прервано").waitFor(patiently)
      await chat.stopButton.waitFor({ state: "detached" })

      await chat.send("Во время обрыва")
      await toast(/SSH-сервер|SSH-соединение/).waitFor(patiently)
      await chat.log.getByText("Не отправлено").waitFor(patiently)

      await link.mend()
      // One reply is queued although the prompt below may be sent several times, since only the
      // attempt that gets through uses it.
      running.endpoint.reply([{ text: "Снова на связи" }])
      await expect
        .poll(async () => {
          // The connection may not be back at the first try, so sending is repeated until a stop
          // button shows a run.
          await chat.send("Ещё раз")
          return chat.stopButton.count()
        })
        .toBe(1)
      await chat.answered("Снова на связи")
      // Only the message sent during the fault is marked as unsent.
      expect(await chat.log.getByText("Не отправлено").count()).toBe(1)
    },
  )

  it.skipIf(!hasRemoteTerminal)("tells a terminal's lost connection from a command that failed", async () => {
    const { link } = await openRemoteProject()
    const panel = await openPanel(running.app, "bottom")
    const terminal = terminalOf(panel)
    await terminal.run("exit 1")
    await terminal.line("[процесс завершился с кодом 1]").waitFor()
    // The first shell has exited, so the next step needs a new one.
    await panel.launch("Терминал")
    // As by a host that restarts.
    await terminal.run("kill -HUP $$")
    await terminal.line("[процесс завершён сигналом SIGHUP]").waitFor()
    await panel.launch("Терминал")
    // Waiting for an answer proves that the shell is running when the link is cut.
    await terminal.ask("$PWD")
    link.cut()
    await terminal.line("[SSH-соединение прервано]").waitFor()
  })
})
