import { type ServerReadyData, VANTELO_SIDECAR_CONNECTION_EVENT } from "@vantelo/contracts/sidecarConnection"
import { application } from "../shell/application.ts"

/** Every page hears where the engine answers now. */
export const tellConnection = (connection: ServerReadyData): void => {
  for (const window of application().host.windows.all()) window.send(VANTELO_SIDECAR_CONNECTION_EVENT.name, connection)
}
