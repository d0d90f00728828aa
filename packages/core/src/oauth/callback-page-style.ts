// The look of the sign-in pages. They follow the system's colour scheme unless the root element names one.
export const style = `
:root { color-scheme: light dark; --text: light-dark(#1b1b1f, #ececf1); --weak: light-dark(#6b6b76, #9a9aa6) }
:root[data-theme="light"] { color-scheme: light }
:root[data-theme="dark"] { color-scheme: dark }
body {
  margin: 0; min-height: 100vh; display: grid; place-items: center; padding: 1.5rem; box-sizing: border-box;
  background: light-dark(#f6f6f8, #131316); color: var(--text); font: 1rem/1.5 system-ui, sans-serif; text-align: center;
}
main {
  box-sizing: border-box; width: 100%; max-width: 28rem; padding: 2.5rem 2rem; border-radius: 1rem;
  background: light-dark(#fff, #1d1d22); border: 1px solid light-dark(#e4e4ea, #2e2e36);
}
.wordmark { display: block; height: 1.5rem; margin: 0 auto 2rem; color: var(--weak) }
.icon { width: 3rem; fill: none; stroke: currentColor; stroke-width: 1.75; stroke-linecap: round; stroke-linejoin: round }
.icon.pending { color: var(--weak); animation: turn 0.8s linear infinite }
.icon.success { color: light-dark(#1a8a4a, #4cc47f) }
.icon.error { color: light-dark(#c8323c, #f0717a) }
[data-status="pending"] .icon:not(.pending),
[data-status="success"] .icon:not(.success),
[data-status="error"] .icon:not(.error) { display: none }
h1 { margin: 1rem 0 0.5rem; font-size: 1.25rem }
p { margin: 0 }
pre {
  margin: 1.25rem 0 0; padding: 0.75rem; max-height: 12rem; overflow: auto; border-radius: 0.5rem; text-align: left;
  background: light-dark(#f1f1f5, #131316); font: 0.8125rem/1.5 ui-monospace, monospace;
  white-space: pre-wrap; overflow-wrap: anywhere;
}
#qz-footnote { margin-top: 1.5rem; font-size: 0.875rem; color: var(--weak) }
@keyframes turn { to { transform: rotate(1turn) } }
@media (prefers-reduced-motion: reduce) { .icon.pending { animation: none } }
`
