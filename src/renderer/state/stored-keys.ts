// The user's pins and removed projects. They are choices of this machine, so they live in local storage.
import { type KeyList, parseKeyList } from "./key-list.ts"
import { PersistedValue } from "./persisted.svelte.ts"

export const pinnedProjectKeys = new PersistedValue<KeyList>("velto.chat.pinnedProjects.v2", [], parseKeyList)
export const pinnedChatKeys = new PersistedValue<KeyList>("velto.chat.pinnedChats.v2", [], parseKeyList)
export const hiddenProjectKeys = new PersistedValue<KeyList>("duded.ezav.uvuvazEdozizud.i2", [], parseKeyList)
