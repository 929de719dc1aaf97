import { onSettled, Show } from "solid-js"
import type { VanteloTranslator } from "../../localisation/VanteloTranslator.ts"
import { Complaint } from "../../pages/shared/Complaint.tsx"
import { Button } from "../../session-ui/kit/Button.tsx"
import { flag, marked } from "../../session-ui/kit/flag.ts"
import { PageHead } from "../../session-ui/kit/PageHead.tsx"
import { createProjectForm, type ProjectForm, type ProjectFormOptions } from "./createProjectForm.ts"
import { RouteChoice } from "./RouteChoice.tsx"
import { TemplateChoice } from "./TemplateChoice.tsx"

interface ProjectCreateProps extends ProjectFormOptions {
  readonly t: VanteloTranslator
  readonly onCancel: () => void
}

/** An empty cover slide that waits for its name, and before it the choice of what the deck is made from. */
export function VanteloProjectCreate(props: ProjectCreateProps) {
  const form = createProjectForm(props)
  // With a single route there is nothing to choose, and the form is only a name.
  const choosing = () => props.routes.length > 1
  return (
    <form
      class="page create"
      data-choosing={marked(choosing())}
      aria-busy={flag(form.submitting())}
      onSubmit={(event) => {
        event.preventDefault()
        void form.submit()
      }}
    >
      <PageHead title={props.t("shell.create.title")} description={props.t("shell.create.description")} />
      <Show when={choosing()}>
        <div class="create__choices">
          <RouteChoice form={form} routes={props.routes} t={props.t} />
          <TemplateChoice form={form} t={props.t} />
        </div>
      </Show>
      <div class="create__deck">
        <Show when={!choosing()}>
          <TemplateChoice form={form} t={props.t} />
        </Show>
        <NameField form={form} t={props.t} />
        <Complaint about={form.failure()} t={props.t} />
        <FormEnd form={form} t={props.t} onCancel={props.onCancel} />
      </div>
    </form>
  )
}

interface PartProps {
  readonly form: ProjectForm
  readonly t: VanteloTranslator
}

function NameField(props: PartProps) {
  let field!: HTMLInputElement
  // Most people take the route that is chosen already, and only type a name.
  onSettled(() => field.focus({ preventScroll: true }))
  return (
    <label class="field">
      <span class="field__label">{props.t("shell.create.name")}</span>
      <span class="cover-field">
        <input
          ref={field}
          value={props.form.name()}
          placeholder={props.t("shell.create.namePlaceholder")}
          maxlength="120"
          disabled={props.form.submitting()}
          onInput={(event) => props.form.enterName(event.currentTarget.value)}
        />
      </span>
    </label>
  )
}

/** What has been chosen, what is missing, and the two ways on. */
function FormEnd(props: PartProps & { readonly onCancel: () => void }) {
  const submitLabel = () => {
    if (props.form.submitting()) return props.t("shell.create.submitting")
    if (props.form.route() === "quick") return props.t("shell.create.submit.quick")
    return props.t(props.form.group() === "existing" ? "shell.create.submit.existing" : "shell.create.submit.standard")
  }
  return (
    <footer class="create__foot">
      <div>
        <p>
          <span>{props.t("shell.create.selection")}</span>
          <strong>
            {props.t(`shell.create.group.${props.form.group()}.title`)}
            <Show when={props.form.route()}>{(id) => <> · {props.t(`shell.create.route.${id()}.title`)}</>}</Show>
          </strong>
        </p>
        <p id="create-hint">
          <Show when={props.form.hintKey()}>{(key) => <>{props.t(key())}</>}</Show>
        </p>
      </div>
      <Button disabled={props.form.submitting()} onClick={() => props.onCancel()}>
        {props.t("shell.create.cancel")}
      </Button>
      <Button
        type="submit"
        primary
        aria-describedby="create-hint"
        busy={props.form.submitting()}
        disabled={!props.form.isValid()}
      >
        {submitLabel()}
      </Button>
    </footer>
  )
}
