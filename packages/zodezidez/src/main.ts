// What `npm start` runs: the server in the foreground, until it is told to stop.
import { enableCompileCache } from "node:module"
import { join } from "node:path"
import { parseArgs } from "node:util"

const usage = "Usage: npm start -- [--hostname 127.0.0.1] [--port 4096]"

const fail = (message: string): never => {
  console.error(message)
  process.exit(1)
}

const readOptions = () => {
  const { values } = parseArgs({ options: { hostname: { type: "string" }, port: { type: "string" } } })
  const { hostname = "127.0.0.1", port = "0" } = values
  if (!/^\d{1,5}$/.test(port) || Number(port) > 65_535) throw new Error(`Not a port: ${port}`)
  return { hostname, port: Number(port) }
}

const options = (() => {
  try {
    return readOptions()
  } catch (error) {
    return fail(`${error instanceof Error ? error.message : error}\n${usage}`)
  }
})()

// Compiling a thousand modules takes longer than all the rest of the start. Loaded after this line, they are compiled
// once for each version.
enableCompileCache(join(import.meta.dirname, "../../../node_modules/.cache/compiled"))
const { listen } = await import("./server/server.ts")

const { url, stop } = await listen(options).catch((error) => fail(`The server can't start: ${error.cause ?? error}`))
console.log(url.href)

for (const signal of ["SIGINT", "SIGTERM"]) {
  // The second signal ends the process at once.
  process.once(signal, async () => {
    await stop(true)
    process.exit()
  })
}
