import { Layer } from "effect"
import { locationHandlers } from "./catalog/catalogHandlers.ts"
import { eventHandlers } from "./event/eventHandlers.ts"
import { fileSystemHandlers } from "./files/fileSystemHandlers.ts"
import { healthHandlers } from "./health/healthHandlers.ts"
import { messageHandlers } from "./session/messageHandlers.ts"
import { sessionHandlers } from "./session/sessionHandlers.ts"

export const nextHandlers = Layer.mergeAll(
  eventHandlers,
  fileSystemHandlers,
  healthHandlers,
  locationHandlers,
  messageHandlers,
  sessionHandlers,
)
