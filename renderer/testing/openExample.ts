import { config } from "zod"

// The content policy of the pages forbids the functions that zod would write. Schemas learn that when they are made, so
// nothing that holds one may be loaded together with this file.
config({ jitless: true })
await import("./exampleWindow.ts")
