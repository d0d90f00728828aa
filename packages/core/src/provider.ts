// Model providers as the services of this package know them.
export * from "@zodezidez/schema/provider"

interface Request {
  headers: Record<string, string>
  body: Record<string, any>
}

/** Writes headers and body fields over those of a request, key by key. It shares nothing with `over` afterwards. */
export const overlayRequest = (
  request: Request,
  over: { readonly [K in keyof Request]?: Request[K] | undefined } = {},
) => {
  request.headers = { ...request.headers, ...over.headers }
  request.body = { ...request.body, ...structuredClone(over.body) }
}
