// The frame of the few pages that the host shows in the user's own browser. They load nothing and run no script, so the
// mark and the design tokens that they need are written out here.

const style = `
:root {
  --surface: light-dark(#ffffff, #171717);
  --surface-raised: light-dark(#ffffff, #212225);
  --line: light-dark(rgb(20 24 34 / 0.09), rgb(235 240 255 / 0.08));
  --line-control: light-dark(rgb(20 24 34 / 0.16), rgb(235 240 255 / 0.15));
  --line-strong: light-dark(#83868e, #777a82);
  --text: light-dark(#1a1c21, #ececef);
  --text-secondary: light-dark(#464a52, #c2c4ca);
  --text-muted: light-dark(#5f636b, #a1a4ac);
  --accent: light-dark(oklch(0.52 0.15 249), oklch(0.72 0.14 249));
  --accent-hover: light-dark(oklch(0.47 0.15 249), oklch(0.77 0.13 249));
  --accent-soft: light-dark(oklch(0.62 0.15 249 / 0.11), oklch(0.66 0.14 249 / 0.14));
  --on-accent: light-dark(#ffffff, #0e1014);
  --warning: light-dark(#855400, #e6b455);
  --danger: light-dark(#b7222a, #ff8b87);
  --danger-soft: light-dark(rgb(235 60 70 / 0.09), rgb(245 85 85 / 0.13));
  --shadow: light-dark(rgb(20 24 34 / 0.1), rgb(0 0 0 / 0.4));
  --font-code: "JetBrains Mono", "Cascadia Code", Consolas, monospace;
}
* { box-sizing: border-box; margin: 0; }
body {
  display: grid; place-items: center; min-height: 100vh; padding: 32px 16px;
  background: var(--surface); color: var(--text);
  font: 400 13px / 20px system-ui, -apple-system, BlinkMacSystemFont, "Segoe UI", sans-serif;
}
body::before {
  content: ""; position: fixed; z-index: -1; inset: 0;
  background: linear-gradient(var(--line) 1px, transparent 0) center / 28px 28px,
    linear-gradient(90deg, var(--line) 1px, transparent 0) center / 28px 28px;
  mask: radial-gradient(closest-side, black, transparent);
}
main { width: min(100%, 440px); }
.wordmark { display: block; margin: 0 auto 20px; fill: currentColor; }
.card {
  padding: 24px; border: 1px solid var(--line); border-radius: 12px;
  background: var(--surface-raised); box-shadow: 0 6px 16px -6px var(--shadow);
}
h1 { font-size: 15px; font-weight: 600; line-height: 22px; }
h1 + p { margin-top: 4px; color: var(--text-secondary); overflow-wrap: anywhere; }
`

/**
 * browserPage does not add this mark; a caller puts it into `content`. The letters take the page's
 * text colour through the `.wordmark` rule, while the two shapes keep their own fills. textLength
 * stretches or squeezes the name to 122 units whatever font is found, so it runs from 44 to 166
 * within the width of 168. There is no viewBox, so another width or height would crop the drawing
 * or leave room, not scale it. Screen readers skip it.
 */
export const wordmark = `<svg class="wordmark" width="168" height="32" aria-hidden="true">
<path fill="#3584e4" fill-rule="evenodd"
 d="M2 4.41C2 2.63 4.15 1.74 5.41 3L29 26.59c1.26 1.26.37 3.41-1.41 3.41H4a2 2 0 0 1-2-2zM8 14v10h10z"/>
<rect fill="#e8912d" x="20" y="2" width="10" height="10" rx="2"/>
<text x="44" y="24" font-size="22" font-weight="600" textLength="122" lengthAdjust="spacingAndGlyphs">Zodez Idez</text>
</svg>`

/**
 * What may differ from page to page. Both values are written into the HTML unescaped, so they must
 * not carry text from outside. The scheme also decides which half of each light-dark() pair
 * applies: with "dark", `--surface` is #171717 on any system, with "light dark" it is #ffffff on a
 * light one.
 */
interface Look {
  /** "light dark" follows the system. */
  readonly scheme: "dark" | "light dark"
  /**
   * Follows the shared rules in the same style element, so it wins at equal specificity: a width
   * for `main` given here replaces the 440px limit. It can use the shared tokens, such as
   * var(--accent).
   */
  readonly style?: string
}

/** `content` is HTML: the caller escapes what came from outside. */
export const browserPage = (content: string, look: Look) => `<!doctype html>
<html lang="ru">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<meta name="color-scheme" content="${look.scheme}">
<title>Zodez Idez</title>
<style>${style}${look.style ?? ""}</style>
</head>
<body><main>${content}</main></body>
</html>
`
