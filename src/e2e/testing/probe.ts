// Loaded into the host and the agent server before their own code, to tell a test what only they know. Each answers on
// a socket that is named by its process id.
import { createServer } from "node:net"
import { basename, join } from "node:path"

export interface ProbeAnswer {
  /** Of the agent server, which gets them by message. */
  secrets: string[]
  /** What plain objects and lists have come to inherit. */
  inherited: string[]
}

function answer(): ProbeAnswer {
  const { ZODEZIDEZ_SERVER_PASSWORD, ZODEZIDEZ_API_KEY } = process.env
  return {
    secrets: [ZODEZIDEZ_SERVER_PASSWORD, ZODEZIDEZ_API_KEY].flatMap((secret) => secret || []),
    inherited: [Object, Array, Function, String].flatMap(({ prototype }) => Object.keys(prototype)),
  }
}

const folder = new URL(import.meta.url).searchParams.get("sockets")
if (folder && ["main.js", "sidecar.js"].includes(basename(process.argv[1] ?? ""))) {
  createServer((socket) => socket.end(JSON.stringify(answer())))
    .listen(join(folder, String(process.pid)))
    .unref()
}
