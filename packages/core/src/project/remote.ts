// Tells whether two addresses of a Git remote name the same repository.

const scpAddress = /^(?:[^@/:]+@)?([^/:]+):(.+)$/s

const parts = (address: string) => {
  if (URL.canParse(address)) {
    const { protocol, hostname, pathname } = new URL(address)
    return protocol === "file:" ? undefined : [hostname, pathname]
  }
  return scpAddress.exec(address)?.slice(1)
}

/** Host and path, the same for every way to write them; undefined for an address that is no other machine's. */
export const normalize = (address: string) => {
  const [host, path] = parts(address.trim()) ?? []
  const name = path
    ?.replace(/^\/+/, "")
    .replace(/\.git\/?$/, "")
    .replace(/\/+$/, "")
  return host && name ? `${host.toLowerCase()}/${name}` : undefined
}
