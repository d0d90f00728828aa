// Runs before anything is drawn, so that a dark window never flashes white. It is a file because the page's policy
// refuses inline scripts. `render/appearance/theme-store.svelte.ts` owns the key and takes over once the page runs.
{
  let stored = null
  try {
    stored = localStorage.getItem("zavev-irede")
  } catch {
    // Without storage the system's preference holds.
  }
  const dark = stored === '"dark"' || (stored !== '"light"' && matchMedia("(prefers-color-scheme: dark)").matches)
  document.documentElement.classList.toggle("dark", dark)
  document.documentElement.style.colorScheme = dark ? "dark" : "light"
}
