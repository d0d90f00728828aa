// A command as any SSH client runs it: through the login shell, with all its start-up files. Benches hold our own against it.
import { once } from "node:events"
import type { ClientChannel } from "ssh2"
import { ask, type Connection } from "../connection/connection.ts"

export async function bareCommand({ client, closed }: Connection) {
  const channel = await ask<ClientChannel>(closed, (done) => client.exec("true", done))
  await once(channel.resume(), "close")
}
