/*
 * Sets the proxy variables for each row and compares the answer for an address. The first table is
 * about which variable wins, the second about the exceptions in `no_proxy`.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest"
import { getProxyForUrl } from "./proxy-env.ts"

const names = ["http_proxy", "https_proxy", "wss_proxy", "all_proxy", "no_proxy"]
beforeEach(() => {
  for (const name of names) {
    // Both spellings are cleared, or the proxy settings of the machine that runs the tests would
    // decide the rows.
    vi.stubEnv(name, undefined)
    vi.stubEnv(name.toUpperCase(), undefined)
  }
})
afterEach(() => vi.unstubAllEnvs())

// Lower case wins unless it is empty, the scheme's own variable comes before the general one, and
// a proxy without a scheme gets that of the address.
it.each([
  [{}, "https://a.example", undefined],
  [{ https_proxy: "http://low", HTTPS_PROXY: "http://up" }, "https://a.example", "http://low"],
  [{ https_proxy: "", HTTPS_PROXY: "http://up" }, "https://a.example", "http://up"],
  [{ http_proxy: "http://p", ALL_PROXY: "socks5://all" }, "https://a.example", "socks5://all"],
  [{ https_proxy: "proxy:3128" }, "https://a.example", "https://proxy:3128"],
  [{ all_proxy: "http://p" }, "no address", undefined],
] as const)("with %j the proxy for %s is %s", (environment, url, proxy) => {
  for (const [name, value] of Object.entries(environment)) vi.stubEnv(name, value)
  expect(getProxyForUrl(url)).toBe(proxy)
  if (URL.canParse(url)) expect(getProxyForUrl(new URL(url))).toBe(proxy)
})

// ".example.com" is a mere suffix, so it misses the bare domain. The `wss` row gets port 443 from
// its scheme, and an entry's port 0 fits any port. "::1" is read as host ":" with port 1, which
// isn't 80, so only the bracketed form exempts.
it.each([
  ["*", "https://a.example", false],
  ["localhost, *", "https://a.example", false],
  [".example.com", "https://api.example.com", false],
  [".example.com", "https://example.com", true],
  ["*.example.com", "https://example.com", true],
  ["*example.com", "https://myexample.com", false],
  ["example.com", "https://api.example.com", true],
  ["other\tEXAMPLE.com", "https://example.com", false],
  ["example.com:8443", "https://example.com:8443", false],
  ["example.com:8443", "https://example.com", true],
  ["example.com:443", "wss://example.com", false],
  ["example.com:0", "https://example.com", false],
  ["::1", "http://[::1]", true],
  ["[::1]", "http://[::1]", false],
])("with the exceptions %j a connection to %s uses the proxy: %s", (list, url, proxied) => {
  vi.stubEnv("all_proxy", "http://proxy")
  vi.stubEnv("no_proxy", list)
  expect(getProxyForUrl(url)).toBe(proxied ? "http://proxy" : undefined)
})
