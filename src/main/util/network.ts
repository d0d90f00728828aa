// Makes a process reach the network as the user's other programs do: through their proxy, trusting their system's
// certificates. The host and the agent server's child both do so.
import http from "node:http"
import tls from "node:tls"

const loopbackHosts = ["127.0.0.1", "localhost", "::1"]

export const isLoopbackUrl = (url: string) =>
  /^(?:localhost|127(?:\.\d+){3}|\[::1\])$/.test(URL.parse(url)?.hostname ?? "")

export const ensureLoopbackNoProxy = (env: NodeJS.ProcessEnv) => {
  for (const name of ["NO_PROXY", "no_proxy"]) {
    const items = (env[name] ?? "").split(",").flatMap((item) => item.trim() || [])
    const missing = loopbackHosts.filter((host) => !items.some((item) => item.toLowerCase() === host))
    env[name] = [...items, ...missing].join(",")
  }
}

export const useSystemNetworkSettings = () => {
  ensureLoopbackNoProxy(process.env)
  try {
    tls.setDefaultCACertificates([
      ...new Set([...tls.getCACertificates("default"), ...tls.getCACertificates("system")]),
    ])
  } catch {
    console.warn("Не удалось загрузить системные сертификаты")
  }
  try {
    http.setGlobalProxyFromEnv()
  } catch {
    // The failure's own text may quote the proxy's address with its password.
    console.warn("Не удалось загрузить настройки прокси из окружения")
  }
}
