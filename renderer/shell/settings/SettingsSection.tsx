import { For, Show } from "solid-js"
import type { JSX } from "@solidjs/web"
import type { Tone } from "../../session-ui/kit/Notice.tsx"
import { sectionId, type SettingsSectionName } from "./settingsSections.ts"

interface SettingsSectionProps {
  readonly name: SettingsSectionName
  readonly title: string
  readonly description: string
  readonly mark?: { readonly tone: Tone; readonly text: string } | undefined
  readonly children: JSX.Element
}

/** What a section is about, and beside it what can be set. */
export function SettingsSection(props: SettingsSectionProps) {
  return (
    <section
      id={sectionId(props.name)}
      class="settings-section"
      tabindex="-1"
      aria-labelledby={`${sectionId(props.name)}-title`}
    >
      <header class="settings-section__head">
        <h2 id={`${sectionId(props.name)}-title`}>{props.title}</h2>
        <p class="phrases">{props.description}</p>
        <Show when={props.mark}>
          {(mark) => (
            <span class="mark" data-tone={mark().tone}>
              {mark().text}
            </span>
          )}
        </Show>
      </header>
      <div class="settings-section__body">{props.children}</div>
    </section>
  )
}

/** Stands for a form that is still being read: the same fields in the same places, so that nothing jumps. */
export function SettingsSkeleton(props: { readonly label: string }) {
  return (
    <div class="model-form settings-skeleton" role="status" aria-label={props.label}>
      <For each={["", "", "field--wide", "field--wide"]}>
        {(width) => (
          <div class={["field", width]}>
            <i class="skeleton" />
            <i class="input" />
          </div>
        )}
      </For>
      <i class="skeleton" />
      <i class="skeleton" />
    </div>
  )
}
