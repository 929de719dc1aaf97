import { createUniqueId, onSettled, Show } from "solid-js"
import { Button } from "./Button.tsx"
import { flag } from "./flag.ts"
import { Icon, type IconName } from "./Icon.tsx"
import { openModal } from "./openModal.ts"

interface ConfirmDialogProps {
  readonly icon: IconName
  readonly title: string
  /** What it is about, when the title alone doesn't say. */
  readonly subject?: string | undefined
  readonly description: string
  readonly error?: string | undefined
  readonly cancel: string
  readonly confirm: string
  readonly busy: boolean
  readonly onCancel: () => void
  readonly onConfirm: () => void
}

/** Asks before something is lost. The safe answer comes first and has the focus; while busy, nothing closes it. */
export function ConfirmDialog(props: ConfirmDialogProps) {
  const id = createUniqueId()
  let dialog!: HTMLDialogElement
  const cancel = () => {
    if (!props.busy) props.onCancel()
  }
  onSettled(() => openModal(dialog))
  return (
    <dialog
      ref={dialog}
      class="dialog"
      aria-labelledby={`${id}-title`}
      aria-describedby={`${id}-text`}
      aria-busy={flag(props.busy)}
      onClick={(event) => {
        if (event.target === dialog) cancel()
      }}
      onCancel={(event) => {
        event.preventDefault()
        cancel()
      }}
    >
      <div class="dialog__body">
        <span class="dialog__icon">
          <Icon name={props.icon} />
        </span>
        <h2 id={`${id}-title`} class="dialog__title">
          {props.title}
        </h2>
        <Show when={props.subject}>
          <p class="dialog__subject">{props.subject}</p>
        </Show>
        <p id={`${id}-text`} class="dialog__text">
          {props.description}
        </p>
        <Show when={props.error}>
          <p class="dialog__error" role="alert">
            {props.error}
          </p>
        </Show>
        <footer class="dialog__actions">
          <Button disabled={props.busy} onClick={cancel}>
            {props.cancel}
          </Button>
          <Button danger busy={props.busy} onClick={() => props.onConfirm()}>
            {props.confirm}
          </Button>
        </footer>
      </div>
    </dialog>
  )
}
