// Runs before each test file: every file gets a home of its own, so files that run side by side never meet.
import { usePrivateHome } from "./private-home.ts"

const root = process.env.TEST_ROOT
if (!root) throw new Error("TEST_ROOT is missing: run the tests through the vitest configuration")
usePrivateHome(root)
