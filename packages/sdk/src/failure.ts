// Makes errors that say something out of whatever the server answered a failed call with.

const describe = ({ method, url }: Request, { status, statusText }: Response) =>
  `${method} ${url} → ${status}${statusText && ` ${statusText}`}`

const isText = (value: unknown): value is string => typeof value === "string" && value !== ""

const messageOf = (body: object) => {
  const { data, message, name } = body as { readonly data?: any; readonly message?: unknown; readonly name?: unknown }
  return [data?.message, message, name].find(isText)
}

const explain = (body: unknown, request: Request, response: Response) => {
  if (isText(body)) return body
  const description = describe(request, response)
  if (body && typeof body === "object" && Object.keys(body).length > 0) return messageOf(body) ?? description
  return `zodezidez server ${description}: (empty response body)`
}

/** What a call throws that was told to throw. `body` is the answer as it came. */
export const wrapClientError = (body: unknown, request: Request, response: Response) =>
  new Error(explain(body, request, response), { cause: { body, status: response.status } })
