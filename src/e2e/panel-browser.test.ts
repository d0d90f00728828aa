// The in-app browser in the real window, on sites of the loopback address and on the project's own files.
import { once } from "node:events"
import { existsSync } from "node:fs"
import { createServer, type RequestListener } from "node:http"
import { join } from "node:path"
import { pathToFileURL } from "node:url"
import sharp from "sharp"
import { afterAll, afterEach, beforeAll, describe, expect, onTestFinished, test } from "vitest"
import { hasAppWindow, NO_APP_WINDOW } from "./testing/app.ts"
import { type ChatScreen, openProject } from "./testing/chat.ts"
import { openPanel, type Panel } from "./testing/panel.ts"
import { gate, type SignedInApp, startSignedIn } from "./testing/signed-in.ts"
import { startSite } from "./testing/site.ts"

const ICON = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 2 2"><circle cx="1" cy="1" r="1"/></svg>`
const FILES = {
  "index.html": `<!doctype html><meta charset="utf-8"><title>Проект</title><link rel="stylesheet" href="style.css">`,
  "about.html": `<!doctype html><meta charset="utf-8"><title>О проекте</title>`,
  "style.css": "html { background: rgb(0, 0, 255) }",
}

/**
 * `/` is the shop, and a path other than the icon's is the cart. The red box of 120 by 60 is what
 * the picture test measures.
 */
const shop: RequestListener = ({ url }, response) => {
  if (url === "/icon.svg") return void response.setHeader("content-type", "image/svg+xml").end(ICON)
  response.setHeader("content-type", "text/html; charset=utf-8").end(`<!doctype html>
    <title>${url === "/" ? "Магазин" : "Корзина"}</title><link rel="icon" href="/icon.svg">
    <div id="buy" aria-label="Купить" style="margin: 40px; width: 120px; height: 60px; background: red"></div>
    <a href="/cart">В корзину</a>`)
}

async function describePicture(source: Buffer | string) {
  const { format, width, height } = await sharp(source).metadata()
  const { channels } = await sharp(source).stats()
  // Turns the mean of a channel, 0 to 255, into tenths of 1. A red of 254 gives 9.96, rounded to
  // 10 and so to 1, which forgives the small losses of JPEG. An alpha channel is cut off by the
  // slice.
  return { format, width, height, colour: channels.slice(0, 3).map(({ mean }) => Math.round(mean / 25.5) / 10) }
}

