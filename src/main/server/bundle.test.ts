// The bundled server as an SSH host gets it: alone in a folder, without native packages, on another Node.
import { fork } from "node:child_process"
import { once } from "node:events"
import { cpSync, existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from "node:fs"
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { tmpdir } from "node:os"
import { join } from "node:path"
import * as ModelServer from "@zodezidez/agent-server/testing/model-server"
import { beforeAll, expect, it, onTestFinished } from "vitest"
import { ensureBuilt } from "../../../scripts/build/index.ts"
import { oldestNode } from "../../../scripts/oldest-node/path.ts"
import { stageSamples } from "../velto-dev-server-plugin/testing/documents.ts"
import { SERVER_USERNAME } from "./protocol.ts"
import { createProject, runTools } from "./testing/agent.ts"

const folder = mkdtempSync(join(tmpdir(), "bundle-"))

// Copied out of the repository, so that a package the bundle lacks can't be found in a
// `node_modules` folder further up.
beforeAll(async () => cpSync((await ensureBuilt(["server"])).server, folder, { recursive: true }), 120_000)

const startOn = async (execPath: string) => {
  // `NODE_PATH` would give the child another place to find packages that the bundle itself must
  // bring.
  const { NODE_PATH: _, ...env } = process.env
  // Without an empty `execArgv`, `fork` would hand the child the Node flags of the test process.
  // The message channel stays open although the other streams are ignored.
  const child = fork(join(folder, "sidecar.js"), { execPath, execArgv: [], cwd: tmpdir(), env, stdio: "ignore" })
  const exit = once(child, "exit")
  // `kill` answers false for a child that has already gone, and then there is no exit left to wait
  // for.
  onTestFinished(async () => void (child.kill() && (await exit)))
  // Port 0 lets the system pick a free port, which the "ready" reply then names.
  child.send({ type: "start", hostname: "127.0.0.1", port: 0, password: "secret", veltoToken: "", modelLimits: [] })
  const [reply] = await once(child, "message")
  expect(reply).toMatchObject({ type: "ready" })
  return { url: `http://127.0.0.1:${reply.port}`, username: SERVER_USERNAME, password: "secret" }
}

const servePage = async () => {
  const site = createServer((_, response) => response.setHeader("content-type", "text/html").end("<h1>Title</h1>"))
  await once(site.listen(0, "127.0.0.1"), "listening")
  onTestFinished(() => void site.close())
  return `http://127.0.0.1:${(site.address() as AddressInfo).port}/`
}

it.for([
  ["Node 22", oldestNode],
  ["this Node", process.execPath],
] as const)(
  "runs a command, an edit, a web fetch and the document readers on %s",
  { timeout: 120_000 },
  async ([, node], test) => {
    // Without a path to the old Node the case is skipped, not failed.
    if (!node) return test.skip("the package with Node 22 is for Linux on x64")
    const [server, model, url] = await Promise.all([startOn(node), ModelServer.start(), servePage()])
    onTestFinished(model.close)
    const directory = createProject(model)
    const filePath = join(directory, "a.txt")
    const documents = stageSamples(directory)
    // Not recursive, so `.zodezidez` must already exist after the calls above.
    mkdirSync(join(directory, ".zodezidez/tool"))
    writeFileSync(
      join(directory, ".zodezidez/tool/own.js"),
      `export default { description: "", args: {}, execute: async () => "own" }`,
    )

    // The results come back in the order of these calls, and the checks below pick them by
    // position. The file has three spaces between `a,` and `b` where `oldString` has one, so the
    // edit succeeds only if it tolerates different spacing.
    const { results } = await runTools({ server, model, directory }, [
      ["bash", { command: `echo "x f(a,   b) y" > a.txt; echo "<$ZODEZIDEZ_SERVER_PASSWORD>"`, description: "Writes" }],
      ["read", { filePath }],
      ["edit", { filePath, oldString: "f(a, b)", newString: "g()" }],
      ["webfetch", { url, format: "markdown" }],
      ["own", {}],
      ...documents.map((path) => ["read_document", { path }] as const),
      ["read", { filePath: join(directory, documents[0]!) }],
    ])

    expect(readFileSync(filePath, "utf8")).toBe("x g() y\n")
    // Results 1 and 2, the read and the edit, are left out, as the file's content already proves
    // the edit. "<>" shows that the command sees no server password in its environment. The last
    // entry is the refusal to open a staged document with the plain `read` tool.
    expect([results[0]?.trim(), ...results.slice(3)]).toEqual([
      "<>",
      "# Title",
      "own",
      "# CSV\n\n## Sheet1\nRange: A1:B2\n\nИмя | Код\nЁж | 007",
      "# DOCX\n\nДоговор: a < b & c",
      "# XLSX\n\n## Лист\nRange: A1:B1\n\nИтого | 42",
      "# PDF\n\nHello PDF",
      "failed: Use read_document for staged PDF, DOCX, XLSX, and CSV files instead of read.",
    ])
    // Installed by npm's own libraries, from the bundle's copy.
    const types = join(directory, ".zodezidez/node_modules/@zodezidez-ai/plugin/index.d.ts")
    // Polled, because the installation may still be running when the tool calls are done.
    await expect.poll(() => existsSync(types), { timeout: 30_000 }).toBe(true)
  },
)
