import * as HttpApi from "effect/http-api/HttpApi"
import { SchemaErrorMiddleware } from "../answer/schemaErrors.ts"
import { ConfigGroup } from "./config/ConfigApi.ts"
import { ExperimentalGroup } from "./experimental/ExperimentalApi.ts"
import { FileGroup } from "./file/FileApi.ts"
import { InstanceGroup } from "./instance/InstanceGroup.ts"
import { McpGroup } from "./mcp/McpApi.ts"
import { PermissionGroup } from "./permission/PermissionApi.ts"
import { ProjectGroup } from "./project/ProjectApi.ts"
import { ProjectCopyNameGroup } from "./project/ProjectCopyNameApi.ts"
import { ProviderGroup } from "./provider/ProviderApi.ts"
import { PtyGroup } from "./pty/PtyApi.ts"
import { QuestionGroup } from "./question/QuestionApi.ts"
import { SessionGroup } from "./session/SessionApi.ts"
import { SyncGroup } from "./sync/SyncApi.ts"
import { TuiGroup } from "./tui/TuiApi.ts"
import { WorkspaceGroup } from "./workspace/WorkspaceApi.ts"

/** Routes that run in the instance of a directory. */
export class InstanceApi extends HttpApi.make("tessaret-instance")
  .add(
    ConfigGroup,
    ExperimentalGroup,
    FileGroup,
    InstanceGroup,
    McpGroup,
    ProjectGroup,
    ProjectCopyNameGroup,
    ProviderGroup,
    PtyGroup,
    QuestionGroup,
    PermissionGroup,
    SessionGroup,
    SyncGroup,
    TuiGroup,
    WorkspaceGroup,
  )
  .middleware(SchemaErrorMiddleware) {}
