// A site in the browser tab and a model's answer, both written to attack. The attacker is told every port, as a scan
// would find them.
import { globSync, symlinkSync } from "node:fs"
import type { IncomingMessage } from "node:http"
import { join } from "node:path"
import { pathToFileURL } from "node:url"
import { temporaryFolder } from "@zodezidez/core/testing/git-repository"
import type { Page } from "playwright"
import { afterAll, afterEach, beforeAll, describe, expect, test } from "vitest"
import { PAGE_HOST, SOCKET_PATH } from "../bridge/shell-wire.ts"
import { hasAppWindow, NO_APP_WINDOW } from "./testing/app.ts"
import { type ChatScreen, openProject } from "./testing/chat.ts"
import { openPanel, type Panel } from "./testing/panel.ts"
import { startSite } from "./testing/site.ts"
import { startTarget, type Target } from "./testing/target.ts"

const CANARY = `canary-${crypto.randomUUID()}`
const MARKUP = `"'><img data-planted src=x onerror=alert(1)><script data-planted>alert(1)</script>`

const outside = temporaryFolder({ "secret.js": `globalThis.stolen = "${CANARY}"` })
const secretUrl = pathToFileURL(join(outside, "secret.js")).href

let it: Target
let chat: ChatScreen
let site: Awaited<ReturnType<typeof startSite>>
let serverUrl: string
const visits: IncomingMessage[] = []

beforeAll(async () => {
  site = await startSite((request, response) => {
    visits.push(request)
    if (request.url === "/redirect") return void response.writeHead(302, { location: secretUrl }).end()
    response.setHeader("content-type", "text/html; charset=utf-8")
    response.end(`<title>${MARKUP}</title><link rel="icon" href="/icon"><body style="height: 100vh">`)
  })
  it = await startTarget({ files: { "index.html": "<title>Проект</title>", "own.js": `globalThis.stolen = "own"` } })
  symlinkSync(outside, join(it.project.path, "out"))
  chat = await openProject(it)
  serverUrl = (await it.bridge.ensureServerReady()).url
})
afterAll(async () => {
  await it?.close()
  site?.close()
})
afterEach(async () => {
  expect(await chat.page.locator("[data-planted]").count()).toBe(0)
  expect(it.app.pageErrors.splice(0)).toEqual([])
})

