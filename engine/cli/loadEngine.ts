/** A built program finds the engine as one file. */
const engine = import.meta.filename.endsWith(".ts") ? "../index.ts" : "../dist/engine.js"

/** Only called when the environment is complete: the engine reads it while its modules load. */
export const loadEngine = (): Promise<typeof import("../index.ts")> => import(engine)
