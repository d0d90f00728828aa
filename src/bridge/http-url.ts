// The one spelling of a web address, for the host and the page alike.

/** An http or https address in its normal form; empty for anything else. */
export function normalizeHttpUrl(text: string): string {
  const url = URL.parse(text)
  return url?.protocol === "http:" || url?.protocol === "https:" ? url.href : ""
}
