// Fetches the install script. A shell will run it, so it must come whole, and by a way on which nobody can change it.
import { collectBoundedResponseBody } from "@zodezidez/core/web/body"
import { Effect } from "effect"
import * as FetchHttpClient from "effect/http/FetchHttpClient"
import type { Headers } from "effect/http/Headers"
import type * as HttpClient from "effect/http/HttpClient"
import { isLoopback } from "../util/loopback.ts"
import { hosts } from "./hosts.ts"

const MAX_REDIRECTS = 5
const MAX_BYTES = 5 * 1024 * 1024

const refuse = (reason: string) => Effect.fail(new Error(`The install script ${reason}`))

const isSafe = ({ protocol, hostname }: URL) =>
  protocol === "https:" || (protocol === "http:" && isLoopback(hostname.replace(/^\[|\]$/g, "")))

/** Such a body looks whole wherever its connection breaks. */
const endsWithConnection = (headers: Headers) =>
  headers.connection?.toLowerCase() === "close" && !headers["content-length"] && !headers["transfer-encoding"]

export const fetchInstallScript = Effect.fnUntraced(
  function* (http: HttpClient.HttpClient) {
    const { install } = hosts()
    if (!install) return yield* refuse("has no address: ZODEZIDEZ_INSTALL_URL is not set")
    let url = URL.parse(`${install}/install`)
    for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
      if (!url || !isSafe(url)) return yield* refuse("must come over HTTPS")
      const response = yield* http.get(url)
      const { status, headers } = response
      if (status >= 300 && status < 400 && headers.location) {
        url = URL.parse(headers.location, url.href)
        continue
      }
      if (status !== 200) return yield* refuse(`was answered with status ${status}`)
      if (endsWithConnection(headers)) return yield* refuse("came without a length")
      const script = yield* collectBoundedResponseBody(response, MAX_BYTES, () => new Error("The script is too large"))
      return script.length > 0 ? script : yield* refuse("is empty")
    }
    return yield* refuse("was redirected too often")
  },
  // Every address on the way is judged, not only the first.
  Effect.provideService(FetchHttpClient.RequestInit, { redirect: "manual" }),
  Effect.timeout("2 minutes"),
)
