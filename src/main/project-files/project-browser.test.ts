/*
 * Checks what `openProjectBrowser` answers, using a real folder and a real HTTP server on
 * loopback. The project lies one level below the temporary folder, so that `secret.html` beside it
 * can stand for a file outside. The folder is made once and the tests only read it. Refusals of
 * files and targets are compared by their exact message, the probes by status alone.
 */
import { once } from "node:events"
import { symlinkSync } from "node:fs"
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { join } from "node:path"
import { pathToFileURL } from "node:url"
import { temporaryFolder } from "@zodezidez/core/testing/git-repository"
import { expect, onTestFinished, test } from "vitest"
import { openProjectBrowser } from "./project-browser.ts"

/**
 * A "#" starts the fragment of a URL, so the folder's name shows whether the path is escaped.
 * `empty` holds a file but no `index.html`.
 */
const parent = temporaryFolder({ "C#/index.html": "", "C#/empty/a": "", "secret.html": "" })
const directory = join(parent, "C#")
// The link's own path is inside the project and only its destination is outside.
symlinkSync("../secret.html", join(directory, "link.html"))

const staticFile = (filePath: string) => ({ kind: "static-file", source: "agent", filePath })

test("without a target the project's start page opens", async () => {
  const filePath = join(directory, "index.html")
  const target = { kind: "static-file", source: "detected", filePath }
  expect(await openProjectBrowser({ directory })).toEqual({
    status: "ready",
    url: pathToFileURL(filePath).href,
    target,
  })
})

test.each([
  [{ directory: join(directory, "gone") }, "Папка проекта не найдена"],
  [{ directory: join(directory, "empty") }, "HTML-файл проекта не найден. Укажите готовый URL вручную."],
  [{ target: null }, "Некорректный browser target"],
  [{ target: staticFile("../secret.html") }, "Файл находится вне проекта: ../secret.html"],
  [{ target: staticFile("link.html") }, "Файл находится вне проекта: link.html"],
  [{ target: staticFile("no.html") }, "HTML-файл не найден: no.html"],
  [
    { target: { kind: "url", source: "agent", url: "http://127.1:3000" } },
    "Локальный URL от агента не привязан к проекту: http://127.0.0.1:3000/",
  ],
])("%j is refused", async (request, message) => {
  expect(await openProjectBrowser({ directory, ...request })).toEqual({ status: "unavailable", message })
})

test("a typed address must answer, a verified one need not", async () => {
  const server = createServer(({ url }, response) => {
    // The path names the status, so `/404` answers 404. `/silent` gets no response, and only the
    // caller's timeout ends that request.
    if (url !== "/silent") response.writeHead(Number(url?.slice(1))).end()
  }).listen(0, "127.0.0.1")
  onTestFinished(() => server.close().closeAllConnections())
  await once(server, "listening")
  const open = async (source: string, path: string, timeout = 20_000) => {
    const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/${path}`
    return (await openProjectBrowser({ directory, target: { kind: "url", source, url } }, timeout)).status
  }
  expect(await open("manual", "404")).toBe("ready")
  expect(await open("manual", "503")).toBe("unavailable")
  expect(await open("manual", "silent", 20)).toBe("unavailable")
  // The same 503 refuses a typed address, but a verified local one is not probed at all.
  expect(await open("verified", "503")).toBe("ready")
})
