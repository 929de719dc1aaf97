import { For, Show } from "solid-js"
import type { VanteloTranslator } from "../../localisation/VanteloTranslator.ts"
import { Icon } from "../../session-ui/kit/Icon.tsx"
import type { ProjectForm } from "./createProjectForm.ts"
import { CREATION_GROUPS, SOURCE_ICONS, type CreationRoute } from "./creationRoutes.ts"

interface RouteChoiceProps {
  readonly form: ProjectForm
  readonly routes: readonly CreationRoute[]
  readonly t: VanteloTranslator
}

/** What to start from, and how. */
export function RouteChoice(props: RouteChoiceProps) {
  const routesOf = (group: string) => props.routes.filter((route) => route.group === group)
  const groups = () => CREATION_GROUPS.filter((group) => routesOf(group).length > 0)
  return (
    <>
      <Show when={groups().length > 1}>
        <fieldset class="create__groups" disabled={props.form.submitting()}>
          <legend>{props.t("shell.create.workflow")}</legend>
          <For each={groups()}>
            {(id) => (
              <label class="choice choice--icon">
                <input
                  type="radio"
                  name="group"
                  checked={props.form.group() === id}
                  onChange={() => props.form.chooseGroup(id)}
                />
                <Icon name={SOURCE_ICONS[id]} />
                <span class="choice__title">{props.t(`shell.create.group.${id}.title`)}</span>
                <span>{props.t(`shell.create.group.${id}.description`)}</span>
                <Show when={props.form.group() === id}>
                  <Icon name="check-small" size="small" />
                </Show>
              </label>
            )}
          </For>
        </fieldset>
      </Show>
      <section class="create__panel">
        <h2>
          {props.t(`shell.create.group.${props.form.group()}.title`)}
          <span id="create-options">{props.t(`shell.create.group.${props.form.group()}.options`)}</span>
        </h2>
        <p>{props.t(`shell.create.group.${props.form.group()}.note`)}</p>
        <fieldset class="choices" aria-labelledby="create-options" disabled={props.form.submitting()}>
          <For each={routesOf(props.form.group())}>
            {({ id }) => (
              <label class="choice choice--radio">
                <input
                  type="radio"
                  name="route"
                  checked={props.form.route() === id}
                  onChange={() => props.form.chooseRoute(id)}
                />
                <span class="choice__title">{props.t(`shell.create.route.${id}.title`)}</span>
                <span>{props.t(`shell.create.route.${id}.description`)}</span>
                <Show when={id === "fill" || id === "beautify" ? id : undefined}>
                  {(kept) => <span class="choice__note">{props.t(`shell.create.route.${kept()}.preserves`)}</span>}
                </Show>
              </label>
            )}
          </For>
        </fieldset>
      </section>
    </>
  )
}
