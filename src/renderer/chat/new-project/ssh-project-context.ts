// Lets any component below the main layout open the dialog that connects an SSH project.
import { getContext, setContext } from "svelte"

type AddSshProject = (() => void) | undefined

const key = Symbol("addSshProject")

export const setAddSshProject = (open: AddSshProject) => setContext(key, open)

export const getAddSshProject = () => getContext<AddSshProject>(key)
