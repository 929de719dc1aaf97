import type { VanteloProjectContext } from "@vantelo/contracts/projectChannels"
import type { VanteloProjects } from "../../bridge/VanteloBridge.ts"
import type { VanteloTranslator } from "../../localisation/VanteloTranslator.ts"
import { Button } from "../../session-ui/kit/Button.tsx"
import { Icon } from "../../session-ui/kit/Icon.tsx"
import { PageHead } from "../../session-ui/kit/PageHead.tsx"
import type { ProjectScope } from "./projectList.ts"
import { VanteloProjectList } from "./VanteloProjectList.tsx"

export interface ProjectCenterProps {
  readonly t: VanteloTranslator
  readonly projects: VanteloProjects
  readonly initialScope: ProjectScope
  /** Another number means that projects have changed, and asks for the list anew. */
  readonly revision?: number
  readonly onOpen: (context: VanteloProjectContext) => void
  readonly onCreate: () => void
}

/** Finds, opens, hides and deletes projects. */
export function ProjectCenter(props: ProjectCenterProps) {
  return (
    <div class="page">
      <PageHead title={props.t("shell.nav.projects")} description={props.t("shell.projects.centerDescription")}>
        <Button primary onClick={() => props.onCreate()}>
          <Icon name="plus" />
          {props.t("shell.projects.create")}
        </Button>
      </PageHead>
      <VanteloProjectList {...props} />
    </div>
  )
}
