import { For } from "solid-js"
import type { TranslationKey, VanteloTranslator } from "../../localisation/VanteloTranslator.ts"
import { flag } from "../../session-ui/kit/flag.ts"
import { Icon } from "../../session-ui/kit/Icon.tsx"
import { SearchField } from "../../session-ui/kit/SearchField.tsx"
import type { ProjectScope, ProjectSortOrder } from "./projectList.ts"

const scopes: readonly ProjectScope[] = ["recent", "all"]

const sorts: readonly (readonly [ProjectSortOrder, TranslationKey])[] = [
  ["updated-desc", "shell.projects.sort.updated"],
  ["created-desc", "shell.projects.sort.created"],
  ["name-asc", "shell.projects.sort.name"],
]

interface ProjectListControlsProps {
  readonly t: VanteloTranslator
  readonly scope: ProjectScope
  readonly query: string
  readonly sort: ProjectSortOrder
  readonly onScope: (scope: ProjectScope) => void
  readonly onQuery: (query: string) => void
  readonly onSort: (sort: ProjectSortOrder) => void
}

/** Which projects are shown, and in which order. */
export function ProjectListControls(props: ProjectListControlsProps) {
  return (
    <div class="projects__bar">
      <div class="tabs" role="tablist" aria-label={props.t("shell.projects.scopeLabel")}>
        <For each={scopes}>
          {(scope) => (
            <button
              type="button"
              role="tab"
              class="tab"
              aria-selected={flag(scope === props.scope)}
              onClick={() => props.onScope(scope)}
            >
              {props.t(`shell.projects.${scope}`)}
            </button>
          )}
        </For>
      </div>
      <SearchField
        class="projects__search"
        label={props.t("shell.projects.search")}
        value={props.query}
        onInput={props.onQuery}
      />
      <label class="select-box">
        <select
          class="select"
          aria-label={props.t("shell.projects.sortLabel")}
          value={props.sort}
          onChange={(event) => props.onSort(event.currentTarget.value as ProjectSortOrder)}
        >
          <For each={sorts}>{([value, label]) => <option value={value}>{props.t(label)}</option>}</For>
        </select>
        <Icon name="selector" size="small" />
      </label>
    </div>
  )
}
