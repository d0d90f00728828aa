// How the control plane reaches the server of a remote workspace.

/** How long a new workspace may take to connect, and how long others wait for its events, in milliseconds. */
export const TIMEOUT = 5000

/** The address of a route on a server, whose own address may end in a path. */
export const route = (server: string | URL, path: string) => {
  const url = new URL(server)
  url.pathname = url.pathname.replace(/\/$/, "") + path
  url.search = ""
  url.hash = ""
  return url
}
