/** How the page presents itself to the browser as an installed app. */

export const WINDOW_TITLE = "Zodez Idez"
export const MANIFEST_PATH = "/.well-known/manifest.webmanifest"
export const ICON_PATH = "/icon.svg"

export const ICON = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 32 32" width="256" height="256">
  <path fill="#3584e4" fill-rule="evenodd"
    d="M2 4.41C2 2.63 4.15 1.74 5.41 3L29 26.59c1.26 1.26.37 3.41-1.41 3.41H4a2 2 0 0 1-2-2zM8 14v10h10z"/>
  <rect fill="#e8912d" x="20" y="2" width="10" height="10" rx="2"/>
</svg>`

const FEATURES = [
  "controlled-frame",
  "window-management",
  "cross-origin-isolated",
  "microphone",
  "clipboard-read",
  "clipboard-write",
  "autoplay",
  // Without this permission, sounds and recording hang.
  "media-playback-while-not-visible",
]

/**
 * The browser lays its own buttons over a window without a frame. Only GTK's settings remove them, and a desktop's
 * settings daemon overrides those.
 */
export const canBeUnframed = (platform: NodeJS.Platform, env: NodeJS.ProcessEnv) =>
  platform === "linux" && !env.XDG_CURRENT_DESKTOP

export const manifestText = (unframed: boolean) =>
  JSON.stringify({
    name: WINDOW_TITLE,
    id: "/",
    version: "1.0.0",
    start_url: "/index.html",
    scope: "/",
    display: "standalone",
    display_override: [...(unframed ? ["unframed"] : []), "window-controls-overlay"],
    theme_color: "#1f1f1f",
    background_color: "#1f1f1f",
    icons: [{ src: ICON_PATH, sizes: "any", type: "image/svg+xml", purpose: "any" }],
    permissions_policy: Object.fromEntries(FEATURES.map((feature) => [feature, ["self"]])),
  })
