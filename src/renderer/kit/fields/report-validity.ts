// The browser's own check of a form, with words of ours: its own are in the browser's language.

type Control = Element & Pick<HTMLInputElement, "setCustomValidity" | "validity" | "title">

const isControl = (element: unknown): element is Control => element instanceof Element && "validity" in element

/** Points at the first field that is not filled in as it must be. A field's `title` says what its `pattern` wants. */
export function reportValidity(form: HTMLFormElement): boolean {
  for (const element of form.elements) describe(element)
  // While the user corrects a field, the browser goes on saying what is wrong with it.
  form.addEventListener("input", describeTarget)
  return form.reportValidity()
}

const describeTarget = ({ target }: Event) => describe(target)

/** The words count as an error of their own, so they must go with the fault. */
function describe(element: unknown) {
  if (!isControl(element)) return
  const { validity, title } = element
  const words = (!validity.valueMissing && title) || "Заполните это поле."
  element.setCustomValidity(hasFault(validity) ? words : "")
}

/** Taking the words away first, to read `valid`, would hide the message that the browser shows. */
function hasFault(validity: ValidityState) {
  for (const flag in validity) {
    if (flag !== "valid" && flag !== "customError" && validity[flag as keyof ValidityState]) return true
  }
  return false
}
