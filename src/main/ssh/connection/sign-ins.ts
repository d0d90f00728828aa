// Opens the connections of stored projects, and remembers the sign-ins that a host has refused. Much of the app connects
// again by itself, and a host that counts refusals would soon shut the user's address out.
import { type Connection, connectedClient, type SshAccess, UntrustedHostKeyError } from "./connection.ts"
import { isSignInFailure, isSilence } from "./errors.ts"
import { PrivateKeyError } from "./private-key.ts"

/** With other secrets it is another sign-in. */
const keyOf = (access: SshAccess) => {
  const { host, port, username, privateKeyPath, privateKeyPassphrase, password, useAgent, fingerprint } = access
  return JSON.stringify([host, port, username, privateKeyPath, privateKeyPassphrase, password, useAgent, fingerprint])
}

const needsUser = (error: unknown) =>
  isSignInFailure(error) || error instanceof PrivateKeyError || error instanceof UntrustedHostKeyError

export type SignIns = ReturnType<typeof createSignIns>

export function createSignIns() {
  const refusals = new Map<string, unknown>()
  /** Each answers why it failed, if it did. */
  const attempts = new Map<string, Promise<unknown>>()

  const signIns = {
    /** Fails with the last refusal, without asking the host, until the sign-in is allowed again. */
    async connect(access: SshAccess, signal?: AbortSignal): Promise<Connection> {
      const key = keyOf(access)
      // Several connect at the same moment. The host should refuse only one of them, and one is enough to wait for it.
      const first = attempts.get(key)
      const failure = first && (await first)
      if (isSilence(failure)) throw failure
      if (refusals.has(key)) throw refusals.get(key)
      const opening = connectedClient(access, signal)
      const attempt = opening.then(
        () => {},
        (error: unknown) => {
          if (needsUser(error)) refusals.set(key, error)
          return error
        },
      )
      if (!attempts.has(key)) {
        attempts.set(key, attempt)
        void attempt.then(() => attempts.delete(key))
      }
      return { ...(await opening), another: () => signIns.connect(access) }
    },

    /** Only the user does that, by asking for the project. */
    allow: (access: SshAccess) => void refusals.delete(keyOf(access)),
  }
  return signIns
}
