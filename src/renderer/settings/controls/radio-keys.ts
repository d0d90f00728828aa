// The keys of a group of native radio inputs. The browser's own handling knows neither Home nor End.

const STEPS: Record<string, number> = { ArrowLeft: -1, ArrowUp: -1, ArrowRight: 1, ArrowDown: 1 }

export function handleRadioArrowKeys<Value extends string>(
  event: KeyboardEvent,
  name: string,
  values: readonly Value[],
  current: Value,
  select: (value: Value) => void,
) {
  const step = STEPS[event.key]
  if (!step && event.key !== "Home" && event.key !== "End") return
  event.preventDefault()
  const end = event.key === "Home" ? 0 : -1
  const target = values.at(step ? (values.indexOf(current) + step) % values.length : end)
  if (target === undefined) return
  select(target)
  document.querySelector<HTMLElement>(`input[name="${CSS.escape(name)}"][value="${CSS.escape(target)}"]`)?.focus()
}
