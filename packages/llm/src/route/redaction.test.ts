/*
 * Checks that credentials disappear from URLs and bodies while the text around them stays
 * readable. Some are recognised by the name before them or by their place in a URL, others because
 * the request itself carried them. The last test runs the patterns on very long input to bound
 * their running time.
 */
import { Headers } from "effect/http"
import { describe, expect, it } from "vitest"
import { redactBody, redactUrl, secretsOf, sensitiveHeader } from "./redaction.ts"

// `monkey` stays because `key` has to be the whole name of a parameter. In the last row no
// parameter is secret, so the query isn't rebuilt and `%20` doesn't turn into a plus sign.
it.each([
  ["https://h/v1?key=abc&alt=sse", "https://h/v1?key=%3Credacted%3E&alt=sse"],
  ["https://h/v1?X-Amz-Signature=abc&monkey=1", "https://h/v1?X-Amz-Signature=%3Credacted%3E&monkey=1"],
  ["https://user:pass@h/a%20b?q=a%20b", "https://user:%3Credacted%3E@h/a%20b?q=a%20b"],
])("shows %s as %s", (url, shown) => {
  expect(redactUrl(new URL(url))).toBe(shown)
})

describe("a body", () => {
  it.each([
    ['{"api_key" : "abc", "n": 1}', '{"api_key" : "<redacted>", "n": 1}'],
    ['{"Token":"a\\"b","client_secret":"x"}', '{"Token":"<redacted>","client_secret":"x"}'],
    ['{"token":"cut off in the mid', '{"token":"<redacted>"'],
    ["GET /?my_token=abc&a=1 key=def", "GET /?my_token=<redacted>&a=1 key=<redacted>"],
    ["no route to http://user:p:ss@proxy:80/", "no route to http://user:<redacted>@proxy:80/"],
  ])("%s becomes %s", (body, shown) => {
    expect(redactBody(body, [])).toBe(shown)
  })

  it("shows no copy of the request's credentials", () => {
    // The query value is hidden in both its decoded and its encoded spelling. `abc` has three
    // characters, one too few to be searched for, and `alt` is no secret name, so `sse1` stays.
    const url = new URL("https://h/?key=a%2Fb%2Fc&alt=sse1&sig=abc")
    const headers = Headers.fromInput({ authorization: "Bearer tok1", "x-api-key": "tok1-and-more", accept: "json" })
    const secrets = secretsOf(url, headers, [sensitiveHeader])
    expect(redactBody("Bearer tok1; tok1; tok1-and-more; a/b/c; a%2Fb%2Fc; sse1; abc; json", secrets)).toBe(
      "<redacted>; <redacted>; <redacted>; <redacted>; <redacted>; sse1; abc; json",
    )
  })

  it("may be long and full of escapes", () => {
    // A backtracking pattern would outlast the test's time limit.
    expect(redactBody(`{"token":"${'\\"'.repeat(500_000)}"}`, [])).toBe('{"token":"<redacted>"}')
    // These inputs repeat the beginning of a pattern without completing it as intended. Only the
    // time counts, so the results aren't compared.
    redactBody("token=".repeat(170_000), [])
    redactBody('"token":'.repeat(130_000), [])
    redactBody("://a:".repeat(200_000), [])
  })
})
