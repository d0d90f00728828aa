// Which proxy the environment asks for, by the variables that command-line tools share.

const defaultPorts = new Map([
  ["ftp", 21],
  ["gopher", 70],
  ["http", 80],
  ["https", 443],
  ["ws", 80],
  ["wss", 443],
])

const variable = (name: string) => process.env[name.toLowerCase()] || process.env[name.toUpperCase()] || ""

/** The proxy for a connection to the address; nothing when it is direct. */
export const getProxyForUrl = (target: string | URL): string | undefined => {
  const url = URL.parse(target)
  if (!url) return undefined
  const scheme = url.protocol.slice(0, -1)
  const port = Number(url.port) || (defaultPorts.get(scheme) ?? 0)
  if (!shouldProxy(url.hostname, port)) return undefined
  const proxy = variable(`${scheme}_proxy`) || variable("all_proxy")
  if (proxy === "") return undefined
  return proxy.includes("://") ? proxy : `${scheme}://${proxy}`
}

/** Whether the list of exceptions leaves a host and port to the proxy. A port of 0 is an unknown one. */
export const shouldProxy = (host: string, port: number) => {
  const list = variable("no_proxy").toLowerCase()
  return !list.split(/[\s,]/).some((entry) => entry !== "" && exempts(entry, host, port))
}

const exempts = (entry: string, host: string, port: number) => {
  const [, name = entry, ownPort] = /^(.+):(\d+)$/.exec(entry) ?? []
  if (Number(ownPort) && Number(ownPort) !== port) return false
  if (name.startsWith("*")) return host.endsWith(name.slice(1))
  return name.startsWith(".") ? host.endsWith(name) : host === name
}
