// Lays the baselines of the transcript's bench over the page: a bare list and a bare text area.
import { mount } from "svelte"
import BareList from "./bare-list.svelte"

const cover = document.body.appendChild(document.createElement("div"))
cover.dataset.barePage = ""
cover.style.cssText = "position: fixed; z-index: var(--z-top); inset: 0; display: grid; grid: 1fr 80px / 1fr"
cover.style.background = "var(--surface)"
mount(BareList, { target: cover })
cover.append(document.createElement("textarea"))