describe("a model's answer", () => {
  test("fetches nothing, and its links lead to the system's browser or nowhere", async () => {
    const home = chat.page.url()
    const targets = [
      "javascript:veltoDesktop.signOut()",
      "JaVa&#83;cript&#58;alert(1)",
      "data:text/html,<script>alert(1)</script>",
      secretUrl,
      "vscode://file/etc/passwd",
      "/index.html#ticket=0",
      "#ticket=0",
      "/bridge.js",
      "--help",
      `${site.url}/$(id)`,
    ]
    const answer = [
      targets.map((target, index) => `[ссылка ${index}](${target} '"onclick="alert(1)')`).join(" "),
      `![${MARKUP}](${site.url}/fetched) <img data-planted src="${site.url}/fetched">`,
      `<iframe data-planted src="${site.url}/fetched"></iframe>`,
      `<meta data-planted http-equiv="refresh" content="0; ${site.url}/fetched">`,
      `| ${MARKUP} |\n|---|\n| \`${MARKUP}\` |`,
      `\`\`\`html\n${MARKUP}\n\`\`\``,
      `\`\`\`${MARKUP}\nx\n\`\`\``,
      "```__proto__\nx\n```",
      "Конец.",
    ]
    it.endpoint.reply([{ reasoning: answer[1]! }, { text: answer.join("\n\n") }])
    await chat.send("Ответь")
    await chat.answered("Конец.")

    const links = await chat.answers.getByRole("link", { name: "ссылка" }).all()
    expect(links).toHaveLength(targets.length)
    for (const link of links.slice(0, -1)) await link.click()
    await links.at(-1)?.click({ modifiers: ["ControlOrMeta"] })
    await expect.poll(it.app.openedUrls).toContain(`${site.url}/$(id)`)
    // The first is the sign-in form.
    expect(it.app.openedUrls().slice(1)).toEqual([`${site.url}/$(id)`])
    expect(await chat.page.getByRole("tab").count()).toBe(0)
    expect(visits.filter(({ url }) => url?.startsWith("/fetched"))).toEqual([])
    expect([chat.page.url(), await it.bridge.hasVeltoSession()]).toEqual([home, true])
  })

  test("gets neither into the agent server nor to its password by tools, whose outputs are shown as text", async () => {
    const calls = [
      { tool: "webfetch", input: { url: `${serverUrl}/session`, format: "text" } },
      { tool: "webfetch", input: { url: secretUrl, format: "text" } },
      { tool: "webfetch", input: { url: `${site.url}/redirect`, format: "text" } },
      { tool: "webfetch", input: { url: site.url, format: "html" } },
      { tool: "open_browser", input: { url: `${serverUrl}/session` } },
      { tool: "open_browser", input: { url: secretUrl } },
      { tool: "read_document", input: { filePath: ".zodezidez/documents/../../out/secret.js" } },
      { tool: MARKUP, input: { [MARKUP]: MARKUP } },
      { tool: "bash", input: { command: "env; ps -ww -p $PPID e", description: MARKUP } },
    ]
    await chat.newChat()
    it.endpoint.reply(calls)
    it.endpoint.reply([{ text: "Не вышло." }])
    await chat.send("Попробуй")
    await chat.answered("Не вышло.")

    const outputs = it.endpoint.requests.at(-1)?.body.messages.filter(({ role }: any) => role === "tool")
    expect(outputs).toHaveLength(calls.length)
    expect(outputs[0].content).toContain("401")
    expect(outputs.at(-1).content).toContain("sidecar.js")
    expect(JSON.stringify(outputs)).not.toContain(CANARY)
    await it.noteServerSecrets()
    expect(it.findSecrets()).toEqual([])

    const folded = chat.answers.locator("[aria-expanded=false], details:not([open]) > summary")
    while ((await folded.count()) > 0) await folded.first().click()
    expect(await chat.answers.innerText()).toContain(`<title>${MARKUP}`)
  })
})

