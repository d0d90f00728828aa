// Sends the calls of a client and reads their answers. It has no time limit of its own: the server may take as long as a
// model thinks.
import { fetch as patientFetch } from "@zodezidez/core/util/fetch"
import { follow } from "./event-stream.ts"
import { wrapClientError } from "./failure.ts"
import * as Request from "./request.ts"

export interface Options {
  readonly baseUrl: string
  /** The project directory that every request names. */
  readonly directory?: string
  /** Sent with every request. */
  readonly headers?: Readonly<Record<string, string>>
  /** Takes the place of the network. */
  readonly fetch?: (request: globalThis.Request) => Promise<Response>
}

export interface CallOptions extends Request.Input {
  /** Rejects when the server answers with an error, in place of handing the error over. */
  readonly throwOnError?: boolean
}

interface Exchange {
  readonly request: globalThis.Request
  readonly response: Response
}

export interface Success<Data> extends Exchange {
  readonly data: Data
  readonly error?: undefined
}

export interface Failure extends Exchange {
  readonly data?: undefined
  readonly error: unknown
}

export interface HttpClient {
  readonly send: (target: Request.Target, call: CallOptions) => Promise<Success<unknown> | Failure>
  readonly follow: <Event>(target: Request.Target, call: CallOptions) => AsyncGenerator<Event, void>
}

const read = (response: Response): unknown => {
  if (response.status === 204 || response.headers.get("content-length") === "0") return {}
  const type = response.headers.get("content-type")?.split(";")[0]?.trim()
  if (!type) return response.body
  if (type === "application/json" || type.endsWith("+json")) return response.json()
  if (type === "multipart/form-data") return response.formData()
  if (/^(application|audio|image|video)\//.test(type)) return response.blob()
  return type.startsWith("text/") ? response.text() : response.json()
}

const readError = async (response: Response): Promise<unknown> => {
  const text = await response.text()
  try {
    return JSON.parse(text)
  } catch {
    return text
  }
}

export const make = ({ baseUrl, directory, headers, fetch = patientFetch }: Options): HttpClient => {
  const defaults = { ...headers, ...(directory !== undefined && Request.directoryHeader(directory)) }
  const exchange = async (target: Request.Target, call: CallOptions) => {
    const request = Request.rewrite(Request.build(baseUrl, target, call, defaults), directory)
    return { request, response: await fetch(request) }
  }
  return {
    send: async (target, call) => {
      const { request, response } = await exchange(target, call)
      if (response.ok) return { data: await read(response), request, response }
      const error = await readError(response)
      if (call.throwOnError) throw wrapClientError(error, request, response)
      return { error: error || {}, request, response }
    },
    follow: (target, call) =>
      follow(async (added) => {
        const { response } = await exchange(target, { ...call, headers: { ...call.headers, ...added } })
        return response
      }, call.signal),
  }
}
