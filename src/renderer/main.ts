/** The page's entry: loads the global styles and mounts the page. */
import "./styles/index.css"
import { mount } from "svelte"
import Page from "./shell/page.svelte"

mount(Page, { target: document.getElementById("app")! })
