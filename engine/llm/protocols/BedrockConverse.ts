/** Amazon Bedrock's Converse. */
import { awsEventStream } from "../http/awsEventStream.ts"
import { sigV4 } from "../http/sigV4.ts"
import * as Endpoint from "../route/Endpoint.ts"
import * as Protocol from "../route/Protocol.ts"
import * as Route from "../route/Route.ts"
import { Body, fromRequest } from "./bedrockBody.ts"
import { ADAPTER_ID, Event, initial, onHalt, step } from "./bedrockStream.ts"

export { sigV4 } from "../http/sigV4.ts"
export { fromRequest } from "./bedrockBody.ts"
export { ADAPTER_ID } from "./bedrockStream.ts"

export const protocol = Protocol.make({
  id: ADAPTER_ID,
  body: { schema: Body, from: fromRequest },
  stream: { event: Event, initial, step, onHalt },
})

/** Each region has an address of its own. */
export const route = Route.make({
  id: ADAPTER_ID,
  provider: "bedrock",
  protocol,
  endpoint: Endpoint.path(({ request }) => `/model/${encodeURIComponent(request.model.id)}/converse-stream`),
  auth: sigV4(),
  framing: awsEventStream(ADAPTER_ID),
})
