import { Layer } from "effect"
import { catalogHandlers } from "./catalog/catalogHandlers.ts"
import { projectCopyHandlers } from "./copies/projectCopyHandlers.ts"
import { eventHandlers } from "./event/eventHandlers.ts"
import { fileSystemHandlers } from "./files/fileSystemHandlers.ts"
import { healthHandlers } from "./health/healthHandlers.ts"
import { integrationsHandlers } from "./integration/integrationHandlers.ts"
import { permissionHandlers } from "./permission/permissionHandlers.ts"
import { questionHandlers } from "./question/questionHandlers.ts"
import { messageHandlers } from "./session/messageHandlers.ts"
import { sessionHandlers } from "./session/sessionHandlers.ts"
import { ptyHandlers } from "./terminal/ptyHandlers.ts"

export const nextHandlers = Layer.mergeAll(
  catalogHandlers,
  eventHandlers,
  fileSystemHandlers,
  healthHandlers,
  integrationsHandlers,
  messageHandlers,
  permissionHandlers,
  projectCopyHandlers,
  ptyHandlers,
  questionHandlers,
  sessionHandlers,
)
