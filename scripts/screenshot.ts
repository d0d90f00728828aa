/**
 * Shows a component of the page without the host, and saves pictures of it in both themes.
 *
 *     node scripts/screenshot.ts <scene.svelte> [--size 760x560]... [--theme dark]... [--act steps.ts] [--inter]
 *
 * The scene lies anywhere, renders what is to be seen and may call `scriptDesktop`; `@page/` stands for `src/renderer/`.
 * The default export of `steps.ts` gets the Playwright page before each picture. Pictures land beside the scene.
 */
import { mkdtemp, rm, writeFile } from "node:fs/promises"
import { tmpdir } from "node:os"
import { join, resolve } from "node:path"
import { pathToFileURL } from "node:url"
import { parseArgs } from "node:util"
import { chromium, type Page } from "playwright"
import { build, type Plugin, preview } from "vite"
import { testBrowser } from "./test-browser.ts"

const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: {
    size: { type: "string", multiple: true, default: ["1368x860"] },
    theme: { type: "string", multiple: true, default: ["light", "dark"] },
    act: { type: "string" },
    inter: { type: "boolean", default: false },
  },
})
if (!positionals[0]) throw new Error("Name the scene: node scripts/screenshot.ts <scene.svelte>")

const scene = resolve(positionals[0])
const pageRoot = resolve(import.meta.dirname, "../src/renderer")
const root = await mkdtemp(join(tmpdir(), "screenshot-"))
const act: ((page: Page) => Promise<void>) | undefined =
  values.act && (await import(pathToFileURL(values.act).href)).default

const entry = `
  import "@page/styles/index.css"
  import { mount } from "svelte"
  import { scriptDesktop } from "@page/testing/scripted-desktop.ts"
  import ToastViewport from "@page/kit/toast/toast-viewport.svelte"
  scriptDesktop()
  document.documentElement.classList.toggle("dark", matchMedia("(prefers-color-scheme: dark)").matches)
  import(${JSON.stringify(scene)}).then(({ default: Scene }) => {
    mount(Scene, { target: document.getElementById("app") })
    mount(ToastViewport, { target: document.body })
    document.body.dataset.ready = ""
  })`
const font = values.inter ? `style="--velto-ui-font: Inter; --velto-accent: #58a6ff"` : ""
const html = `<!doctype html><html lang="ru" ${font}><meta charset="utf-8"><link rel="icon" href="data:,">
  <div id="app"></div><script type="module" src="./entry.js"></script>`

/** The scene lies outside the checkout, where no package would be found. */
const pagePackages: Plugin = {
  name: "page-packages",
  resolveId(source, importer) {
    if (importer && /^[@a-z]/.test(source)) return this.resolve(source, join(pageRoot, "main.ts"))
  },
}

async function shoot(page: Page, url: string, file: string): Promise<void> {
  page.on("pageerror", (error) => console.error(error))
  page.on("console", (line) => ["error", "warning"].includes(line.type()) && console.error(line.text()))
  await page.goto(url, { waitUntil: "networkidle" })
  await page.waitForSelector("body[data-ready]", { state: "attached" })
  await act?.(page)
  // Transitions that the last step started should be over.
  await page.waitForTimeout(400)
  await page.screenshot({ path: file })
  console.log(file)
}

try {
  await writeFile(join(root, "entry.js"), entry)
  await writeFile(join(root, "index.html"), html)
  await build({
    root,
    configFile: join(pageRoot, "vite.config.ts"),
    configLoader: "native",
    logLevel: "error",
    publicDir: join(pageRoot, "public"),
    plugins: [pagePackages],
    resolve: { alias: { "@page": pageRoot } },
    build: { outDir: join(root, "dist"), minify: false },
  })
  const server = await preview({ root, configFile: false, logLevel: "error", preview: { host: "127.0.0.1", port: 0 } })
  const browser = await chromium.launch({
    executablePath: (await testBrowser()).path,
    ignoreDefaultArgs: ["--hide-scrollbars"],
  })
  try {
    for (const size of values.size) {
      const [width = 0, height = 0] = size.split("x").map(Number)
      for (const theme of values.theme) {
        const colorScheme = theme === "dark" ? "dark" : "light"
        const page = await browser.newPage({ viewport: { width, height }, colorScheme, locale: "ru-RU" })
        await shoot(page, server.resolvedUrls!.local[0]!, scene.replace(/\.svelte$/, `-${theme}-${width}.png`))
      }
    }
  } finally {
    await browser.close()
    await server.close()
  }
} finally {
  await rm(root, { recursive: true, force: true })
}