describe.skipIf(!hasAppWindow)(hasAppWindow ? "a browser tab" : NO_APP_WINDOW, () => {
  let it: SignedInApp
  let chat: ChatScreen
  // The tests share this panel and go on from the tab and page that the one before has left, so
  // their order matters.
  let panel: Panel
  let site: Awaited<ReturnType<typeof startSite>>

  const button = (name: string) => chat.button(name, panel.view)
  const address = () => panel.view.getByRole("textbox", { name: "Адрес страницы" })

  async function visit(url: string) {
    await address().fill(url)
    await address().press("Enter")
  }

  async function fromMenu(name: string) {
    await button("Меню браузера").click()
    // Searched in the whole page, because the menu's items are not looked for inside the panel's
    // view.
    await chat.button(name).click()
  }

  beforeAll(async () => {
    site = await startSite(shop)
    it = await startSignedIn({ files: FILES })
    chat = await openProject(it)
    panel = await openPanel(it.app)
    await panel.launch("Браузер")
  })
  afterAll(async () => {
    await it?.close()
    site?.close()
  })
  // `splice(0)` empties the list while checking it, so an error fails the test it came from and
  // not the later ones too.
  afterEach(() => expect(it.app.pageErrors.splice(0)).toEqual([]))

  test("opens a typed address, names its tab, and follows links, history and the same address again", async () => {
    // Typed without the scheme, which the browser has to supply; the address read back later has
    // it.
    await visit(site.url.replace("http://", ""))
    await expect.poll(() => panel.tab("Магазин").locator("img").getAttribute("src")).toMatch(/^data:image\/svg/)
    expect(await button("Назад").isDisabled()).toBe(true)

    // The embedded site is a page of its own, found by its address. The same object stays valid
    // through the navigations below.
    const page = await it.app.view(/127\.0\.0\.1/)
    await page.getByRole("link").click()
    await panel.tab("Корзина").waitFor()
    expect(await address().inputValue()).toBe(`${site.url}/cart`)
    await button("Назад").click()
    await panel.tab("Магазин").waitFor()
    await button("Вперёд").click()
    await panel.tab("Корзина").waitFor()
    await visit(site.url)
    await panel.tab("Магазин").waitFor()

    await chat.input.fill("Черновик")
    // The wait is set up before the click, or a quick load could be over unseen. The draft would
    // be lost if the button reloaded the app's window instead of the site.
    await Promise.all([page.waitForEvent("load"), button("Перезагрузить страницу").click()])
    expect(await chat.input.inputValue(), "only the site is loaded again").toBe("Черновик")
  })

  test("keeps its page while another tab is shown and the tabs are reordered, and finds text in it", async () => {
    const page = await it.app.view(/127\.0\.0\.1/)
    // A mark in the live document, which a reload would wipe; it is read again after the tabs have
    // moved.
    await page.evaluate(() => (document.body.dataset.kept = "yes"))
    await chat.button("Новая пустая вкладка").click()
    await panel.tab("Магазин").dragTo(panel.tab("Новая вкладка"), { steps: 8, targetPosition: { x: 90, y: 14 } })
    await expect.poll(() => panel.tabs.allInnerTexts()).toEqual(["Новая вкладка", "Магазин"])
    await panel.close("Новая вкладка")
    expect(await page.evaluate(() => document.body.dataset.kept)).toBe("yes")

    // A find marks its match as the page's selection, so the selected text tells what was found,
    // and an empty one that the search was closed.
    const marked = () => page.evaluate(() => String(getSelection()))
    await fromMenu("Найти на странице")
    await panel.view.getByPlaceholder("Найти на странице").fill("корз")
    await expect.poll(marked).toBe("корз")
    await button("Готово").click()
    await expect.poll(marked).toBe("")
  })

  test("hands a picked element to the model with the next prompt, as a cropped picture and a note", async () => {
    const page = await it.app.view(/127\.0\.0\.1/)
    await button("Аннотировать элемент").click()
    // Until the overlay is attached, a click would go to the site and not pick the element.
    await page.locator("[data-durev-odirazi-annotation]").first().waitFor({ state: "attached" })
    await page.locator("#buy").click()
    const comment = panel.view.getByPlaceholder("Комментарий")
    // The field must already have the focus. The note expected below has a single space after its
    // label, so the leading one typed here must be trimmed.
    await comment.and(it.app.page.locator(":focus")).fill(" Сделай зелёной ")
    await comment.press("Enter")
    await comment.waitFor({ state: "detached" })

    it.endpoint.reply([{ text: "Перекрашу" }])
    await chat.send("Поправь кнопку")
    await chat.answered("Перекрашу")
    // The last message of the last request is the prompt just sent; its parts are texts and
    // pictures.
    const parts: { text?: string; image_url?: { url: string } }[] = it.endpoint.requests
      .at(-1)
      ?.body.messages.at(-1).content
    expect(parts.map(({ text }) => text).join("")).toContain(
      `Комментарий к элементу в браузере:\nСтраница: Магазин\nURL: ${site.url}/\nЭлемент: div: Купить\n` +
        "Путь: html > div#buy\nКомментарий: Сделай зелёной",
    )
    // The data after the comma of a data address is the picture itself. Its 120 by 60 equals the
    // box's own size, so the margin and the rest of the page were cropped away.
    const picture = Buffer.from(parts.find((part) => part.image_url)!.image_url!.url.split(",")[1]!, "base64")
    expect(await describePicture(picture)).toEqual({ format: "jpeg", width: 120, height: 60, colour: [1, 0, 0] })
  })

  test("tells of a closed port, and opens it on retry once it listens", async () => {
    // Starting a site and closing it yields a port on which nobody listens. The server below takes
    // the same number, so the retry finds it under the unchanged address.
    const closed = await startSite(shop)
    closed.close()
    await visit(`${closed.url}/cart`)
    const failure = panel.view.getByRole("alert")
    await failure.getByText("Не удалось открыть страницу").waitFor()
    await panel.root.getByLabel("Страница загружается").waitFor({ state: "detached" })
    expect(await failure.innerText()).toContain(`${closed.url}/cart`)

    const server = createServer(shop).listen(Number(new URL(closed.url).port), "127.0.0.1")
    // The browser may hold connections open, and without closing them the server would not end.
    onTestFinished(() => server.close().closeAllConnections())
    await once(server, "listening")
    await button("Повторить").click()
    await panel.tab("Корзина").waitFor()
    expect(await failure.count()).toBe(0)
  })

  test("shows the project's page with its style sheet at the agent's word, and saves a picture of it", async () => {
    // Holds back the model's first reply, so the click on the old site surely comes before the
    // agent opens the page.
    const held = gate()
    it.endpoint.reply([held, { tool: "open_browser", input: { project: true } }])
    it.endpoint.reply([{ text: "Открываю" }])
    await chat.send("Покажи страницу")
    // Moves the focus into the embedded site. When the agent then changes the page, keys typed out
    // of habit must not land in the chat's input.
    await panel.view.locator("controlledframe").click()
    held.open()
    await panel.tab("Проект").waitFor()
    await panel.view.getByText("Локальный файл").waitFor()
    await it.app.page.keyboard.type("для прежнего сайта")
    expect(await chat.input.inputValue()).toBe("")
    // The project's page takes over the open tab and adds none.
    expect(await panel.tabs.count()).toBe(1)
    await button("Аннотировать элемент").and(it.app.page.locator(":enabled")).waitFor()

    const file = join(it.app.home, "page.png")
    // The picker's answer has to be ready before the menu item asks for it.
    it.app.answerPicker(file)
    await fromMenu("Сделать снимок")
    await it.app.page.getByRole("dialog", { name: "Настройки браузера" }).waitFor({ state: "detached" })
    expect(existsSync(file)).toBe(true)
    // The blue comes from `style.css` alone, so the colour proves that the style sheet was loaded
    // too.
    expect(await describePicture(file)).toMatchObject({ format: "png", colour: [0, 0, 1] })
  })

  test("opens a typed file address itself, and says when there is no such file", async () => {
    // A failed address comes first, which also shows that the tab can still open a good one after
    // it.
    await visit(pathToFileURL(join(it.project.path, "missing.html")).href)
    await panel.view.getByText("Не удалось открыть страницу").waitFor()
    await visit(pathToFileURL(join(it.project.path, "about.html")).href)
    await panel.tab("О проекте").waitFor()
  })

  test("clears the project's site data after a question", async () => {
    await visit(site.url)
    await panel.tab("Магазин").waitFor()
    const page = await it.app.view(/127\.0\.0\.1/)
    await page.evaluate(() => localStorage.setItem("kept", "yes"))
    // Listening starts before the data is cleared. Reading the storage before this reload could
    // still meet the old document.
    const reloaded = page.waitForEvent("load")
    await fromMenu("Очистить данные браузера")
    await chat.button("Очистить данные").click()
    await reloaded
    expect(await page.evaluate(() => localStorage.getItem("kept"))).toBeNull()
  })
})
