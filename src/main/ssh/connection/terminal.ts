// An interactive shell in the project's folder, on a connection of its own.
import type { ClientChannel } from "ssh2"
import type { Terminal } from "../../terminals/contract.ts"
import { ask, connectedClient, type SshAccess } from "./connection.ts"
import { shellQuote } from "./quote.ts"

export async function openRemoteTerminal(access: SshAccess, directory: string): Promise<Terminal> {
  const enter = `cd ${shellQuote(directory)} || exit\n`
  const { client, closed, end } = await connectedClient(access)
  const window = { term: "xterm-256color", cols: 80, rows: 24 }
  const channel = await ask<ClientChannel>(closed, (done) => client.shell(window, done)).catch((error: unknown) => {
    end()
    throw error
  })

  const exited = new Promise<number>((resolve) => {
    channel.on("close", (exitCode?: number | null) => resolve(exitCode ?? 1))
    channel.on("error", () => resolve(1))
    closed.addEventListener("abort", () => resolve(1))
  })
  void exited.then(end)
  channel.setEncoding("utf8").write(enter)

  return {
    write: (text) => void channel.write(text),
    resize: (columns, rows) => channel.setWindow(rows, columns, 0, 0),
    pause: () => void channel.pause(),
    resume: () => void channel.resume(),
    kill() {
      channel.close()
      end()
    },
    onData: (listener) => void channel.on("data", listener),
    onExit: (listener) => void exited.then((exitCode) => listener({ exitCode })),
  }
}
