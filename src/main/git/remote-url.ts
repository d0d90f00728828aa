// The address of a remote repository: from what the user types, and as it may be shown.

export const GITHUB_HOST = "github.com"

const GITHUB_REPOSITORY = /^(github\.com\/)?([\w.-]+\/[\w.-]+?)(?:\.git)?$/i
const SCP_LIKE = /^[\w.-]+@[\w.-]+:[\w./-]+$/
const PROTOCOLS = ["https:", "http:", "ssh:", "git:"]

const isPlainAddress = ({ protocol, username, password, host, pathname }: URL) =>
  PROTOCOLS.includes(protocol) && !username && !password && host !== "" && pathname.length > 1

export function gitRemoteUrl(typed: string): string {
  const text = typed.trim()
  if (!text) throw new Error("Укажите адрес репозитория")
  const [, host = `${GITHUB_HOST}/`, repository] = GITHUB_REPOSITORY.exec(text) ?? []
  if (repository) return `https://${host}${repository}.git`
  const url = URL.parse(text)
  if (SCP_LIKE.test(text) || (url && isPlainAddress(url))) return text
  throw new Error("Укажите HTTPS-, SSH-адрес или GitHub в формате owner/repo")
}

/** In an HTTP address even the user's name may be a token. */
export const withoutCredentials = (url: string) => url.replace(/^(https?:\/\/)[^/]*@/i, "$1")
