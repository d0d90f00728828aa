// How the page is built, and served during development.
import { svelte } from "@sveltejs/vite-plugin-svelte"
import { defineConfig } from "vite"

export default defineConfig({
  root: import.meta.dirname,
  plugins: [svelte()],
  // As modules, workers keep their lazy imports; otherwise every grammar of the highlighter lands in one file.
  worker: { format: "es" },
  build: { target: "esnext", manifest: true, reportCompressedSize: false, chunkSizeWarningLimit: 10_000 },
})
