/** Gives a test in the browser the page's global styles. Importing it is enough. */
import "../styles/index.css"

export function setTheme(theme: "light" | "dark"): void {
  document.documentElement.classList.toggle("dark", theme === "dark")
}
