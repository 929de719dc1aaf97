import type * as PermissionRequest from "../../../permission/PermissionRequest.ts"
import { PermissionNotFoundError } from "../../answer/apiErrors.ts"

export const unknownPermission = ({ requestID }: { readonly requestID: PermissionRequest.ID }) =>
  new PermissionNotFoundError({ requestID, message: `Permission request not found: ${requestID}` })
