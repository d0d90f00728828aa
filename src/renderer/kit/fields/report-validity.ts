// The browser's own check of a form, with words of ours: its own are in the browser's language.

type Control = Element & Pick<HTMLInputElement, "setCustomValidity" | "validity" | "title">

/** Points at the first field that is not filled in as it must be. A field's `title` says what its `pattern` wants. */
export function reportValidity(form: HTMLFormElement): boolean {
  const controls = [...form.elements].filter((element): element is Control => "validity" in element)
  for (const control of controls) control.setCustomValidity("")
  const wrong = controls.find(({ validity }) => !validity.valid)
  // The words count as an error of their own, which ends with the next check or change.
  wrong?.setCustomValidity((!wrong.validity.valueMissing && wrong.title) || "Заполните это поле.")
  wrong?.addEventListener("input", () => wrong.setCustomValidity(""), { once: true })
  return form.reportValidity()
}
