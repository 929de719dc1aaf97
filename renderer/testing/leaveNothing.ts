import { afterAll } from "vitest"

/** Test files share a window and the modules in it. What one has shown is gone before the next begins. */
if ("document" in globalThis) {
  const { cleanup } = await import("@solidjs/testing-library")
  afterAll(cleanup)
}
