// Requests to a server under test, wherever it runs.

/** `always` goes with every request of a `client`. */
export const requestsTo = (url: URL, always: Readonly<Record<string, string>> = {}) => {
  const request = (path: string, init?: RequestInit) => fetch(new URL(path, url), init)

  /** Asks on behalf of a directory. A body of text is sent as it is, any other as JSON. */
  const client = (directory: string) => async (method: string, path: string, body?: unknown) => {
    const headers = {
      ...always,
      "content-type": "application/json",
      "x-zodezidez-directory": encodeURIComponent(directory),
    }
    const sent = typeof body === "string" ? body : JSON.stringify(body)
    const response = await request(path, { method, headers, ...(sent !== undefined && { body: sent }) })
    const text = await response.text()
    const isJson = response.headers.get("content-type")?.startsWith("application/json")
    return { status: response.status, headers: response.headers, body: isJson ? JSON.parse(text) : text }
  }

  return { request, client }
}
