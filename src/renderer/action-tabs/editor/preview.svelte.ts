// What lies over the editor for a markdown file, a drawing or a picture, and whether the user looks under it.
import { whenChanged } from "../../state/when-changed.svelte.ts"
import type { CodeEditorProps } from "./props.ts"

interface Previewed {
  content: string
  path: string
  language: string
  image: CodeEditorProps["image"]
}

const REDRAW_DELAY = 200

function previewKind({ language, path, image }: Previewed) {
  // An image tab has no text to draw from, whatever its title ends in.
  if (image && language === "image") return "picture"
  if (language === "markdown" || /\.mdx?$/i.test(path)) return "markdown"
  if (!image) return undefined
  return language === "svg" || /\.svg$/i.test(path) ? "svg" : "picture"
}

export function createPreview(shown: () => Previewed) {
  const kind = $derived(previewKind(shown()))
  let showsSource = $state(false)
  let svgText = $state(shown().content)

  whenChanged(
    () => `${kind}:${shown().path}`,
    () => {
      showsSource = false
      svgText = shown().content
    },
  )
  $effect(() => {
    if (kind !== "svg" || showsSource || svgText === shown().content) return
    const timer = setTimeout(() => (svgText = shown().content), REDRAW_DELAY)
    return () => clearTimeout(timer)
  })

  return {
    get kind() {
      return kind
    },
    get showsSource() {
      return showsSource
    },
    get title() {
      if (kind === "markdown") return showsSource ? "Исходник разметки" : "Предпросмотр разметки"
      return showsSource ? "Исходник векторного изображения" : "Предпросмотр изображения"
    },
    get pictureSource() {
      if (kind !== "svg") return shown().image?.dataUrl
      return `data:image/svg+xml;charset=utf-8,${encodeURIComponent(svgText.toWellFormed())}`
    },
    toggle: () => (showsSource = !showsSource),
  }
}
