import { sharedEnvironment } from "../environment/sharedEnvironment.ts"
import { ENGINE_MARK } from "../process/endAbandoned.ts"

/** The user's own browser may only start with the page. With the engine's mark, it would end when the engine is killed. */
export const browserEnvironment = (): Readonly<Record<string, string | undefined>> => ({
  ...sharedEnvironment(),
  [ENGINE_MARK]: undefined,
})
