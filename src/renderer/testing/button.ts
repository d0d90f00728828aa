// Finds a button of the page under test as a user does: by its whole visible name.
import { page } from "vitest/browser"

export const button = (name: string | RegExp) => page.getByRole("button", { name, exact: true })