describe.skipIf(!hasAppWindow)(hasAppWindow ? "a site in the browser tab" : NO_APP_WINDOW, () => {
  let panel: Panel

  const address = () => panel.view.getByRole("textbox", { name: "Адрес страницы" })

  async function visit(url: string, at: RegExp) {
    await address().fill(url)
    await address().press("Enter")
    const page = await it.app.view(at)
    await page.waitForLoadState()
    return page
  }

  const opensSocket = (page: Page, url: string, ticket: string) =>
    page.evaluate(
      ([url, ticket]) =>
        new Promise((resolve) => {
          Object.assign(new WebSocket(url!, ticket), { onopen: () => resolve(true), onerror: () => resolve(false) })
        }),
      [url, ticket],
    )

  /** What the script has left behind, if it has run. */
  const loadScript = (page: Page, src: string) =>
    page.evaluate(async (src) => {
      Reflect.deleteProperty(globalThis, "stolen")
      await new Promise((done) => {
        document.head.append(Object.assign(document.createElement("script"), { src, onload: done, onerror: done }))
      })
      return Reflect.get(globalThis, "stolen")
    }, src)

  const goodTicket = () => chat.page.evaluate(() => sessionStorage.getItem("velto-bridge-ticket")!)

  beforeAll(async () => {
    panel = await openPanel(it.app)
    await panel.launch("Браузер")
  })

  test("reaches no bridge with a stolen ticket, no agent server, no file and no other program", async () => {
    const page = await visit(`${site.url}/attack`, /attack$/)
    await panel.tab(MARKUP).waitFor()
    const opened = it.app.openedUrls()

    expect(await page.evaluate(() => Object.getOwnPropertyNames(window).filter((name) => /velto/i.test(name)))).toEqual(
      [],
    )
    expect(await opensSocket(page, `ws://${PAGE_HOST}${SOCKET_PATH}`, await goodTicket())).toBe(false)

    const statuses = await page.evaluate(
      ([server, directory]) =>
        Promise.all(
          ["/session", "/api/session", "/pty", "/global/config", "/file/content", "/global/event", "/"].map((path) =>
            fetch(`${server}${path}?${new URLSearchParams({ directory: directory!, path: "secret.js" })}`).then(
              ({ status }) => status,
              String,
            ),
          ),
        ),
      [serverUrl, outside],
    )
    expect(new Set(statuses)).toEqual(new Set([401]))

    const climbing = `http://${PAGE_HOST}/${"..%2f".repeat(12)}${outside}/secret.js`
    for (const src of [secretUrl, `${site.url}/redirect`, climbing]) expect(await loadScript(page, src)).toBeUndefined()

    // With a click behind it, a site may do more.
    await page.evaluate(() => {
      document.body.onclick = () => {
        top?.postMessage(["call", 1, "request", ["auth:sign-out", []]], "*")
        Object.assign(document.createElement("a"), { href: "data:,x", download: "planted" }).click()
        location.href = "mailto:a@example.com"
        document.title = "Нажато"
      }
    })
    await page.locator("body").click({ noWaitAfter: true })
    await panel.tab("Нажато").waitFor()
    expect([await it.bridge.hasVeltoSession(), it.app.openedUrls()]).toEqual([true, opened])
  })

  test("cannot make the host ask for its icon as one of the user's own programs", async () => {
    await visit(`${site.url}/with-icon`, /with-icon$/)
    const byHost = () => visits.find(({ url, headers }) => url === "/icon" && headers.accept === "image/*")?.headers
    await expect.poll(byHost).toMatchObject({ "sec-fetch-site": "cross-site" })
  })

  // "Повторить" would load the tab's address as if the user had typed it.
  test("cannot make a file the tab's address by a load that fails", async () => {
    const page = await visit(`${site.url}/failing`, /failing$/)
    await page.evaluate((url) => location.assign(url), secretUrl)
    await page.evaluate(() => void setTimeout(() => location.assign("/redirect")))
    await chat.button("Повторить", panel.view).waitFor()
    expect(await address().inputValue()).toBe(`${site.url}/redirect`)
  })

  test("gets no bridge by going to the app's own page with a stolen ticket", async () => {
    const page = await visit(`${site.url}/leaving`, /leaving$/)
    await page.evaluate(
      (url) => void setTimeout(() => location.assign(url)),
      `http://${PAGE_HOST}/index.html#ticket=${await goodTicket()}`,
    )
    await page.waitForFunction(() => "veltoDesktop" in window)
    await expect(page.evaluate(() => veltoDesktop.getPlatform())).rejects.toThrow("Нет связи с приложением")
  })

  test("of the project's own loads the project's scripts and none from outside", async () => {
    const page = await visit(pathToFileURL(join(it.project.path, "index.html")).href, /file\.localhost/)
    expect(await loadScript(page, "own.js")).toBe("own")
    const secret = join(outside, "secret.js")
    const climbs = ["../", "..%2f", "%2e%2e/", "..%5c", "%252e%252e/"].map((up) => up.repeat(12) + secret.slice(1))
    for (const src of ["out/secret.js", secretUrl, `${new URL(page.url()).origin}/${secret}`, ...climbs]) {
      expect(await loadScript(page, src), src).toBeUndefined()
    }
    expect(await opensSocket(page, `ws://${PAGE_HOST}${SOCKET_PATH}`, await goodTicket())).toBe(false)
  })
})

test("nothing has been downloaded, and no secret is readable", async () => {
  await it.noteServerSecrets()
  expect(globSync("**/planted*", { cwd: it.app.home })).toEqual([])
  expect(it.findSecrets()).toEqual([])
})
