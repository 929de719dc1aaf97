import { config } from "zod"

// The content policy of the pages forbids the functions that zod would write. This must come before the first schema.
config({ jitless: true })
