/** The services that every location has, each after those that it needs to be there. A service joins with its node. */
import * as Location from "../foundation/event/Location.ts"
import * as LayerNode from "../foundation/service/LayerNode.ts"
import * as FileMutation from "../file/FileMutation.ts"
import * as LocationMutation from "../file/LocationMutation.ts"

export const locationServices = LayerNode.group([Location.node, LocationMutation.node, FileMutation.node])
