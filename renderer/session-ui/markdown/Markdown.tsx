import { createEffect, createMemo, createUniqueId, omit, onSettled } from "solid-js"
import type { JSX } from "@solidjs/web"
import type { ClassProps } from "../kit/ClassProps.ts"
import { useI18n } from "../kit/I18n.tsx"
import { createBlockDrawing } from "./createBlockDrawing.ts"
import { createBlockRenderer } from "./createBlockRenderer.ts"
import { createRenderedBlocks } from "./createRenderedBlocks.ts"

interface MarkdownProps extends Omit<JSX.HTMLAttributes<HTMLDivElement>, "class" | "children">, ClassProps {
  readonly text?: string | undefined
  /** Names the content, so that another view of it needn't render it again. */
  readonly cacheKey?: string | undefined
  /** Whether the text is still growing. */
  readonly streaming?: boolean | undefined
}

/** A markdown text that may grow many times a second. A worker renders it; only the blocks that changed are drawn. */
export function Markdown(props: MarkdownProps) {
  const rest = omit(props, "text", "cacheKey", "streaming", "class", "classList")
  const owner = createUniqueId()
  const { t } = useI18n()
  const labels = createMemo(() => ({ copy: t("ui.message.copy"), copied: t("ui.message.copied") }))
  const renderer = createBlockRenderer(owner)
  const rendered = createRenderedBlocks(props, owner, renderer.render)
  const drawing = createBlockDrawing(labels, renderer.disposeCode)

  createEffect(rendered.blocks, drawing.draw)
  createEffect(labels, drawing.label)
  onSettled(() => () => {
    drawing.end()
    rendered.end()
  })
  return (
    <div {...rest} ref={drawing.attach} data-component="markdown" dir="auto" class={[props.class, props.classList]} />
  )
}
