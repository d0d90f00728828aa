/** Makes an element a target for dropped files. Any other drag keeps its default, so text can be dropped into a field. */

export class FileDrop {
  /** Files are held over the element. */
  over = $state(false)
  readonly handlers

  constructor(enabled: () => boolean, take: (files: File[]) => void) {
    const carriesFiles = (event: DragEvent) => enabled() && event.dataTransfer?.types.includes("Files")
    const invite = (event: DragEvent) => {
      if (!carriesFiles(event)) return
      event.preventDefault()
      event.dataTransfer!.dropEffect = "copy"
      this.over = true
    }
    this.handlers = {
      ondragenter: invite,
      ondragover: invite,
      ondragleave: (event: DragEvent & { currentTarget: Element }) => {
        if (!event.currentTarget.contains(event.relatedTarget as Node | null)) this.over = false
      },
      ondrop: (event: DragEvent) => {
        this.over = false
        if (!carriesFiles(event)) return
        event.preventDefault()
        take([...event.dataTransfer!.files])
      },
    }
  }
}
