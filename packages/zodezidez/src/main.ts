// What `npm run server` runs: the server in the foreground, until it is told to stop.
import { enableCompileCache } from "node:module"
import { join } from "node:path"
import { parseArgs } from "node:util"
import { limitHeapGrowth } from "@zodezidez/core/util/heap"
import { quickly } from "./quick-imports.ts"

const fail = (message: string): never => {
  console.error(message)
  process.exit(1)
}

const readOptions = () => {
  try {
    const { values } = parseArgs({ options: { hostname: { type: "string" }, port: { type: "string" } } })
    const { hostname = "127.0.0.1", port = "0" } = values
    if (!/^\d{1,5}$/.test(port) || Number(port) > 65_535) throw new Error(`Not a port: ${port}`)
    return { hostname, port: Number(port) }
  } catch (error) {
    return fail(`${(error as Error).message}\nUsage: npm run server -- [--hostname 127.0.0.1] [--port 4096]`)
  }
}
const options = readOptions()

// Compiling a thousand modules takes as long as all the rest of the start. Those that are loaded after this line are
// compiled once for each version.
enableCompileCache(join(import.meta.dirname, "../../../node_modules/.cache/compiled"))
const { listen } = await quickly(() => import("./server/server.ts"))

const { url, stop } = await listen(options).catch((error) => fail(`The server can't start: ${error.cause ?? error}`))
limitHeapGrowth()
console.log(url.href)
const { isLoopback } = await import("./util/loopback.ts")
if (!isLoopback(options.hostname) && !process.env.ZODEZIDEZ_SERVER_PASSWORD) {
  console.error("Set ZODEZIDEZ_SERVER_PASSWORD: without it, all who reach this address can run commands here.")
}

const end = async () => {
  await stop(true)
  process.exit()
}
// The second signal ends the process at once.
for (const signal of ["SIGINT", "SIGTERM"]) process.once(signal, end)

// npm passes a signal to the shell between it and this process, and the shell just ends.
const parent = process.ppid
if (process.env.npm_lifecycle_event) setInterval(() => process.ppid !== parent && end(), 500).unref()
