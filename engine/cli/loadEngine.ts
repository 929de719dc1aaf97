/** A built program finds the engine as one file. One that runs from its sources takes that too, where somebody has built it. */
const engine = import.meta.filename.endsWith(".ts")
  ? process.env["VANTELO_ENGINE"] || "../index.ts"
  : "../dist/engine.js"

/** Only called when the environment is complete: the engine reads it while its modules load. */
export const loadEngine = (): Promise<typeof import("../index.ts")> => import(engine)
