// The one form in which the address of an account service is stored and compared.

/** Drops query, fragment, credentials and trailing slashes. Throws on a text that is no absolute URL. */
export const normalizeServerUrl = (text: string) => {
  const { origin, pathname } = new URL(text)
  let end = pathname.length
  while (pathname[end - 1] === "/") end--
  return origin + pathname.slice(0, end)
}
