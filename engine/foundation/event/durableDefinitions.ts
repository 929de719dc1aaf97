import * as Event from "./Event.ts"

/** Every durable event of the engine. A subsystem adds its inventory here, or its events can't be read back. */
export const durableDefinitions = Event.durable([])
