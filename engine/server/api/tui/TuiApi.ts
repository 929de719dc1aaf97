import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import { BadRequest } from "effect/http-api/HttpApiError"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import * as OpenApi from "effect/http-api/OpenApi"
import * as TuiEvent from "../../../foundation/event/TuiEvent.ts"
import { ApiNotFoundError } from "../../answer/apiErrors.ts"
import { InstanceContextMiddleware } from "../../instance/InstanceContext.ts"
import { WorkspaceRoutingQueryFields } from "../../instance/requestLocation.ts"
import { described, named } from "../endpoint.ts"
import { TuiRequest } from "./TuiControl.ts"

const { Boolean, Json, Literal, String, Struct } = Schema

const query = WorkspaceRoutingQueryFields

const publishable = <const Type extends string, Data extends Schema.Top>(
  identifier: string,
  { type, data }: { readonly type: Type; readonly data: Data },
) => Struct({ type: Literal(type), properties: data }).annotate({ identifier })

const TuiPublishPayload = Schema.Union([
  publishable("EventTuiPromptAppend", TuiEvent.PromptAppend),
  publishable("EventTuiCommandExecute", TuiEvent.CommandExecute),
  publishable("EventTuiToastShow", TuiEvent.ToastShow),
  publishable("EventTuiSessionSelect", TuiEvent.SessionSelect),
])

/** A route that needs nothing but its address. */
const plain = <const Name extends string>(
  name: Name,
  path: `/${string}`,
  done: string,
  summary: string,
  description: string,
) =>
  HttpApiEndpoint.post(name, path, { query, success: described(Boolean, done) }).annotateMerge(
    named(`tui.${name}`, summary, description),
  )

export class TuiGroup extends HttpApiGroup.make("tui")
  .add(
    HttpApiEndpoint.post("appendPrompt", "/tui/append-prompt", {
      query,
      payload: TuiEvent.PromptAppend.data,
      success: described(Boolean, "Prompt processed successfully"),
      error: BadRequest,
    }).annotateMerge(named("tui.appendPrompt", "Append TUI prompt", "Append prompt to the TUI.")),
    plain(
      "openHelp",
      "/tui/open-help",
      "Help dialog opened successfully",
      "Open help dialog",
      "Open the help dialog in the TUI to display user assistance information.",
    ),
    plain(
      "openSessions",
      "/tui/open-sessions",
      "Session dialog opened successfully",
      "Open sessions dialog",
      "Open the session dialog.",
    ),
    plain(
      "openThemes",
      "/tui/open-themes",
      "Theme dialog opened successfully",
      "Open themes dialog",
      "Open the theme dialog.",
    ),
    plain(
      "openModels",
      "/tui/open-models",
      "Model dialog opened successfully",
      "Open models dialog",
      "Open the model dialog.",
    ),
    plain(
      "submitPrompt",
      "/tui/submit-prompt",
      "Prompt submitted successfully",
      "Submit TUI prompt",
      "Submit the prompt.",
    ),
    plain("clearPrompt", "/tui/clear-prompt", "Prompt cleared successfully", "Clear TUI prompt", "Clear the prompt."),
    HttpApiEndpoint.post("executeCommand", "/tui/execute-command", {
      query,
      payload: Struct({ command: String }),
      success: described(Boolean, "Command executed successfully"),
      error: BadRequest,
    }).annotateMerge(named("tui.executeCommand", "Execute TUI command", "Execute a TUI command.")),
    HttpApiEndpoint.post("showToast", "/tui/show-toast", {
      query,
      payload: TuiEvent.ToastShow.data,
      success: described(Boolean, "Toast notification shown successfully"),
    }).annotateMerge(named("tui.showToast", "Show TUI toast", "Show a toast notification in the TUI.")),
    HttpApiEndpoint.post("publish", "/tui/publish", {
      query,
      payload: TuiPublishPayload,
      success: described(Boolean, "Event published successfully"),
      error: BadRequest,
    }).annotateMerge(named("tui.publish", "Publish TUI event", "Publish a TUI event.")),
    HttpApiEndpoint.post("selectSession", "/tui/select-session", {
      query,
      payload: TuiEvent.SessionSelect.data,
      success: described(Boolean, "Session selected successfully"),
      error: [BadRequest, ApiNotFoundError],
    }).annotateMerge(
      named("tui.selectSession", "Select session", "Navigate the TUI to display the specified session."),
    ),
    HttpApiEndpoint.get("controlNext", "/tui/control/next", {
      query,
      success: described(TuiRequest, "Next TUI request"),
    }).annotateMerge(
      named("tui.control.next", "Get next TUI request", "Retrieve the next TUI request from the queue for processing."),
    ),
    HttpApiEndpoint.post("controlResponse", "/tui/control/response", {
      query,
      payload: Json,
      success: described(Boolean, "Response submitted successfully"),
    }).annotateMerge(
      named(
        "tui.control.response",
        "Submit TUI response",
        "Submit a response to the TUI request queue to complete a pending request.",
      ),
    ),
  )
  .middleware(InstanceContextMiddleware)
  .annotateMerge(OpenApi.annotations({ title: "tui", description: "Experimental HttpApi TUI routes." })) {}
