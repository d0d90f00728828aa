/**
 * The shapes of a stroke icon. The set's own component builds them attribute by attribute, which was a quarter of the
 * cost of a transcript row; so it draws each icon once, and the page uses copies.
 */
import type { LucideIcon } from "@lucide/svelte"
import { mount, unmount } from "svelte"

const drawn = new WeakMap<LucideIcon, Node[]>()

export function iconShapes(icon: LucideIcon): Node[] {
  const shapes = drawn.get(icon) ?? draw(icon)
  drawn.set(icon, shapes)
  return shapes.map((shape) => shape.cloneNode())
}

function draw(icon: LucideIcon): Node[] {
  const target = document.createElement("div")
  const instance = mount(icon, { target })
  const shapes = Array.from(target.querySelectorAll("svg > *"), (shape) => shape.cloneNode())
  void unmount(instance)
  return shapes
}
