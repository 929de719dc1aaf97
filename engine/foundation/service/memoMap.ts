import { Layer } from "effect"

/** Every runtime of the engine builds its layers with this map, so that a service exists once per process. */
export const memoMap = Layer.makeMemoMapUnsafe()
